#include "server/transfer/ftp_upload.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/text/name_text.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "server/transfer/ftp_access.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;

// In the stored ticket, the action of this element says where the job is being put. The next element has an action of its own.
static const QString placeProperty = u"RemotePath"_s;

// FTP commands can't hold them, and a folder from a Mac often has a file named "Icon" and a carriage return.
static QString withoutControlCharacters(QString name)
{
    for (QChar &character : name) {
        if (character < u' ')
            character = u'_';
    }
    return name;
}

FtpUpload::FtpUpload(JobRun &run, const FtpAccess &access, RemoteNames &names)
    : m_run(run), m_access(access), m_names(names), m_stopped(run.stopToken(), [this] { m_server.abort(); }),
      m_isFolder(QFileInfo(run.jobPath()).isDir())
{
    m_server.setLogInterface(run.log().shared_from_this());
}

bool FtpUpload::send()
{
    if (!logInForJob(m_server, m_access, FtpDirection::Send, m_run.log()))
        return false;
    m_run.log().log(LogType::Info, u"Logged in to FTP server %1"_s, m_access.server);
    if (!openFolder() || !findOwnCopy() || !(m_hasOwnCopy || chooseName()) || !notePlace())
        return false;
    m_server.setTransferSize(FileHandler::getByteCount(m_run.jobPath()));
    if (m_isFolder)
        return sendFolder();
    return sendFile();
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
        return fail("Can't create directory on the FTP server; error message: %1");
    if (created)
        m_run.log().log(LogType::Info, u"Remote directory '%1' has been created"_s, readableRemotePath(path));
    return true;
}

// When the server is killed, or the connection breaks after the last byte, nobody notes that the job has arrived. Its copy must
// then not be taken for somebody else's, nor a file that somebody has put there since for the copy.
bool FtpUpload::findOwnCopy()
{
    const auto stored = FileManager::instance().getFileIJTByPrefix(m_run.ticket().getJobId());
    const QString place = stored ? stored->getActiveAction().getProperty(placeProperty) : QString();
    const QString name = place.section(u'/', -1);
    if (name.isEmpty() || place != FtpManager::childPath(m_folder, name))
        return true;
    if (!reserve(name))
        return false;
    const std::filesystem::path job = diskPath(m_run.jobPath());
    const std::optional<FtpLikeness> found = m_isFolder ? compareFolder(job, place) : compare(job, place);
    m_hasOwnCopy = found == FtpLikeness::Part || found == FtpLikeness::Whole;
    return found || fail("Can't upload the file; error message: %1");
}

std::optional<FtpLikeness> FtpUpload::compare(const std::filesystem::path &local, const QString &remote)
{
    const std::optional<FtpLikeness> found = m_server.compare(local, remote);
    if (found == FtpLikeness::Whole)
        m_arrived.insert(remote);
    return found;
}

// Only what the job would replace counts, since somebody may have added files.
std::optional<FtpLikeness> FtpUpload::compareFolder(const std::filesystem::path &local, const QString &remote)
{
    if (!m_server.isDirExists(remote))
        return m_server.wasRefused() ? std::optional(FtpLikeness::Missing) : std::nullopt;
    const auto content = contentOf(local);
    if (!content)
        return std::nullopt;
    for (const RemoteEntry &item : *content) {
        const QString path = FtpManager::childPath(remote, item.remoteName);
        const auto found = item.entry.isFolder() ? compareFolder(item.entry.path, path) : compare(item.entry.path, path);
        if (!found || found == FtpLikeness::Other)
            return found;
    }
    return FtpLikeness::Part;
}

// A job that is to replace whatever has its name needs no note.
bool FtpUpload::notePlace()
{
    const bool replacesAll =
        !m_run.element().getFieldAsBool(XMLKey::STRIPUNIKNAME) || ruleForDuplicates() == XMLValues::OVERWRITE;
    if (replacesAll || m_hasOwnCopy)
        return true;
    JobStep step = m_run.step();
    IJT &ticket = step.keepJob();
    IJTAction action = ticket.getActiveAction();
    action.setProperty(placeProperty, remotePath());
    ticket.setActiveAction(action);
    if (step.commit(m_run.log()))
        return true;
    m_localError = u"The job's ticket can't be saved"_s;
    return fail("Can't upload the file; error message: %1");
}

