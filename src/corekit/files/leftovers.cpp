#include "corekit/files/leftovers.h"

#include "corekit/files/job_name.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/path_text.h"
#include "corekit/log/log_interface.h"
#include "platform/folder_handle.h"

#include <QFile>
#include <QFileInfo>
#include <QRegularExpression>

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

namespace ZECore {

// The removal may have only just failed.
static constexpr auto shortestPause = std::chrono::seconds(30);

// A file that has become smaller is an earlier version that somebody has put there. A folder may lack what was moved out of it.
// Empty when that can't be told now.
static std::optional<bool> isChangedSince(const Extent &copied, const QString &path)
{
    const std::optional<Extent> now = Extent::of(QFile::encodeName(path));
    if (now)
        return now->hasGrownSince(copied) || (!now->isFolder && now->content < copied.content);
    const bool leadsNowhere = QFileInfo(path).isSymLink();
    return leadsNowhere ? std::optional(false) : std::nullopt;
}

bool isUnfinishedCopy(const QString &path)
{
    static const QRegularExpression form(u"^\\.[0-9a-f]{32}\\.part$"_s);
    return form.match(fileNameOf(path)).hasMatch();
}

Presence presenceOfDrop(const QString &path)
{
    const Presence presence = FileHandler::presenceOf(path);
    const bool isJob = !JobName::getPrefix(fileNameOf(path)).isEmpty();
    if (presence == Presence::Unknown && !isJob && FileHandler::exists(folderOf(path)) == false)
        return Presence::Gone;
    return presence;
}

std::optional<bool> removeIfEmpty(const QString &path)
{
    const platform::ItemPlace place(path);
    const int folder = place.folder.number();
    struct stat status;
    if (::fstatat(folder, place.name, &status, AT_SYMLINK_NOFOLLOW) != 0)
        return errno == ENOENT ? std::optional(true) : std::nullopt;
    const bool isFolder = S_ISDIR(status.st_mode);
    const bool isEmptyFile = S_ISREG(status.st_mode) && status.st_size == 0;
    if (!isFolder && !isEmptyFile)
        return false;
    if (::unlinkat(folder, place.name, isFolder ? AT_REMOVEDIR : 0) == 0 || errno == ENOENT)
        return true;
    return errno == ENOTEMPTY || errno == EEXIST ? std::optional(false) : std::nullopt;
}

bool removeDrop(const QString &path, const std::optional<Extent> &copied, ILogInterface &log)
{
    // The folder of a name that was taken comes back with its share.
    if (copied == emptyItem)
        return FileHandler::presenceOf(path) != Presence::Unknown && removeIfEmpty(path).has_value();
    const Presence presence = presenceOfDrop(path);
    if (presence == Presence::Unknown)
        return false;
    if (presence == Presence::There) {
        const std::optional<bool> isChanged = copied ? isChangedSince(*copied, path) : false;
        if (!isChanged)
            return false;
        if (*isChanged) {
            log.log(LogType::Warning, u"'%1' was changed after it had been copied; it stays and is processed again"_s, path);
            return true;
        }
        if (!FileHandler::remove(path))
            return false;
    }
    // A job that a power cut brings back would be processed twice; other files would only lie about.
    return JobName::getPrefix(fileNameOf(path)).isEmpty() || platform::flushFolder(folderOf(path));
}

Leftovers &Leftovers::instance()
{
    // Never destroyed: its thread may hang in a share when main() ends.
    static Leftovers *const list = new Leftovers;
    return *list;
}

// Behind each path comes an identity, and both end with a zero. Until the next start, people may have put other files where the
// leftovers were, so only unfinished copies and what is empty are removed then.
void Leftovers::openRecord(const QString &path)
{
    const std::lock_guard lock(m_mutex);
    m_record = path;
    const QStringList texts = QString::fromUtf8(FileHandler::readFile(path).value_or(QByteArray())).split(QChar(0));
    for (qsizetype i = 0; i + 2 < texts.size(); i += 2) {
        const auto copied = isUnfinishedCopy(texts[i]) ? std::nullopt : std::optional(emptyItem);
        if (FileHandler::isRemovable(texts[i]))
            m_files.insert(texts[i], {.copied = copied, .identity = texts[i + 1]});
    }
    // A script may be about to send the job folder into which it was copying.
    m_retry.wake();
}

void Leftovers::writeRecord() const
{
    if (m_record.isEmpty())
        return;
    QByteArray record;
    const auto write = [&](const QString &path, const QString &identity) {
        record += path.toUtf8() + '\0' + identity.toUtf8() + '\0';
    };
    for (const auto &[path, identity] : m_targets)
        write(path, identity);
    for (const auto &[path, leftover] : m_files.asKeyValueRange()) {
        if (leftover.copied == emptyItem || isUnfinishedCopy(path))
            write(path, leftover.identity);
    }
    // Written for every move on a share, so it does not wait for the disk. After a power cut, something empty may stay.
    QFile file(m_record + ".new"_L1);
    const bool isWritten = file.open(QIODevice::WriteOnly) && file.write(record) == record.size() && file.flush();
    file.close();
    if (!isWritten || ::rename(QFile::encodeName(file.fileName()), QFile::encodeName(m_record)) != 0)
        log_debug(u"Can't write '%1': %2"_s.arg(m_record, file.errorString()), "Leftovers");
}

Lease Leftovers::noteTarget(const QString &path, const QString &identity)
{
    const std::lock_guard lock(m_mutex);
    const std::pair target(path, identity);
    m_targets << target;
    writeRecord();
    return Lease([this, target] {
        const std::lock_guard lock(m_mutex);
        m_targets.removeOne(target);
        writeRecord();
    });
}

void Leftovers::drop(const QString &path)
{
    if (m_files.remove(path))
        writeRecord();
}

void Leftovers::add(const QString &path, const std::optional<Extent> &copied, const QString &identity)
{
    const std::lock_guard lock(m_mutex);
    m_files.insert(path, {.copied = copied, .identity = identity, .failedAt = Clock::now()});
    writeRecord();
    startRetries();
}

void Leftovers::removeSoon(const QString &path, const std::optional<Extent> &copied)
{
    (void)FileHandler::remove(path);
    // Once a share is unmounted, nothing seems to be left.
    if (FileHandler::presenceOf(path) != Presence::Gone)
        add(path, copied);
}

void Leftovers::settle(const QString &path)
{
    std::unique_lock lock(m_mutex);
    m_removalEnded.wait(lock, [&] { return !m_files.value(path).isBeingRemoved; });
    const auto leftover = m_files.find(path);
    if (leftover == m_files.end())
        return;
    leftover->isBeingRemoved = true;
    const Leftover known = *leftover;
    lock.unlock();
    const bool isSettled = platform::isSameItem(path, known.identity) || removeDrop(path, known.copied, Logging::instance());
    lock.lock();
    if (isSettled)
        drop(path);
    else if (m_files.contains(path))
        m_files[path].isBeingRemoved = false;
    m_removalEnded.notify_all();
}

void Leftovers::forget(const QString &path)
{
    const std::lock_guard lock(m_mutex);
    drop(path);
}

bool Leftovers::contains(const QString &path)
{
    const std::lock_guard lock(m_mutex);
    return m_files.contains(path);
}

void Leftovers::startRetries()
{
    try {
        m_retry.start();
    } catch (const std::system_error &) {
        log_debug(u"No thread for removing leftovers yet"_s, "Leftovers");
    }
}

void Leftovers::tryAgain()
{
    std::unique_lock lock(m_mutex);
    const auto leftovers = m_files;
    lock.unlock();
    for (const auto &[path, leftover] : leftovers.asKeyValueRange()) {
        if (Clock::now() - leftover.failedAt >= shortestPause)
            settle(path);
    }
}

bool wasRenamed(const QString &from, const QString &to, const QString &identity)
{
    const int error = errno;
    const bool isRenamed = platform::isSameItem(to, identity) && FileHandler::presenceOf(from) == Presence::Gone;
    errno = error;
    return isRenamed;
}

platform::MoveResult moveOverLeftover(const QString &from, const QString &to, const QString &knownIdentity)
{
    Leftovers::instance().settle(to);
    const QString identity = knownIdentity.isEmpty() ? platform::identityOf(from) : knownIdentity;
    const Lease note = KnownMounts::mountOf(folderOf(to)).isLocal ? Lease() : Leftovers::instance().noteTarget(to, identity);
    platform::MoveResult result = platform::moveWithoutReplacing(from, to);
    if (result != platform::MoveResult::Moved && wasRenamed(from, to, identity))
        result = platform::MoveResult::Moved;
    if (result == platform::MoveResult::Moved)
        Leftovers::instance().forget(to);
    if (result == platform::MoveResult::FailedHalfway)
        Leftovers::instance().add(to, emptyItem, identity);
    return result;
}

} // namespace ZECore
