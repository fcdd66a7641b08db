/*
 * Keeps log records, the time that jobs spent in folders and states, and a few remembered values
 * in one SQLite file. open() sets the path, and write() and replaceDamaged() reopen that same path
 * later. Changes go through m_writer, while the queries that only read go through m_reader. The
 * value "open" in logstate is 1 while the file is in use and 0 after close(), so the next open()
 * can tell whether the last run ended properly.
 */
#include "corekit/log/log_database.h"

#include "corekit/base/time_text.h"
#include "corekit/log/log_fields.h"
#include "corekit/log/log_types.h"
#include "platform/paths.h"

#include <QDir>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// The columns after id must keep the order of logRecordFields, because recordOf() reads them by
// position. IF NOT EXISTS leaves a table that is already there as it is, so a column added here
// doesn't reach existing files. AUTOINCREMENT never gives a number twice, even after deletions,
// and the queries with "id>?" count on growing numbers.
constexpr const char *logSchema = R"(
CREATE TABLE IF NOT EXISTS logmessages(id INTEGER PRIMARY KEY AUTOINCREMENT, itemtime TEXT, type TEXT, module TEXT, operation TEXT,
  argument TEXT, ticket TEXT, flow TEXT, element TEXT, user TEXT, folder TEXT, outfolder TEXT, file TEXT, outfile TEXT);
CREATE INDEX IF NOT EXISTS logmessages_ticket ON logmessages(ticket);
CREATE INDEX IF NOT EXISTS logmessages_time ON logmessages(itemtime);
CREATE TABLE IF NOT EXISTS folderstat(folder TEXT PRIMARY KEY, first TEXT, last TEXT, count INTEGER, totaltime REAL);
CREATE TABLE IF NOT EXISTS jobstate(state TEXT PRIMARY KEY, first TEXT, last TEXT, count INTEGER, totaltime REAL);
CREATE TABLE IF NOT EXISTS logstate(key TEXT PRIMARY KEY, value TEXT);
)";

LogRecord recordOf(const QVariantList &row)
{
    LogRecord record;
    record.id = row[0].toLongLong();
    int column = 0;
    // The column is raised before it is used, so the first field, itemtime, reads row[1], and
    // row[0] stays with the id.
    for (const LogRecordField &field : logRecordFields)
        record.*field.text = row[++column].toString();
    return record;
}

// The keys are our own words, so they may stand in the statement.
QString typeCondition(RecFlags flags)
{
    QStringList keys;
    for (const LogTypeInfo &info : logTypes) {
        if (flags & info.flag)
            keys.append(u"'%1'"_s.arg(QLatin1String(info.key)));
    }
    // Without a matching flag this is "type IN ()", which SQLite accepts and which matches no
    // record.
    return u"type IN (%1)"_s.arg(keys.join(u','));
}

} // namespace

LogManager::Opened LogDatabase::open(const QString &folder)
{
    close();
    if (!platform::makeClosedFolder(folder))
        return LogManager::Opened::Failed;
    m_file = QDir(folder).filePath(u"logmessages.db"_s);
    const bool isWhole = openFile();
    // Only damage is answered with a new file. After another failure, such as a folder without
    // write permission, the file stays where it is.
    if (!isWhole && !replaceDamaged())
        return LogManager::Opened::Failed;
    // The old value must be read before it is overwritten. A new file has no such value, gives an
    // empty text and counts as properly closed.
    const bool wasOpen = state("open") == u"1";
    setState("open", u"1"_s);
    return wasOpen || !isWhole ? LogManager::Opened::NotClosed : LogManager::Opened::Ok;
}

bool LogDatabase::openFile()
{
    // The writer comes first, since it creates the file and its tables, which a read-only
    // connection can't do.
    m_isOpen = m_writer.open(m_file, SqliteFile::Mode::Create, logSchema) && m_reader.open(m_file, SqliteFile::Mode::ReadOnly);
    return m_isOpen;
}

