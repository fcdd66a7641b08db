#include "server/processing/intake.h"

#include "corekit/base/capacity.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/file_types.h"
#include "corekit/files/path_text.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/delivered_job.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_step.h"
#include "corekit/jobs/next_hop.h"
#include "corekit/log/log_manager.h"
#include "corekit/problems/element_problems.h"
#include "corekit/problems/in_hand.h"
#include "env/xml_values.h"
#include "platform/files.h"
#include "server/settings/ostrel_settings.h"
#include "server/tools/move_failure.h"
#include "server/transfer/ftp_download.h"
#include "server/watch/application_folders.h"
#include "server/watch/ftp_watch_folder.h"
#include "server/watch/submit_hierarchy.h"

#include <QFileInfo>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

constexpr const char *intakeSource = "WatchFolderObserver::update";

OccurrenceFullInfo detected(const Flow &flow, const FlowObject &element)
{
    OccurrenceFullInfo occurrence;
    occurrence.type = u"Detected"_s;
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
    record.file = fileNameOf(path);
    record.folder = folderOf(path);
    return record;
}

QString nameWithExtension(const QString &name, const QString &path, bool addExtension)
{
    const QString extension =
        addExtension && QFileInfo(path).isFile() ? FileExtensionManager::getExtension(path).toLower() : QString();
    if (extension.isEmpty() || u'.' + QFileInfo(name).suffix().toLower() == extension)
        return name;
    log_debug("Should have extension: "_L1 + extension, intakeSource);
    return name + extension;
}

// Where originals are left in place, the job is a copy. Anywhere else the item gets its prefix where it lies. Null when an
// original can't be measured now: its list would then take it for a changed one at the next scan.
IJT *putFoundItem(JobStep &step, const BasicWatchFolder &folder, const FlowObject &element, const QString &path,
                  const QString &name)
{
    if (!folder.leavesOriginals())
        return &step.putNewJob(path, folderOf(path), name);
    // The original is measured before it is copied: if it changes in between, it counts as updated and is taken again.
    const QByteArray original = folder.pathOnDisk(path);
    const std::optional<Extent> extent = Extent::of(original);
    if (!extent)
        return nullptr;
    step.takeOriginal(folder.getLeaveOriginals(), path.mid(folder.getFolder().size() + 1), extent->modifiedAt(), extent->bytes,
                      extent->fingerprintOfFolder());
    return &step.putCopyOf(original, element.getFieldAsString(XMLValues::INJECTEDPATH), name);
}

// Several flows may use one application, and with it one output folder.
bool isForAnotherFlow(const QString &path, const IJT &ticket, const Flow &flow)
{
    if (ticket.getFlowId() == flow.getId())
        return false;
    const FlowPtr owner = IFlowManager::instance()->getFlow(ticket.getFlowId());
    return owner && !owner->findFolderObjectId(path).isEmpty();
}

bool isInItsSubfolder(const IJT &ticket, const QString &path, const SubmitHierarchy *hierarchy)
{
    return !hierarchy || folderOf(hierarchy->getFullItemPath(path)) == folderOf(ticket.getOriginalPath());
}

// The prefix alone proves nothing: a customer's file may have that of another customer's job. But people move jobs by hand, also
// to other volumes, and put back those that have failed after they have changed them. One that was delivered is known by its file
// alone. In a hierarchy each subfolder may be another customer's.
bool isFileOf(const IJT &ticket, const QString &path, const Flow &flow, const BasicWatchFolder &folder)
{
    const OccurrenceFullInfo begin = ticket.getOccurrences().value(0);
    const bool hasBegunHere = begin.elementId == folder.flowObjectId() && begin.flow == flow.getFlowName() &&
                              isInItsSubfolder(ticket, path, dynamic_cast<const SubmitHierarchy *>(&folder)) &&
                              !ticket.hasLeftFlow();
    const bool hasLainHere = folderOf(path) == folderOf(ticket.getHomePath());
    const QString identity = ticket.getFileIdentity();
    return hasBegunHere || hasLainHere || identity.isEmpty() || platform::hasIdentity(path, identity);
}

// True for a problem job that could not be moved to the problem folder. It waits for its retry, as it would there, also where
// several flows watch the folder. Once its flow is deleted, it is anybody's.
bool hasFailedThere(const IJT &ticket, const QString &path, const FlowObject &element)
{
    const ProblemJobInfo problem = ticket.getProblem();
    return ticket.getState() == IJTState::EndedBadly && ticket.getActiveFileName() == path && problem.jobPath == path &&
           IFlowManager::instance()->getFlow(problem.flowId) && !element.is(ElementType::ProblemFilesFolder);
}

