#include "server/transfer/ftp_send.h"

#include "env/xml_key.h"
#include "server/settings/ostrel_settings.h"
#include "server/transfer/ftp_access.h"
#include "server/transfer/ftp_upload.h"
#include "server/transfer/sent_job.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

static bool leadsUpwards(const QString &directory)
{
    return QString(directory).replace(u'\\', u'/').split(u'/').contains(".."_L1);
}

FTPSend::FTPSend(const OstrelSettings &settings, SilentSites &silentSites)
    : BuiltInTool("FTPSend", "FTP send", TaskCategory::FileTransfer), m_settings(settings), m_silentSites(silentSites)
{
}

Needs FTPSend::needs(const FlowObject &element, const IJT *ticket) const
{
    return needsOfFtp(element, ticket);
}

JobResult FTPSend::executeJobImpl(JobRun &run)
{
    if (const auto earlier = earlierSending(run))
        return finishSending(run, *earlier);
    run.log().log(LogType::Progress, u"Preparing for uploading file or folder to FTP server..."_s);
    FtpAccess access = ftpAccessOf(run.element(), *m_settings.values(), m_silentSites, &run.ticket(), &run.log());
    access.triesSilentSite = NetworkToolsTrafficLightHelper::hasDataErrorConnection(run.flow(), run.elementId());
    // The job would go to the login folder.
    if (hasFailedExpression(run, XMLKey::FTPDIRECTORY, access.directory))
        return failSending(run);
    if (leadsUpwards(access.directory) && !run.element().getFieldAsString(XMLKey::FTPDIRECTORY).contains(".."_L1))
        return refuseJob(run, u"its values lead out of the FTP directory: '%1'"_s.arg(readableRemotePath(access.directory)));
    if (const auto refusal = refuseIncompleteJob(run))
        return *refusal;
    SentTo sent{.kind = u"FtpSend"_s,
                .server = access.server,
                .user = access.login,
                .port = access.port,
                .started = QDateTime::currentDateTime()};
    FtpUpload upload(run, access, m_names);
    if (upload.send()) {
        sent.target = readableRemotePath(upload.remotePath());
        sent.finished = QDateTime::currentDateTime();
        return finishSending(run, sent);
    }
    if (upload.isNameBusy())
        return JobResult::Suspend;
    if (!run.stopToken().stop_requested())
        return failSending(run);
    run.log().log(LogType::Info, u"FTP send was aborted"_s);
    return JobResult::Suspend;
}
