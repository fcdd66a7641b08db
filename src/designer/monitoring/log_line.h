#pragma once

#include "corekit/log/log_message.h"

#include <array>

namespace GuiLib {

enum class LogColumn { Time, Type, Module, Flow, Element, Prefix, Job, Message };
constexpr int logColumns = 8;

// The text of a column as people read it, in their language.
QString logText(const LogRecord &record, LogColumn column);

// A message with its texts made once, by the thread that reads it: the table shows, sorts and filters thousands of them.
struct LogLine
{
    LogRecord record;
    std::array<QString, logColumns> texts;

    explicit LogLine(const LogRecord &from);
    const QString &text(LogColumn column) const { return texts[size_t(column)]; }
};

} // namespace GuiLib