void enterSubfolder(IJT &ticket, const QString &path, const SubmitHierarchy &hierarchy)
{
    if (hierarchy.attachesHierarchyInfo())
        ticket.setLocationPath(hierarchy.getLocationPath(path));
    ticket.setOriginalPath(hierarchy.getFullItemPath(path));
}

// For a job that somebody has moved by hand: it begins anew where it lies, also when it had failed and has to wait there. A new
// subfolder is given with its hierarchy; it may be another customer's, who gets the mails. Null when the ticket can't be changed
// now.
std::optional<IJT> beginAnew(const IJT &job, const QString &path, const SubmitHierarchy *newlyIn)
{
    JobClaim claim = FileManager::instance().claim(job.getJobId());
    if (claim.ticket().toXml() != job.toXml())
        return std::nullopt;
    claim.noteMovedTo(path);
    JobStep step(claim);
    IJT &ticket = step.keepJob();
    ticket.setState(IJTState::New);
    if (newlyIn) {
        enterSubfolder(ticket, path, *newlyIn);
        ticket.setEmailList({});
    }
    return step.commit(Logging::instance()) ? std::optional(step.tickets().first()) : std::nullopt;
}

// The job ends when its own file has gone with the result. People may also have put a copy into the application's folder.
void noteResult(JobClaim &original, const QStringList &removed, int results)
{
    IJT job = original.ticket();
    const bool isOver = removed.contains(job.getActiveFileName());
    job.setResultCount(removed.isEmpty() ? results : 0);
    if (!job.isNull() && !(isOver ? JobStep(original).commit(Logging::instance()) : original.save(job)))
        log_assert("Job ticket can't be saved: "_L1 + job.getJobId(), intakeSource);
}

} // namespace

bool RecentTexts::repeats(const QString &text)
{
    const std::lock_guard lock(m_mutex);
    const auto now = std::chrono::steady_clock::now();
    if (now - m_latestSince > m_period) {
        m_earlier = std::exchange(m_latest, {});
        m_latestSince = now;
    }
    if (m_latest.contains(text) || m_earlier.contains(text))
        return true;
    m_latest.insert(text);
    return false;
}

WatchFolderObserver::WatchFolderObserver(IJTQueue &queue, const OstrelSettings &settings) : m_queue(queue), m_settings(settings)
{
}

bool WatchFolderObserver::update(BasicWatchFolder &folder, const QString &path)
{
    const Obstacle obstacle = take(folder, path);
    if (!obstacle.isEmpty() && !m_reported.repeats(path + u'\n' + obstacle))
        log_debug(u"'%1' waits until %2"_s.arg(path, obstacle), intakeSource);
    return obstacle.isEmpty();
}

WatchFolderObserver::Obstacle WatchFolderObserver::take(BasicWatchFolder &folder, const QString &path)
{
    const FlowPtr flow = IFlowManager::instance()->getFlow(folder.flowId());
    const FlowObject element = flow ? flow->getFlowObject(folder.flowObjectId()) : FlowObject();
    if (element.isNull()) {
        log_assert(u"Invalid pointer to folder object: "_s + path, intakeSource);
        return {};
    }
    // The ticket is read once. The queue refuses an arrival that is built on an outdated ticket, but it would accept one built on
    // a ticket that was read after the job's arrival.
    const std::optional<IJT> ticket = FileManager::instance().getFileIJTByPrefix(JobName::getPrefix(fileNameOf(path)));
    if (dynamic_cast<GAOutputFolder *>(&folder) && ticket && isForAnotherFlow(path, *ticket, *flow))
        return {};
    switch (FileManager::instance().identify(path, ticket)) {
    case Newcomer::Ignore:
        if (!FileManager::instance().isIgnoredFile(path)) {
            // Several flows may watch one folder, and only the job's own knows its connection. Once that flow is deleted, the job
            // is anybody's.
            if (ticket && ticket->getFlowId() != flow->getId())
                return u"the flow '%1' takes it, whose job it is"_s.arg(ticket->getFlowName());
            if (ticket)
                m_queue.requeue(ticket->getJobId());
        } else if (!m_reported.repeats(path)) {
            log_debug("File should be ignored by WatchFolder: "_L1 + path, intakeSource);
        }
        return {};
    case Newcomer::Busy:
        return u"nobody else works on this job"_s;
    case Newcomer::NewJob: {
        // The script had made this beside its job. It will make it again and send it, unless the job has gone on without it.
        if (ticket && !ticket->hasLeftFlow() && InHand::wasCutOff(InHand::keyOf(*ticket)))
            return u"its script has made it again"_s;
        // A script that is still running may have given this name to its job.
        const Lease lock = Capacity::instance().take({{path}});
        return lock ? takeNewJob(folder, *flow, path) : u"the script that uses its name has ended"_s;
    }
    case Newcomer::KnownJob:
        break;
    }
    return takeKnownJob(folder, *flow, path, *ticket);
}

