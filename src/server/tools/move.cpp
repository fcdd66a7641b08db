/*
 * Moves jobs into the folder of their next element, either within a run of their own or at once
 * for a waiting job that needs no more than a rename. Both ways meet in commitMove, which puts the
 * job into a JobStep, completes the ticket's history and commits. ActionMove asks the virtual
 * targetFolder where to go, and ArchiveHierarchy overrides just that to create subfolders from the
 * ticket's location. An empty folder from it means failure, with the reason in the message passed
 * along.
 */
#include "server/tools/move.h"

#include "corekit/base/time_text.h"
#include "corekit/element/delivery.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/path_text.h"
#include "corekit/jobs/job_places.h"
#include "corekit/log/log_manager.h"
#include "env/xml_key.h"
#include "platform/folder_handle.h"
#include "server/tools/job_needs.h"
#include "server/tools/move_failure.h"

#include <QFile>
#include <QFileInfo>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

constexpr const char *moveToolName = "Move";
constexpr const char *moveToolShortName = "Folder";

// A job that comes from a tool already has an entry for its last step; that entry only learns where the job went.
void noteMove(IJT &ticket, const Flow &flow, const FlowObject &destination, const QString &module)
{
    // A checkpoint adds nothing to the history, so the last entry stays as it was.
    if (destination.is(ElementType::Checkpoint))
        return;
    const FlowObject source = flow.getFlowObject(ticket.getActiveAction().sourceId());
    OccurrenceFullInfo moved;
    // The last entry is taken out here and added again at the end, which completes it instead of
    // doubling it. What comes from a watched folder gets a new entry.
    if (!source.isWatchedFolder())
        moved = ticket.takeLastOccurrence();
    // Empty either because the source is a watched folder or because there was no entry to take.
    if (moved.type.isEmpty()) {
        moved.type = u"Moved"_s;
        moved.module = module;
        moved.flow = flow.getFlowName();
        moved.element = source.getName();
        moved.elementId = source.getId();
    }
    moved.outElement = destination.getName();
    moved.connectionType = connectionKind(flow.getFlowObject(ticket.getCopiedForConnection()));
    ticket.addOccurrence(moved);
}

// The step's ticket says which element the job goes to.
bool commitMove(JobStep &step, const Flow &flow, const QString &folder, const QString &module, ILogInterface &log)
{
    const FlowObject destination = flow.getFlowObject(step.ticket().getActiveAction().elementId());
    // The history has to be complete before the commit, so the ticket is changed between the two.
    IJT &ticket = step.putJob(step.ticket().getActiveFileName(), folder, {}, destination);
    ticket.setState(IJTState::New);
    noteMove(ticket, flow, destination, module);
    return step.commit(log);
}

// Needs the ticket as it is after the commit, because the target folder is read from the job's
// path. The root has no name of its own, so its whole path is shown.
LogMessage moveRecord(const IJT &moved, const Flow &flow)
{
    const QString folder = folderOf(moved.getActiveFileName());
    return {.type = LogType::Info,
            .text = u"Moved job to folder '%1'"_s,
            .argument = folder == u"/" ? folder : fileNameOf(folder),
            .element = flow.getFlowObject(moved.getActiveAction().sourceId()).getName(),
            .folder = folder,
            .file = fileNameOf(moved.getActiveFileName())};
}

} // namespace

// Takes the ticket as it was before the move, which still holds the time stamp and folder of the
// stay that ends.
void noteStayInFolder(const IJT &leaving)
{
    const auto [stamp, folder] = leaving.getTimeStamp();
    if (!stamp.isEmpty() && !folder.isEmpty())
        LogManager::instance().addFolderStatItem(folder, fromStampTime(stamp));
}

ActionMove::ActionMove() : ActionMove(moveToolName, moveToolShortName) {}

ActionMove::ActionMove(const char *name, const char *shortName) : BuiltInTool(name, shortName, TaskCategory::Internal) {}

// For plain folders this spares the job a copy to the server's own disk, which needsOf plans only
// for elements that read it.
bool ActionMove::readsJob(const FlowObject &element) const
{
    return element.is(ElementType::Checkpoint);
}

