#include "server/remote_service/job_info_manager.h"

#include "corekit/base/time_text.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/file_types.h"
#include "corekit/flow/file_filter.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/metadata/job_measures.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/users/user_db.h"
#include "server/remote_service/job_db_manager.h"

#include <QFileInfo>
#include <QThreadPool>

#include <algorithm>
#include <functional>
#include <map>
#include <mutex>

using namespace Qt::StringLiterals;

using namespace ZECore;

namespace {

// Answers that take time: worked out once, and again when the version of what they are about has changed.
template<typename Answer>
class Answers
{
public:
    explicit Answers(QThreadPool &workers) : workers(workers) {}

    std::optional<Answer> get(const QString &jobId, int kind, const QString &version, std::function<Answer()> work)
    {
        const Key key{jobId, kind};
        const std::lock_guard lock(mutex);
        if (entries.size() > 5000)
            std::erase_if(entries, [](const auto &entry) { return entry.second.answer.has_value(); });
        if (Entry &entry = entries[key]; entry.version != version) {
            entry = {version, std::nullopt};
            workers.start([this, key, version, work = std::move(work)] { keep(key, version, work()); });
        }
        return entries[key].answer;
    }

    void forget(const QString &jobId)
    {
        const std::lock_guard lock(mutex);
        for (auto entry = entries.lower_bound({jobId, 0}); entry != entries.end() && entry->first.first == jobId;)
            entry = entries.erase(entry);
    }

private:
    using Key = std::pair<QString, int>;
    struct Entry
    {
        QString version;
        std::optional<Answer> answer;
    };

    void keep(const Key &key, const QString &version, Answer answer)
    {
        const std::lock_guard lock(mutex);
        if (const auto entry = entries.find(key); entry != entries.end() && entry->second.version == version)
            entry->second.answer = std::move(answer);
    }

    QThreadPool &workers;
    std::mutex mutex;
    std::map<Key, Entry> entries;
};

QString fileTypeOf(const QString &path)
{
    if (QFileInfo(path).isDir())
        return u"Folder"_s;
    const QString suffix = u"*."_s + QFileInfo(path).suffix().toLower();
    for (const QString &entry : PcExchange::instance()->getAllEntries()) {
        if (entry.contains(u'(') && fileTypePatterns(entry).contains(suffix))
            return entry.section(u'(', 0, 0).trimmed();
    }
    return QFileInfo(path).suffix();
}

HeavyInfoData measure(const QString &path, int thumbnailSize)
{
    const QDateTime stamp = QFileInfo(path).lastModified();
    const std::optional<JobMeasures> measures = measureJob(path, thumbnailSize);
    if (!measures)
        return {.stamp = stamp};
    return {InfoStatus::Ready, stamp, {}, measures->thumbnail.toBase64(), measures->pages, measures->width, measures->height};
}

QString versionOf(const QString &path)
{
    const QFileInfo file(path);
    return QString::number(file.size()) + u' ' + stampTime(file.lastModified());
}

FlowPtr flowOf(const IJT &ijt)
{
    const IFlowManager *flows = IFlowManager::instance();
    return flows ? flows->getFlow(ijt.getFlowId()) : nullptr;
}

FlowObject checkpointOf(const IJT &ijt, const FlowPtr &flow)
{
    const bool waits = flow && ijt.getActiveActionType() == "Checkpoint"_L1 && !ijt.getCheckpointEnterTime().isEmpty();
    return waits ? flow->getFlowObject(ijt.getActiveAction().getProperty(u"ObjectId"_s)) : FlowObject();
}

QString nameOf(const FlowObject &connection)
{
    if (!connection.getName().isEmpty() || !connection.getFlow())
        return connection.getName();
    return connection.getFlow()->getFlowObject(connection.getFieldAsString(u"Destobject"_s)).getName();
}

} // namespace

struct JobInfoManager::Private
{
    const JobDBManager &jobDb;
    QThreadPool workers{};
    Answers<HeavyInfoData> heavy{workers};
    Answers<AdditionalInfoData> additional{workers};
    Answers<MetadataInfoData> metadata{workers};
    std::atomic<bool> closed = false;

    std::optional<IJT> ticket(const QString &jobId) const
    {
        return closed ? std::nullopt : FileManager::instance().getFileIJTByPrefix(jobId);
    }

