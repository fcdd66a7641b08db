#include "corekit/log/log_manager.h"

#include "corekit/base/clock_watch.h"
#include "corekit/base/time_text.h"
#include "corekit/base/timer_thread.h"
#include "corekit/log/log_database.h"
#include "corekit/log/log_export.h"
#include "corekit/log/managed_log.h"
#include "corekit/log/running_jobs.h"
#include "corekit/log/text_log.h"
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/element_problems.h"

#include <atomic>
#include <thread>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

using namespace std::chrono_literals;

// This many records are written without waiting for the timer.
constexpr int manyQueued = 1000;

// When the disk hangs, further records are only counted.
constexpr int mostQueued = 200'000;
constexpr int mostRefused = 10'000;

// Finished days are not exported before this time of the day, and not while the server still starts.
const QTime firstExportOfDay(0, 5);
constexpr auto timeBeforeExport = 5min;

// What the dashboard's entry is about.
const QString exportName = u"log export"_s;

// Records are kept until they are exported. Once a week of tries has failed, one each minute, they are kept longer by this much
// only. The time for which the server was off doesn't count.
constexpr qint64 secondsOfGrace = 7 * 86'400;
constexpr auto betweenExports = 1min;
constexpr int triesOfGrace = std::chrono::days(7) / betweenExports;

} // namespace

struct LogManager::Private
{
    void add(LogMessage, bool isNews);
    void addStay(LogDatabase::Stay);
    void writeQueued();
    void store(const QList<LogRecord> &);
    bool replaceDamagedDatabase();
    LogRecord reportToTextLog(const QString &text);
    void exportDays();
    qint64 ageToKeep(qint64 wanted);

    struct Entry
    {
        LogMessage message;
        // In milliseconds. The writing thread formats it.
        qint64 time;
    };

    std::mutex queueMutex;
    struct Queue
    {
        QList<Entry> entries;
        QList<LogDatabase::Stay> stays;
        int lost = 0;
    } queue;

    // It is held while records are written and while the files are opened or closed.
    std::mutex writing;
    TextLog textLog;
    LogDatabase database;
    // The database has refused these, or was not open yet.
    QList<LogRecord> refused;
    bool isRefusalTold = false;

    std::mutex exportMutex;
    std::optional<LogExport> dailyExport;
    const std::chrono::steady_clock::time_point started = std::chrono::steady_clock::now();

    std::atomic<bool> hasTextLog = false;
    std::atomic<bool> hasDatabase = false;
    std::atomic<bool> withDebug = false;
    std::atomic<bool> isSafe = false;
    RunningJobs running;
    TimerThread exporter{betweenExports, [this](std::stop_token) { exportDays(); }};
    TimerThread writer{200ms, [this](std::stop_token) { writeQueued(); }};
};

void LogManager::Private::add(LogMessage message, bool isNews)
{
    if (!hasTextLog && !hasDatabase)
        return;
    running.note(message, QDateTime::currentMSecsSinceEpoch());
    if (!isNews)
        message.type = LogType::Debug;
    qsizetype size = 0;
    {
        const std::lock_guard lock(queueMutex);
        size = queue.entries.size();
        if (size >= mostQueued) {
            ++queue.lost;
            return;
        }
        // The time is taken under the lock, so that the queue is in order.
        queue.entries.append({std::move(message), QDateTime::currentMSecsSinceEpoch()});
    }
    if (isSafe)
        writeQueued();
    else if (size == manyQueued)
        writer.wake();
}

void LogManager::Private::addStay(LogDatabase::Stay stay)
{
    if (!hasDatabase || stay.key.isEmpty() || !stay.entered.isValid())
        return;
    stay.left = QDateTime::currentDateTime();
    // Otherwise one job adds half a century.
    if (isFromUnsetClock(stay.entered))
        stay.entered = stay.left;
    const std::lock_guard lock(queueMutex);
    if (queue.stays.size() < mostQueued)
        queue.stays.append(stay);
}

