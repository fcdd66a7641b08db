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
    : m_run(run), m_folder(folder), m_access(access), m_remote(run.jobPath()), m_isFolder(folder.isDir(m_remote)),
      m_size(folder.getItemSize(m_remote).value_or(0)), m_modified(folder.getItemLastModified(m_remote)),
      m_stopped(run.stopToken(), [this] { m_server.abort(); })
{
    m_server.setLogInterface(run.log().shared_from_this());
}

bool FtpDownload::takeItem()
{
    return logInToFtp(m_server, m_access, m_run.log()) && fetch() && handOver();
}

bool FtpDownload::fetch()
{
    m_run.log().log(LogType::Info, QStringLiteral("Connected to FTP server %1"), m_access.server);
    m_run.log().log(LogType::Progress,
                    m_isFolder ? QStringLiteral("Started downloading folder '%1'...")
                               : QStringLiteral("Started downloading file '%1'..."),
                    readableRemotePath(m_remote));
    m_server.setTransferSize(m_size);
    const bool isHere =
        m_isFolder ? fetchFolder(m_remote, m_run.workFolder(), m_local) : m_server.get(m_remote, m_run.workFolder(), m_local);
    if (isHere && isComplete())
        return true;
    if (!m_server.isAborted()) {
        LogMessage failure = record(LogType::Error, "Can't download file '%4'; error message: %1",
                                    "Can't download folder '%4'; error message: %1");
        failure.argument = isHere ? QStringLiteral("It is being changed on the server") : m_server.getLastError();
        m_run.log().log(failure, LogWeight::Decisive);
    }
    return false;
}

bool FtpDownload::fetchFolder(const QString &remote, const QString &parent, QString &local)
{
    QList<FtpItem> items;
    local = parent + u'/' + sanitizeNameKeepTail(readableRemotePath(remote.section(u'/', -1)));
    if (!QDir().mkdir(local) || !m_server.listDir(remote, items))
        return false;
    for (const FtpItem &item : items) {
        const QString path = remote + u'/' + item.name;
        QString fetched;
        if (!(item.isDir ? fetchFolder(path, local, fetched) : m_server.get(path, local, fetched)))
            return false;
    }
    return true;
}

// Somebody may have begun to send it anew: what is here then is neither the old file nor the new one.
bool FtpDownload::isComplete() const
{
    return !m_access.binary || m_size < 0 || FileHandler::getByteCount(m_local) == m_size;
}

// One step: afterwards the job is ours, and the list knows it.
bool FtpDownload::handOver()
{
    const FlowObject element = m_run.element();
    const QString place = placeBelow(m_folder.getFolder(), m_remote);
    JobStep step = m_run.step();
    IJT &ticket = step.putJob(m_local, m_folder.getDownloadFolder());
    ticket.setState(IJTState::New);
    QUrl origin = m_folder.getUrl();
    origin.setPath(u'/' + FileHandler::splitOffSlashesFromPath(readableRemotePath(m_remote)));
    ticket.addOccurrence({.type = QStringLiteral("Produced"),
                          .module = QStringLiteral("FTPReceive"),
                          .flow = m_run.flow().getFlowName(),
                          .element = element.getName(),
                          .elementId = element.getId(),
                          .origin = origin.toString()});
    if (element.getFieldAsBool(QStringLiteral("AttachHierarchyInfo")))
        ticket.setLocationPath(locationOf(element, place));
    ticket.addEmailInfo(emailInfoFor(element, place, ticket, m_run.log()));
    ticket.setOriginalPath(place);
    step.takeOriginal(m_folder.getLeaveOriginals(), m_remote, m_modified, m_size);
    if (step.commit(m_run.log()))
        return true;
    const QFileInfo target(ticket.getActiveFileName());
    m_run.log().log({.type = LogType::Error,
                     .text = QStringLiteral("Can't rename file '%1' to '%4' in folder '%3'"),
                     .argument = QFileInfo(m_local).fileName(),
                     .outfolder = target.path(),
                     .outfile = target.fileName()},
                    LogWeight::Decisive);
    return false;
}

void FtpDownload::removeOriginal()
{
    if (!m_folder.leavesOriginals()) {
        if (m_folder.removeOriginal(m_server, m_remote, m_isFolder)) {
            m_run.log().log(record(LogType::Info, "Removed file '%4' on FTP server", "Removed folder '%4' on FTP server"));
        } else {
            LogMessage trouble = record(LogType::Warning, "Can't remove file '%4' on FTP server; error message: %1",
                                        "Can't remove folder '%4' on FTP server; error message: %1");
            trouble.argument = m_server.getLastError();
            m_run.log().log(trouble);
        }
    }
    m_run.log().log(record(LogType::Info, "Finished downloading file '%4'", "Finished downloading folder '%4'"));
}

void FtpDownload::reportFailure()
{
    if (m_run.stopToken().stop_requested())
        m_run.log().log(LogType::Info, QStringLiteral("FTP receive was aborted"));
    if (m_run.stopToken().stop_requested() && !m_run.isTimeOver())
        return;
    const LogMessage reason = m_run.log().lastRecord();
    ProblemTransferManager::instance().addProblemObject(
        m_run.flow().getId(), QStringLiteral("FTPReceive"), m_run.elementId(), m_run.log().moduleName(),
        {.jobPath = readableRemotePath(m_remote),
         .message = QString(reason.text).replace(QStringLiteral("%1"), reason.argument),
         .logMessage = reason});
}

LogMessage FtpDownload::record(LogType type, const char *fileText, const char *folderText) const
{
    return {.type = type, .text = QLatin1String(m_isFolder ? folderText : fileText), .outfile = readableRemotePath(m_remote)};
}
