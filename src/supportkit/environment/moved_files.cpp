#include "supportkit/environment/moved_files.h"

#include "corekit/files/extent.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/leftovers.h"
#include "corekit/files/moved_data.h"
#include "corekit/files/path_text.h"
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

// A list is called "<job id>.<unique name>.moved". It has the second suffix while something on it could not be undone.
constexpr auto listSuffix = ".moved"_L1;
constexpr auto unfinishedSuffix = ".unfinished"_L1;

QString uniqueName()
{
    return QUuid::createUuid().toString(QUuid::Id128);
}

// Every text ends with a zero, which no path can hold.
QByteArray entryOf(const FileChange &change)
{
    return QStringList{change.from, change.place(), change.identity, {}}.join(QChar(0)).toUtf8();
}

QByteArray beginningOfList(const QString &jobPath)
{
    return jobPath.toUtf8() + '\0';
}

std::optional<MovedFiles::List> readList(const QString &path)
{
    const std::optional<QByteArray> content = FileHandler::readFile(path);
    if (!content)
        return std::nullopt;
    const QStringList texts = QString::fromUtf8(*content).split(QChar(0));
    MovedFiles::List list{.job = {ZECore::fileNameOf(path).section(u'.', 0, 0), texts.first()}};
    for (qsizetype i = 1; i + 3 < texts.size(); i += 3)
        list.changes.append(
            {.jobId = list.job.id, .jobPath = list.job.path, .from = texts[i], .to = texts[i + 1], .identity = texts[i + 2]});
    return list;
}

// A job without a ticket comes back, too: nobody knows what has become of it.
bool hasGoneOn(const MovedFiles::Job &job)
{
    const auto ticket = ZECore::FileManager::instance().getFileIJTByPrefix(job.id);
    return ticket && (ticket->hasLeftFlow() || ticket->getActiveFileName() != job.path);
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

// Copying keeps the times.
bool isCopyOf(const QString &copy, const QString &original)
{
    const auto one = ZECore::Extent::of(QFile::encodeName(copy)).value_or(ZECore::Extent());
    const auto other = ZECore::Extent::of(QFile::encodeName(original)).value_or(ZECore::Extent());
    return one.bytes == other.bytes && one.written == other.written;
}

// The server removes the place of a job that it had taken in when the run ends, and goes on looking there for a job that is away.
void makePlaceOfJobAgain(const QString &path)
{
    const auto job = ZECore::FileManager::instance().getFileIJT(path);
    if (job && job->isTakenIn())
        ::mkdir(QFile::encodeName(ZECore::folderOf(path)), S_IRWXU);
}

// Moves the file back, and returns where it lies then. While its place or the one where it is can't be reached, it stays.
QString undo(const FileChange &change)
{
    const QString place = change.place();
    const Presence presence = FileHandler::presenceOf(place);
    // Somebody has removed it, or taken it along.
    if (presence == Presence::Gone)
        return change.from;
    makePlaceOfJobAgain(change.from);
    // A line that broke while the file was moved from its share may have left it there, too. That one goes first.
    ZECore::Leftovers &leftovers = ZECore::Leftovers::instance();
    leftovers.settle(change.from);
    const Presence source = FileHandler::presenceOf(change.from);
    if (source == Presence::Unknown || leftovers.contains(change.from))
        return place;
    // The server was killed before the file had left. When that goes to another disk, there may be a copy, which stays while that
    // disk is away.
    if (change.identity == platform::identityOf(change.from)) {
        if (presence == Presence::There && isCopyOf(place, change.from))
            (void)FileHandler::remove(place);
        return change.from;
    }
    if (presence == Presence::Unknown)
        return place;
    if (holds(change.jobPath, change.from))
        return FileHandler::replace(place, change.from) ? change.from : place;
    const QString target = source == Presence::There
                               ? FileHandler::getTempFilePath(ZECore::fileNameOf(change.from), ZECore::folderOf(change.from))
                               : change.from;
    return FileHandler::rename(place, target) ? target : place;
}

} // namespace

bool holds(const QString &folder, const QString &path)
{
    return !folder.isEmpty() && platform::isWithin(path, folder);
}

