#include "corekit/files/file_handler.h"

#include <QFile>
#include <QFileInfo>
#include <QHash>
#include <QSet>

#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>

namespace ZECore {

namespace {

thread_local std::chrono::milliseconds patience = std::chrono::seconds(10);

struct Question
{
    std::mutex mutex;
    std::condition_variable changed;
    bool isAnswered = false, exists = false;
};

std::mutex hangingMutex;
QSet<QString> hangingMounts;

struct Mount
{
    QString point = QStringLiteral("/");
    bool isLocal = false; // on a disk of this machine, where every call returns
};

// The kernel's list, not older than a second.
QByteArray mountList()
{
    using Clock = std::chrono::steady_clock;
    thread_local QByteArray list;
    thread_local Clock::time_point read;
    if (!list.isEmpty() && Clock::now() - read < std::chrono::seconds(1))
        return list;
    QFile file(QStringLiteral("/proc/self/mountinfo"));
    list = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    read = Clock::now();
    return list;
}

// Asks the kernel, not the file system: that may be the one that hangs.
Mount mountOf(const QString &folder)
{
    static const QList<QByteArray> localKinds{"ext2", "ext3",  "ext4",    "xfs",  "btrfs", "f2fs",
                                              "zfs",  "tmpfs", "overlay", "vfat", "exfat"};
    Mount mount;
    const QByteArray list = mountList();
    if (list.isEmpty())
        return {folder};
    for (const QByteArray &line : list.split('\n')) {
        const QByteArray point = line.split(' ').value(4).replace("\\040", " ").replace("\\134", "\\");
        const QString place = QFile::decodeName(point);
        const bool holds = place == u"/" || (folder + u'/').startsWith(place + u'/');
        if (holds && place.size() >= mount.point.size())
            mount = {place, localKinds.contains(line.mid(line.indexOf(" - ") + 3).split(' ').first())};
    }
    return mount;
}

// Whether the folder exists; none: nobody answers.
std::optional<bool> ask(const QString &folder)
{
    const auto [mount, isLocal] = mountOf(folder);
    if (isLocal)
        return QFileInfo::exists(folder);
    {
        const std::lock_guard lock(hangingMutex);
        if (hangingMounts.contains(mount))
            return std::nullopt;
    }
    const auto question = std::make_shared<Question>();
    std::thread([question, folder, mount = mount] {
        const bool exists = QFileInfo::exists(folder);
        {
            const std::lock_guard lock(question->mutex);
            question->exists = exists;
            question->isAnswered = true;
        }
        question->changed.notify_all();
        const std::lock_guard lock(hangingMutex);
        hangingMounts.remove(mount);
    }).detach();
    std::unique_lock lock(question->mutex);
    if (question->changed.wait_for(lock, patience, [&] { return question->isAnswered; }))
        return question->exists;
    // The lock is still held: an answer from now on finds the mount in the list, and takes it out.
    const std::lock_guard hangs(hangingMutex);
    hangingMounts.insert(mount);
    return std::nullopt;
}

} // namespace

std::optional<bool> FileHandler::exists(const QString &path)
{
    return path.isEmpty() ? false : ask(path);
}

void FileHandler::setPatience(std::chrono::milliseconds time)
{
    patience = time;
}

bool FileHandler::isReachable(const QString &folder)
{
    return exists(folder).value_or(false);
}

bool FileHandler::answers(const QString &folder)
{
    using Clock = std::chrono::steady_clock;
    static std::mutex mutex;
    static QHash<QString, Clock::time_point> answered; // not asked again for a second: a thousand jobs may lie in it
    {
        const std::lock_guard lock(mutex);
        const auto last = answered.constFind(folder);
        if (last != answered.cend() && Clock::now() - *last < std::chrono::seconds(1))
            return true;
    }
    if (!ask(folder))
        return false;
    const std::lock_guard lock(mutex);
    if (answered.size() > 10'000)
        answered.clear();
    answered.insert(folder, Clock::now());
    return true;
}

bool FileHandler::isAway(const QString &path)
{
    const QString folder = QFileInfo(path).path();
    return !answers(folder) || !QFileInfo::exists(folder);
}

} // namespace ZECore
