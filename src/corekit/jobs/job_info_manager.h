#pragma once

#include "corekit/values/value_document.h"

#include <QByteArray>
#include <QDateTime>
#include <QList>
#include <QString>
#include <QStringList>

#include <memory>
#include <utility>

namespace ZECore {

enum class InfoStatus { Ready = 0, NotAvailable = 1, Pending = 2, UnknownJob = 3 };

struct HeavyInfoConfig
{
    QDateTime stamp;
    QString jobId;
    bool thumbnail = false;
    int thumbnailSize = 128;
    bool pages = false, horizontal = false, vertical = false;
};

struct HeavyInfoData
{
    InfoStatus status = InfoStatus::NotAvailable;
    QDateTime stamp; // the age of the job's file
    QString jobId;
    QByteArray thumbnail;                              // PNG as Base64
    qint64 pages = -1, horizontal = -1, vertical = -1; // the size of the first page in points
};

struct AdditionalInfoData
{
    InfoStatus status = InfoStatus::NotAvailable;
    QString jobId, fileType;
    qint64 size = 0;
    int files = 0;
    QDateTime modified;
};

struct MetadataInfoData
{
    InfoStatus status = InfoStatus::NotAvailable;
    QString jobId;
    QList<MetadataToDisplay> display;
    QList<MetadataToFill> fill;
};

struct JobCachedInfo
{
    int jobType = 0; // 0 on its way, 1 at a checkpoint
    QString pointId, pointName, flowId;
    bool requiresMetadata = false, multipleOutputs = false;
    QList<std::pair<QString, QString>> pushConnections; // id, name
    bool reportViewing = false;
    QString reportFileName;
    bool replacingAllowed = false;
    QString prefix, name, fileType;
    qint64 size = 0;
    int files = 0;
    qint64 pages = -1, horizontal = -1, vertical = -1;
    QDateTime modified;
    QString flowName;
    std::pair<QString, QString> holdConnection; // id, name
    QDateTime onHoldSince;
    QString userName, submittedTo;
    QDateTime initiated;
    QString checkpointName;
    QDateTime onAlertSince; // how long it has waited at the checkpoint
    QString state;
    QDateTime inStateSince;
    QList<MetadataToDisplay> display;
    QList<MetadataToFill> fill;
    bool additionalDataComplete = false, metadataComplete = false; // false: ask again
    int internalError = 0;
};

// What remote clients see of jobs. Answers at once: two workers work out what takes time, and until then its status is Pending.
// Any thread.
class JobInfoManager
{
public:
    static JobInfoManager &instance(); // never dies
    static void finalize();            // closes it; every later call is harmless and answers empty

    QList<HeavyInfoData> getJobsHeavyInfo(const QList<HeavyInfoConfig> &); // one answer per entry, in order
    QList<AdditionalInfoData> getJobsAdditionalInfo(const QStringList &jobIds);
    QList<MetadataInfoData> getJobsMetadataInfo(const QStringList &jobIds);
    static HeavyInfoData measure(const QString &path, int thumbnailSize = 0); // at once, for scripts

    // hours: how long finished jobs stay listed. flags: 1 submitted jobs, 2 checkpoint jobs, 0 both.
    QList<JobCachedInfo> getUserJobs(const QString &user, int hours, int flags, const QStringList &checkpointJobs);
    void invalidateCachedInfo(const QStringList &jobIds);
    void invalidateCachedInfoForFlow(const QString &flowId);

private:
    JobInfoManager();
    struct Private;
    const std::unique_ptr<Private> d;
};

} // namespace ZECore
