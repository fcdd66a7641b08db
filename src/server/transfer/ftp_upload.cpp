#include "server/transfer/ftp_upload.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/job_name.h"
#include "corekit/text/name_text.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "server/transfer/ftp_access.h"
#include "server/transfer/sent_job.h"

#include <QDeadlineTimer>
#include <QFileInfo>

#include <thread>

using namespace Qt::StringLiterals;
using namespace ZECore;

// In the stored ticket, the action of this element says which name the job is about to get. The next element has an action of its
// own.
static const QString placeProperty = u"RemotePath"_s;

// Set when the job is uploaded under that name from the beginning.
static const QString beginsThereProperty = u"RemotePathIsWritten"_s;

static const QString cannotUploadText = u"Can't upload the file; error message: %1"_s;

// Leaves room for what a partial name adds.
static constexpr int longestNameBeforePart = 230;

static constexpr std::chrono::seconds longestNaming(10);
static constexpr std::chrono::milliseconds lookForLockAgainAfter(200);

FtpUpload::FtpUpload(JobRun &run, const FtpAccess &access, RemoteNames &names)
    : m_run(run), m_access(access), m_names(names), m_copy(m_server, m_access, run.jobPath()),
      m_stopped(run.stopToken(), [this] { m_server.abort(); })
{
    m_server.setLogInterface(run.log().shared_from_this());
}

bool FtpUpload::send()
{
    if (!logInForJob(m_server, m_access, FtpDirection::Send, m_run.log()))
        return false;
    m_run.log().log(LogType::Info, u"Logged in to FTP server %1"_s, m_access.server);
    if (!openFolder())
        return false;
    m_run.log().log(LogType::Progress,
                    m_copy.isFolder() ? u"Started uploading folder '%1'..."_s : u"Started uploading file '%1'..."_s,
                    m_run.jobPath());
    m_server.setTransferSize(FileHandler::getByteCount(m_run.jobPath()));
    const bool isSent = transfer();
    for (const QString &path : m_copy.leftBehind())
        warn(m_copy.isFolder() ? "Can't remove folder '%1' on FTP server" : "Can't remove file '%1' on FTP server", path);
    if (isSent)
        m_run.log().log(LogType::Info,
                        m_copy.isFolder() ? u"Finished uploading folder '%1'"_s : u"Finished uploading file '%1'"_s,
                        m_run.jobPath());
    return isSent;
}

// Creates the element's directory and, below it, the wanted levels of the job's location.
bool FtpUpload::openFolder()
{
    if (m_access.directory.isEmpty())
        log_assert(u"FTP remote path is empty"_s, "FtpUpload::openFolder");
    else if (!m_access.directory.startsWith(u'/'))
        log_debug(u"FTP remote path doesn't begin with a slash, assume it is intended as a relative path..."_s,
                  "FtpUpload::openFolder");
    const QString directory = FileHandler::splitOffSlashesFromPath(m_access.directory);
    m_folder =
        FtpManager::childPath(m_access.directory.startsWith(u"//") ? u"//"_s : m_server.requestAbsoluteRemotePath(), directory);
    if (!directory.isEmpty() && !makeFolder(m_folder))
        return false;
    const int levels = std::max(0, m_run.element().getFieldAsInt(XMLKey::SUBFOLDERLEVELS));
    for (const QString &level : m_run.ticket().getLocationPath().split(u'/', Qt::SkipEmptyParts).mid(0, levels)) {
        m_folder = FtpManager::childPath(m_folder, toRemoteName(level));
        if (!makeFolder(m_folder))
            return false;
    }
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
    const EarlierCopy earlier = earlierCopy();
    // Another job may just be uploading there: its first bytes would look like a part of this one.
    Lease alone = earlier.hasBegunThere ? takeName(earlier.name) : Lease();
    if (earlier.hasBegunThere && !alone)
        return false;
    const auto likeness = earlier.name.isEmpty() ? FtpLikeness::Missing : m_copy.compare(pathOf(earlier.name));
    if (!likeness)
        return fail(cannotUploadText, m_copy.lastError());
    if (likeness == FtpLikeness::Whole)
        return finish({.name = earlier.name});
    if (likeness == FtpLikeness::Part && earlier.hasBegunThere)
        return complete(earlier.name, std::move(alone));
    alone.release();
    const QString part = pathOf(partName());

    // What would be refused afterwards need not be uploaded.
    if (stripsPrefix() && ruleForDuplicates() == XMLValues::FAIL && !findTarget())
        return false;
    if (!m_server.mayRename(part))
        return storeUnderRealName();
    if (m_copy.store(part))
        return giveName();
    const bool mayBeAboutTheName = !m_copy.isFolder() && m_copy.wasRefusedAtOnce();
    return mayBeAboutTheName ? storeUnderRealName() : failToSend();
}

