// The questions of FileHandler that return even when a share hangs. Whoever asks for a path that others have chosen, in a thread
// for which somebody waits, goes through these.
#include "corekit/files/file_handler.h"

#include "corekit/files/disk_room.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/path_text.h"
#include "platform/files.h"
#include "platform/regular_file.h"

#include <QFile>
#include <QFileInfo>
#include <QHash>

#include <condition_variable>
#include <deque>
#include <fcntl.h>
#include <memory>
#include <mutex>
#include <sys/stat.h>
#include <thread>

namespace ZECore {

namespace {

using namespace std::chrono_literals;

thread_local std::chrono::milliseconds patience = 10s;
constexpr auto idleThreadEndsAfter = 10s;

// Without links. Empty when the path does not exist. That must be asked, too: to resolve the path of a mount point, the system
// needs no answer from the share.
QString existingPath(const QString &path)
{
    return QFileInfo::exists(path) ? QFileInfo(path).canonicalFilePath() : QString();
}

// It remembers all that it was asked for here, but would ask again for what does not exist.
QFileInfo lookAt(const QString &path)
{
    QFileInfo info(path);
    info.stat();
    (void)info.canonicalFilePath();
    return info.exists() ? info : QFileInfo();
}

// 0 when there is an item of that name.
int errorOf(const QString &path)
{
    struct stat status;
    return ::lstat(QFile::encodeName(path), &status) == 0 ? 0 : errno;
}

// As errorOf(), for what a link leads to. A share that has gone a moment ago is asked, too: for up to a minute, the system would
// answer from memory.
int errorBehindLinks(const QString &path)
{
    struct statx status;
    return ::statx(AT_FDCWD, QFile::encodeName(path), AT_STATX_FORCE_SYNC, STATX_MODE, &status) == 0 ? 0 : errno;
}

// Asks shares on threads of their own, and knows which of them hang. A thread that has its answer takes the next question: to
// start one for each would take longer than most answers.
class ShareProbe
{
public:
    // False when the share does not answer in time. That counts from the question with which it fell silent, so a share is not
    // waited for again and again, and who has more time than others still gets his answer.
    bool ask(const std::function<void()> &text, const QByteArray &mountId)
    {
        std::unique_lock lock(m_mutex);
        const Clock::time_point asked = m_silentSince.value(mountId, Clock::now());
        if (Clock::now() - asked >= patience)
            return false;
        const auto question = std::make_shared<Question>(text, mountId);
        m_waiting.push_back(question);
        try {
            if (m_waiting.size() > m_idleThreads)
                std::thread([this] { work(); }).detach();
        } catch (const std::system_error &) { // The system has no thread to spare.
            m_waiting.pop_back();
            return false;
        }
        m_asked.notify_one();
        if (!m_answered.wait_until(lock, asked + patience, [&] { return question->isAnswered; }))
            m_silentSince.insert(mountId, asked);
        return question->isAnswered;
    }

private:
    using Clock = std::chrono::steady_clock;

    struct Question
    {
        std::function<void()> text;
        QByteArray mountId;
        bool isAnswered = false;
    };

    void work()
    {
        std::unique_lock lock(m_mutex);
        for (;;) {
            ++m_idleThreads;
            const bool isAsked = m_asked.wait_for(lock, idleThreadEndsAfter, [this] { return !m_waiting.empty(); });
            --m_idleThreads;
            if (!isAsked)
                return;
            const std::shared_ptr<Question> question = m_waiting.front();
            m_waiting.pop_front();
            lock.unlock();
            question->text();
            // Who has given up leaves his open file to it. To close that asks the share, too.
            question->text = nullptr;
            lock.lock();
            question->isAnswered = true;
            m_silentSince.remove(question->mountId);
            m_answered.notify_all();
        }
    }

    std::mutex m_mutex;
    std::condition_variable m_asked;
    std::condition_variable m_answered;
    std::deque<std::shared_ptr<Question>> m_waiting;
    size_t m_idleThreads = 0;

    // By the ids of the mounts. Calls to a file server that is gone for good may never end, though another one has taken its
    // place.
    QHash<QByteArray, Clock::time_point> m_silentSince;
};

ShareProbe &shareProbe()
{
    // Never destroyed: a thread that hangs in a share may outlive main().
    static ShareProbe *const probe = new ShareProbe;
    return *probe;
}

} // namespace

bool FileHandler::returns(const platform::Mount &mount, const std::function<void()> &question)
{
    if (!mount.isLocal)
        return shareProbe().ask(question, mount.id);
    question();
    return true;
}

bool FileHandler::fetch(const QString &path, const QString &copy)
{
    struct Source
    {
        platform::RegularFile file;
        QByteArray piece;
    };
    // Small enough to come over a slow line in that time.
    constexpr qint64 bytesAtOnce = 1 << 18;
    const platform::Mount mount = KnownMounts::mountOf(path);
    const auto source = std::make_shared<Source>(path);
    FetchedFile target(copy);
    if (!target.open(QIODevice::WriteOnly) || !returns(mount, [source] { (void)source->file.open(QIODevice::ReadOnly); }) ||
        !source->file.isOpen())
        return false;
    do {
        if (!returns(mount, [source] { source->piece = source->file.read(bytesAtOnce); }))
            return false;
    } while (!source->piece.isEmpty() && target.write(source->piece) == source->piece.size());
    const bool isWhole = source->piece.isEmpty() && source->file.error() == QFileDevice::NoError && target.flush();
    // That asks the share, too.
    return returns(mount, [source] { source->file.close(); }) && isWhole;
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
    const std::optional<int> error = ask(errorBehindLinks, path);
    if (!error || platform::meansNoAnswer(*error))
        return std::nullopt;
    // When the line has broken, not even the mount point seems to exist.
    if (*error != 0 && ask(errorBehindLinks, mount.point) != 0)
        return std::nullopt;
    return *error == 0;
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
    return KnownMounts::mountOf(folder).isLocal || ask<bool>(QFileInfo::exists, folder);
}

bool FileHandler::isAway(const QString &path)
{
    return !isReachable(folderOf(path));
}

Presence FileHandler::presenceOf(const QString &path)
{
    if (KnownMounts::isUnmounted(folderOf(path)))
        return Presence::Unknown;
    const std::optional<int> error = askOfItem(errorOf, path);
    if (error == 0)
        return Presence::There;
    // The share may have been unmounted since the first question, or may have come back.
    return error == ENOENT && !isAway(path) && askOfItem(errorOf, path) == ENOENT ? Presence::Gone : Presence::Unknown;
}

} // namespace ZECore
