#include "server/watch/watch_folder.h"

#include "corekit/base/in_parallel.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/ignored_names.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/path_text.h"
#include "corekit/files/readable_names.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_places.h"
#include "corekit/jobs/ticket_store.h"
#include "corekit/text/encode.h"
#include "corekit/text/name_text.h"
#include "platform/files.h"
#include "platform/folder_handle.h"
#include "server/watch/open_writers.h"

#include <QFile>
#include <QFileInfo>

#include <cstdio>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

using namespace Qt::StringLiterals;
using namespace std::chrono;
using platform::Writing;

namespace ZECore {

namespace {

// Some file systems are slow to update a folder's time, so every tenth scan lists the folder in any case.
constexpr int listAnywayEvery = 10;

// A change within the same tick of the file system's clock leaves a folder's time as it is.
constexpr auto coarsestClockTick = 2s;

constexpr auto shortestWait = 100ms;
constexpr auto askWriterAgainAfter = 1s;
constexpr auto longestPauseOfWriters = 10min;
constexpr auto longestRetryPause = 32s;

// For another user's file on this machine that was there before we could follow who writes it, or when the system does not let
// us.
constexpr auto restWhenWriterIsUnknown = 30s;

// Of one job folder, the system is asked for the writers of so many files.
constexpr int mostAskedForWriters = 100'000;

// This many candidates are worth one more thread.
constexpr size_t candidatesPerThread = 200;
constexpr size_t mostIntakeThreads = 4;

// Owners share this time, so that nobody waits for thousands of somebody else's files. Then the folder is listed again, as there
// may be new ones.
constexpr steady_clock::duration longestPass = 5s;

// After a backup was restored for the wrong user, each of thousands of folders may be closed.
constexpr qsizetype mostClosedNamed = 20;

qint64 modifiedOf(const struct stat &status)
{
    return qint64(status.st_mtim.tv_sec) * 1'000'000'000 + status.st_mtim.tv_nsec;
}

// True also when its share has just not answered.
bool mayExistOnDisk(const QByteArray &path)
{
    struct stat status;
    return ::lstat(path, &status) == 0 || platform::meansNoAnswer(errno);
}

uid_t ownerOf(const QByteArray &path)
{
    struct stat status;
    return ::lstat(path, &status) == 0 ? status.st_uid : uid_t(-1);
}

// A name from another system may not be UTF-8, or begin with a byte order mark, which gets lost in a text.
bool isReadableName(const QByteArray &name)
{
    return name.isValidUtf8() && !name.startsWith("\xEF\xBB\xBF");
}

QByteArray folderOnDisk(const QByteArray &path)
{
    return path.first(path.lastIndexOf('/'));
}

// The owner of a folder can take away whatever comes into it. True when he can't do so in the other one.
bool isStrangersFolder(const platform::FolderHandle &folder, const platform::FolderHandle &other)
{
    struct stat place;
    struct stat origin;
    if (::fstat(folder.number(), &place) != 0 || ::fstat(other.number(), &origin) != 0)
        return false;
    const bool isOpenToGroup = (origin.st_mode & S_IWGRP) && place.st_gid == origin.st_gid;
    const bool isTrusted = place.st_uid == origin.st_uid || place.st_uid == 0 || place.st_uid == ::geteuid();
    return !isTrusted && !isOpenToGroup && !(origin.st_mode & S_IWOTH);
}

// Opens the folder, unless it is a stranger's. One that is missing is made with the rights of the other, and so are those above
// it.
platform::FolderHandle makeFolderLike(const QByteArray &other, const QByteArray &folder)
{
    platform::FolderHandle present(folder);
    const bool isMissing = !present.isOpen() && errno == ENOENT;
    if (isStrangersFolder(present, platform::FolderHandle(other)))
        return {};
    if (!isMissing)
        return present;
    const platform::FolderHandle above = makeFolderLike(folderOnDisk(other), folderOnDisk(folder));
    return above.makeInner(folder.mid(folder.lastIndexOf('/') + 1), platform::FolderHandle(other).rights());
}

// A Mac's "._" companion may hold all data of its file, so it goes first.
bool moveItem(const QByteArray &from, const QByteArray &to)
{
    const platform::ItemPlace source(from);
    const platform::FolderHandle folder = makeFolderLike(folderOnDisk(from), folderOnDisk(to));
    const QByteArray name = to.mid(to.lastIndexOf('/') + 1);
    if (mayExistOnDisk(to))
        return false;
    const bool isCompanionMoved = ::renameat(source.folder.number(), "._" + source.name, folder.number(), "._" + name) == 0;
    // Long names leave no room for one.
    if (!isCompanionMoved && errno != ENOENT && errno != ENAMETOOLONG)
        return false;
    return renameToFree(source.folder.number(), source.name, folder.number(), name);
}

void inIntakeThreads(size_t candidates, const std::function<void(size_t)> &work)
{
    inParallel(candidates, std::min(mostIntakeThreads, candidates / candidatesPerThread), work);
}

bool isRefused(const QByteArray &path, int rights)
{
    return ::access(path, rights) != 0 && (errno == EACCES || errno == EROFS);
}

bool isLink(const QByteArray &path)
{
    struct stat status;
    return ::lstat(path, &status) == 0 && S_ISLNK(status.st_mode);
}

// A link counts as what it leads to. Empty when only the share could tell, and has not: some list nothing but names.
std::optional<bool> leadsToFolder(const dirent &entry, const QByteArray &path)
{
    if (entry.d_type != DT_LNK && entry.d_type != DT_UNKNOWN)
        return entry.d_type == DT_DIR;
    struct stat target;
    if (::stat(path, &target) == 0)
        return S_ISDIR(target.st_mode);
    return entry.d_type == DT_UNKNOWN && platform::meansNoAnswer(errno) ? std::nullopt : std::optional(false);
}

} // namespace

WatchFolder::WatchFolder(const QString &path, ScanPeriod period) : BasicWatchFolder(path), m_period(std::move(period)) {}

void WatchFolder::attach(std::function<void()> requestScan, std::shared_ptr<OpenWriters> writers)
{
    m_requestScan = std::move(requestScan);
    m_writers = std::move(writers);
}

void WatchFolder::start()
{
    resume();
    forceUpdate();
}

void WatchFolder::forceUpdate()
{
    m_isForced = true;
    m_requestScan();
}

QByteArray WatchFolder::pathOnDisk(const QString &path) const
{
    const auto found = m_pathsOnDisk.constFind(path);
    return found == m_pathsOnDisk.cend() || !mayExistOnDisk(*found) ? QFile::encodeName(path) : *found;
}

bool WatchFolder::searches(int) const
{
    return false;
}

bool WatchFolder::takes(const QString &, bool) const
{
    return true;
}

void WatchFolder::sawEmptyFolder(const QByteArray &, int, qint64) {}

QStringList WatchFolder::closedFolders() const
{
    const std::lock_guard lock(m_closedMutex);
    return m_closedFolders;
}

milliseconds WatchFolder::scan()
{
    const std::lock_guard lock(m_mutex);
    const milliseconds pause = scanIfReachable();
    noteClosedFolders();
    return pause;
}

void WatchFolder::noteClosedFolders()
{
    QStringList closed = m_closedWhenListed;
    for (const Candidate &candidate : std::as_const(m_candidates)) {
        if (candidate.isClosed)
            closed << folderOf(pathOf(candidate.name));
    }
    closed.removeDuplicates();
    closed.sort();
    const std::lock_guard lock(m_closedMutex);
    m_closedFolders = closed.first(std::min(closed.size(), mostClosedNamed));
}

milliseconds WatchFolder::scanIfReachable()
{
    if (isStopping())
        return m_period.now();
    if (m_clock.jump() > 0s)
        m_fileTimesCountFrom = Clock::now() + std::max(restWhenWriterIsUnknown, checkSizeThenMovePeriod());
    const bool isForced = m_isForced.exchange(false);
    // Whatever else asks a silent share never returns, and keeps this thread from all other folders.
    if (KnownMounts::isUnmounted(getFolder()) || !FileHandler::answers(getFolder()))
        disconnect();
    if (!m_isConnected && !connect()) {
        m_closedWhenListed.clear();
        return m_period.now();
    }
    if (m_writers && m_isLocal && !m_followedWriters)
        m_followedWriters = m_writers->follow(QFile::encodeName(getFolder()));
    if (!isOpenNow())
        return std::min<milliseconds>(m_period.now(), 1min);
    if (isForced || ++m_scans % listAnywayEvery == 0 || !isListingCurrent()) {
        Listing listing;
        m_listedAt = system_clock::now();
        list(QFile::encodeName(getFolder()), {}, 1, listing);
        m_closedWhenListed = listing.closed;
        if (listing.folderTimes.isEmpty()) {
            disconnect();
            return m_period.now();
        }
        adopt(std::move(listing));
    }
    // Whoever asks for a scan, or has just turned on debug messages, hears once more why files wait.
    if (isForced) {
        for (Candidate &candidate : m_candidates)
            candidate.loggedAsBusy.reset();
    }
    if (leavesOriginals())
        findChangedOriginals();
    return checkCandidates();
}

// The folder may not be there yet, or lie on a share that does not answer.
bool WatchFolder::connect()
{
    if (!FileHandler::isReachable(getFolder()))
        return false;
    KnownMounts::note(getFolder());
    m_isLocal = KnownMounts::mountOf(getFolder()).isLocal;
    m_isConnected = true;
    return true;
}

// When the folder is back, all in it is reported again, so that its jobs go on at once.
void WatchFolder::disconnect()
{
    m_isConnected = false;
    m_followedWriters.release();
    m_folderTimes.clear();
    m_settled.clear();
    m_candidates.clear();
}

// True when nothing can have come or gone since the last listing.
bool WatchFolder::isListingCurrent() const
{
    const qint64 certainUpTo = nanoseconds((m_listedAt - coarsestClockTick).time_since_epoch()).count();
    for (const auto &[folder, time] : m_folderTimes.asKeyValueRange()) {
        struct stat status;
        if (time > certainUpTo || ::stat(folder, &status) != 0 || modifiedOf(status) != time)
            return false;
    }
    return !m_folderTimes.isEmpty();
}

void WatchFolder::list(const QByteArray &folder, const QString &relative, int level, Listing &listing)
{
    // One whose subfolders are searched may only be there to hold these. Jobs in it are refused one by one.
    const int rights = leavesOriginals() || searches(level) ? X_OK : X_OK | W_OK;
    struct stat status;
    const std::unique_ptr<DIR, int (*)(DIR *)> entries(::opendir(folder), ::closedir);
    const bool isClosed = entries ? isRefused(folder, rights) : errno == EACCES;
    if (isClosed)
        listing.closed << (relative.isEmpty() ? getFolder() : pathOf(relative));
    if (!entries || ::fstat(::dirfd(entries.get()), &status) != 0) {
        if (!isClosed)
            m_listedAt = {}; // Its time stays, so only a tenth scan would list it again.
        return;
    }
    listing.folderTimes.insert(folder, modifiedOf(status));
    SearchedFolder searched{.path = folder, .place = relative.isEmpty() ? QString() : relative + u'/', .level = level};
    bool isEmpty = true;
    for (errno = 0; const dirent *entry = ::readdir(entries.get()); errno = 0) {
        const std::string_view name(entry->d_name);
        isEmpty = isEmpty && (name == "." || name == ".." || isLeftByFileManager(name));
        listEntry(*entry, searched, listing);
    }
    if (errno != 0)
        m_listedAt = {};
    if (level > 1 && isEmpty)
        sawEmptyFolder(folder, level - 1, modifiedOf(status));
}

void WatchFolder::listEntry(const dirent &entry, SearchedFolder &folder, Listing &listing)
{
    const QByteArray nameOnDisk(entry.d_name);
    if (isIgnoredName(QString::fromUtf8(nameOnDisk)))
        return;
    const QByteArray path = folder.path + '/' + nameOnDisk;
    const std::optional<bool> isFolder = leadsToFolder(entry, path);
    if (!isFolder) { // A folder that is to be searched would be taken as a job.
        m_listedAt = {};
        return;
    }
    const bool isReadable = isReadableName(nameOnDisk);
    const QString name =
        isReadable ? QString::fromUtf8(nameOnDisk) : sanitizeNameKeepTail(Helmfern::Encode::decodeName(nameOnDisk));
    const bool isSearchedFolder = *isFolder && isSearched(path, name, folder.level);
    // Jobs leave a customer's folder through the one of its readable name, unless that is another customer's. Originals stay in
    // both.
    const auto isStrangersName = [&] {
        return isStrangersFolder(platform::FolderHandle(folder.path + '/' + name.toUtf8()), platform::FolderHandle(path));
    };
    const bool mayShareName = isReadable || (isSearchedFolder && !leavesOriginals() && !isStrangersName());
    const QString item = folder.place + (mayShareName ? name : distinctName(name, nameOnDisk, folder));
    if (isSearchedFolder)
        return list(path, item, folder.level + 1, listing);
    const bool isTaken = *isFolder ? takes(item, true) && !keepsJobs(item) : takesFileIn(folder, item);
    if (!isTaken)
        return;
    listing.items.insert(item);
    if (QFile::encodeName(pathOf(item)) != path)
        listing.pathsOnDisk.insert(pathOf(item), path);
}

// For an item whose name on disk can't be read: others may read alike, or have the readable name.
QString WatchFolder::distinctName(const QString &name, const QByteArray &nameOnDisk, SearchedFolder &folder) const
{
    const QString distinct = JobName::withChecksum(name, nameOnDisk);
    const bool hasNamesake = folder.decodedNames.contains(name) || mayExistOnDisk(folder.path + '/' + name.toUtf8());
    // Once the other one has gone on, the name is free, but still not this one's.
    const bool isDistinct = hasNamesake || m_pathsOnDisk.contains(pathOf(folder.place + distinct));
    folder.decodedNames << (isDistinct ? distinct : name);
    return isDistinct ? distinct : name;
}

bool WatchFolder::takesFileIn(SearchedFolder &folder, const QString &file) const
{
    if (!folder.takesFiles)
        folder.takesFiles = takes(file, false);
    return *folder.takesFiles;
}

// Asked about a folder below this one. A job folder would be taken to pieces, and a link could lead to other people's files.
bool WatchFolder::isSearched(const QByteArray &folder, const QString &name, int level) const
{
    return searches(level) && !isIgnoredName(name) && JobName::getPrefix(name).isEmpty() && !isLink(folder);
}

// A folder in which an element keeps its jobs is no job itself, wherever the user has put it.
bool WatchFolder::keepsJobs(const QString &folderName)
{
    if (!JobName::getPrefix(fileNameOf(folderName)).isEmpty() || !JobPlaces::isOne(pathOf(folderName)))
        return false;
    if (!m_reportedPlaces.contains(folderName))
        log(LogType::Info, u"Folder '%1' is not taken as a job, because a flow keeps jobs in it"_s, folderName);
    m_reportedPlaces.insert(folderName);
    return true;
}

void WatchFolder::adopt(Listing listing)
{
    m_itemCount = int(listing.items.size());
    m_folderTimes = std::move(listing.folderTimes);
    m_pathsOnDisk = std::move(listing.pathsOnDisk);
    m_settled.intersect(listing.items);
    m_candidates.removeIf([&](const auto &candidate) { return !listing.items.contains(candidate.key()); });
    const Clock::time_point now = Clock::now();
    for (const QString &name : std::as_const(listing.items)) {
        const bool isKnown = m_settled.contains(name) ? !hasOutlivedItsJob(name) : m_candidates.contains(name);
        if (!isKnown)
            addCandidate(name, now);
    }
}

// True for a file under the name of a job that has gone on: a source that was changed after it had been copied, or a file that
// somebody has put back between two scans. Each listing asks this of all jobs that wait here, so the disk is asked last. A file
// with which somebody else has replaced a waiting job is found when that has its turn.
bool WatchFolder::hasOutlivedItsJob(const QString &name) const
{
    const QString jobId = JobName::getPrefix(fileNameOf(name));
    const bool waitsHere = TicketStore::instance().isAt(jobId, pathOf(name));
    return !waitsHere && !staysUnderItsName(name) && !FileManager::instance().isClaimed(jobId);
}

void WatchFolder::addCandidate(const QString &name, Clock::time_point due)
{
    m_settled.remove(name);
    m_candidates.insert(name, {.name = name, .nextCheck = due});
}

// Originals stay under their names. New content makes them new jobs, and so does clearing their list.
void WatchFolder::findChangedOriginals()
{
    for (const QString &name : QSet(m_settled)) {
        if (!isKnownOriginal(name) && Extent::of(pathOnDisk(pathOf(name))))
            addCandidate(name);
    }
}

bool WatchFolder::isKnownOriginal(const QString &name) const
{
    const auto list = getLeaveOriginals();
    if (!leavesOriginals() || !list->hasFile(name))
        return false;
    const std::optional<Extent> extent = ignoresUpdates() ? std::nullopt : Extent::of(pathOnDisk(pathOf(name)));
    return !extent || !list->hasChanged(name, extent->modifiedAt(), extent->bytes, extent->fingerprintOfFolder());
}

// Tells how long it is until one of those that remain may be ready.
milliseconds WatchFolder::checkCandidates()
{
    const auto dueByOwner = findDueByOwner();
    for (const auto &[owner, due] : dueByOwner) {
        const Clock::time_point end = Clock::now() + longestPass / dueByOwner.size();
        inIntakeThreads(due.size(), [&](size_t i) {
            if (!isStopping() && Clock::now() < end)
                check(*due[i]);
        });
    }

    milliseconds wait = m_period.now();
    for (const Candidate &candidate : std::as_const(m_candidates)) {
        if (candidate.state == Candidate::State::Settled)
            m_settled.insert(candidate.name);
        else if (candidate.state == Candidate::State::Waiting)
            wait = std::min(wait, ceil<milliseconds>(candidate.nextCheck - Clock::now()));
    }
    m_candidates.removeIf([](const auto &entry) { return entry.value().state != Candidate::State::Waiting; });
    return std::max(wait, shortestWait);
}

// What has been due for longest comes first, and what was found together comes in the order of its names. So nothing waits for
// ever behind items that take long.
std::map<uid_t, std::vector<WatchFolder::Candidate *>> WatchFolder::findDueByOwner()
{
    std::vector<Candidate *> due;
    for (Candidate &candidate : m_candidates) {
        if (candidate.nextCheck <= Clock::now())
            due.push_back(&candidate);
    }
    std::ranges::sort(due, {}, [](const Candidate *candidate) { return std::tie(candidate->nextCheck, candidate->name); });
    inIntakeThreads(due.size(), [&](size_t i) {
        if (!due[i]->owner)
            due[i]->owner = ownerOf(pathOnDisk(pathOf(due[i]->name)));
    });
    std::map<uid_t, std::vector<Candidate *>> dueByOwner;
    for (Candidate *candidate : due)
        dueByOwner[*candidate->owner].push_back(candidate);
    return dueByOwner;
}

// Runs on several threads at once, and changes nothing but the candidate.
void WatchFolder::check(Candidate &candidate)
{
    if (isKnownOriginal(candidate.name)) {
        candidate.state = Candidate::State::Settled;
        return;
    }
    const QString path = pathOf(candidate.name);
    // A job may have gone on since the folder was listed, and to read the ticket of a finished one takes time.
    const bool hasGoneOn = !JobName::getPrefix(fileNameOf(path)).isEmpty() && !mayExistOnDisk(pathOnDisk(path));
    // Sources that can't be removed may pile up, and to measure them takes time, too.
    if (hasGoneOn || FileManager::instance().isIgnoredFile(path)) {
        candidate.state = Candidate::State::Forgotten;
        return;
    }
    // A step brings a job complete, so it need not rest. But somebody may have taken it away and be copying it back.
    const std::optional<IJT> job = FileManager::instance().getFileIJT(path);
    if (job && platform::hasIdentity(path, job->getFileIdentity()))
        return checkJob(candidate);
    // Thousands of files may lie for good where the server can't take them. A try takes far longer than this question.
    const bool wasRefused = candidate.retryPause > 0s;
    candidate.isClosed = wasRefused && !mayTake(path);
    if (candidate.isClosed)
        return postpone(candidate);
    const std::optional<Extent> extent = Extent::of(pathOnDisk(path));
    if (!extent)
        return passOver(candidate);
    if (*extent != candidate.extent)
        candidate = {.name = candidate.name, .owner = candidate.owner, .extent = *extent, .unchangedSince = Clock::now()};
    if (const Clock::duration wait = timeUntilComplete(candidate); wait > 0s)
        candidate.nextCheck = Clock::now() + wait;
    else
        offer(candidate);
}

// Taking an item renames it, unless originals stay. In a sticky folder of others that needs a file of our own. It is not done
// behind somebody else's link.
bool WatchFolder::mayTake(const QString &path) const
{
    if (leavesOriginals())
        return !isRefused(pathOnDisk(path), R_OK);
    const QByteArray folder = folderOnDisk(pathOnDisk(path));
    if (isRefused(folder, W_OK) || !platform::FolderHandle(folder).isOpen())
        return false;
    const uid_t user = ::geteuid();
    struct stat place;
    struct stat item;
    const bool isGuarded = user != 0 && ::stat(folder, &place) == 0 && (place.st_mode & S_ISVTX) && place.st_uid != user;
    return !isGuarded || ::lstat(pathOnDisk(path), &item) != 0 || item.st_uid == user;
}

// Somebody may be changing the job where it lies.
void WatchFolder::checkJob(Candidate &candidate)
{
    const QString path = pathOf(candidate.name);
    if (m_isLocal && writingStateOf(pathOnDisk(path), QFileInfo(path).isDir()) == Writing::Open)
        candidate.nextCheck = Clock::now() + askWriterAgainAfter;
    else
        offer(candidate);
}

// For an item that can't be measured: it has just left, a part of it can't be read now, or it is a link that leads nowhere and
// may lead somewhere later.
void WatchFolder::passOver(Candidate &candidate)
{
    const QString path = pathOf(candidate.name);
    if (!mayExistOnDisk(pathOnDisk(path))) {
        candidate.state = Candidate::State::Forgotten;
        return;
    }
    // A share that has broken is told once, not for each of its files.
    if (std::exchange(candidate.retryPause, m_period.now()) == 0s && FileHandler::isReachable(getFolder()))
        log(LogType::Warning,
            QFileInfo(path).isSymLink() ? u"'%1' is a link that leads nowhere; it is not processed"_s
                                        : u"'%1' can't be read completely now; it waits"_s,
            candidate.name, candidate.name);
    candidate.nextCheck = Clock::now() + m_period.now();
}

// An item has rested when we have seen it unchanged for that long, or when its own time says so on a disk that shares our clock.
// That time misleads after the clock was set forward, and when the machine has slept while a file was being written.
WatchFolder::Clock::duration WatchFolder::restLeft(const Candidate &candidate, seconds rest) const
{
    Clock::duration rested = Clock::now() - candidate.unchangedSince;
    if (m_isLocal && Clock::now() >= m_fileTimesCountFrom)
        rested =
            std::max<Clock::duration>(rested, system_clock::now().time_since_epoch() - nanoseconds(candidate.extent.changed));
    return rest - rested;
}

WatchFolder::Clock::duration WatchFolder::timeUntilComplete(Candidate &candidate)
{
    if (const Clock::duration left = restLeft(candidate, checkSizeThenMovePeriod()); left > 0s)
        return left;
    const Writing state = writingStateOf(pathOnDisk(pathOf(candidate.name)), candidate.extent.isFolder);
    if (state == Writing::Open) {
        tellOfWriter(candidate);
        return askWriterAgainAfter;
    }
    // The system knows nothing of writers on other machines.
    if (!m_isLocal)
        return restLeft(candidate, restOfUploads());
    // Not all files were asked for.
    if (candidate.extent.entries > mostAskedForWriters)
        return restLeft(candidate, std::max(restOfUploads(), restWhenWriterIsUnknown));
    if (state == Writing::Closed)
        return 0s;
    if (!m_hasToldOfUnknownWriters.exchange(true))
        log(LogType::Warning,
            u"Can't always tell whether files in folder '%1' are still open for writing; then only the time for which they have "
            u"not changed counts"_s,
            getFolder());
    return m_writers ? std::min<Clock::duration>(restLeft(candidate, restWhenWriterIsUnknown), askWriterAgainAfter) : 0s;
}

// That a program saves a file is no news. When it has not gone on for long, somebody may look for the job.
void WatchFolder::tellOfWriter(Candidate &candidate) const
{
    const LogType type = restLeft(candidate, longestPauseOfWriters) > 0s ? LogType::Debug : LogType::Info;
    if (std::exchange(candidate.loggedAsBusy, type) != type)
        log(type, u"File is busy with external application: %1"_s, pathOf(candidate.name), candidate.name);
}

// For a folder, one open file outweighs all others, and one unknown file all that are closed. A link counts as itself: it may
// lead to the whole disk. Of millions of files, not all are asked for: other jobs in this hot folder wait meanwhile.
Writing WatchFolder::writingStateOf(const QByteArray &path, bool isFolder) const
{
    if (!isFolder || isLink(path)) {
        const Writing state = platform::writingStateOf(path);
        return state == Writing::Unknown && m_followedWriters ? m_writers->stateOf(path) : state;
    }
    int asked = 0;
    Writing worst = Writing::Closed;
    std::error_code error;
    std::filesystem::recursive_directory_iterator entry(path.toStdString(), error);
    for (; entry != end(entry) && worst != Writing::Open; entry.increment(error)) {
        if (++asked > mostAskedForWriters)
            return Writing::Unknown;
        std::error_code unknown;
        if (entry.depth() == deepestFollowed && entry->is_directory(unknown)) {
            entry.disable_recursion_pending();
            worst = Writing::Unknown;
        }
        if (entry->is_symlink(unknown) || !entry->is_regular_file(unknown))
            continue;
        if (const Writing state = writingStateOf(QByteArray::fromStdString(entry->path()), false); state != Writing::Closed)
            worst = state;
    }
    return worst;
}

void WatchFolder::offer(Candidate &candidate)
{
    const QString path = makePathReadable(pathOf(candidate.name));
    if (path.isEmpty() && candidate.retryPause == 0s)
        log(LogType::Error, u"The name of '%1' is not valid UTF-8 and can't be changed; it is not processed"_s, candidate.name,
            candidate.name);
    if (!path.isEmpty() && report(path)) {
        candidate.state = staysUnderItsName(candidate.name) ? Candidate::State::Settled : Candidate::State::Forgotten;
        return;
    }
    postpone(candidate);
    candidate.isClosed = !leavesOriginals() && platform::lacksRightsIn(folderOf(pathOf(candidate.name)));
}

// Jobs need a path that is text. It is changed only when the item has come to rest: whoever still fills a job folder would no
// longer find it. The subfolder that holds the item stays, since more may be on its way there. Returns the path, or nothing when
// it can't be changed.
QString WatchFolder::makePathReadable(const QString &path) const
{
    const QByteArray present = pathOnDisk(path);
    const QByteArray wanted = QFile::encodeName(path);
    if (leavesOriginals() || present == wanted)
        return path;
    const QString free = mayExistOnDisk(wanted) ? folderOf(path) + u'/' + JobName::withChecksum(fileNameOf(path), present) : path;
    return moveItem(present, QFile::encodeName(free)) ? free : QString();
}

void WatchFolder::postpone(Candidate &candidate)
{
    candidate.retryPause = std::clamp<seconds>(2 * candidate.retryPause, 1s, longestRetryPause);
    candidate.nextCheck = Clock::now() + candidate.retryPause;
}

// Jobs and originals keep their names. Any other file gets a new one when it is taken, so whatever comes under the old name later
// is another file.
bool WatchFolder::staysUnderItsName(const QString &name) const
{
    return leavesOriginals() || FileManager::instance().getFileIJT(pathOf(name));
}

bool WatchFolder::takeArrival(const QString &path)
{
    const std::lock_guard lock(m_mutex);
    const QString name = path.mid(getFolder().size() + 1);
    // When the job is back, it counts as new.
    if (!mayExistOnDisk(pathOnDisk(path))) {
        m_settled.remove(name);
        m_candidates.remove(name);
        return false;
    }
    if (isStopping() || !wouldList(name))
        return false;
    // An original is left to the scan, which knows whether it has been copied already.
    if (leavesOriginals() || !isOpenFor(path) || waitsForScan(path) || !report(path)) {
        addCandidate(name);
        return false;
    }
    m_settled.remove(name);
    m_candidates.remove(name);
    if (staysUnderItsName(name))
        m_settled.insert(name);
    return true;
}

// The time window is for newcomers. A job of this flow has been here before, and comes back because somebody retries it.
bool WatchFolder::isOpenFor(const QString &path) const
{
    if (isOpenNow())
        return true;
    const std::optional<IJT> job = FileManager::instance().getFileIJT(path);
    return job && job->getFlowId() == flowId() && !job->hasLeftFlow();
}

// Jobs also come to rest in folders below this one that it does not search.
bool WatchFolder::wouldList(const QString &name) const
{
    int level = 0;
    for (qsizetype end = name.indexOf(u'/'); end > 0; end = name.indexOf(u'/', end + 1)) {
        const QString folder = name.left(end);
        if (!isSearched(QFile::encodeName(pathOf(folder)), fileNameOf(folder), ++level))
            return false;
    }
    return takes(name, QFileInfo(pathOf(name)).isDir());
}

QString WatchFolder::pathOf(const QString &name) const
{
    return getFolder() + u'/' + name;
}

void WatchFolder::log(LogType type, const QString &text, const QString &argument, const QString &item) const
{
    LogMessage record{.type = type, .text = text, .argument = argument, .folder = getFolder(), .file = fileNameOf(item)};
    if (const FlowPtr flow = IFlowManager::instance()->getFlow(flowId())) {
        record.flow = flow->getFlowName();
        record.element = flow->getFlowObject(flowObjectId()).getName();
    }
    Logging::instance().log(record);
}

} // namespace ZECore
