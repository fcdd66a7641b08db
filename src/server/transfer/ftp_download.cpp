/*
 * Fetches one announced file or folder from an FTP server and makes a job of it. run() logs in,
 * fetch() downloads into the work folder between two snapshots of the remote item, handOver()
 * turns the local copy into a job, and removeOriginal() clears the server if originals aren't to
 * stay. Each step needs the one before: an original is removed only after its job is committed. An
 * item that changes meanwhile is left for the next check, and other failures end in
 * reportFailure(), which takes its reason from the last entry in the log.
 */
#include "server/transfer/ftp_download.h"

#include "corekit/files/disk_room.h"
#include "corekit/files/file_handler.h"
#include "corekit/log/message_text.h"
#include "corekit/problems/element_problems.h"
#include "corekit/text/name_text.h"
#include "env/xml_key.h"
#include "server/tools/dismantle_job.h"
#include "server/transfer/ftp_access.h"
#include "server/watch/ftp_originals.h"

#include <QDir>
#include <QFile>
#include <QUrl>

#include <algorithm>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// Lets isComplete() count the lines of a big text in pieces of 65536 bytes, without holding it all
// in memory.
constexpr qint64 pieceOfText = 1 << 16;

QString locationOf(const FlowObject &element, const QString &place)
{
    const QString name =
        element.getFieldAsBool(XMLKey::INCLUDEFTPNAME) ? u'/' + JobName::fixupUnallowedSymbols(element.getName()) : QString();
    return name + hierarchyOf(place, element.getFieldAsInt(XMLKey::INCLUDESUBFOLDERSLEVEL),
                              element.getFieldAsBool(XMLKey::INCLUDETOPSUBFOLDERS));
}

// The entries of the element's map for "<all>" and then for each folder, from the innermost one outwards. A job that is a folder
// is the first of them.
QList<EmailInfo> emailInfoFor(const FlowObject &element, const QString &directory, const QString &innermostFolder,
                              const IJT &ticket, ILogInterface &log)
{
    QStringList folders = readableRemotePath(directory).split(u'/', Qt::SkipEmptyParts);
    // Of the element's own directory just the last folder counts. With "/in/orders" and "/a/b" the
    // order after the reversal is "b", "a", "orders". The minimum keeps an empty directory from
    // asking for a folder that isn't there.
    folders = folders.last(std::min<qsizetype>(1, folders.size())) + innermostFolder.split(u'/', Qt::SkipEmptyParts);
    std::ranges::reverse(folders);
    QList<EmailInfo> found = element.getEmailInfoFromMap(u"<all>"_s, &ticket, &log);
    for (const QString &folder : std::as_const(folders))
        found += element.getEmailInfoFromMap(folder, &ticket, &log);
    return found;
}

// Two remote names can give the same local one, such as "a:b" and "a_b". The second gets a number.
QString freeLocalPath(const QString &folder, const QString &remoteName)
{
    const QString wanted = sanitizeNameKeepTail(readableRemotePath(remoteName));
    QString name = wanted;
    // Looks at the disk, so each entry must have been created before the name of the next one is
    // chosen.
    for (int number = 2; QFileInfo::exists(folder + u'/' + name); ++number)
        name = numberedName(wanted, number);
    return folder + u'/' + name;
}

// A text may have lost a byte at the end of each line.
bool isComplete(const QString &path, qint64 announced, bool isBinary)
{
    QFile file(path);
    // A binary file must match to the byte. A text may also have grown, when its line ends became
    // longer on the way.
    if (isBinary || file.size() >= announced)
        return !isBinary || file.size() == announced;
    qint64 lines = 0;
    if (!file.open(QIODevice::ReadOnly))
        return false;
    for (QByteArray piece = file.read(pieceOfText); !piece.isEmpty(); piece = file.read(pieceOfText))
        lines += piece.count('\n');
    // With 1000 bytes announced, a text of 980 bytes is complete if it has 20 lines or more, and
    // cut short if it has 10.
    return file.size() + lines >= announced;
}

} // namespace

QString placeBelow(const QString &watchedFolder, const QString &remotePath)
{
    // The length of the folder is cut off without a comparison, so the remote path must lie below
    // it. This happens before the path is made readable, as that can change its length.
    const QString folder = FileHandler::splitOffSlashesFromPath(watchedFolder);
    const QString path = FileHandler::splitOffSlashesFromPath(remotePath).mid(folder.size());
    return u'/' + FileHandler::splitOffSlashesFromPath(readableRemotePath(path));
}

