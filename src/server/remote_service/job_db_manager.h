#pragma once

#include "corekit/base/sqlite_file.h"

#include <QList>
#include <QString>
#include <QStringList>

struct JobDBInfo
{
    QString jobId;
    QString userName;
};

// The file <settings>/jobs.db, an index of who submitted which job. Any thread may call it. While it is closed, changes are
// ignored and questions are answered with nothing.
class JobDBManager
{
public:
    // Opens or creates the file and adds the jobs that only the tickets know, so FileManager must be open. A damaged file is
    // set aside and rebuilt.
    [[nodiscard]] bool setDatabaseFiles(const QString &settingsFolder);
    void closeDatabase();

    // A failure is logged. The next start adds the job if it is still on its way.
    void addJob(const QString &jobId, const QString &userName);
    void removeJobs(const QStringList &jobIds);

    // All submitted jobs, the oldest first.
    QList<JobDBInfo> getJobs() const;

    // The jobs of these users, user by user.
    QList<JobDBInfo> getUserJobs(const QStringList &users) const;

    // Empty when the job was not submitted by a user.
    QString getJobUser(const QString &jobId) const;

private:
    QList<JobDBInfo> selectJobs(const char *sql, const QVariantList &values) const;

    mutable ZECore::SqliteFile m_file;
};
