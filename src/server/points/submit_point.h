#pragma once

#include "server/points/remote_point.h"

#include <optional>

// A job that a remote user has uploaded.
struct Submission
{
    // The file or folder on the server's disk. It is moved into the flow.
    QString path;

    // As the user gave it. The job gets it as one plain path component, and remembers it if that is another name.
    QString jobName;

    // The client's free text about where the job comes from.
    QString origin;
    QList<ZECore::MetadataToFill> metadata;
};

// The element through which remote users bring jobs into a flow.
class SubmitPoint : public RemotePoint
{
public:
    // The submit points of the flow that the user may use, in the flow's order.
    static QList<ZECore::FlowObject> allowedTo(const QString &user, const ZECore::Flow &flow);

    // Empty when the flow has no such submit point, the user may not use it, or its folder is missing.
    static std::optional<SubmitPoint> find(const ZECore::Flow &flow, const QString &elementId, const QString &user);

    // For example "Ads (PRINT1), Prepress".
    QString getDisplayName(const QString &serverName) const;

    // The fields that the user fills in, with their default values.
    QList<ZECore::MetadataToFill> getMetadataToFill() const;

    // Makes the upload a job in one step and returns its id. In a stopped flow it waits for the start. After a failure, which
    // is logged, the id is empty and nothing but the upload is left.
    QString fireJob(const Submission &submission) const;

private:
    using RemotePoint::RemotePoint;

    void describe(ZECore::IJT &ticket, const Submission &submission) const;
    QString location() const;
};
