#pragma once

#include "corekit/metadata/job_measures.h"
#include "server/points/checkpoint.h"
#include "server/remote_service/background_answers.h"

#include <QByteArray>
#include <QCache>
#include <QDateTime>

class JobDBManager;

// Clients know the numbers of these three.
enum class InfoStatus { Ready = 0, NotAvailable = 1, Pending = 2, UnknownJob = 3 };
enum class UserJobType { Submitted = 0, AwaitsDecision = 1 };
enum class JobSelection { All = 0, Submitted = 1, AtCheckpoints = 2 };

// The pages of a job. A number that is not known is -1.
struct HeavyInfoData
{
    InfoStatus status = InfoStatus::NotAvailable;

    // When the job's file was last changed.
    QDateTime stamp;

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
    QString fileType;
    qint64 size = 0;
    int files = 0;
    QDateTime modified;
};

// The fields that the checkpoint of a job shows, and those that it asks for.
struct MetadataInfoData
{
    InfoStatus status = InfoStatus::NotAvailable;
    QList<ZECore::MetadataToDisplay> display;
    QList<ZECore::MetadataToFill> fill;
};

// One row of a user's job list.
struct JobCachedInfo
{
    UserJobType jobType = UserJobType::Submitted;
    QString prefix;
    QString name;
    QString flowId;
    QString flowName;
    QString userName;
    QString submittedTo;
    QDateTime initiated;
    QString state;
    QDateTime inStateSince;
    AdditionalInfoData file;
    HeavyInfoData pages;

    // These two are set for a job that is on hold.
    CheckpointConnection holdConnection;
    QDateTime onHoldSince;

    // The checkpoint where the job waits, and since when.
    QString checkpointName;
    QDateTime onAlertSince;

    // The rest is set only when the user may decide about the job.
    QString pointId;
    QString pointName;
    bool requiresMetadata = false;
    bool multipleOutputs = false;
    QList<CheckpointConnection> pushConnections;
    bool reportViewing = false;
    QString reportFileName;
    bool replacingAllowed = false;
    MetadataInfoData fields;
};

// What remote clients see of jobs. Every call answers at once: worker threads find out what takes time, and until they have, its
// status is Pending. They work for the users in turn. The caller checks who may see a job. Any thread may call it.
class JobInfoManager
{
public:
    explicit JobInfoManager(const JobDBManager &submittedJobs);
    ~JobInfoManager();

    // Ends the programs that read pages, and waits for the workers. Afterwards every job is unknown.
    void stop();

    // `thumbnailSize` is the longer edge in pixels. Without it no thumbnail is made.
    HeavyInfoData getHeavyInfo(const QString &user, const QString &jobId, std::optional<int> thumbnailSize = {});
    AdditionalInfoData getAdditionalInfo(const QString &user, const QString &jobId);

    // Only for a user of the checkpoint where the job waits, and for the designer, which has no name.
    MetadataInfoData getMetadataInfo(const QString &user, const QString &jobId);

    // The jobs that wait for the user's decision, which are `checkpointJobs`, and the submitted jobs that he may see. Finished
    // ones stay listed for so many `hours`.
    QList<JobCachedInfo> getUserJobs(const QString &user, int hours, JobSelection selection, const QStringList &checkpointJobs);

    void invalidateCachedInfo(const QStringList &jobIds);
    void invalidateCachedInfoForFlow(const QString &flowId);

private:
    std::optional<ZECore::IJT> ticketOf(const QString &jobId) const;
    JobCachedInfo describe(const QString &user, const ZECore::IJT &ticket, bool awaitsUser);
    HeavyInfoData measurePages(const QString &path, int thumbnailSize);
    std::optional<ZECore::JobMeasures> drawOnce(const QString &path, int size);

    const JobDBManager &m_submittedJobs;
    ZECore::TaskThreads m_workers;
    BackgroundAnswers<HeavyInfoData> m_heavy{m_workers};
    BackgroundAnswers<AdditionalInfoData> m_additional{m_workers};
    BackgroundAnswers<MetadataInfoData> m_metadata{m_workers};
    std::stop_source m_stop;

    // The pages that were drawn last, by path and version of their files. Each thumbnail is scaled from its drawing.
    std::mutex m_drawingsMutex;
    QCache<QString, std::optional<ZECore::JobMeasures>> m_drawings;
};
