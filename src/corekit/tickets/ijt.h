#pragma once

#include "corekit/log/log_message.h"
#include "corekit/tickets/open_step.h"
#include "corekit/values/value_document.h"

#include <QDateTime>
#include <QList>
#include <QSharedDataPointer>
#include <QString>
#include <QStringList>

#include <optional>
#include <utility>

namespace ZECore {

// A job has just reached an element, waits on a connection, or is a problem job. The numbers stand in ticket files.
enum class IJTState { New = 1, Waiting = 2, EndedBadly = 4 };

struct IJFSubmitInfo
{
    QString jobName;
    QString submitTime;
    QString submitPoint;
    QString userName;
};

// One entry of a job's history.
struct OccurrenceFullInfo
{
    // "Detected", "Produced", "Moved", "Duplicated", "Processed" or "Failed". Empty: this is no entry.
    QString type;
    QString module;
    QString flow;
    QString element;
    QString elementId;
    QString outElement;
    QString connectionType;
    QString origin;
    QString user;
    QString time;
};

struct ProblemJobInfo
{
    QString message;
    QString reason;
    QString flowId;
    QString elementId;
    QString activeActionId;
    QString time;

    // Where the job stood when it failed. A retry sends it back there.
    QString jobPath;

    // The connection on which the job was waiting, if any. A retry sends it over that one alone.
    QString connectionId;
    QString module;
    LogMessage logMessage;
};

struct DatasetEntry
{
    QString name;
    QString model;

    // The file's name below the datasets folder.
    QString file;
};

// What happens to a job next, as named texts: "Id", "Type", "Sourceobject", "ObjectId", "SourceFileName", "Hold", "Info".
class IJTAction
{
public:
    // The type of the action that decides where a job goes next. Any other action has the type of its element.
    static constexpr QLatin1StringView arrivalType{"Arrival"};

    bool isNull() const { return m_properties.isEmpty(); }
    QString getProperty(const QString &name) const;
    void setProperty(const QString &name, const QString &value);
    const QList<std::pair<QString, QString>> &properties() const { return m_properties; }

    // The element that the job comes from.
    QString sourceId() const;

    // The element that is to work on the job.
    QString elementId() const;

    // Counts the actions of one job.
    int number() const;

private:
    QList<std::pair<QString, QString>> m_properties;
};

struct IJTData;

// A job's ticket (internal job ticket): an implicitly shared value, cheap to copy, free of locks. Changing one changes only that
// copy; the change counts when a JobClaim saves it or a JobStep commits it.
class IJT
{
public:
    // A null ticket.
    IJT();
    IJT(const IJT &);
    IJT(IJT &&) noexcept;
    IJT &operator=(const IJT &);
    IJT &operator=(IJT &&) noexcept;
    ~IJT();

    // For evaluations without a job.
    static IJT createEmptyIJT();

    // A ticket with a new prefix. It is on disk only after a step.
    static IJT createIJT(const QString &path, const QString &flowId, const QString &flowName);

    // Empty when the text is no ticket.
    static std::optional<IJT> fromXml(const QByteArray &);

    QByteArray toXml() const;

    // A further job of the same family: it has a new prefix, and this job's history and data.
    IJT createRelated() const;

    bool isNull() const;

    // The job's id is the prefix of its file name.
    QString getJobId() const;
    QString getFamilyID() const;
    void setFamilyID(const QString &id);

    IJTState getState() const;
    void setState(IJTState);

    // True while the job waits on the connection that it has chosen. One that has ended behind it keeps that state.
    bool isWaiting() const;

    QString getFlowId() const;
    QString getFlowName() const;
    void setFlowInfo(const QString &id, const QString &name);

    // The path of the job's file, and since when it lies there. JobStep sets it.
    QString getActiveFileName() const;
    QString getActiveFileNameTime() const;
    void setActiveFileName(const QString &path);

    // The path under which the job's users see its file, and by which everybody but the element that reads it asks for it. The
    // server may have taken the file elsewhere for that time.
    QString getHomePath() const;
    bool isTakenIn() const;

    // For a ticket that has just got another path: only the file's place has changed. The job still counts as lying where it lay
    // before, and since then.
    void keepHomeOf(const IJT &before);

    // What platform::identityOf() said of the job's file. In a last folder its name may lack the prefix, and another job's file
    // may get the same name. Empty in tickets of earlier versions, unless the job has left its flow.
    QString getFileIdentity() const;
    void setFileIdentity(const QString &identity);

    // What platform::ownerOf() said of the job's file. Empty in tickets of earlier versions.
    QString getFileOwner() const;
    void setFileOwner(const QString &owner);

    // Whose job it is: the remote user who has submitted it, or the owner of the file that has arrived. It stays so when an
    // element makes a new file. Empty until the first step.
    QString getOwner() const;
    void setOwner(const QString &owner);

