#include "server/transfer/ftp_upload.h"

#include "corekit/files/file_handler.h"
#include "env/xml_key.h"
#include "server/transfer/ftp_access.h"
#include "server/watch/silent_sites.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

// In the stored ticket, the action of this element says which name the job is about to get. The next element has an action of its
// own.
static const QString placeProperty = u"RemotePath"_s;

// Set when the job is uploaded under that name from the beginning.
static const QString beginsThereProperty = u"RemotePathIsWritten"_s;

static const QString cannotUploadText = u"Can't upload the file; error message: %1"_s;

FtpUpload::FtpUpload(JobRun &run, const FtpAccess &access, RemoteNames &names)
    : m_run(run), m_access(access), m_copy(m_server, m_access, run.jobPath()), m_targets(run, m_access, m_server, names),
      m_locks(m_server, m_access, names, run.log()), m_stopped(run.stopToken(), [this] { m_server.abort(); })
{
    m_server.setLogInterface(run.log().shared_from_this());
}

bool FtpUpload::send()
{
    // One customer's folder may be on a disk that hangs.
    const QString account = m_access.login + u'@' + m_access.server;
    if (!m_access.silentSites->isWorthSending(m_run.ticket(), account, m_access.port))
        return fail(cannotUploadText, SilentSites::explanationForJobs.toString());
    if (!logInForJob(m_server, m_access, FtpDirection::Send, m_run.log()))
        return false;
    m_run.log().log(LogType::Info, u"Logged in to FTP server %1"_s, m_access.server);
    const auto began = SilentSites::Clock::now();
    const bool isSent = upload();
    if (!m_server.isAborted())
        m_access.silentSites->noteSending(m_run.ticket(), account, m_access.port, began, isSent || !m_server.hasTimedOut());
    return isSent;
}

bool FtpUpload::upload()
{
    if (!openFolder())
        return false;
    m_run.log().log(LogType::Progress,
                    m_copy.isFolder() ? u"Started uploading folder '%1'..."_s : u"Started uploading file '%1'..."_s,
                    m_run.jobPath());
    m_server.setTransferSize(FileHandler::getByteCount(m_run.jobPath()));
    const bool isSent = transfer();
    for (const QString &path : m_copy.leftBehind())
        warn(m_copy.isFolder() ? "Can't remove folder '%1' on FTP server" : "Can't remove file '%1' on FTP server", path);
    return isSent;
}

// Creates the element's directory and, below it, the wanted levels of the job's location.
bool FtpUpload::openFolder()
{
    if (!m_access.directory.startsWith(u'/'))
        log_debug(u"FTP remote path doesn't begin with a slash, assume it is intended as a relative path..."_s,
                  "FtpUpload::openFolder");
    const QString directory = FileHandler::splitOffSlashesFromPath(m_access.directory);
    m_folder =
        FtpManager::childPath(m_access.directory.startsWith(u"//") ? u"//"_s : m_server.requestAbsoluteRemotePath(), directory);
    if (!directory.isEmpty() && !makeFolder(m_folder))
        return false;
    const int levels = std::max(0, m_run.element().getFieldAsInt(XMLKey::SUBFOLDERLEVELS));
    for (const QString &level : m_run.ticket().getLocationPath().split(u'/', Qt::SkipEmptyParts).mid(0, levels)) {
        m_folder = FtpManager::childPath(m_folder, toRemoteName(plainRemoteName(level)));
        if (!makeFolder(m_folder))
            return false;
    }
    m_targets.setFolder(m_folder);
    return true;
}

bool FtpUpload::makeFolder(const QString &path)
{
    bool created = false;
    // Another job may have made it in the meantime.
    if (!m_server.checkAndMakeDir(path, false, nullptr, &created) && !m_server.isDirExists(path))
        return fail(u"Can't create directory on the FTP server; error message: %1"_s, m_server.getLastError());
    if (created)
        m_run.log().log(LogType::Info, u"Remote directory '%1' has been created"_s, readableRemotePath(path));
    return true;
}