// When the server is killed, or the connection breaks while the job gets its name, nobody notes that it has arrived. Its copy
// must then not be taken for somebody else's, nor a file that somebody has put there since for the copy. Empty when there is no
// copy: the partial one is still there, or no attempt has come so far.
FtpUpload::EarlierCopy FtpUpload::earlierCopy()
{
    const auto stored = FileManager::instance().getFileIJTByPrefix(m_run.ticket().getJobId());
    const IJTAction action = stored ? stored->getActiveAction() : IJTAction();
    const QString place = action.getProperty(placeProperty);
    const QString name = place.section(u'/', -1);
    if (name.isEmpty() || place != pathOf(name))
        return {};
    const bool hasBegunThere = !action.getProperty(beginsThereProperty).isEmpty();
    if (!m_copy.isFolder() && !hasBegunThere) // The connection may have broken while the name was locked.
        waitForOtherServer(place + FtpManager::partSuffix);
    const QString part = pathOf(partName());
    const bool isPartThere = m_copy.isFolder() ? m_server.isDirExists(part)
                                               : m_server.sizeOf(part).value_or(FtpItem::unknownSize) != FtpItem::unknownSize;
    return isPartThere ? EarlierCopy() : EarlierCopy{name, hasBegunThere};
}

bool FtpUpload::complete(const QString &name, Lease alone)
{
    if (m_copy.store(pathOf(name), FtpJobCopy::OldFolder::Kept))
        return finish({.name = name});
    const bool mayNotReplace = !m_copy.isFolder() && m_copy.wasRefusedAtOnce();
    if (!mayNotReplace) {
        if (m_copy.isFolder())
            warn("Folder '%1' on the FTP server is not complete", name);
        return failToSend();
    }
    warn("File '%1' on the FTP server is not complete, and this account may not replace it", name);
    alone.release();
    return storeUnderRealName();
}

// The names are looked at only now, since an upload may last for hours, and again whenever somebody has been quicker.
bool FtpUpload::giveName()
{
    const QString part = pathOf(partName());
    QString refusedName;
    while (std::optional<Target> target = findTarget()) {
        if (target->name == refusedName && isPartGone()) // A lost connection can remove it late.
            return fail(cannotUploadText, u"the uploaded file is no longer there"_s);
        if (target->name == refusedName) { // Then this server does not rename.
            target.reset();
            m_copy.discard(part);
            return storeUnderRealName();
        }
        if (target->isOutdated) {
            m_copy.discard(part);
            return finish(*target);
        }
        const Naming naming = notePlace(target->name, false) ? takeOver(*target) : Naming::Failed;
        if (naming == Naming::Done)
            return finish(*target);
        if (naming == Naming::Failed)
            break;
        refusedName = naming == Naming::Refused ? target->name : QString();
    }
    withdrawPart();
    return false;
}

bool FtpUpload::isPartGone()
{
    const QString part = pathOf(partName());
    if (m_copy.isFolder())
        return !m_server.isDirExists(part) && m_server.wasRefused();
    if (m_server.sizeOf(part) != FtpItem::unknownSize)
        return false;
    bool failed = false;
    return !m_server.isFileExists(part, &failed) && !failed;
}

// After a lost connection the server may still carry out the command that gave the part its name. It must not do so when that is
// somebody else's, nor find a folder that is half removed.
void FtpUpload::withdrawPart()
{
    const QString part = pathOf(partName());
    const QString withdrawn = part.chopped(FtpManager::partSuffix.size()) + u".gone"_s + FtpManager::partSuffix;
    const bool isRenamed = m_copy.isFolder() && !m_server.isAborted() && m_server.rename(part, withdrawn);
    m_copy.discard(isRenamed ? withdrawn : part);
    if (!m_lock.isEmpty() && m_copy.leftBehind().isEmpty())
        unlockName(m_lock);
}

