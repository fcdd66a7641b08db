#include "server/tools/recycle_bin.h"

#include "corekit/base/time_text.h"
#include "corekit/files/file_handler.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/log/log_manager.h"
#include "server/tools/move_failure.h"

#include <QDir>
#include <QFileInfo>

using namespace ZECore;

namespace {

QString keyOf(const QString &flowId, const QString &elementId)
{
    return flowId + u'_' + elementId;
}

// When the job came into the bin. Its ticket may have been cleaned up long before; a file that was never a job counts as the
// oldest.
QDateTime arrivalOf(const QFileInfo &job)
{
    const QString jobId = JobName::getPrefix(job.fileName());
    if (jobId.isEmpty())
        return QDateTime::fromSecsSinceEpoch(0);
    const auto ticket = FileManager::instance().getFileIJTByPrefix(jobId);
    return ticket ? fromTicketTime(ticket->getActiveFileNameTime()) : job.metadataChangeTime();
}

} // namespace

struct RecycleBins::Bin
{
    struct Job
    {
        QString path;
        qint64 size = 0;
    };

    Bin(const FlowObject &element, std::shared_ptr<ILogInterface> log)
        : folder(element.getFolderPath()), most(element.getFieldAsInt(QStringLiteral("SaveNrOfJobs"))),
          mostBytes(qint64(element.getFieldAsInt(QStringLiteral("SaveMbOfJobs"))) << 20),
          hours(element.getFieldAsInt(QStringLiteral("SaveHoursOfJobs"))),
          toSystemBin(element.getFieldAsBool(QStringLiteral("SystemRecBin"))),
          stripsName(element.getFieldAsBool(QStringLiteral("StripUnikName"))), log(std::move(log))
    {
        for (const QFileInfo &job : QDir(folder).entryInfoList(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot))
            add(arrivalOf(job), job.absoluteFilePath());
    }

    void add(const QDateTime &time, const QString &path) { jobs.emplace(time, Job{path, FileHandler::getByteCount(path)}); }

    // The oldest go first; one that cannot go stays and holds up no other.
    template<class Condition>
    void dispose(const Condition &isTooMuch)
    {
        for (auto job = jobs.begin(); job != jobs.end() && isTooMuch(job->first);)
            job = remove(job->second.path) ? jobs.erase(job) : std::next(job);
    }

    qint64 bytes() const
    {
        qint64 sum = 0;
        for (const auto &job : jobs)
            sum += job.second.size;
        return sum;
    }

    void clean()
    {
        if (!QFileInfo::exists(folder)) // its share is away for a while: the jobs aren't
            return;
        std::erase_if(jobs, [](const auto &job) { return !QFileInfo::exists(job.second.path); });
        if (most <= 0 && mostBytes <= 0 && hours <= 0)
            return dispose([](const QDateTime &) { return true; });
        if (most > 0)
            dispose([this](const QDateTime &) { return int(jobs.size()) > most; });
        if (mostBytes > 0)
            dispose([this](const QDateTime &) { return bytes() > mostBytes; });
        if (hours > 0)
            dispose([oldest = QDateTime::currentDateTime().addSecs(-3600ll * hours)](const QDateTime &time) {
                return time < oldest;
            });
    }

    bool remove(const QString &path) const
    {
        const QString name = QFileInfo(path).fileName();
        if (!toSystemBin) {
            const bool removed = FileHandler::remove(path);
            log->log(removed ? LogType::Info : LogType::Error,
                     removed ? QStringLiteral("Job '%1' was removed from the recycle bin's backing folder")
                             : QStringLiteral("Can't remove job '%1' from the recycle bin's backing folder"),
                     name);
            return removed;
        }
        const QString plain = stripsName ? JobName::filePathWithoutPrefix(path) : path;
        const bool renamed = plain != path && FileHandler::rename(path, plain);
        const bool moved = FileHandler::moveToRecycleBin(renamed ? plain : path);
        if (renamed && !moved)
            (void)FileHandler::rename(plain, path);
        log->log(LogType::Info,
                 moved ? QStringLiteral("Job '%1' was moved from the recycle bin's backing folder to the system recycle bin")
                       : QStringLiteral("Can't move job '%1' from the recycle bin's backing folder to the system recycle bin"),
                 name);
        return moved;
    }

    const QString folder;
    const int most;
    const qint64 mostBytes;
    const int hours;
    const bool toSystemBin, stripsName;
    const std::shared_ptr<ILogInterface> log;
    std::mutex mutex; // for the jobs
    std::multimap<QDateTime, Job> jobs;
};

RecycleBins::RecycleBins() : m_timer(std::chrono::minutes(1), [this](std::stop_token) { clean(); }) {}

Lease RecycleBins::open(const QString &flowId, const QString &elementId)
{
    const FlowPtr flow = IFlowManager::instance()->getFlow(flowId);
    if (!flow)
        return {};
    const FlowObject element = flow->getFlowObject(elementId);
    const auto log = LogManager::instance().createLogInterface(QStringLiteral("Recycle bin"), flow->getFlowName(),
                                                               element.getName(), flowId, elementId);
    const auto bin = std::make_shared<Bin>(element, log);
    const QString key = keyOf(flowId, elementId);
    {
        const std::lock_guard lock(m_mutex);
        m_bins.insert_or_assign(key, bin);
    }
    m_timer.start();
    return Lease([this, key] {
        const std::lock_guard lock(m_mutex);
        m_bins.erase(key);
        if (m_bins.empty())
            m_timer.stop();
    });
}

void RecycleBins::clean()
{
    std::vector<std::shared_ptr<Bin>> bins;
    {
        const std::lock_guard lock(m_mutex);
        for (const auto &bin : m_bins)
            bins.push_back(bin.second);
    }
    for (const auto &bin : bins) {
        const std::lock_guard lock(bin->mutex);
        bin->clean();
    }
}

JobResult RecycleBins::acceptJob(JobRun &run)
{
    std::shared_ptr<Bin> bin;
    {
        const std::lock_guard lock(m_mutex);
        const auto found = m_bins.find(keyOf(run.flow().getId(), run.elementId()));
        if (found == m_bins.end())
            return JobResult::Suspend;
        bin = found->second;
    }
    JobStep step = run.step();
    IJT &ticket = step.putJob(run.jobPath(), bin->folder);
    ticket.setState(IJTState::New);
    ticket.setLeftFlow(true);
    if (!step.commit(run.log()))
        return explainFailedMove(run, step, bin->folder);
    const QFileInfo job(step.tickets().first().getActiveFileName());
    LogMessage record{LogType::Info, QStringLiteral("Job '%4' was moved to the recycle bin's backing folder")};
    record.file = job.fileName();
    record.folder = job.path();
    run.log().log(record);
    const std::lock_guard lock(bin->mutex);
    bin->add(QDateTime::currentDateTime(), job.absoluteFilePath());
    bin->clean();
    return JobResult::Finalize;
}

ActionRecycle::ActionRecycle(RecycleBins &bins) : BuiltInTool("RecycleBin", "Recycle bin", TaskCategory::Internal), m_bins(bins)
{
}

JobResult ActionRecycle::executeJobImpl(JobRun &run)
{
    run.log().log(LogType::Progress, QStringLiteral("Moving job into recycle bin..."));
    return m_bins.acceptJob(run);
}
