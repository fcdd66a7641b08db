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
using RecFlags = int; // remote clients ask for 7, the designer for 255

// Keeps what the server logs: a text log, a database, statistics, a daily export. Any thread. One thread of its own
// writes, in batches; whoever asks sees all that was logged before. Records that the database refuses are tried again.
class LogManager
{
public:
    static LogManager &instance(); // never dies
    static void finalize();        // closes it; every later call is harmless and answers empty

    enum class Opened { Ok = 0, Failed = 1, NotClosed = 2 }; // NotClosed: the last run left its log open
    enum class Saving { Fast = 0, Safe = 1 };                // written in batches every 200 ms | on disk before log() returns
    enum class Info { Count = 2, Exists = 3, LowestId = 4, HighestId = 5 };

    void initialize(bool csv, bool verbose, const QString &serverLogFile); // verbose: also to the error output
    Opened setDatabaseFiles(const QString &logsFolder);
    QString getDatabaseFile() const;
    void stopServerLog();
    void closeDatabase(); // clears the "open" mark
    void setLogMessaging(Saving);
    void setLogDebugMessages(bool); // in the database; the text log has them always
    void setLogToTextFile(bool);
    void setXMLExport(bool on, const QString &serverName, const QString &folder, const QDate &since);
    std::optional<QDate> getXMLExport() const;

    std::shared_ptr<ILogInterface> createLogInterface(const QString &module, const IJT * = nullptr, const Flow * = nullptr);
    std::shared_ptr<ILogInterface> createLogInterface(const QString &module, const QString &flowName, const QString &elementName,
                                                      const QString &flowId, const QString &elementId);
    void add(const LogMessage &); // for log interfaces: a record as it is

    // Later than the given moment, all for an invalid one; ascending. A limit never parts records of one time.
    QList<LogRecord> getLogRecords(const QDateTime &after, RecFlags, int limit = -1) const;
    QList<LogRecord> getLogRecords(const QString &jobId) const;
    int getLogInfo(Info, const QString &jobId) const; // empty id: the whole log; Exists answers 0 or 1
    void deleteLogItems(qint64 olderThanSeconds);     // -1: all; else not before its export. Ids are never used again
    void deleteStatisticsItems();
    void addFolderStatItem(const QString &folder, const QDateTime &entered);
    void addJobStateItem(const QString &state, const QDateTime &entered);
    QString getProgressInfo() const; // the running jobs, from their started, progress and finished records

private:
    LogManager();
    struct Private;
    const std::unique_ptr<Private> d;
};

} // namespace ZECore
