#include "supportkit/environment/moved_files.h"

#include "corekit/files/apple_double.h"
#include "corekit/files/extent.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/leftovers.h"
#include "corekit/files/moved_data.h"
#include "corekit/files/path_text.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/log/log_interface.h"
#include "platform/file_replacement.h"
#include "platform/files.h"
#include "platform/folder_handle.h"

#include <QDir>
#include <QFile>
#include <QUuid>

#include <algorithm>
#include <ranges>

using namespace Qt::StringLiterals;
using ZECore::AppleDouble;
using ZECore::FileHandler;
using ZECore::Presence;

namespace {

// A note is called "<id of the arrived job>.<unique name of the call>.<number>.moved". It has the second suffix while its change
// could not be undone.
constexpr auto noteSuffix = ".moved"_L1;
const QLatin1StringView unfinishedSuffix = MovedFiles::unfinished.sliced(1);

// The server does not clear such a name away as an unfinished copy, and no script chooses it.
constexpr auto hiddenSuffix = ".by-script.hidden"_L1;

QString uniqueName()
{
    return QUuid::createUuid().toString(QUuid::Id128);
}

bool concerns(const FileChange &change, const QString &path)
{
    return overlap(change.from, path) || overlap(change.to, path);
}

// The next file of a customer may have taken its place. What is added to a folder or taken out of it changes its time.
bool isStillThere(const FileChange &change)
{
    return QFileInfo(change.to).isDir() ? platform::isSameItem(change.to, change.identity)
                                        : platform::identityOf(change.to) == change.identity;
}

// Moves the file back, and returns where it lies then. While its place or the one where it is can't be reached, it stays.
QString undo(const FileChange &change)
{
    // It had not left yet, or is back already, or somebody has removed it.
    const Presence moved = FileHandler::presenceOf(change.to);
    if (moved == Presence::Gone)
        return change.from;
    // The script has removed its folder, or the server the place of a job that it had taken in. It is made again, but not
    // wherever somebody else's link leads.
    const QString folder = ZECore::folderOf(change.from);
    if (moved == Presence::There && FileHandler::exists(folder) == false)
        (void)platform::makeFolder(folder);
    // A line that broke while the file was moved from its share may have left it there, too. That one goes first.
    ZECore::Leftovers &leftovers = ZECore::Leftovers::instance();
    leftovers.settle(change.from);
    const Presence source = FileHandler::presenceOf(change.from);
    if (source == Presence::Unknown || leftovers.contains(change.from))
        return change.to;
    // The server was killed while the file went to another disk, or came back from there. A copy stays while that disk is away.
    const bool isThereTwice = moved == Presence::There && FileHandler::isCopyOf(change.to, change.from);
    if (isThereTwice)
        (void)FileHandler::remove(change.to);
    if (isThereTwice || change.identity == platform::identityOf(change.from))
        return change.from;
    // On a silent share, a rename would never return.
    if (moved != Presence::There)
        return change.to;
    // What the script has put in the place of a part of its job gives way. Elsewhere it may be the next file of a customer, so
    // both stay. But the script may have made a folder anew to empty it.
    const bool givesWay = isPartOfJob(change.from);
    const bool isTaken = !givesWay && source == Presence::There && !QDir().rmdir(change.from);
    const QString target =
        isTaken ? FileHandler::getTempFilePath(ZECore::fileNameOf(change.from), ZECore::folderOf(change.from)) : change.from;
    // Once the file has left, it counts as back. So the companion goes first.
    (void)FileHandler::replace(AppleDouble::companionOf(change.to), AppleDouble::companionOf(target));
    const bool isBack = givesWay ? FileHandler::replace(change.to, target) : FileHandler::rename(change.to, target);
    return isBack ? target : change.to;
}

QList<FileChange> changesNotedIn(const QString &folder, const QString &names)
{
    QList<FileChange> changes;
    for (const QString &name : QDir(folder).entryList({names}, QDir::Files, QDir::Name)) {
        const QString note = folder + u'/' + name;
        const QStringList texts = QString::fromUtf8(FileHandler::readFile(note).value_or(QByteArray())).split(QChar(0));
        // The next start may be able to read it.
        if (texts.size() == 4)
            changes.append({texts[0], texts[1], texts[2], texts[3], note});
    }
    return changes;
}

bool note(const FileChange &change)
{
    // No path can hold a zero.
    const QByteArray text = QStringList{change.from, change.to, change.copy, change.identity}.join(QChar(0)).toUtf8();
    return platform::replaceFile(change.note, text);
}

// The file can't come back now. Returns where it waits.
QString keepNote(FileChange change)
{
    const bool isKnown = change.note.endsWith(unfinishedSuffix);
    const QString notes = ZECore::folderOf(change.note);
    // The job in whose place it lies may come back, or go on. Other threads read the note once it is unfinished.
    FileChange waiting = change;
    waiting.to = MovedFiles::hiddenIn(notes);
    waiting.note += hiddenSuffix;
    if (isPartOfJob(change.to) && FileHandler::presenceOf(change.to) == Presence::There && note(waiting)) {
        const bool isHidden = platform::flushFolder(notes) && AppleDouble::moveBoth(change.to, waiting.to);
        (void)FileHandler::remove(isHidden ? change.note : waiting.note);
        if (isHidden)
            change = waiting;
    }
    if (!change.note.endsWith(unfinishedSuffix))
        (void)FileHandler::rename(change.note, change.note + unfinishedSuffix);
    // A power cut must not bring the former note back once the job has its place again.
    (void)platform::flushFolder(notes);
    if (!isKnown)
        ZECore::Logging::instance().log(
            {.type = ZECore::LogType::Warning,
             .text = u"A script has moved or removed '%1'; it comes back when its folder can be reached"_s,
             .argument = change.from});
    return change.to;
}

} // namespace

