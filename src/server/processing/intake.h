#pragma once

#include "corekit/jobs/ijt_queue.h"
#include "server/watch/basic_watch_folder.h"

#include <QSet>
#include <QString>

#include <chrono>
#include <mutex>

class OstrelSettings;

namespace ZECore {
class GAOutputFolder;
}

// What was noted lately. A text is forgotten between one and two periods after it was noted. Any thread.
class RecentTexts
{
public:
    explicit RecentTexts(std::chrono::seconds period) : m_period(period) {}

    // True for a text that is known. Notes any other one.
    bool repeats(const QString &text);

private:
    const std::chrono::seconds m_period;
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
    // Why an item can't be taken now, as the end of a sentence: it waits until this is so. Empty when its folder has done its
    // part.
    using Obstacle = QString;

    Obstacle take(ZECore::BasicWatchFolder &, const QString &path);
    Obstacle takeKnownJob(ZECore::BasicWatchFolder &, const ZECore::Flow &, const QString &path, ZECore::IJT);

    // The new job inherits the history and the data of its origin, if it has one.
    Obstacle takeNewJob(ZECore::BasicWatchFolder &, const ZECore::Flow &, const QString &path, const ZECore::IJT &origin = {});

    // Tells people why the step that was to take a new job has failed.
    void reportUntaken(const ZECore::JobStep &, const ZECore::BasicWatchFolder &, const ZECore::Flow &, const QString &path);

    Obstacle takeOutputOfApplication(ZECore::GAOutputFolder &, const ZECore::Flow &, const QString &path);

    ZECore::IJTQueue &m_queue;
    const OstrelSettings &m_settings;

    // Paths at which files have arrived.
    mutable RecentTexts m_arrivals{std::chrono::seconds(30)};

    // Paths of files that could not be taken, and why. Their folders try again and again, perhaps all night; to log that once in
    // an hour or two is enough.
    RecentTexts m_reported{std::chrono::hours(1)};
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
