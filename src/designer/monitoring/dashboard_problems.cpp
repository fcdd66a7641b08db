/*
 * Turns the server's dashboard XML into a list of problems for display. The text is parsed into a
 * tree, the root's name decides whether it is a dashboard answer, and each child with a known
 * element name becomes one entry. Module and message pass through LocalizeManager on the way,
 * while the remaining texts are taken as they come.
 */
#include "designer/monitoring/dashboard_problems.h"

#include "corekit/base/time_text.h"
#include "corekit/log/localize_manager.h"
#include "corekit/log/log_fields.h"
#include "corekit/log/message_text.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"

using namespace Qt::StringLiterals;
using ZECore::LocalizeManager, ZECore::XmlNode, ZECore::XMLKey;

namespace GuiLib {

namespace {

// Of a message that the server has filled in, only the log record can be translated.
QString problemMessage(const XmlNode &problem)
{
    const QString text = problem.attribute(XMLKey::DASHBOARD_MESSAGE);
    const XmlNode *logged = problem.child(XMLKey::DASHBOARD_LOGMESSAGE);
    const LogRecord record = logged ? ZECore::logRecordOf(*logged) : LogRecord();
    // A text equal to the record's own filled-in message has its values already inserted, so the
    // record is translated instead. A text that differs is itself looked up for translation.
    if (text.isEmpty() || text == ZECore::fillMessage(record.operation, record))
        return LocalizeManager::instance().getMessage(record);
    return LocalizeManager::instance().translate(text, u"Logging"_s);
}

} // namespace

std::optional<QList<DashboardProblem>> readDashboardData(const QString &xml)
{
    // In the order of DashboardProblem::Category.
    static const QStringList elementNames{XMLKey::DASHBOARD_JOB, XMLKey::DASHBOARD_TRANSFER, XMLKey::DASHBOARD_PROCESS};
    const QString queuedStatus = u"1"_s;

    const std::optional<XmlNode> document = XmlNode::parse(xml.toUtf8());
    // An answer with the right root but no problems gives an empty list, which callers can tell
    // from the nullopt given here.
    if (!document || document->name != XMLKey::DASHBOARD_DATA)
        return std::nullopt;
    QList<DashboardProblem> problems;
    for (const XmlNode &item : document->children) {
        if (!elementNames.contains(item.name))
            continue;
        // The position in elementNames is the enum's value: DASHBOARD_TRANSFER is at index 1,
        // which is Transfers. A new category therefore needs the same place in both.
        const auto category = DashboardProblem::Category(elementNames.indexOf(item.name));
        problems.append({.category = category,
                         .id = item.attribute(XMLKey::DASHBOARD_ITEMID),
                         .time = ZECore::fromTicketTime(item.attribute(XMLKey::DASHBOARD_TIMESTAMP)),
                         .module = LocalizeManager::instance().getModuleText(item.attribute(XMLKey::DASHBOARD_MODULE)),
                         .flowId = item.attribute(XMLKey::DASHBOARD_FLOWID),
                         .flowName = item.attribute(XMLKey::DASHBOARD_FLOWNAME),
                         .elementId = item.attribute(XMLKey::DASHBOARD_ELEMENTID),
                         .elementName = item.attribute(XMLKey::DASHBOARD_ELEMENTNAME),
                         .job = item.attribute(XMLKey::DASHBOARD_JOB),
                         .path = item.attribute(XMLKey::DASHBOARD_PATHINPJFOLDER),
                         .message = problemMessage(item),
                         .isQueuedForRetry =
                             category == DashboardProblem::Jobs && item.attribute(XMLKey::DASHBOARD_JOBSTATUS) == queuedStatus});
    }
    return problems;
}

} // namespace GuiLib