// Notes size, time and fingerprint as the watch folder announced them. fetch() compares the
// server's present state with size and time, and handOver() enters all three in the list of
// originals. A stop request aborts the connection, so that a running transfer ends.
FtpDownload::FtpDownload(JobRun &run, FtpWatchFolder &folder, const FtpAccess &access)
    : m_run(run), m_folder(folder), m_access(access), m_remote(run.jobPath()), m_isFolder(folder.isDir(m_remote)),
      m_size(folder.getItemSize(m_remote).value_or(0)), m_modified(folder.getItemLastModified(m_remote)),
      m_fingerprint(folder.getFingerprint(m_remote)), m_stopped(run.stopToken(), [this] { m_server.abort(); })
{
    m_server.setLogInterface(run.log().shared_from_this());
}

void FtpDownload::run()
{
    // While a site is down, one entry stands for all that waits there. The next check that succeeds removes it.
    if (!logInForJob(m_server, m_access, FtpDirection::Receive, m_run.log()))
        return reportFailure({});
    const Fetched fetched = fetch();
    // An abort tells nothing about the server. Otherwise just a failure by timeout counts as no
    // answer.
    if (!m_server.isAborted())
        m_folder.noteAnswer(m_remote, fetched != Fetched::Failed || !m_server.hasTimedOut());
    if (fetched == Fetched::Changed) {
        m_run.log().log(record(LogType::Info, "File '%4' has changed on the FTP server and is left for the next check",
                               "Folder '%4' has changed on the FTP server and is left for the next check"));
        // Normally the next check fetches the item again. One that differs each time would go
        // round forever without a trace, so it becomes a problem that somebody can see.
        if (!m_folder.isAlwaysDifferent(m_remote))
            return;
        m_run.log().log(record(LogType::Error, "File '%4' has another size each time than the FTP server tells",
                               "Folder '%4' has another size each time than the FTP server tells"),
                        LogWeight::Decisive);
        return reportFailure(readableRemotePath(m_remote));
    }
    if (fetched == Fetched::Failed || !handOver())
        return reportFailure(readableRemotePath(m_remote));
    // Uses the same flow, element and path as reportFailure(), so an entry from an earlier attempt
    // disappears.
    ElementProblems::instance().remove(m_run.flow().getId(), m_run.elementId(), readableRemotePath(m_remote));
    // The job is committed by now. Removing the original any earlier could lose the only copy.
    if (!m_folder.leavesOriginals())
        removeOriginal();
    m_run.log().log(record(LogType::Info, "Finished downloading file '%4'", "Finished downloading folder '%4'"));
}

FtpDownload::Fetched FtpDownload::fetch()
{
    m_run.log().log(LogType::Info, u"Connected to FTP server %1"_s, m_access.server);
    m_run.log().log(LogType::Progress,
                    m_isFolder ? u"Started downloading folder '%1'..."_s : u"Started downloading file '%1'..."_s,
                    readableRemotePath(m_remote));
    m_server.setTransferSize(m_size);
    if (const auto before = snapshotOfRemote(m_server, m_remote, m_isFolder)) {
        m_snapshot = *before;
        // One match is enough, because servers may answer differently to a listing and to a
        // question about a single file.
        if (!isAsAnnounced() && !isListedAsAnnounced())
            return Fetched::Changed;
        const Fetched fetched = downloadSnapshot();
        if (fetched == Fetched::Changed)
            return fetched;
        // A file that was still being written during the download shows up as a difference between
        // the snapshots. If the second one can't be had, the download counts as failed.
        const auto after = fetched == Fetched::Whole ? snapshotOfRemote(m_server, m_remote, m_isFolder) : std::nullopt;
        if (after)
            return *after == m_snapshot ? Fetched::Whole : Fetched::Changed;
    }
    // A local error goes before the server's last message, which would then have nothing to do
    // with the failure.
    if (!m_server.isAborted()) {
        m_run.log().log(record(LogType::Error, "Can't download file '%4'; error message: %1",
                               "Can't download folder '%4'; error message: %1",
                               m_localError.isEmpty() ? m_server.getLastError() : m_localError),
                        LogWeight::Decisive);
    }
    return Fetched::Failed;
}

