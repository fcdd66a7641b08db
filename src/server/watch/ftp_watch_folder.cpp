#include "server/watch/ftp_watch_folder.h"

#include "corekit/files/disk_room.h"
#include "corekit/files/extent.h"
#include "corekit/files/ignored_names.h"
#include "corekit/ftp/ftp_connections.h"
#include "corekit/log/message_text.h"
#include "corekit/problems/element_problems.h"
#include "server/watch/ftp_originals.h"

#include <QDir>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

namespace ZECore {

namespace {

constexpr int deepestFtpSearch = 100;
constexpr std::chrono::milliseconds shortestFtpInterval = 1s;
constexpr std::chrono::milliseconds timeWindowCheck = 1min;
constexpr auto longestWaitForConnection = 1min;

// The disk behind the server may be away over a long weekend.
constexpr auto goneFtpItemsMayComeBackFor = 7 * 24h;

LogMessage cannotList(LogType type, const QString &folder, const QString &reason)
{
    return {type, u"Can't list the folder on the FTP server; error message: %1"_s, readableRemotePath(folder) + ": "_L1 + reason};
}

// `Paths` is a tree or a set.
template<class Paths>
bool isAtOrBelowAny(QString path, const Paths &items)
{
    while (!path.isEmpty() && !items.contains(path))
        path.truncate(path.lastIndexOf(u'/'));
    return items.contains(path);
}

} // namespace

FtpWatchFolder::FtpWatchFolder(const AskAccess &askAccess, int levels, std::chrono::milliseconds interval,
                               std::shared_ptr<ILogInterface> log)
    : BasicWatchFolder(askAccess().directory.isEmpty() ? u"/"_s : askAccess().directory), m_askAccess(askAccess),
      m_levels(levels), m_interval(std::max(interval, shortestFtpInterval)), m_log(std::move(log)),
      m_timer(m_interval, [this](std::stop_token stop) { scan(stop); })
{
}

FtpWatchFolder::~FtpWatchFolder()
{
    FtpWatchFolder::stop();
    m_timer.stopAndWait();
}

void FtpWatchFolder::start()
{
    resume();
    m_timer.start();
}

void FtpWatchFolder::stop()
{
    BasicWatchFolder::stop();
    m_timer.stop();
}

bool FtpWatchFolder::hasStopped() const
{
    return BasicWatchFolder::hasStopped() && !m_timer.isRunning();
}

void FtpWatchFolder::forceUpdate()
{
    m_timer.wake();
}

int FtpWatchFolder::getNumberOfItems() const
{
    const std::lock_guard lock(m_mutex);
    return int(m_items.size());
}

void FtpWatchFolder::allowCleanUp(bool allow, int startingLevel, std::chrono::milliseconds emptyFor)
{
    m_emptyFor = emptyFor;
    m_cleanUpFromLevel = allow ? std::optional(std::max(1, startingLevel)) : std::nullopt;
}

void FtpWatchFolder::setLongestTurn(std::chrono::milliseconds longest)
{
    m_longestTurn = longest;
}

bool FtpWatchFolder::setDownloadFolder(const QString &folder)
{
    m_downloadFolder = folder;
    return !folder.isEmpty() && QDir().mkpath(folder);
}

QString FtpWatchFolder::getDownloadFolder() const
{
    return m_downloadFolder;
}

bool FtpWatchFolder::isDir(const QString &remote) const
{
    const std::lock_guard lock(m_mutex);
    return m_items.value(remote).isDir;
}

QUrl FtpWatchFolder::getUrl() const
{
    const FtpAccess access = m_askAccess();
    QUrl url;
    url.setScheme(u"ftp"_s);
    url.setHost(access.server);
    url.setPort(access.port);
    url.setUserName(access.login);
    url.setPath(u'/' + access.directory.mid(access.directory.startsWith(u'/')));
    return url;
}

std::optional<qint64> FtpWatchFolder::getItemSize(const QString &remote) const
{
    const std::lock_guard lock(m_mutex);
    const auto item = m_items.constFind(remote);
    return item == m_items.cend() ? std::nullopt : std::optional(item->size);
}

QDateTime FtpWatchFolder::getItemLastModified(const QString &remote) const
{
    const std::lock_guard lock(m_mutex);
    return m_items.value(remote).modified;
}

QString FtpWatchFolder::getFingerprint(const QString &remote) const
{
    const std::lock_guard lock(m_mutex);
    return m_items.value(remote).fingerprint;
}

void FtpWatchFolder::setUnmarked(const QString &remote)
{
    const std::lock_guard lock(m_mutex);
    m_marked.remove(remote);
}

void FtpWatchFolder::leaveOut(const QString &remote)
{
    const std::lock_guard lock(m_mutex);
    m_leftOut.insert(remote);
}

bool FtpWatchFolder::isAlwaysDifferent(const QString &remote)
{
    constexpr int enoughTimes = 3;
    const std::lock_guard lock(m_mutex);
    const FtpItem item = m_items.value(remote);
    Difference &difference = m_differences[remote];
    difference = {item, difference.item == item ? difference.times + 1 : 1};
    return difference.times >= enoughTimes;
}

void FtpWatchFolder::noteAnswer(const QString &remote, bool isAnswered)
{
    const std::lock_guard lock(m_mutex);
    if (isAnswered)
        m_silentFolders.remove(FtpManager::getParentDir(remote));
    else
        m_silentFolders.insert(FtpManager::getParentDir(remote));
}

bool FtpWatchFolder::isSilent(const QString &remote) const
{
    const std::lock_guard lock(m_mutex);
    return m_silentFolders.contains(FtpManager::getParentDir(remote));
}

void FtpWatchFolder::scan(std::stop_token stop)
{
    m_timer.setInterval(m_interval);
    if (!isOpenNow())
        return scanAgainWithin(timeWindowCheck);
    const FtpAccess access = m_askAccess();
    // In line, because between two transfers a busy site is free for a moment only. The number of connections may change
    // meanwhile.
    const auto until = Capacity::Clock::now() + longestWaitForConnection;
    const Lease connection = Capacity::instance().waitFor({ftpConnectionTo(access.server)}, stop, until);
    if (!connection)
        return scanAgainWithin(0ms);
    FtpManager server;
    const std::stop_callback abortOnStop(stop, [&] { server.abort(); });
    std::optional<LogMessage> problem = logInToFtp(server, access, FtpDirection::Receive);
    if (!problem)
        problem = scanWith(server);
    if (!stop.stop_requested())
        tell(problem);
}

// Returns the error that has ended the scan, or else the worst of what it has passed over.
std::optional<LogMessage> FtpWatchFolder::scanWith(FtpManager &server)
{
    Findings found;
    const bool isComplete = search(server, getFolder(), 1, found);
    m_emptySince = found.emptySince;
    if (!isComplete)
        return cannotList(LogType::Error, getFolder(), server.getLastError());
    forgetRemoved(found);
    return found.worstWarning;
}

// False when the connection has failed.
bool FtpWatchFolder::search(FtpManager &server, const QString &folder, int level, Findings &found)
{
    const auto leavesTheRest = [&] {
        if (found.isFull())
            found.skip(folder, FtpManager::tooManyFilesText.toString());
        return found.isFull();
    };
    if (leavesTheRest())
        return true;
    const auto listedAt = std::chrono::steady_clock::now();
    QList<FtpItem> entries;
    if (!server.listDir(folder, entries))
        return level > 1 && found.skipUnlisted(folder, server);
    if (server.isListingCut()) // What is not listed may still be there.
        found.skip(folder, FtpManager::listedInPartText.toString());
    for (const FtpItem &entry : std::as_const(entries)) {
        if (!letOthersPass(server, found) || server.isAborted())
            return false;
        if (leavesTheRest())
            return true;
        const QString path = FtpManager::childPath(folder, entry.name);
        // It may even be gone by now.
        const bool isSeenSince = listedAt < found.lastLook && found.items.contains(path);
        if (isIgnoredName(entry.name) || isSeenSince || found.leaves(path))
            continue;
        if (!entry.isDir)
            addItem(server, path, entry, listedAt, found);
        else if (!visit(server, path, entry, level, found))
            return false;
    }
    const auto isLeft = [](const FtpItem &entry) { return isLeftByFileManager(entry.name.toStdString()); };
    const bool isEmpty = std::ranges::all_of(entries, isLeft) && !server.isListingCut();
    if (m_cleanUpFromLevel && level > *m_cleanUpFromLevel && isEmpty && !found.isLookingAtOthers)
        removeEmpty(server, folder, entries, found);
    return true;
}

// Searches the subfolder, or takes it as one item. False when the connection has failed.
bool FtpWatchFolder::visit(FtpManager &server, const QString &path, const FtpItem &folder, int level, Findings &found)
{
    found.visits.push_back({path, std::chrono::steady_clock::now()});
    const bool isSearched = level <= std::min(m_levels, deepestFtpSearch);
    const bool isDone = isSearched ? search(server, path, level + 1, found) : addFolder(server, path, folder, found);
    found.visits.pop_back();
    return isDone;
}

// One customer's thousands of folders take minutes to list. So their listing is interrupted now and then for a look at all
// others, and goes on for at least as long as that has taken. A look leaves each folder that turns out to be slow, too, or it
// would take longer than the whole site. False when the connection has failed.
bool FtpWatchFolder::letOthersPass(FtpManager &server, Findings &found)
{
    const auto began = std::chrono::steady_clock::now();
    const auto isSlow = [&](const Visit &visit) { return began - visit.since >= m_longestTurn; };
    const auto slow = std::find_if(found.visits.rbegin(), found.visits.rend(), isSlow);
    if (slow == found.visits.rend())
        return true;
    for (const Visit &visit : found.visits) // Those above are slow because of this one.
        found.slowFolders.remove(visit.folder);
    found.slowFolders.insert(slow->folder);
    if (found.isLookingAtOthers || began < found.nextLook)
        return true;
    std::vector<Visit> visits = std::exchange(found.visits, {});
    found.isLookingAtOthers = true;
    const bool isDone = search(server, getFolder(), 1, found);
    found.isLookingAtOthers = false;
    found.lastLook = std::chrono::steady_clock::now();
    const auto duration = found.lastLook - began;
    found.nextLook = found.lastLook + std::max<std::chrono::steady_clock::duration>(duration, m_longestTurn);
    for (Visit &visit : visits)
        visit.since += duration;
    found.visits = std::move(visits);
    return isDone;
}

// Adds a folder that is one item, with all that is in it.
bool FtpWatchFolder::addFolder(FtpManager &server, const QString &path, FtpItem item, Findings &found)
{
    const auto listedAt = std::chrono::steady_clock::now();
    if (isMarked(path)) {
        const std::lock_guard lock(m_mutex);
        item = m_items.value(path);
    } else {
        const auto content = server.listTree(path, [&] { return letOthersPass(server, found) && !found.leaves(path); });
        if (!content)
            return found.leaves(path) || found.skipUnlisted(path, server);
        item.size = sizeOfContent(*content);
        item.fingerprint = fingerprintOfContent(*content);
        for (const FtpItem &entry : *content)
            item.modified = item.modified.isValid() ? std::max(item.modified, entry.modified) : entry.modified;
    }
    addItem(server, path, item, listedAt, found);
    return true;
}

// An item is announced at once when it has rested, so that it doesn't wait for the rest of the site.
void FtpWatchFolder::addItem(FtpManager &server, const QString &path, const FtpItem &item,
                             std::chrono::steady_clock::time_point listedAt, Findings &found)
{
    found.ofPaths += found.items.contains(path) ? 0 : path.size();
    found.items.insert(path, item);
    if (isDone(path, item)) {
        m_uploads.remove(path);
        return;
    }
    const bool isKnown = m_uploads.contains(path);
    Upload upload = m_uploads.take(path);
    const bool isUnchanged = isKnown && upload.item == item;
    if (!isUnchanged) {
        upload.item = item;
        upload.unchangedSince = listedAt;
    }
    const auto restLeft = upload.unchangedSince + restOfItems(server) - listedAt;
    if (isUnchanged && restLeft <= 0s) {
        if (hasEnoughJobs())
            m_uploads.insert(path, upload); // The next scan finds it.
        else if (const auto warning = announce(server, path, upload))
            found.warn(*warning);
        return;
    }
    m_uploads.insert(path, upload);
    // Without a rest, the site would be scanned all the time while an upload grows. It counts from the end of this scan, so that
    // downloads get the connection meanwhile.
    const auto shortest = isKnown ? shortestFtpInterval : 0ms;
    scanAgainWithin(std::max(shortest, ceil<std::chrono::milliseconds>(restLeft)));
}

// Some servers list no seconds. A new version of the same size then looks like the one before until the minute is over. Where
// that stays, nothing else would tell the two apart. So the minute is over before a file is taken, unless people want it sooner.
std::chrono::seconds FtpWatchFolder::restOfItems(const FtpManager &server) const
{
    constexpr std::chrono::seconds listedUnit = 1min;
    const std::chrono::seconds usual = restOfUploads();
    const bool mayMissVersions = leavesOriginals() && !server.listsExactTimes();
    return mayMissVersions ? std::clamp(listedUnit, usual, 2 * usual) : usual;
}

// Each takes some kilobytes of memory until it has been received, and that takes longer than the next scan. What is left out
// takes hardly any, and never ends.
bool FtpWatchFolder::hasEnoughJobs() const
{
    constexpr qsizetype mostJobs = 100'000;
    const std::lock_guard lock(m_mutex);
    return m_marked.size() - m_leftOut.size() >= mostJobs;
}

// What file managers have left there goes with the folder.
void FtpWatchFolder::removeEmpty(FtpManager &server, const QString &folder, const QList<FtpItem> &left, Findings &found)
{
    const auto now = std::chrono::steady_clock::now();
    const auto since = m_emptySince.value(folder, now);
    const auto remove = [&](const FtpItem &file) { return server.del(FtpManager::childPath(folder, file.name)); };
    if (now - since < m_emptyFor || !std::ranges::all_of(left, remove) || !server.removeEmptyDir(folder))
        found.emptySince.insert(folder, since);
}

// No mark or entry may outlive its item: a new item of that name would count as received. But the share behind the server may
// have been away for a while. What is back with another size or time is new all the same.
void FtpWatchFolder::forgetRemoved(const Findings &found)
{
    m_uploads.removeIf([&](const auto &upload) { return !found.isThere(upload.key()); });
    const auto goneBefore = std::exchange(m_goneSince, {});
    const auto isGoneForGood = [&](const QString &path) {
        if (found.isThere(path))
            return false;
        const auto now = std::chrono::steady_clock::now();
        const auto since = goneBefore.value(path, now);
        m_goneSince.insert(path, since);
        return now - since >= goneFtpItemsMayComeBackFor;
    };
    // The dispatcher asks for the sizes of items. It must not wait while the paths of a huge site are compared.
    std::unique_lock lock(m_mutex);
    const QSet<QString> marked = m_marked;
    lock.unlock();
    FtpTree items = found.items;
    QSet<QString> gone;
    for (const QString &path : marked) {
        if (isGoneForGood(path))
            gone.insert(path);
        else
            items.insert(path, m_items.value(path)); // Only this thread changes them.
    }
    lock.lock();
    m_marked -= gone;
    m_leftOut -= gone;
    m_items.swap(items);
    m_differences.removeIf([&](const auto &difference) { return !m_items.contains(difference.key()); });
    lock.unlock();
    // Those of the scan before. What is gone can't be received any more, so the dashboard need not show that it has failed.
    for (const auto &[path, item] : std::as_const(items).asKeyValueRange()) {
        if (!found.isThere(path))
            ElementProblems::instance().remove(flowId(), flowObjectId(), readableRemotePath(path));
    }
    const auto originals = leavesOriginals() ? nullptr : getLeaveOriginals();
    for (const QString &key : originals ? originals->getStoredFilesPath() : QStringList()) {
        if (isGoneForGood(key))
            originals->removeFile(key);
    }
}

// Returns why a job that was received before can't be removed, or an item has to wait.
std::optional<LogMessage> FtpWatchFolder::announce(FtpManager &server, const QString &path, const Upload &upload)
{
    const FtpItem &item = upload.item;
    // The next scan finds it under its new name.
    if (item.name.contains(u'\t') && !leavesOriginals() && server.replaceTabs(path)) {
        forceUpdate();
        return std::nullopt;
    }
    const auto originals = getLeaveOriginals();
    const bool wasReceived = originals && originals->hasFile(path);
    if (wasReceived && !leavesOriginals()) {
        const RemoteRemoval removal = removeFetchedEntries(server, *originals, path, item.isDir);
        if (removal.outcome == RemoteRemoval::Outcome::NewContentLeft)
            forceUpdate();
        if (removal.outcome != RemoteRemoval::Outcome::Failed)
            return std::nullopt;
        return LogMessage{LogType::Warning, u"Can't remove a received job from the FTP server; error message: %1"_s,
                          removal.error};
    }
    if (item.size > DiskRoom::in(m_downloadFolder)) {
        m_uploads.insert(path, upload);
        return LogMessage{.type = LogType::Error,
                          .text = u"'%4' (%1 MB) stays on the FTP server until there is enough free disk space"_s,
                          .argument = QString::number(item.size >> 20),
                          .outfile = readableRemotePath(path)};
    }
    {
        const std::lock_guard lock(m_mutex);
        m_items.insert(path, item);
        m_marked.insert(path);
    }
    if (!report(path))
        setUnmarked(path);
    return std::nullopt;
}

// True when the item is being received, or was received and is to stay.
bool FtpWatchFolder::isDone(const QString &path, const FtpItem &item) const
{
    if (isMarked(path))
        return true;
    const auto originals = leavesOriginals() ? getLeaveOriginals() : nullptr;
    return originals && originals->hasFile(path) &&
           (ignoresUpdates() || !originals->hasChanged(path, item.modified, item.size, item.fingerprint));
}

bool FtpWatchFolder::isMarked(const QString &path) const
{
    const std::lock_guard lock(m_mutex);
    return m_marked.contains(path);
}

void FtpWatchFolder::scanAgainWithin(std::chrono::milliseconds time)
{
    m_timer.setInterval(std::min(m_timer.interval(), time));
}

// A server may be down for days: the log tells it once, and the dashboard shows it until a scan succeeds.
void FtpWatchFolder::tell(const std::optional<LogMessage> &problem)
{
    const auto kind = problem ? std::pair(problem->type, problem->text) : std::pair(LogType::None, QString());
    if (std::exchange(m_loggedProblem, kind) != kind && problem && m_log)
        m_log->log(*problem);
    if (!problem || problem->type != LogType::Error)
        return ElementProblems::instance().remove(flowId(), flowObjectId());
    ElementProblems::instance().add({.flowId = flowId(),
                                     .elementId = flowObjectId(),
                                     .kind = ProblemKind::FtpReceive,
                                     .module = m_log ? m_log->moduleName() : QString(),
                                     .message = fillMessage(*problem),
                                     .logMessage = *problem});
}

void FtpWatchFolder::Findings::warn(const LogMessage &warning)
{
    if (!worstWarning || worstWarning->type < warning.type)
        worstWarning = warning;
}

void FtpWatchFolder::Findings::skip(const QString &folder, const QString &reason, LogType type)
{
    warn(cannotList(type, folder, reason));
    skippedFolders.insert(folder.endsWith(u'/') ? folder.chopped(1) : folder);
}

bool FtpWatchFolder::Findings::skipUnlisted(const QString &folder, FtpManager &server)
{
    const QString reason = server.getLastError();
    const bool isRefused = server.wasRefused();
    const bool isAnswered = isRefused || server.isDirExists(u"/"_s);
    if (isAnswered)
        skip(folder, reason, isRefused ? LogType::Warning : LogType::Error);
    return isAnswered;
}

bool FtpWatchFolder::Findings::isThere(const QString &path) const
{
    return isAtOrBelowAny(path, items) || isAtOrBelowAny(path, skippedFolders);
}

bool FtpWatchFolder::Findings::isFull() const
{
    return items.size() > FtpManager::mostFiles || ofPaths > FtpManager::mostOfPaths;
}

bool FtpWatchFolder::Findings::leaves(const QString &path) const
{
    return isLookingAtOthers && isAtOrBelowAny(path, slowFolders);
}

} // namespace ZECore
