/*
 * Answers requests about jobs. For the files pane it reads the column definitions once and then
 * adds one row for each child of "JobPrefixList", whose text is used as a path. Requests for
 * details are passed on to the server parts.
 */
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
            // A missing child gives an empty text, so a column without an editor keeps its place
            // and gets an empty value.
            const auto textOf = [&column](const char *name) {
                const XmlNode *child = column.child(name);
                return child ? child->text : QString();
            };
            columns.append({textOf("EditorType"), textOf("Expression")});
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