void LogDatabase::close()
{
    // The writer is asked instead of m_isOpen, which is also false when only the reader could not
    // be opened.
    if (m_writer.isOpen())
        setState("open", u"0"_s);
    m_isOpen = false;
    m_reader.close();
    m_writer.close();
}

QString LogDatabase::path() const
{
    return m_file;
}

void LogDatabase::setSafe(bool isSafe)
{
    m_writer.exec(isSafe ? "PRAGMA synchronous=FULL" : "PRAGMA synchronous=NORMAL");
}

bool LogDatabase::write(const QList<LogRecord> &records)
{
    // SQLite would go on writing into a file that somebody has deleted.
    const bool isUsable = m_isOpen && QFileInfo::exists(m_file);
    if (!isUsable && !openAgain())
        return false;
    // The first insert that fails ends all_of, and its false undoes the whole transaction.
    // LogManager hands refused records in again, so those of a half-written list would be stored
    // twice.
    return m_writer.transaction([&] {
        return std::all_of(records.begin(), records.end(), [this](const LogRecord &record) {
            QVariantList values;
            for (const LogRecordField &field : logRecordFields)
                values.append(record.*field.text);
            return m_writer.exec(
                "INSERT INTO logmessages(itemtime,type,module,operation,argument,ticket,flow,element,user,folder,"
                "outfolder,file,outfile) VALUES(?,?,?,?,?,?,?,?,?,?,?,?,?)",
                values);
        });
    });
}

bool LogDatabase::replaceDamaged()
{
    if (!m_writer.isDamaged())
        return false;
    SqliteFile::setAside(m_file);
    return openAgain();
}

bool LogDatabase::openAgain()
{
    m_reader.close();
    m_writer.close();
    m_isOpen = platform::makeClosedFolder(QFileInfo(m_file).path()) && openFile();
    // A file begun just now has no such value yet. Without it, a crash from here on would look
    // like a proper end to the next open().
    setState("open", u"1"_s);
    return m_isOpen;
}

std::optional<QList<LogRecord>> LogDatabase::read(const QString &condition, const QVariantList &values) const
{
    QList<LogRecord> found;
    // The condition is pasted in as it stands and may bring its own ORDER BY and LIMIT, so it has
    // to come from our own code. Whatever comes from outside belongs in values.
    const QString sql = "SELECT * FROM logmessages WHERE " + condition;
    const bool isRead = m_reader.exec(sql.toUtf8(), values, [&](const QVariantList &row) { found.append(recordOf(row)); });
    return isRead ? std::optional(found) : std::nullopt;
}

QList<LogRecord> LogDatabase::records(const QString &condition, const QVariantList &values) const
{
    return read(condition, values).value_or(QList<LogRecord>());
}

// Records have the local time, which goes back when summer time ends and when the clock is set. Their numbers always grow. The
// index on the time holds the number, too, so the answer is always its nearest entry.
qint64 LogDatabase::lastIdOf(const QString &time) const
{
    qint64 id = 0;
    m_reader.exec("SELECT id FROM logmessages WHERE itemtime<=? ORDER BY itemtime DESC, id DESC LIMIT 1", {time},
                  [&](const QVariantList &row) { id = row[0].toLongLong(); });
    return id;
}

QList<LogRecord> LogDatabase::recordsAfter(const QDateTime &after, RecFlags flags, int limit) const
{
    // Records are selected by number and not by time, or those logged after the clock went back
    // would be missed. When lastIdOf() finds nothing it gives 0, and "id>0" takes records from the
    // very first one.
    const QString wanted = u"id>? AND "_s + typeCondition(flags);
    // With limit 2 and the records 11 at 10:00, 12 at 10:01 and 13 at 10:01, this query finds 11
    // and 12, and the next one adds 13. The answer may thus be longer than the limit. The test for
    // limit > 0 also keeps last() from being called on an empty list.
    QList<LogRecord> found = records(wanted + " ORDER BY id LIMIT ?", {lastIdOf(stampTime(after)), limit});
    // The next question begins after the time of the last record, so all of that time belong to this answer.
    if (limit > 0 && found.size() == limit)
        found += records(wanted + " AND itemtime=? ORDER BY id", {found.last().id, found.last().itemtime});
    return found;
}