bool WatchFolderObserver::waitsForScan(const QString &path) const
{
    const std::optional<IJT> ticket = FileManager::instance().getFileIJT(path);
    // A file that has left its flow has no history. In a ring it comes back to the same place.
    if (!ticket)
        return m_arrivals.repeats(path);
    return ticket->getState() == IJTState::EndedBadly || lapsOf(*ticket) > 1;
}

WatchFolderObserver::Obstacle WatchFolderObserver::takeKnownJob(BasicWatchFolder &folder, const Flow &flow, const QString &path,
                                                                IJT ticket)
{
    const FlowObject element = flow.getFlowObject(folder.flowObjectId());
    if (hasFailedThere(ticket, path, element))
        return {};
    const bool isMoved = ticket.getActiveFileName() != path;
    if (isMoved) {
        if (auto *output = dynamic_cast<GAOutputFolder *>(&folder))
            return takeOutputOfApplication(*output, flow, path);
        if (!isFileOf(ticket, path, flow, folder))
            return takeNewJob(folder, flow, path);
        log_debug(u"Inconsistent file names: %1 : %2"_s.arg(ticket.getActiveFileName(), path), intakeSource);
    }
    if (folder.leavesOriginals())
        return takeNewJob(folder, flow, path, ticket);
    if (ticket.getFlowId() != flow.getId())
        log_debug(u"IJT is coming from another flow. Old flow Id: %1 New flow Id: %2"_s.arg(ticket.getFlowId(), flow.getId()),
                  intakeSource);
    const auto *hierarchy = dynamic_cast<SubmitHierarchy *>(&folder);
    const bool isNewlyIn = isMoved && !isInItsSubfolder(ticket, path, hierarchy);
    const bool isPutBack = ticket.getState() == IJTState::EndedBadly && !element.is(ElementType::ProblemFilesFolder);
    if (isNewlyIn || isPutBack) {
        const std::optional<IJT> begun = beginAnew(ticket, path, isNewlyIn ? hierarchy : nullptr);
        if (!begun)
            return u"its ticket can be changed"_s;
        ticket = *begun;
    } else if (isMoved) {
        ticket.setActiveFileName(path);
    }
    m_queue.addNext(ticket, element);
    return {};
}

WatchFolderObserver::Obstacle WatchFolderObserver::takeNewJob(BasicWatchFolder &folder, const Flow &flow, const QString &path,
                                                              const IJT &origin)
{
    const FlowObject element = flow.getFlowObject(folder.flowObjectId());
    auto *output = dynamic_cast<GAOutputFolder *>(&folder);
    if (output && !JobName::getPrefix(fileNameOf(path)).isEmpty())
        return takeOutputOfApplication(*output, flow, path);

    const DeliveredJob earlier = DeliveredJob::takenFrom(path);
    const QString name = nameWithExtension(earlier.ownName(path), path, m_settings.values()->addExtension);
    JobStep step(flow.getId(), flow.getFlowName());
    step.setTicket(origin);
    IJT *const ticket = putFoundItem(step, folder, element, path, name);
    if (!ticket)
        return u"it can be measured"_s;
    earlier.passOnTo(*ticket);
    ticket->setState(IJTState::New);
    ticket->addOccurrence(detected(flow, element));
    if (const auto *hierarchy = dynamic_cast<SubmitHierarchy *>(&folder))
        enterSubfolder(*ticket, path, *hierarchy);
    if (!step.commit(Logging::instance())) {
        if (step.failure() == JobStep::Failure::SourceChanged)
            return u"it is no longer written"_s;
        reportUntaken(step, folder, flow, path);
        return u"it can get its prefix"_s;
    }
    const IJT job = step.tickets().first();
    LogMessage record = recordFor(LogType::Info, "Added unique name prefix, new name is '%1'", path, flow, element);
    record.argument = fileNameOf(job.getActiveFileName());
    record.ticket = job.getJobId();
    Logging::instance().log(record);
    m_queue.addNext(job, element);
    return {};
}

