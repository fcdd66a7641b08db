/*
 * Follows log records from the caller to the files: they go in through interfaces or the shared
 * manager and come back through queries, the text log, the SQLite file and the daily XML export.
 * The fixture gives each test an empty folder with a fresh log. Some tests open a second
 * LogDatabase, on another folder to choose times and states freely, or on the manager's own to
 * plant old records.
 */
#include "corekit/base/time_text.h"
#include "corekit/files/known_mounts.h"
#include "corekit/log/log_export.h"
#include "corekit/log/log_manager.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <thread>

using namespace ZECore;

namespace {

// The manager is one object for the whole process, so what a test opens or switches has to be
// undone in TearDown, before dir and the files in it go.
class LogManagerTest : public testing::Test
{
protected:
    void SetUp() override
    {
        log.initialize(false, false, textLog);
        ASSERT_EQ(log.setDatabaseFiles(dir.path()), LogManager::Opened::Ok);
    }

    void TearDown() override
    {
        LogManager::finalize();
        log.setLogDebugMessages(false);
        log.setLogMessaging(LogManager::Saving::Fast);
    }

    QTemporaryDir dir;
    const QString textLog = dir.filePath("ServerLog.txt");
    LogManager &log = LogManager::instance();
};

} // namespace

TEST_F(LogManagerTest, RecordsAreThereAsSoonAsSomebodyAsks)
{
    const auto element = log.createLogInterface("Move", "Jobs", "In");
    LogMessage message{.type = LogType::Info, .text = "Moved job to folder '%3'", .ticket = "0000A3Q", .outfolder = "Out"};
    element->log(message);
    element->log(LogType::Error, "Can't remove file '%1'", "a.pdf");
    // Reaches the text log but not the database, so the records stay two. The %20 must survive
    // there, though %2 is a placeholder in other messages.
    log_debug("Flyer%20A4.pdf is not in the database", "Test::debug");
    const auto records = log.getLogRecords(QDateTime(), allRecords);
    ASSERT_EQ(records.size(), 2);
    EXPECT_EQ(records[0].flow, "Jobs");
    EXPECT_EQ(records[0].type, "info");
    EXPECT_EQ(records[1].argument, "a.pdf");
    EXPECT_EQ(log.getLogRecords("0000A3Q").size(), 1);
    EXPECT_EQ(log.getLogRecords(QDateTime(), RecError).size(), 1);
    EXPECT_EQ(log.getLogInfo(LogManager::Info::Count, {}), 2);
    EXPECT_EQ(log.getLogInfo(LogManager::Info::Exists, "0000A3Q"), 1);
    EXPECT_EQ(log.getLogInfo(LogManager::Info::HighestId, "nobody"), 0);
    const QByteArray text = contentOf(textLog);
    EXPECT_TRUE(text.contains(" info    Jobs/In [0000A3Q] Move  Moved job to folder 'Out'\n")) << text.constData();
    EXPECT_TRUE(text.contains("debug   Test::debug  Flyer%20A4.pdf is not in the database\n")) << text.constData();
}

TEST_F(LogManagerTest, WhoeverAsksAgainFromTheLastTimeMissesNothing)
{
    constexpr int count = 3000;
    const std::jthread logging([this] {
        for (int i = 0; i < count; ++i)
            log.add({.type = LogType::Info});
    });
    int found = 0;
    QDateTime last;
    // Count reaches 3000 only when the other thread has logged everything, so the query after the
    // loop gets the rest. Each round asks from the time of the last record seen; a skipped record
    // or one given twice changes the sum.
    while (found < count && log.getLogInfo(LogManager::Info::Count, {}) < count) {
        const auto records = log.getLogRecords(last, allRecords);
        found += int(records.size());
        last = records.isEmpty() ? last : fromStampTime(records.last().itemtime);
    }
    EXPECT_EQ(found + log.getLogRecords(last, allRecords).size(), count);
}