    HeavyInfoData heavyInfo(const IJT &ijt, int thumbnailSize)
    {
        const QString path = ijt.getActiveFileName();
        const std::optional<HeavyInfoData> known =
            heavy.get(ijt.getJobId(), thumbnailSize, versionOf(path), [=] { return measure(path, thumbnailSize); });
        HeavyInfoData data = known.value_or(HeavyInfoData{.status = InfoStatus::Pending});
        data.jobId = ijt.getJobId();
        return data;
    }

    AdditionalInfoData additionalInfo(const IJT &ijt)
    {
        const QString path = ijt.getActiveFileName(), jobId = ijt.getJobId();
        const auto work = [=] {
            const QFileInfo file(path);
            return AdditionalInfoData{file.exists() ? InfoStatus::Ready : InfoStatus::NotAvailable,
                                      jobId,
                                      fileTypeOf(path),
                                      FileHandler::getByteCount(path),
                                      FileHandler::getFileCount(path),
                                      file.lastModified()};
        };
        if (!QFileInfo(path).isDir())
            return work();
        return additional.get(jobId, 0, versionOf(path), work).value_or(AdditionalInfoData{InfoStatus::Pending, jobId});
    }

    MetadataInfoData metadataInfo(const IJT &ijt)
    {
        const FlowObject checkpoint = checkpointOf(ijt, flowOf(ijt));
        if (checkpoint.isNull())
            return {InfoStatus::NotAvailable, ijt.getJobId()};
        const QString version = QString::number(qHashMulti(0, ijt.toXml(), checkpoint.toXmlString()));
        return metadata
            .get(ijt.getJobId(), 0, version,
                 [=] {
                     return MetadataInfoData{InfoStatus::Ready, ijt.getJobId(),
                                             MetadataManager::getMetadataToDisplay(checkpoint, ijt),
                                             MetadataManager::getMetadataToFill(checkpoint, ijt)};
                 })
            .value_or(MetadataInfoData{InfoStatus::Pending, ijt.getJobId()});
    }

    void describeCheckpoint(const IJT &, const FlowObject &checkpoint, JobCachedInfo &) const;
    void describeFile(const IJT &, JobCachedInfo &);
    JobCachedInfo describe(const IJT &, const FlowPtr &);
};

JobInfoManager::JobInfoManager(const JobDBManager &submittedJobs) : d(new Private{submittedJobs})
{
    d->workers.setMaxThreadCount(2);
}

JobInfoManager::~JobInfoManager()
{
    stop();
}

void JobInfoManager::stop()
{
    d->closed = true;
    d->workers.clear();
    d->workers.waitForDone(); // each program that a worker waits for has its own time limit
}

// Details

QList<HeavyInfoData> JobInfoManager::getJobsHeavyInfo(const QList<HeavyInfoConfig> &configs)
{
    QList<HeavyInfoData> answers;
    for (const HeavyInfoConfig &config : configs) {
        const std::optional<IJT> ijt = d->ticket(config.jobId);
        answers.append(ijt ? d->heavyInfo(*ijt, config.thumbnail ? std::clamp(config.thumbnailSize, 16, 2048) : 0)
                           : HeavyInfoData{.status = InfoStatus::UnknownJob, .jobId = config.jobId});
    }
    return answers;
}

QList<AdditionalInfoData> JobInfoManager::getJobsAdditionalInfo(const QStringList &jobIds)
{
    QList<AdditionalInfoData> answers;
    for (const QString &jobId : jobIds) {
        const std::optional<IJT> ijt = d->ticket(jobId);
        answers.append(ijt ? d->additionalInfo(*ijt) : AdditionalInfoData{InfoStatus::UnknownJob, jobId});
    }
    return answers;
}

QList<MetadataInfoData> JobInfoManager::getJobsMetadataInfo(const QStringList &jobIds)
{
    QList<MetadataInfoData> answers;
    for (const QString &jobId : jobIds) {
        const std::optional<IJT> ijt = d->ticket(jobId);
        answers.append(ijt ? d->metadataInfo(*ijt) : MetadataInfoData{InfoStatus::UnknownJob, jobId});
    }
    return answers;
}

void JobInfoManager::invalidateCachedInfo(const QStringList &jobIds)
{
    for (const QString &jobId : jobIds) {
        d->heavy.forget(jobId);
        d->additional.forget(jobId);
        d->metadata.forget(jobId);
    }
}

void JobInfoManager::invalidateCachedInfoForFlow(const QString &flowId)
{
    invalidateCachedInfo(FileManager::instance().getJobIds(flowId));
}

// The jobs of a user

