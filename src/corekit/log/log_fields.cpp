/*
 * Turns the texts of a record into XML attributes and back by walking logRecordFields, so a new
 * entry there works both ways; the id is not carried along.
 */
#include "corekit/log/log_fields.h"

namespace ZECore {

void writeAttributes(const LogRecord &record, XmlNode &node)
{
    for (const LogRecordField &field : logRecordFields) {
        if (!(record.*field.text).isEmpty())
            node.setAttribute(QLatin1String(field.attribute), record.*field.text);
    }
}

LogRecord logRecordOf(const XmlNode &node)
{
    LogRecord record;
    for (const LogRecordField &field : logRecordFields)
        record.*field.text = node.attribute(QLatin1String(field.attribute));
    return record;
}

} // namespace ZECore
