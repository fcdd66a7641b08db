/*
 * Answers questions about jobs from their tickets and files, and leaves slow work to worker
 * threads. Each question first finds the ticket and then the file, and ends with UnknownJob or
 * NotAvailable if one is missing. Otherwise it asks a store of background answers, giving a
 * version text that tells whether the file has changed, and reports Pending while there is no
 * answer; only a single file is measured at once. Drawn pages have a second cache, shared by all
 * users and thumbnail sizes. The job list puts these answers together, one row per job.
 */
#include "server/remote_service/job_info_manager.h"

#include "corekit/base/time_text.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/file_types.h"
#include "corekit/flow/file_filter.h"
#include "corekit/log/silent_log.h"
#include "corekit/metadata/metadata_manager.h"
#include "env/xml_values.h"
#include "server/remote_service/job_access.h"

#include <QBuffer>
#include <QFileInfo>
#include <QImage>
#include <QSet>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

constexpr int infoWorkers = 3;
// Stands where the thumbnail size stands for pages, as the other two kinds of answer come in one
// form only.
constexpr int onlyVariant = 0;
// Requested sizes are brought into this range. It must not reach 0, which means that no thumbnail
// is wanted.
constexpr int smallestThumbnail = 16;
constexpr int largestThumbnail = 1024;

// Most thumbnails are no larger, and drawing a page in the largest size can take many times as long.
constexpr int usualThumbnail = 256;

// The limit counts the bytes of the PNG pictures, not the number of drawings.
constexpr qsizetype mostDrawnBytes = 32 << 20;

// The type is the text before the bracket of the first entry whose patterns match. For "a.PDF" the
// pattern is "*.pdf", and an entry "PDF files (*.pdf)" gives "PDF files". If none matches, the
// suffix is returned as it is written.
QString fileTypeOf(const QFileInfo &file)
{
    if (file.isDir())
        return u"Folder"_s;
    const QString pattern = u"*."_s + file.suffix().toLower();
    for (const QString &entry : PcExchange::instance()->getAllEntries()) {
        if (entry.contains(u'(') && fileTypePatterns(entry).contains(pattern))
            return entry.section(u'(', 0, 0).trimmed();
    }
    return file.suffix();
}

// Part of the keys under which answers and drawings are kept, so a file with another size or time
// is measured again.
QString versionOf(const QFileInfo &file)
{
    return QString::number(file.size()) + u' ' + stampTime(file.lastModified());
}

// A picture that is smaller stays as it is.
QByteArray scaledTo(int size, const QByteArray &png)
{
    const QImage image = QImage::fromData(png, "PNG");
    // Data that is empty or no picture gives an image of 0 by 0, so it is returned unchanged, even
    // for size 0.
    if (std::max(image.width(), image.height()) <= size)
        return png;
    QBuffer scaled;
    // The longer edge gets the size: 256 by 192 becomes 128 by 96 for size 128. The image writer
    // opens the buffer itself.
    image.scaled(size, size, Qt::KeepAspectRatio, Qt::SmoothTransformation).save(&scaled, "PNG");
    return scaled.data();
}

AdditionalInfoData measureFile(const QString &path)
{
    const QFileInfo file(path);
    return {InfoStatus::Ready, fileTypeOf(file), FileHandler::getByteCount(path), FileHandler::getFileCount(path),
            file.lastModified()};
}

// The answer, unless the measured file is no longer the job's: another job may have taken its name meanwhile.
template<typename Answer>
Answer ofOwnFile(const IJT &ticket, Answer answer)
{
    // The answer is an argument, so the measuring is over when the owner is checked here. Checking
    // before it would miss a change during the measuring. An empty answer has the status
    // NotAvailable.
    return ownFileOf(ticket).isEmpty() ? Answer() : answer;
}

// A null object unless the job waits at a checkpoint.
FlowObject checkpointOfJob(const IJT &ticket)
{
    const FlowPtr flow = loadedFlow(ticket.getFlowId());
    // The flow must be loaded, as the element is looked up in it by the id that the ticket's
    // active action names.
    if (!flow || ticket.getState() != IJTState::New || ticket.getActiveActionType() != elementTypeText(ElementType::Checkpoint))
        return {};
    return flow->getFlowObject(ticket.getActiveAction().elementId());
}