bool holds(const QString &folder, const QString &path)
{
    return platform::isWithin(path, folder);
}

bool overlap(const QString &one, const QString &other)
{
    return holds(one, other) || holds(other, one);
}

bool follow(QString &path, const QString &from, const QString &to)
{
    if (!holds(from, path))
        return false;
    path.replace(0, from.size(), to);
    return true;
}

bool isPartOfJob(const QString &path)
{
    return std::ranges::any_of(path.split(u'/'), [](const QString &name) {
        const auto job = ZECore::FileManager::instance().getFileIJTByPrefix(ZECore::JobName::getPrefix(name));
        return job && !job->hasLeftFlow();
    });
}

MovedFiles::MovedFiles(const QString &folder, const QString &arrivedId)
    : m_folder(folder), m_name((arrivedId.isEmpty() ? u"timer"_s : arrivedId) + u'.' + uniqueName())
{
}

// Making changes

QString MovedFiles::hiddenIn(const QString &folder)
{
    return folder + "/."_L1 + uniqueName() + hiddenSuffix;
}

bool MovedFiles::rename(const QString &from, const QString &to, const QString &copy)
{
    // Otherwise an empty mount point would look as if the file had been removed.
    ZECore::KnownMounts::note(ZECore::folderOf(from));
    if (!m_unfinished)
        m_unfinished = changesNotedIn(m_folder, unfinished);
    // Notes are read in the order of their names.
    const QString number = QString::number(m_notes++).rightJustified(6, u'0');
    const FileChange change{from, to, copy, platform::identityOf(from), m_folder + u'/' + m_name + u'.' + number + noteSuffix};
    // Without an answer about the file, nobody could tell later whether it has come back.
    const bool isNoted = !change.identity.isEmpty() && QDir().mkpath(m_folder) && note(change) && platform::flushFolder(m_folder);
    const bool isFree = FileHandler::presenceOf(to) == Presence::Gone;
    // What somebody writes to the file meanwhile would be missing in its copy.
    const auto isCopied = [&] {
        const auto before = ZECore::Extent::of(QFile::encodeName(from));
        return AppleDouble::copyBoth(from, copy) && !ZECore::hasGrown(from, before);
    };
    if (isNoted && (copy.isEmpty() || isCopied()) && AppleDouble::moveBoth(from, to)) {
        // A power cut must not bring it back once it has gone on.
        (void)platform::flushFolder(ZECore::folderOf(from));
        append(change);
        tieCopiesOf(from);
        // What an earlier call had moved there is gone, or the name would not have been free. This one must not go back for it.
        for (const FileChange &earlier : std::as_const(*m_unfinished))
            if (earlier.to == to)
                (void)FileHandler::remove(earlier.note);
        return true;
    }
    AppleDouble::removeBoth(copy);
    // When the line to a share breaks, the file may have left without an answer. Otherwise whatever lies at its target later
    // would be taken for it.
    const bool mayHaveLeft = isNoted && isFree && FileHandler::presenceOf(from) == Presence::Unknown;
    if (mayHaveLeft)
        (void)keepNote(change);
    else
        (void)FileHandler::remove(change.note);
    m_unfinished.reset();
    return false;
}

// Scripts take one file after the other over the same path. What moves on at once has only one change in the end, from its first
// place to the latest, so that each file can come back without the others. But the script may have put it back there itself.
void MovedFiles::append(const FileChange &change)
{
    const bool movesOn = !m_changes.isEmpty() && m_changes.last().to == change.from;
    if (movesOn && m_changes.last().from != change.to && m_changes.last().from != change.copy) {
        FileChange whole = m_changes.last();
        whole.to = change.to;
        whole.copy = change.copy.isEmpty() ? whole.copy : change.copy;
        whole.note = change.note;
        if (note(whole)) {
            (void)FileHandler::remove(m_changes.last().note);
            m_changes.last() = whole;
            return;
        }
    }
    m_changes.append(change);
}

// The copy and its original belong together from now on, as if one had moved to the other.
void MovedFiles::tieCopiesOf(const QString &file)
{
    const QString firstPlace = m_changes.last().from;
    m_copies.removeIf([&](const auto &copied) {
        const auto &[original, copy] = copied;
        QString from = holds(file, original) ? original : file;
        QString to = from;
        if (!follow(to, original, copy))
            return false;
        (void)follow(from, file, firstPlace);
        m_changes.insert(m_changes.size() - 1, {from, to, {}, {}, {}});
        return holds(file, original);
    });
}

