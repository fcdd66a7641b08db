// The operations that send a job or its report to a client.
#include "server/remote_service/job_access.h"
#include "server/remote_service/remote_call.h"
#include "server/settings/settings_values.h"
#include "services/quillonH.h"

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace quillon {

namespace {

// Clients know these numbers.
enum DownloadType { DownloadJob = 0, DownloadReport = 1 };

// Empty unless the job waits at a checkpoint that the caller may use, and has what he asks for.
QString pathAtCheckpoint(const RemoteCall &call, const std::string &flowId, const std::string &checkpointId,
                         const std::string &jobId, int type)
{
    const std::optional<Checkpoint> checkpoint = call.checkpoint(flowId, checkpointId);
    const std::optional<IJT> ticket = checkpoint ? checkpoint->waitingJob(fromWire(jobId)) : std::nullopt;
    if (ticket && type == DownloadJob)
        return ticket->getActiveFileName();
    if (ticket && type == DownloadReport)
        return checkpoint->getReportPath(*ticket);
    return {};
}

// Empty unless the caller may see the job and it is at rest.
QString pathAnywhere(const RemoteCall &call, const QString &jobId)
{
    if (!maySeeJob(call.parts().jobDb, call.user(), jobId))
        return {};
    if (FileManager::instance().isClaimed(jobId)) {
        log_debug(u"Job is being processed by Server. Can not copy for download by Client: "_s + jobId,
                  "quillon__DownloadFile09");
        return {};
    }
    const std::optional<IJT> ticket = FileManager::instance().getFileIJTByPrefix(jobId);
    return ticket ? ownFileOf(*ticket) : QString();
}

// The whole answer is compressed, even when it is a fault. Print files shrink little, so speed counts more than size.
void compressIfSet(soap *context)
{
    if (!RemoteCall::of(context).settings()->compressClientJobs)
        return;
    soap_set_omode(context, SOAP_ENC_ZLIB | SOAP_IO_CHUNK);
    context->z_level = Z_BEST_SPEED;
}

int attach(soap *context, Download &download, xsd__base64Binary &member)
{
    soap_set_dime(context);
    // gSOAP hands the pointer to our hooks.
    member.__ptr = reinterpret_cast<unsigned char *>(&download);
    member.__size = download.size();
    member.type = soap_strdup(context, dimeType(download.kind()));
    member.options = soap_dime_option(context, 0, "My Submit");
    return SOAP_OK;
}

} // namespace

int quillon__DownloadFile(soap *context, std::string flowId, std::string checkPointId, std::string jobId, xsd__base64Binary &data)
{
    return authenticated(context, [&](RemoteCall &call) -> int {
        const QString path = pathAtCheckpoint(call, flowId, checkPointId, jobId, DownloadJob);
        if (path.isEmpty())
            return Refused;
        Download &download = call.download();
        const bool isReady = QFileInfo(path).isDir() ? download.setArchiveOfContents(path) : download.setFile(path);
        return isReady ? attach(context, download, data) : Refused;
    });
}

int quillon__DownloadFile07(soap *context, std::string flowId, std::string checkPointId, std::string jobId, int downloadType,
                            xsd__base64Binary &data)
{
    return authenticated(context, [&](RemoteCall &call) -> int {
        const QString path = pathAtCheckpoint(call, flowId, checkPointId, jobId, downloadType);
        if (path.isEmpty() || !call.download().setArchive(path))
            return Refused;
        return attach(context, call.download(), data);
    });
}

int quillon__DownloadFile08(soap *context, std::string flowId, std::string checkPointId, std::string jobId, int downloadType,
                            xsd__base64Binary &data)
{
    compressIfSet(context);
    return authenticated(context, [&](RemoteCall &call) -> int {
        const QString path = pathAtCheckpoint(call, flowId, checkPointId, jobId, downloadType);
        if (path.isEmpty() || !call.download().setStream(path))
            return Refused;
        return attach(context, call.download(), data);
    });
}

int quillon__DownloadFile09(soap *context, std::string jobId, xsd__base64Binary &data)
{
    compressIfSet(context);
    return authenticated(context, [&](RemoteCall &call) -> int {
        const QString path = pathAnywhere(call, fromWire(jobId));
        if (path.isEmpty() || !call.download().setStreamOfCopy(path, fromWire(jobId) + u"_client09_job_download"_s))
            return Refused;
        // While it was copied, the job may have moved on, or another one may have taken its name.
        if (pathAnywhere(call, fromWire(jobId)) != path)
            return Refused;
        return attach(context, call.download(), data);
    });
}

} // namespace quillon
