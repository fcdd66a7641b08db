/*
 * Reduces the log() overloads to one LogMessage for the virtual write(), and provides the log of
 * the whole process.
 */
#include "corekit/log/log_interface.h"

#include "corekit/log/managed_log.h"

using namespace Qt::StringLiterals;

namespace ZECore {

void ILogInterface::log(LogType type, const QString &text, LogWeight weight)
{
    log(type, text, QString(), weight);
}

void ILogInterface::log(LogType type, const QString &text, const QString &argument, LogWeight weight)
{
    LogMessage message;
    message.type = type;
    message.text = text;
    message.argument = argument;
    write(message, weight);
}

void ILogInterface::log(const LogMessage &message, LogWeight weight)
{
    write(message, weight);
}

// The first call creates the log. C++ initializes a local static once, even when several threads
// arrive together.
ILogInterface &Logging::instance()
{
    // It is never destroyed, since threads log until the process ends.
    static auto &log = *new ManagedLog({.module = u"Server"_s});
    return log;
}

} // namespace ZECore
