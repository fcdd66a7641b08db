#include "server/watch/application_folders.h"

#include "corekit/files/file_handler.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_step.h"

#include <QDir>
#include <QFileInfo>

using namespace Qt::StringLiterals;

namespace ZECore {

GAInputFolder::GAInputFolder(const QString &path, bool cleanUp, int afterOutputs, std::chrono::milliseconds orTime,
                             std::shared_ptr<ILogInterface> log)
    : m_folder(path), m_cleanUp(cleanUp), m_afterOutputs(afterOutputs), m_afterTime(orTime), m_log(std::move(log)),
      m_jobsMayStayUntil(std::chrono::steady_clock::now() + orTime),
      m_timer(std::chrono::seconds(30), [this](std::stop_token) { removeOldJobs(); })
{
}

void GAInputFolder::start()
{
    if (m_cleanUp && m_afterTime > std::chrono::seconds(0))
        m_timer.start();
}

void GAInputFolder::stop()
{
    m_timer.stop();
}

bool GAInputFolder::hasStopped() const
{
    return !m_timer.isRunning();
}

void GAInputFolder::setApplication(const ProcessRef &application, std::chrono::steady_clock::time_point killTime)
{
    const std::lock_guard lock(m_mutex);
    m_application = application;
    m_killTime = killTime;
}

void GAInputFolder::killExternalApp()
{
    ProcessRef application;
    {
        const std::lock_guard lock(m_mutex);
        if (m_application.pid < 0 || std::chrono::steady_clock::now() < m_killTime)
            return;
        application = std::exchange(m_application, {});
    }
    if (SystemProcess::killGroup(application))
        m_log->log(LogType::Warning, u"The application was stopped because it ran longer than the time limit for processes"_s,
                   LogWeight::Decisive);
}

void GAInputFolder::notifyOutput(const QString &jobId)
{
    if (!m_cleanUp || m_afterOutputs <= 0 || jobId.isEmpty() || !FileHandler::isReachable(m_folder))
        return;
    const QStringList names = QDir(m_folder).entryList({u'_' + jobId + u"_*"_s}, QDir::AllEntries);
    {
        const std::lock_guard lock(m_mutex);
        // Nothing would end the count of a job that has gone.
        if (names.isEmpty() || ++m_outputsOfJob[jobId] < m_afterOutputs)
            return;
    }
    for (const QString &name : names)
        (void)removeJob(m_folder + u'/' + name);
}

// When the flow has just started, the machine has slept, or the clock was set forward, jobs look older than the time that the
// application has had for them.
bool GAInputFolder::mayAllStay()
{
    const auto now = std::chrono::steady_clock::now();
    if (m_clock.jump() > std::chrono::seconds(0))
        m_jobsMayStayUntil = now + m_afterTime;
    return now < m_jobsMayStayUntil;
}

void GAInputFolder::removeOldJobs()
{
    if (mayAllStay() || !FileHandler::isReachable(m_folder))
        return;
    const QDateTime oldest = QDateTime::currentDateTime().addDuration(-m_afterTime);
    for (const QFileInfo &item : QDir(m_folder).entryInfoList(QDir::AllEntries | QDir::NoDotAndDotDot)) {
        // What counts is when the job was moved into the folder, not when it was written.
        const QDateTime arrived = item.metadataChangeTime();
        // What has no prefix belongs to the application, such as its own subfolders.
        const QString jobId = JobName::getPrefix(item.fileName());
        if (arrived < oldest && !jobId.isEmpty() && removeJob(item.absoluteFilePath()))
            m_log->log({.type = LogType::Info,
                        .text = u"Removed job from the application's folder because its time there was over"_s,
                        .ticket = jobId,
                        .folder = m_folder,
                        .file = item.fileName()},
                       LogWeight::Decisive);
    }
}

bool GAInputFolder::removeJob(const QString &path)
{
    const QString jobId = JobName::getPrefix(QFileInfo(path).fileName());
    {
        const std::lock_guard lock(m_mutex);
        m_outputsOfJob.remove(jobId);
    }
    JobClaim claim = FileManager::instance().claim(jobId);
    // A job that is claimed is left for the next check.
    if (!claim && FileManager::instance().isClaimed(jobId))
        return false;
    if (!claim || claim.ticket().isNull() || claim.ticket().getActiveFileName() != path)
        return FileHandler::remove(path);
    // A step without a result ends the job and removes its file.
    JobStep end(claim);
    return end.commit(Logging::instance());
}

GAOutputFolder::GAOutputFolder(const QString &path, int periodSeconds, QSet<std::shared_ptr<GAInputFolder>> inputs)
    : WatchFolder(path, periodSeconds), m_inputs(std::move(inputs))
{
}

void GAOutputFolder::notifyInputFolders(const QString &oldPath)
{
    for (const auto &input : m_inputs)
        input->notifyOutput(JobName::getPrefix(QFileInfo(oldPath).fileName()));
}

} // namespace ZECore
