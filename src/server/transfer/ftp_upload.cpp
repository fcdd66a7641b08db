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
    : run_(run), access_(access), names_(names), stopped_(run.stopToken(), [this] { server_.abort(); }),
      isFolder_(QFileInfo(run.jobPath()).isDir())
{
    server_.setLogInterface(run.log().shared_from_this());
}

bool FtpUpload::send()
{
    if (!logInToFtp(server_, access_, run_.log()))
        return false;
    run_.log().log(LogType::Info, QStringLiteral("Logged in to FTP server %1"), access_.server);
    if (!openFolder() || !chooseName())
        return false;
    server_.setTransferSize(FileHandler::getByteCount(run_.jobPath()));
    return isFolder_ ? sendFolder() : sendFile();
}

// The folder itself, then the wanted levels of the job's location.
bool FtpUpload::openFolder()
{
    const QString directory = FileHandler::splitOffSlashesFromPath(access_.directory);
    folder_ = below(access_.directory.startsWith(u"//") ? QStringLiteral("//") : server_.requestAbsoluteRemotePath(), directory);
    if (!makeFolder(folder_))
        return false;
    const int levels = std::max(0, run_.element().getFieldAsInt(QStringLiteral("SubfolderLevels")));
    for (const QString &level : run_.ticket().getLocationPath().split(u'/', Qt::SkipEmptyParts).mid(0, levels)) {
        folder_ = below(folder_, toRemoteName(level));
        if (!makeFolder(folder_))
            return false;
    }
    return true;
}

bool FtpUpload::makeFolder(const QString &path)
{
    bool created = false;
    // Another job may have made it in the meantime.
    if (!server_.checkAndMakeDir(path, false, nullptr, &created) && !server_.isDirExists(path))
        return fail("Can't create directory on the FTP server; error message: %1");
    if (created)
        run_.log().log(LogType::Info, QStringLiteral("Remote directory '%1' has been created"), readableRemotePath(path));
    return true;
}

bool FtpUpload::chooseName()
{
    const QString own = QFileInfo(run_.jobPath()).fileName();
    const bool strips = run_.element().getFieldAsBool(QStringLiteral("StripUnikName"));
    const QString name = strips ? JobName::fileNameWithoutPrefix(own) : own;
    if (!reserve(toRemoteName(isFolder_ ? sanitizeFileName(name) : name)))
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
    name_ = name;
    reserved_.release();
    reserved_ = names_.take(access_.server.toLower() + u':' + QString::number(access_.port) + place(), run_.stopToken());
    return bool(reserved_);
}

std::optional<bool> FtpUpload::exists()
{
    bool failed = false;
    const bool found = isFolder_ ? server_.isDirExists(place()) : server_.isFileExists(place(), &failed);
    if (isFolder_)
        failed = !found && !server_.wasRefused();
    return failed || server_.isAborted() ? std::nullopt : std::optional(found);
}

bool FtpUpload::resolveDuplicate()
{
    const QString rule = run_.element().getFieldAsString(QStringLiteral("DuplicateLogic"));
    if (rule == u"Overwrite") {
        if (!(isFolder_ ? server_.removeTree(place()) : server_.del(place())))
            return fail("Can't upload the file; error message: %1");
        return warn("A file or a folder with the same name existed on the FTP site and has been overwritten by the new file '%1'",
                    name_);
    }
    if (rule == u"Keep unique name") {
        const QString own = QFileInfo(run_.jobPath()).fileName();
        return reserve(toRemoteName(isFolder_ ? sanitizeFileName(own) : own)) &&
               warn("A file or a folder with the same name exists on the FTP site. The new file '%1' preserves the unique name "
                    "prefix",
                    name_);
    }
    if (rule == u"Add version number")
        return addVersionNumber() &&
               warn("A file or a folder with the same name exists on the FTP site. The new file '%1' got the version number",
                    name_);
    run_.log().log(LogType::Error,
                   rule == u"Fail"
                       ? QStringLiteral("Can't upload. A file or a folder with the same name already exists on the FTP site")
                       : QStringLiteral("Unsupported strip unique name option"),
                   readableRemotePath(name_), LogWeight::Decisive);
    return false;
}

bool FtpUpload::addVersionNumber()
{
    const QFileInfo first(name_);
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
    run_.log().log(LogType::Progress, QStringLiteral("Started uploading file '%1'..."), run_.jobPath());
    if (!server_.put(run_.jobPath(), folder_, name_, path_))
        return fail("Failed to upload file to the FTP server; error message: %1");
    run_.log().log(LogType::Info, QStringLiteral("Finished uploading file '%1'"), run_.jobPath());
    return true;
}

// A folder of this name can only be what an earlier attempt has left: names without prefix were looked for before.
bool FtpUpload::sendFolder()
{
    run_.log().log(LogType::Progress, QStringLiteral("Started uploading folder '%1'..."), run_.jobPath());
    bool existed = false;
    const bool isMade = server_.checkAndMakeDir(place(), true, &existed);
    if (isMade && existed)
        warn("A folder with name '%1' already existed on the FTP server and has been deleted", name_);
    if (!isMade || !sendContent(run_.jobPath(), place())) {
        fail("Failed to upload folder to the FTP server; error message: %1");
        if (isMade)
            removeRemains();
        return false;
    }
    path_ = place();
    run_.log().log(LogType::Info, QStringLiteral("Finished uploading folder '%1'"), run_.jobPath());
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
            entry.isDir() ? server_.checkAndMakeDir(below(remote, name)) && sendContent(entry.filePath(), below(remote, name))
                          : server_.put(entry.filePath(), remote, name, path);
        if (!isSent)
            return false;
    }
    return true;
}

// On a connection of its own: this one was aborted, or is what failed.
void FtpUpload::removeRemains()
{
    FtpManager server;
    server.setPassive(access_.passive);
    const bool isGone = server.setProxySettings(access_.proxyHost, access_.proxyType, access_.proxyUser, access_.proxyPassword,
                                                access_.proxyPort) &&
                        server.connectToHost(access_.server, access_.port) && server.login(access_.login, access_.password) &&
                        server.removeTree(place());
    if (!isGone)
        warn("Can't remove folder '%1' on FTP server", name_);
}

QString FtpUpload::place() const
{
    return below(folder_, name_);
}

bool FtpUpload::fail(const char *text)
{
    if (!server_.isAborted())
        run_.log().log(LogType::Error, QLatin1String(text), server_.getLastError(), LogWeight::Decisive);
    return false;
}

bool FtpUpload::warn(const char *text, const QString &name)
{
    run_.log().log(LogType::Warning, QLatin1String(text), readableRemotePath(name));
    return true;
}
