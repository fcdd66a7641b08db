#pragma once

#include "corekit/log/log_database.h"

namespace ZECore {

// Writes each finished day of the log as "<server name> logs 2024-05-02.xml".
struct LogExport
{
    QString serverName, folder;
    QDate since; // the first day to write

    QDate firstMissingDay(const LogDatabase &) const; // the log remembers the last one written
    bool writeMissingDays(LogDatabase &, QString &failedPath) const;

private:
    QString fileOf(const QDate &day) const;
    bool writeDay(const LogDatabase &, const QDate &day) const;
};

} // namespace ZECore