bool overlap(const QString &one, const QString &other)
{
    return holds(one, other) || holds(other, one);
}

// Making changes

// What an earlier call for the job has left to be undone stands on another list. Returns the size that this one had before.
std::optional<qint64> MovedFiles::note(const FileChange &change)
{
    // Otherwise an empty mount point would look as if the file had been removed.
    for (const QString &path : {change.from, change.place()})
        ZECore::KnownMounts::note(ZECore::folderOf(path));
    QString &path = m_lists[change.jobId];
    if (path.isEmpty())
        path = m_listFolder + u'/' + change.jobId + u'.' + uniqueName() + listSuffix;
    QFile list(path);
    if (!QDir().mkpath(m_listFolder) || !list.open(QIODevice::Append | QIODevice::Unbuffered))
        return std::nullopt;
    const qint64 size = list.size();
    const QByteArray entry = (size == 0 ? beginningOfList(change.jobPath) : QByteArray()) + entryOf(change);
    if (list.write(entry) == entry.size() && platform::flushFile(list.handle()) && platform::flushFolder(m_listFolder))
        return size;
    list.resize(size);
    return std::nullopt;
}

// A change that failed must not stay noted: whatever lies at its target later would be taken for the file.
bool MovedFiles::make(const FileChange &change)
{
    const std::optional<qint64> sizeOfList = change.jobId.isEmpty() ? 0 : note(change);
    if (!sizeOfList)
        return false;
    if (!FileHandler::rename(change.from, change.place())) {
        QFile::resize(listOf(change.jobId), *sizeOfList);
        return false;
    }
    m_changes.append(change);
    return true;
}

bool MovedFiles::rename(const Job &job, const QString &from, const QString &to)
{
    return make({.jobId = job.id, .jobPath = job.path, .from = from, .to = to, .identity = platform::identityOf(from)});
}

bool MovedFiles::hide(const Job &job, const QString &from, const QString &hiddenIn, const QString &to)
{
    // The server does not clear such a name away as an unfinished copy.
    const QString hidden = hiddenIn + "/."_L1 + uniqueName() + ".hidden"_L1;
    return make({job.id, job.path, from, to, hidden, platform::identityOf(from)});
}

