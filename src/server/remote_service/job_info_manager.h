#pragma once

#include "corekit/values/value_document.h"

#include <QByteArray>
#include <QDateTime>
#include <QList>
#include <QString>
#include <QStringList>

#include <memory>

class JobDBManager;

// Clients know these numbers.
enum class InfoStatus { Ready = 0, NotAvailable = 1, Pending = 2, UnknownJob = 3 };

// What a client wants to know about the pages of a job.
struct HeavyInfoConfig
{
    QDateTime stamp;
    QString jobId;
    bool thumbnail = false;
    int thumbnailSize = 128;
    bool pages = false;
    bool horizontal = false;
    bool vertical = false;
};

// The pages of a job. A number that is not known is -1.
struct HeavyInfoData
{
    InfoStatus status = InfoStatus::NotAvailable;

    // When the job's file was last changed.
    QDateTime stamp;
    QString jobId;

    // A PNG picture in Base64.
    QByteArray thumbnail;
    qint64 pages = -1;

    // The size of the first page in points.
    qint64 horizontal = -1;
    qint64 vertical = -1;
};

// The file or folder of a job.
struct AdditionalInfoData
{
    InfoStatus status = InfoStatus::NotAvailable;
    QString jobId;
    QString fileType;
    qint64 size = 0;
    int files = 0;
    QDateTime modified;
};

// The fields that the checkpoint of a job shows, and those that it asks for.
struct MetadataInfoData
{
    InfoStatus status = InfoStatus::NotAvailable;
    QString jobId;
    QList<ZECore::MetadataToDisplay> display;
    QList<ZECore::MetadataToFill> fill;
};

// One row of a user's job list.
struct JobCachedInfo
{
    int jobType = 0;
    QString pointId;
    QString pointName;
    QString flowId;
    bool requiresMetadata = false;
    bool multipleOutputs = false;
    QList<std::pair<QString, QString>> pushConnections;
    bool reportViewing = false;
    QString reportFileName;
    bool replacingAllowed = false;
    QString prefix;
    QString name;
    QString fileType;
    qint64 size = 0;
    int files = 0;
    qint64 pages = -1;
    qint64 horizontal = -1;
    qint64 vertical = -1;
    QDateTime modified;
    QString flowName;
    std::pair<QString, QString> holdConnection;
    QDateTime onHoldSince;
    QString userName;
    QString submittedTo;
    QDateTime initiated;
    QString checkpointName;

    // When the job came to the checkpoint.
    QDateTime onAlertSince;
    QString state;
    QDateTime inStateSince;
    QList<ZECore::MetadataToDisplay> display;
    QList<ZECore::MetadataToFill> fill;

    // False tells the client to ask again.
    bool additionalDataComplete = false;
    bool metadataComplete = false;
    int internalError = 0;
};

// What remote clients see of jobs. Every call answers at once: two worker threads find out what takes time, and until they
// have, its status is Pending. Any thread may call it.
class JobInfoManager
{
public:
    explicit JobInfoManager(const JobDBManager &submittedJobs);
    ~JobInfoManager();

    // Waits for the workers. Afterwards every job is unknown.
    void stop();

    // These three give one answer for each entry, in the same order.
    QList<HeavyInfoData> getJobsHeavyInfo(const QList<HeavyInfoConfig> &configs);
    QList<AdditionalInfoData> getJobsAdditionalInfo(const QStringList &jobIds);
    QList<MetadataInfoData> getJobsMetadataInfo(const QStringList &jobIds);

    // Finished jobs stay listed for so many `hours`. `flags` is 1 for submitted jobs, 2 for checkpoint jobs and 0 for both.
    QList<JobCachedInfo> getUserJobs(const QString &user, int hours, int flags, const QStringList &checkpointJobs);

    void invalidateCachedInfo(const QStringList &jobIds);
    void invalidateCachedInfoForFlow(const QString &flowId);

private:
    struct Private;
    const std::unique_ptr<Private> d;
};
