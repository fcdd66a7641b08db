#include "supportkit/environment/moved_files.h"

#include "corekit/files/extent.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/leftovers.h"
#include "corekit/files/moved_data.h"
#include "corekit/files/path_text.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/ticket_store.h"
#include "platform/file_replacement.h"
#include "platform/files.h"
#include "platform/mounts.h"

#include <QDir>
#include <QFile>
#include <QSet>
#include <QUuid>

#include <sys/stat.h>

using namespace Qt::StringLiterals;
using ZECore::FileHandler;
using ZECore::Presence;

namespace {

// A list is called "<job id>.<unique name>.changes". Those of earlier versions lack the suffix.
constexpr auto listSuffix = ".changes"_L1;
constexpr auto unfinishedSuffix = ".unfinished"_L1;

// "<unique name>.copy" holds the folder in which a script is making a copy. Until that is complete, it has this unique name, too.
constexpr auto copySuffix = ".copy"_L1;

QString uniqueName()
{
    return QUuid::createUuid().toString(QUuid::Id128);
}

// The server does not clear such a name away as an unfinished copy.
QString hiddenPathIn(const QString &folder)
{
    return folder + "/."_L1 + uniqueName() + ".hidden"_L1;
}

// Every path ends with a zero, which none can hold. Once the change is made, the file's identity follows.
QByteArray entryOf(const FileChange &change)
{
    return QStringList{change.from, change.to, change.original, {}}.join(QChar(0)).toUtf8();
}

QByteArray identityEntryOf(const FileChange &change)
{
    return change.identity.isEmpty() ? QByteArray() : change.identity.toUtf8() + '\0';
}

QByteArray beginningOfList(const QString &jobPath)
{
    return jobPath.toUtf8() + '\0';
}

QString targetOf(const FileChange &change)
{
    return change.original.isEmpty() ? change.to : change.original;
}

QString unfinishedPathIn(const QString &folder, const QString &uniqueName)
{
    return folder + "/."_L1 + uniqueName + ".part"_L1;
}

// The hidden path of a copy on another disk until it is complete. The next start finds it by the unique name of the list.
QString unfinishedCopyOf(const FileChange &change, const QString &list)
{
    const QString name = ZECore::fileNameOf(list).section(u'.', 1, 1);
    return name.isEmpty() ? QString() : unfinishedPathIn(ZECore::folderOf(targetOf(change)), name);
}

// While its share is away, this is remembered without a file.
void removeUnfinished(const QString &copy)
{
    ZECore::Leftovers::instance().add(copy);
    ZECore::Leftovers::instance().settle(copy);
}

// Copying keeps the times.
bool isCopyOf(const QString &copy, const QString &original)
{
    const auto one = ZECore::Extent::of(QFile::encodeName(copy));
    const auto other = ZECore::Extent::of(QFile::encodeName(original));
    return one && other && one->bytes == other->bytes && one->entries == other->entries && one->written == other->written;
}

bool isEmpty(const QString &path)
{
    const auto extent = ZECore::Extent::of(QFile::encodeName(path));
    return extent && extent->bytes == 0 && extent->entries == 1;
}

// A job without a ticket comes back, too: nobody knows what has become of it.
bool hasGoneOn(const MovedFiles::Job &job)
{
    const auto ticket = ZECore::FileManager::instance().getFileIJTByPrefix(job.id);
    return ticket && (ticket->hasLeftFlow() || ticket->getActiveFileName() != job.path);
}

// A line that broke while a file was moved from its share may have left the file there. It goes first: what has been moved would
// otherwise be taken for a copy of it, and then both would be removed.
Presence presenceOfSource(const QString &path)
{
    ZECore::Leftovers::instance().settle(path);
    return ZECore::Leftovers::instance().contains(path) ? Presence::Unknown : FileHandler::presenceOf(path);
}

// True when the server was killed between noting the change and completing it, so that the file has not left its place. At the
// target there may then be a copy, complete or not, or the empty file that takes a name on a share first. That is removed.
bool wasCutOff(const FileChange &change, const MovedFiles::Job &job, const QString &list)
{
    // The share was away at the start, and the job has been run again since.
    const bool hasRunAgain = change.identity.isEmpty() && change.from == job.path && hasGoneOn(job);
    if (!hasRunAgain && presenceOfSource(change.from) != Presence::There)
        return false;
    removeUnfinished(unfinishedCopyOf(change, list));
    if (hasRunAgain)
        return true;
    const QString target = targetOf(change);
    const Presence presence = FileHandler::presenceOf(target);
    const bool isOurs =
        presence == Presence::There && change.identity.isEmpty() && (isEmpty(target) || isCopyOf(target, change.from));
    return presence == Presence::Gone || (isOurs && FileHandler::remove(target));
}

// In the lists of earlier versions each entry has two paths: that of the file, and that of the hidden original.
std::optional<MovedFiles::List> readList(const QString &path)
{
    const std::optional<QByteArray> content = FileHandler::readFile(path);
    if (!content)
        return std::nullopt;
    const QStringList paths = QString::fromUtf8(*content).split(QChar(0));
    const QString name = ZECore::fileNameOf(path);
    const bool hasTargets = name.contains(listSuffix);
    const int pathsOfEntry = hasTargets ? 3 : 2;
    MovedFiles::List list{.job = {name.section(u'.', 0, 0), paths.first()}};
    for (qsizetype i = 1; i + pathsOfEntry < paths.size(); i += pathsOfEntry) {
        const QString target = hasTargets ? paths[i + 1] : QString();
        list.changes.append({list.job.id, paths[i], target, paths[i + pathsOfEntry - 1]});
        const QString next = paths[i + pathsOfEntry];
        const bool isIdentity = !next.isEmpty() && !next.startsWith(u'/');
        if (isIdentity) {
            list.changes.last().identity = next;
            ++i;
        }
    }
    return list;
}

// What steps will still remove that a start could not complete.
QSet<QString> dropsOfOpenSteps()
{
    QSet<QString> drops;
    for (const ZECore::IJT &ticket : ZECore::TicketStore::instance().all())
        for (const QString &drop : ticket.openStep().drops)
            drops.insert(drop);
    return drops;
}

// The server removes the place of a job that it had taken in when the run ends, and goes on looking there for a job that is away.
void makePlaceOfJobAgain(const QString &path)
{
    const auto job = ZECore::FileManager::instance().getFileIJT(path);
    if (job && job->isTakenIn())
        ::mkdir(QFile::encodeName(ZECore::folderOf(path)), S_IRWXU);
}

} // namespace

