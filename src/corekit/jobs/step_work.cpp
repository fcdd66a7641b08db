#include "corekit/jobs/step_work.h"

#include "corekit/base/capacity.h"
#include "corekit/base/time_text.h"
#include "corekit/files/apple_double.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/job_name.h"
#include "corekit/files/leftovers.h"
#include "corekit/files/path_text.h"
#include "corekit/jobs/delivered_job.h"
#include "corekit/jobs/ticket_store.h"
#include "corekit/log/log_interface.h"
#include "platform/files.h"
#include "platform/paths.h"

#include <QCryptographicHash>
#include <QFile>
#include <QFileInfo>
#include <QSet>
#include <QSysInfo>

#include <cerrno>
#include <numeric>

using namespace Qt::StringLiterals;
using platform::MoveResult;

namespace ZECore {

namespace {

constexpr auto failRule = "Fail"_L1;
constexpr auto keepPrefixLogic = "Keep unique name"_L1;
constexpr auto stagedSuffix = ".part"_L1;
constexpr auto replacedSuffix = ".replaced"_L1;

// True when this entry moves the "._" companion of the entry before it. The name alone does not tell: a job may have such a name.
bool isCompanionPut(const QList<OpenStep::Put> &puts, qsizetype entry)
{
    return entry > 0 && entry < puts.size() && puts[entry].from == AppleDouble::companionOf(puts[entry - 1].from);
}

// True when a result takes the place of the job that it was made from. That can't be undone.
bool replacesItsJob(const OpenStep::Put &put)
{
    return put.duplicates == StepWork::overwrite && !JobName::getPrefix(fileNameOf(put.to)).isEmpty();
}

// Renaming

// Where something lies while a step replaces it: an earlier delivery, or a job folder. That keeps its prefix, so if its share
// breaks off now, its folder finds the job again.
QString placeOfReplaced(const OpenStep::Put &put)
{
    if (replacesItsJob(put)) {
        const QString name = fileNameOf(put.to);
        return folderOf(put.to) + u'/' + JobName::make(JobName::getPrefix(name), name + replacedSuffix);
    }
    const QByteArray mark = QCryptographicHash::hash(put.from.toUtf8(), QCryptographicHash::Sha1).toHex();
    return folderOf(put.to) + "/."_L1 + QLatin1StringView(mark) + replacedSuffix;
}

// A rename that is taken back, or that a killed server has not reached, leaves the name to the earlier delivery.
// Otherwise that goes, and its companion, too, unless the new one has brought its own: a label, or the preview of an old EPS.
void settleReplaced(const OpenStep::Put &put, bool hasCompanion = true)
{
    if (put.duplicates != StepWork::overwrite)
        return;
    const QString replaced = placeOfReplaced(put);
    if (FileHandler::presenceOf(replaced) != Presence::There)
        return;
    // The old name tells, because whoever watches the folder may have fetched the new one already.
    const bool isRenamed = presenceOfDrop(put.from) == Presence::Gone;
    const Presence successor = FileHandler::presenceOf(put.to);
    const bool isSomebodysFile = successor == Presence::There && !platform::hasIdentity(put.to, put.identity);
    if (isRenamed && !hasCompanion && !isSomebodysFile)
        (void)FileHandler::remove(AppleDouble::companionOf(put.to));
    if (isRenamed || successor == Presence::There)
        (void)FileHandler::remove(replaced);
    else if (successor == Presence::Gone)
        (void)platform::moveWithoutReplacing(replaced, put.to);
}

// What could not be removed yet. A job folder would be taken for a new job, and an earlier delivery would stay there hidden.
void dropReplaced(OpenStep &step)
{
    for (const OpenStep::Put &put : std::as_const(step.puts)) {
        if (put.duplicates == StepWork::overwrite && FileHandler::presenceOf(placeOfReplaced(put)) != Presence::Gone)
            step.drops << placeOfReplaced(put);
    }
}

// The earlier delivery keeps its name until the new one has it, where the file system has hard links. It has none for folders.
MoveResult setReplacedAside(const OpenStep::Put &put)
{
    const QString replaced = placeOfReplaced(put);
    // An earlier try may have left one there, when its share broke off.
    settleReplaced(put);
    return platform::addName(put.to, fileNameOf(replaced)) ? MoveResult::Moved : moveOverLeftover(put.to, replaced);
}

QString versionedPath(const QString &path, int version)
{
    return folderOf(path) + u'/' + JobName::withVersion(fileNameOf(path), version);
}

// Up to 16 the first free version, and beyond that one whose predecessor is taken: a folder may keep thousands of them, and to
// look at each would take longer with every job.
int findFreeVersion(const QString &path)
{
    constexpr int lookedAtOneByOne = 16;
    const auto isTaken = [&](int version) {
        const QString versioned = versionedPath(path, version);
        Leftovers::instance().settle(versioned);
        return FileHandler::presenceOf(versioned) == Presence::There;
    };
    int taken = 1;
    int free = 2;
    while (isTaken(free)) {
        taken = free;
        free += free < lookedAtOneByOne ? 1 : free;
    }
    while (free - taken > 1) {
        const int middle = std::midpoint(taken, free);
        if (isTaken(middle))
            taken = middle;
        else
            free = middle;
    }
    return free;
}

MoveResult renameToNextVersion(OpenStep::Put &put)
{
    // Others may take that version meanwhile, and the next ones.
    constexpr int mostTries = 1000;
    const int first = findFreeVersion(put.to);
    MoveResult result = MoveResult::TargetExists;
    const QString wanted = put.to;
    for (int version = first; version < first + mostTries && result == MoveResult::TargetExists; ++version) {
        put.to = versionedPath(wanted, version);
        result = moveOverLeftover(put.from, put.to);
    }
    return result;
}

// For FileHandler::replace() when it has failed.
MoveResult failedReplacement()
{
    return platform::meansNoAnswer(errno) ? MoveResult::FailedHalfway : MoveResult::Failed;
}

MoveResult replaceDelivery(const OpenStep::Put &put, ILogInterface &log)
{
    const MoveResult aside = setReplacedAside(put);
    // Somebody may have just fetched the earlier one, so its name is free.
    if (aside != MoveResult::Moved)
        return FileHandler::presenceOf(put.to) == Presence::Gone ? moveOverLeftover(put.from, put.to) : aside;
    if (!FileHandler::replace(put.from, put.to)) {
        const MoveResult result = failedReplacement();
        settleReplaced(put);
        return result;
    }
    if (!replacesItsJob(put) && !AppleDouble::isDotUnderScore(fileNameOf(put.to)))
        log.log(LogType::Warning, u"Replaced a job of the same name in folder '%1'"_s, fileNameOf(folderOf(put.to)));
    return MoveResult::Moved;
}

MoveResult settleWithEarlierJob(OpenStep::Put &put, ILogInterface &log)
{
    using Answer = DeliveredJob::Answer;
    const bool isFolder = QFileInfo(put.from).isDir();
    DeliveredJob job = put.delivered.isEmpty() ? DeliveredJob::at(put.from) : DeliveredJob::fromText(put.delivered);
    Answer answer = job.answerAt(put.to, isFolder);
    if (answer == Answer::GetsOtherName) {
        put.to = job.distinctPath(put.to);
        job = job.renamed(put.from, fileNameOf(put.to));
        if (!job.writeTo(put.from))
            put.delivered = job.toText();
        const MoveResult result = moveOverLeftover(put.from, put.to);
        if (result != MoveResult::TargetExists)
            return result;
        answer = job.answerAt(put.to, isFolder);
    }
    if (answer == Answer::Replaces && put.duplicates == StepWork::overwrite)
        return replaceDelivery(put, log);
    // The next flow may have just taken the earlier one, and its note with it. A number would stay in the name for good.
    if (const MoveResult result = moveOverLeftover(put.from, put.to); result != MoveResult::TargetExists)
        return result;
    if (put.duplicates == StepWork::overwrite)
        log.log(LogType::Warning, u"'%1' stays, since it is not just an earlier job; the new one gets a version number"_s,
                put.to);
    // It replaces nothing, so if the step fails, this file is what has to go.
    put.duplicates = StepWork::addVersion;
    return renameToNextVersion(put);
}

// The last file of a step replaces its job at once, as nothing can fail afterwards. If its share broke off now, a job that was
// set aside would have two names, and be two jobs.
MoveResult replaceJob(const OpenStep::Put &put, bool isLast, ILogInterface &log)
{
    if (!isLast || QFileInfo(put.from).isDir() || QFileInfo(put.to).isDir())
        return replaceDelivery(put, log);
    return FileHandler::replace(put.from, put.to) ? MoveResult::Moved : failedReplacement();
}

// The rename itself finds out whether a name is taken, so two jobs never meet under one.
MoveResult renameByRule(OpenStep::Put &put, bool isLast, ILogInterface &log)
{
    // An empty job is none of our empty files that hold a name.
    if (replacesItsJob(put))
        return replaceJob(put, isLast, log);
    const MoveResult result = moveOverLeftover(put.from, put.to, put.identity);
    if (result != MoveResult::TargetExists || put.duplicates.isEmpty() || put.duplicates == failRule)
        return result;
    if (put.duplicates == StepWork::overwrite || put.duplicates == StepWork::forNextFlow)
        return settleWithEarlierJob(put, log);
    if (put.duplicates == StepWork::addVersion)
        return renameToNextVersion(put);
    put.to = folderOf(put.to) + u'/' + JobName::make(put.duplicates.section(u':', 1), fileNameOf(put.to));
    return moveOverLeftover(put.from, put.to);
}

// For a disk that can't keep it with the file.
void recordDelivery(const OpenStep::Put &put)
{
    if (!put.delivered.isEmpty())
        DeliveredJob::fromText(put.delivered).record(put.to);
}

// The next entry, if it is this one's companion, follows it to the name that it got.
MoveResult renameEntry(OpenStep &step, qsizetype entry, ILogInterface &log)
{
    OpenStep::Put &put = step.puts[entry];
    const bool isLast = entry + (isCompanionPut(step.puts, entry + 1) ? 2 : 1) == step.puts.size();
    MoveResult result = renameByRule(put, isLast, log);
    // Some shares join several volumes and don't show it.
    if (result == MoveResult::OtherFileSystem && FileHandler::rename(put.from, put.to, &log))
        result = MoveResult::Moved;
    if (isCompanionPut(step.puts, entry + 1))
        step.puts[entry + 1].to = AppleDouble::companionOf(put.to);
    if (result == MoveResult::Moved)
        recordDelivery(put);
    return result;
}

JobStep::Failure failureOf(MoveResult result, const OpenStep::Put &put)
{
    if (result == MoveResult::NoSpace)
        return JobStep::Failure::NoSpace;
    if (result == MoveResult::TargetExists)
        return JobStep::Failure::NameTaken;
    // The line may be whole again by now.
    if (result == MoveResult::FailedHalfway || FileHandler::isAway(put.to))
        return JobStep::Failure::FolderUnreachable;
    if (platform::lacksRightsIn(folderOf(put.to)) || platform::lacksRightsIn(folderOf(put.from)))
        return JobStep::Failure::NoPermission;
    return JobStep::Failure::Other;
}

// True when the line broke during the rename, and perhaps only its answer was lost.
bool mayBeDone(MoveResult result, const OpenStep::Put &put)
{
    return result == MoveResult::FailedHalfway && FileHandler::presenceOf(put.from) != Presence::There;
}

// Undoes the renames that gave these items their names, the latest first. False when one of them can't be undone now.
bool undoRenames(const OpenStep &step, const QStringList &identities)
{
    bool isUndone = true;
    for (qsizetype done = identities.size() - 1; done >= 0; --done) {
        const OpenStep::Put &put = step.puts[done];
        // Somebody may have fetched ours by now, or another job may have replaced it. That one stays.
        const bool isOurs = platform::isSameItem(put.to, identities[done]);
        if (isOurs && FileHandler::rename(put.to, put.from))
            settleReplaced(put);
        else if (!isCompanionPut(step.puts, done) && (isOurs || FileHandler::presenceOf(put.to) == Presence::Unknown))
            isUndone = false;
    }
    return isUndone;
}

bool flushTargets(const OpenStep &step)
{
    QSet<QString> folders;
    for (const OpenStep::Put &put : step.puts)
        folders << folderOf(put.to);
    return std::ranges::all_of(folders, platform::flushFolder);
}

std::optional<JobStep::Failure> renameOrUndo(OpenStep &step, StepWork::Flush flush, ILogInterface &log)
{
    QStringList renamed;
    const auto undo = [&](JobStep::Failure failure) {
        return undoRenames(step, renamed) ? std::optional(failure) : std::nullopt;
    };
    // The other results must be safe before the first of the jobs that they were made from is replaced.
    const qsizetype firstReplacement = std::ranges::find_if(step.puts, replacesItsJob) - step.puts.begin();
    const auto isFlushed = [&] { return flush == StepWork::Flush::Nothing || flushTargets(step); };
    for (qsizetype i = 0; i < step.puts.size(); ++i) {
        if (i > 0 && i == firstReplacement && !isFlushed())
            return undo(JobStep::Failure::FolderUnreachable);
        const MoveResult result = renameEntry(step, i, log);
        const bool isCompanion = isCompanionPut(step.puts, i);
        // Without its companion, the file would lose what a Mac keeps there.
        if (mayBeDone(result, step.puts[i]) || (isCompanion && result == MoveResult::FailedHalfway))
            return std::nullopt;
        if (result != MoveResult::Moved && !isCompanion)
            return undo(failureOf(result, step.puts[i]));
        // Only what may still be undone has to be known again.
        if (i == step.puts.size() - 1)
            break;
        // A share may fail to tell. Then the job has what its source had, or it could not be taken back, and would come twice.
        const QString identity = platform::identityOf(step.puts[i].to);
        renamed << (identity.isEmpty() ? step.puts[i].identity : identity);
    }
    return isFlushed() ? std::optional(JobStep::Failure::None) : std::nullopt;
}

// A job replaces what lies under its name only when it came later. Without the lock, a still later one could get the name between
// that decision and the rename, and would be replaced. And what the disk can't keep of a job is recorded after its rename. The
// lock's holder may hang in a share, so nobody waits for long.
Lease lockNames(const OpenStep &step)
{
    constexpr auto longestWaitForNames = std::chrono::seconds(10);
    Needs names;
    for (const OpenStep::Put &put : step.puts) {
        if (put.duplicates == StepWork::overwrite || put.duplicates == StepWork::forNextFlow)
            names << Need{.name = u"delivery/"_s + put.to};
    }
    return names.isEmpty() ? Lease() : Capacity::instance().waitFor(names, {}, Capacity::Clock::now() + longestWaitForNames);
}

// Completing a step at a start

enum class PutState {
    WasDone,
    DoneNow,
    Refused,

