/*
 * Builds the progress list by turning each submitted job's ticket into an Item, which getProgress
 * then filters and completes with names. getItem answers from m_finishedJobs while the job's file
 * is as reachable as before, and otherwise reads the ticket and has itemOf convert it. The mutex
 * guards that cache alone and is not held while tickets, flows or files are read. Jobs found to be
 * gone are collected on the way and removed from the cache and the job database at the end.
 */
#include "server/remote_service/progress_info_manager.h"
#include "env/xml_values.h"

#include "corekit/base/time_text.h"
#include "corekit/files/file_handler.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/ticket_store.h"
#include "corekit/users/user_db.h"
#include "server/remote_service/job_access.h"

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

// `removedText` is logged when the flow no longer has the object.
QString nameOrYes(const FlowPtr &flow, const QString &objectId, const QString &removedText)
{
    const FlowObject object = flow ? flow->getFlowObject(objectId) : FlowObject();
    // A missing flow is not logged here, since logGaps has already done so for the same ticket.
    if (flow && object.isNull())
        log_debug(removedText + objectId, "ProgressInfoManager::itemOf");
    return object.getName().isEmpty() ? XMLValues::YES : object.getName();
}

// Says why a job will be left out of the progress list, or be shown with gaps.
void logGaps(const IJT &ticket, const FlowPtr &flow)
{
    constexpr char place[] = "ProgressInfoManager::itemOf";
    if (ticket.getHiddenMark() == XMLValues::YES)
        log_debug(u"Job is marked as hidden: "_s + ticket.getJobId(), place);
    if (ticket.getActiveFileName().isEmpty())
        log_assert(u"Can find active file name"_s, place);
    if (ticket.getSubmitInfo().value_or(IJFSubmitInfo()).submitTime.isEmpty())
        log_debug(u"Job submit time is empty: "_s + ticket.getJobId(), place);
    if (!flow)
        log_debug(u"Flow can't be found: "_s + ticket.getFlowId(), place);
}

// The limit itself still counts: with 24 hours, a job submitted exactly 24 hours ago is in, and
// one a second older is out. A time that can't be read is taken as one second ago, so such a job
// is shown for 1 hour or more but not for 0.
bool wasSubmittedWithin(int hours, const QString &submitTime, const QDateTime &now)
{
    const QDateTime submitted = fromTicketTime(submitTime);
    return (submitted.isValid() ? submitted : now.addSecs(-1)).addDuration(std::chrono::hours(hours)) >= now;
}

} // namespace

ProgressInfoManager::ProgressInfoManager(JobDBManager &submittedJobs) : m_submittedJobs(submittedJobs) {}

QList<ClientProgressEntry> ProgressInfoManager::getProgress(const QString &user, int hours)
{
    // One moment serves all jobs, so the age limit doesn't shift while the list is built.
    const QDateTime now = QDateTime::currentDateTime();
    QList<ClientProgressEntry> entries;
    QStringList gone;
    QHash<QString, QString> fullNames;
    for (const JobDBInfo &job : getSubmittedJobs(m_submittedJobs, user)) {
        std::optional<Item> item = getItem(job.jobId);
        // A ticket that can't be read just now is not gone.
        if (!item && !TicketStore::instance().has(job.jobId))
            gone << job.jobId;
        // Hidden jobs are left out even when they are on their way. The age limit applies only to
        // jobs that are not.
        if (!item || item->hidden || (!item->mobile && !wasSubmittedWithin(hours, item->entry.submitted, now)))
            continue;
        // An empty full name is stored too, so a user is looked up once per call however many jobs
        // he has.
        if (!fullNames.contains(job.userName))
            fullNames[job.userName] = UserDBManager::instance().getUserFullName(job.userName);
        item->entry.fullUserName = fullNames[job.userName].isEmpty() ? job.userName : fullNames[job.userName];
        // The entry already holds the flow name from the ticket. The loaded flow's present name
        // replaces it, and without a loaded flow the ticket's name stays.
        if (const FlowPtr flow = loadedFlow(item->flowId))
            item->entry.flowName = flow->getFlowName();
        else
            log_debug(u"Flow can not be found: "_s + item->flowId, "ProgressInfoManager::getProgress");
        entries << item->entry;
    }
    removeItems(gone);
    m_submittedJobs.removeJobs(gone);
    return entries;
}

