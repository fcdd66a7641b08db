#include "supportkit/environment/moved_files.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/path_text.h"
#include "corekit/jobs/file_manager.h"
#include "platform/files.h"
#include "platform/mounts.h"

#include <QDir>
#include <QFile>
#include <QUuid>

using namespace Qt::StringLiterals;
using ZECore::FileHandler;
using ZECore::Presence;

namespace {

constexpr auto unfinishedSuffix = ".unfinished"_L1;

QString uniqueName()
{
    return QUuid::createUuid().toString(QUuid::Id128);
}

// A job without a ticket comes back, too: nobody knows what has become of it.
bool hasGoneOn(const QString &jobId, const QString &jobPath)
{
    const auto ticket = ZECore::FileManager::instance().getFileIJTByPrefix(jobId);
    return ticket && (ticket->hasLeftFlow() || ticket->getActiveFileName() != jobPath);
}

} // namespace

// A call that was given up may still be running when the next one for its job begins, so each has a list of its own.
MovedFiles::MovedFiles(const QString &listFolder, const QString &jobId, const QString &jobPath)
    : m_list(listFolder + u'/' + jobId + u'.' + uniqueName()), m_jobPath(jobPath)
{
}

// The list holds the path of the job, and then two paths for each original. Each ends with a zero, which no path can hold.
MovedFiles::MovedFiles(const QString &list) : m_list(list)
{
    const std::optional<QByteArray> content = FileHandler::readFile(list);
    if (!content) {
        m_list.clear(); // So that nobody removes it. The next start may be able to read it.
        return;
    }
    const QStringList paths = QString::fromUtf8(*content).split(QChar(0));
    m_jobPath = paths.first();
    for (qsizetype i = 1; i + 2 < paths.size(); i += 2)
        m_originals.append({paths[i], paths[i + 1], {}});
}

bool MovedFiles::note(const Original &original) const
{
    const QString folder = ZECore::folderOf(m_list);
    QFile list(m_list);
    if (!QDir().mkpath(folder) || !list.open(QIODevice::Append))
        return false;
    const qint64 size = list.size();
    QStringList paths{original.path, original.hidden};
    if (size == 0)
        paths.prepend(m_jobPath);
    const QByteArray entry = paths.join(QChar(0)).toUtf8() + '\0';
    const bool isWritten = list.write(entry) == entry.size() && list.flush() && platform::flushFile(list.handle());
    if (isWritten && (size > 0 || platform::flushFolder(folder)))
        return true;
    list.resize(size);
    return false;
}

// Parts of a job are hidden beside it, because they must not go along with it. The name is none of those that the server clears
// away as unfinished copies.
bool MovedFiles::hide(const QString &path)
{
    const QString neighbour = platform::isWithin(path, m_jobPath) ? m_jobPath : path;
    const Original original{path, ZECore::folderOf(neighbour) + "/."_L1 + uniqueName() + ".hidden"_L1, {}};
    // Otherwise an empty mount point would look as if the original had been removed.
    ZECore::KnownMounts::note(ZECore::folderOf(original.hidden));
    if (!note(original) || !FileHandler::rename(original.path, original.hidden))
        return false;
    m_originals.append(original);
    return true;
}

bool MovedFiles::move(const QString &from, const QString &to, ZECore::ILogInterface &log)
{
    const bool isFree = FileHandler::presenceOf(to) == Presence::Gone;
    const bool isHidden = isFree && hide(from);
    if (isHidden && FileHandler::copy(m_originals.last().hidden, to)) {
        m_originals.last().copy = to;
        return true;
    }
    if (isHidden && putBack(m_originals.last()))
        m_originals.removeLast();
    log.log(ZECore::LogType::Warning, u"Failed to move %1"_s, u"'%1' to '%2'"_s.arg(from, to));
    return false;
}

void MovedFiles::follow(const QString &from, const QString &to, bool isFinal)
{
    for (Original &original : m_originals) {
        if (original.copy.isEmpty() || !platform::isWithin(original.copy, from))
            continue;
        original.copy.replace(0, from.size(), to);
        const bool isOnDisk =
            isFinal && FileHandler::flush(original.copy) && platform::flushFolder(ZECore::folderOf(original.copy));
        if (isOnDisk) {
            original.copy.clear();
            (void)FileHandler::remove(original.hidden);
        }
    }
}

// The last one comes first: a folder may have been removed after something had been taken out of it.
void MovedFiles::putBack()
{
    QString missing;
    while (!m_originals.isEmpty()) {
        const Original original = m_originals.takeLast();
        if (!putBack(original))
            missing = original.path;
    }
    if (missing.isEmpty()) {
        QFile::remove(m_list);
    } else if (!m_list.endsWith(unfinishedSuffix)) {
        (void)FileHandler::rename(m_list, m_list + unfinishedSuffix);
        ZECore::Logging::instance().log(
            {.type = ZECore::LogType::Warning,
             .text = u"A script has moved or removed '%1'; it comes back when its folder can be reached"_s,
             .argument = missing});
    }
}

// What the script has put in the place of a part of its job gives way to the original. Elsewhere it may be the next file of a
// customer, so both stay.
bool MovedFiles::putBack(const Original &original) const
{
    if (!original.copy.isEmpty())
        (void)FileHandler::remove(original.copy);
    const Presence hidden = FileHandler::presenceOf(original.hidden);
    if (hidden != Presence::There)
        return hidden == Presence::Gone;
    if (platform::isWithin(original.path, m_jobPath))
        return FileHandler::replace(original.hidden, original.path);
    const bool isFree = FileHandler::presenceOf(original.path) == Presence::Gone;
    const QString folder = ZECore::folderOf(original.path);
    return FileHandler::rename(original.hidden,
                               isFree ? original.path : FileHandler::getTempFilePath(ZECore::fileNameOf(original.path), folder));
}

bool MovedFiles::hides(const QString &path) const
{
    return std::ranges::any_of(m_originals,
                               [&](const Original &original) { return original.path == path && original.copy.isEmpty(); });
}

bool MovedFiles::hasOriginalsIn(const QString &folder) const
{
    return std::ranges::any_of(m_originals,
                               [&](const Original &original) { return platform::isWithin(original.hidden, folder); });
}

QStringList MovedFiles::originalsOf(const QString &copy) const
{
    QStringList originals;
    for (const Original &original : m_originals) {
        if (!original.copy.isEmpty() && platform::isWithin(original.copy, copy))
            originals.append(original.hidden);
    }
    return originals;
}

QStringList MovedFiles::leftovers() const
{
    QStringList paths{m_list};
    for (const Original &original : m_originals)
        paths.append(original.hidden);
    return paths;
}

void MovedFiles::putBackAll(const QString &listFolder)
{
    for (const QString &name : QDir(listFolder).entryList(QDir::Files)) {
        MovedFiles files(listFolder + u'/' + name);
        if (!name.endsWith(unfinishedSuffix) && hasGoneOn(name.section(u'.', 0, 0), files.m_jobPath))
            QFile::remove(files.m_list);
        else
            files.putBack();
    }
}

void MovedFiles::putBackRest(const QString &listFolder)
{
    for (const QString &name : QDir(listFolder).entryList({u'*' + unfinishedSuffix}, QDir::Files))
        MovedFiles(listFolder + u'/' + name).putBack();
}
