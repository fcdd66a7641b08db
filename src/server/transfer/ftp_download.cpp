#include "server/transfer/ftp_download.h"

#include "corekit/files/file_handler.h"
#include "corekit/problems/problem_managers.h"
#include "corekit/text/name_text.h"
#include "server/tools/dismantle_job.h"
#include "server/transfer/ftp_access.h"

#include <QDir>
#include <QUrl>

using namespace ZECore;

namespace {

QString locationOf(const FlowObject &element, const QString &place)
{
    const QString name = element.getFieldAsBool(QStringLiteral("IncludeFTPName"))
                             ? u'/' + JobName::fixupUnallowedSymbols(element.getName())
                             : QString();
    return name + hierarchyOf(place, element.getFieldAsInt(QStringLiteral("IncludeSubfolderLevels")),
                              element.getFieldAsBool(QStringLiteral("SaveTopSubfolders")));
}

// What the element knows for everybody, and for each folder on the job's way.
QList<EmailInfo> emailInfoFor(const FlowObject &element, const QString &place, const IJT &ticket, ILogInterface &log)
{
    QStringList keys =
        readableRemotePath(element.getFieldAsString(QStringLiteral("FTPDirectory"))).split(u'/', Qt::SkipEmptyParts);
    keys = keys.last(std::min<qsizetype>(1, keys.size())) + place.split(u'/', Qt::SkipEmptyParts);
    keys.last() = QStringLiteral("<all>"); // instead of the job itself
    QList<EmailInfo> found;
    for (const QString &key : std::as_const(keys))
        found += element.getEmailInfoFromMap(key, &ticket, &log);
    return found;
}

} // namespace

QString placeBelow(const QString &watchedFolder, const QString &remotePath)
{
    const QString folder = FileHandler::splitOffSlashesFromPath(watchedFolder);
    const QString path = FileHandler::splitOffSlashesFromPath(remotePath).mid(folder.size());
    return u'/' + FileHandler::splitOffSlashesFromPath(readableRemotePath(path));
}

FtpDownload::FtpDownload(JobRun &run, FtpWatchFolder &folder, const FtpAccess &access)
    : run_(run), folder_(folder), access_(access), remote_(run.jobPath()), isFolder_(folder.isDir(remote_)),
      size_(folder.getItemSize(remote_).value_or(0)), modified_(folder.getItemLastModified(remote_)),
      stopped_(run.stopToken(), [this] { server_.abort(); })
{
    server_.setLogInterface(run.log().shared_from_this());
}

bool FtpDownload::takeItem()
{
    return logInToFtp(server_, access_, run_.log()) && fetch() && handOver();
}

bool FtpDownload::fetch()
{
    run_.log().log(LogType::Info, QStringLiteral("Connected to FTP server %1"), access_.server);
    run_.log().log(LogType::Progress,
                   isFolder_ ? QStringLiteral("Started downloading folder '%1'...")
                             : QStringLiteral("Started downloading file '%1'..."),
                   readableRemotePath(remote_));
    server_.setTransferSize(size_);
    const bool isHere =
        isFolder_ ? fetchFolder(remote_, run_.workFolder(), local_) : server_.get(remote_, run_.workFolder(), local_);
    if (isHere && isComplete())
        return true;
    if (!server_.isAborted()) {
        LogMessage failure = record(LogType::Error, "Can't download file '%4'; error message: %1",
                                    "Can't download folder '%4'; error message: %1");
        failure.argument = isHere ? QStringLiteral("It is being changed on the server") : server_.getLastError();
        run_.log().log(failure, LogWeight::Decisive);
    }
    return false;
}

bool FtpDownload::fetchFolder(const QString &remote, const QString &parent, QString &local)
{
    QList<FtpItem> items;
    local = parent + u'/' + sanitizeNameKeepTail(readableRemotePath(remote.section(u'/', -1)));
    if (!QDir().mkdir(local) || !server_.listDir(remote, items))
        return false;
    for (const FtpItem &item : items) {
        const QString path = remote + u'/' + item.name;
        QString fetched;
        if (!(item.isDir ? fetchFolder(path, local, fetched) : server_.get(path, local, fetched)))
            return false;
    }
    return true;
}

// Somebody may have begun to send it anew: what is here then is neither the old file nor the new one.
bool FtpDownload::isComplete() const
{
    return !access_.binary || size_ < 0 || FileHandler::getByteCount(local_) == size_;
}

// One step: afterwards the job is ours, and the list knows it.
bool FtpDownload::handOver()
{
    const FlowObject element = run_.element();
    const QString place = placeBelow(folder_.getFolder(), remote_);
    JobStep step = run_.step();
    IJT &ticket = step.putJob(local_, folder_.getDownloadFolder());
    ticket.setState(IJTState::New);
    QUrl origin = folder_.getUrl();
    origin.setPath(u'/' + FileHandler::splitOffSlashesFromPath(readableRemotePath(remote_)));
    ticket.addOccurrence({.type = QStringLiteral("Produced"),
                          .module = QStringLiteral("FTPReceive"),
                          .flow = run_.flow().getFlowName(),
                          .element = element.getName(),
                          .elementId = element.getId(),
                          .origin = origin.toString()});
    if (element.getFieldAsBool(QStringLiteral("AttachHierarchyInfo")))
        ticket.setLocationPath(locationOf(element, place));
    ticket.addEmailInfo(emailInfoFor(element, place, ticket, run_.log()));
    ticket.setOriginalPath(place);
    step.takeOriginal(folder_.getLeaveOriginals(), remote_, modified_, size_);
    if (step.commit(run_.log()))
        return true;
    const QFileInfo target(ticket.getActiveFileName());
    run_.log().log({.type = LogType::Error,
                    .text = QStringLiteral("Can't rename file '%1' to '%4' in folder '%3'"),
                    .argument = QFileInfo(local_).fileName(),
                    .outfolder = target.path(),
                    .outfile = target.fileName()},
                   LogWeight::Decisive);
    return false;
}

void FtpDownload::removeOriginal()
{
    if (!folder_.leavesOriginals()) {
        if (folder_.removeOriginal(server_, remote_, isFolder_)) {
            run_.log().log(record(LogType::Info, "Removed file '%4' on FTP server", "Removed folder '%4' on FTP server"));
        } else {
            LogMessage trouble = record(LogType::Warning, "Can't remove file '%4' on FTP server; error message: %1",
                                        "Can't remove folder '%4' on FTP server; error message: %1");
            trouble.argument = server_.getLastError();
            run_.log().log(trouble);
        }
    }
    run_.log().log(record(LogType::Info, "Finished downloading file '%4'", "Finished downloading folder '%4'"));
}

void FtpDownload::reportFailure()
{
    if (run_.stopToken().stop_requested())
        run_.log().log(LogType::Info, QStringLiteral("FTP receive was aborted"));
    if (run_.stopToken().stop_requested() && !run_.isTimeOver())
        return;
    const LogMessage reason = run_.log().lastRecord();
    ProblemTransferManager::instance().addProblemObject(
        run_.flow().getId(), QStringLiteral("FTPReceive"), run_.elementId(), run_.log().moduleName(),
        {.jobPath = readableRemotePath(remote_),
         .message = QString(reason.text).replace(QStringLiteral("%1"), reason.argument),
         .logMessage = reason});
}

LogMessage FtpDownload::record(LogType type, const char *fileText, const char *folderText) const
{
    return {.type = type, .text = QLatin1String(isFolder_ ? folderText : fileText), .outfile = readableRemotePath(remote_)};
}
