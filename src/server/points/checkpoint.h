#pragma once

#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/ijt_queue.h"
#include "server/points/remote_point.h"

#include <QStringList>

#include <optional>

namespace ZECore {
class JobStep;
}

// A way out of a checkpoint. A connection without a name goes by that of the element it leads to.
struct CheckpointConnection
{
    QString id;
    QString name;

    static CheckpointConnection of(const ZECore::FlowObject &connection);
};

// What a user, or the time-out, decides about a job.
struct CheckpointDecision
{
    QList<ZECore::MetadataToFill> metadata;

    // Ids that are not outgoing connections of the checkpoint are ignored.
    QStringList connectionIds;

    // The job's name as the client shows it.
    QString jobName;
};

// What a checkpoint tells about a job that waits there.
struct CheckpointJobInfo
{
    // The file name without its unique prefix.
    QString jobName;
    QString userFullName;
    qint64 size = 0;
    QString submitTime;
    QString enterTime;
    QList<ZECore::MetadataToDisplay> metadataToDisplay;
    bool requiresMetadata = false;
    QList<ZECore::MetadataToFill> metadataToFill;
    bool multipleOutputs = false;
    QList<CheckpointConnection> connections;
    bool enableReportViewing = false;
    bool allowReplacingJob = false;
    QString reportFileName;
};

// The element at which jobs wait for a remote user's decision. A job waits when its file lies in the backing folder, its ticket
// is in the state New, and nobody holds its claim. Whoever changes a job claims it first, so of two users only one succeeds.
class Checkpoint : public RemotePoint
{
public:
    // The checkpoints of the flow that the user may use, in the flow's order.
    static QList<ZECore::FlowObject> allowedTo(const QString &user, const ZECore::Flow &flow);

    // Empty when the flow has no such checkpoint, the user may not use it, or its folder is missing.
    static std::optional<Checkpoint> find(const ZECore::Flow &flow, const QString &elementId, const QString &user);

    // The checkpoint for the server's own use, without a user. Empty when the element is none, or its folder is missing.
    static std::optional<Checkpoint> of(const ZECore::FlowObject &element);

    bool requiresMetadata() const;
    bool allowsMultipleOutputs() const;
    bool allowsReplacing() const;
    bool showsReports() const;

    // Takes in the jobs that somebody has moved here by hand. Returns the tickets of all waiting jobs, the oldest job first.
    QList<ZECore::IJT> scanForJobs() const;

    // The ticket of a job that waits here. A job that is missing is logged under `displayName`, or else its id.
    std::optional<ZECore::IJT> waitingJob(const QString &jobId, const QString &displayName = {}) const;

    // The claim of a job that waits here, or a refused one.
    ZECore::JobClaim claimJob(const QString &jobId, const QString &displayName = {}) const;

    CheckpointJobInfo getJobInfo(const ZECore::IJT &ticket) const;
    QList<CheckpointConnection> getConnections() const;

    // Empty when the checkpoint shows no reports or the job has none.
    QString getReportPath(const ZECore::IJT &ticket) const;

    // Sends the claimed job along the first chosen connection and a copy along each further one, all or none. With no
    // connection it becomes a problem job. A user may choose several only if the checkpoint allows it. After a failure the job
    // waits as before.
    [[nodiscard]] bool fireJob(ZECore::JobClaim claim, const CheckpointDecision &decision, ZECore::IJTQueue &queue) const;

    // As fireJob, but in the same step the file or folder at `newPath` takes the place of the job's own, under the job's id and
    // base name. Fails unless the checkpoint allows replacing.
    [[nodiscard]] bool replaceJob(ZECore::JobClaim claim, const QString &newPath, const CheckpointDecision &decision,
                                  ZECore::IJTQueue &queue) const;

    // For the activation of the flow: a job that was sent along a connection that no longer exists waits again.
    void processCopiedJobs() const;

private:
    using RemotePoint::RemotePoint;

    static std::optional<Checkpoint> open(const ZECore::FlowObject &element, const QString &user);
    QStringList entries() const;
    bool isWaiting(const ZECore::IJT &ticket) const;

    // Takes in a job that somebody has moved to this path by hand. Null when it is no such job.
    ZECore::IJT takeMovedJob(const QString &path, const ZECore::IJT &ticket) const;

    // The ticket of a job that waits here from now on.
    void letWait(ZECore::IJT &ticket) const;

    bool send(ZECore::JobClaim &claim, const QString &source, const QString &name, const CheckpointDecision &decision,
              ZECore::IJTQueue &queue) const;
    ZECore::IJT decided(ZECore::IJT ticket, const CheckpointDecision &decision) const;
    void reportFailedStep(const QString &source, const QString &target, bool wasReplacement) const;
    bool makeProblemJob(ZECore::JobClaim &claim) const;
};
