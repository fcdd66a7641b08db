/*
 * Decides which jobs and log records a user may see, and finds the file that really belongs to a
 * job. JobAccess accepts a job for its owner or for the checkpoint where it stands, and LogAccess
 * builds on it for records that name a job. Both remember their answers, so one object serves a
 * run of questions cheaply but doesn't notice later changes to these answers. The functions at the
 * end work from a ticket and check flow, claim or file on disk.
 */
#include "server/remote_service/job_access.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/path_text.h"
#include "platform/files.h"
#include "server/flows/flow_registry.h"
#include "server/points/checkpoint.h"
#include "server/points/submit_point.h"

using namespace ZECore;

FlowPtr loadedFlow(const QString &flowId)
{
    return IFlowManager::instance()->getFlow(flowId);
}

JobAccess::JobAccess(const JobDBManager &submittedJobs, const QString &user)
    : m_submittedJobs(submittedJobs), m_user(user), m_seenUsers(UserDBManager::instance().selectUserJobUsers(user))
{
}

bool JobAccess::maySee(const QString &jobId)
{
    if (!JobName::isPrefix(jobId))
        return false;
    // Refusals are remembered like permissions, so a job that reaches his checkpoint later stays
    // hidden from this object.
    if (const auto known = m_jobs.constFind(jobId); known != m_jobs.cend())
        return *known;
    const QString owner = m_submittedJobs.getJobUser(jobId);
    // A job without a known owner is not refused yet: it may still be seen through a checkpoint.
    bool isSeen = !owner.isEmpty() && m_seenUsers.allows(owner);
    if (!isSeen) {
        const std::optional<IJT> ticket = FileManager::instance().getFileIJTByPrefix(jobId);
        isSeen = ticket && standsAtHisCheckpoint(*ticket);
    }
    return *m_jobs.insert(jobId, isSeen);
}

bool JobAccess::standsAtHisCheckpoint(const IJT &ticket)
{
    const FlowPtr flow = loadedFlow(ticket.getFlowId());
    if (!flow)
        return false;
    // The permitted checkpoints are worked out once for each flow, which pays when many jobs of
    // one flow are asked about.
    auto points = m_checkpoints.constFind(flow);
    if (points == m_checkpoints.cend())
        points = m_checkpoints.insert(flow, Checkpoint::allowedTo(m_user, *flow));
    return points->contains(flow->getFlowObject(flow->findFolderObjectId(ticket.getHomePath())));
}

bool maySeeJob(const JobDBManager &submittedJobs, const QString &user, const QString &jobId)
{
    return JobAccess(submittedJobs, user).maySee(jobId);
}

LogAccess::LogAccess(const JobDBManager &submittedJobs, const FlowRegistry &flows, const QString &user)
    : m_flows(flows), m_user(user), m_jobs(submittedJobs, user)
{
}

bool LogAccess::maySeeJob(const QString &jobId)
{
    // Who sees the jobs of all users passes without a look at the id, even one that maySee() would
    // refuse for its form.
    return m_jobs.seenUsers().all || m_jobs.maySee(jobId);
}

bool LogAccess::mayRead(const LogRecord &record)
{
    const Permission &seenUsers = m_jobs.seenUsers();
    if (seenUsers.all)
        return true;
    // The most specific field decides alone. A record with both job and user is judged by the job,
    // and a refusal there is final.
    if (!record.ticket.isEmpty())
        return maySeeJob(record.ticket);
    // Records from before the name got its present holder are withheld, since they may concern
    // somebody else.
    if (!record.user.isEmpty())
        return seenUsers.allows(record.user) && record.itemtime >= UserDBManager::instance().hasNameSince(record.user);
    const QStringList points = pointsIn(record.flow);
    // A record about the flow as a whole needs any one permitted point in it; a record about an
    // element needs that very element.
    return record.element.isEmpty() ? !points.isEmpty() : points.contains(record.element);
}