FtpDownload::Fetched FtpDownload::downloadSnapshot()
{
    DiskRoom room(m_run.workFolder());
    // Besides the content, each entry takes some room of its own: 5000 bytes in 3 entries need
    // 5000 plus three times bytesOfEntry. A total below zero counts as nothing.
    if (!room.reserve(std::max<qint64>(sizeOfContent(m_snapshot), 0) + m_snapshot.size() * bytesOfEntry)) {
        m_localError = u"There is not enough free disk space"_s;
        return Fetched::Failed;
    }
    QHash<QString, QString> localFolders; // The keys are remote paths that end with a slash.
    // A folder must come before its content, or the lookup below would miss it and put the content
    // directly into the work folder.
    for (const auto &[path, item] : std::as_const(m_snapshot).asKeyValueRange()) {
        (void)room.take(std::max<qint64>(item.size, 0) + bytesOfEntry); // A file reserves its own part.
        // The parent of the item itself is not in the map, so the item lands in the work folder
        // and the rest below it.
        const QString local = freeLocalPath(localFolders.value(FtpManager::getParentDir(path), m_run.workFolder()), item.name);
        // handOver() makes the job from this path.
        if (path == m_remote)
            m_local = local;
        if (item.isDir) {
            localFolders.insert(path + u'/', local);
            if (QDir().mkdir(local))
                continue;
            m_localError = u"Can't create folder '%1'"_s.arg(local);
            return Fetched::Failed;
        }
        // More bytes than announced mean that the file has grown since the snapshot, which is no
        // error.
        if (!m_server.get(path, local, item.size))
            return m_server.hasSentTooMuch() ? Fetched::Changed : Fetched::Failed;
        // Without a size from the server there is nothing to compare.
        if (item.size != FtpItem::unknownSize && !isComplete(local, item.size, m_access.binary))
            return Fetched::Changed;
    }
    // The original may be deleted soon, so the copy must have reached the disk before.
    if (FileHandler::flush(m_local))
        return Fetched::Whole;
    m_localError = u"Can't write '%1' to the disk"_s.arg(m_local);
    return Fetched::Failed;
}

// The item was at rest when it was announced, but it may have waited long in the queue since. An original that stays would be
// entered with the time of the version before, and then come again.
bool FtpDownload::isAsAnnounced() const
{
    // A time such as 12:30:17 is compared, but 12:30:00 may have been cut to the minute and proves
    // nothing. The time of a folder isn't compared either.
    const bool hasExactTime = !m_isFolder && m_modified.time().second() > 0; // Some servers list no seconds.
    if (hasExactTime && m_snapshot.value(m_remote).modified != m_modified)
        return false;
    return m_size == FtpItem::unknownSize || sizeOfContent(m_snapshot) == m_size;
}

// Some servers list whole blocks or local times, and tell another size and time when they are asked for a file.
bool FtpDownload::isListedAsAnnounced()
{
    // The listing of a folder gives its content directly. A file is looked up by its name in the
    // listing of its parent, and the tree stays empty if it isn't found.
    std::optional<FtpTree> listed = m_isFolder ? m_server.listTree(m_remote) : FtpTree();
    QList<FtpItem> siblings;
    if (!m_isFolder && m_server.listDir(FtpManager::getParentDir(m_remote), siblings)) {
        for (const FtpItem &item : std::as_const(siblings)) {
            if (item.name == m_remote.section(u'/', -1))
                listed->insert(m_remote, item);
        }
    }
    const bool isThere = listed && !listed->isEmpty();
    // A file must match in size and time, a folder just in the size of its content.
    return isThere && sizeOfContent(*listed) == m_size && (m_isFolder || listed->first().modified == m_modified);
}