TEST_F(LogManagerTest, ALimitNeverPartsRecordsOfOneTime)
{
    LogDatabase database;
    QTemporaryDir other;
    ASSERT_EQ(database.open(other.path()), LogManager::Opened::Ok);
    QList<LogRecord> records;
    for (int second : {1, 2, 2, 2, 3})
        records.emplace_back().assignLogMessage({.type = LogType::Info}, QDateTime(QDate(2024, 5, 2), QTime(10, 0, second)));
    ASSERT_TRUE(database.write(records));
    // With a limit of 2 the second record has second 2, and both others of that second come along:
    // 1, 2, 2, 2 makes four. Whoever asks again from that time gets just the one of second 3.
    EXPECT_EQ(database.recordsAfter({}, RecInfo, 2).size(), 4);
    EXPECT_EQ(database.recordsAfter(fromStampTime("2024-05-02T10:00:02.000Z"), RecInfo, 2).size(), 1);
    EXPECT_EQ(database.recordsAfter({}, RecError, 2).size(), 0);
}

TEST_F(LogManagerTest, NothingIsMissedWhenTheClockGoesBack)
{
    const QDateTime beforeSummerEnds(QDate(2024, 10, 27), QTime(2, 59));
    LogDatabase database;
    QTemporaryDir other;
    ASSERT_EQ(database.open(other.path()), LogManager::Opened::Ok);
    QList<LogRecord> records;
    // Written in this order the stamps are 01:59, 02:59, 02:04 and 02:09, as when clocks go back
    // an hour. Asked from 02:59, the log has to give the two written after it though their stamps
    // are earlier; comparing times alone would give none.
    for (const int minutesLater : {-60, 0, -55, -50})
        records.emplace_back().assignLogMessage({.type = LogType::Info}, beforeSummerEnds.addSecs(60 * minutesLater));
    ASSERT_TRUE(database.write(records));
    EXPECT_EQ(database.recordsAfter(beforeSummerEnds, RecInfo, -1).size(), 2);

    records = {{}};
    records[0].assignLogMessage({.type = LogType::Info}, QDateTime::currentDateTime().addSecs(3000));
    ASSERT_NE(database.open(dir.path()), LogManager::Opened::Failed);
    ASSERT_TRUE(database.write(records));
    EXPECT_EQ(log.getLogRecords({}, allRecords).size(), 1);
}

TEST_F(LogManagerTest, FilesThatSomebodyRemovesOrReplacesAreMadeAgain)
{
    Logging::instance().log(LogType::Info, "one");
    // Makes sure that the first record is in the old file before that goes; written later, it
    // would be counted in the new one.
    ASSERT_EQ(log.getLogInfo(LogManager::Info::Count, {}), 1);
    for (const QString &name : QDir(dir.path()).entryList(QDir::Files))
        ASSERT_TRUE(QFile::remove(dir.filePath(name)));
    writeFile(textLog, {}); // as after a rotation of logs
    Logging::instance().log(LogType::Info, "two");
    EXPECT_EQ(log.getLogInfo(LogManager::Info::Count, {}), 1);
    EXPECT_TRUE(contentOf(textLog).contains("two"));
    EXPECT_TRUE(QFile::exists(dir.filePath("logmessages.db")));
}

TEST_F(LogManagerTest, ALogThatCannotBeMadeAgainAtOnceIsMadeLater)
{
    for (const QString &name : QDir(dir.path()).entryList(QDir::Files))
        ASSERT_TRUE(QFile::remove(dir.filePath(name)));
    // SQLite needs this name for its write-ahead log; with a folder there the database file can be
    // made but not used. The record has to be kept meanwhile, and the count of 2 below shows that
    // it is written along with the next one.
    ASSERT_TRUE(QDir(dir.path()).mkdir("logmessages.db-wal"));
    Logging::instance().log(LogType::Info, "one");
    EXPECT_EQ(log.getLogInfo(LogManager::Info::Count, {}), 0);
    ASSERT_TRUE(QFile::exists(dir.filePath("logmessages.db")));
    ASSERT_TRUE(QDir(dir.path()).rmdir("logmessages.db-wal"));
    Logging::instance().log(LogType::Info, "two");
    EXPECT_EQ(log.getLogInfo(LogManager::Info::Count, {}), 2);

    const QString away = dir.path() + " away";
    ASSERT_TRUE(QDir().rename(dir.path(), away));
    writeFile(dir.path());
    Logging::instance().log(LogType::Info, "three");
    EXPECT_EQ(log.getLogInfo(LogManager::Info::Count, {}), 0);
    // The file has to go first, or the folder can't get its name back. Then the two old records
    // are there again, and 'three', which had to wait, comes in with 'four': 2 + 2 = 4.
    ASSERT_TRUE(QFile::remove(dir.path()) && QDir().rename(away, dir.path()));
    Logging::instance().log(LogType::Info, "four");
    EXPECT_EQ(log.getLogInfo(LogManager::Info::Count, {}), 4);
}