bool FtpUpload::transfer()
{
    if (const std::optional<bool> isSent = endEarlierAttempt())
        return *isSent;
    // What would be refused afterwards need not be uploaded.
    if (m_targets.failsWhenTaken() && !m_targets.find())
        return false;
    const QString part = m_targets.partPath();
    if (!m_server.mayRename(part))
        return storeDirectly();
    if (m_copy.store(part))
        return giveName();
    const auto mayBeAboutTheName = [&] { return !m_copy.isFolder() && m_copy.wasRefusedAtOnce(); };
    if (!mayBeAboutTheName())
        return failToSend();
    // Where uploads may not replace files, the rest of an attempt that a lost connection has ended is in the way.
    m_copy.discard(part);
    if (m_copy.store(part))
        return giveName();
    return mayBeAboutTheName() ? storeDirectly() : failToSend();
}

// When the server is killed, or the connection breaks while the job gets its name, nobody notes that it has arrived. Its copy
// must then not be taken for somebody else's, nor a file that somebody has put there since for the copy. Nothing is returned when
// the job is still to be sent.
std::optional<bool> FtpUpload::endEarlierAttempt()
{
    const auto stored = FileManager::instance().getFileIJTByPrefix(m_run.ticket().getJobId());
    const IJTAction action = stored ? stored->getActiveAction() : IJTAction();
    const QString path = action.getProperty(placeProperty);
    if (path.isEmpty() || FtpManager::childPath(m_folder, path.section(u'/', -1)) != path)
        return std::nullopt;
    const bool hasBegunThere = !action.getProperty(beginsThereProperty).isEmpty();
    // The connection may have broken while the name was locked. The lock is given back at once.
    if (!hasBegunThere && !m_copy.isFolder())
        m_locks.take(path);
    if (m_targets.isThere(m_targets.partPath()) == true)
        return std::nullopt;
    // Another job may just be uploading there: its first bytes would look like a part of this one.
    const Target target{.path = path, .alone = m_targets.take(path)};
    if (!target.alone)
        return false;
    const std::optional<FtpLikeness> likeness = m_copy.compare(path);
    if (!likeness)
        return fail(cannotUploadText, m_copy.lastError());
    if (likeness == FtpLikeness::Whole)
        return finish(target);
    if (likeness != FtpLikeness::Part || !hasBegunThere)
        return std::nullopt;
    if (m_copy.store(path, FtpJobCopy::OldFolder::Kept))
        return finish(target);
    if (m_copy.isFolder())
        warn("Folder '%1' on the FTP server is not complete", path);
    if (m_copy.isFolder() || !m_copy.wasRefusedAtOnce())
        return failToSend();
    warn("File '%1' on the FTP server is not complete, and this account may not replace it", path);
    return std::nullopt;
}

// For an account that may not rename, and for a server that admits only some names.
bool FtpUpload::storeDirectly()
{
    const std::optional<Target> target = m_targets.find();
    if (!target)
        return false;
    if (target->isOutdated)
        return finish(*target);
    if (!notePlace(*target, Way::Directly))
        return false;
    return m_copy.store(target->path) ? finish(*target) : failToSend();
}

// The names are looked at only now, since an upload may last for hours, and again whenever somebody has been quicker.
bool FtpUpload::giveName()
{
    const QString part = m_targets.partPath();
    QString refusedPath;
    m_targets.measurePart();
    while (std::optional<Target> target = m_targets.find()) {
        if (target->isOutdated) {
            m_copy.discard(part);
            return finish(*target);
        }
        if (target->path == refusedPath) {
            if (m_targets.isThere(part) == false) // A lost connection can remove it late.
                return fail(cannotUploadText, u"the uploaded file is no longer there"_s);
            target.reset();
            m_copy.discard(part);
            return storeDirectly(); // This server does not rename.
        }
        const Naming naming = takeOver(*target);
        if (naming == Naming::Done)
            return finish(*target);
        if (naming == Naming::Failed) {
            withdrawPart();
            return false;
        }
        refusedPath = naming == Naming::Refused ? target->path : QString();
    }
    m_copy.discard(part);
    return false;
}