// A finished job is looked up again when its file has come or gone: somebody may have put it back into a flow.
std::optional<ProgressInfoManager::Item> ProgressInfoManager::getItem(const QString &jobId)
{
    // cachedItem returns a copy, so the check of the file, which may be slow, runs without the
    // lock.
    if (const std::optional<Item> cached = cachedItem(jobId);
        cached && cached->fileExisted == FileHandler::isReachable(cached->filePath))
        return cached;

    // While a ticket moves to the finished ones it is in neither place for a moment, but its job is claimed.
    const bool wasClaimed = FileManager::instance().isClaimed(jobId);
    const std::optional<IJT> ticket = FileManager::instance().getFileIJTByPrefix(jobId);
    // The claim is asked before and after the lookup: the first catches a move that ended
    // meanwhile, the second one that began meanwhile. The hidden item keeps the job out of this
    // answer without having it counted as gone, and it is not cached.
    if (!ticket && (wasClaimed || FileManager::instance().isClaimed(jobId)))
        return Item{.hidden = true};
    if (!ticket) {
        log_debug(u"Failed to find job ticket for the job: "_s + jobId, "ProgressInfoManager::getItem");
        return std::nullopt;
    }
    const Item item = itemOf(*ticket);
    const std::lock_guard lock(m_mutex);
    // A job that is back in a flow must lose its old entry, or a later call could answer from it.
    if (ticket->hasLeftFlow())
        m_finishedJobs.insert(jobId, item);
    else
        m_finishedJobs.remove(jobId);
    return item;
}

std::optional<ProgressInfoManager::Item> ProgressInfoManager::cachedItem(const QString &jobId) const
{
    const std::lock_guard lock(m_mutex);
    const auto item = m_finishedJobs.constFind(jobId);
    return item == m_finishedJobs.cend() ? std::nullopt : std::optional(*item);
}

ProgressInfoManager::Item ProgressInfoManager::itemOf(const IJT &ticket)
{
    const FlowPtr flow = loadedFlow(ticket.getFlowId());
    logGaps(ticket, flow);
    const QFileInfo file(ticket.getActiveFileName());
    // Without submit information the time is empty, which wasSubmittedWithin treats as just
    // submitted.
    const IJFSubmitInfo submitted = ticket.getSubmitInfo().value_or(IJFSubmitInfo());
    ClientProgressEntry entry{.jobName = JobName::fileNameWithoutPrefix(file.fileName()),
                              .flowName = ticket.getFlowName(),
                              .submitPoint = submitted.submitPoint,
                              .submitted = submitted.submitTime,
                              .state = ticket.getJobState()};
    if (!entry.state.isEmpty())
        entry.enteredState = ticketTime(ticket.getJobStateTime());
    if (ticket.isHeld())
        entry.onHold = nameOrYes(flow, ticket.getCopiedForConnection(), u"Connection has been removed: "_s);
    // The checkpoint is named only while the ticket's state is New; otherwise the field stays
    // empty.
    if (ticket.getActiveActionType() == elementTypeText(ElementType::Checkpoint) && ticket.getState() == IJTState::New)
        entry.checkpoint = nameOrYes(flow, ticket.getActiveAction().elementId(), u"Object has been removed: "_s);

    // The path and whether the file was reachable are kept for getItem, which compares them with
    // the disk before it trusts a cached item.
    return {.entry = entry,
            .hidden = ticket.getHiddenMark() == XMLValues::YES,
            .mobile = isOnItsWay(ticket),
            .flowId = ticket.getFlowId(),
            .filePath = ticket.getActiveFileName(),
            .fileExisted = FileHandler::isReachable(ticket.getActiveFileName())};
}

void ProgressInfoManager::removeItems(const QStringList &jobIds)
{
    const std::lock_guard lock(m_mutex);
    for (const QString &jobId : jobIds)
        m_finishedJobs.remove(jobId);
}

// Cached items hold names of the flow's connections and checkpoints as they were when the ticket
// was read. Dropping them makes the next getProgress read the tickets again. The cache is keyed by
// job, so all of it is searched.
void ProgressInfoManager::invalidateItemsForFlow(const QString &flowId)
{
    const std::lock_guard lock(m_mutex);
    m_finishedJobs.removeIf([&](const auto &entry) { return entry.value().flowId == flowId; });
}