void describeDecision(const IJT &ticket, const FlowObject &element, JobCachedInfo &job)
{
    // If the element does not make a checkpoint, the row stays one of a submitted job.
    const std::optional<Checkpoint> checkpoint = Checkpoint::of(element);
    if (!checkpoint)
        return;
    job.jobType = UserJobType::AwaitsDecision;
    job.pointId = checkpoint->getId();
    job.pointName = checkpoint->getName();
    job.requiresMetadata = checkpoint->requiresMetadata();
    job.multipleOutputs = checkpoint->allowsMultipleOutputs();
    job.pushConnections = checkpoint->getConnections();
    job.reportViewing = checkpoint->showsReports();
    // Only the name of the report goes into the row, not its path on the server.
    job.reportFileName = QFileInfo(checkpoint->getReportPath(ticket)).fileName();
    job.replacingAllowed = checkpoint->allowsReplacing();
}

} // namespace

JobInfoManager::JobInfoManager(const JobDBManager &submittedJobs)
    : m_submittedJobs(submittedJobs), m_workers(infoWorkers), m_drawings(mostDrawnBytes)
{
}

JobInfoManager::~JobInfoManager()
{
    // The workers use the caches, the mutex and the stop source, which are declared after them and
    // so are destroyed before them. They must have ended by then.
    stop();
}

void JobInfoManager::stop()
{
    // The request comes first, as stopping the workers waits for them: a page that is being drawn
    // could otherwise hold up the end for long.
    m_stop.request_stop();
    m_workers.stop();
}

std::optional<IJT> JobInfoManager::ticketOf(const QString &jobId) const
{
    // Refuses everything once the manager is stopping, and does not look up a text that can't be a
    // job id.
    if (m_stop.stop_requested() || !JobName::isPrefix(jobId))
        return std::nullopt;
    return FileManager::instance().getFileIJTByPrefix(jobId);
}

std::optional<JobMeasures> JobInfoManager::drawOnce(const QString &path, int size)
{
    const QString version = path + versionOf(QFileInfo(path)) + u' ' + QString::number(size);
    {
        // The lock covers the lookup but not the drawing, so a slow page does not block the other
        // workers. Two of them may then draw the same page, and the later result replaces the
        // earlier one.
        const std::lock_guard lock(m_drawingsMutex);
        // No object means that the page was not drawn yet; an object with an empty value means
        // that drawing failed. Failures are kept too, so a bad file is not tried again for each
        // size. The value is copied under the lock, as another insertion may delete the object.
        if (const std::optional<JobMeasures> *drawing = m_drawings.object(version))
            return *drawing;
    }
    const std::optional<JobMeasures> drawing = measureJob(path, size, m_stop.get_token());
    const std::lock_guard lock(m_drawingsMutex);
    // The cache owns the new object. The added 1 gives failures a cost as well. An object above
    // the limit is deleted at once, so the local value is returned.
    m_drawings.insert(version, new std::optional(drawing), 1 + (drawing ? drawing->thumbnail.size() : 0));
    return drawing;
}

HeavyInfoData JobInfoManager::measurePages(const QString &path, int thumbnailSize)
{
    // Read before the measuring, so a file that changes meanwhile is not reported with its new
    // time and old pages.
    const QDateTime stamp = QFileInfo(path).lastModified();
    // Drawing a page may take a minute, so all sizes are made from two.
    const int drawnSize = thumbnailSize <= usualThumbnail ? usualThumbnail : largestThumbnail;
    // Sizes 128 and 200 share the drawing of 256, while 300 needs the one of 1024. Size 0 draws
    // nothing and bypasses the drawings.
    const auto measures = thumbnailSize > 0 ? drawOnce(path, drawnSize) : measureJob(path, 0, m_stop.get_token());
    // The status keeps its default NotAvailable, but the client still learns the time of the file.
    if (!measures)
        return {.stamp = stamp};
    const QByteArray thumbnail = scaledTo(thumbnailSize, measures->thumbnail).toBase64();
    return {InfoStatus::Ready, stamp, thumbnail, measures->pages, measures->width, measures->height};
}