bool FtpUpload::chooseName()
{
    const QString own = QFileInfo(m_run.jobPath()).fileName();
    const bool strips = m_run.element().getFieldAsBool(XMLKey::STRIPUNIKNAME);
    const QString name = strips ? JobName::fileNameWithoutPrefix(own) : own;
    if (!reserve(toRemoteName(m_isFolder ? sanitizeFileName(name) : name)))
        return false;
    if (!strips)
        return true;
    const std::optional<bool> isTaken = exists();
    if (!isTaken)
        return fail("Can't upload the file; error message: %1");
    return !*isTaken || resolveDuplicate();
}

bool FtpUpload::reserve(const QString &name)
{
    m_name = name;
    m_reserved.release();
    // On a Windows server, "A.PDF" and "a.pdf" are one file.
    const QString place = m_access.server + u':' + QString::number(m_access.port) + remotePath();
    m_reserved = m_names.take(place.toLower(), m_run.stopToken());
    return bool(m_reserved);
}

// Nothing is returned when the server does not tell. A file also finds its name taken by a folder, and the other way round,
// unless it is to replace what is there.
std::optional<bool> FtpUpload::exists()
{
    const bool replaces = ruleForDuplicates() == XMLValues::OVERWRITE;
    if (m_isFolder) {
        const bool found = m_server.isDirExists(remotePath());
        if (!found && !m_server.wasRefused())
            return std::nullopt;
        return found || (!replaces && m_server.isFileExists(remotePath()));
    }
    bool failed = false;
    const bool found = m_server.isFileExists(remotePath(), &failed);
    // An upload-only account may not list. That does not matter when the file is to be replaced anyway.
    const bool doesNotMatter = m_server.wasRefused() && replaces;
    if (failed && !doesNotMatter)
        return std::nullopt;
    return found || (!replaces && m_server.isDirExists(remotePath()));
}

QString FtpUpload::ruleForDuplicates() const
{
    return m_run.element().getFieldAsString(XMLKey::DUPLICATELOGIC);
}

bool FtpUpload::resolveDuplicate()
{
    const QString rule = ruleForDuplicates();
    if (rule == XMLValues::OVERWRITE) {
        // A file is replaced by the upload itself, once the new one is complete.
        if (m_isFolder && !m_server.removeTree(remotePath()))
            return fail("Can't upload the file; error message: %1");
        return warn("A file or a folder with the same name existed on the FTP site and has been overwritten by the new file '%1'",
                    m_name);
    }
    if (rule == XMLValues::KEEPUNIQNAME) {
        const QString own = QFileInfo(m_run.jobPath()).fileName();
        return reserve(toRemoteName(m_isFolder ? sanitizeFileName(own) : own)) &&
               warn("A file or a folder with the same name exists on the FTP site. The new file '%1' preserves the unique name "
                    "prefix",
                    m_name);
    }
    if (rule == XMLValues::ADDVERSIONNUM)
        return addVersionNumber() &&
               warn("A file or a folder with the same name exists on the FTP site. The new file '%1' got the version number",
                    m_name);
    m_run.log().log(LogType::Error,
                    rule == XMLValues::FAIL
                        ? u"Can't upload. A file or a folder with the same name already exists on the FTP site"_s
                        : u"Unsupported strip unique name option"_s,
                    readableRemotePath(m_name), LogWeight::Decisive);
    return false;
}

bool FtpUpload::addVersionNumber()
{
    const QFileInfo first(m_name);
    const QString suffix = first.suffix().isEmpty() ? QString() : u'.' + first.suffix();
    for (int version = 2;; ++version) {
        if (!reserve(first.completeBaseName() + QString::number(version) + suffix))
            return false;
        const std::optional<bool> isTaken = exists();
        if (!isTaken)
            return fail("Can't upload the file; error message: %1");
        if (!*isTaken)
            return true;
    }
}

