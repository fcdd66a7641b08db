#include "designer/monitoring/message_export.h"

#include "corekit/log/localize_manager.h"
#include "corekit/xml/xml_node.h"
#include "designer/monitoring/message_model.h"

using namespace Qt::StringLiterals;
using ZECore::XmlNode;

namespace GuiLib {

namespace {

constexpr std::pair<const char *, QString LogRecord::*> attributes[] = {
    {"time", &LogRecord::itemtime},       {"type", &LogRecord::type},           {"module", &LogRecord::module},
    {"operation", &LogRecord::operation}, {"argument", &LogRecord::argument},   {"ticket", &LogRecord::ticket},
    {"flow", &LogRecord::flow},           {"element", &LogRecord::element},     {"user", &LogRecord::user},
    {"folder", &LogRecord::folder},       {"outfolder", &LogRecord::outfolder}, {"file", &LogRecord::file},
    {"outfile", &LogRecord::outfile}};

void add(XmlNode &list, const LogLine &line)
{
    const LogRecord &record = line.record;
    XmlNode &message = list.add(u"message"_s, ZECore::LocalizeManager::instance().getMessage(record));
    for (const auto &[name, text] : attributes) {
        if (!(record.*text).isEmpty())
            message.setAttribute(QLatin1StringView(name), record.*text);
    }
    if (const QString &type = line.text(LogColumn::Type); type != record.type)
        message.setAttribute(u"localized-type"_s, type);
    if (const QString &module = line.text(LogColumn::Module); module != record.module)
        message.setAttribute(u"localized-module"_s, module);
}

} // namespace

bool exportMessages(const MessageRows &rows, const QString &path)
{
    XmlNode list{.name = u"message-list"_s};
    for (int row = 0; row < rows.rowCount(); ++row)
        add(list, rows.line(row));
    return list.save(path);
}

} // namespace GuiLib
