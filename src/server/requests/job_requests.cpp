#include "server/requests/job_requests.h"

#include "server/requests/job_info.h"
#include "server/requests/request.h"
#include "server/requests/server_parts.h"

using namespace ZECore;

Outcome jobRequests::jobsInfo(ServerRequest &request, ServerParts &)
{
    QList<JobInfoPair> columns;
    if (const XmlNode *list = request.data().child("CustomDataList"))
        for (const XmlNode &column : list->children) {
            const XmlNode *editor = column.child("EditorType");
            const XmlNode *expression = column.child("Expression");
            columns.append({editor ? editor->text : QString(), expression ? expression->text : QString()});
        }
    XmlNode &answers = request.result().add("JobInfoList");
    if (const XmlNode *paths = request.data().child("JobPrefixList"))
        for (const XmlNode &path : paths->children)
            answers.children.push_back(getJobInfo(path.text, columns).toXml());
    return Outcome::Done;
}

Outcome jobRequests::details(ServerRequest &request, ServerParts &server)
{
    return server.answerJobDetails(request);
}
