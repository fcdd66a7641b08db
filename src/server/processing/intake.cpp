#include "server/processing/intake.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/file_types.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_step.h"
#include "corekit/log/log_manager.h"
#include "server/settings/ostrel_settings.h"
#include "server/tools/next_hop.h"
#include "server/transfer/ftp_download.h"
#include "server/watch/ftp_watch_folder.h"

#include <QFileInfo>

using namespace ZECore;

namespace {

OccurrenceFullInfo detected(const Flow &flow, const FlowObject &element)
{
    OccurrenceFullInfo occurrence;
    occurrence.type = QStringLiteral("Detected");
    occurrence.module = Logging::instance().moduleName();
    occurrence.flow = flow.getFlowName();
    occurrence.element = element.getName();
    occurrence.elementId = element.getId();
    return occurrence;
}

LogMessage recordFor(LogType type, const char *text, const QString &path, const Flow &flow, const FlowObject &element)
{
    LogMessage record{type, QLatin1String(text)};
    record.flow = flow.getFlowName();
    record.element = element.getName();
    record.file = QFileInfo(path).fileName();
    record.folder = QFileInfo(path).path();
    return record;
}

QString nameWithExtension(const QString &path, bool addExtension)
{
    const QString name = QFileInfo(path).fileName();
    const QString extension =
        addExtension && QFileInfo(path).isFile() ? FileExtensionManager::getExtension(path).toLower() : QString();
    return extension.isEmpty() || u'.' + QFileInfo(name).suffix().toLower() == extension ? name : name + extension;
}

} // namespace

WatchFolderObserver::WatchFolderObserver(IJTQueue &queue, const OstrelSettings &settings) : queue_(queue), settings_(settings) {}

bool WatchFolderObserver::update(BasicWatchFolder &folder, FolderEvent event, const QString &path)
{
    if (event == FolderEvent::Gone || (event == FolderEvent::Changed && !folder.leavesOriginals()))
        return true;
    const FlowPtr flow = IFlowManager::instance() ? IFlowManager::instance()->getFlow(folder.flowId()) : nullptr;
    const FlowObject element = flow ? flow->getFlowObject(folder.flowObjectId()) : FlowObject();
    if (element.isNull()) {
        log_assert(QStringLiteral("Invalid pointer to folder object: ") + path, "WatchFolderObserver::update");
        return true;
    }
    switch (FileManager::instance().identify(path)) {
    case Newcomer::Ignore:
        sendOn(path, *flow);
        return true;
    case Newcomer::Busy:
        return false;
    case Newcomer::NewJob:
        return takeNewJob(folder, flow, path);
    case Newcomer::KnownJob:
        break;
    }
    auto ticket = FileManager::instance().getFileIJTByPrefix(JobName::getPrefix(QFileInfo(path).fileName()));
    if (!ticket)
        return false;
    auto *output = dynamic_cast<GAOutputFolder *>(&folder);
    if (output && ticket->getActiveFileName() != path)
        return takeOutputOfApplication(*output, *flow, path);
    if (ticket->getActiveFileName() != path)
        ticket->setActiveFileName(path); // somebody has moved it by hand
    arrive(*ticket, *flow, element);
    return true;
}

// The result of an element waits here when the folder behind its connection could not take it. A job that is queued already just
// has its place there renewed.
void WatchFolderObserver::sendOn(const QString &path, const Flow &flow)
{
    auto ticket = FileManager::instance().getFileIJTByPrefix(JobName::getPrefix(QFileInfo(path).fileName()));
    if (!ticket || ticket->getActiveFileName() != path || ticket->getState() != IJTState::Waiting)
        return;
    const QList<HeldJob> held = queue_.getHeldIJTs(flow.getId());
    const auto isThis = [&](const HeldJob &job) { return job.isProblem && job.jobId == ticket->getJobId(); };
    if (std::any_of(held.begin(), held.end(), isThis)) // it failed, and waits for its retry
        return;
    renewHold(*ticket, flow);
    enqueue(queue_, *ticket);
}

