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
    void setSafe(bool);                   // a written record survives a power cut
    bool write(const QList<LogRecord> &); // all or none

    std::optional<QList<LogRecord>> read(const QString &condition, const QVariantList &values) const; // none: it fails
    QList<LogRecord> records(const QString &condition, const QVariantList &values) const;             // empty when it fails
    QList<LogRecord> recordsAfter(const QDateTime &after, RecFlags, int limit) const;
    int info(LogManager::Info, const QString &jobId) const;
    void deleteRecords(qint64 olderThanSeconds);

    struct Stay // of a job in a folder or state
    {
        enum { Folder, State } kind;
        QString key;
        QDateTime entered, left;
    };
    void addStay(const Stay &);
    void deleteStatistics();

    QString state(const char *key) const; // of the table logstate
    void setState(const char *key, const QString &value);

private:
    bool openFile();

    QString file;
    mutable SqliteFile writer, reader;
};

} // namespace ZECore