// Most servers replace a file when another gets its name, but no folder.
FtpUpload::Naming FtpUpload::takeOver(const Target &target)
{
    const QString path = pathOf(target.name);
    if (target.isTaken && m_copy.isFolder())
        return swap(path);
    if (!mayReplace() && !m_copy.isFolder())
        return takeFreeName(path);
    const Naming naming = rename(pathOf(partName()), path);
    return naming == Naming::Refused && target.isTaken ? swap(path) : naming;
}

// Another Nevaro may find the same name free at the same moment, and would then replace this job. A folder can be made only once,
// so who has made this one takes the name.
FtpUpload::Naming FtpUpload::takeFreeName(const QString &path)
{
    const QString lock = path + FtpManager::partSuffix;
    switch (lockName(lock)) {
    case NameLock::NoAnswer:
        failToSend();
        return Naming::Failed;
    case NameLock::OfOther:
        return Naming::Overtaken;
    case NameLock::Impossible:
        return renameIfFree(path);
    case NameLock::Ours:
        break;
    }
    const Naming naming = renameIfFree(path);
    if (naming == Naming::Failed)
        m_lock = lock;
    else
        unlockName(lock);
    return naming;
}

FtpUpload::Naming FtpUpload::renameIfFree(const QString &path)
{
    const std::optional<qint64> size = m_server.sizeOf(path);
    if (size == FtpItem::unknownSize)
        return rename(pathOf(partName()), path);
    if (size) {
        m_hiddenNames.insert(path);
        return Naming::Overtaken;
    }
    failToSend();
    return Naming::Failed;
}

FtpUpload::NameLock FtpUpload::lockName(const QString &lock)
{
    if (m_names.hasLastingFolders(account()))
        return NameLock::Impossible;
    if (m_server.makeDir(lock))
        return NameLock::Ours;
    if (m_server.wasRefused() && m_server.isDirExists(lock))
        return waitForOtherServer(lock) ? NameLock::OfOther : NameLock::Impossible;
    if (m_server.wasRefused() && m_server.makeDir(lock)) // The other one has just finished.
        return NameLock::Ours;
    return m_server.wasRefused() ? NameLock::Impossible : NameLock::NoAnswer;
}

// It takes the name within a second. What stays longer was left by a broken connection. False when this account can't remove
// that.
bool FtpUpload::waitForOtherServer(const QString &lock)
{
    if (m_names.hasLastingFolders(account()))
        return false;
    const QDeadlineTimer end(longestNaming);
    while (!end.hasExpired() && !m_server.isAborted() && m_server.isDirExists(lock))
        std::this_thread::sleep_for(lookForLockAgainAfter);
    if (end.hasExpired())
        unlockName(lock);
    return !m_names.hasLastingFolders(account());
}

void FtpUpload::unlockName(const QString &lock)
{
    // When the connection is lost, the server may not have heard it.
    if (m_server.removeEmptyDir(lock) || (!m_server.wasRefused() && m_server.removeEmptyDir(lock)))
        return;
    const bool isRefused = m_server.wasRefused();
    const bool isThere = m_server.isDirExists(lock);
    if (isRefused && isThere)
        m_names.noteLastingFolders(account());
    if (isThere || !m_server.wasRefused())
        warn("Can't remove folder '%1' on FTP server", lock);
}

