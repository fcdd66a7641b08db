#pragma once

#include <QList>
#include <QString>
#include <QStringList>

namespace ZECore {

// <settings>/jobs.db: who submitted which job; at start the tickets fill what is missing
struct JobDBInfo { QString jobId, userName; };
class JobDBManager {
public:
    static JobDBManager &instance();  // never dies
    static void finalize();  // closes it; every later call is harmless and answers empty
    int setDatabaseFiles(const QString &settingsFolder);
    void closeDatabase(), addJob(const QString &jobId, const QString &userName), removeJobs(const QStringList &jobIds);
    QList<JobDBInfo> getJobs() const, getUserJobs(const QStringList &users) const;
    QString getJobUser(const QString &jobId) const;
};

} // namespace ZECore
