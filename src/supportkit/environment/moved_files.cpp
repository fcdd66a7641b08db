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

// A list is called "<id of the arrived job>.<unique name>.moved". It has the second suffix while something on it could not be
// undone.
constexpr auto listSuffix = ".moved"_L1;
constexpr auto unfinishedSuffix = ".unfinished"_L1;

QString uniqueName()
{
    return QUuid::createUuid().toString(QUuid::Id128);
}

// Every text ends with a zero, which no path can hold.
QByteArray entryOf(const FileChange &change)
{
    return QStringList{change.jobId, change.jobPath, change.from, change.place(), change.identity, {}}.join(QChar(0)).toUtf8();
}

// None when the list can't be read now.
std::optional<QList<FileChange>> readList(const QString &path)
{
    const std::optional<QByteArray> content = FileHandler::readFile(path);
    if (!content)
        return std::nullopt;
    const QStringList texts = QString::fromUtf8(*content).split(QChar(0));
    QList<FileChange> changes;
    for (qsizetype i = 0; i + 5 < texts.size(); i += 5)
        changes.append({texts[i], texts[i + 1], texts[i + 2], texts[i + 3], {}, texts[i + 4]});
    return changes;
}

// A power cut may bring a list back. A job without a ticket comes back, too: nobody knows what has become of it.
bool hasGoneOn(const FileChange &change)
{
    const auto ticket = ZECore::FileManager::instance().getFileIJTByPrefix(change.jobId);
    return ticket && (ticket->hasLeftFlow() || ticket->getActiveFileName() != change.jobPath);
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
    // The script may have made a folder anew to empty it.
    const QString target = source == Presence::There && !QDir().rmdir(change.from)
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

// Returns the size that the list had before.
std::optional<qint64> MovedFiles::note(const FileChange &change)
{
    // Otherwise an empty mount point would look as if the file had been removed.
    for (const QString &path : {change.from, change.place()})
        ZECore::KnownMounts::note(ZECore::folderOf(path));
    if (m_list.isEmpty())
        m_list = m_listFolder + u'/' + (m_arrivedId.isEmpty() ? u"timer"_s : m_arrivedId) + u'.' + uniqueName() + listSuffix;
    QFile list(m_list);
    if (!QDir().mkpath(m_listFolder) || !list.open(QIODevice::Append | QIODevice::Unbuffered))
        return std::nullopt;
    const qint64 size = list.size();
    const QByteArray entry = entryOf(change);
    if (list.write(entry) == entry.size() && platform::flushFile(list.handle()) && platform::flushFolder(m_listFolder))
        return size;
    list.resize(size);
    return std::nullopt;
}

// A change that failed must not stay noted: whatever lies at its target later would be taken for the file.
bool MovedFiles::make(const FileChange &change)
{
    const bool isNoted = !change.jobId.isEmpty();
    const std::optional<qint64> sizeOfList = isNoted ? note(change) : 0;
    if (!sizeOfList)
        return false;
    if (!FileHandler::rename(change.from, change.place())) {
        if (isNoted)
            QFile::resize(m_list, *sizeOfList);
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

QString MovedFiles::jobOf(const QString &path) const
{
    // What has no job may have been put into a folder that has one.
    const auto holds = [&](const FileChange &change) {
        return !change.jobId.isEmpty() && (overlap(change.to, path) || overlap(change.original, path));
    };
    const auto latest = std::find_if(m_changes.rbegin(), m_changes.rend(), holds);
    return latest == m_changes.rend() ? QString() : latest->jobId;
}

bool MovedFiles::hasLeft(const QString &folder) const
{
    return std::ranges::any_of(m_left, [&](const QString &path) { return holds(folder, path); });
}

QStringList MovedFiles::jobs() const
{
    QStringList jobs;
    for (const FileChange &change : m_changes)
        if (!change.jobId.isEmpty() && !jobs.contains(change.jobId))
            jobs << change.jobId;
    return jobs;
}

// Ending

QStringList MovedFiles::leavings() const
{
    QStringList leavings;
    for (const FileChange &change : m_changes)
        if (!change.original.isEmpty())
            leavings << change.original;
    return m_rest.isEmpty() && !m_list.isEmpty() ? leavings << m_list : leavings;
}

void MovedFiles::putBack(const QStringList &jobIds)
{
    for (auto change = m_changes.rbegin(); change != m_changes.rend(); ++change) {
        if (!jobIds.contains(change->jobId))
            continue;
        const QString place = undo(*change);
        // Where the script had moved the file before, there may be another one now, or a share is away. It goes on from here.
        const auto earlier =
            std::find_if(change + 1, m_changes.rend(), [&](const FileChange &other) { return other.place() == change->from; });
        if (earlier != m_changes.rend())
            earlier->to = place;
        else if (place == change->place())
            m_rest.prepend(*change);
        if (!change->to.isEmpty())
            m_left << change->to;
        const bool isCopy = !change->original.isEmpty() && !change->to.isEmpty();
        if (isCopy)
            (void)FileHandler::remove(change->to);
        change->jobId.clear();
        change->original.clear();
        change->to = place;
    }
}

void MovedFiles::accept()
{
    const QStringList leavings = this->leavings();
    m_changes.clear();
    if (!m_rest.isEmpty())
        keepRest();
    for (const QString &path : leavings)
        (void)FileHandler::remove(path);
    m_list.clear();
}

void MovedFiles::keepRest()
{
    if (!m_list.endsWith(unfinishedSuffix)) {
        const QString list = std::exchange(m_list, m_list + unfinishedSuffix);
        (void)FileHandler::rename(list, m_list);
        ZECore::Logging::instance().log(
            {.type = ZECore::LogType::Warning,
             .text = u"A script has moved or removed '%1'; it comes back when its folder can be reached"_s,
             .argument = m_rest.first().from});
    }
    // What has come back may be moved to the same place once more, and stay there.
    QByteArray content;
    for (const FileChange &change : std::exchange(m_rest, {}))
        content += entryOf(change);
    if (!platform::replaceFile(m_list, content))
        ZECore::log_debug(u"Can't write '%1'"_s.arg(m_list), "MovedFiles");
}

// Starts

void MovedFiles::putBackList(const QString &list, const QList<FileChange> &changes)
{
    MovedFiles files(ZECore::folderOf(list));
    files.m_list = list;
    files.m_changes = changes;
    files.putBack(files.jobs());
    files.accept();
}

bool FileChange::updatePath(const QString &before, const QString &now)
{
    bool isChanged = false;
    for (QString *path : {&jobPath, &from, &to}) {
        if (!platform::isWithin(*path, before))
            continue;
        path->replace(0, before.size(), now);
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
        std::optional<QList<FileChange>> changes = drops.contains(path) ? std::nullopt : readList(path);
        if (!changes) // The next start may be able to read it.
            continue;
        if (data)
            std::ranges::for_each(*changes, [&](FileChange &change) { data->follow(change); });
        // What could not be undone belongs back all the same.
        if (!name.endsWith(unfinishedSuffix))
            changes->removeIf(hasGoneOn);
        putBackList(path, *changes);
    }
}

void MovedFiles::putBackAllOf(const QString &jobId, const QString &listFolder)
{
    for (const QString &name : QDir(listFolder).entryList({jobId + u".*"_s + listSuffix}, QDir::Files)) {
        const QString path = listFolder + u'/' + name;
        if (const auto changes = readList(path))
            putBackList(path, *changes);
    }
}

void MovedFiles::putBackRest(const QString &listFolder)
{
    for (const QString &name : QDir(listFolder).entryList({u'*' + unfinishedSuffix}, QDir::Files)) {
        const QString path = listFolder + u'/' + name;
        const auto changes = readList(path);
        // A script that runs just now may be moving a job to the same place once more.
        QSet<QString> jobIds;
        for (const FileChange &change : changes.value_or(QList<FileChange>()))
            jobIds << change.jobId;
        std::vector<ZECore::JobClaim> claims;
        for (const QString &jobId : std::as_const(jobIds))
            claims.push_back(ZECore::FileManager::instance().claim(jobId));
        if (changes && std::ranges::all_of(claims, [](const auto &claim) { return bool(claim); }))
            putBackList(path, *changes);
    }
}
