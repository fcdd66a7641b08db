#pragma once

#include <QList>
#include <QString>
#include <QStringList>

namespace ZECore {

struct JobDBInfo
{
    QString jobId, userName;
};

// <settings>/jobs.db: who submitted which job. Any thread.
class JobDBManager
{
public:
    static JobDBManager &instance();                     // never dies
    static void finalize();                              // closes it; every later call is harmless and answers empty
    int setDatabaseFiles(const QString &settingsFolder); // 1: failed; after FileManager::open: tickets fill what is missing
    void closeDatabase(), addJob(const QString &jobId, const QString &userName), removeJobs(const QStringList &jobIds);
    QList<JobDBInfo> getJobs() const, getUserJobs(const QStringList &users) const;
    QString getJobUser(const QString &jobId) const;
};

} // namespace ZECore
