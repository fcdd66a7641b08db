#include "configurators/velmora_server/summary.h"

#include "corekit/xml/xml_node.h"

using namespace Qt::StringLiterals;

namespace configurators {

namespace {

struct SummaryItem
{
    QString actionId;
    QString type;
    QString occurrences;
    QString message;
};

// Errors come first, then warnings, then fixes.
QList<SummaryItem> itemsOf(const Findings &findings)
{
    QList<SummaryItem> items;
    const auto add = [&items](const QStringList &texts, const QString &type) {
        for (const QString &text : texts) {
            const auto numberAt = [&text](int field) { return QString::number(text.section(u':', field, field).toLongLong()); };
            if (text.count(u':') >= 2)
                items.append(
                    {.actionId = numberAt(0), .type = type, .occurrences = numberAt(1), .message = text.section(u':', 2)});
        }
    };
    add(findings.errors, u"error"_s);
    add(findings.warnings, u"warning"_s);
    add(findings.fixes, u"fix"_s);
    return items;
}

} // namespace

QByteArray textSummary(const Findings &findings)
{
    QString text;
    for (SummaryItem &item : itemsOf(findings))
        text += u"%1,%2,%3,\"%4\"\n"_s.arg(item.actionId, item.type, item.occurrences, item.message.replace(u'"', "\"\""_L1));
    return text.toUtf8();
}

QByteArray xmlSummary(const Findings &findings)
{
    ZECore::XmlNode report{.name = u"Velmora_Preflight_Report_Information"_s};
    ZECore::XmlNode &section = report.add(u"Section_Errors_Fixes_Warnings"_s);
    for (const SummaryItem &item : itemsOf(findings)) {
        ZECore::XmlNode &element = section.add(u"EFW_Item"_s);
        element.add(u"EFW_ActionID"_s, item.actionId);
        element.add(u"EFW_Type"_s, item.type);
        element.add(u"EFW_OccurenceCount"_s, item.occurrences);
        element.add(u"EFW_Message"_s, item.message);
    }
    return "<?xml version=\"1.0\"?>\n" + report.toXml();
}

} // namespace configurators
