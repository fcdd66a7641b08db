// The operations that submit and replace jobs. Success is answered only when the job is in its place.
#include "server/flows/flow_submission.h"
#include "server/points/submit_point.h"
#include "server/remote_service/remote_call.h"
#include "server/remote_service/remote_service.h"
#include "server/remote_service/wire_records.h"

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace quillon {

namespace {

// What a request says about its attachment. Only a stream comes with its length.
struct SentData
{
    // Whether a value is present also decides which kind of attachment is accepted: a stream with
    // it, an archive without.
    std::optional<qint64> streamSize = {};

    // Null when the attachment is missing, of the other kind, or incomplete.
    Upload *uploadOf(const RemoteCall &call) const
    {
        Upload *upload = call.upload(streamSize ? AttachmentKind::Stream : AttachmentKind::File);
        // An archive has no length to compare here. Damage to it shows when unpacked() extracts
        // it.
        return upload && (!streamSize || upload->isComplete(*streamSize)) ? upload : nullptr;
    }
};

bool namesNoFile(const QString &name)
{
    // "." and ".." exist in every folder and would stand for the upload's folder or its parent
    // instead of an item in it.
    return name.isEmpty() || name == u"." || name == u"..";
}

int submitJob(RemoteCall &call, const SubmitEntry &entry, const SentData &data, const std::vector<MetadataToFillClass> &metadata)
{
    // Each call looks up the flow and the user's submit point anew, so the same test serves before
    // and after the unpacking.
    const auto findPoint = [&] {
        const FlowPtr flow = call.flow(entry.flowId);
        return flow ? SubmitPoint::find(*flow, fromWire(entry.submitPointId), call.user()) : std::nullopt;
    };
    if (!findPoint() || namesNoFile(fromWire(entry.jobName)))
        return Refused;
    Upload *upload = data.uploadOf(call);
    if (!upload)
        return UploadIncomplete;
    // This is held until the function returns, so it spans the unpacking and the handing over of
    // the job.
    const auto placing = call.service().beginPlacing();
    if (!placing)
        return Refused;
    // Composed form makes one character of a letter and its separate accent, so the job gets the
    // same name whichever form the client's system uses.
    const QString name = shortTextFromWire(entry.jobName).normalized(QString::NormalizationForm_C);
    // A stream knows its top item itself, and the caller's name only names the job. An archive
    // must hold an item with the caller's name.
    const QString path = upload->unpacked(data.streamSize ? upload->mainFile() : name);
    // Unpacking may take minutes, in which the flow or the user's rights may have changed.
    call.parts().server.submission.waitForChange();
    const std::optional<SubmitPoint> point = path.isEmpty() ? std::nullopt : findPoint();
    if (!point)
        return Refused;
    // The path lies in the upload's temporary folder, which goes away with the upload. An empty id
    // means that no job was made, and then none is recorded for the user.
    const QString jobId = point->fireJob({path, name, shortTextFromWire(entry.jobOrigin), fromWire(metadata)});
    if (jobId.isEmpty())
        return Refused;
    call.parts().jobDb.addJob(jobId, call.user());
    return SOAP_OK;
}

int replaceJob(RemoteCall &call, const ReplaceEntry &entry, const SentData &data, const PushJobStatus &sent, int &isReplaced)
{
    const QString jobId = fromWire(entry.jobId);
    const CheckpointDecision decision = fromWire(sent);
    const std::optional<Checkpoint> checkpoint = call.checkpoint(entry.flowId, entry.checkPointId);
    // The claim is taken before the upload is examined. It belongs to this function until
    // replaceJob() of the checkpoint receives it, so each earlier return gives it up.
    JobClaim claim = checkpoint ? call.parts().locks.claimJob(*checkpoint, jobId, decision.jobName) : JobClaim();
    if (!claim)
        return Refused;
    // The reservation ends once the claim holds, even if the upload turns out to be incomplete.
    call.parts().locks.endReservation(jobId);
    Upload *upload = data.uploadOf(call);
    if (!upload)
        return UploadIncomplete;
    const QString name = fromWire(entry.fileName);
    const auto placing = call.service().beginPlacing();
    // The claim exists only if the checkpoint does, so it can be used here without another test.
    // The name must be a single path component: "a/b" would reach into a folder and "c:x" could
    // name a drive.
    if (!placing || !checkpoint->allowsReplacing() || namesNoFile(name) || name.contains(u'/') || name.contains(u'\\') ||
        name.contains(u':'))
        return Refused;
    const QString path = upload->unpacked(name);
    // As when a job is submitted, the flow or the rights may have changed meanwhile.
    const auto present = path.isEmpty() ? std::nullopt : call.checkpoint(entry.flowId, entry.checkPointId);
    // The checkpoint is the one just looked up, not the one from before the unpacking, so changed
    // rights or settings count.
    if (!present || !present->replaceJob(std::move(claim), path, decision, call.parts().queue))
        return Refused;
    // The cached details describe the replaced file, so they are dropped before the client is told
    // of the success.
    call.parts().jobInfo.invalidateCachedInfo({jobId});
    isReplaced = 1;
    return SOAP_OK;
}

} // namespace

int quillon__SubmitFile(soap *context, SubmitEntry entry, xsd__base64Binary, std::vector<MetadataToFillClass> metadata,
                        std::string &)
{
    // The attachment parameter has no name because the content comes from call.upload(). The empty
    // braces leave out the length, which asks for an archive.
    return authenticated(context, [&](RemoteCall &call) { return submitJob(call, entry, {}, metadata); });
}

int quillon__SubmitFile08(soap *context, SubmitEntry entry, xsd__base64Binary, std::vector<MetadataToFillClass> metadata,
                          LONG64 fullSubmitSize, std::string &)
{
    // The braces fill in streamSize, so this call takes a stream and checks its length.
    return authenticated(context, [&](RemoteCall &call) { return submitJob(call, entry, {fullSubmitSize}, metadata); });
}

int quillon__ReplaceFile(soap *context, ReplaceEntry entry, xsd__base64Binary, PushJobStatus decision, int &isReplaced)
{
    return authenticated(context, [&](RemoteCall &call) { return replaceJob(call, entry, {}, decision, isReplaced); });
}

int quillon__ReplaceFile08(soap *context, ReplaceEntry entry, xsd__base64Binary, PushJobStatus decision, LONG64 fullSubmitSize,
                           int &isReplaced)
{
    return authenticated(context,
                         [&](RemoteCall &call) { return replaceJob(call, entry, {fullSubmitSize}, decision, isReplaced); });
}

} // namespace quillon
