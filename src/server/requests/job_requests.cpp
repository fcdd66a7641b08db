#include "server/requests/job_requests.h"

#include "corekit/base/time_text.h"
#include "server/remote_service/job_info_manager.h"
#include "server/requests/job_info.h"
#include "server/requests/request.h"
#include "server/requests/server_parts.h"

using namespace ZECore;

namespace {

QString yesNo(bool value)
{
    return value ? QStringLiteral("true") : QStringLiteral("false");
}

// One answer per job asked for: <AdditionalDataList><AdditionalData><Status>0</Status><JobPrefix>...</JobPrefix>.
XmlNode &addAnswer(ServerRequest &request, const char *list, const char *name)
{
    return request.result().add(list).add(name);
}

void addStatus(XmlNode &answer, InfoStatus status, const QString &jobId)
{
    answer.add("Status", QString::number(int(status)));
    answer.add("JobPrefix", jobId);
}

// A remote user sees nothing of jobs that are not his.
bool isHidden(const ServerRequest &request, const ServerParts &server)
{
    return !request.remoteUser().isEmpty() && !maySeeJob(server.jobDb, request.remoteUser(), request.data("JobPrefix"));
}

} // namespace

Outcome jobRequests::jobsInfo(ServerRequest &request, ServerParts &)
{
    QList<JobInfoPair> columns;
    if (const XmlNode *list = request.data().child("CustomDataList"))
        for (const XmlNode &column : list->children) {
            const XmlNode *editor = column.child("EditorType"), *expression = column.child("Expression");
            columns.append({editor ? editor->text : QString(), expression ? expression->text : QString()});
        }
    XmlNode &answers = request.result().add("JobInfoList");
    if (const XmlNode *paths = request.data().child("JobPrefixList"))
        for (const XmlNode &path : paths->children)
            answers.children.push_back(getJobInfo(path.text, columns).toXml());
    return Outcome::Done;
}

Outcome jobRequests::additionalData(ServerRequest &request, ServerParts &server)
{
    const QString jobId = request.data("JobPrefix");
    AdditionalInfoData info{.status = InfoStatus::UnknownJob, .jobId = jobId};
    if (!isHidden(request, server))
        info = server.jobInfo.getJobsAdditionalInfo({jobId}).value(0, info);
    if (info.status == InfoStatus::Pending)
        return Outcome::NotYet;
    XmlNode &answer = addAnswer(request, "AdditionalDataList", "AdditionalData");
    addStatus(answer, info.status, jobId);
    answer.add("AddDataFileType", info.fileType);
    answer.add("AddDataSize", QString::number(info.size));
    answer.add("AddDataFiles", QString::number(info.files));
    answer.add("AddDataModified", stampTime(info.modified));
    return Outcome::Done;
}

Outcome jobRequests::metadata(ServerRequest &request, ServerParts &server)
{
    const QString jobId = request.data("JobPrefix");
    MetadataInfoData info{.status = InfoStatus::UnknownJob, .jobId = jobId};
    if (!isHidden(request, server))
        info = server.jobInfo.getJobsMetadataInfo({jobId}).value(0, info);
    if (info.status == InfoStatus::Pending)
        return Outcome::NotYet;
    XmlNode &answer = addAnswer(request, "MetadataInfoList", "MetadataInfo");
    addStatus(answer, info.status, jobId);
    XmlNode &display = answer.add("DisplayMetadataFields");
    for (const MetadataToDisplay &field : info.display)
        display.add("MetadataField", field.value)
            .setAttribute("Label", field.label)
            .setAttribute("Description", field.description)
            .setAttribute("DataType", field.dataType);
    XmlNode &fill = answer.add("MetadataFields");
    for (const MetadataToFill &field : info.fill)
        fill.add("MetadataField", field.value)
            .setAttribute("Label", field.label)
            .setAttribute("Description", field.description)
            .setAttribute("DataType", field.dataType)
            .setAttribute("DataFormat", field.dataFormat)
            .setAttribute("ValueIsRequired", yesNo(field.valueIsRequired))
            .setAttribute("RememberLastValue", yesNo(field.rememberLastValue));
    return Outcome::Done;
}

Outcome jobRequests::heavyInfo(ServerRequest &request, ServerParts &server)
{
    const QString jobId = request.data("JobPrefix");
    HeavyInfoData info{.status = InfoStatus::UnknownJob, .jobId = jobId};
    if (!isHidden(request, server))
        info = server.jobInfo
                   .getJobsHeavyInfo({{.jobId = jobId, .thumbnail = true, .pages = true, .horizontal = true, .vertical = true}})
                   .value(0, info);
    if (info.status == InfoStatus::Pending)
        return Outcome::NotYet;
    XmlNode &answer = addAnswer(request, "HeavyInfoList", "HeavyInfo");
    if (!info.thumbnail.isEmpty())
        answer.add("HeavyInfoThumbnail", QString::fromLatin1(info.thumbnail));
    addStatus(answer, info.status, jobId);
    const auto number = [](qint64 value) { return QString::number(std::max(value, qint64(0))); };
    answer.add("HeavyInfoStamp", stampTime(info.stamp));
    answer.add("HeavyInfoPages", number(info.pages));
    answer.add("HeavyInfoDimensionHor", number(info.horizontal));
    answer.add("HeavyInfoDimensionVer", number(info.vertical));
    return Outcome::Done;
}
