#include "corekit/files/file_handler.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_step.h"
#include "server/watch/watch_folder.h"

#include <QDir>
#include <QFileInfo>

namespace ZECore {

GAInputFolder::GAInputFolder(const QString &path, bool cleanUp, int afterOutputs, int orMinutes)
    : folder_(path), cleanUp_(cleanUp), afterOutputs_(afterOutputs), afterMinutes_(orMinutes),
      timer_(std::chrono::seconds(30), [this](std::stop_token) { removeOldJobs(); })
{
}

void GAInputFolder::start()
{
    if (cleanUp_ && afterMinutes_ > 0)
        timer_.start();
}

void GAInputFolder::stop()
{
    timer_.stop();
}
bool GAInputFolder::hasStopped() const
{
    return !timer_.isRunning();
}

void GAInputFolder::setApplication(const ProcessRef &application, const QDateTime &killTime)
{
    const std::lock_guard lock(mutex_);
    application_ = application;
    killTime_ = killTime;
}

void GAInputFolder::killExternalApp()
{
    ProcessRef application;
    {
        const std::lock_guard lock(mutex_);
        if (application_.pid < 0 || QDateTime::currentDateTime() < killTime_)
            return;
        application = std::exchange(application_, {});
    }
    SystemProcess::killGroup(application);
}

void GAInputFolder::notifyOutput(const QString &jobId)
{
    if (!cleanUp_ || afterOutputs_ <= 0 || jobId.isEmpty())
        return;
    {
        const std::lock_guard lock(mutex_);
        if (++outputs_[jobId] < afterOutputs_)
            return;
        outputs_.remove(jobId);
    }
    for (const QString &name : QDir(folder_).entryList({u'_' + jobId + QStringLiteral("_*")}, QDir::AllEntries))
        removeJob(folder_ + u'/' + name);
}

void GAInputFolder::removeOldJobs()
{
    const QDateTime oldest = QDateTime::currentDateTime().addSecs(-60 * qint64(afterMinutes_));
    for (const QFileInfo &item : QDir(folder_).entryInfoList(QDir::AllEntries | QDir::NoDotAndDotDot)) {
        const QDateTime arrived = item.metadataChangeTime(); // a move into the folder counts, the age of the file doesn't
        if (arrived < oldest)
            removeJob(item.absoluteFilePath());
    }
}

void GAInputFolder::removeJob(const QString &path)
{
    const QString jobId = JobName::getPrefix(QFileInfo(path).fileName());
    JobClaim claim = FileManager::instance().claim(jobId);
    if (!claim && FileManager::instance().isClaimed(jobId))
        return; // somebody works on it just now
    if (!claim || claim.ticket().isNull() || claim.ticket().getActiveFileName() != path) {
        (void)FileHandler::remove(path);
        return;
    }
    JobStep end(claim); // nothing goes on: the job ends here
    (void)end.commit(Logging::instance());
}

GAOutputFolder::GAOutputFolder(const QString &path, int periodSeconds, std::shared_ptr<GAInputFolder> input)
    : WatchFolder(path, periodSeconds), input_(std::move(input))
{
}

void GAOutputFolder::notifyInputFolder(const QString &oldPath)
{
    if (input_)
        input_->notifyOutput(JobName::getPrefix(QFileInfo(oldPath).fileName()));
}

} // namespace ZECore