// Called by the writing thread, and by all who want to be sure that their record is written.
void LogManager::Private::writeQueued()
{
    const std::lock_guard writingLock(writing);
    Queue taken;
    {
        const std::lock_guard lock(queueMutex);
        taken = std::exchange(queue, {});
    }
    QList<LogRecord> records;
    for (const Entry &entry : std::as_const(taken.entries)) {
        LogRecord &record = records.emplace_back();
        record.assignLogMessage(entry.message, QDateTime::fromMSecsSinceEpoch(entry.time));
        if (hasTextLog)
            textLog.add(record);
    }
    if (taken.lost > 0)
        reportToTextLog(u"%1 log records were lost: the disk did not answer"_s.arg(taken.lost));
    store(records);
    for (const LogDatabase::Stay &stay : taken.stays)
        database.addStay(stay);
    textLog.flush();
}

void LogManager::Private::store(const QList<LogRecord> &records)
{
    for (const LogRecord &record : records) {
        if (withDebug || (record.type != u"debug" && record.type != u"assert"))
            refused.append(record);
    }
    if (refused.isEmpty())
        return;
    if (hasDatabase && (database.write(refused) || (replaceDamagedDatabase() && database.write(refused)))) {
        refused.clear();
        isRefusalTold = false;
        return;
    }
    if (refused.size() > mostRefused)
        refused.remove(0, refused.size() - mostRefused);
    if (hasDatabase && !std::exchange(isRefusalTold, true))
        reportToTextLog(u"The log database takes no records; they are kept and tried again"_s);
}

// A damaged file may take no record ever again, not even after a restart.
bool LogManager::Private::replaceDamagedDatabase()
{
    if (!database.replaceDamaged())
        return false;
    database.setSafe(isSafe);
    refused.append(reportToTextLog(u"The log database was damaged; it is kept as '%1.bad'"_s.arg(database.path())));
    return true;
}

LogRecord LogManager::Private::reportToTextLog(const QString &text)
{
    LogRecord record;
    record.assignLogMessage({.type = LogType::Error, .text = text, .module = u"Server"_s}, QDateTime::currentDateTime());
    textLog.add(record);
    return record;
}

void LogManager::Private::exportDays()
{
    if (QTime::currentTime() < firstExportOfDay || std::chrono::steady_clock::now() - started < timeBeforeExport)
        return;
    std::optional<LogExport> days;
    {
        const std::lock_guard lock(exportMutex);
        days = dailyExport;
    }
    const QString problem = days && hasDatabase ? days->writeMissingDays(database) : QString();
    // A server that ends closes the log, whether or not it is being exported. The next one goes on with that day.
    if (problem.isEmpty() || !hasDatabase)
        ElementProblems::instance().remove({}, exportName);
    else
        AlertManager::instance().addTrouble(
            exportName,
            {LogType::Error, u"The log can't be exported, and its messages are kept for one more week only: %1"_s, problem});
}

qint64 LogManager::Private::ageToKeep(qint64 wanted)
{
    const std::lock_guard lock(exportMutex);
    if (!dailyExport || !hasDatabase)
        return wanted;
    const bool isGivenUp = dailyExport->failedTries(database) >= triesOfGrace;
    const qint64 missing = dailyExport->firstMissingDay(database).startOfDay().secsTo(QDateTime::currentDateTime());
    return std::max(wanted, isGivenUp ? std::min(missing, wanted + secondsOfGrace) : missing);
}

LogManager::LogManager() : m_private(std::make_unique<Private>()) {}

LogManager &LogManager::instance()
{
    static auto &manager = *new LogManager;
    return manager;
}

void LogManager::finalize()
{
    LogManager &manager = instance();
    manager.closeDatabase();
    manager.stopServerLog();
    manager.m_private->exporter.stopAndWait();
    manager.m_private->writer.stopAndWait();
}

void LogManager::initialize(bool csv, bool verbose, const QString &serverLogFile)
{
    {
        const std::lock_guard lock(m_private->writing);
        m_private->textLog.open(serverLogFile, csv, verbose);
        m_private->hasTextLog = true;
    }
    m_private->writer.start();
}

