// The questions of FileHandler that must return even when a share hangs.
#include "corekit/files/file_handler.h"

#include "corekit/files/known_mounts.h"
#include "corekit/files/path_text.h"

#include <QFile>
#include <QFileInfo>
#include <QHash>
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

FileRights rightsOf(const QString &path)
{
    const QFileInfo item(path);
    return {.mayRead = item.isReadable(), .mayWrite = item.isWritable(), .mayEnter = item.isExecutable()};
}

// Asks shares on threads of their own, and knows which of them hang.
class ShareProbe
{
public:
    // Empty when the path's share does not answer in time, or has not yet answered an earlier question.
    template<typename Answer>
    std::optional<Answer> ask(Answer (*question)(const QString &), const QString &path, const QString &mountPoint)
    {
        std::unique_lock lock(m_mutex);
        if (m_hanging.contains(mountPoint))
            return std::nullopt;
        const auto answer = std::make_shared<std::optional<Answer>>();
        try {
            std::thread([=, this] { askAndTell(question, path, mountPoint, *answer); }).detach();
        } catch (const std::system_error &) { // The system has no thread to spare.
            return std::nullopt;
        }
        if (!m_answered.wait_for(lock, patience, [&] { return answer->has_value(); }))
            m_hanging.insert(mountPoint);
        return *answer;
    }

    // An answer counts for a second: a thousand jobs may lie in the folder.
    bool answers(const QString &folder, const QString &mountPoint)
    {
        {
            const std::lock_guard lock(m_mutex);
            m_lastAnswers.removeIf([](const auto &entry) { return Clock::now() - entry.value() >= 1s; });
            if (m_lastAnswers.contains(folder))
                return true;
        }
        return ask(existingPath, folder, mountPoint).has_value();
    }

private:
    using Clock = std::chrono::steady_clock;

    template<typename Answer>
    void askAndTell(Answer (*question)(const QString &), const QString &path, const QString &mountPoint,
                    std::optional<Answer> &answer)
    {
        const Answer found = question(path);
        const std::lock_guard lock(m_mutex);
        answer = found;
        m_hanging.remove(mountPoint);
        m_lastAnswers.insert(path, Clock::now());
        m_answered.notify_all();
    }

    std::mutex m_mutex;
    std::condition_variable m_answered;
    QSet<QString> m_hanging;
    QHash<QString, Clock::time_point> m_lastAnswers;
};

ShareProbe &shareProbe()
{
    // Never destroyed: a thread that hangs in a share may outlive main().
    static ShareProbe *const probe = new ShareProbe;
    return *probe;
}

bool canBeAsked(const QString &folder)
{
    return FileHandler::answers(folder) && !KnownMounts::isUnmounted(folder);
}

} // namespace

std::optional<bool> FileHandler::exists(const QString &path)
{
    if (path.isEmpty())
        return false;
    if (KnownMounts::isUnmounted(path))
        return std::nullopt;
    const platform::Mount mount = KnownMounts::mountOf(path);
    if (mount.isLocal)
        return QFileInfo::exists(path);
    const std::optional<QString> answer = shareProbe().ask(existingPath, path, mount.point);
    if (!answer)
        return std::nullopt;
    // When the line has broken, not even the mount point seems to exist.
    if (answer->isEmpty() && shareProbe().ask(existingPath, mount.point, mount.point).value_or(QString()).isEmpty())
        return std::nullopt;
    return !answer->isEmpty();
}

QString FileHandler::canonicalPath(const QString &path)
{
    const platform::Mount mount = KnownMounts::mountOf(path);
    return mount.isLocal ? existingPath(path) : shareProbe().ask(existingPath, path, mount.point).value_or(QString());
}

std::optional<FileRights> FileHandler::rightsTo(const QString &path)
{
    const platform::Mount mount = KnownMounts::mountOf(path);
    return mount.isLocal ? rightsOf(path) : shareProbe().ask(rightsOf, path, mount.point);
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
    const platform::Mount mount = KnownMounts::mountOf(folder);
    return mount.isLocal || shareProbe().answers(folder, mount.point);
}

bool FileHandler::isAway(const QString &path)
{
    const QString folder = folderOf(path);
    return !canBeAsked(folder) || !QFileInfo::exists(folder);
}

Presence FileHandler::presenceOf(const QString &path)
{
    if (!canBeAsked(folderOf(path)))
        return Presence::Unknown;
    struct stat status;
    if (::lstat(QFile::encodeName(path), &status) == 0)
        return Presence::There;
    // The share may have been unmounted since the first question.
    return errno == ENOENT && !isAway(path) ? Presence::Gone : Presence::Unknown;
}

} // namespace ZECore
