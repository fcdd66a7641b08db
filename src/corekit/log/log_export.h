#pragma once

#include "corekit/log/log_database.h"

namespace ZECore {

// Writes each finished day of the log as "<server name> logs 2024-05-02.xml".
struct LogExport
{
    QString serverName;
    QString folder;

    // The first day to be written.
    QDate since;

    // The day after the last one written, which the database remembers.
    QDate firstMissingDay(const LogDatabase &) const;

    // How many tries have failed since the last one that worked.
    int failedTries(const LogDatabase &) const;

    // Returns which file can't be written, and why, or nothing.
    QString writeMissingDays(LogDatabase &) const;

private:
    QString writeDaysBeforeToday(LogDatabase &) const;
    QString fileOf(const QDate &day) const;
    QString writeDay(const LogDatabase &, const QDate &day) const;
};

} // namespace ZECore
