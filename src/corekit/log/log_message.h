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
    // None marks a message that has not been filled.
    LogType type = LogType::None;

    QString text;
    QString argument;
    QString module;
    QString ticket;
    QString flow;
    QString element;
    QString user;
    QString folder;
    QString outfolder;
    QString file;
    QString outfile;
};

// A row of logmessages, in the column order of the table.
struct LogRecord
{
    qint64 id = 0;
    QString itemtime;
    QString type;
    QString module;
    QString operation;
    QString argument;
    QString ticket;
    QString flow;
    QString element;
    QString user;
    QString folder;
    QString outfolder;
    QString file;
    QString outfile;
    void assignLogMessage(const LogMessage &, const QDateTime &time);
};

// Encodes one item of the list for %11 to %19. Items are joined with ",".
QString conv(const QString &value);

// Logs an internal inconsistency; the caller goes on. The place is "Class::method".
void log_assert(const QString &message, const char *place);

// The place is "Class::method".
void log_debug(const QString &message, const char *place);

} // namespace ZECore

using ZECore::LogRecord;
