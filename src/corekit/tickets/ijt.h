#pragma once

#include "corekit/log/log_message.h"
#include "corekit/values/value_document.h"

#include <QDateTime>
#include <QList>
#include <QString>
#include <QStringList>

#include <utility>

namespace ZECore {

enum class IJTState { New = 1, Waiting = 2, Processing = 3, EndedBadly = 4 };  // at an element | on a connection | in a run | problem job
struct IJFSubmitInfo { QString jobName, submitTime, submitPoint, userName; };
struct OccurrenceFullInfo {  // a history entry; empty type = none
    QString type, module, flow, element, elementId, outElement, connectionType, origin, user, time;  // Detected, Produced, Moved, Duplicated, Processed, Failed
};
struct ProblemJobInfo { QString message, reason, flowId, elementId, activeActionId, time, jobPath, module; LogMessage logMessage; };
class IJTAction {  // a value: Id, Type, Sourceobject, ObjectId, SourceFileName, Hold, Info ...
public:
    bool isNull() const;
    QString getProperty(const QString &) const;
    void setProperty(const QString &, const QString &);
};
// The ticket: an implicitly shared value, cheap to copy, free of locks. Changing one changes the copy in hand;
// it counts when a JobClaim saves it or a JobStep commits it.
class IJT {
public:
    static IJT createEmptyIJT();  // for evaluations without a job
    static IJT createIJT(const QString &path, const QString &flowId, const QString &flowName);  // new prefix; on disk only after a step
    bool isNull() const;
    QString getJobId() const, getFamilyID() const;  // job id = prefix
    IJTState getState() const;
    void setFamilyID(const QString &), setState(IJTState);
    QString getFlowId() const, getFlowName() const, getActiveFileName() const, getActiveFileNameTime() const;
    void setFlowInfo(const QString &id, const QString &name);
    IJTAction getActiveAction() const;  // "ObjectId" is the element, "SourceFileName" the job
    void setActiveAction(const IJTAction &);
    QString getActiveActionType() const;
    void setNextAction(const QString &sourceId, const QString &destinationId, const QString &type, const QString &threadPriority = QStringLiteral("Normal"));
    void setHold(bool);
    QString getCopiedForConnection() const, getHiddenMark() const, getLocationPath() const, getOriginalPath() const;
    void setCopiedForConnection(const QString &), setHiddenMark(const QString &), setLocationPath(const QString &), setOriginalPath(const QString &);
    QString getJobState() const, getCheckpointEnterTime() const, getCheckpointLock() const, getCheckTime() const;
    QDateTime getJobStateTime() const;
    void setJobState(const QString &), setCheckpointEnterTime(), setCheckpointLock(const QString &), setCheckTime(const QString &), clearCheckTime();
    std::pair<QString, QString> getTimeStamp() const;  // stamp, folder: when the job entered a folder with statistics
    int getPriority() const;
    quint64 getArrivalStamp() const;
    void setTimeStamp(const QString &stamp, const QString &folder), setPriority(int), setArrivalStamp(quint64);
    bool getSubmitInfo(IJFSubmitInfo &) const, failedOnce() const;  // failed once: a script asked for one retry
    void setSubmitInfo(const IJFSubmitInfo &), setFailedOnce(bool);
    QList<EmailInfo> getEmailList() const;
    void addEmailInfo(const QList<EmailInfo> &), setEmailList(const QList<EmailInfo> &);
    QString getPrivateData(const QString &tag) const;
    QStringList getPrivateDataTags() const;
    void setPrivateData(const QString &tag, const QString &value);
    void addOccurrence(const OccurrenceFullInfo &);  // the newest 200 stay
    OccurrenceFullInfo takeLastOccurrence();
    QList<OccurrenceFullInfo> getOccurrences() const;
    ProblemJobInfo getProblem() const;
    void setProblem(const ProblemJobInfo &);
    void updatePath(const QString &from, const QString &to);
};

} // namespace ZECore