TEST_F(LogManagerTest, DeletedIdsNeverComeBack)
{
    Logging::instance().log(LogType::Info, "one");
    const int last = log.getLogInfo(LogManager::Info::HighestId, {});
    log.deleteLogItems(3600);
    EXPECT_EQ(log.getLogInfo(LogManager::Info::Count, {}), 1);
    EXPECT_TRUE(log.deleteAllLogItems());
    EXPECT_EQ(log.getLogInfo(LogManager::Info::Count, {}), 0);
    Logging::instance().log(LogType::Info, "two");
    // Ids go on after the highest one ever given even when the table was emptied, so whoever
    // remembers an id can't take a new record for an old one.
    EXPECT_GT(log.getLogInfo(LogManager::Info::LowestId, {}), last);
    log.closeDatabase();
    EXPECT_FALSE(log.deleteAllLogItems());
}

TEST_F(LogManagerTest, TellsWhetherTheLastRunClosedItsLog)
{
    log.closeDatabase();
    EXPECT_TRUE(log.getDatabaseFile().isEmpty());
    EXPECT_EQ(log.setDatabaseFiles(dir.path()), LogManager::Opened::Ok);
    EXPECT_EQ(log.setDatabaseFiles(dir.path()), LogManager::Opened::Ok);
    log.closeDatabase();
    // No SQLite file at all. It is put aside with the ending .bad, an empty log takes its place,
    // and the answer is NotClosed and not Failed.
    writeFile(dir.filePath("logmessages.db"), QByteArray(10000, 'x'));
    EXPECT_EQ(log.setDatabaseFiles(dir.path()), LogManager::Opened::NotClosed);
    EXPECT_TRUE(QFile::exists(dir.filePath("logmessages.db.bad")));
    EXPECT_EQ(log.getLogInfo(LogManager::Info::Count, {}), 0);
}

TEST_F(LogManagerTest, ADamageInTheMiddleOfTheFileEndsNoLog)
{
    constexpr int pageSize = 4096;
    log.closeDatabase();
    QFile file(dir.filePath("logmessages.db"));
    // Leaves the first page, which holds SQLite's file header and schema, so the file still passes
    // for a database; what comes behind it becomes zeros and the length stays.
    ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.seek(pageSize));
    file.write(QByteArray(file.size() - pageSize, 0));
    file.close();
    ASSERT_NE(log.setDatabaseFiles(dir.path()), LogManager::Opened::Failed);
    Logging::instance().log(LogType::Info, "one");
    EXPECT_EQ(log.getLogInfo(LogManager::Info::Count, {}), 2);
    EXPECT_TRUE(QFile::exists(dir.filePath("logmessages.db.bad")));
}

TEST_F(LogManagerTest, OldRecordsGoThoughOneOfTheirPagesIsDamaged)
{
    log.closeDatabase();
    {
        // Writes past the manager, which is closed, to get records three days old. This database
        // must be closed as well before the file is damaged below.
        LogDatabase database;
        ASSERT_EQ(database.open(dir.path()), LogManager::Opened::Ok);
        QList<LogRecord> records(3000);
        for (LogRecord &record : records)
            record.assignLogMessage({.type = LogType::Info}, QDateTime::currentDateTime().addDays(-3));
        ASSERT_TRUE(database.write(records));
        database.close();
    }
    QFile file(dir.filePath("logmessages.db"));
    constexpr int pageSize = 4096;
    // The integer divisions give the start of a page near the middle: with 101 pages, 101 / 2 is
    // 50 and the offset 50 * 4096 = 204800.
    ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.seek(file.size() / pageSize / 2 * pageSize));
    file.write(QByteArray(pageSize, 0));
    file.close();
    ASSERT_EQ(log.setDatabaseFiles(dir.path()), LogManager::Opened::Ok);
    Logging::instance().log(LogType::Info, "one");
    log.deleteLogItems(86'400);
    Logging::instance().log(LogType::Info, "two");
    EXPECT_EQ(log.getLogInfo(LogManager::Info::Count, {}), 2);
    EXPECT_TRUE(QFile::exists(dir.filePath("logmessages.db.bad")));
}

