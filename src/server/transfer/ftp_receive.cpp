#include "server/transfer/ftp_receive.h"

#include "server/settings/ostrel_settings.h"
#include "server/transfer/ftp_access.h"
#include "server/transfer/ftp_download.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

FTPReceive::FTPReceive(const OstrelSettings &settings, SilentSites &silentSites, FindFolder findFolder)
    : BuiltInTool("FTPReceive", "FTP receive", TaskCategory::FileTransfer), m_settings(settings), m_silentSites(silentSites),
      m_findFolder(std::move(findFolder))
{
}

Needs FTPReceive::needs(const FlowObject &element, const IJT *ticket) const
{
    return needsOfFtp(element, ticket);
}

// A size that the server doesn't tell counts as small.
std::optional<qint64> FTPReceive::remoteSizeOf(const IJT &job) const
{
    const auto folder = m_findFolder(job.getFlowId(), job.getActiveAction().elementId());
    return folder ? folder->getItemSize(job.getActiveFileName()).value_or(0) : 0;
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
