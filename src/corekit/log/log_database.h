#pragma once

#include "corekit/base/sqlite_file.h"
#include "corekit/log/log_manager.h"

namespace ZECore {

// logmessages.db. Writing and reading have a connection each, so that a long question holds no writer up. Any thread.
class LogDatabase
{
public:
    LogManager::Opened open(const QString &folder);
    void close();
    QString path() const;

    // When set, a written record survives a power cut.
    void setSafe(bool isSafe);

    // Writes all records or none.
    bool write(const QList<LogRecord> &);

    // When the last write has failed because the file is damaged, sets it aside and begins a new one. False otherwise.
    bool replaceDamaged();

    // No list is returned when the query fails.
    std::optional<QList<LogRecord>> read(const QString &condition, const QVariantList &values) const;

    // Like read, but a failed query gives an empty list.
    QList<LogRecord> records(const QString &condition, const QVariantList &values) const;

    QList<LogRecord> recordsAfter(const QDateTime &after, RecFlags, int limit) const;
    qint64 info(LogManager::Info, const QString &jobId) const;
    void deleteRecords(qint64 olderThanSeconds);
    [[nodiscard]] bool deleteAllRecords();

    // The time that a job has spent in a folder or a state.
    struct Stay
    {
        enum { Folder, State } kind;
        QString key;
        QDateTime entered;
        QDateTime left;
    };
    void addStay(const Stay &);
    [[nodiscard]] bool deleteStatistics();

    // Reads a value from the table logstate.
    QString state(const char *key) const;

    void setState(const char *key, const QString &value);

private:
    bool openFile();
    bool openAgain();

    // The last record of that time or, when there is none, the last one before. 0 when there is none either.
    qint64 lastIdOf(const QString &time) const;

    QString m_file;
    mutable SqliteFile m_writer;
    mutable SqliteFile m_reader;

    // SqliteFile::isOpen() would wait for a query that is running.
    bool m_isOpen = false;
};

} // namespace ZECore