bool FtpUpload::sendFile()
{
    m_run.log().log(LogType::Progress, u"Started uploading file '%1'..."_s, m_run.jobPath());
    const bool isSent = put(diskPath(m_run.jobPath()), m_folder, m_name);
    if (!m_server.leftBehind().isEmpty())
        warn("Can't remove file '%1' on FTP server", m_server.leftBehind());
    if (!isSent)
        return fail("Failed to upload file to the FTP server; error message: %1");
    m_run.log().log(LogType::Info, u"Finished uploading file '%1'"_s, m_run.jobPath());
    return true;
}

// A folder of this name can only be what an earlier attempt has left: names without prefix were looked for before. Where the
// name was free at first, somebody may have added files since, so they stay.
bool FtpUpload::sendFolder()
{
    m_run.log().log(LogType::Progress, u"Started uploading folder '%1'..."_s, m_run.jobPath());
    bool existed = false;
    const bool isMade = m_server.checkAndMakeDir(remotePath(), !m_hasOwnCopy, &existed);
    if (isMade && existed && !m_hasOwnCopy)
        warn("A folder with name '%1' already existed on the FTP server and has been deleted", m_name);
    if (!isMade || !sendContent(diskPath(m_run.jobPath()), remotePath())) {
        fail("Failed to upload folder to the FTP server; error message: %1");
        if (isMade && !m_hasOwnCopy)
            removeRemains();
        else if (isMade)
            warn("Folder '%1' on the FTP server is not complete", m_name);
        return false;
    }
    m_run.log().log(LogType::Info, u"Finished uploading folder '%1'"_s, m_run.jobPath());
    return true;
}

std::optional<std::vector<FtpUpload::RemoteEntry>> FtpUpload::contentOf(const std::filesystem::path &folder)
{
    const auto entries = listFolder(folder);
    if (!entries) {
        m_localError = u"Can't read folder '%1'"_s.arg(QString::fromStdString(folder.string()));
        return std::nullopt;
    }
    std::vector<RemoteEntry> content;
    QSet<QString> names; // Names in two encodings can read the same.
    for (const FolderEntry &entry : *entries) {
        const QString wanted = entry.isFolder() ? sanitizeFileName(entry.name) : withoutControlCharacters(entry.name);
        QString name = wanted;
        for (int number = 2; names.contains(name); ++number)
            name = numberedName(wanted, number);
        names.insert(name);
        content.push_back({entry, toRemoteName(name)});
    }
    return content;
}

bool FtpUpload::sendContent(const std::filesystem::path &local, const QString &remote)
{
    const auto content = contentOf(local);
    return content && std::ranges::all_of(*content, [&](const RemoteEntry &item) { return sendEntry(item, remote); });
}

bool FtpUpload::sendEntry(const RemoteEntry &item, const QString &remoteFolder)
{
    if (!item.entry.isFolder())
        return put(item.entry.path, remoteFolder, item.remoteName);
    const QString path = FtpManager::childPath(remoteFolder, item.remoteName);
    return m_server.checkAndMakeDir(path) && sendContent(item.entry.path, path);
}

bool FtpUpload::put(const std::filesystem::path &local, const QString &remoteFolder, const QString &name)
{
    return m_arrived.contains(FtpManager::childPath(remoteFolder, name)) || m_server.put(local, remoteFolder, name);
}

// This takes a connection of its own, since the upload's was aborted or has failed.
void FtpUpload::removeRemains()
{
    FtpManager server;
    const auto loginFailure = logInToFtp(server, m_access, FtpDirection::Send);
    if (loginFailure || !server.removeTree(remotePath()))
        warn("Can't remove folder '%1' on FTP server", m_name);
}

QString FtpUpload::remotePath() const
{
    return FtpManager::childPath(m_folder, m_name);
}

bool FtpUpload::fail(const char *text)
{
    if (!m_server.isAborted())
        m_run.log().log(LogType::Error, QLatin1String(text), m_localError.isEmpty() ? m_server.getLastError() : m_localError,
                        LogWeight::Decisive);
    return false;
}

bool FtpUpload::warn(const char *text, const QString &name)
{
    m_run.log().log(LogType::Warning, QLatin1String(text), readableRemotePath(name));
    return true;
}
