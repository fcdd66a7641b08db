#include "server/watch/open_writers.h"

#include "corekit/files/job_name.h"
#include "corekit/jobs/step_work.h"
#include "corekit/log/log_message.h"

#include <QFile>

#include <filesystem>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <unistd.h>

using platform::Writing;

namespace ZECore {

namespace {

constexpr quint32 followedEvents =
    IN_CREATE | IN_OPEN | IN_MODIFY | IN_CLOSE | IN_MOVE | IN_DELETE | IN_MOVE_SELF | IN_EXCL_UNLINK | IN_ONLYDIR;

// The kernel keeps 16,384 events. Looking into a folder makes four, and giving up its watch one. If events were lost again, a new
// start would need another one. Nothing is known about the writers in further folders.
constexpr qsizetype mostFollowedAtOnce = 3000;

bool isOwnItem(const QByteArray &name)
{
    const QString text = QFile::decodeName(name);
    return !JobName::getPrefix(text).isEmpty() || !StepWork::jobOfStaged(text).isEmpty();
}

// Setting a file's time is reported like a write, but leaves its two times different.
bool wasLastChangedByWriting(const QByteArray &path)
{
    struct stat status;
    return ::lstat(path, &status) == 0 && status.st_mtim.tv_sec == status.st_ctim.tv_sec &&
           status.st_mtim.tv_nsec == status.st_ctim.tv_nsec;
}

} // namespace

OpenWriters::~OpenWriters()
{
    if (!m_thread.joinable())
        return;
    m_thread.request_stop();
    ::eventfd_write(m_wakeUp, 1);
    m_thread.join();
    ::close(m_inotify);
    ::close(m_wakeUp);
}

Lease OpenWriters::follow(const QByteArray &folder)
{
    const std::lock_guard lock(m_mutex);
    if (m_inotify < 0 && !start())
        return {};
    readEvents();
    addWatches({folder}, Content::Unknown);
    if (!m_watchOfPath.contains(folder))
        return {};
    ++m_leasesOfRoot[folder];
    return Lease([this, folder] {
        const std::lock_guard lock(m_mutex);
        if (--m_leasesOfRoot[folder] > 0)
            return;
        m_leasesOfRoot.remove(folder);
        removeWatches(folder);
    });
}

// False when the system has no handle or thread to spare.
bool OpenWriters::start()
{
    m_inotify = ::inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    m_wakeUp = ::eventfd(0, EFD_CLOEXEC);
    try {
        if (m_inotify >= 0 && m_wakeUp >= 0)
            m_thread = std::jthread([this](std::stop_token stop) { run(stop); });
    } catch (const std::system_error &) {
        log_debug("No thread for following open files", "OpenWriters::start");
    }
    if (m_thread.joinable())
        return true;
    ::close(std::exchange(m_inotify, -1));
    ::close(std::exchange(m_wakeUp, -1));
    return false;
}

Writing OpenWriters::stateOf(const QByteArray &path)
{
    const std::lock_guard lock(m_mutex);
    readEvents();
    const qsizetype slash = path.lastIndexOf('/');
    const auto folder = m_folders.constFind(m_watchOfPath.value(path.left(slash), -1));
    if (folder == m_folders.cend())
        return Writing::Unknown;
    const auto file = folder->files.constFind(path.mid(slash + 1));
    if (file == folder->files.cend())
        return Writing::Closed;
    // One that is open and has not been written may be read, or may be about to be written.
    const bool isOpen = file->opened > 0 ? file->isWritten || file->isNew : file->isWritten && wasLastChangedByWriting(path);
    return isOpen ? Writing::Open : Writing::Unknown;
}

// A new folder needs its watch at once, before files are written in it.
void OpenWriters::run(std::stop_token stop)
{
    while (!stop.stop_requested()) {
        pollfd sources[] = {{m_inotify, POLLIN, 0}, {m_wakeUp, POLLIN, 0}};
        ::poll(sources, std::size(sources), -1);
        const std::lock_guard lock(m_mutex);
        readEvents();
    }
}

// Goes down level by level, so that the folders at the top are watched first.
void OpenWriters::addWatches(QList<QByteArray> folders, Content content)
{
    for (qsizetype i = 0; i < std::min(mostFollowedAtOnce, folders.size()); ++i)
        folders << addWatch(QByteArray(folders[i]), content);
}

QList<QByteArray> OpenWriters::addWatch(const QByteArray &path, Content content)
{
    if (path.count('/') > deepestFollowed)
        return {};
    // A folder that is watched already keeps its number, also under a new name.
    const int watch = ::inotify_add_watch(m_inotify, path, followedEvents);
    if (watch < 0)
        return {};
    // What has been made in it since has an event of its own.
    if (m_watchOfPath.value(path, -1) == watch)
        return {};
    const bool notesFiles = content == Content::Unknown && !m_folders.contains(watch);
    if (m_watchOfPath.value(m_folders[watch].path) == watch && !m_leasesOfRoot.contains(m_folders[watch].path))
        m_watchOfPath.remove(m_folders[watch].path);
    m_folders[watch].path = path;
    m_watchOfPath.insert(path, watch);
    QList<QByteArray> inner;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(path.toStdString(), error), end; !error && entry != end;
         entry.increment(error)) {
        const QByteArray name = QByteArray::fromStdString(entry->path().filename());
        std::error_code unknown;
        if (isOwnItem(name) || entry->is_symlink(unknown))
            continue;
        if (entry->is_directory(unknown))
            inner << path + '/' + name;
        else if (notesFiles)
            m_folders[watch].files[name].isOlderThanWatch = true;
    }
    return inner;
}

