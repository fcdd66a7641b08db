#pragma once

#include <QDateTime>
#include <QString>

namespace ZECore {

enum class LogType { Assert = -2, Debug = -1, None = 0, Info = 1, Warning = 2, Error = 3, Started = 4, Progress = 5, Finished = 6 };
struct LogMessage {  // None = not filled
    LogType type = LogType::None;
    QString text, argument, module, ticket, flow, element, user, folder, outfolder, file, outfile;
};
struct LogRecord {  // a row of logmessages, in the column order of the table
    int id = 0;
    QString itemtime, type, module, operation, argument, ticket, flow, element, user, folder, outfolder, file, outfile;
    void assignLogMessage(const LogMessage &, const QDateTime &);
};
QString conv(const QString &value);  // one item of the list for %11 to %19: \ -> \\ and , -> \, ; items are joined with ","
void log_assert(const QString &message, const char *place);  // an inner contradiction; the caller goes on
void log_debug(const QString &message, const char *place);  // place: "Class::method"

} // namespace ZECore

using ZECore::LogRecord;