// Uses another job's run to move a waiting one. False means that it was not moved. Held jobs,
// actions other than a folder, and routes that may copy or touch a share are turned down before a
// step is made.
bool ActionMove::moveAtOnce(JobRun &run, const IJT &waiting)
{
    const Flow &flow = run.flow();
    if (waiting.isHeld() || waiting.getActiveActionType() != elementTypeText(ElementType::Folder) ||
        !copyRouteOf(waiting, flow).isEmpty())
        return false;
    const auto log = LogManager::instance().createLogInterface(QLatin1StringView(moveToolShortName), &waiting, &flow);
    JobStep step = run.step();
    // Replaces the ticket of the run's own job, since commitMove takes both path and destination
    // from the step's ticket.
    step.setTicket(waiting);
    const QString folder = flow.getFlowObject(waiting.getActiveAction().elementId()).getFolderPath();
    if (!commitMove(step, flow, folder, QLatin1StringView(moveToolName), *log))
        return false;
    noteStayInFolder(waiting);
    // Written only after the commit, so that a failed attempt doesn't leave a job that seems to
    // have started here.
    log->log(LogType::Started, u"Job was started"_s);
    log->log(LogType::Progress, u"Moving job..."_s);
    log->log(moveRecord(step.tickets().first(), flow));
    log->log(LogType::Finished, u"Job was finished"_s);
    return true;
}

JobResult ActionMove::executeJobImpl(JobRun &run)
{
    run.log().log(LogType::Progress, u"Moving job..."_s);
    // The action names an element that the flow doesn't have, so there is no folder to wait for. A
    // folder that is merely not available holds the job instead.
    if (run.element().isNull()) {
        run.log().log(LogType::Assert, u"Missing output folder in the flow"_s, LogWeight::Decisive);
        return JobResult::Discard;
    }
    LogMessage trouble;
    const QString folder = targetFolder(run, trouble);
    if (folder.isEmpty())
        return logAndHold(run, trouble.text, trouble.argument);
    JobStep step = run.step();
    if (!commitMove(step, run.flow(), folder, getName(), run.log()))
        return explainFailedMove(run, step, folder);
    run.log().log(moveRecord(step.tickets().first(), run.flow()));
    return JobResult::Finalize;
}

QString ActionMove::targetFolder(const JobRun &run, LogMessage &trouble) const
{
    const QString folder = run.element().getFolderPath();
    if (folder.isEmpty())
        trouble = {LogType::Error, u"Failed to move job; can't access target folder"_s};
    return folder;
}

ArchiveHierarchy::ArchiveHierarchy() : ActionMove("ArchiveHierarchy", "Archive hierarchy") {}

// Follows the location level by level and creates what is missing. The location "/a/b/c" with two
// levels gives a/b below the archive; zero or less takes all levels, and an empty location gives
// the archive itself.
QString ArchiveHierarchy::targetFolder(const JobRun &run, LogMessage &trouble) const
{
    const QString archive = run.element().getFolderPath();
    // The archive folder must exist already; only levels below it are created here.
    if (!FileHandler::isReachable(archive)) {
        trouble = {LogType::Error, u"Can not create hierarchy path: path '%1' does not exist"_s, archive};
        return {};
    }
    // The ticket keeps "." and ".." out of a location.
    QStringList levels = run.ticket().getLocationPath().split(u'/', Qt::SkipEmptyParts);
    const int wanted = run.element().getFieldAsInt(XMLKey::SUBFOLDERLEVELS);
    if (wanted > 0)
        levels = levels.mid(0, wanted);
    QString folder = archive;
    platform::FolderHandle place(QFile::encodeName(folder));
    for (const QString &level : std::as_const(levels)) {
        const QString name = JobName::fixupUnallowedSymbols(level);
        folder += u'/' + name;
        // It may be a link of ours, to another disk.
        platform::FolderHandle inner(QFile::encodeName(folder));
        // Noted so that later questions for the mount of this folder find the disk behind the
        // link. A link whose disk is not mounted is left out.
        if (inner.isOpen() && QFileInfo(folder).isSymLink() && !KnownMounts::isUnmounted(folder))
            KnownMounts::note(folder);
        // A missing level is created through the open handle of its parent and with the parent's
        // rights. From then on the new handle is the parent of the next level.
        place = inner.isOpen() ? std::move(inner) : place.makeInner(QFile::encodeName(name), place.rights());
        // Levels created before the failure stay in place. The message names the whole wanted
        // path, not the level that failed.
        if (!place.isOpen()) {
            trouble = {LogType::Error, u"Can not create hierarchy path '%1'"_s, u'/' + levels.join(u'/')};
            return {};
        }
        JobPlaces::mark(folder);
    }
    return folder;
}
