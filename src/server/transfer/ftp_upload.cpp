#include "server/transfer/ftp_upload.h"

#include "corekit/files/file_handler.h"
#include "corekit/text/name_text.h"
#include "server/transfer/ftp_access.h"

#include <QDir>
#include <QFileInfo>

using namespace ZECore;

namespace {

QString below(const QString &folder, const QString &name)
{
    return folder.endsWith(u'/') ? folder + name : folder + u'/' + name;
}

} // namespace

FtpUpload::FtpUpload(JobRun &run, const FtpAccess &access, RemoteNames &names)
    : m_run(run), m_access(access), m_names(names), m_stopped(run.stopToken(), [this] { m_server.abort(); }),
      m_isFolder(QFileInfo(run.jobPath()).isDir())
{
    m_server.setLogInterface(run.log().shared_from_this());
}

bool FtpUpload::send()
{
    if (!logInToFtp(m_server, m_access, m_run.log()))
        return false;
    m_run.log().log(LogType::Info, QStringLiteral("Logged in to FTP server %1"), m_access.server);
    if (!openFolder() || !chooseName())
        return false;
    m_server.setTransferSize(FileHandler::getByteCount(m_run.jobPath()));
    return m_isFolder ? sendFolder() : sendFile();
}

// The folder itself, then the wanted levels of the job's location.
bool FtpUpload::openFolder()
{
    const QString directory = FileHandler::splitOffSlashesFromPath(m_access.directory);
    m_folder =
        below(m_access.directory.startsWith(u"//") ? QStringLiteral("//") : m_server.requestAbsoluteRemotePath(), directory);
    if (!makeFolder(m_folder))
        return false;
    const int levels = std::max(0, m_run.element().getFieldAsInt(QStringLiteral("SubfolderLevels")));
    for (const QString &level : m_run.ticket().getLocationPath().split(u'/', Qt::SkipEmptyParts).mid(0, levels)) {
        m_folder = below(m_folder, toRemoteName(level));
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
        m_run.log().log(LogType::Info, QStringLiteral("Remote directory '%1' has been created"), readableRemotePath(path));
    return true;
}

bool FtpUpload::chooseName()
{
    const QString own = QFileInfo(m_run.jobPath()).fileName();
    const bool strips = m_run.element().getFieldAsBool(QStringLiteral("StripUnikName"));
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
    m_reserved = m_names.take(m_access.server.toLower() + u':' + QString::number(m_access.port) + place(), m_run.stopToken());
    return bool(m_reserved);
}

std::optional<bool> FtpUpload::exists()
{
    bool failed = false;
    const bool found = m_isFolder ? m_server.isDirExists(place()) : m_server.isFileExists(place(), &failed);
    if (m_isFolder)
        failed = !found && !m_server.wasRefused();
    return failed || m_server.isAborted() ? std::nullopt : std::optional(found);
}

bool FtpUpload::resolveDuplicate()
{
    const QString rule = m_run.element().getFieldAsString(QStringLiteral("DuplicateLogic"));
    if (rule == u"Overwrite") {
        if (!(m_isFolder ? m_server.removeTree(place()) : m_server.del(place())))
            return fail("Can't upload the file; error message: %1");
        return warn("A file or a folder with the same name existed on the FTP site and has been overwritten by the new file '%1'",
                    m_name);
    }
    if (rule == u"Keep unique name") {
        const QString own = QFileInfo(m_run.jobPath()).fileName();
        return reserve(toRemoteName(m_isFolder ? sanitizeFileName(own) : own)) &&
               warn("A file or a folder with the same name exists on the FTP site. The new file '%1' preserves the unique name "
                    "prefix",
                    m_name);
    }
    if (rule == u"Add version number")
        return addVersionNumber() &&
               warn("A file or a folder with the same name exists on the FTP site. The new file '%1' got the version number",
                    m_name);
    m_run.log().log(LogType::Error,
                    rule == u"Fail"
                        ? QStringLiteral("Can't upload. A file or a folder with the same name already exists on the FTP site")
                        : QStringLiteral("Unsupported strip unique name option"),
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
    m_run.log().log(LogType::Progress, QStringLiteral("Started uploading file '%1'..."), m_run.jobPath());
    if (!m_server.put(m_run.jobPath(), m_folder, m_name, m_path))
        return fail("Failed to upload file to the FTP server; error message: %1");
    m_run.log().log(LogType::Info, QStringLiteral("Finished uploading file '%1'"), m_run.jobPath());
    return true;
}

// A folder of this name can only be what an earlier attempt has left: names without prefix were looked for before.
bool FtpUpload::sendFolder()
{
    m_run.log().log(LogType::Progress, QStringLiteral("Started uploading folder '%1'..."), m_run.jobPath());
    bool existed = false;
    const bool isMade = m_server.checkAndMakeDir(place(), true, &existed);
    if (isMade && existed)
        warn("A folder with name '%1' already existed on the FTP server and has been deleted", m_name);
    if (!isMade || !sendContent(m_run.jobPath(), place())) {
        fail("Failed to upload folder to the FTP server; error message: %1");
        if (isMade)
            removeRemains();
        return false;
    }
    m_path = place();
    m_run.log().log(LogType::Info, QStringLiteral("Finished uploading folder '%1'"), m_run.jobPath());
    return true;
}

// Links are not followed: they may lead out of the job.
bool FtpUpload::sendContent(const QString &local, const QString &remote)
{
    const auto all = QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot | QDir::NoSymLinks;
    for (const QFileInfo &entry : QDir(local).entryInfoList(all)) {
        const QString name = toRemoteName(entry.fileName());
        QString path;
        const bool isSent =
            entry.isDir() ? m_server.checkAndMakeDir(below(remote, name)) && sendContent(entry.filePath(), below(remote, name))
                          : m_server.put(entry.filePath(), remote, name, path);
        if (!isSent)
            return false;
    }
    return true;
}

// On a connection of its own: this one was aborted, or is what failed.
void FtpUpload::removeRemains()
{
    FtpManager server;
    server.setPassive(m_access.passive);
    const bool isGone = server.setProxySettings(m_access.proxyHost, m_access.proxyType, m_access.proxyUser,
                                                m_access.proxyPassword, m_access.proxyPort) &&
                        server.connectToHost(m_access.server, m_access.port) && server.login(m_access.login, m_access.password) &&
                        server.removeTree(place());
    if (!isGone)
        warn("Can't remove folder '%1' on FTP server", m_name);
}

QString FtpUpload::place() const
{
    return below(m_folder, m_name);
}

bool FtpUpload::fail(const char *text)
{
    if (!m_server.isAborted())
        m_run.log().log(LogType::Error, QLatin1String(text), m_server.getLastError(), LogWeight::Decisive);
    return false;
}

bool FtpUpload::warn(const char *text, const QString &name)
{
    m_run.log().log(LogType::Warning, QLatin1String(text), readableRemotePath(name));
    return true;
}