bool overlap(const QString &one, const QString &other)
{
    return !one.isEmpty() && !other.isEmpty() && (platform::isWithin(one, other) || platform::isWithin(other, one));
}

// Making changes

// A call that was given up may still be running when the next one for its job begins, so each has a list of its own.
std::optional<qint64> MovedFiles::note(const Job &job, const FileChange &change)
{
    if (job.id.isEmpty() || m_listFolder.isEmpty())
        return 0;
    // Otherwise an empty mount point would look as if the file had been removed.
    for (const QString &path : {change.from, change.to, change.original})
        if (!path.isEmpty())
            ZECore::KnownMounts::note(ZECore::folderOf(path));
    QString &path = m_lists[job.id];
    if (path.isEmpty())
        path = m_listFolder + u'/' + job.id + u'.' + uniqueName() + listSuffix;
    QFile list(path);
    if (!QDir().mkpath(m_listFolder) || !list.open(QIODevice::Append))
        return std::nullopt;
    const qint64 size = list.size();
    const QByteArray entry = (size == 0 ? beginningOfList(job.path) : QByteArray()) + entryOf(change);
    const bool isWritten = list.write(entry) == entry.size() && list.flush() && platform::flushFile(list.handle());
    if (isWritten && (size > 0 || platform::flushFolder(m_listFolder)))
        return size;
    list.resize(size);
    return std::nullopt;
}