QStringList LogAccess::pointsIn(const QString &flowName)
{
    const auto known = m_points.constFind(flowName);
    if (known != m_points.cend())
        return *known;
    const FlowPtr flow = m_flows.findFlowByName(flowName);
    const auto points = flow ? SubmitPoint::allowedTo(m_user, *flow) + Checkpoint::allowedTo(m_user, *flow) : QList<FlowObject>();
    QStringList names;
    for (const FlowObject &point : points)
        names << point.getName();
    // The log knows elements by their names only, and a name that another element has, too, may stand for that one.
    for (const FlowObject &element : flow ? flow->getFlowObjects() : QList<FlowObject>())
        if (!points.contains(element))
            names.removeAll(element.getName());
    // An unknown flow gives an empty list, which is remembered as well.
    return *m_points.insert(flowName, names);
}

QList<JobDBInfo> getSubmittedJobs(const JobDBManager &submittedJobs, const QString &user)
{
    const Permission users = UserDBManager::instance().selectUserJobUsers(user);
    return users.all ? submittedJobs.getJobs() : submittedJobs.getUserJobs(users.ids);
}

QStringList getUserCheckpointJobs(const FlowRegistry &flows, const QString &user)
{
    QStringList jobIds;
    for (const QString &flowId : flows.getFlowIdList()) {
        const FlowPtr flow = flows.getFlow(flowId);
        if (!flow)
            continue;
        for (const FlowObject &element : Checkpoint::allowedTo(user, *flow))
            if (const std::optional<Checkpoint> checkpoint = Checkpoint::of(element))
                for (const IJT &ticket : checkpoint->scanForJobs())
                    jobIds << ticket.getJobId();
    }
    return jobIds;
}

bool isOnItsWay(const IJT &ticket)
{
    const FlowPtr flow = loadedFlow(ticket.getFlowId());
    // The file of a claimed job may be between two folders just now, or where a script needs it.
    const FileManager &files = FileManager::instance();
    // A claim counts only while the job is in its flow. After that, fileIsMobile() decides alone.
    // Without a loaded flow the answer is no, and the check of flow must come first because it is
    // dereferenced.
    const bool isMoving = !ticket.hasLeftFlow() && files.isClaimed(ticket.getJobId());
    return flow && (isMoving || files.fileIsMobile(ticket, *flow));
}

// The path of a delivered job in the folder that its element has now. The server names its folders after flows and elements. When
// these get other names, the tickets of jobs that have lost their prefix stay as they are.
static QString pathInPresentFolder(const IJT &ticket)
{
    const FlowPtr flow = loadedFlow(ticket.getFlowId());
    const FlowObject element = flow ? flow->getFlowObject(ticket.getActiveAction().elementId()) : FlowObject();
    const QString folder = element.getFolderPath();
    // Keeps what lies below the element's folder. If that is now "/srv/New/Out" with 3 slashes,
    // "/srv/Old/Out/sub/a.pdf" is cut from field 4 on, which leaves "sub/a.pdf" and gives
    // "/srv/New/Out/sub/a.pdf". This needs both folders to be equally deep.
    return folder + u'/' + ticket.getActiveFileName().section(u'/', int(folder.count(u'/')) + 1);
}

static bool isAt(const QString &path, const IJT &ticket)
{
    // A path alone proves little, as another file may have taken the name. So the identity kept in
    // the ticket must match the file, too.
    return FileHandler::answers(folderOf(path)) && platform::hasIdentity(path, ticket.getFileIdentity());
}

QString ownFileOf(const IJT &ticket)
{
    const QString path = ticket.getActiveFileName();
    // A name that still carries the job's prefix is proof enough, so just the folder is asked and
    // the file itself is not looked at.
    if (JobName::getPrefix(fileNameOf(path)) == ticket.getJobId())
        return FileHandler::answers(folderOf(path)) ? path : QString();
    if (isAt(path, ticket))
        return path;
    const QString present = pathInPresentFolder(ticket);
    // The second place is tried only if it differs from the first. An empty result means that
    // neither holds the job's file.
    return present != path && isAt(present, ticket) ? present : QString();
}