LogManager::Opened LogManager::setDatabaseFiles(const QString &logsFolder)
{
    const std::lock_guard lock(m_private->writing);
    const Opened opened = m_private->database.open(logsFolder);
    m_private->database.setSafe(m_private->isSafe);
    m_private->hasDatabase = opened != Opened::Failed;
    if (m_private->hasDatabase)
        m_private->writer.start();
    return opened;
}

QString LogManager::getDatabaseFile() const
{
    return m_private->hasDatabase ? m_private->database.path() : QString();
}

void LogManager::stopServerLog()
{
    m_private->writeQueued();
    const std::lock_guard lock(m_private->writing);
    m_private->textLog.close();
    m_private->hasTextLog = false;
}

void LogManager::closeDatabase()
{
    m_private->writeQueued();
    const std::lock_guard lock(m_private->writing);
    m_private->hasDatabase = false;
    m_private->database.close();
    m_private->refused.clear();
    m_private->running.clear();
}

void LogManager::setLogMessaging(Saving saving)
{
    m_private->isSafe = saving == Saving::Safe;
    m_private->database.setSafe(m_private->isSafe);
}

void LogManager::setLogDebugMessages(bool on)
{
    m_private->withDebug = on;
}

void LogManager::setLogToTextFile(bool on)
{
    const std::lock_guard lock(m_private->writing);
    m_private->textLog.setToFile(on);
}

void LogManager::setXMLExport(bool on, const QString &serverName, const QString &folder, const QDate &since)
{
    ElementProblems::instance().remove({}, exportName);
    {
        const std::lock_guard lock(m_private->exportMutex);
        m_private->dailyExport = on ? std::optional(LogExport{serverName, folder, since}) : std::nullopt;
    }
    if (on)
        m_private->exporter.start();
    else
        m_private->exporter.stop();
}

std::shared_ptr<ILogInterface> LogManager::createLogInterface(const QString &module, const QString &flowName,
                                                              const QString &elementName)
{
    return std::make_shared<ManagedLog>(LogMessage{.module = module, .flow = flowName, .element = elementName});
}

void LogManager::add(LogMessage message, bool isNews)
{
    m_private->add(std::move(message), isNews);
}

QList<LogRecord> LogManager::getLogRecords(const QDateTime &after, RecFlags flags, int limit) const
{
    // More may still be logged in this millisecond, and the next question would begin after it.
    const QString now = stampTime(QDateTime::currentDateTime());
    std::this_thread::sleep_for(1ms);
    m_private->writeQueued();
    QList<LogRecord> records = m_private->database.recordsAfter(after, flags, limit);
    // What seems to come later than that was logged before the clock went back.
    const QString end = stampTime(QDateTime::currentDateTime());
    while (!records.isEmpty() && records.last().itemtime > now && records.last().itemtime <= end)
        records.removeLast();
    return records;
}

QList<LogRecord> LogManager::getLogRecords(const QString &jobId) const
{
    m_private->writeQueued();
    return m_private->database.records(u"ticket=? ORDER BY id"_s, {jobId});
}

qint64 LogManager::getLogInfo(Info kind, const QString &jobId) const
{
    m_private->writeQueued();
    return m_private->database.info(kind, jobId);
}

void LogManager::deleteLogItems(qint64 olderThanSeconds)
{
    m_private->writeQueued();
    m_private->database.deleteRecords(m_private->ageToKeep(olderThanSeconds));
    // New records still fit when only old pages are damaged, so nobody else notices.
    const std::lock_guard lock(m_private->writing);
    if (m_private->hasDatabase)
        m_private->replaceDamagedDatabase();
}

bool LogManager::deleteAllLogItems()
{
    m_private->writeQueued();
    return m_private->database.deleteAllRecords();
}

bool LogManager::deleteStatisticsItems()
{
    m_private->writeQueued();
    return m_private->database.deleteStatistics();
}

void LogManager::addFolderStatItem(const QString &folder, const QDateTime &entered)
{
    m_private->addStay({LogDatabase::Stay::Folder, folder, entered, {}});
}

void LogManager::addJobStateItem(const QString &state, const QDateTime &entered)
{
    m_private->addStay({LogDatabase::Stay::State, state, entered, {}});
}

QString LogManager::getProgressInfo() const
{
    return m_private->running.toXml();
}

} // namespace ZECore
