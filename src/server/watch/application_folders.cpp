#include "server/watch/application_folders.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_step.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

namespace ZECore {

static constexpr std::chrono::seconds betweenLooks(30);

GAInputFolder::GAInputFolder(const QString &path, bool cleanUp, int afterOutputs, std::chrono::milliseconds orTime,
                             std::shared_ptr<ILogInterface> log)
    : m_folder(path), m_cleanUp(cleanUp), m_afterOutputs(afterOutputs), m_afterTime(orTime), m_log(std::move(log)),
      m_timer(std::min<std::chrono::milliseconds>(orTime, betweenLooks), [this](std::stop_token) { removeOldJobs(); })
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

GAInputFolder::Originals GAInputFolder::originalsOf(const QString &jobId) const
{
    Originals originals{.files = {}, .lastResult = m_afterOutputs};
    if (!m_cleanUp || m_afterOutputs <= 0 || jobId.isEmpty() || !FileHandler::isReachable(m_folder))
        return originals;
    for (const QString &name : namesIn(m_folder, Names::OfFilesAndFolders)) {
        if (JobName::getPrefix(name) == jobId)
            originals.files << m_folder + u'/' + name;
    }
    return originals;
}

// A job's age counts from when it was first seen. By the time of its file, a job would look too old while the clock of its share
// is slow, and after the flow or the machine has been off.
void GAInputFolder::removeOldJobs()
{
    if (!FileHandler::isReachable(m_folder))
        return;
    const auto now = std::chrono::steady_clock::now();
    const auto seenBefore = std::exchange(m_seenSince, {});
    for (const QString &name : namesIn(m_folder, Names::OfFilesAndFolders)) {
        // What has no prefix belongs to the application, such as its own subfolders.
        const QString jobId = JobName::getPrefix(name);
        if (jobId.isEmpty())
            continue;
        const QString path = m_folder + u'/' + name;
        // The change time only tells a job from an earlier one of that name.
        const std::pair arrival(name, QFileInfo(path).metadataChangeTime());
        const auto since = seenBefore.value(arrival, now);
        if (now - since < m_afterTime || !removeJob(path)) {
            m_seenSince.insert(arrival, since);
            continue;
        }
        m_log->log({.type = LogType::Info,
                    .text = u"Removed job from the application's folder because its time there was over"_s,
                    .ticket = jobId,
                    .folder = m_folder,
                    .file = name},
                   LogWeight::Decisive);
    }
}

bool GAInputFolder::removeJob(const QString &path)
{
    const QString jobId = JobName::getPrefix(QFileInfo(path).fileName());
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

GAOutputFolder::GAOutputFolder(const QString &path, ScanPeriod period, QSet<std::shared_ptr<GAInputFolder>> inputs)
    : WatchFolder(path, std::move(period)), m_inputs(std::move(inputs))
{
}

GAInputFolder::Originals GAOutputFolder::originalsOf(const QString &jobId) const
{
    for (const auto &input : m_inputs) {
        if (GAInputFolder::Originals originals = input->originalsOf(jobId); !originals.files.isEmpty())
            return originals;
    }
    return {};
}

} // namespace ZECore
