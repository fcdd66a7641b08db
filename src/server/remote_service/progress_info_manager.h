#pragma once

#include "corekit/tickets/ijt.h"

#include <QHash>
#include <QString>
#include <QStringList>

#include <mutex>
#include <optional>

class JobDBManager;

// How far a submitted job has come.
struct ClientProgressEntry
{
    QString jobName;
    QString flowName;
    QString submitPoint;
    QString submitted;
    QString state;
    QString enteredState;

    // Empty, or the name of the connection that holds the job or of the checkpoint where it waits: "Yes" if that has none.
    QString onHold;
    QString checkpoint;
    QString fullUserName;
};

// Tells users the progress of submitted jobs. The tickets of finished jobs are on disk only, so what they say is cached; those of
// jobs on their way are in memory, and are asked each time. Any thread may call it.
class ProgressInfoManager
{
public:
    explicit ProgressInfoManager(JobDBManager &submittedJobs);

    // The jobs of the user and of the users he watches: all that are on their way, and the finished ones that were submitted in
    // the last so many hours. A job whose ticket is gone is dropped from the job database.
    QList<ClientProgressEntry> getProgress(const QString &user, int hours);

    void removeItems(const QStringList &jobIds);
    void invalidateItemsForFlow(const QString &flowId);

private:
    struct Item
    {
        ClientProgressEntry entry;
        bool hidden = false;
        bool mobile = false;
        QString flowId;
        QString filePath;
        bool fileExisted = false;
    };

    static Item itemOf(const ZECore::IJT &ticket);
    std::optional<Item> getItem(const QString &jobId);
    std::optional<Item> cachedItem(const QString &jobId) const;

    JobDBManager &m_submittedJobs;
    mutable std::mutex m_mutex;
    QHash<QString, Item> m_finishedJobs;
};