bool MovedFiles::fetch(const QString &from, const QString &to)
{
    if (!rename(from, to))
        return false;
    (void)FileHandler::remove(m_changes.last().note);
    // Nothing else has been moved yet. As the file does not come back, its copies are no changes, either.
    m_changes.clear();
    return true;
}

void MovedFiles::discard(const QString &path, const QString &identity)
{
    const FileChange change{path, path, {}, identity, {}};
    if (!isStillThere(change))
        return;
    m_changes.append(change);
    tieCopiesOf(path);
}

bool MovedFiles::concern(const QString &path) const
{
    return std::ranges::any_of(m_changes, [&](const FileChange &change) { return concerns(change, path); });
}

// Ending

QStringList MovedFiles::leavings() const
{
    QStringList leavings;
    QStringList notes;
    for (const FileChange &change : m_changes) {
        const bool isDiscarded = change.note.isEmpty() && change.from == change.to && isStillThere(change);
        if (isDiscarded || change.to.endsWith(hiddenSuffix))
            leavings << change.to;
        if (!change.note.isEmpty())
            notes << change.note;
    }
    // These go last: a hidden file without its note would stay for ever.
    return leavings + notes;
}

// Changes that have no path in common can be undone without each other. So what shares a path with the file comes back, and what
// shares one with that.
QList<FileChange> MovedFiles::takeChangesAround(const QString &file)
{
    QSet<QString> places{file};
    const auto isPlace = [&](const QString &path) {
        return file.isEmpty() || std::ranges::any_of(places, [&](const QString &place) { return overlap(path, place); });
    };
    const auto isConcerned = [&](const FileChange &change) { return isPlace(change.from) || isPlace(change.to); };
    for (qsizetype known = 0; known < places.size();) {
        known = places.size();
        // A copy needs its original, but an original needs no copy, and other files may have been copied to the same path.
        for (const FileChange &change : std::as_const(m_changes))
            if (isPlace(change.to) || (!change.note.isEmpty() && isPlace(change.from)))
                places += {change.from, change.to};
    }
    const auto concerned = std::ranges::stable_partition(m_changes, std::not_fn(isConcerned));
    const QList<FileChange> changes(concerned.begin(), concerned.end());
    m_changes.erase(concerned.begin(), concerned.end());
    return changes;
}

QList<FileChange> MovedFiles::putBack(const QString &file)
{
    QList<FileChange> undone;
    QList<FileChange> changes = takeChangesAround(file);
    while (!changes.isEmpty()) {
        FileChange change = changes.takeLast();
        // A copy, or what was sent to null and has not left yet.
        if (change.note.isEmpty()) {
            undone.append(change);
            continue;
        }
        QString place = undo(change);
        if (place == change.to) {
            place = keepNote(change);
        } else {
            // When somebody has removed the hidden file, the copy is all that is left.
            if (FileHandler::presenceOf(place) == Presence::There)
                AppleDouble::removeBoth(change.copy);
            (void)FileHandler::remove(change.note);
        }
        // Where the script had moved the file before, there may be another one now, or a share is away. It goes on from here.
        for (FileChange &earlier : changes | std::views::reverse) {
            if (holds(earlier.from, change.from))
                break;
            (void)earlier.updatePath(change.from, place);
        }
        change.from = place;
        undone.append(change);
    }
    // A copy in a folder that comes back would go on with what the next try puts there.
    for (const FileChange &copied : std::as_const(undone))
        for (const FileChange &change : std::as_const(undone))
            if (copied.note.isEmpty() && !change.note.isEmpty() && holds(change.from, copied.to) &&
                FileHandler::isCopyOf(copied.to, copied.from)) {
                AppleDouble::removeBoth(copied.to);
                (void)QDir().rmdir(change.from);
            }
    // A power cut must not bring notes back: the next try may move the same file to the same place, and succeed.
    (void)platform::flushFolder(m_folder);
    return undone;
}

// Notes of other calls

bool FileChange::updatePath(const QString &before, const QString &now)
{
    const std::optional<QString> movedFrom = ZECore::movedPath(from, before, now);
    const std::optional<QString> movedTo = ZECore::movedPath(to, before, now);
    from = movedFrom.value_or(from);
    to = movedTo.value_or(to);
    return movedFrom || movedTo;
}

void MovedFiles::putBackNoted(const QString &folder, const QString &names, const std::pair<QString, QString> &movedData)
{
    MovedFiles files(folder);
    files.m_changes = changesNotedIn(folder, names);
    if (files.m_changes.isEmpty())
        return;
    // The step goes on with what the script has moved, and then removes the note.
    const QSet<QString> stepFiles = ZECore::FileManager::instance().filesInOpenSteps();
    files.m_changes.removeIf([&](const FileChange &change) { return stepFiles.contains(change.note); });
    if (!movedData.first.isEmpty())
        for (FileChange &change : files.m_changes)
            if (ZECore::MovedData(movedData.first, movedData.second).follow(change))
                (void)note(change); // Its share may still be away.
    files.putBack();
}
