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

// Asks the kernel's list, not the file system: that may be the one that hangs.
QString mountOf(const QString &folder)
{
    QFile list(QStringLiteral("/proc/self/mountinfo"));
    if (!list.open(QIODevice::ReadOnly))
        return folder;
    QString mount = QStringLiteral("/");
    for (const QByteArray &line : list.readAll().split('\n')) {
        const QByteArray point = line.split(' ').value(4).replace("\\040", " ").replace("\\134", "\\");
        const QString place = QFile::decodeName(point);
        if (place.size() > mount.size() && (folder + u'/').startsWith(place + u'/'))
            mount = place;
    }
    return mount;
}

} // namespace

bool FileHandler::isReachable(const QString &folder)
{
    if (folder.isEmpty())
        return false;
    const QString mount = mountOf(folder);
    {
        const std::lock_guard lock(hangingMutex);
        if (hangingMounts.contains(mount))
            return false;
    }
    const auto question = std::make_shared<Question>();
    std::thread([question, folder, mount] {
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
