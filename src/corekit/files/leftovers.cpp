#include "corekit/files/leftovers.h"

#include "corekit/files/job_name.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/path_text.h"
#include "corekit/log/log_interface.h"

#include <QFile>
#include <QFileInfo>
#include <QRegularExpression>

#include <cstdio>

using namespace Qt::StringLiterals;

namespace ZECore {

// The removal may have only just failed.
static constexpr auto shortestPause = std::chrono::seconds(30);

// A file that has become smaller is an earlier version that somebody has put there. A folder may lack what was moved out of it.
static bool isChangedSince(const Extent &copied, const QString &path)
{
    // What we leave empty is never a link, and one that leads to a folder or nowhere would seem to be empty.
    if (copied == emptyItem && QFileInfo(path).isSymLink())
        return true;
    const Extent now = Extent::of(QFile::encodeName(path)).value_or(copied);
    return now.hasGrownSince(copied) || (!now.isFolder && now.bytes < copied.bytes);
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

bool removeDrop(const QString &path, const std::optional<Extent> &copied, ILogInterface &log)
{
    // The folder of a name that was taken comes back with its share.
    const Presence presence = copied == emptyItem ? FileHandler::presenceOf(path) : presenceOfDrop(path);
    if (presence == Presence::Unknown)
        return false;
    if (presence == Presence::There && copied && isChangedSince(*copied, path)) {
        if (copied != emptyItem)
            log.log(LogType::Warning, u"'%1' was changed after it had been copied; it stays and is processed again"_s, path);
        return true;
    }
    if (presence == Presence::There && !FileHandler::remove(path))
        return false;
    // A job that a power cut brings back would be processed twice; other files would only lie about.
    return JobName::getPrefix(fileNameOf(path)).isEmpty() || platform::flushFolder(folderOf(path));
}

Leftovers &Leftovers::instance()
{
    // Never destroyed: its thread may hang in a share when main() ends.
    static Leftovers *const list = new Leftovers;
    return *list;
}

// Each path ends with a zero. Until the next start, people may have put other files where the leftovers were, so only unfinished
// copies and what is empty are removed then.
void Leftovers::openRecord(const QString &path)
{
    const std::lock_guard lock(m_mutex);
    m_record = path;
    QStringList leftovers = QString::fromUtf8(FileHandler::readFile(path).value_or(QByteArray())).split(QChar(0));
    leftovers.removeLast();
    for (const QString &leftover : std::as_const(leftovers)) {
        if (FileHandler::isRemovable(leftover))
            m_files.insert(leftover, {.copied = isUnfinishedCopy(leftover) ? std::nullopt : std::optional(emptyItem)});
    }
}

void Leftovers::writeRecord() const
{
    if (m_record.isEmpty())
        return;
    QByteArray record;
    for (const QString &target : m_targets)
        record += target.toUtf8() + '\0';
    for (const auto &[path, leftover] : m_files.asKeyValueRange()) {
        if (leftover.copied == emptyItem || isUnfinishedCopy(path))
            record += path.toUtf8() + '\0';
    }
    // Written for every move on a share, so it does not wait for the disk. After a power cut, something empty may stay.
    QFile file(m_record + ".new"_L1);
    const bool isWritten = file.open(QIODevice::WriteOnly) && file.write(record) == record.size() && file.flush();
    file.close();
    if (!isWritten || ::rename(QFile::encodeName(file.fileName()), QFile::encodeName(m_record)) != 0)
        log_debug(u"Can't write '%1': %2"_s.arg(m_record, file.errorString()), "Leftovers");
}

Lease Leftovers::noteTarget(const QString &path)
{
    const std::lock_guard lock(m_mutex);
    m_targets << path;
    writeRecord();
    return Lease([this, path] {
        const std::lock_guard lock(m_mutex);
        m_targets.removeOne(path);
        writeRecord();
    });
}

void Leftovers::drop(const QString &path)
{
    if (m_files.remove(path))
        writeRecord();
}

void Leftovers::add(const QString &path, const std::optional<Extent> &copied)
{
    const std::lock_guard lock(m_mutex);
    m_files.insert(path, {.copied = copied, .failedAt = Clock::now()});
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
    const std::optional<Extent> copied = leftover->copied;
    lock.unlock();
    const bool isSettled = removeDrop(path, copied, Logging::instance());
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

platform::MoveResult moveOverLeftover(const QString &from, const QString &to)
{
    Leftovers::instance().settle(to);
    const bool needsPlaceholder = !KnownMounts::mountOf(to).isLocal && QFileInfo(from).size() > 0;
    const Lease note = needsPlaceholder ? Leftovers::instance().noteTarget(to) : Lease();
    const platform::MoveResult result = platform::moveWithoutReplacing(from, to);
    if (result == platform::MoveResult::Moved)
        Leftovers::instance().forget(to);
    if (result == platform::MoveResult::FailedHalfway)
        Leftovers::instance().add(to, emptyItem);
    return result;
}

} // namespace ZECore