HeavyInfoData JobInfoManager::getHeavyInfo(const QString &user, const QString &jobId, std::optional<int> thumbnailSize)
{
    const std::optional<IJT> ticket = ticketOf(jobId);
    if (!ticket)
        return {InfoStatus::UnknownJob};
    const QString path = ownFileOf(*ticket);
    const QFileInfo file(path);
    // An empty path ends here too, and so does a folder, which has no pages to measure.
    if (!file.isFile())
        return {InfoStatus::NotAvailable};
    // A size of 5 becomes 16, and 5000 becomes 1024. No size becomes 0.
    const int size = thumbnailSize ? std::clamp(*thumbnailSize, smallestThumbnail, largestThumbnail) : 0;

    // The path is part of the version: a job that moved on before a worker got to it must be measured again.
    return m_heavy
        .get(user, jobId, size, path + versionOf(file),
             [=, this, job = *ticket] { return ofOwnFile(job, measurePages(path, size)); })
        .value_or(HeavyInfoData{InfoStatus::Pending});
}

AdditionalInfoData JobInfoManager::getAdditionalInfo(const QString &user, const QString &jobId)
{
    const std::optional<IJT> ticket = ticketOf(jobId);
    if (!ticket)
        return {InfoStatus::UnknownJob};
    const QString path = ownFileOf(*ticket);
    const QFileInfo file(path);
    if (!file.exists())
        return {InfoStatus::NotAvailable};
    // A single file is measured in the caller's thread, so it is never pending. Folders go to a
    // worker, as counting their contents can take long.
    if (!file.isDir())
        return ofOwnFile(*ticket, measureFile(path));
    return m_additional
        .get(user, jobId, onlyVariant, path + versionOf(file),
             [path, job = *ticket] { return ofOwnFile(job, measureFile(path)); })
        .value_or(AdditionalInfoData{InfoStatus::Pending});
}

MetadataInfoData JobInfoManager::getMetadataInfo(const QString &user, const QString &jobId)
{
    const std::optional<IJT> ticket = ticketOf(jobId);
    if (!ticket)
        return {InfoStatus::UnknownJob};
    const FlowObject checkpoint = checkpointOfJob(*ticket);
    // Who has submitted the job sees it, but not what approvers are shown.
    const bool isForUser =
        !checkpoint.isNull() && (user.isEmpty() || Checkpoint::allowedTo(user, *checkpoint.getFlow()).contains(checkpoint));
    // The file stays empty if the user may not use the checkpoint, so he gets the same status as
    // for a missing file.
    const auto file = isForUser ? FileHandler::infoOf(ticket->getActiveFileName()) : std::nullopt;
    if (!file)
        return {InfoStatus::NotAvailable};
    // The checkpoint and the ticket are captured as copies, because a worker may run this after
    // the call has returned.
    const auto evaluate = [checkpoint, job = *ticket] {
        SilentLog silent;
        return MetadataInfoData{InfoStatus::Ready, MetadataManager::getMetadataToDisplay(checkpoint, job, &silent),
                                MetadataManager::getMetadataToFill(checkpoint, job, &silent)};
    };
    // Somebody may correct the job where it waits, and fields may tell its size, pages or embedded metadata.
    const QString version =
        ticket->getCheckpointEnterTime() + u' ' + stampTime(checkpoint.getFlow()->getTimeStamp()) + u' ' + versionOf(*file);
    // The version also holds the time of entering the checkpoint and that of the flow, so the
    // fields are worked out again when the job comes back or the flow is changed.
    return m_metadata.get(user, jobId, onlyVariant, version, evaluate).value_or(MetadataInfoData{InfoStatus::Pending});
}

