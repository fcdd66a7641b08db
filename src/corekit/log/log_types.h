#pragma once

#include "corekit/log/log_manager.h"

namespace ZECore {

// What each type of record is called: in the database, as a filter, and for people.
struct LogTypeInfo
{
    LogType type;
    RecFlag flag;
    const char *key;
    const char *name;
};

inline constexpr LogTypeInfo logTypes[] = {
    {LogType::Info, RecInfo, "info", "Info"},
    {LogType::Warning, RecWarning, "warning", "Warning"},
    {LogType::Error, RecError, "error", "Error"},
    {LogType::Started, RecStart, "start", "Start"},
    {LogType::Progress, RecProgress, "progress", "Progress"},
    {LogType::Finished, RecEnd, "end", "End"},
    {LogType::Debug, RecDebug, "debug", "Debug"},
    {LogType::Assert, RecAssert, "assert", "Assert"},
};

inline const char *logTypeKey(LogType type)
{
    for (const LogTypeInfo &info : logTypes) {
        if (info.type == type)
            return info.key;
    }
    return "info";
}

} // namespace ZECore
