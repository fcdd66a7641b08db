#pragma once

#include "corekit/values/value_document.h"

#include <QByteArray>
#include <QDateTime>
#include <QList>
#include <QString>
#include <QStringList>

#include <utility>

namespace ZECore {

// Answers at once; what takes time is computed by two workers and has status 2 until then
enum class InfoStatus { Ready = 0, NotAvailable = 1, Pending = 2, UnknownJob = 3 };
struct HeavyInfoConfig { QDateTime stamp; QString jobId; bool thumbnail = false; int thumbnailSize = 128; bool pages = false, horizontal = false, vertical = false; };
struct HeavyInfoData { InfoStatus status; QDateTime stamp; QString jobId; QByteArray thumbnail; qint64 pages = -1, horizontal = -1, vertical = -1; };  // Base64 PNG; points
struct AdditionalInfoData { InfoStatus status; QString jobId, fileType; qint64 size = 0; int files = 0; QDateTime modified; };
struct MetadataInfoData { InfoStatus status; QString jobId; QList<MetadataToDisplay> display; QList<MetadataToFill> fill; };
struct JobCachedInfo {
    int jobType = 0;  // 0 on its way, 1 at a checkpoint
    QString pointId, pointName, flowId; bool requiresMetadata = false, multipleOutputs = false;
    QList<std::pair<QString, QString>> pushConnections; bool reportViewing = false; QString reportFileName; bool replacingAllowed = false;
    QString prefix, name, fileType; qint64 size = 0; int files = 0; qint64 pages = -1, horizontal = -1, vertical = -1; QDateTime modified;
    QString flowName; std::pair<QString, QString> holdConnection; QDateTime onHoldSince; QString userName, submittedTo; QDateTime initiated;
    QString checkpointName; QDateTime onAlertSince; QString state; QDateTime inStateSince;
    QList<MetadataToDisplay> display; QList<MetadataToFill> fill; bool additionalDataComplete = false, metadataComplete = false; int internalError = 0;
};
class JobInfoManager {
public:
    static JobInfoManager &instance();  // never dies
    static void finalize();  // closes it; every later call is harmless and answers empty
    QList<HeavyInfoData> getJobsHeavyInfo(const QList<HeavyInfoConfig> &);  // one answer per entry, in order
    QList<AdditionalInfoData> getJobsAdditionalInfo(const QStringList &jobIds);
    QList<MetadataInfoData> getJobsMetadataInfo(const QStringList &jobIds);
    static HeavyInfoData measure(const QString &path, int thumbnailSize = 0);  // at once, for scripts
    // hours: how long finished jobs stay listed. flags: 1 submitted jobs, 2 checkpoint jobs, 0 both.
    QList<JobCachedInfo> getUserJobs(const QString &user, int hours, int flags, const QStringList &checkpointJobs);
    void invalidateCachedInfo(const QStringList &jobIds), invalidateCachedInfoForFlow(const QString &flowId);
};

} // namespace ZECore
