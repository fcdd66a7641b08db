#pragma once

#include "corekit/flow/flow_object.h"
#include "corekit/log/log_interface.h"

#include <QDateTime>
#include <QHash>

#include <chrono>
#include <map>
#include <mutex>

// The jobs in the folder of one recycle bin. It disposes of the oldest ones when there are too many, when they are too large
// together, or when they are too old. In a folder that the user has chosen, only jobs are ever touched. Any thread.
class BinContents
{
public:
    BinContents(const ZECore::FlowObject &element, std::shared_ptr<ZECore::ILogInterface>);
    QString folder() const { return m_folder; }

    // Enters a job that has just been moved into the folder, and applies the limits.
    void addArrived(const QString &name);

    void applyLimits();

private:
    struct Job
    {
        QString name;
        qint64 bytes = 0;
    };
    using Jobs = std::multimap<QDateTime, Job>;

    void add(const QString &name, const QDateTime &arrival);
    Jobs::iterator forget(Jobs::iterator);
    bool exceedsLimits(const QDateTime &arrival) const;
    bool forgetMissingJobs();
    bool dispose(const QString &name) const;
    bool takeAway(const QString &path) const;

    const QString m_folder;
    const int m_maxJobs;
    const qint64 m_maxBytes;
    const int m_maxHours;
    const bool m_usesSystemBin;
    const bool m_stripsPrefix;
    const std::shared_ptr<ZECore::ILogInterface> m_log;

    std::mutex m_mutex;
    Jobs m_jobs;
    QHash<QString, Jobs::iterator> m_byName;
    qint64 m_bytes = 0;
    std::chrono::steady_clock::time_point m_nextListing;
};
