#pragma once

#include "corekit/log/log_message.h"

namespace ZECore {

// The text with its placeholders filled from the record, all in one pass: a "%" in a value is safe.
QString fillMessage(const QString &text, const LogRecord &);

// The message as a reader sees it, in English.
QString fillMessage(const LogMessage &);

// A failing program may have printed megabytes, and what has failed is fetched again and again by each designer, for its
// dashboard. So only the beginning of very long texts is kept.
LogMessage shortened(LogMessage);

} // namespace ZECore
