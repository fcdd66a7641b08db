#pragma once

#include "corekit/log/log_message.h"
#include "corekit/values/value_document.h"

#include <QDateTime>
#include <QList>
#include <QSharedDataPointer>
#include <QString>
#include <QStringList>

#include <optional>
#include <utility>

namespace ZECore {

enum class IJTState {
    New = 1,
    Waiting = 2,
    Processing = 3,
    EndedBadly = 4
}; // at an element | on a connection | in a run | problem job

struct IJFSubmitInfo
{
    QString jobName, submitTime, submitPoint, userName;
};

struct OccurrenceFullInfo
{ // a history entry; empty type = none
    QString type, module, flow, element, elementId, outElement, connectionType, origin, user,
        time; // Detected, Produced, Moved, Duplicated, Processed, Failed
};

struct ProblemJobInfo
{
    QString message, reason, flowId, elementId, activeActionId, time, jobPath, module;
    LogMessage logMessage;
};

struct DatasetEntry
{
    QString name, model, file; // the file's name below the datasets folder
};

// What a step has decided and must still carry out; it travels in the ticket until the next step is decided.
struct OpenStep
{
    struct Put
    {
        QString from, to, duplicates; // duplicates: set when the name may be taken, and what happens then
    };
    struct Original
    {
        QString list, backing, entry;
        QDateTime modified;
        qint64 size = 0;
    };
    QList<Put> puts;
    QList<Original> originals;
    QStringList drops;
    bool isEmpty() const { return puts.isEmpty() && originals.isEmpty() && drops.isEmpty(); }
};

class IJTAction
{ // a value: Id, Type, Sourceobject, ObjectId, SourceFileName, Hold, Info ...
public:
    bool isNull() const { return properties_.isEmpty(); }
    QString getProperty(const QString &) const;
    void setProperty(const QString &, const QString &);
    const QList<std::pair<QString, QString>> &properties() const { return properties_; }

private:
    QList<std::pair<QString, QString>> properties_;
};

struct IJTData;

// The ticket: an implicitly shared value, cheap to copy, free of locks. Changing one changes the copy in hand;
// it counts when a JobClaim saves it or a JobStep commits it.
class IJT
{
public:
    IJT(); // null
    IJT(const IJT &);
    IJT(IJT &&) noexcept;
    IJT &operator=(const IJT &);
    IJT &operator=(IJT &&) noexcept;
    ~IJT();

    static IJT createEmptyIJT(); // for evaluations without a job
    static IJT createIJT(const QString &path, const QString &flowId,
                         const QString &flowName);         // new prefix; on disk only after a step
    static std::optional<IJT> fromXml(const QByteArray &); // none: not a ticket
    QByteArray toXml() const;
    IJT createRelated() const; // a further job of the same family: new prefix, history and data kept

    bool isNull() const;
    QString getJobId() const, getFamilyID() const; // job id = prefix
    IJTState getState() const;
    void setFamilyID(const QString &), setState(IJTState);
    QString getFlowId() const, getFlowName() const, getActiveFileName() const, getActiveFileNameTime() const;
    void setFlowInfo(const QString &id, const QString &name);
    void setActiveFileName(const QString &path); // by JobStep, where the file goes; notes the time
    IJTAction getActiveAction() const;           // "ObjectId" is the element, "SourceFileName" the job
    void setActiveAction(const IJTAction &);
    QString getActiveActionType() const;
    void setNextAction(const QString &sourceId, const QString &destinationId, const QString &type,
                       const QString &threadPriority = QStringLiteral("Normal"));
    void setHold(bool);
    bool isHeld() const;
    QString getCopiedForConnection() const, getHiddenMark() const, getLocationPath() const, getOriginalPath() const;
    void setCopiedForConnection(const QString &), setHiddenMark(const QString &);
    void setLocationPath(const QString &), setOriginalPath(const QString &); // locations lose "." and ".." components
    QString getJobState() const, getCheckpointEnterTime() const, getCheckpointLock() const, getCheckTime() const;
    QDateTime getJobStateTime() const;
    void setJobState(const QString &), setCheckpointEnterTime(), setCheckpointLock(const QString &),
        setCheckTime(const QString &), clearCheckTime();
    std::pair<QString, QString> getTimeStamp() const; // stamp, folder: when the job entered a folder with statistics
    int getPriority() const;
    quint64 getArrivalStamp() const;
    void setTimeStamp(const QString &stamp, const QString &folder), setPriority(int), setArrivalStamp(quint64);
    bool getSubmitInfo(IJFSubmitInfo &) const, failedOnce() const; // failed once: a script asked for one retry
    void setSubmitInfo(const IJFSubmitInfo &), setFailedOnce(bool);
    QList<EmailInfo> getEmailList() const;
    void addEmailInfo(const QList<EmailInfo> &), setEmailList(const QList<EmailInfo> &);
    QString getPrivateData(const QString &tag) const;
    QStringList getPrivateDataTags() const;
    void setPrivateData(const QString &tag, const QString &value);
    QList<DatasetEntry> getDatasets() const;
    void setDataset(const DatasetEntry &);          // replaces one of the same name
    void addOccurrence(const OccurrenceFullInfo &); // the newest 200 stay
    OccurrenceFullInfo takeLastOccurrence();
    QList<OccurrenceFullInfo> getOccurrences() const;
    ProblemJobInfo getProblem() const;
    void setProblem(const ProblemJobInfo &);
    void updatePath(const QString &from, const QString &to); // all stored paths at or below `from`
    bool hasLeftFlow() const;                                // in an end folder or archive: only its history counts
    void setLeftFlow(bool);
    const OpenStep &openStep() const;
    void setOpenStep(const OpenStep &);

private:
    QSharedDataPointer<IJTData> d_;
};

} // namespace ZECore