    IJTAction getActiveAction() const;
    void setActiveAction(const IJTAction &);
    QString getActiveActionType() const;

    // Replaces the action by the next one, for the job's file as it is named now.
    void setNextAction(const QString &sourceId, const QString &destinationId, const QString &type);

    bool isHeld() const;
    void setHold(bool isHeld);

    // The connection on which the job waits, or over which it came.
    QString getCopiedForConnection() const;
    void setCopiedForConnection(const QString &connectionId);

    // When a clean-up first found the job's file gone. Empty while it is there.
    QString getDeletionCheckTime() const;
    void setDeletionCheckTime(const QString &time);

    // "Yes" hides the job from remote users.
    QString getHiddenMark() const;
    void setHiddenMark(const QString &mark);

    // The folders that an archive hierarchy makes for the job. Components "." and ".." are dropped.
    QString getLocationPath() const;
    void setLocationPath(const QString &path);

    // Where the job lay below its submit hierarchy.
    QString getOriginalPath() const;
    void setOriginalPath(const QString &path);

    // Tells the parts of one order apart that have the same name, such as "front/print.pdf" and "back/print.pdf": a checksum of
    // the places at which they lay. 0 for a job that came by itself.
    quint32 getPart() const;
    void setPart(quint32 part);

    // For a job that is taken out of the one from whose ticket its own was made.
    void addPartPlace(const QString &place);

    // The name that the job came with, if the server had to change it; else empty.
    QString getOriginalName() const;
    void setOriginalName(const QString &name);

    QString getJobState() const;
    QDateTime getJobStateTime() const;
    void setJobState(const QString &state);

    // For an element that gives a state to its jobs; an empty one leaves them theirs. Returns the state that has ended with this
    // and since when the job had it, for LogManager::addJobStateItem().
    std::pair<QString, QDateTime> enterJobState(const QString &state);

    QString getCheckpointEnterTime() const;

    // Sets it to now.
    void setCheckpointEnterTime();

    QString getCheckpointLock() const;
    void setCheckpointLock(const QString &lock);

    // When the job entered a folder that keeps statistics, and that folder's name.
    std::pair<QString, QString> getTimeStamp() const;
    void setTimeStamp(const QString &stamp, const QString &folder);

    int getPriority() const;

    // Expressions and scripts may give any number, such as the size of the job.
    void setPriority(double priority);

    // Orders jobs of equal priority.
    quint64 getArrivalStamp() const;
    void setArrivalStamp(quint64 stamp);

    // How many results an application has written for the job since it lies where it is.
    int getResultCount() const;
    void setResultCount(int count);

    // Who submitted the job, when and where. Empty when that is not known.
    std::optional<IJFSubmitInfo> getSubmitInfo() const;
    void setSubmitInfo(const IJFSubmitInfo &);

    // True when a script has used its one retry at the current element.
    bool failedOnce() const;
    void setFailedOnce(bool hasFailed);

    QList<EmailInfo> getEmailList() const;
    void addEmailInfo(const QList<EmailInfo> &);
    void setEmailList(const QList<EmailInfo> &);

    QString getPrivateData(const QString &tag) const;
    QStringList getPrivateDataTags() const;
    void setPrivateData(const QString &tag, const QString &value);

    QList<DatasetEntry> getDatasets() const;

    // Replaces a dataset of the same name.
    void setDataset(const DatasetEntry &);

    // The newest 200 entries stay.
    void addOccurrence(const OccurrenceFullInfo &);
    OccurrenceFullInfo takeLastOccurrence();
    QList<OccurrenceFullInfo> getOccurrences() const;

    ProblemJobInfo getProblem() const;
    void setProblem(const ProblemJobInfo &);

    // Changes all stored paths at or below `from`. False when there was none.
    bool updatePath(const QString &from, const QString &to);

    // True in an end folder or archive: from then on only the job's history counts.
    bool hasLeftFlow() const;
    void setLeftFlow(bool hasLeft);

    // True when it has left its flow, and its last step is done completely.
    bool isFinished() const;

    // True when the job must not be taken for a newcomer in its folder after a power cut: it is one of several copies, or a
    // result that waits beside its original's place, or a problem job. Its ticket and its next step are therefore flushed to
    // disk.
    bool needsFlush() const;
    void setNeedsFlush(bool isNeeded);

    // True when the job's last arrival sent copies of it over other connections too.
    bool hasSiblings() const;
    void setHasSiblings(bool has);

    // The job whose step made this one; empty once this one has made a step of its own.
    QString getMakerId() const;
    void setMakerId(const QString &jobId);

    const OpenStep &openStep() const;
    void setOpenStep(const OpenStep &);

private:
    QSharedDataPointer<IJTData> m_data;
};

} // namespace ZECore
