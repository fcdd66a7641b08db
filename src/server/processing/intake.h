#pragma once

#include "corekit/jobs/ijt_queue.h"
#include "server/watch/watch_folder.h"

#include <QHash>

#include <chrono>
#include <memory>
#include <mutex>

class OstrelSettings;

// Makes jobs of what a folder has found: a new file gets its prefix and its ticket, a known job an "Arrival" at the element.
class WatchFolderObserver : public ZECore::Observer
{
public:
    WatchFolderObserver(ZECore::IJTQueue &, const OstrelSettings &);
    bool update(ZECore::BasicWatchFolder &, ZECore::FolderEvent, const QString &path) override;

private:
    void sendOn(const QString &path, const ZECore::Flow &);
    bool takeNewJob(ZECore::BasicWatchFolder &, ZECore::FlowPtr, const QString &path);
    bool takeOutputOfApplication(ZECore::GAOutputFolder &, const ZECore::Flow &, const QString &path);
    void arrive(ZECore::IJT, const ZECore::Flow &, const ZECore::FlowObject &element);
    bool isToldAnew(const QString &path);

    ZECore::IJTQueue &queue_;
    const OstrelSettings &settings_;
    std::mutex mutex_;
    QHash<QString, std::chrono::steady_clock::time_point> refused_; // files that could not be taken, and when that was said
};

// An item on an FTP server is queued as a ticket that is not on disk yet; its element's tool fetches it.
class FtpWatchFolderObserver : public ZECore::Observer
{
public:
    explicit FtpWatchFolderObserver(ZECore::IJTQueue &);
    bool update(ZECore::BasicWatchFolder &, ZECore::FolderEvent, const QString &remotePath) override;

private:
    ZECore::IJTQueue &queue_;
};
