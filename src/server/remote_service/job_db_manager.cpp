/*
 * Keeps a table of job id, submitter and entry time, and completes it from the job tickets
 * whenever it is opened. Opening comes first: it creates the file, or replaces a damaged one, and
 * then enters the submitted jobs that the table lacks. Afterwards single jobs are added and lists
 * of jobs removed, while the two list queries share one select helper. All of this goes through
 * the same file object.
 */
#include "server/remote_service/job_db_manager.h"

#include "corekit/base/time_text.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/log/log_message.h"
#include "server/points/remote_point.h"

#include <QVariant>

using namespace Qt::StringLiterals;

using namespace ZECore;

namespace {

constexpr char jobSchema[] =
    "CREATE TABLE IF NOT EXISTS jobs(jobid TEXT PRIMARY KEY, username TEXT NOT NULL, added TEXT NOT NULL);"
    "CREATE INDEX IF NOT EXISTS jobs_user ON jobs(username);";

// Opening reads only the first page, so a damage behind it does not show there.
bool isWhole(SqliteFile &file)
{
    // It stays false when the check fails or gives no row, so a file that can't be read counts as
    // damaged too.
    bool isFine = false;
    file.exec("PRAGMA quick_check(1)", {}, [&](const QVariantList &row) { isFine = row[0].toString() == u"ok"; });
    return isFine;
}

} // namespace

bool JobDBManager::setDatabaseFiles(const QString &settingsFolder)
{
    const QString path = settingsFolder + u"/jobs.db"_s;
    const bool isOpen = m_file.open(path, SqliteFile::Mode::Create, jobSchema);
    // Only damage leads to a rebuild. A file that can't be opened for another reason stays where
    // it is, and the caller learns of the failure.
    if (!isOpen && !m_file.isDamaged())
        return false;
    if (!isOpen || !isWhole(m_file)) {
        // It is rebuilt from the tickets below.
        m_file.close();
        SqliteFile::setAside(path);
        if (!m_file.open(path, SqliteFile::Mode::Create, jobSchema))
            return false;
    }
    m_file.transaction([this] {
        for (const QString &jobId : FileManager::instance().getJobIds()) {
            const auto ticket = FileManager::instance().getFileIJTByPrefix(jobId);
            const auto info = ticket ? ticket->getSubmitInfo() : std::nullopt;

            // Jobs that were made from a submitted one carry its user too, and so does a job that he has only pushed.
            if (info && !info->userName.isEmpty() && !info->submitPoint.isEmpty() && ticket->getFamilyID() == jobId)
                addJob(jobId, submitterOf(*info));
        }
        return true;
    });
    return true;
}

void JobDBManager::closeDatabase()
{
    m_file.close();
}

void JobDBManager::addJob(const QString &jobId, const QString &userName)
{
    // A job id that is already there is no error: its row keeps the first user and time. So every
    // start can offer all jobs again without changing the order of the lists.
    if (!m_file.exec("INSERT OR IGNORE INTO jobs VALUES(?,?,?)", {jobId, userName, stampTime()}))
        log_assert(u"Job %1 can't be entered in the job database: %2"_s.arg(jobId, m_file.lastError()), "JobDBManager::addJob");
}

void JobDBManager::removeJobs(const QStringList &jobIds)
{
    if (jobIds.isEmpty())
        return;
    // One transaction for the whole list, as SQLite would otherwise commit each deletion by
    // itself.
    m_file.transaction([&] {
        for (const QString &jobId : jobIds)
            m_file.exec("DELETE FROM jobs WHERE jobid=?", {jobId});
        return true;
    });
}

QList<JobDBInfo> JobDBManager::getJobs() const
{
    return selectJobs("SELECT jobid, username FROM jobs ORDER BY added, jobid", {});
}

QList<JobDBInfo> JobDBManager::getUserJobs(const QStringList &users) const
{
    // The order by time holds only within one user. A name that is given twice brings its jobs
    // twice.
    QList<JobDBInfo> jobs;
    for (const QString &user : users)
        jobs += selectJobs("SELECT jobid, username FROM jobs WHERE username=? ORDER BY added, jobid", {user});
    return jobs;
}

// The statement must select the job id first and the user name second, as the rows are read by
// position.
QList<JobDBInfo> JobDBManager::selectJobs(const char *sql, const QVariantList &values) const
{
    QList<JobDBInfo> jobs;
    m_file.exec(sql, values, [&](const QVariantList &row) { jobs << JobDBInfo{row[0].toString(), row[1].toString()}; });
    return jobs;
}

QString JobDBManager::getJobUser(const QString &jobId) const
{
    // The job id is the primary key, so there is one row at most. Without one the text stays
    // empty.
    QString user;
    m_file.exec("SELECT username FROM jobs WHERE jobid=?", {jobId}, [&](const QVariantList &row) { user = row[0].toString(); });
    return user;
}
