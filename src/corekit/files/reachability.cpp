#include "corekit/files/file_handler.h"

#include <QFile>
#include <QFileInfo>
#include <QSet>

#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>

namespace ZECore {

namespace {

constexpr auto answersWithin = std::chrono::seconds(10);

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

// Asks the kernel's list, not the file system: that may be the one that hangs.
Mount mountOf(const QString &folder)
{
    static const QList<QByteArray> localKinds{"ext2", "ext3",  "ext4",    "xfs",  "btrfs", "f2fs",
                                              "zfs",  "tmpfs", "overlay", "vfat", "exfat"};
    Mount mount;
    QFile list(QStringLiteral("/proc/self/mountinfo"));
    if (!list.open(QIODevice::ReadOnly))
        return {folder};
    for (const QByteArray &line : list.readAll().split('\n')) {
        const QByteArray point = line.split(' ').value(4).replace("\\040", " ").replace("\\134", "\\");
        const QString place = QFile::decodeName(point);
        const bool holds = place == u"/" || (folder + u'/').startsWith(place + u'/');
        if (holds && place.size() >= mount.point.size())
            mount = {place, localKinds.contains(line.mid(line.indexOf(" - ") + 3).split(' ').first())};
    }
    return mount;
}

} // namespace

bool FileHandler::isReachable(const QString &folder)
{
    if (folder.isEmpty())
        return false;
    const auto [mount, isLocal] = mountOf(folder);
    if (isLocal)
        return QFileInfo::exists(folder);
    {
        const std::lock_guard lock(hangingMutex);
        if (hangingMounts.contains(mount))
            return false;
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
    if (question->changed.wait_for(lock, answersWithin, [&] { return question->isAnswered; }))
        return question->exists;
    // The lock is still held: an answer from now on finds the mount in the list, and takes it out.
    const std::lock_guard hangs(hangingMutex);
    hangingMounts.insert(mount);
    return false;
}

} // namespace ZECore
