#include "server/processing/folder_check.h"

#include "corekit/files/file_handler.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/log/log_interface.h"
#include "corekit/problems/alert_manager.h"

using namespace ZECore;

namespace {

void reportFolder(LogType type, const char *text, const FlowObject &element)
{
    Logging::instance().log({.type = type,
                             .text = QLatin1String(text),
                             .argument = element.getFolderPath(),
                             .flow = element.getFlow()->getFlowName(),
                             .element = element.getName()});
}

QList<FlowObject> elementsWithFolder(const Flow &flow)
{
    QList<FlowObject> elements = flow.getFlowObjects();
    elements.removeIf([](const FlowObject &element) {
        return element.getProperty(QStringLiteral("Class")) == u"connection" || element.getFolderPath().isEmpty();
    });
    return elements;
}

} // namespace

bool canReachFolders(const Flow &flow)
{
    const QList<FlowObject> elements = elementsWithFolder(flow);
    return std::all_of(elements.begin(), elements.end(),
                       [](const FlowObject &element) { return FileHandler::isReachable(element.getFolderPath()); });
}

void FolderCheck::look(const QStringList &flowIds)
{
    QList<FlowObject> elements;
    for (const QString &flowId : flowIds)
        if (const FlowPtr flow = IFlowManager::instance()->getFlow(flowId))
            elements += elementsWithFolder(*flow);

    QSet<QString> missing;
    AlertManager &alerts = AlertManager::instance();
    for (const FlowObject &element : std::as_const(elements)) {
        const QString folder = element.getFolderPath();
        if (FileHandler::isReachable(folder)) {
            if (!missing_.remove(folder))
                continue;
            reportFolder(LogType::Info, "Folder '%1' can be reached again", element);
            alerts.setServerUp(folder, AlertManager::Folder);
        } else if (!missing.contains(folder)) {
            missing.insert(folder);
            if (!missing_.contains(folder))
                reportFolder(LogType::Warning,
                             FileHandler::answers(folder) ? "Folder '%1' does not exist" : "Folder '%1' does not answer",
                             element);
            alerts.setServerDown(folder, AlertManager::Folder);
        }
    }
    for (const QString &folder : missing_ - missing) // its flow is none of these any more
        alerts.setServerUp(folder, AlertManager::Folder);
    missing_ = missing;
}