// What has the name steps aside, and is removed only when the job has it.
FtpUpload::Naming FtpUpload::swap(const QString &path)
{
    const QString part = pathOf(partName());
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

// For an account that may not rename, and for a server that admits only some names.
bool FtpUpload::storeUnderRealName()
{
    std::optional<Target> target = findTarget();
    while (target && isHidden(*target)) {
        target.reset();
        target = findTarget();
    }
    if (!target)
        return false;
    if (target->isOutdated)
        return finish(*target);
    if (!notePlace(target->name, true))
        return false;
    return m_copy.store(pathOf(target->name)) ? finish(*target) : failToSend();
}

// A line that breaks can cut a listing, while the server says that it has sent all. So a name that looks free is asked for.
bool FtpUpload::isHidden(const Target &target)
{
    if (mayReplace() || m_copy.isFolder())
        return false;
    const std::optional<qint64> size = m_server.sizeOf(pathOf(target.name));
    if (size == FtpItem::unknownSize)
        return false;
    if (size)
        m_hiddenNames.insert(pathOf(target.name));
    return true;
}

bool FtpUpload::finish(const Target &target)
{
    m_name = target.name;
    if (target.warning)
        warn(target.warning, m_name);
    if (!target.isOutdated)
        m_names.noteJob(placeOf(m_name), thisJob());
    return true;
}

// Names

// Follows the element's rule for names that are taken. Why there is no name for the job is logged.
std::optional<FtpUpload::Target> FtpUpload::findTarget()
{
    if (!stripsPrefix())
        return findUniqueName();
    const QString rule = ruleForDuplicates();
    const QString name = strippedName();
    std::optional<Target> target = lookAt(name);
    if (!target || !target->isTaken)
        return target;
    if (rule == XMLValues::OVERWRITE) {
        target->isOutdated = isLaterJobAt(name);
        target->warning =
            target->isOutdated
                ? "A job that came later has the name '%1' on the FTP site already and is not replaced"
                : "A file or a folder with the same name existed on the FTP site and has been overwritten by the new file '%1'";
        return target;
    }
    target.reset();
    if (rule == XMLValues::KEEPUNIQNAME)
        return findFreeName(
            uniqueName(), 1,
            "A file or a folder with the same name exists on the FTP site. The new file '%1' preserves the unique "
            "name prefix");
    if (rule == XMLValues::ADDVERSIONNUM)
        return findFreeName(name, 2,
                            "A file or a folder with the same name exists on the FTP site. The new file '%1' got the version "
                            "number");
    m_run.log().log(LogType::Error,
                    rule == XMLValues::FAIL
                        ? u"Can't upload. A file or a folder with the same name already exists on the FTP site"_s
                        : u"Unsupported strip unique name option"_s,
                    readableRemotePath(name), LogWeight::Decisive);
    return std::nullopt;
}

// Nobody else uses this name, so a folder that has it can only be what an earlier attempt has left.
std::optional<FtpUpload::Target> FtpUpload::findUniqueName()
{
    Target target{.name = uniqueName(), .alone = takeName(uniqueName())};
    if (!target.alone)
        return std::nullopt;
    target.isTaken = m_copy.isFolder() && m_server.isDirExists(pathOf(target.name));
    if (target.isTaken)
        target.warning = "A folder with name '%1' already existed on the FTP server and has been deleted";
    return target;
}

// Version 1 is the name itself. What the listing shows is passed over without a question of its own.
std::optional<FtpUpload::Target> FtpUpload::findFreeName(const QString &name, int version, const char *warning)
{
    QList<FtpItem> items;
    QSet<QString> listed;
    if (m_server.listDir(m_folder, items)) {
        for (const FtpItem &item : std::as_const(items))
            listed.insert(item.name);
    }
    const QFileInfo first(name);
    const QString suffix = first.suffix().isEmpty() ? QString() : u'.' + first.suffix();
    for (;; ++version) {
        const QString candidate = version == 1 ? name : first.completeBaseName() + QString::number(version) + suffix;
        if (listed.contains(candidate))
            continue;
        std::optional<Target> target = lookAt(candidate);
        if (!target)
            return std::nullopt;
        target->warning = warning;
        if (!target->isTaken)
            return target;
    }
}

std::optional<FtpUpload::Target> FtpUpload::lookAt(const QString &name)
{
    Target target{.name = name, .alone = takeName(name)};
    if (!target.alone)
        return std::nullopt;
    const std::optional<bool> isTaken = m_hiddenNames.contains(pathOf(name)) ? true : exists(pathOf(name));
    if (!isTaken) {
        fail(cannotUploadText, m_server.getLastError());
        return std::nullopt;
    }
    target.isTaken = *isTaken;
    return target;
}

Lease FtpUpload::takeName(const QString &name)
{
    Lease alone = m_names.take(placeOf(name), m_run.stopToken());
    m_isNameBusy = !alone && !m_run.stopToken().stop_requested();
    return alone;
}

// Nothing is returned when the server does not tell. A file also finds its name taken by a folder, and the other way round,
// unless it is to replace what is there.
std::optional<bool> FtpUpload::exists(const QString &path)
{
    const bool replaces = ruleForDuplicates() == XMLValues::OVERWRITE;
    if (m_copy.isFolder()) {
        const bool found = m_server.isDirExists(path);
        if (!found && !m_server.wasRefused())
            return std::nullopt;
        return found || (!replaces && m_server.isFileExists(path));
    }
    bool failed = false;
    const bool found = m_server.isFileExists(path, &failed);
    // An upload-only account may not list. That does not matter when the file is to be replaced anyway.
    const bool doesNotMatter = m_server.wasRefused() && replaces;
    if (failed && !doesNotMatter)
        return std::nullopt;
    return found || (!replaces && m_server.isDirExists(path));
}

// A small corrected job overtakes the large one that it corrects.
bool FtpUpload::isLaterJobAt(const QString &name)
{
    const std::optional<NamedJob> last = m_names.lastJobAt(placeOf(name));
    const bool isLater = last && last->arrival > thisJob().arrival;
    return isLater && (m_copy.isFolder() || m_server.sizeOf(pathOf(name)) == last->bytes);
}

NamedJob FtpUpload::thisJob() const
{
    return {.arrival = m_run.ticket().getArrivalStamp(), .bytes = m_copy.isFolder() ? 0 : QFileInfo(m_run.jobPath()).size()};
}

// A job that is to replace whatever has its name needs no note.
bool FtpUpload::notePlace(const QString &name, bool beginsThere)
{
    if (mayReplace())
        return true;
    JobStep step = m_run.step();
    IJT &ticket = step.keepJob();
    IJTAction action = ticket.getActiveAction();
    action.setProperty(placeProperty, pathOf(name));
    action.setProperty(beginsThereProperty, beginsThere ? u"Yes"_s : QString());
    ticket.setActiveAction(action);
    return step.commit(m_run.log()) || fail(cannotUploadText, u"The job's ticket can't be saved"_s);
}

bool FtpUpload::mayReplace() const
{
    return !stripsPrefix() || ruleForDuplicates() == XMLValues::OVERWRITE;
}

bool FtpUpload::stripsPrefix() const
{
    return m_run.element().getFieldAsBool(XMLKey::STRIPUNIKNAME);
}

QString FtpUpload::ruleForDuplicates() const
{
    return m_run.element().getFieldAsString(XMLKey::DUPLICATELOGIC);
}

QString FtpUpload::uniqueName() const
{
    return remoteName(QFileInfo(m_run.jobPath()).fileName());
}

// Where jobs replace each other, those whose names the server had to make equal are kept apart. Spellings of accents are not.
QString FtpUpload::strippedName() const
{
    const QString name = JobName::fileNameWithoutPrefix(QFileInfo(m_run.jobPath()).fileName());
    if (ruleForDuplicates() != XMLValues::OVERWRITE)
        return remoteName(name);
    return remoteName(JobName::keepDistinct(name, m_run.ticket().getOriginalName()).normalized(QString::NormalizationForm_C));
}

QString FtpUpload::remoteName(const QString &name) const
{
    return toRemoteName(m_copy.isFolder() ? sanitizeFileName(name) : name);
}

// "cover.pdf.1f0c93ab.part": no other job has it, not even one of another server, and this one has the same at each attempt.
QString FtpUpload::partName() const
{
    constexpr int idLength = 8;
    const QString name = JobName::fileNameWithoutPrefix(QFileInfo(m_run.jobPath()).fileName());
    const QString id = QString::fromLatin1(sendingIdOf(m_run).first(idLength));
    return remoteName(shortenName(name, longestNameBeforePart)) + u'.' + id + FtpManager::partSuffix;
}

QString FtpUpload::pathOf(const QString &name) const
{
    return FtpManager::childPath(m_folder, name);
}

// On a Windows server, "A.PDF" and "a.pdf" are one file.
QString FtpUpload::placeOf(const QString &name) const
{
    return QString(m_access.server + u':' + QString::number(m_access.port) + pathOf(name)).toLower();
}

QString FtpUpload::account() const
{
    return m_access.login + u'@' + m_access.server + u':' + QString::number(m_access.port);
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
