#pragma once

#include "server/watch/watch_folder.h"

#include <QString>

#include <functional>
#include <memory>
#include <thread>

namespace ZECore {

// Decides which folder is scanned when, and hands jobs that a step has moved to the folders that they have reached. A pool of
// workers serves all folders of all flows. A share gets only a few of them, and one that takes long does not count against the
// pool's size, so a share that hangs holds up no other folder. Any thread.
class WatchFolderManager
{
public:
    // A job that has reached a place in no watched folder is handed to `takeUnwatched`.
    explicit WatchFolderManager(std::function<void(const QString &path)> takeUnwatched = {});
    ~WatchFolderManager();

    void registerWatchFolder(std::shared_ptr<WatchFolder>);
    void unregisterWatchFolder(const WatchFolder &);

    // A registered folder with this path, or with one above or below it.
    std::shared_ptr<WatchFolder> findRival(const QString &folder) const;

    // Nothing is scanned after this. It waits a few seconds for the workers; one that hangs in a share is left behind.
    void stop();

private:
    // Shared with the workers, which may outlive the manager.
    class Schedule;

    const std::shared_ptr<Schedule> m_schedule;
    const std::shared_ptr<OpenWriters> m_writers;
    std::jthread m_timer;
};

} // namespace ZECore
