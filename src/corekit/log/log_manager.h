#pragma once

#include "corekit/log/log_interface.h"
#include "corekit/log/log_message.h"

#include <QDate>
#include <QDateTime>
#include <QList>
#include <QString>

#include <memory>
#include <optional>

namespace ZECore {

enum RecFlag {
    RecInfo = 1,
    RecWarning = 2,
    RecError = 4,
    RecStart = 8,
    RecProgress = 16,
    RecEnd = 32,
    RecDebug = 64,
    RecAssert = 128
};

// A combination of RecFlag.
using RecFlags = int;
inline constexpr RecFlags allRecords = RecInfo | RecWarning | RecError | RecStart | RecProgress | RecEnd | RecDebug | RecAssert;

// Keeps what the server logs: a text log, a database, statistics, a daily export. Any thread. One thread of its own
// writes, in batches; whoever asks sees all that was logged before. Records that the database refuses are tried again.
class LogManager
{
public:
    static LogManager &instance();

    // Closes the log. Later calls are harmless and find nothing.
    static void finalize();

    // NotClosed means that the last run left its log open.
    enum class Opened { Ok = 0, Failed = 1, NotClosed = 2 };

    // Fast writes in batches every 200 ms. Safe has each record on disk before log() returns.
    enum class Saving { Fast = 0, Safe = 1 };

    enum class Info { Count = 2, Exists = 3, LowestId = 4, HighestId = 5 };

    // With `verbose`, records also go to the error output.
    void initialize(bool csv, bool verbose, const QString &serverLogFile);

    Opened setDatabaseFiles(const QString &logsFolder);
    QString getDatabaseFile() const;
    void stopServerLog();

    // Also clears the mark that says that the log is open.
    void closeDatabase();

    void setLogMessaging(Saving);

    // Concerns the database only: the text log always has debug messages.
    void setLogDebugMessages(bool on);

    void setLogToTextFile(bool on);
    void setXMLExport(bool on, const QString &serverName, const QString &folder, const QDate &since);

    // For a job that is tried again, the log of its last try; see ManagedLog.
    std::shared_ptr<ILogInterface> createLogInterface(const QString &module, const IJT * = nullptr, const Flow * = nullptr,
                                                      const ILogInterface *lastTry = nullptr);
    std::shared_ptr<ILogInterface> createLogInterface(const QString &module, const QString &flowName, const QString &elementName);

    // Stores the record as it is, but one that is no news as a debug message. This is for implementations of ILogInterface.
    void add(LogMessage, bool isNews = true);

    // The records after that moment in ascending order; all of them for an invalid moment. Neither the limit nor the present
    // separates records of the same time, so whoever asks again from the time of the last one misses none.
    QList<LogRecord> getLogRecords(const QDateTime &after, RecFlags, int limit = -1) const;

    QList<LogRecord> getLogRecords(const QString &jobId) const;

    // An empty id asks about the whole log. Info::Exists answers 0 or 1.
    qint64 getLogInfo(Info, const QString &jobId) const;

    // Deletes old records, but none that still waits for its export. Ids are never used again.
    void deleteLogItems(qint64 olderThanSeconds);

    // Empties the log, whatever has been exported. Even that needs some space on the disk, and fails without.
    [[nodiscard]] bool deleteAllLogItems();

    [[nodiscard]] bool deleteStatisticsItems();
    void addFolderStatItem(const QString &folder, const QDateTime &entered);
    void addJobStateItem(const QString &state, const QDateTime &entered);

    // Describes the running jobs as XML, from their started, progress and finished records.
    QString getProgressInfo() const;

private:
    LogManager();
    struct Private;
    const std::unique_ptr<Private> m_private;
};

} // namespace ZECore