void WatchFolderObserver::reportUntaken(const JobStep &step, const BasicWatchFolder &folder, const Flow &flow,
                                        const QString &path)
{
    const FlowObject element = flow.getFlowObject(folder.flowObjectId());
    // Thousands of files may lie where the server lacks the rights, and one says enough.
    const QString reported = step.failure() == JobStep::Failure::NoPermission ? folderOf(path) : path;
    if (Extent::of(folder.pathOnDisk(path)) && !m_reported.repeats(reported)) {
        const char *text = hasTooLongName(step) ? "Failed to add unique name prefix; the name is too long for that disk"
                                                : "Failed to add unique name prefix";
        Logging::instance().log(recordFor(LogType::Error, text, path, flow, element));
    }
    if (step.failure() != JobStep::Failure::NoSpace)
        return;
    const QString shortage = describeShortage();
    if (!m_reported.repeats({}))
        Logging::instance().log(LogType::Error, shortage);
    // The element may hold other jobs, for which the same entry stands. So only a retry removes it.
    ElementProblems::instance().add({.flowId = flow.getId(),
                                     .elementId = element.getId(),
                                     .kind = ProblemKind::Folder,
                                     .module = Logging::instance().moduleName(),
                                     .jobPath = fileNameOf(path),
                                     .message = shortage});
}

// What an application has written under a job's prefix is a new job made from that job's ticket. With the last result its
// original goes in the same step: otherwise it would stay after a kill, and the application might work on it once more.
WatchFolderObserver::Obstacle WatchFolderObserver::takeOutputOfApplication(GAOutputFolder &folder, const Flow &flow,
                                                                           const QString &path)
{
    const FlowObject element = flow.getFlowObject(folder.flowObjectId());
    const QString originalId = JobName::getPrefix(fileNameOf(path));
    const auto [originals, lastResult] = folder.originalsOf(originalId);
    JobClaim original = originals.isEmpty() ? JobClaim() : FileManager::instance().claim(originalId);
    if (!originals.isEmpty() && !original)
        return u"nobody else works on its original"_s;
    JobStep step(flow.getId(), flow.getFlowName());
    if (const auto origin = FileManager::instance().getFileIJTByPrefix(originalId))
        step.setTicket(*origin);
    IJT &ticket = step.putNewJob(path, folderOf(path), fileNameOf(path));
    ticket.setState(IJTState::New);
    ticket.addOccurrence(detected(flow, element));
    const int results = original.ticket().getResultCount() + 1;
    const QStringList removed = results >= lastResult ? originals : QStringList();
    for (const QString &file : removed)
        step.removeWithStep(file);
    // A step that only gives a file its prefix does not flush it, but the original goes with the last of them. Some applications
    // let nobody read their results: those can't be flushed.
    if (!originals.isEmpty() && !FileHandler::flush(path) && errno != EACCES)
        return u"its disk has it"_s;
    if (!step.commit(Logging::instance())) {
        if (QFileInfo::exists(path) && !m_reported.repeats(path))
            log_assert("Failed to rename added file: "_L1 + path, intakeSource);
        return u"it can get a prefix of its own"_s;
    }
    if (!originals.isEmpty())
        noteResult(original, removed, results);
    const IJT job = step.tickets().first();
    LogMessage record =
        recordFor(LogType::Info, "Added unique name prefix to file in generic application output folder, new name is '%1'", path,
                  flow, element);
    record.argument = fileNameOf(job.getActiveFileName());
    Logging::instance().log(record);
    m_queue.addNext(job, element);
    return {};
}

FtpWatchFolderObserver::FtpWatchFolderObserver(IJTQueue &queue) : m_queue(queue) {}

bool FtpWatchFolderObserver::update(BasicWatchFolder &folder, const QString &remotePath)
{
    auto &site = dynamic_cast<FtpWatchFolder &>(folder);
    const FlowPtr flow = IFlowManager::instance()->getFlow(folder.flowId());
    const FlowObject element = flow ? flow->getFlowObject(folder.flowObjectId()) : FlowObject();
    if (element.isNull() || !element.canTransmitFile(placeBelow(folder.getFolder(), remotePath).mid(1), site.isDir(remotePath))) {
        site.leaveOut(remotePath);
        return true;
    }
    IJT ticket = IJT::createIJT(remotePath, flow->getId(), flow->getFlowName());
    ticket.setState(IJTState::Waiting);
    ticket.setNextAction(element.getId(), element.getId(), element.getType());
    ticket.setActiveFileName(readableRemotePath(remotePath)); // The action keeps the path that the server knows.
    m_queue.addIJT(ticket);
    return true;
}
