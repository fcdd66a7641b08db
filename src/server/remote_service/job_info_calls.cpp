// The operations that tell about jobs: their progress and their details.
#include "corekit/base/time_text.h"
#include "server/remote_service/job_access.h"
#include "server/remote_service/remote_call.h"
#include "server/remote_service/wire_records.h"
#include "server/settings/settings_values.h"

using namespace ZECore;

namespace quillon {

namespace {

// Thumbnails beyond this are answered as pending, so the client asks for them again.
constexpr size_t thumbnailBytesPerAnswer = 64 << 20;

// A time that is not set goes out as an empty text.
std::string wireTime(const QDateTime &time)
{
    return time.isValid() ? toWire(stampTime(time)) : std::string();
}

// Used for the push connections and for the hold connection. The latter is a default one unless
// the job is on hold.
ConnectionInfo connectionInfo(const CheckpointConnection &connection)
{
    ConnectionInfo info;
    info.connId = toWire(connection.id);
    info.connName = toWire(connection.name);
    return info;
}

// The server's name is not part of an entry, so the caller passes it. The times go out as the
// entry holds them, without wireTime.
ProgressRecord progressRecord(const ClientProgressEntry &entry, const QString &serverName)
{
    ProgressRecord record;
    record.fullUserName = toWire(entry.fullUserName);
    record.jobName = toWire(entry.jobName);
    record.serverName = toWire(serverName);
    record.flowName = toWire(entry.flowName);
    record.submitPoint = toWire(entry.submitPoint);
    record.submittedTime = toWire(entry.submitted);
    record.state = toWire(entry.state);
    record.enteredState = toWire(entry.enteredState);
    record.onHold = toWire(entry.onHold);
    record.checkpoint = toWire(entry.checkpoint);
    return record;
}

// Flattens a row together with its nested file, page and field data into one record. Those parts
// may still be pending, which the two flags at the end tell the client.
UserJob userJob(const JobCachedInfo &job)
{
    UserJob record;
    // The number of the enum value goes over the wire, so the values must not be renumbered.
    record.jobType = int(job.jobType);
    record.pointId = toWire(job.pointId);
    record.pointName = toWire(job.pointName);
    record.flowId = toWire(job.flowId);
    record.isRequiresMetadata = job.requiresMetadata;
    record.isAllowMultipleOutputs = job.multipleOutputs;
    for (const CheckpointConnection &connection : job.pushConnections)
        record.pushConnections.push_back(connectionInfo(connection));
    record.isEnableReportViewing = job.reportViewing;
    record.reportFileName = toWire(job.reportFileName);
    record.isAllowReplacingJob = job.replacingAllowed;
    record.prefix = toWire(job.prefix);
    record.name = toWire(job.name);
    record.fileType = toWire(job.file.fileType);
    record.size = job.file.size;
    record.files = job.file.files;
    // Cut off at 0 before it is narrowed: a count of -1, which means not known, is sent as 0.
    record.pages = int(std::max<qint64>(job.pages.pages, 0));
    record.dimensionHor = int(std::max<qint64>(job.pages.horizontal, 0));
    record.dimensionVer = int(std::max<qint64>(job.pages.vertical, 0));
    record.modified = wireTime(job.file.modified);
    record.flowName = toWire(job.flowName);
    record.holdConnection = connectionInfo(job.holdConnection);
    record.onHoldSince = wireTime(job.onHoldSince);
    record.userName = toWire(job.userName);
    record.submittedTo = toWire(job.submittedTo);
    record.initiated = wireTime(job.initiated);
    record.checkpointName = toWire(job.checkpointName);
    record.onAlertSince = wireTime(job.onAlertSince);
    record.state = toWire(job.state);
    record.inStateSince = wireTime(job.inStateSince);
    record.dispMetadata = toWire(job.fields.display);
    record.fillMetadata = toWire(job.fields.fill);
    // Complete means that no worker is still busy with it, not that there is data. With the file
    // ready and the pages pending it is false; with both not available it is true.
    record.additionalDataComplete = job.file.status != InfoStatus::Pending && job.pages.status != InfoStatus::Pending;
    // A job that does not await the user's decision keeps the default status NotAvailable, so it
    // counts as complete with empty lists.
    record.metadataComplete = job.fields.status != InfoStatus::Pending;
    return record;
}

// answerEach picks one of these overloads by the types of its answer and data. The job id and
// status are set there, so only the rest is copied here.
void fillDetails(HeavyInfo &info, const HeavyInfoData &data)
{
    info.stamp = wireTime(data.stamp);
    // The picture is in Base64 already, so its bytes are copied as they are.
    info.thumbnailBase64 = data.thumbnail.toStdString();
    // Not cut off as in the job list: a number that is not known stays -1 here.
    info.pages = int(data.pages);
    info.dimensionHor = int(data.horizontal);
    info.dimensionVer = int(data.vertical);
}

void fillDetails(AdditionalInfo &info, const AdditionalInfoData &data)
{
    info.fileType = toWire(data.fileType);
    info.size = data.size;
    info.files = data.files;
    info.modified = wireTime(data.modified);
}

void fillDetails(MetadataInfo &info, const MetadataInfoData &data)
{
    info.dispMetadata = toWire(data.display);
    info.fillMetadata = toWire(data.fill);
}

// Answers each question with what `lookUp` finds. A job that the caller may not see is answered like one that does not exist.
template<typename Question, typename Answer, typename LookUp>
int answerEach(soap *context, const std::vector<Question> &questions, std::vector<Answer> &answers, const LookUp &lookUp)
{
    return authenticated(context, [&](RemoteCall &call) {
        // One object serves all questions of the call, so what it has found out about the user's
        // rights is used again for the next job.
        JobAccess access(call.parts().jobDb, call.user());
        for (const Question &question : questions) {
            const QString jobId = fromWire(question.jobId);
            // A hidden job is looked up with an empty id, and so takes the same path as an unknown
            // one.
            const auto data = lookUp(call, access.maySee(jobId) ? jobId : QString(), question);
            Answer &answer = answers.emplace_back();
            // The id of the question is returned, not the one used for the lookup. Each question
            // gets one answer, in the same order.
            answer.jobId = toWire(jobId);
            answer.status = int(data.status);
            fillDetails(answer, data);
        }
        // The call succeeds even if no job was found, as each answer has a status of its own.
        return SOAP_OK;
    });
}

} // namespace

int quillon__GetProgressData(soap *context, int lastHours, quillon__GetProgressDataResponse &response)
{
    return authenticated(context, [&](RemoteCall &call) {
        for (const ClientProgressEntry &entry : call.parts().progress.getProgress(call.user(), lastHours))
            response.logs.push_back(progressRecord(entry, call.settings()->serverName));
        return SOAP_OK;
    });
}

int quillon__GetUserJobs(soap *context, int hours, int flags, quillon__GetUserJobsResponse &response)
{
    return authenticated(context, [&](RemoteCall &call) {
        // These ids serve twice in the job list: they are jobs to be listed, and they mark the
        // rows that the user may decide about.
        const QStringList waiting = getUserCheckpointJobs(call.parts().server.flows, call.user());
        // The number is cast without a check. The values 1 and 2 each leave out one of the two
        // sources, so any other number, such as 7, lists both like 0.
        for (const JobCachedInfo &job : call.parts().jobInfo.getUserJobs(call.user(), hours, JobSelection(flags), waiting))
            response.userJobs.push_back(userJob(job));
        return SOAP_OK;
    });
}

int quillon__GetJobsHeavyInfo(soap *context, std::vector<HeavyInfoID> questions, quillon__GetJobsHeavyInfoResponse &response)
{
    // It is declared outside the lookup so that it sums up the thumbnails of all questions in the
    // call.
    size_t thumbnailBytes = 0;
    const auto measure = [&](const RemoteCall &call, const QString &jobId, const HeavyInfoID &question) {
        // Without a size the manager only measures the pages and makes no picture.
        const std::optional<int> size = question.retrieveThumbnail ? std::optional(question.thumbnailSize) : std::nullopt;
        const HeavyInfoData data = call.parts().jobInfo.getHeavyInfo(call.user(), jobId, size);
        // A picture that is held back is counted as well. With 60 MB collected, one of 5 MB makes
        // 65 and is answered as pending, and so are all later questions of this call, even those
        // without a thumbnail.
        thumbnailBytes += data.thumbnail.size();
        return thumbnailBytes > thumbnailBytesPerAnswer ? HeavyInfoData{.status = InfoStatus::Pending} : data;
    };
    return answerEach(context, questions, response.jobsInfo, measure);
}

int quillon__GetJobsAdditionalInfo(soap *context, std::vector<AdditionalInfoID> questions,
                                   quillon__GetJobsAdditionalInfoResponse &response)
{
    // The question holds nothing else that matters for this lookup, so its parameter has no name.
    return answerEach(context, questions, response.jobsInfo, [](const RemoteCall &call, const QString &jobId, const auto &) {
        return call.parts().jobInfo.getAdditionalInfo(call.user(), jobId);
    });
}

int quillon__GetJobsMetadataInfo(soap *context, std::vector<MetadataInfoID> questions,
                                 quillon__GetJobsMetadataInfoResponse &response)
{
    return answerEach(context, questions, response.jobsInfo, [](const RemoteCall &call, const QString &jobId, const auto &) {
        // The user matters beyond the check in answerEach: somebody who may see the job but not
        // use its checkpoint gets the status NotAvailable.
        return call.parts().jobInfo.getMetadataInfo(call.user(), jobId);
    });
}

} // namespace quillon
