/*
 * Writes the given rows, in their order, as an XML list with one element for each message, holding
 * its text, its raw fields and, where they differ, the translated type and module.
 */
#include "designer/monitoring/message_export.h"

#include "corekit/log/localize_manager.h"
#include "corekit/log/log_fields.h"
#include "designer/monitoring/message_model.h"

using namespace Qt::StringLiterals;
using ZECore::XmlNode;

namespace GuiLib {

namespace {

void add(XmlNode &list, const LogLine &line)
{
    const LogRecord &record = line.record;
    // The text is made anew, since the one kept in the line has lost its line breaks.
    XmlNode &message = list.add(u"message"_s, ZECore::LocalizeManager::instance().getMessage(record));
    writeAttributes(record, message);
    // Left out when the translation equals the raw value, which writeAttributes has been given
    // with the record.
    if (const QString &type = line.text(LogColumn::Type); type != record.type)
        message.setAttribute(u"localized-type"_s, type);
    if (const QString &module = line.text(LogColumn::Module); module != record.module)
        message.setAttribute(u"localized-module"_s, module);
}

} // namespace

QByteArray messagesAsXml(const MessageRows &rows)
{
    XmlNode list{.name = u"message-list"_s};
    for (int row = 0; row < rows.rowCount(); ++row)
        add(list, rows.line(row));
    constexpr int indentation = 4;
    return list.toXml(indentation);
}

} // namespace GuiLib