QList<JobCachedInfo> JobInfoManager::getUserJobs(const QString &user, int hours, JobSelection selection,
                                                 const QStringList &checkpointJobs)
{
    QStringList jobIds;
    if (selection != JobSelection::Submitted)
        jobIds = checkpointJobs;
    if (selection != JobSelection::AtCheckpoints)
        for (const JobDBInfo &job : getSubmittedJobs(m_submittedJobs, user))
            jobIds << job.jobId;
    // A job can wait for the same user who submitted it. The first place counts: waiting jobs A
    // and B with submitted jobs B and C give A, B, C.
    jobIds.removeDuplicates();

    // Looked at whatever the selection is: a submitted job that also waits for the user is shown
    // with his decision even if only submitted jobs were asked for.
    const QSet<QString> awaitingUser(checkpointJobs.begin(), checkpointJobs.end());
    const QDateTime oldest = QDateTime::currentDateTime().addDuration(-std::chrono::hours(hours));
    QList<JobCachedInfo> jobs;
    for (const QString &jobId : std::as_const(jobIds)) {
        const std::optional<IJT> ticket = ticketOf(jobId);
        if (!ticket || ticket->getHiddenMark() == XMLValues::YES)
            continue;
        // Age matters only for jobs that have left their flow. With 24 hours, one whose file name
        // was given 30 hours ago is left out.
        if (isOnItsWay(*ticket) || fromTicketTime(ticket->getActiveFileNameTime()) >= oldest)
            jobs << describe(user, *ticket, awaitingUser.contains(jobId));
    }
    return jobs;
}

JobCachedInfo JobInfoManager::describe(const QString &user, const IJT &ticket, bool awaitsUser)
{
    const FlowPtr flow = loadedFlow(ticket.getFlowId());
    // A ticket without submit data leaves the user, the point and the time of the row empty.
    const IJFSubmitInfo submitted = ticket.getSubmitInfo().value_or(IJFSubmitInfo());
    // The file and the pages may still be pending in a new row. No thumbnail size is given, so a
    // list draws no pages.
    JobCachedInfo job{.prefix = ticket.getJobId(),
                      .name = JobName::fileNameWithoutPrefix(QFileInfo(ticket.getActiveFileName()).fileName()),
                      .flowId = ticket.getFlowId(),
                      .flowName = flow ? flow->getFlowName() : ticket.getFlowName(),
                      .userName = submitted.userName,
                      .submittedTo = submitted.submitPoint,
                      .initiated = fromTicketTime(submitted.submitTime),
                      .state = ticket.getJobState(),
                      .inStateSince = ticket.getJobStateTime(),
                      .file = getAdditionalInfo(user, ticket.getJobId()),
                      .pages = getHeavyInfo(user, ticket.getJobId())};
    // The connection is looked up in the flow, so both hold members stay unset when it is not
    // loaded.
    if (flow && ticket.isHeld()) {
        job.holdConnection = CheckpointConnection::of(flow->getFlowObject(ticket.getCopiedForConnection()));
        // The later of two times counts: with a file name from 9:00 and a last occurrence at
        // 11:00, the job is on hold since 11:00.
        job.onHoldSince = fromTicketTime(ticket.getActiveFileNameTime());
        // At a checkpoint it has waited for its user before.
        if (const QList<OccurrenceFullInfo> history = ticket.getOccurrences(); !history.isEmpty())
            job.onHoldSince = std::max(job.onHoldSince, fromTicketTime(history.last().time));
    }
    const FlowObject checkpoint = checkpointOfJob(ticket);
    if (checkpoint.isNull())
        return job;
    job.checkpointName = checkpoint.getName();
    job.onAlertSince = fromTicketTime(ticket.getCheckpointEnterTime());
    // The point's settings and the fields are gathered only for those who may decide, which also
    // spares the work of evaluating fields for all others.
    if (awaitsUser) {
        describeDecision(ticket, checkpoint, job);
        job.fields = getMetadataInfo(user, ticket.getJobId());
    }
    return job;
}

void JobInfoManager::invalidateCachedInfo(const QStringList &jobIds)
{
    // The drawings need no removal, as their keys contain the path, size and time of the file.
    for (const QString &jobId : jobIds) {
        m_heavy.forget(jobId);
        m_additional.forget(jobId);
        m_metadata.forget(jobId);
    }
}

void JobInfoManager::invalidateCachedInfoForFlow(const QString &flowId)
{
    // Reaches the jobs that are listed under the flow at the time of the call.
    invalidateCachedInfo(FileManager::instance().getJobIds(flowId));
}