    // Its volume can't be reached.
    Unknown,

    // The file is under neither name: it was taken away after the rename, or it was lost.
    Unseen
};

// The name that a file got in a last folder where the decided one was taken. A killed server could not note it. Empty when the
// file has gone on.
QString findNameGiven(const OpenStep::Put &put)
{
    if (put.duplicates.isEmpty() || put.identity.isEmpty() || platform::isSameItem(put.to, put.identity))
        return put.to;
    for (const FolderEntry &entry : listFolder(diskPath(folderOf(put.to))).value_or(std::vector<FolderEntry>())) {
        if (const QString path = folderOf(put.to) + u'/' + entry.name;
            path != put.from && platform::isSameItem(path, put.identity))
            return path;
    }
    return {};
}

// True for a file that lies under the decided name, or under another one because that was taken then.
bool findRenamed(OpenStep::Put &put)
{
    const QString path = findNameGiven(put);
    if (!platform::isSameItem(path, put.identity))
        return false;
    put.to = path;
    return true;
}

// What the files under both names tell. Nothing when the rename is still to be made.
std::optional<PutState> findState(OpenStep::Put &put, Presence source)
{
    // After a rename whose answer was lost, what has the new name counts as a leftover. This finds out whether it is the file.
    if (FileHandler::answers(folderOf(put.to)))
        Leftovers::instance().settle(put.to);
    const Presence target = FileHandler::presenceOf(put.to);
    // Both names lie on one volume. Where only one of them is unknown, its folder has been removed, unless the volume has come
    // back just now.
    if (source == Presence::Unknown && (target == Presence::Unknown || FileHandler::presenceOf(put.from) != Presence::Unknown))
        return PutState::Unknown;
    // For a moment after a kill, a share may still show the old name, too. The file must not be taken for an earlier delivery,
    // and be replaced by itself.
    const bool isUnderBoth = source == Presence::There && target == Presence::There && platform::isSameItem(put.to, put.identity);
    if (isUnderBoth || (source != Presence::There && findRenamed(put))) {
        recordDelivery(put);
        return PutState::WasDone;
    }
    if (source != Presence::There)
        return target == Presence::There ? PutState::WasDone : PutState::Unseen;
    if (target != Presence::There || !put.duplicates.isEmpty())
        return std::nullopt;
    // A name with a prefix belongs to one job: if it is there, the rename was done, whatever lies under the old name now. But on
    // a share an empty file or folder of ours takes the name first.
    const std::optional<bool> isFree = removeIfEmpty(put.to);
    if (!isFree)
        return PutState::Refused;
    return *isFree ? std::nullopt : std::optional(PutState::WasDone);
}

PutState resumePut(OpenStep &step, qsizetype entry)
{
    OpenStep::Put &put = step.puts[entry];
    const Presence source = FileHandler::presenceOf(put.from);
    if (isCompanionPut(step.puts, entry) && source == Presence::There) {
        const QString file = findNameGiven(step.puts[entry - 1]);
        if (file.isEmpty())
            return PutState::Refused;
        put.to = AppleDouble::companionOf(file);
    }
    if (const auto state = findState(put, source))
        return *state;
    const MoveResult result = renameEntry(step, entry, Logging::instance());
    if (mayBeDone(result, put))
        return PutState::Unknown;
    if (result == MoveResult::Moved)
        return PutState::DoneNow;
    // It may have got another name before the kill.
    if (!findRenamed(put))
        return PutState::Refused;
    recordDelivery(put);
    return PutState::WasDone;
}

// Where the job stood before the step. The rename's source may be a result in the temporary folder, which is emptied next.
QString whereItStood(const IJT &ticket, const OpenStep::Put &put)
{
    for (const QString &path : ticket.openStep().drops) {
        if (JobName::getPrefix(fileNameOf(path)) == ticket.getJobId() && FileHandler::presenceOf(path) != Presence::Gone)
            return path;
    }
    return put.from;
}

// At a start there is no earlier ticket to go back to, so the job becomes a problem job.
void makeProblemJob(IJT &ticket, const OpenStep::Put &put)
{
    ProblemJobInfo problem;
    problem.logMessage = {.type = LogType::Error,
                          .text = u"Failed to move job to folder '%1'"_s,
                          .argument = folderOf(put.to),
                          .ticket = ticket.getJobId(),
                          .flow = ticket.getFlowName()};
    problem.message = problem.logMessage.text.arg(problem.logMessage.argument);
    problem.flowId = ticket.getFlowId();
    problem.elementId = ticket.getActiveAction().elementId();
    problem.jobPath = whereItStood(ticket, put);
    problem.time = ticketTime();
    Logging::instance().log(problem.logMessage);
    ticket.setProblem(problem);
    ticket.setActiveFileName(problem.jobPath);
    ticket.setState(IJTState::EndedBadly);
    ticket.setLeftFlow(false);
}

// All renames are tried even when one has to wait, because a result in the temporary folder does not outlive this start.
QList<PutState> resumePuts(OpenStep &step)
{
    QList<PutState> states;
    for (qsizetype i = 0; i < step.puts.size(); ++i) {
        const bool staysWithItsFile = isCompanionPut(step.puts, i) && states.last() == PutState::Refused;
        if (staysWithItsFile)
            states << PutState::Refused;
        else
            states << resumePut(step, i);
        settleReplaced(step.puts[i], isCompanionPut(step.puts, i + 1));
    }
    return states;
}

// True for a mere rename whose two folders no longer exist, on a disk that answers. They have been moved or removed, so waiting
// for them would block the job for ever where it lies now.
bool isRenameBetweenRemovedFolders(const OpenStep &step)
{
    const auto folderIsRemoved = [](const QString &path) { return FileHandler::exists(folderOf(path)) == false; };
    const OpenStep::Put &put = step.puts.first();
    const qsizetype entriesOfOneJob = isCompanionPut(step.puts, 1) ? 2 : 1;
    return step.puts.size() == entriesOfOneJob && step.drops.isEmpty() && StepWork::jobOfStaged(fileNameOf(put.from)).isEmpty() &&
           folderIsRemoved(put.from) && folderIsRemoved(put.to);
}

// A script may send several jobs to one folder under one name.
bool isNameOfOtherJob(const QString &path, const IJT &ticket)
{
    const QString prefix = JobName::getPrefix(fileNameOf(path));
    return !prefix.isEmpty() && prefix != ticket.getJobId();
}

// A job whose name was taken in a last folder has its prefix in the new one, by which its next flow finds this ticket.
void noteNameGiven(const QString &decided, const QString &given)
{
    TicketStore &store = TicketStore::instance();
    IJT ticket = store.find(JobName::getPrefix(fileNameOf(given))).value_or(IJT());
    if (ticket.isNull() || ticket.getActiveFileName() != decided)
        return;
    ticket.setActiveFileName(given);
    if (!store.write(ticket, TicketStore::Flush::No))
        log_assert("Job ticket can't be saved: "_L1 + ticket.getJobId(), "StepWork::complete");
}

// Writes into the ticket what has become of the job. False when a result is missing, so that what it was made from has to stay.
bool noteResults(IJT &ticket, const OpenStep &step, const QList<PutState> &states, bool hasSources)
{
    const QList<OpenStep::Put> decided = ticket.openStep().puts;
    bool areAllThere = true;
    for (qsizetype i = 0; i < states.size(); ++i) {
        const bool isLost = states[i] == PutState::Unseen && hasSources;
        const bool hasFailed = states[i] == PutState::Refused || isLost;
        const bool isTheJob = decided[i].to == ticket.getActiveFileName();
        areAllThere = areAllThere && (!hasFailed || isCompanionPut(decided, i));
        if (isTheJob && hasFailed)
            makeProblemJob(ticket, decided[i]);
        else if (isTheJob && step.puts[i].to != decided[i].to && !isNameOfOtherJob(step.puts[i].to, ticket))
            // Only then, since this also forgets the job's home folder.
            ticket.setActiveFileName(step.puts[i].to);
    }
    return areAllThere;
}

void reenterOriginals(const OpenStep &step)
{
    for (const OpenStep::Original &original : step.originals) {
        const auto list = LeaveOriginalsList::openOrCreate(original.list, original.backing);
        if (!list || !list->addFile(original.entry, original.modified, original.size, original.fingerprint) ||
            !FileHandler::flush(original.list))
            log_assert("Original is not entered in its list: "_L1 + original.entry, "StepWork::complete");
    }
}

// Nobody else works on these jobs: a start has just begun, or FileManager keeps them until the step is complete. They have moved
// on since when the ticket with the step could not be written once more.
void writeOthers(const OpenStep &step)
{
    TicketStore &store = TicketStore::instance();
    QSet<QString> places(step.drops.begin(), step.drops.end());
    for (const OpenStep::Put &put : step.puts)
        places << put.from;
    for (const QString &text : step.tickets) {
        const IJT ticket = IJT::fromXml(text.toUtf8()).value_or(IJT());
        const IJT present = store.find(ticket.getJobId()).value_or(IJT());
        const QString place = present.getActiveFileName();
        const bool hasStayed = !present.isFinished() && (place == ticket.getActiveFileName() || places.contains(place));
        if (hasStayed && !store.write(ticket, TicketStore::Flush::Yes))
            log_assert("Job ticket can't be saved: "_L1 + ticket.getJobId(), "StepWork::complete");
    }
}

} // namespace

QString StepWork::duplicateRule(const QString &logic, const QString &jobId)
{
    if (logic == keepPrefixLogic)
        return logic + u':' + jobId;
    return logic == addVersion || logic == failRule ? logic : overwrite;
}

const QString &StepWork::markOfServer()
{
    constexpr int length = 8;
    // Never destroyed: a thread that hangs in a share may end after main().
    static const QString &mark = *new QString([] {
        const QStringList server{QSysInfo::machineUniqueId(), QSysInfo::machineHostName(), platform::machineFolder()};
        const QByteArray hash = QCryptographicHash::hash(server.join(u'/').toUtf8(), QCryptographicHash::Sha1);
        return QString::fromLatin1(hash.toHex().first(length));
    }());
    return mark;
}

// After a kill, the next try has to find the same name.
QString StepWork::stagedPath(const QString &folder, const QString &jobId)
{
    return folder + "/."_L1 + jobId + u'-' + markOfServer() + stagedSuffix;
}

QString StepWork::jobOfStaged(const QString &fileName)
{
    const QString name = fileName.mid(1, fileName.size() - 1 - stagedSuffix.size());
    const QString jobId = name.section(u'-', 0, 0); // Earlier versions wrote no mark behind it.
    return fileName.startsWith(u'.') && fileName.endsWith(stagedSuffix) && JobName::isPrefix(jobId) ? jobId : QString();
}

void StepWork::removeStaged(const QString &path)
{
    if (FileHandler::answers(folderOf(path)))
        AppleDouble::removeBoth(path);
}

std::optional<JobStep::Failure> StepWork::rename(OpenStep &step, Flush flush, ILogInterface &log)
{
    const Lease names = lockNames(step);
    const std::optional<JobStep::Failure> failure = renameOrUndo(step, flush, log);
    if (failure == JobStep::Failure::None) {
        for (qsizetype i = 0; i < step.puts.size(); ++i)
            settleReplaced(step.puts[i], isCompanionPut(step.puts, i + 1));
        dropReplaced(step);
    }
    return failure;
}

OpenStep StepWork::remove(const OpenStep &step, ILogInterface &log)
{
    OpenStep rest;
    QSet<QString> folders;
    for (const QString &path : step.drops) {
        const std::optional<Extent> copied = step.copied.contains(path) ? std::optional(step.copied[path]) : std::nullopt;
        if (removeDrop(path, copied, log)) {
            Leftovers::instance().forget(path);
            if (JobName::getPrefix(fileNameOf(path)).isEmpty())
                folders << folderOf(path);
            continue;
        }
        rest.drops << path;
        if (copied)
            rest.copied.insert(path, *copied);
        Leftovers::instance().add(path, copied);
        log.log(LogType::Warning, u"Failed to remove file '%1'"_s, path);
    }
    // A script would find again what a power cut brings back. Those of jobs were flushed one by one.
    for (const QString &folder : std::as_const(folders))
        (void)platform::flushFolder(folder);
    return rest;
}

bool StepWork::isLeftover(const QString &path)
{
    return Leftovers::instance().contains(path);
}

OpenStep StepWork::leftoversOf(const OpenStep &step)
{
    OpenStep rest;
    for (const QString &path : step.drops) {
        if (!isLeftover(path))
            continue;
        rest.drops << path;
        if (step.copied.contains(path))
            rest.copied.insert(path, step.copied[path]);
    }
    return rest;
}

void StepWork::forgetWhatIsDone(IJT &ticket)
{
    ticket.setOpenStep(leftoversOf(ticket.openStep()));
}

bool StepWork::complete(IJT &ticket)
{
    const QList<OpenStep::Put> decided = ticket.openStep().puts;
    OpenStep step = ticket.openStep();
    const QList<PutState> states = resumePuts(step);
    if (states.contains(PutState::Unknown)) {
        if (!isRenameBetweenRemovedFolders(step))
            return false;
        ticket.setOpenStep({});
        return true;
    }
    const bool hasSources =
        std::ranges::any_of(step.drops, [](const QString &drop) { return presenceOfDrop(drop) != Presence::Gone; });
    if (!noteResults(ticket, step, states, hasSources)) {
        ticket.setOpenStep({});
        return true;
    }
    // A killed server may have renamed without flushing.
    if ((hasSources || states.contains(PutState::DoneNow)) && !flushTargets(step))
        return false;
    reenterOriginals(step);
    dropReplaced(step);
    writeOthers(step);
    for (qsizetype i = 0; i < decided.size(); ++i) {
        if (step.puts[i].to != decided[i].to)
            noteNameGiven(decided[i].to, step.puts[i].to);
    }
    ticket.setOpenStep(remove(step, Logging::instance()));
    return true;
}

} // namespace ZECore
