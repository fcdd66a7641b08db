#include "server/flows/flow_validator.h"

#include "server/elements/element_questions.h"
#include "server/flows/field_checks.h"
#include "server/tools/tool_registry.h"

#include <QSet>

using namespace ZECore;

namespace {

bool requiresOne(const FlowObject &element, const char *direction)
{
    return element.getField(direction).getProperty("RequireAtLeastOne") == "Yes";
}

bool carriesData(const FlowObject &connection)
{
    const QString kind = connection.getFieldAsString("TrafficType");
    return kind == "Data" || kind == "Data with log";
}

bool isText(const FlowObject &element, const char *field, const char *text)
{
    return element.getFieldAsString(field).compare(QLatin1String(text), Qt::CaseInsensitive) == 0;
}

bool isWorkedOutPerJob(const FlowObject &element, const char *field)
{
    const QString editor = element.getField(field).getSubType();
    return editor == "scriptexp" || editor == "sltextwithvar";
}

QString titleOf(const FlowObject &object)
{
    return object.getName().isEmpty() ? object.getType() + ' ' + object.getId() : object.getName();
}

} // namespace

FlowValidator::FlowValidator(const Flow &flow, const ToolRegistry &tools, const ElementQuestions &questions,
                             const AlertSettings &mail, Progress progress)
    : flow_(flow), tools_(tools), questions_(questions), mail_(mail),
      progress_(progress ? std::move(progress) : [](const QString &) {})
{
}

bool FlowValidator::hasDuplicateIds() const
{
    const QList<FlowObject> objects = flow_.getFlowObjects();
    QSet<QString> ids;
    for (const FlowObject &object : objects)
        ids.insert(object.getId());
    return ids.size() < objects.size();
}

bool FlowValidator::validate()
{
    progress_("validating flow objects");
    for (const FlowObject &object : flow_.getFlowObjects()) {
        progress_("validating '" + titleOf(object) + "'");
        found_ += checkFields(flow_, object, questions_);
        if (object.getProperty("Class") == "object")
            checkElement(object);
    }
    return found_.isEmpty();
}

QList<Finding> FlowValidator::findings() const
{
    return found_;
}

void FlowValidator::checkElement(const FlowObject &element)
{
    checkConnections(element);
    static const QStringList withoutTool{"SubmitHierarchy", "MailReceive", "SubmitPoint", "ProblemFilesFolder", "Application"};
    const QString type = element.getType();
    if (type == "ProblemFilesFolder" && ++problemFolders_ > 1)
        add(element, "There is more than one problem files folder in the flow");
    if (type == "MailSend" || type == "CheckpointViaMail")
        checkMailSettings(element);
    if (withoutTool.contains(type))
        return;
    checkTool(element);
    checkApplicationFields(element);
}

void FlowValidator::checkConnections(const FlowObject &element)
{
    if (requiresOne(element, "IncomingConnections") && flow_.getIncomingConnections(element.getId()).isEmpty())
        add(element, "Flow element requires at least one incoming connection");
    if (!requiresOne(element, "OutgoingConnections"))
        return;
    const QList<FlowObject> outgoing = flow_.getOutgoingConnections(element.getId());
    if (element.getFieldAsString("ConnectionType") != "TrafficLight") {
        if (outgoing.isEmpty())
            add(element, "Flow element requires at least one outgoing connection");
    } else if (std::none_of(outgoing.begin(), outgoing.end(), carriesData)) {
        add(element, "Flow element requires at least one outgoing data connection");
    }
}

void FlowValidator::checkMailSettings(const FlowObject &element)
{
    const bool canLogIn = !mail_.smtpAuthentication || (!mail_.smtpUser.isEmpty() && !mail_.smtpPassword.isEmpty());
    if (mail_.smtpServer.isEmpty() || !canLogIn)
        add(element, "Please fill out the Mail Send category in the Preferences dialog");
}

void FlowValidator::checkTool(const FlowObject &element)
{
    if (!tools_.findTool(element.getType()))
        add(element, "Specified tool is not available on the server");
    else if (const IDawnlitPlugin *plugin = tools_.findPlugin(element.getType()))
        checkPlugin(element, *plugin);
}

void FlowValidator::checkPlugin(const FlowObject &element, const IDawnlitPlugin &plugin)
{
    if (!plugin.isReadyForUse())
        add(element, "Application is not available on the server");
    const bool isConnected = !flow_.getOutgoingConnections(element.getId()).isEmpty();
    const bool needsConnection = plugin.needsOutgoingConnection(element);
    if (needsConnection && !isConnected)
        add(element, "Configurator should have outgoing connection");
    if (!needsConnection && isConnected && !element.hasField("OutgoingConnections"))
        add(element, "Configurator shouldn't have outgoing connection with these property values");
    progress_("validating opaque properties");
    found_ += checkSettingsFiles(element, plugin);
}

void FlowValidator::checkApplicationFields(const FlowObject &element)
{
    static const char *const set = "GroundControlsSet";
    const QString type = element.getType();
    if (type == "FlightCheck" && !isWorkedOutPerJob(element, "GroundControlsFile") && !isWorkedOutPerJob(element, set) &&
        !questions_.getPluginData(type, set, element.toXmlString(), &flow_, element.getId())
             .contains(element.getFieldAsString(set)))
        add(element, "The specified FlightCheck ground controls set is not available", set);
    if (type == "Acrobat" && isText(element, "SaveAs", "None") && isText(element, "Command", "None"))
        add(element, "The combination of 'None' for both \"Command\" and \"Save as\" fields is not possible", "SaveAs");
    if (type == "Photoshop" && isText(element, "Open", "Automatic") && isText(element, "Command", "None") &&
        isText(element, "SaveAs", "Saved by action"))
        add(element, "The combination of 'None' for \"Command\" and 'Saved by action' for \"Save as\" fields is not possible",
            "SaveAs");
}

void FlowValidator::add(const FlowObject &element, const QString &text, const QString &fieldName)
{
    found_.append({.text = text, .objectId = element.getId(), .fieldName = fieldName});
}