bool WatchFolderObserver::takeNewJob(BasicWatchFolder &folder, FlowPtr flow, const QString &path)
{
    const FlowObject element = flow->getFlowObject(folder.flowObjectId());
    auto *output = dynamic_cast<GAOutputFolder *>(&folder);
    if (output && !JobName::getPrefix(QFileInfo(path).fileName()).isEmpty())
        return takeOutputOfApplication(*output, *flow, path);

    const bool leaves = folder.leavesOriginals();
    const QString target = leaves ? element.getFieldAsString(QStringLiteral("InjectedPath")) : QFileInfo(path).path();
    const QString name = nameWithExtension(path, settings_.values()->addExtension);
    JobStep step(flow->getId(), flow->getFlowName());
    IJT &ticket = step.putNewJob(path, target, name, leaves ? JobStep::Take::Copy : JobStep::Take::Move);
    ticket.addOccurrence(detected(*flow, element));
    if (const auto *hierarchy = dynamic_cast<SubmitHierarchy *>(&folder)) {
        if (hierarchy->attachesHierarchyInfo())
            ticket.setLocationPath(hierarchy->getLocationPath(path));
        ticket.setOriginalPath(hierarchy->getFullItemPath(path));
    }
    if (leaves) {
        const QFileInfo original(path);
        step.takeOriginal(folder.getLeaveOriginals(), path.mid(folder.getFolder().size() + 1), original.lastModified(),
                          FileHandler::getByteCount(path));
    }
    if (!step.commit(Logging::instance())) {
        if (QFileInfo::exists(path) && isToldAnew(path))
            Logging::instance().log(recordFor(LogType::Error, "Failed to add unique name prefix", path, *flow, element));
        if (step.failure() == JobStep::Failure::NoSpace && isToldAnew({}))
            Logging::instance().log(LogType::Error, QStringLiteral("There is not enough free disk space"));
        return false;
    }
    const IJT job = step.tickets().first();
    LogMessage record = recordFor(LogType::Info, "Added unique name prefix, new name is '%1'", path, *flow, element);
    record.argument = QFileInfo(job.getActiveFileName()).fileName();
    record.ticket = job.getJobId();
    Logging::instance().log(record);
    arrive(job, *flow, element);
    return true;
}

// The folder tries again and again, perhaps all night; one record an hour is enough.
bool WatchFolderObserver::isToldAnew(const QString &path)
{
    const std::lock_guard lock(mutex_);
    const auto now = std::chrono::steady_clock::now();
    refused_.removeIf([&](const auto &entry) { return now - entry.value() > std::chrono::hours(1); });
    if (refused_.contains(path))
        return false;
    refused_.insert(path, now);
    return true;
}

// What an application has written under a job's prefix is a new job made from that job's ticket.
bool WatchFolderObserver::takeOutputOfApplication(GAOutputFolder &folder, const Flow &flow, const QString &path)
{
    const FlowObject element = flow.getFlowObject(folder.flowObjectId());
    const auto origin = FileManager::instance().getFileIJTByPrefix(JobName::getPrefix(QFileInfo(path).fileName()));
    JobStep step(flow.getId(), flow.getFlowName());
    if (origin)
        step.setTicket(*origin);
    IJT &ticket = step.putNewJob(path, QFileInfo(path).path(), QFileInfo(path).fileName());
    ticket.setState(IJTState::New);
    ticket.addOccurrence(detected(flow, element));
    if (!step.commit(Logging::instance()))
        return false;
    const IJT job = step.tickets().first();
    LogMessage record =
        recordFor(LogType::Info, "Added unique name prefix to file in generic application output folder, new name is '%1'", path,
                  flow, element);
    record.argument = QFileInfo(job.getActiveFileName()).fileName();
    Logging::instance().log(record);
    folder.notifyInputFolder(path);
    arrive(job, flow, element);
    return true;
}

void WatchFolderObserver::arrive(IJT ticket, const Flow &flow, const FlowObject &element)
{
    ticket.setFlowInfo(flow.getId(), flow.getFlowName());
    ticket.setNextAction(element.getId(), element.getId(), QStringLiteral("Arrival"));
    if (element.getType() == u"ProblemFilesFolder") {
        IJTAction action = ticket.getActiveAction();
        action.setProperty(QStringLiteral("Info"), QStringLiteral("ProblemFilesFolder"));
        ticket.setActiveAction(action);
    }
    queue_.addIJT(ticket);
}

FtpWatchFolderObserver::FtpWatchFolderObserver(IJTQueue &queue) : queue_(queue) {}

bool FtpWatchFolderObserver::update(BasicWatchFolder &folder, FolderEvent event, const QString &remotePath)
{
    const auto *remote = dynamic_cast<FtpWatchFolder *>(&folder);
    const FlowPtr flow = IFlowManager::instance() ? IFlowManager::instance()->getFlow(folder.flowId()) : nullptr;
    const FlowObject element = flow ? flow->getFlowObject(folder.flowObjectId()) : FlowObject();
    if (event == FolderEvent::Gone || !remote || element.isNull() ||
        !element.canTransmitFile(placeBelow(folder.getFolder(), remotePath).mid(1), remote->isDir(remotePath)))
        return true;
    IJT ticket = IJT::createIJT(remotePath, flow->getId(), flow->getFlowName());
    ticket.setState(IJTState::Waiting);
    ticket.setNextAction(element.getId(), element.getId(), element.getType());
    queue_.addIJT(ticket);
    return true;
}