void JobInfoManager::Private::describeCheckpoint(const IJT &ijt, const FlowObject &checkpoint, JobCachedInfo &job) const
{
    job.jobType = 1;
    job.pointId = checkpoint.getId();
    job.pointName = job.checkpointName = checkpoint.getName();
    job.requiresMetadata = checkpoint.getFieldAsBool(u"Metadata"_s);
    job.multipleOutputs = checkpoint.getFieldAsBool(u"MultipleOutputs"_s);
    job.replacingAllowed = checkpoint.getFieldAsBool(u"AllowReplacingJob"_s);
    job.onAlertSince = fromTicketTime(ijt.getCheckpointEnterTime());
    for (const FlowObject &connection : checkpoint.getFlow()->getOutgoingConnections(checkpoint.getId()))
        job.pushConnections.append({connection.getId(), nameOf(connection)});
    if (checkpoint.getFieldAsBool(u"EnableReportViewing"_s)) {
        const QString report =
            MetadataManager::instance().getDatasetPath(ijt, checkpoint.getFieldAsString(u"ReportDatasetName"_s));
        job.reportFileName = QFileInfo(report).fileName();
        job.reportViewing = !report.isEmpty();
    }
}

void JobInfoManager::Private::describeFile(const IJT &ijt, JobCachedInfo &job)
{
    const AdditionalInfoData file = additionalInfo(ijt);
    job.fileType = file.fileType;
    job.size = file.size;
    job.files = file.files;
    job.modified = file.modified;
    const HeavyInfoData pages = heavyInfo(ijt, 0);
    job.pages = pages.pages;
    job.horizontal = pages.horizontal;
    job.vertical = pages.vertical;
    job.additionalDataComplete = file.status != InfoStatus::Pending && pages.status != InfoStatus::Pending;
}

JobCachedInfo JobInfoManager::Private::describe(const IJT &ijt, const FlowPtr &flow)
{
    JobCachedInfo job;
    job.prefix = ijt.getJobId();
    job.name = JobName::fileNameWithoutPrefix(QFileInfo(ijt.getActiveFileName()).fileName());
    job.flowId = ijt.getFlowId();
    job.flowName = flow ? flow->getFlowName() : ijt.getFlowName();
    job.state = ijt.getJobState();
    job.inStateSince = ijt.getJobStateTime();
    if (const auto submitted = ijt.getSubmitInfo()) {
        job.userName = submitted->userName;
        job.submittedTo = submitted->submitPoint;
        job.initiated = fromTicketTime(submitted->submitTime);
    }
    if (flow && ijt.isHeld()) {
        const FlowObject connection = flow->getFlowObject(ijt.getCopiedForConnection());
        job.holdConnection = {connection.getId(), nameOf(connection)};
        job.onHoldSince = fromTicketTime(ijt.getActiveFileNameTime());
    }
    describeFile(ijt, job);
    if (const FlowObject checkpoint = checkpointOf(ijt, flow); !checkpoint.isNull())
        describeCheckpoint(ijt, checkpoint, job);
    const MetadataInfoData fields = metadataInfo(ijt);
    job.display = fields.display;
    job.fill = fields.fill;
    job.metadataComplete = fields.status != InfoStatus::Pending;
    return job;
}

static QStringList submittedJobs(const JobDBManager &jobs, const QString &user)
{
    const Permission visible = UserDBManager::instance().selectUserJobUsers(user);
    QStringList jobIds;
    for (const JobDBInfo &job : visible.all ? jobs.getJobs() : jobs.getUserJobs(QStringList(visible.ids) << user))
        jobIds.append(job.jobId);
    return jobIds;
}

QList<JobCachedInfo> JobInfoManager::getUserJobs(const QString &user, int hours, int flags, const QStringList &checkpointJobs)
{
    QStringList jobIds = flags == 1 ? QStringList() : checkpointJobs;
    if (flags != 2)
        jobIds += submittedJobs(d->jobDb, user);
    jobIds.removeDuplicates();
    const QDateTime oldest = QDateTime::currentDateTime().addSecs(-3600 * qint64(hours));
    QList<JobCachedInfo> jobs;
    for (const QString &jobId : std::as_const(jobIds)) {
        const std::optional<IJT> ijt = d->ticket(jobId);
        const FlowPtr flow = ijt ? flowOf(*ijt) : nullptr;
        if (!ijt || ijt->getHiddenMark() == "Yes"_L1)
            continue;
        const bool onItsWay = flow && FileManager::instance().fileIsMobile(*ijt, *flow);
        if (onItsWay || fromTicketTime(ijt->getActiveFileNameTime()) >= oldest)
            jobs.append(d->describe(*ijt, flow));
    }
    return jobs;
}