qint64 LogDatabase::info(LogManager::Info kind, const QString &jobId) const
{
    const QByteArray records = jobId.isEmpty() ? "FROM logmessages" : "FROM logmessages WHERE ticket=?";
    QByteArray sql;
    switch (kind) {
    case LogManager::Info::Count:
        sql = "SELECT count(*) " + records;
        break;
    case LogManager::Info::Exists:
        sql = "SELECT EXISTS(SELECT 1 " + records + ')';
        break;
    case LogManager::Info::LowestId:
        sql = "SELECT min(id) " + records;
        break;
    case LogManager::Info::HighestId:
        sql = "SELECT max(id) " + records;
        break;
    }
    // On an empty table min and max give one row with NULL, which becomes 0 here. A failed query
    // leaves 0 as well.
    qint64 answer = 0;
    m_reader.exec(sql, jobId.isEmpty() ? QVariantList() : QVariantList{jobId},
                  [&](const QVariantList &row) { answer = row[0].toLongLong(); });
    return answer;
}

bool LogDatabase::deleteAllRecords()
{
    // The numbering is kept, so later records still get higher ids than the deleted ones.
    return m_writer.exec("DELETE FROM logmessages");
}

void LogDatabase::deleteRecords(qint64 olderThanSeconds)
{
    // Times are compared as text, which relies on stampTime() giving texts that sort by time.
    const QString before = stampTime(QDateTime::currentDateTime().addSecs(-olderThanSeconds));
    int deleted = 0;
    bool isWritten = false;
    // Records are deleted in batches, so that new ones get their turn. A failed write ends the loop, or it would never end on a
    // full disk.
    do {
        // With 12000 old records the rounds delete 5000, 5000, 2000 and 0, and the last one ends
        // the loop. changes() counts for its own connection, so it must be asked on m_writer,
        // right after the DELETE.
        deleted = 0;
        isWritten = m_writer.transaction([&] {
            return m_writer.exec("DELETE FROM logmessages WHERE id IN (SELECT id FROM logmessages WHERE itemtime<? LIMIT 5000)",
                                 {before}) &&
                   m_writer.exec("SELECT changes()", {}, [&](const QVariantList &row) { deleted = row[0].toInt(); });
        });
    } while (isWritten && deleted > 0);
}

void LogDatabase::addStay(const Stay &stay)
{
    // When the clock was set back during the stay, the difference is negative and counts as 0, so
    // the total never shrinks.
    const double seconds = std::max(0.0, double(stay.entered.msecsTo(stay.left)) / 1000);
    // The first stay sets first and last to the time of leaving. Stays of 90 and then 30 seconds
    // in one folder give count 2 and totaltime 120; last moves on and first remains.
    const char *sql = stay.kind == Stay::Folder
                          ? "INSERT INTO folderstat VALUES(?1,?2,?2,1,?3) ON CONFLICT(folder) DO UPDATE SET "
                            "last=?2,count=count+1,totaltime=totaltime+?3"
                          : "INSERT INTO jobstate VALUES(?1,?2,?2,1,?3) ON CONFLICT(state) DO UPDATE SET "
                            "last=?2,count=count+1,totaltime=totaltime+?3";
    m_writer.exec(sql, {stay.key, stampTime(stay.left), seconds});
}

bool LogDatabase::deleteStatistics()
{
    return m_writer.exec("DELETE FROM folderstat") && m_writer.exec("DELETE FROM jobstate");
}

QString LogDatabase::state(const char *key) const
{
    // A missing key and a failed query both give an empty text. LogExport reads that as no day
    // exported and no failed tries.
    QString value;
    m_reader.exec("SELECT value FROM logstate WHERE key=?", {QString::fromLatin1(key)},
                  [&](const QVariantList &row) { value = row[0].toString(); });
    return value;
}

void LogDatabase::setState(const char *key, const QString &value)
{
    m_writer.exec("INSERT OR REPLACE INTO logstate VALUES(?,?)", {QString::fromLatin1(key), value});
}

} // namespace ZECore
