#pragma once

#include "preflight/protocol/line_protocol.h"

// Reads what the command-line program leaves: the task report, whose elements have the prefix "tr", and the XML report with the
// findings. A file that can't be read throws CommandError.
namespace preflight {

// The protocol's codes for a report that can't be read, and for a run that has left nothing usable.
constexpr int unreadableReport = -1;
constexpr int noResults = -13;

using FilesByName = QMap<QString, QString>;

// The profiles or action lists of a query's task report. Of two with one name the later counts.
FilesByName readMutators(const QString &taskReport);

// The texts of "Warnings", "Errors" and "Fixes", as far as the task report has them.
QMap<QString, QString> readCounts(const QString &taskReport);

// Why a run has ended with that exit code.
CommandError readError(const QString &taskReport, int exitCode);

enum class MessageKind { Error, Warning, Fix, Other };

struct ReportEntry
{
    MessageKind kind = MessageKind::Other;
    QString actionId;
    int occurrences = 0;
    QString message;
};

// The findings of the XML report, in its order. A report that was cut off is unreadable: it may lack just the errors.
QList<ReportEntry> readEntries(const QString &xmlReport);

} // namespace preflight