// Most servers replace a file when another gets its name, but no folder.
FtpUpload::Naming FtpUpload::takeOver(Target &target)
{
    if (!notePlace(target, Way::ByRename))
        return Naming::Failed;
    if (!m_copy.isFolder() && !target.mayReplace)
        return takeFreeName(target);
    if (target.isTaken && m_copy.isFolder())
        return swap(target.path);
    const Naming naming = rename(m_targets.partPath(), target.path);
    return naming == Naming::Refused && target.isTaken ? swap(target.path) : naming;
}

// The name is locked and looked at once more. A customer's file can still come between that look and the rename. No command
// closes this gap: servers replace without a word, a file can't take the name of a folder that was made to keep it free, and
// between the two halves of a rename some answer no question.
FtpUpload::Naming FtpUpload::takeFreeName(Target &target)
{
    std::optional<Lease> lock = m_locks.take(target.path);
    const std::optional<qint64> size = lock ? m_server.sizeOf(target.path) : std::nullopt;
    if (!size) {
        failToSend();
        return Naming::Failed;
    }
    target.lock = std::move(*lock);
    return size == FtpItem::unknownSize ? rename(m_targets.partPath(), target.path) : Naming::Overtaken;
}

// What has the name steps aside, and is removed only when the job has it.
FtpUpload::Naming FtpUpload::swap(const QString &path)
{
    const QString part = m_targets.partPath();
    const QString old = part.chopped(FtpManager::partSuffix.size()) + u".old"_s + FtpManager::partSuffix;
    if (const Naming naming = rename(path, old); naming != Naming::Done)
        return naming;
    const Naming naming = rename(part, path);
    if (naming == Naming::Done)
        m_copy.discard(old);
    else if (!m_server.rename(old, path))
        warn("What had the name on the FTP server before is now called '%1'", old);
    return naming;
}

FtpUpload::Naming FtpUpload::rename(const QString &from, const QString &to)
{
    if (m_server.rename(from, to))
        return Naming::Done;
    if (m_server.wasRefused())
        return Naming::Refused;
    failToSend();
    return Naming::Failed;
}

// After a lost connection the server may still carry out the command that gave the part its name. It must not do so when that is
// somebody else's, nor find a folder that is half removed.
void FtpUpload::withdrawPart()
{
    const QString part = m_targets.partPath();
    const QString withdrawn = part.chopped(FtpManager::partSuffix.size()) + u".gone"_s + FtpManager::partSuffix;
    const bool isRenamed = m_copy.isFolder() && m_server.rename(part, withdrawn);
    m_copy.discard(isRenamed ? withdrawn : part);
}

// A file that is to replace whatever has its name needs no note in its ticket.
bool FtpUpload::notePlace(const Target &target, Way way)
{
    if (target.mayReplace && !m_copy.isFolder()) {
        m_targets.noteAttempt(target);
        return true;
    }
    JobStep step = m_run.step();
    IJT &ticket = step.keepJob();
    IJTAction action = ticket.getActiveAction();
    action.setProperty(placeProperty, target.path);
    action.setProperty(beginsThereProperty, way == Way::Directly ? u"Yes"_s : QString());
    ticket.setActiveAction(action);
    return step.commit(m_run.log()) || fail(cannotUploadText, u"The job's ticket can't be saved"_s);
}

bool FtpUpload::finish(const Target &target)
{
    m_path = target.path;
    if (target.warning)
        warn(target.warning, m_path.section(u'/', -1));
    if (!target.isOutdated)
        m_run.log().log(LogType::Info,
                        m_copy.isFolder() ? u"Finished uploading folder '%1'"_s : u"Finished uploading file '%1'"_s,
                        m_run.jobPath());
    m_targets.note(target);
    return true;
}

bool FtpUpload::fail(const QString &text, const QString &reason)
{
    if (!m_server.isAborted())
        m_run.log().log(LogType::Error, text, reason, LogWeight::Decisive);
    return false;
}

bool FtpUpload::failToSend()
{
    return fail(m_copy.isFolder() ? u"Failed to upload folder to the FTP server; error message: %1"_s
                                  : u"Failed to upload file to the FTP server; error message: %1"_s,
                m_copy.lastError());
}

void FtpUpload::warn(const char *text, const QString &name)
{
    m_run.log().log(LogType::Warning, QLatin1String(text), readableRemotePath(name));
}