// A change that failed must not stay noted: whatever lies at its target later would be taken for the file.
bool MovedFiles::make(const Job &job, FileChange change)
{
    const QString target = targetOf(change);
    const std::optional<qint64> sizeOfList = note(job, change);
    if (!sizeOfList)
        return false;
    if (!FileHandler::rename(change.from, target, nullptr, unfinishedCopyOf(change, listOf(job.id)))) {
        if (const QString list = listOf(job.id); !list.isEmpty())
            QFile::resize(list, *sizeOfList);
        return false;
    }
    change.identity = platform::identityOf(target);
    m_changes.append(change);
    // Whatever a power cut takes of it is not asked for then.
    if (QFile list(listOf(job.id)); !list.fileName().isEmpty() && list.open(QIODevice::Append))
        list.write(identityEntryOf(change));
    return true;
}

bool MovedFiles::rename(const Job &job, const QString &from, const QString &to, ZECore::ILogInterface &log)
{
    // A copy that the script puts somewhere else may be all that is left when the original goes.
    const bool isCopy = !job.id.isEmpty() && wasMovedTo(from);
    const bool isFree = job.id.isEmpty() || FileHandler::presenceOf(to) == Presence::Gone;
    if (isFree && (!isCopy || FileHandler::flush(from)) && make(job, {job.id, from, to}))
        return !isCopy || platform::flushFolder(ZECore::folderOf(to));
    log.log(ZECore::LogType::Warning, u"Failed to move %1"_s, u"'%1' to '%2'"_s.arg(from, to));
    return false;
}

bool MovedFiles::moveAsCopy(const Job &job, const QString &from, const QString &to, const QString &hiddenIn,
                            ZECore::ILogInterface &log)
{
    const bool isFree = FileHandler::presenceOf(to) == Presence::Gone;
    const bool isHidden = isFree && make(job, {job.id, from, to, hiddenPathIn(hiddenIn)});
    if (isHidden && FileHandler::copy(m_changes.last().original, to))
        return true;
    if (isHidden && undo(m_changes.last(), job.path))
        m_changes.removeLast();
    log.log(ZECore::LogType::Warning, u"Failed to move %1"_s, u"'%1' to '%2'"_s.arg(from, to));
    return false;
}

bool MovedFiles::remove(const Job &job, const QString &path, const QString &hiddenIn)
{
    return make(job, {job.id, path, {}, hiddenPathIn(hiddenIn)});
}

bool MovedFiles::copy(const QString &from, const QString &to, ZECore::ILogInterface &log) const
{
    const QString name = uniqueName();
    const QString folder = QFileInfo(to).absolutePath();
    QFile note(m_listFolder + u'/' + name + copySuffix);
    if (!m_listFolder.isEmpty() && QDir().mkpath(m_listFolder) && note.open(QIODevice::WriteOnly))
        note.write(folder.toUtf8());
    note.close();
    const bool isCopied = FileHandler::copy(from, to, &log, unfinishedPathIn(folder, name));
    note.remove();
    return isCopied;
}

// Questions

QString MovedFiles::placeOf(const QString &path, qsizetype changesBefore) const
{
    QString place = path;
    for (qsizetype i = changesBefore; i < m_changes.size(); ++i) {
        const FileChange &change = m_changes[i];
        if (platform::isWithin(place, change.from))
            place.replace(0, change.from.size(), change.to.isEmpty() ? change.original : change.to);
    }
    return place;
}

QString MovedFiles::jobOf(const QString &path) const
{
    const auto holds = [&](const FileChange &change) {
        return !change.jobId.isEmpty() && (overlap(change.to, path) || overlap(change.original, path));
    };
    const auto latest = std::find_if(m_changes.rbegin(), m_changes.rend(), holds);
    return latest == m_changes.rend() ? QString() : latest->jobId;
}

bool MovedFiles::isOriginal(const QString &path) const
{
    return std::ranges::any_of(m_changes, [&](const FileChange &change) {
        return !change.original.isEmpty() && platform::isWithin(path, change.original);
    });
}