TEST_F(LogManagerTest, NoRecordIsLostWhenManyThreadsLog)
{
    {
        // Destroying the vector joins the threads, so this block must end before the count is
        // asked: 4 * 5000 = 20000.
        std::vector<std::jthread> threads;
        for (int t = 0; t < 4; ++t) {
            threads.emplace_back([this] {
                const auto job = log.createLogInterface("Compress", "Jobs", "Zip");
                for (int i = 0; i < 5000; ++i)
                    job->log(LogType::Info, "Compressed '%1'", QString::number(i));
            });
        }
    }
    EXPECT_EQ(log.getLogInfo(LogManager::Info::Count, {}), 20000);
}

TEST_F(LogManagerTest, RunningJobsShowTheirProgress)
{
    const auto job = log.createLogInterface("Compress", "Jobs", "Zip");
    job->log(LogType::Started, "Job was started", "200");
    EXPECT_TRUE(log.getProgressInfo().contains("ProgressValue=\"-1\">Job was started<"));
    // The argument at the start was the total, 200, and now it is the amount done: 50 of 200 makes
    // 25 percent. Before the first progress the value is -1.
    job->log(LogType::Progress, "Compressing...", "50");
    EXPECT_TRUE(log.getProgressInfo().contains("ProgressValue=\"25\">Compressing...<")) << log.getProgressInfo();
    job->log(LogType::Finished, "Job was finished");
    EXPECT_EQ(log.getProgressInfo(), "<ProgressInfo/>\n");
}

TEST_F(LogManagerTest, StatisticsSumUpHowLongJobsStay)
{
    const QDateTime entered = QDateTime::currentDateTime().addSecs(-60);
    // Such a time would add decades to the sum. The entry counts, but its stay doesn't: three
    // items, and 60 + 60 = 120 seconds.
    const QDateTime beforeClockWasSet(QDate(1970, 1, 1), QTime(0, 5));
    for (const QDateTime &time : {entered, entered, beforeClockWasSet})
        log.addFolderStatItem("In", time);
    log.addJobStateItem("Approved", entered);
    // The result isn't used; the query gets waiting items written before the file is read below
    // through a connection of its own.
    log.getLogInfo(LogManager::Info::Count, {});
    SqliteFile file;
    ASSERT_TRUE(file.open(log.getDatabaseFile(), SqliteFile::Mode::ReadOnly));
    QVariantList folder;
    file.exec("SELECT count, totaltime FROM folderstat WHERE folder='In'", {}, [&](const QVariantList &row) { folder = row; });
    ASSERT_EQ(folder.size(), 2);
    EXPECT_EQ(folder[0], 3);
    EXPECT_NEAR(folder[1].toDouble(), 120, 5);
}