// Spares what a lease on a folder above or below still needs. Somebody may rename folders all the time, so this looks at no
// others.
void OpenWriters::removeWatches(const QByteArray &path)
{
    const bool isThere = ::access(path, F_OK) == 0;
    // Goes up from the folder, for there may be thousands of leases.
    const auto isHeld = [&](QByteArray folder) {
        while (isThere && !folder.isEmpty() && !m_leasesOfRoot.contains(folder))
            folder.truncate(folder.lastIndexOf('/'));
        return isThere && !folder.isEmpty();
    };
    if (isHeld(path))
        return;
    const QByteArray below = path + '/';
    QList<QByteArray> released{path};
    for (auto entry = m_watchOfPath.lowerBound(below); entry != m_watchOfPath.end() && entry.key().startsWith(below); ++entry) {
        if (!isHeld(entry.key()))
            released << entry.key();
    }
    for (const QByteArray &folder : std::as_const(released)) {
        if (!m_watchOfPath.contains(folder))
            continue;
        const int watch = m_watchOfPath.take(folder);
        ::inotify_rm_watch(m_inotify, watch);
        m_folders.remove(watch);
    }
}

void OpenWriters::readEvents()
{
    alignas(inotify_event) char events[1 << 16];
    for (ssize_t size = 0; (size = ::read(m_inotify, events, sizeof events)) > 0;) {
        for (const char *next = events; next < events + size;) {
            const auto &event = *reinterpret_cast<const inotify_event *>(next);
            handle(event);
            next += sizeof event + event.len;
        }
    }
}

void OpenWriters::handle(const inotify_event &event)
{
    if (event.mask & IN_Q_OVERFLOW)
        return startAnew();
    const auto folder = m_folders.find(event.wd);
    if (folder == m_folders.end())
        return;
    if (event.mask & (IN_IGNORED | IN_MOVE_SELF | IN_ISDIR))
        handleFolder(event, QByteArray(folder->path));
    else if (event.len > 0)
        handleFile(event, *folder);
}

void OpenWriters::handleFolder(const inotify_event &event, const QByteArray &path)
{
    if (event.mask & IN_IGNORED) {
        if (m_watchOfPath.value(path) == event.wd)
            m_watchOfPath.remove(path);
        m_folders.remove(event.wd);
    } else if (event.mask & IN_MOVE_SELF) {
        // If it has only been renamed among the folders that we follow, it has its new path by now, and stays.
        removeWatches(path);
    } else if ((event.mask & (IN_CREATE | IN_MOVED_TO)) && !isOwnItem(event.name)) {
        addWatches({path + '/' + event.name}, event.mask & IN_CREATE ? Content::Unknown : Content::Complete);
    }
}

void OpenWriters::handleFile(const inotify_event &event, Folder &folder)
{
    const QByteArray name(event.name);
    File file = folder.files.take(name);
    if (event.mask & (IN_DELETE | IN_MOVED_FROM)) {
        m_movingFile = file;
        m_moveCookie = event.cookie;
        return;
    }
    if (event.mask & IN_MOVED_TO)
        file = m_moveCookie == event.cookie ? m_movingFile : File();
    else if (event.mask & IN_CREATE)
        file = {.isNew = true};
    else if (event.mask & IN_MODIFY)
        file.isWritten = true;
    else if (event.mask & IN_OPEN)
        ++file.opened;
    else if (event.mask & IN_CLOSE_NOWRITE)
        file.opened = std::max(0, file.opened - 1);
    else if (event.mask & IN_CLOSE_WRITE)
        file = {.opened = std::max(0, file.opened - 1)};
    if (file.opened > 0 || file.isWritten || file.isNew || file.isOlderThanWatch)
        folder.files.insert(name, file);
}

// Events were lost, so nothing is known about any file.
void OpenWriters::startAnew()
{
    for (auto folder = m_folders.keyBegin(); folder != m_folders.keyEnd(); ++folder)
        ::inotify_rm_watch(m_inotify, *folder);
    m_folders.clear();
    m_watchOfPath.clear();
    addWatches(m_leasesOfRoot.keys(), Content::Unknown);
}

} // namespace ZECore
