#pragma once

#include <QDateTime>
#include <QString>

namespace ZECore {

enum class LogType {
    Assert = -2,
    Debug = -1,
    None = 0,
    Info = 1,
    Warning = 2,
    Error = 3,
    Started = 4,
    Progress = 5,
    Finished = 6
};

// What a caller logs. Placeholders of the text: %1 argument, else file; %2 folder; %3 outfolder; %4 outfile, else file;
// %11 to %19 the items of the argument, see conv.
struct LogMessage
{
    LogType type = LogType::None; // None: not filled
    QString text, argument, module, ticket, flow, element, user, folder, outfolder, file, outfile;
};

// A row of logmessages, in the column order of the table.
struct LogRecord
{
    int id = 0;
    QString itemtime, type, module, operation, argument, ticket, flow, element, user, folder, outfolder, file, outfile;
    void assignLogMessage(const LogMessage &, const QDateTime &);
};

QString conv(const QString &value);                         // one item of the list for %11 to %19; items are joined with ","
void log_assert(const QString &message, const char *place); // an inner contradiction; the caller goes on
void log_debug(const QString &message, const char *place);  // place: "Class::method"

} // namespace ZECore

using ZECore::LogRecord;
