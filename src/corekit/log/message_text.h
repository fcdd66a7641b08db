#pragma once

#include "corekit/log/log_message.h"

namespace ZECore {

// The text with its placeholders filled from the record, all in one pass: a "%" in a value is safe.
QString fillMessage(const QString &text, const LogRecord &);

// The message as a reader sees it, in English.
QString fillMessage(const LogMessage &);

} // namespace ZECore
