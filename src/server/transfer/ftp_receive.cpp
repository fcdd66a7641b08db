#include "server/transfer/ftp_receive.h"

#include "env/xml_key.h"
#include "server/settings/ostrel_settings.h"
#include "server/transfer/ftp_access.h"
#include "server/transfer/ftp_download.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

// The ticket itself names the item as people read it.
static QString remotePathOf(const IJT &ticket)
{
    return ticket.getActiveAction().getProperty(XMLKey::SOURCEFILENAME);
}

FTPReceive::FTPReceive(const OstrelSettings &settings, SilentSites &silentSites, FindFolder findFolder)
    : BuiltInTool("FTPReceive", "FTP receive", TaskCategory::FileTransfer), m_settings(settings), m_silentSites(silentSites),
      m_findFolder(std::move(findFolder))
{
}

// The items of a folder that hangs would soon keep all connections to the site. So such folders share one.
Needs FTPReceive::needs(const FlowObject &element, const IJT *ticket) const
{
    Needs needs = needsOfFtp(element, ticket);
    const auto folder = ticket ? m_findFolder(ticket->getFlowId(), element.getId()) : nullptr;
    if (folder && folder->isSilent(remotePathOf(*ticket)))
        needs << Need{.name = "silent folders of "_L1 + folder->getUrl().host(), .scope = Need::Scope::Job};
    return needs;
}

// A size that the server doesn't tell counts as small.
std::optional<qint64> FTPReceive::remoteSizeOf(const IJT &job) const
{
    const auto folder = m_findFolder(job.getFlowId(), job.getActiveAction().elementId());
    return folder ? folder->getItemSize(remotePathOf(job)).value_or(0) : 0;
}

// The result is always Finalize: until the item is fetched there is no job that could fail, and the next scan finds the item
// again.
JobResult FTPReceive::executeJobImpl(JobRun &run)
{
    run.log().log(LogType::Progress, u"Preparing for downloading file or folder from FTP..."_s);
    const auto folder = m_findFolder(run.flow().getId(), run.elementId());
    if (!folder) {
        run.log().log(LogType::Error, u"Can't find FTP folder"_s, LogWeight::Decisive);
        return JobResult::Finalize;
    }
    const Lease unmark([&] { folder->setUnmarked(run.jobPath()); });
    FtpDownload(run, *folder, ftpAccessOf(run.element(), *m_settings.values(), m_silentSites)).run();
    return JobResult::Finalize;
}
