#pragma once

#include "corekit/jobs/ijt_queue.h"
#include "server/watch/basic_watch_folder.h"

#include <QHash>
#include <QSet>

#include <chrono>
#include <mutex>

class OstrelSettings;

namespace ZECore {
class GAOutputFolder;
}

// Paths at which files have arrived in the last half minute or so. Any thread.
class RecentArrivals
{
public:
    // Notes the path, and tells whether it was there already.
    bool repeats(const QString &path);

private:
    std::mutex m_mutex;
    QSet<QString> m_latest;
    QSet<QString> m_earlier;
    std::chrono::steady_clock::time_point m_latestSince;
};

// Makes jobs of what a folder has found: a new file gets its prefix and its ticket, a known job an "Arrival" at the element.
// Any thread.
class WatchFolderObserver : public ZECore::Observer
{
public:
    WatchFolderObserver(ZECore::IJTQueue &, const OstrelSettings &);

    bool update(ZECore::BasicWatchFolder &, const QString &path) override;

    // True for problem jobs and for jobs that go round in a ring, which would otherwise do so at full speed.
    bool waitsForScan(const QString &path) const override;

private:
    bool takeKnownJob(ZECore::BasicWatchFolder &, const ZECore::Flow &, const QString &path, ZECore::IJT);

    // The new job inherits the history and the data of its origin, if it has one.
    bool takeNewJob(ZECore::BasicWatchFolder &, const ZECore::Flow &, const QString &path, const ZECore::IJT &origin = {});

    bool takeOutputOfApplication(ZECore::GAOutputFolder &, const ZECore::Flow &, const QString &path);
    bool mayReportFailure(const QString &path);

    ZECore::IJTQueue &m_queue;
    const OstrelSettings &m_settings;
    mutable RecentArrivals m_arrivals;
    std::mutex m_mutex;

    // When it was last logged that a file could not be taken.
    QHash<QString, std::chrono::steady_clock::time_point> m_reportedAt;
};

// An item on an FTP server is queued as a ticket that is not on disk yet; its element's tool fetches it.
class FtpWatchFolderObserver : public ZECore::Observer
{
public:
    explicit FtpWatchFolderObserver(ZECore::IJTQueue &);

    bool update(ZECore::BasicWatchFolder &, const QString &remotePath) override;

private:
    ZECore::IJTQueue &m_queue;
};
