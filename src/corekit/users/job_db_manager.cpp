/*
 * Keeps a table of job ids and the names of the users who submitted them, through one SQLite
 * connection for the whole process. setDatabaseFiles() has to come first: it opens or recreates
 * the file and adds jobs that the tickets know but the table lacks. The other methods run their
 * statements on that connection.
 */
#include "corekit/users/job_db_manager.h"

#include "corekit/base/sqlite_file.h"
#include "corekit/base/time_text.h"
#include "corekit/jobs/file_manager.h"

#include <QVariant>

namespace ZECore {

namespace {

constexpr char schema[] = "CREATE TABLE IF NOT EXISTS jobs(jobid TEXT PRIMARY KEY, username TEXT NOT NULL, added TEXT NOT NULL);"
                          "CREATE INDEX IF NOT EXISTS jobs_user ON jobs(username);";

SqliteFile &jobFile()
{
    // Not destroyed at exit, so threads or static destructors that run late still find an object.
    static SqliteFile *file = new SqliteFile;
    return *file;
}

// Appends to jobs, which getUserJobs() needs to collect several users. The statement must select
// the id first and the name second.
void readJobs(QList<JobDBInfo> &jobs, const char *sql, const QVariantList &values)
{
    jobFile().exec(sql, values, [&](const QVariantList &row) { jobs << JobDBInfo{row[0].toString(), row[1].toString()}; });
}

} // namespace

JobDBManager &JobDBManager::instance()
{
    static JobDBManager *manager = new JobDBManager;
    return *manager;
}

void JobDBManager::finalize()
{
    instance().closeDatabase();
}

int JobDBManager::setDatabaseFiles(const QString &settingsFolder)
{
    const QString path = settingsFolder + QStringLiteral("/jobs.db");
    if (!jobFile().open(path, SqliteFile::Mode::Create, schema)) {
        // A file that fails for another reason stays where it is; only a damaged one is replaced.
        if (!jobFile().isDamaged())
            return 1;
        SqliteFile::setAside(path); // the tickets know nearly all that was in it
        if (!jobFile().open(path, SqliteFile::Mode::Create, schema))
            return 1;
    }
    // One transaction saves a commit for each job. Rows that exist keep their time, while those
    // added here get the present one and so sort after older jobs.
    jobFile().transaction([this] {
        for (const QString &jobId : FileManager::instance().getJobIds()) {
            IJFSubmitInfo info;
            const auto ticket = FileManager::instance().getFileIJTByPrefix(jobId);
            if (ticket && ticket->getSubmitInfo(info) && !info.userName.isEmpty())
                addJob(jobId, info.userName);
        }
        return true;
    });
    return 0;
}

void JobDBManager::closeDatabase()
{
    jobFile().close();
}

void JobDBManager::addJob(const QString &jobId, const QString &userName)
{
    jobFile().exec("INSERT OR IGNORE INTO jobs VALUES(?,?,?)", {jobId, userName, stampTime()});
}

void JobDBManager::removeJobs(const QStringList &jobIds)
{
    if (jobIds.isEmpty())
        return;
    jobFile().transaction([&] {
        for (const QString &jobId : jobIds)
            jobFile().exec("DELETE FROM jobs WHERE jobid=?", {jobId});
        return true;
    });
}

QList<JobDBInfo> JobDBManager::getJobs() const
{
    QList<JobDBInfo> jobs;
    readJobs(jobs, "SELECT jobid, username FROM jobs ORDER BY added, jobid", {});
    return jobs;
}

// Sorted by time within each user, not overall: the users follow each other as in the list, and a
// name given twice yields its jobs twice.
QList<JobDBInfo> JobDBManager::getUserJobs(const QStringList &users) const
{
    QList<JobDBInfo> jobs;
    for (const QString &user : users)
        readJobs(jobs, "SELECT jobid, username FROM jobs WHERE username=? ORDER BY added, jobid", {user});
    return jobs;
}

QString JobDBManager::getJobUser(const QString &jobId) const
{
    QString user;
    jobFile().exec("SELECT username FROM jobs WHERE jobid=?", {jobId},
                   [&](const QVariantList &row) { user = row[0].toString(); });
    return user;
}

} // namespace ZECore
