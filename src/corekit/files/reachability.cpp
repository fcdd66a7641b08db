// The questions of FileHandler that return even when a share hangs. Whoever asks for a path that others have chosen, in a thread
// for which somebody waits, goes through these.
#include "corekit/files/file_handler.h"

#include "corekit/files/known_mounts.h"
#include "corekit/files/path_text.h"

#include <QFile>
#include <QFileInfo>
#include <QSet>

#include <condition_variable>
#include <memory>
#include <mutex>
#include <sys/stat.h>
#include <thread>

namespace ZECore {

namespace {

using namespace std::chrono_literals;

thread_local std::chrono::milliseconds patience = 10s;

// Without links. Empty when the path does not exist. That must be asked, too: to resolve the path of a mount point, the system
// needs no answer from the share.
QString existingPath(const QString &path)
{
    return QFileInfo::exists(path) ? QFileInfo(path).canonicalFilePath() : QString();
}

// It remembers all that it was asked for here.
QFileInfo lookAt(const QString &path)
{
    QFileInfo info(path);
    info.stat();
    (void)info.canonicalFilePath();
    return info;
}

// 0 when there is an item of that name.
int errorOf(const QString &path)
{
    struct stat status;
    return ::lstat(QFile::encodeName(path), &status) == 0 ? 0 : errno;
}

// Asks shares on threads of their own, and knows which of them hang.
class ShareProbe
{
public:
    // False when the share does not answer in time, or has not yet answered an earlier question.
    bool ask(const std::function<void()> &question, const QString &mountPoint)
    {
        std::unique_lock lock(m_mutex);
        if (m_hanging.contains(mountPoint))
            return false;
        const auto isAnswered = std::make_shared<bool>(false);
        try {
            std::thread([=, this] { askAndTell(question, mountPoint, *isAnswered); }).detach();
        } catch (const std::system_error &) { // The system has no thread to spare.
            return false;
        }
        if (!m_answered.wait_for(lock, patience, [&] { return *isAnswered; }))
            m_hanging.insert(mountPoint);
        return *isAnswered;
    }

private:
    void askAndTell(const std::function<void()> &question, const QString &mountPoint, bool &isAnswered)
    {
        question();
        const std::lock_guard lock(m_mutex);
        isAnswered = true;
        m_hanging.remove(mountPoint);
        m_answered.notify_all();
    }

    std::mutex m_mutex;
    std::condition_variable m_answered;
    QSet<QString> m_hanging;
};

ShareProbe &shareProbe()
{
    // Never destroyed: a thread that hangs in a share may outlive main().
    static ShareProbe *const probe = new ShareProbe;
    return *probe;
}

} // namespace

bool FileHandler::returns(const QString &path, const std::function<void()> &question)
{
    const platform::Mount mount = KnownMounts::mountOf(path);
    if (!mount.isLocal)
        return shareProbe().ask(question, mount.point);
    question();
    return true;
}

std::optional<bool> FileHandler::exists(const QString &path)
{
    if (path.isEmpty())
        return false;
    if (KnownMounts::isUnmounted(path))
        return std::nullopt;
    const platform::Mount mount = KnownMounts::mountOf(path);
    if (mount.isLocal)
        return QFileInfo::exists(path);
    const std::optional<QString> answer = ask(existingPath, path);
    if (!answer)
        return std::nullopt;
    // When the line has broken, not even the mount point seems to exist.
    if (answer->isEmpty() && ask(existingPath, mount.point).value_or(QString()).isEmpty())
        return std::nullopt;
    return !answer->isEmpty();
}

QString FileHandler::canonicalPath(const QString &path)
{
    return ask(existingPath, path).value_or(QString());
}

std::optional<QFileInfo> FileHandler::infoOf(const QString &path)
{
    const bool canBeThere = !path.isEmpty() && !KnownMounts::isUnmounted(path);
    const std::optional<QFileInfo> info = canBeThere ? ask(lookAt, path) : std::nullopt;
    return info && info->exists() ? info : std::nullopt;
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
    return KnownMounts::mountOf(folder).isLocal || ask(existingPath, folder);
}

bool FileHandler::isAway(const QString &path)
{
    return !isReachable(folderOf(path));
}

Presence FileHandler::presenceOf(const QString &path)
{
    if (KnownMounts::isUnmounted(folderOf(path)))
        return Presence::Unknown;
    const std::optional<int> error = ask(errorOf, path);
    if (error == 0)
        return Presence::There;
    // The share may have been unmounted since the first question.
    return error == ENOENT && !isAway(path) ? Presence::Gone : Presence::Unknown;
}

} // namespace ZECore