bool MovedFiles::wasMovedTo(const QString &path) const
{
    return std::ranges::any_of(
        m_changes, [&](const FileChange &change) { return !change.to.isEmpty() && platform::isWithin(path, change.to); });
}

// Ending

void MovedFiles::accept(const QString &jobId)
{
    for (const FileChange &change : std::as_const(m_changes))
        if (change.jobId == jobId && !change.original.isEmpty())
            (void)FileHandler::remove(change.original);
    m_changes.removeIf([&](const FileChange &change) { return change.jobId == jobId; });
    if (const QString list = m_lists.take(jobId); !list.isEmpty())
        QFile::remove(list);
}

// A file that was moved several times returns from its last place at once: another one may lie meanwhile where it was in between.
QList<FileChange> MovedFiles::takeChangesOf(const QString &jobId)
{
    QList<FileChange> changes;
    for (const FileChange &change : std::as_const(m_changes)) {
        if (change.jobId != jobId)
            continue;
        const auto earlier = std::find_if(changes.rbegin(), changes.rend(), [&](const FileChange &other) {
            return !other.to.isEmpty() && other.to == change.from && (other.original.isEmpty() || change.original.isEmpty());
        });
        if (earlier == changes.rend()) {
            changes.append(change);
            continue;
        }
        // What has left or entered a folder in between comes back before the folder does, so it belongs to its last place.
        const QString place = targetOf(change);
        for (auto since = earlier.base(); since != changes.end(); ++since) {
            for (QString *path : {&since->from, &since->to}) {
                if (platform::isWithin(*path, change.from))
                    path->replace(0, change.from.size(), place);
            }
        }
        earlier->isMovedOn = true;
        earlier->to = change.to;
        earlier->identity = change.identity;
        if (earlier->original.isEmpty())
            earlier->original = change.original;
    }
    m_changes.removeIf([&](const FileChange &change) { return change.jobId == jobId; });
    return changes;
}

void MovedFiles::putBack(const Job &job)
{
    QList<FileChange> changes = takeChangesOf(job.id);
    QList<FileChange> rest;
    while (!changes.isEmpty()) {
        const FileChange change = changes.takeLast();
        if (!undo(change, job.path))
            rest.prepend(change);
    }
    const QString list = m_lists.take(job.id);
    if (!rest.isEmpty())
        keepRest(list, job, rest);
    else if (!list.isEmpty())
        QFile::remove(list);
}

// What the script has put in the place of a part of its job gives way to the original. Elsewhere it may be the next file of a
// customer, so both stay.
bool MovedFiles::undo(const FileChange &change, const QString &jobPath) const
{
    // The mount point of a share that is away would take the file.
    const auto isAway = [](const QString &path) {
        return !path.isEmpty() && !FileHandler::exists(ZECore::folderOf(path)).has_value();
    };
    if (isAway(change.from) || isAway(change.to) || isAway(change.original))
        return false;
    const bool isRenamed = change.original.isEmpty();
    // Where the script has moved its copy to, somebody else may have put a file by now.
    if (!isRenamed && !change.to.isEmpty() && (!change.isMovedOn || isCopyOf(change.to, change.original)))
        (void)FileHandler::remove(change.to);
    const QString file = isRenamed ? change.to : change.original;
    const Presence presence = FileHandler::presenceOf(file);
    if (presence != Presence::There || (isRenamed && isTakenByFlow(change, jobPath)))
        return presence != Presence::Unknown;
    makePlaceOfJobAgain(change.from);
    if (!jobPath.isEmpty() && platform::isWithin(change.from, jobPath))
        return FileHandler::replace(file, change.from);
    const Presence source = presenceOfSource(change.from);
    if (source == Presence::Unknown)
        return false;
    const bool isFree = source == Presence::Gone;
    // The server was killed when it had copied the file to another disk, and had not yet removed it here.
    if (!isFree && isRenamed && isCopyOf(file, change.from))
        return FileHandler::remove(file);
    const QString folder = ZECore::folderOf(change.from);
    return FileHandler::rename(file,
                               isFree ? change.from : FileHandler::getTempFilePath(ZECore::fileNameOf(change.from), folder));
}