TEST_F(LogManagerTest, FinishedDaysAreExportedOnce)
{
    LogDatabase database;
    QTemporaryDir other;
    ASSERT_EQ(database.open(other.path()), LogManager::Opened::Ok);
    SqliteFile file;
    ASSERT_TRUE(file.open(database.path(), SqliteFile::Mode::ReadWrite));
    // A busy server counts that far within a few years.
    ASSERT_TRUE(file.exec("INSERT INTO sqlite_sequence VALUES('logmessages', 2147483647)"));
    const QDate yesterday = QDate::currentDate().addDays(-1);
    QList<LogRecord> records(2);
    records[0].assignLogMessage({.type = LogType::Info, .text = "a < '%1'", .argument = "b"}, yesterday.startOfDay());
    records[1].assignLogMessage({.type = LogType::Info, .text = "today"}, QDateTime::currentDateTime());
    ASSERT_TRUE(database.write(records));
    // Starts three days before yesterday, but days without records get no file and today isn't
    // over, so just one file is expected. The slash can't be in a file name and becomes an
    // underscore.
    LogExport days{"Press/1", other.filePath("XML logs"), yesterday.addDays(-3)};
    database.close();
    EXPECT_NE(days.writeMissingDays(database), "") << "nobody can read these days now";
    ASSERT_EQ(database.open(other.path()), LogManager::Opened::Ok);
    const QByteArray share = days.folder.toUtf8();
    // Lists the export folder as the mount point of a share that isn't mounted. Files written now
    // would land in the local folder instead, so the export has to refuse.
    writeFile(other.filePath("mounts.list"), "<Mounts><Mount Folder=\"" + share + "\" Point=\"" + share + "\"/></Mounts>");
    KnownMounts::open(other.filePath("mounts.list"));
    EXPECT_TRUE(days.writeMissingDays(database).endsWith(".xml': the share is not mounted"));
    KnownMounts::open({});
    ASSERT_EQ(days.writeMissingDays(database), "");
    const QStringList files = QDir(days.folder).entryList(QDir::Files);
    EXPECT_EQ(files, QStringList{"Press_1 logs " + yesterday.toString(Qt::ISODate) + ".xml"});
    const QByteArray xml = contentOf(days.folder + '/' + files.value(0));
    EXPECT_TRUE(xml.contains("type=\"info\">a &lt; 'b'</message>\n</message-list>")) << xml.constData();
    const QString exported = days.folder + '/' + files.value(0);
    // Twice of what the database can give for that day. With the state cleared the day is due
    // again, but the fuller file must stay.
    writeFile(exported, xml + xml);
    database.setState("exported", {});
    ASSERT_EQ(days.writeMissingDays(database), "");
    EXPECT_EQ(contentOf(exported), xml + xml) << "the log came from a backup and holds less of that day";
    QFile::remove(exported);
    ASSERT_EQ(days.writeMissingDays(database), "");
    EXPECT_TRUE(QDir(days.folder).isEmpty());

    database.setState("exported", "2999-12-31"); // by a clock that ran ahead
    ASSERT_EQ(days.writeMissingDays(database), "");
    // A date in the future counts as today; otherwise no day would be exported until the year
    // 3000.
    EXPECT_EQ(days.firstMissingDay(database), QDate::currentDate());
}

TEST_F(LogManagerTest, RecordsWaitForTheirExportUntilItHasFailedForAWeek)
{
    const auto now = QDateTime::currentDateTime();
    LogDatabase database;
    ASSERT_EQ(database.open(dir.path()), LogManager::Opened::NotClosed);
    QList<LogRecord> records;
    for (int daysAgo : {3, 20})
        records.emplace_back().assignLogMessage({.type = LogType::Info}, now.addDays(-daysAgo));
    ASSERT_TRUE(database.write(records));
    const LogExport days{"Press", dir.filePath("XML logs"), now.date().addDays(-30)};
    log.setXMLExport(true, days.serverName, days.folder, days.since);
    writeFile(days.folder);
    // Two short of 10080, the minutes of a week, and each failed export counts one up. After the
    // first, at 10079, both records still wait; after the second one of them may go, though both
    // are older than the day given.
    database.setState("failed exports", "10078");
    EXPECT_NE(days.writeMissingDays(database), "");
    log.deleteLogItems(86'400);
    EXPECT_EQ(log.getLogInfo(LogManager::Info::Count, {}), 2) << "the server may have been off since";
    EXPECT_NE(days.writeMissingDays(database), "");
    log.deleteLogItems(86'400);
    EXPECT_EQ(log.getLogInfo(LogManager::Info::Count, {}), 1);
    log.setXMLExport(false, {}, {}, {});
    log.deleteLogItems(86'400);
    EXPECT_EQ(log.getLogInfo(LogManager::Info::Count, {}), 0);
}
