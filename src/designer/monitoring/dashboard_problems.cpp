#include "designer/monitoring/dashboard_problems.h"

#include "corekit/base/time_text.h"
#include "corekit/log/localize_manager.h"
#include "corekit/log/log_fields.h"
#include "corekit/xml/xml_node.h"

using namespace Qt::StringLiterals;
using ZECore::LocalizeManager, ZECore::XmlNode;

namespace GuiLib {

namespace {

QString problemMessage(const XmlNode &problem)
{
    const XmlNode *logged = problem.child(u"LogMessage"_s);
    if (const QString text = problem.attribute(u"Message"_s); !text.isEmpty() || !logged)
        return LocalizeManager::instance().translate(text, u"Logging"_s);
    return LocalizeManager::instance().getMessage(ZECore::logRecordOf(*logged));
}

} // namespace

std::optional<QList<DashboardProblem>> readDashboardData(const QString &xml)
{
    // In the order of DashboardProblem::Category.
    static const QStringList elementNames{u"Job"_s, u"Transfer"_s, u"Process"_s};
    const QString queuedStatus = u"1"_s;

    const std::optional<XmlNode> document = XmlNode::parse(xml.toUtf8());
    if (!document || document->name != "DashboardData"_L1)
        return std::nullopt;
    QList<DashboardProblem> problems;
    for (const XmlNode &item : document->children) {
        if (!elementNames.contains(item.name))
            continue;
        const auto category = DashboardProblem::Category(elementNames.indexOf(item.name));
        problems.append(
            {.category = category,
             .id = item.attribute(u"ID"_s),
             .time = ZECore::fromTicketTime(item.attribute(u"TimeStamp"_s)),
             .module = LocalizeManager::instance().getModuleText(item.attribute(u"Module"_s)),
             .flowId = item.attribute(u"Flow"_s),
             .flowName = item.attribute(u"FlowName"_s),
             .elementId = item.attribute(u"Element"_s),
             .elementName = item.attribute(u"ElementName"_s),
             .job = item.attribute(u"Job"_s),
             .path = item.attribute(u"PathInProblemJobsFolder"_s),
             .message = problemMessage(item),
             .isQueuedForRetry = category == DashboardProblem::Jobs && item.attribute(u"JobStatus"_s) == queuedStatus});
    }
    return problems;
}

} // namespace GuiLib
