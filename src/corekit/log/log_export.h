#pragma once

#include "corekit/log/log_database.h"

namespace ZECore {

// Writes each finished day of the log as "<server name> logs 2024-05-02.xml".
struct LogExport
{
    QString serverName, folder;
    QDate since; // the first day to write

    bool writeDay(const LogDatabase &, const QDate &day, QString &path) const;
    bool writeMissingDays(LogDatabase &, QString &failedPath) const; // the log remembers the last day written
};

} // namespace ZECore
