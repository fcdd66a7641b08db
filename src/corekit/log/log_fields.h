#pragma once

#include "corekit/log/log_message.h"
#include "corekit/xml/xml_node.h"

namespace ZECore {

// What each text of a record is called: as a column of the log, in its order, and as an attribute where records travel as XML.
struct LogRecordField
{
    const char *column;
    const char *attribute;
    QString LogRecord::*text;
};

inline constexpr LogRecordField logRecordFields[] = {
    {"itemtime", "time", &LogRecord::itemtime},
    {"type", "type", &LogRecord::type},
    {"module", "module", &LogRecord::module},
    {"operation", "operation", &LogRecord::operation},
    {"argument", "argument", &LogRecord::argument},
    {"ticket", "ticket", &LogRecord::ticket},
    {"flow", "flow", &LogRecord::flow},
    {"element", "element", &LogRecord::element},
    {"user", "user", &LogRecord::user},
    {"folder", "folder", &LogRecord::folder},
    {"outfolder", "outfolder", &LogRecord::outfolder},
    {"file", "file", &LogRecord::file},
    {"outfile", "outfile", &LogRecord::outfile},
};

// Writes the texts that are not empty.
void writeAttributes(const LogRecord &, XmlNode &);

LogRecord logRecordOf(const XmlNode &);

} // namespace ZECore
