/*
 * Writes what the job info manager knows about one job into the XML result of a request. The entry
 * function at the end hides jobs that the user may not see, calls the manager according to the
 * request type, and hands the data to the overload of answerWith for its type. Each overload waits
 * while the data is pending. Otherwise it begins with the same status and job id and then adds its
 * own fields.
 */
#include "server/remote_service/job_detail_requests.h"

#include "corekit/base/time_text.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "server/remote_service/job_access.h"
#include "server/remote_service/remote_parts.h"
#include "server/requests/request.h"

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

constexpr int requestedThumbnailSize = 128;

// Begins the result, for example <AdditionalDataList><AdditionalData><Status>0</Status><JobPrefix>...</JobPrefix>.
XmlNode &beginAnswer(ServerRequest &request, const QString &name, InfoStatus status)
{
    XmlNode &answer = request.result().add(name + u"List"_s).add(name);
    answer.add(u"Status"_s, QString::number(int(status)));
    // This is the id as the client sent it, even if the lookup was made with a cleared one, so the
    // client can match the answer to its question.
    answer.add(u"JobPrefix"_s, request.data(u"JobPrefix"_s));
    return answer;
}

Outcome answerWith(ServerRequest &request, const AdditionalInfoData &info)
{
    // The test comes before anything is written, so a request that is tried again later does not
    // collect half an answer.
    if (info.status == InfoStatus::Pending)
        return Outcome::NotYet;
    // Other statuses than Ready get all the fields too, with their defaults: an unknown job has
    // status 3, size 0 and 0 files.
    XmlNode &answer = beginAnswer(request, u"AdditionalData"_s, info.status);
    answer.add(u"AddDataFileType"_s, info.fileType);
    answer.add(u"AddDataSize"_s, QString::number(info.size));
    answer.add(u"AddDataFiles"_s, QString::number(info.files));
    answer.add(u"AddDataModified"_s, stampTime(info.modified));
    return Outcome::Done;
}

Outcome answerWith(ServerRequest &request, const MetadataInfoData &info)
{
    if (info.status == InfoStatus::Pending)
        return Outcome::NotYet;
    const auto flag = [](bool value) { return value ? XMLValues::VAL_TRUE : XMLValues::VAL_FALSE; };
    // Both kinds of field have these four members. The node is returned so that the fields to fill
    // can add three more attributes to it.
    const auto addField = [](XmlNode &list, const auto &field) -> XmlNode & {
        return list.add(XMLKey::MD_METADATFIELD, field.value)
            .setAttribute(XMLKey::MD_LABEL, field.label)
            .setAttribute(XMLKey::MD_DESCRIPTION, field.description)
            .setAttribute(XMLKey::MD_DATATYPE, field.dataType);
    };
    XmlNode &answer = beginAnswer(request, u"MetadataInfo"_s, info.status);
    XmlNode &display = answer.add(XMLKey::DISPLAYMETADATAFIELDS);
    for (const MetadataToDisplay &field : info.display)
        addField(display, field);
    XmlNode &fill = answer.add(XMLKey::METADATAFIELDS);
    for (const MetadataToFill &field : info.fill)
        addField(fill, field)
            .setAttribute(XMLKey::MD_DATAFORMAT, field.dataFormat)
            .setAttribute(XMLKey::MD_VALUEISREQUIRED, flag(field.valueIsRequired))
            .setAttribute(XMLKey::MD_REMEMBERLASTVALUE, flag(field.rememberLastValue));
    return Outcome::Done;
}

Outcome answerWith(ServerRequest &request, const HeavyInfoData &info)
{
    if (info.status == InfoStatus::Pending)
        return Outcome::NotYet;
    // Numbers that are not known are -1 inside the server and go out as 0.
    const auto number = [](qint64 value) { return QString::number(std::max<qint64>(value, 0)); };
    XmlNode &answer = beginAnswer(request, u"HeavyInfo"_s, info.status);
    // The thumbnail becomes the first child, ahead of the status. Without a picture the element is
    // left out.
    if (!info.thumbnail.isEmpty())
        answer.children.insert(answer.children.begin(),
                               {.name = u"HeavyInfoThumbnail"_s, .text = QString::fromLatin1(info.thumbnail)});
    answer.add(u"HeavyInfoStamp"_s, stampTime(info.stamp));
    answer.add(u"HeavyInfoPages"_s, number(info.pages));
    answer.add(u"HeavyInfoDimensionHor"_s, number(info.horizontal));
    answer.add(u"HeavyInfoDimensionVer"_s, number(info.vertical));
    return Outcome::Done;
}

} // namespace

Outcome answerJobDetailRequest(ServerRequest &request, RemoteParts &parts)
{
    const QString &user = request.remoteUser();
    QString jobId = request.data(u"JobPrefix"_s);
    // An empty user name skips the check. For everybody else a hidden job loses its id here, so
    // the manager finds no ticket and answers as for a job that does not exist.
    if (!user.isEmpty() && !maySeeJob(parts.jobDb, user, jobId))
        jobId.clear();
    if (request.type() == RequestType::AdditionalData)
        return answerWith(request, parts.jobInfo.getAdditionalInfo(user, jobId));
    if (request.type() == RequestType::Metadata)
        return answerWith(request, parts.jobInfo.getMetadataInfo(user, jobId));
    // Whatever is not one of the two types above ends here, so the caller must pass only the three
    // types. The picture is always asked for.
    return answerWith(request, parts.jobInfo.getHeavyInfo(user, jobId, requestedThumbnailSize));
}
