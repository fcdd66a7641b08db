#pragma once

#include "corekit/base/lease.h"
#include "platform/files.h"

#include <QByteArray>
#include <QHash>
#include <QMap>

#include <mutex>
#include <thread>

struct inotify_event;

namespace ZECore {

// In folders that lie deeper, nothing is known about the writers. Somebody may have nested folders without end, and their long
// paths cost time and memory.
constexpr int deepestFollowed = 50;

// Knows which files in watched folders have been written and not yet closed, by following inotify. A server that runs as an
// ordinary user needs this for the files of other users, about which the kernel tells it nothing else. Any thread; it outlives
// its leases.
class OpenWriters
{
public:
    OpenWriters() = default;
    ~OpenWriters();

    // Follows the folder, and all below it but jobs, as long as the lease lasts. Empty when the system allows no further watch.
    Lease follow(const QByteArray &folder);

    // Unknown for a file that was there before its folder was followed and has not been closed since.
    platform::Writing stateOf(const QByteArray &file);

private:
    struct File
    {
        // Identical events that follow each other arrive as one, so this count may be off.
        int opened = 0;
        bool isWritten = false;

        // It came into being and was not written under this name. Who creates a file has it open from then on; one that was
        // linked into place has nobody.
        bool isNew = false;

        bool isOlderThanWatch = false;
    };

    struct Folder
    {
        QByteArray path;

        // Files that nobody has open are not listed.
        QHash<QByteArray, File> files;
    };

    // What is known about the files that a folder holds when its watch is added.
    enum class Content { Unknown, Complete };

    void run(std::stop_token);

    // The callers of all that follow hold the lock.
    bool start();
    void addWatches(QList<QByteArray> folders, Content);

    // Returns the folders in it, unless it was watched already.
    QList<QByteArray> addWatch(const QByteArray &path, Content);
    void removeWatches(const QByteArray &path);
    void readEvents();
    void handle(const inotify_event &);
    void handleFolder(const inotify_event &, const QByteArray &path);
    void handleFile(const inotify_event &, Folder &);
    void startAnew();

    std::mutex m_mutex;
    int m_inotify = -1;
    int m_wakeUp = -1;
    QHash<QByteArray, int> m_leasesOfRoot;
    QHash<int, Folder> m_folders;

    // Sorted, so that all below a folder follow each other.
    QMap<QByteArray, int> m_watchOfPath;

    // The file that has just left its name, and the number by which the event for its new name refers to it.
    File m_movingFile;
    quint32 m_moveCookie = 0;
    std::jthread m_thread;
};

} // namespace ZECore
