/*
 * Turns findings into readable text, either as a plain English sentence or as the XML answer. For
 * the answer each text is translated while it still has its placeholders, since the arguments
 * would make it a different text to look up, and is filled in afterwards.
 */
#include "server/flows/finding.h"

#include "corekit/log/localize_manager.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// In one pass, since a name may hold a "%1" of its own.
QString fillIn(const QString &text, const QStringList &arguments)
{
    static const QRegularExpression placeholder(u"%([1-9])"_s);
    QString filled;
    qsizetype end = 0;
    for (auto matches = placeholder.globalMatch(text); matches.hasNext();) {
        const auto match = matches.next();
        // Placeholders count from 1, the list from 0. One without an argument becomes empty. With
        // "a%2" and "b" as arguments, "%1-%2" becomes "a%2-b", because inserted text is not
        // searched again.
        filled += text.mid(end, match.capturedStart() - end) + arguments.value(match.captured(1).toInt() - 1);
        end = match.capturedEnd();
    }
    return filled + text.mid(end);
}

} // namespace

Finding refusal(const QString &text, const QStringList &arguments)
{
    return {.text = text, .arguments = arguments, .objectId = XMLKey::ABORT, .kind = XMLKey::ABORT};
}

QString filledIn(const Finding &finding)
{
    return fillIn(finding.text, finding.arguments);
}

QString findingsXml(const QList<Finding> &findings, const QString &flowId)
{
    XmlNode data{.name = XMLKey::DATA};
    for (const Finding &finding : findings) {
        const QString text = LocalizeManager::instance().translate(finding.text, u"Logging"_s);
        data.add(finding.kind)
            .setAttribute(XMLKey::SUCCESS, XMLValues::VAL_FALSE)
            .setAttribute(XMLKey::MESSAGE, fillIn(text, finding.arguments))
            .setAttribute(XMLKey::FLOWID, flowId)
            .setAttribute(XMLKey::OBJECTID, finding.objectId)
            .setAttribute(XMLKey::FIELDNAME, finding.fieldName);
    }
    return data.toXml(4);
}