bool MovedFiles::takeHiddenOutOf(const QString &folder, const QString &hiddenIn)
{
    for (qsizetype i = 0; i < m_changes.size(); ++i) {
        const FileChange change = m_changes[i];
        // A folder that was removed has taken them along already.
        if (!holds(folder, change.original) || FileHandler::presenceOf(change.original) == Presence::Gone)
            continue;
        if (!hide({change.jobId, change.jobPath}, change.original, hiddenIn))
            return false;
        // The list on disk needs both steps.
        m_changes[i].original = m_changes.takeLast().original;
    }
    return true;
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

QString MovedFiles::originOf(const QString &path, std::optional<qsizetype> changesBefore) const
{
    QString origin = path;
    for (qsizetype i = changesBefore.value_or(m_changes.size()); i-- > 0;) {
        const FileChange &change = m_changes[i];
        const QString &place = holds(change.original, origin) ? change.original : change.to;
        if (holds(place, origin))
            origin.replace(0, place.size(), change.from);
    }
    return origin;
}

QString MovedFiles::jobOf(const QString &path) const
{
    // What has no job may have been put into a folder that has one.
    const auto holds = [&](const FileChange &change) { return !change.jobId.isEmpty() && overlap(change.place(), path); };
    const auto latest = std::find_if(m_changes.rbegin(), m_changes.rend(), holds);
    return latest == m_changes.rend() ? QString() : latest->jobId;
}

bool MovedFiles::isHidden(const QString &path) const
{
    return std::ranges::any_of(m_changes, [&](const FileChange &change) {
        return !change.original.isEmpty() && platform::isWithin(path, change.original);
    });
}

// Ending

void MovedFiles::forget(const QString &hidden)
{
    m_changes.removeIf([&](const FileChange &change) { return change.original == hidden; });
}

QList<FileChange> MovedFiles::takeChangesOf(const QStringList &jobIds)
{
    const auto isTaken = [&](const FileChange &change) { return jobIds.contains(change.jobId); };
    QList<FileChange> changes;
    std::ranges::copy_if(m_changes, std::back_inserter(changes), isTaken);
    m_changes.removeIf(isTaken);
    return changes;
}

void MovedFiles::accept(const QString &jobId)
{
    for (const FileChange &change : takeChangesOf({jobId}))
        (void)FileHandler::remove(change.original);
    (void)FileHandler::remove(m_lists.take(jobId));
}

void MovedFiles::putBack(const QStringList &jobIds)
{
    QList<FileChange> changes = takeChangesOf(jobIds);
    QHash<QString, QList<FileChange>> rest;
    while (!changes.isEmpty()) {
        const FileChange change = changes.takeLast();
        const QString place = undo(change);
        // Where the script had moved the file before, there may be another one now, or a share is away. It goes on from here.
        const auto earlier =
            std::find_if(changes.rbegin(), changes.rend(), [&](const FileChange &other) { return other.place() == change.from; });
        if (earlier != changes.rend())
            earlier->to = place;
        else if (place == change.place())
            rest[change.jobId].prepend(change);
    }
    for (const QString &jobId : jobIds) {
        const QString list = m_lists.take(jobId);
        if (rest.contains(jobId))
            keepRest(list, rest.value(jobId));
        else
            (void)FileHandler::remove(list);
    }
}

void MovedFiles::keepRest(const QString &list, const QList<FileChange> &rest)
{
    QString unfinished = list;
    if (!list.endsWith(unfinishedSuffix)) {
        unfinished += unfinishedSuffix;
        (void)FileHandler::rename(list, unfinished);
        ZECore::Logging::instance().log(
            {.type = ZECore::LogType::Warning,
             .text = u"A script has moved or removed '%1'; it comes back when its folder can be reached"_s,
             .argument = rest.first().from});
    }
    // What has come back may be moved to the same place once more, and stay there.
    QByteArray content = beginningOfList(rest.first().jobPath);
    for (const FileChange &change : rest)
        content += entryOf(change);
    if (!platform::replaceFile(unfinished, content))
        ZECore::log_debug(u"Can't write '%1'"_s.arg(unfinished), "MovedFiles");
}

// Starts

void MovedFiles::putBackList(const List &list, const QString &path)
{
    MovedFiles files(ZECore::folderOf(path));
    files.m_lists.insert(list.job.id, path);
    files.m_changes = list.changes;
    files.putBack({list.job.id});
}

bool MovedFiles::List::updatePath(const QString &from, const QString &to)
{
    QList<QString *> paths{&job.path};
    for (FileChange &change : changes)
        paths << &change.jobPath << &change.from << &change.to;
    bool isChanged = false;
    for (QString *path : std::as_const(paths)) {
        if (!platform::isWithin(*path, from))
            continue;
        path->replace(0, from.size(), to);
        isChanged = true;
    }
    return isChanged;
}

void MovedFiles::putBackAll(const QString &listFolder, const QString &oldPlace, const QString &newPlace)
{
    const QStringList names = QDir(listFolder).entryList({u'*' + listSuffix + u'*'}, QDir::Files);
    if (names.isEmpty())
        return;
    const QSet<QString> drops = dropsOfOpenSteps();
    const auto data = oldPlace.isEmpty() ? std::nullopt : std::optional(ZECore::MovedData(oldPlace, newPlace));
    for (const QString &name : names) {
        const QString path = listFolder + u'/' + name;
        std::optional<List> list = drops.contains(path) ? std::nullopt : readList(path);
        if (!list) // The next start may be able to read it.
            continue;
        if (data)
            data->follow(*list);
        // What could not be undone belongs back all the same.
        if (!name.endsWith(unfinishedSuffix) && hasGoneOn(list->job))
            QFile::remove(path);
        else
            putBackList(*list, path);
    }
}

void MovedFiles::putBackAllOf(const QString &jobId, const QString &listFolder)
{
    for (const QString &name : QDir(listFolder).entryList({jobId + u".*"_s + listSuffix}, QDir::Files)) {
        const QString path = listFolder + u'/' + name;
        if (const std::optional<List> list = readList(path))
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
