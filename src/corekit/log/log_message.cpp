/*
 * Turns a caller's message into a table row, and logs the program's own troubles through Logging.
 * A row leaves here without an id: only the time, the key of the type and the fields of the
 * message are set.
 */
#include "corekit/log/log_message.h"

#include "corekit/base/time_text.h"
#include "corekit/log/log_types.h"

namespace ZECore {

void LogRecord::assignLogMessage(const LogMessage &message, const QDateTime &time)
{
    itemtime = stampTime(time);
    type = QLatin1String(logTypeKey(message.type));
    module = message.module;
    operation = message.text;
    argument = message.argument;
    ticket = message.ticket;
    flow = message.flow;
    element = message.element;
    user = message.user;
    folder = message.folder;
    outfolder = message.outfolder;
    file = message.file;
    outfile = message.outfile;
}

QString conv(const QString &value)
{
    // Backslashes go first, or those put before the commas would be doubled too: a,b\c becomes
    // a\,b\\c.
    return QString(value).replace(u'\\', QLatin1String("\\\\")).replace(u',', QLatin1String("\\,"));
}

namespace {

// Nothing is to be filled in: the text may name a file such as "Flyer%20A4.pdf".
void logFromWithin(LogType type, const QString &text, const char *place)
{
    LogMessage message;
    message.type = type;
    // If the argument is empty, %1 stands for the file, which is empty here too.
    message.text = QStringLiteral("%1");
    message.argument = text;
    message.module = QString::fromUtf8(place);
    Logging::instance().log(message);
}

} // namespace

void log_assert(const QString &message, const char *place)
{
    logFromWithin(LogType::Assert, message, place);
}

void log_debug(const QString &message, const char *place)
{
    logFromWithin(LogType::Debug, message, place);
}

} // namespace ZECore