// The job and its entries in the list of originals come into being in one step.
bool FtpDownload::handOver()
{
    const FlowObject element = m_run.element();
    const QString place = placeBelow(m_folder.getFolder(), m_remote);
    // The job remembers this name if a file can't have it.
    const QString name = readableRemotePath(m_snapshot.value(m_remote).name);
    // Collects the job and the entries for the originals; commit() below makes them valid.
    JobStep step = m_run.step();
    IJT &ticket = step.putJob(m_local, m_folder.getDownloadFolder(), name);
    ticket.setState(IJTState::New);
    // Takes the server from the watch folder's address and replaces the path by that of the item.
    QUrl origin = m_folder.getUrl();
    origin.setPath(u'/' + FileHandler::splitOffSlashesFromPath(readableRemotePath(m_remote)));
    ticket.addOccurrence({.type = XMLKey::OCCURRENCEPRODUCED,
                          .module = elementTypeText(ElementType::FTPReceive),
                          .flow = m_run.flow().getFlowName(),
                          .element = element.getName(),
                          .elementId = element.getId(),
                          .origin = origin.toString()});
    if (element.getFieldAsBool(XMLKey::ATTACHHIERARCHYINFO))
        ticket.setLocationPath(locationOf(element, place));
    ticket.setOriginalPath(place);
    IJT arriving = ticket; // The variables in the texts may ask for its file.
    arriving.setActiveFileName(m_local);
    // For "/a/b/c.pdf" this is "/a/b". A folder job is itself the innermost folder.
    const QString innermostFolder = m_isFolder ? place : place.section(u'/', 0, -2);
    ticket.addEmailInfo(emailInfoFor(element, m_access.directory, innermostFolder, arriving, m_run.log()));
    step.takeOriginal(m_folder.getLeaveOriginals(), m_remote, m_modified, m_size, m_fingerprint);
    // When originals are to be removed, each entry is noted with its own time and size, so that
    // what was fetched can be told from what arrived later.
    if (!m_folder.leavesOriginals()) {
        for (const auto &[path, item] : std::as_const(m_snapshot).asKeyValueRange())
            step.takeOriginal(m_folder.getLeaveOriginals(), fetchedEntryKey(path), item.modified, item.size);
    }
    if (step.commit(m_run.log()))
        return true;
    const QFileInfo target(ticket.getActiveFileName());
    m_run.log().log({.type = LogType::Error,
                     .text = u"Can't rename file '%1' to '%4' in folder '%3'"_s,
                     .argument = QFileInfo(m_local).fileName(),
                     .outfolder = target.path(),
                     .outfile = target.fileName()},
                    LogWeight::Decisive);
    return false;
}

// What cannot be removed now is removed by a later scan.
void FtpDownload::removeOriginal()
{
    // The job exists already, so no outcome here makes the download fail. What stays behind gives
    // a warning at most.
    const RemoteRemoval removal = removeFetchedEntries(m_server, *m_folder.getLeaveOriginals(), m_remote, m_isFolder);
    switch (removal.outcome) {
    case RemoteRemoval::Outcome::Removed:
        return m_run.log().log(record(LogType::Info, "Removed file '%4' on FTP server", "Removed folder '%4' on FTP server"));
    case RemoteRemoval::Outcome::NewContentLeft:
        return m_run.log().log(
            record(LogType::Warning, "File '%4' has been replaced on the FTP server and will be received again",
                   "Folder '%4' has new content on the FTP server, which will be received as a job of its own"));
    case RemoteRemoval::Outcome::Failed:
        return m_run.log().log(record(LogType::Warning, "Can't remove file '%4' on FTP server; error message: %1",
                                      "Can't remove folder '%4' on FTP server; error message: %1", removal.error));
    }
}

// The failure must have been logged just before, as the last record becomes the text of the
// problem. An empty path stands for the whole site.
void FtpDownload::reportFailure(const QString &path)
{
    const bool wasStopped = m_run.stopToken().stop_requested();
    // Somebody stopped the job, so there is no problem to show. A stop because the time is over
    // goes on below and counts as an error.
    if (wasStopped && !m_run.isTimeOver())
        return m_run.log().log(LogType::Info, u"FTP receive was aborted"_s);
    if (wasStopped)
        m_run.log().log(LogType::Error, u"Configurator was terminated because the operation timed out"_s, LogWeight::Decisive);
    const LogMessage reason = m_run.log().lastRecord();
    // Of all files for which there is no space, one is enough.
    const auto tellsTheSame = [&](const ElementProblem &other) {
        // An entry for the same path doesn't count, so that a repeated failure of this item can
        // still be entered anew.
        return other.flowId == m_run.flow().getId() && other.elementId == m_run.elementId() && other.jobPath != path &&
               other.logMessage.argument == m_localError;
    };
    // Server errors leave m_localError empty and are entered for each item.
    if (!m_localError.isEmpty() && std::ranges::any_of(ElementProblems::instance().all(), tellsTheSame))
        return;
    ElementProblems::instance().add({.flowId = m_run.flow().getId(),
                                     .elementId = m_run.elementId(),
                                     .kind = ProblemKind::FtpReceive,
                                     .module = m_run.log().moduleName(),
                                     .jobPath = path,
                                     .message = fillMessage(reason),
                                     .logMessage = reason});
}

// In the texts, %1 stands for the error and %4 for the readable remote path. Both texts must
// therefore use the same numbers.
LogMessage FtpDownload::record(LogType type, const char *fileText, const char *folderText, const QString &error) const
{
    return {.type = type,
            .text = QLatin1String(m_isFolder ? folderText : fileText),
            .argument = error,
            .outfile = readableRemotePath(m_remote)};
}
