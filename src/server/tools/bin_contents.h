#pragma once

#include "corekit/flow/flow_object.h"
#include "corekit/log/log_interface.h"
#include "corekit/tickets/ijt.h"

#include <QHash>

#include <chrono>
#include <map>
#include <mutex>

// The jobs in the folder of one recycle bin. It disposes of the oldest ones when there are too many, when they are too large
// together, or when they are too old. In a folder that the user has chosen, it touches only what recycle bins have put there:
// other flows may keep their jobs in it. Any thread.
class BinContents
{
public:
    BinContents(const ZECore::FlowObject &element, std::shared_ptr<ZECore::ILogInterface>);
    QString folder() const { return m_folder; }

    // Notes that this file, which is about to be moved into the folder, is the bin's. It is then known after a restart, even when
    // the server is killed right after the move.
    void expect(const ZECore::IJT &, const QString &file) const;

    // Enters a job that has just been moved into the folder, and applies the limits.
    void addArrived(const QString &name);

    void applyLimits();

private:
    struct Job
    {
        QString name;
        qint64 bytes = 0;

        // Each try to dispose of it may fail, every minute for months.
        bool isFailureTold = false;
    };

    // Not by the machine's clock: it may be set while jobs lie here.
    using Clock = std::chrono::steady_clock;
    using Jobs = std::multimap<Clock::time_point, Job>;

    // The jobs that lay in the folder before the flow was started.
    void takePresentJobs();
    bool isOurs(const QString &name) const;

    void add(const QString &name, Clock::time_point arrival);
    Jobs::iterator forget(Jobs::iterator);
    bool exceedsLimits(Clock::time_point arrival) const;
    bool forgetMissingJobs();
    bool dispose(Job &) const;
    bool takeAway(const QString &path) const;

    const QString m_folder;
    const int m_maxJobs;
    const qint64 m_maxBytes;
    const std::chrono::hours m_maxAge;
    const bool m_usesSystemBin;
    const bool m_stripsPrefix;
    const bool m_isOwnFolder;
    const std::shared_ptr<ZECore::ILogInterface> m_log;

    std::mutex m_mutex;

    // False until the limits are first applied, and while the folder can't be listed: its share may come back later.
    bool m_hasTakenPresentJobs = false;

    Jobs m_jobs;
    QHash<QString, Jobs::iterator> m_byName;
    qint64 m_bytes = 0;
    Clock::time_point m_nextListing;
};