// A script may have put the file into the folder of another flow. When that has taken it, the next one may have the same name.
bool MovedFiles::isTakenByFlow(const FileChange &change, const QString &jobPath) const
{
    const QString folder = ZECore::folderOf(change.to);
    return !change.identity.isEmpty() && change.identity != platform::identityOf(change.to) &&
           folder != ZECore::folderOf(jobPath) && ZECore::IFlowManager::instance()->isFolderOfElement(folder);
}

void MovedFiles::keepRest(const QString &list, const Job &job, const QList<FileChange> &rest) const
{
    const bool isKnown = list.endsWith(unfinishedSuffix);
    const QString unfinished = isKnown ? list : list + unfinishedSuffix;
    if (!isKnown) {
        if (!list.isEmpty())
            (void)FileHandler::rename(list, unfinished);
        ZECore::Logging::instance().log(
            {.type = ZECore::LogType::Warning,
             .text = u"A script has moved or removed '%1'; it comes back when its folder can be reached"_s,
             .argument = rest.first().from});
    }
    // What has come back may be moved to the same place once more, and stay there. Hidden names are never used again, so the
    // lists of earlier versions may stay whole.
    if (!list.contains(listSuffix))
        return;
    QByteArray content = beginningOfList(job.path);
    for (const FileChange &change : rest)
        content += entryOf(change) + identityEntryOf(change);
    if (!platform::replaceFile(unfinished, content))
        ZECore::log_debug(u"Can't write '%1'"_s.arg(unfinished), "MovedFiles");
}

// Starts

void MovedFiles::putBackList(const List &list, const QString &path)
{
    MovedFiles files(ZECore::folderOf(path));
    files.m_lists.insert(list.job.id, path);
    files.m_changes = list.changes;
    if (!files.m_changes.isEmpty() && wasCutOff(files.m_changes.last(), list.job, path))
        files.m_changes.removeLast();
    files.putBack(list.job);
}

bool MovedFiles::List::updatePath(const QString &from, const QString &to)
{
    QList<QString *> paths{&job.path};
    for (FileChange &change : changes)
        paths << &change.from << &change.to << &change.original;
    bool isChanged = false;
    for (QString *path : std::as_const(paths)) {
        if (path->isEmpty() || !platform::isWithin(*path, from))
            continue;
        path->replace(0, from.size(), to);
        isChanged = true;
    }
    return isChanged;
}

void MovedFiles::putBackAll(const QString &listFolder, const QString &oldPlace, const QString &newPlace)
{
    const QStringList names = QDir(listFolder).entryList(QDir::Files);
    if (names.isEmpty())
        return;
    const QSet<QString> drops = dropsOfOpenSteps();
    const auto data = oldPlace.isEmpty() ? std::nullopt : std::optional(ZECore::MovedData(oldPlace, newPlace));
    for (const QString &name : names) {
        const QString path = listFolder + u'/' + name;
        if (name.endsWith(copySuffix)) {
            if (const auto folder = FileHandler::readFile(path); folder && !folder->isEmpty())
                removeUnfinished(unfinishedPathIn(QString::fromUtf8(*folder), name.chopped(copySuffix.size())));
            QFile::remove(path);
            continue;
        }
        std::optional<List> list = drops.contains(path) ? std::nullopt : readList(path);
        if (!list) // The next start may be able to read it.
            continue;
        if (data)
            data->follow(*list);
        if (!name.endsWith(unfinishedSuffix) && hasGoneOn(list->job))
            QFile::remove(path);
        else
            putBackList(*list, path);
    }
}

void MovedFiles::putBackRest(const QString &listFolder)
{
    for (const QString &name : QDir(listFolder).entryList({u'*' + unfinishedSuffix}, QDir::Files)) {
        const QString path = listFolder + u'/' + name;
        const std::optional<List> list = readList(path);
        // A script that runs just now may be moving the job to the same place once more.
        if (const auto claim = ZECore::FileManager::instance().claim(list ? list->job.id : QString()))
            putBackList(*list, path);
    }
}
