#pragma once

#include "corekit/base/timer_thread.h"
#include "corekit/log/log_interface.h"
#include "platform/process.h"
#include "server/watch/watch_folder.h"

#include <QSet>

#include <chrono>

namespace ZECore {

// The folder from which a generic application reads. A job in it goes with the last of the results that the application writes
// for it, or after some time. Other items are left alone. Any thread.
class GAInputFolder : public Runnable
{
public:
    GAInputFolder(const QString &path, bool cleanUp, int afterOutputs, std::chrono::milliseconds orTime,
                  std::shared_ptr<ILogInterface>);

    void start() override;
    void stop() override;
    bool hasStopped() const override;
    RunnableType getType() const override { return RunnableType::ApplicationInput; }

    void setApplication(const ProcessRef &, std::chrono::steady_clock::time_point killTime);

    // Does nothing before the kill time.
    void killExternalApp();

    // What goes with the last result of a job.
    struct Originals
    {
        QStringList files;
        int lastResult = 0;
    };

    // There are none when the folder is not cleaned up after results.
    Originals originalsOf(const QString &jobId) const;

private:
    void removeOldJobs();

    // False when the job is still there.
    bool removeJob(const QString &path);

    const QString m_folder;
    const bool m_cleanUp;
    const int m_afterOutputs;
    const std::chrono::milliseconds m_afterTime;
    const std::shared_ptr<ILogInterface> m_log;
    std::mutex m_mutex;
    ProcessRef m_application;
    std::chrono::steady_clock::time_point m_killTime;

    // The jobs in the folder, by their names and change times. Only the timer's thread uses it.
    QHash<std::pair<QString, QDateTime>, std::chrono::steady_clock::time_point> m_seenSince;

    TimerThread m_timer;
};

// A folder into which generic applications write, under names that keep the job's prefix.
class GAOutputFolder : public WatchFolder
{
public:
    GAOutputFolder(const QString &path, ScanPeriod period, QSet<std::shared_ptr<GAInputFolder>>);

    // Those in the folder of the application that has the job.
    GAInputFolder::Originals originalsOf(const QString &jobId) const;

private:
    const QSet<std::shared_ptr<GAInputFolder>> m_inputs;
};

} // namespace ZECore
