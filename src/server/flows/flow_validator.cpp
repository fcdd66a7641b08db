/*
 * Checks one flow and collects what is wrong as findings, each tied to an object's id and
 * sometimes to a field. The walk goes over the flow's objects: the fields of each are checked, and
 * those that are not connections also pass through the connection, mail, tool and plugin checks. A
 * finding does not end the walk, so one run reports as much as it can. Findings and the count of
 * problem files folders build up in the validator and are not reset between runs, so a validator
 * serves for one run. Duplicate ids are a separate question that adds no finding.
 */
#include "server/flows/flow_validator.h"

#include "env/xml_key.h"
#include "env/xml_values.h"
#include "server/elements/element_questions.h"
#include "server/flows/field_checks.h"
#include "server/tools/tool_registry.h"

#include <QSet>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// The demand is a property of the connections field, not its value. The direction is the key of
// that field, incoming or outgoing.
bool requiresOne(const FlowObject &element, const QString &direction)
{
    return element.getField(direction).getProperty(XMLKey::REQUIREATLEASTONE) == XMLValues::YES;
}

bool carriesData(const FlowObject &connection)
{
    const QString kind = connection.getFieldAsString(XMLKey::TRAFFICTYPE);
    return kind == XMLValues::DATA || kind == XMLValues::DATAWITHLOG;
}

// A connection for data with log does not count here, though it does count as one that carries
// data.
bool carriesOnlyLog(const FlowObject &connection)
{
    return connection.getFieldAsString(XMLKey::TRAFFICTYPE) == XMLValues::LOG;
}

bool isText(const FlowObject &element, const QString &field, const QString &text)
{
    return element.getFieldAsString(field).compare(text, Qt::CaseInsensitive) == 0;
}

// The editor chosen for the field decides this, not its text. Such a value is known only when
// there is a job, so it can't be compared with a fixed list beforehand.
bool isWorkedOutPerJob(const FlowObject &element, const QString &field)
{
    const QString editor = element.getField(field).getSubType();
    return editor == XMLValues::EDITOR_SCRIPTEXP || editor == XMLValues::EDITOR_SLTEXTWITHVAR;
}

// An unnamed object is shown by type and id, so that progress messages can still tell it from
// others.
QString titleOf(const FlowObject &object)
{
    return object.getName().isEmpty() ? object.getType() + ' ' + object.getId() : object.getName();
}

} // namespace

// An empty progress callback is replaced by one that does nothing, so the checks can report
// without testing for it.
FlowValidator::FlowValidator(const Flow &flow, const ToolRegistry &tools, const ElementQuestions &questions,
                             const AlertSettings &mail, Progress progress)
    : m_flow(flow), m_tools(tools), m_questions(questions), m_mail(mail),
      m_progress(progress ? std::move(progress) : [](const QString &) {})
{
}

// The set drops repeated ids, so it ends up smaller than the list: ids 1, 2, 2 give 2 < 3, hence
// true. A flow without objects gives false.
bool FlowValidator::hasDuplicateIds() const
{
    const QList<FlowObject> objects = m_flow.getFlowObjects();
    QSet<QString> ids;
    for (const FlowObject &object : objects)
        ids.insert(object.getId());
    return ids.size() < objects.size();
}

bool FlowValidator::validate()
{
    m_progress(u"validating flow objects"_s);
    for (const FlowObject &object : m_flow.getFlowObjects()) {
        m_progress(u"validating '"_s + titleOf(object) + u"'"_s);
        m_found += checkFields(m_flow, object, m_questions);
        if (!object.isConnection())
            checkElement(object);
    }
    return m_found.isEmpty();
}

QList<Finding> FlowValidator::findings() const
{
    return m_found;
}

void FlowValidator::checkElement(const FlowObject &element)
{
    checkConnections(element);
    constexpr ElementType withoutTool[] = {ElementType::SubmitHierarchy, ElementType::MailReceive, ElementType::SubmitPoint,
                                           ElementType::ProblemFilesFolder, ElementType::Application};
    // The type is tested first, so only these folders are counted. With three of them, the second
    // and the third get a finding and the first gets none.
    if (element.is(ElementType::ProblemFilesFolder) && ++m_problemFolders > 1)
        add(element, u"There is more than one problem files folder in the flow"_s);
    if (element.is(ElementType::MailSend) || element.is(ElementType::CheckpointViaMail))
        checkMailSettings(element);
    // This exit must stay below the connection and folder checks, which hold for these types as
    // well. The two mail types tested above are not in the list and go on to the tool check.
    if (std::ranges::any_of(withoutTool, [&](ElementType type) { return element.is(type); }))
        return;
    checkTool(element);
    checkApplicationFields(element);
}

void FlowValidator::checkConnections(const FlowObject &element)
{
    if (requiresOne(element, XMLKey::INCOMINGCONNECTIONS) && m_flow.getIncomingConnections(element.getId()).isEmpty())
        add(element, u"Flow element requires at least one incoming connection"_s);
    if (!requiresOne(element, XMLKey::OUTGOINGCONNECTIONS))
        return;
    const QList<FlowObject> outgoing = m_flow.getOutgoingConnections(element.getId());
    // Outside traffic light connections, a single outgoing connection of whatever kind is enough.
    if (element.getFieldAsString(XMLKey::CONNECTIONTYPE) != XMLValues::CONNECTION_TRAFFICLIGHT) {
        if (outgoing.isEmpty())
            add(element, u"Flow element requires at least one outgoing connection"_s);
        return;
    }
    if (std::ranges::none_of(outgoing, carriesData))
        add(element, u"Flow element requires at least one outgoing data connection"_s);
    // This comes on top of the data connection. A lone connection for data with log satisfies the
    // check above but not this one; with no connections at all, both findings are added.
    if (element.is(ElementType::ExportMetadata) && std::ranges::none_of(outgoing, carriesOnlyLog))
        add(element, u"Flow element requires at least one outgoing log connection"_s);
}

void FlowValidator::checkMailSettings(const FlowObject &element)
{
    // User and password matter only when the server wants authentication, and then both must be
    // filled in.
    const bool canLogIn = !m_mail.smtpAuthentication || (!m_mail.smtpUser.isEmpty() && !m_mail.smtpPassword.isEmpty());
    if (m_mail.smtpServer.isEmpty() || !canLogIn)
        add(element, u"Please fill out the Mail Send category in the Preferences dialog"_s);
}

void FlowValidator::checkTool(const FlowObject &element)
{
    // A tool that is found but has no plugin passes without further checks here.
    if (!m_tools.findTool(element.getType()))
        add(element, u"Specified tool is not available on the server"_s);
    else if (const IDawnlitPlugin *plugin = m_tools.findPlugin(element.getType()))
        checkPlugin(element, *plugin);
}

void FlowValidator::checkPlugin(const FlowObject &element, const IDawnlitPlugin &plugin)
{
    // A plugin that isn't ready still gets the checks below, so their findings appear in the same
    // run.
    if (!plugin.isReadyForUse())
        add(element, u"Application is not available on the server"_s);
    if (!element.is(ElementType::Automator))
        checkPluginConnections(element, plugin);
    m_progress(u"validating opaque properties"_s);
    m_found += checkSettingsFiles(element, plugin);
}

void FlowValidator::checkPluginConnections(const FlowObject &element, const IDawnlitPlugin &plugin)
{
    const bool isConnected = !m_flow.getOutgoingConnections(element.getId()).isEmpty();
    const bool needsConnection = plugin.needsOutgoingConnection(element);
    if (needsConnection && !isConnected)
        add(element, u"Configurator should have outgoing connection"_s);
    // An element with its own field for outgoing connections is exempt, even if the plugin needs
    // none.
    if (!needsConnection && isConnected && !element.hasField(XMLKey::OUTGOINGCONNECTIONS))
        add(element, u"Configurator shouldn't have outgoing connection with these property values"_s);
}

void FlowValidator::checkApplicationFields(const FlowObject &element)
{
    const QString type = element.getType();
    // The order matters: the list of sets is requested only for this type, and only when neither
    // field is worked out per job.
    if (type == XMLValues::FLIGHTCHECK && !isWorkedOutPerJob(element, XMLKey::GROUNDCONTROLSFILE) &&
        !isWorkedOutPerJob(element, XMLKey::GROUNDCONTROLSSET) &&
        !m_questions.getPluginData(type, XMLKey::GROUNDCONTROLSSET, element.toXmlString(), &m_flow, element.getId())
             .contains(element.getFieldAsString(XMLKey::GROUNDCONTROLSSET)))
        add(element, u"The specified FlightCheck ground controls set is not available"_s, XMLKey::GROUNDCONTROLSSET);
    // Either field may be None by itself; only both together are refused. The finding points to
    // the "Save as" field.
    if (type == XMLValues::ACROBAT && isText(element, XMLKey::SAVEAS, XMLValues::NONE) &&
        isText(element, XMLKey::COMMAND, XMLValues::NONE))
        add(element, u"The combination of 'None' for both \"Command\" and \"Save as\" fields is not possible"_s, XMLKey::SAVEAS);
    if (type == XMLValues::PHOTOSHOP && isText(element, XMLKey::OPEN, XMLValues::AUTOMATIC) &&
        isText(element, XMLKey::COMMAND, XMLValues::NONE) && isText(element, XMLKey::SAVEAS, XMLValues::SAVEDBYACTION))
        add(element, u"The combination of 'None' for \"Command\" and 'Saved by action' for \"Save as\" fields is not possible"_s,
            XMLKey::SAVEAS);
}

void FlowValidator::add(const FlowObject &element, const QString &text, const QString &fieldName)
{
    m_found.append({.text = text, .objectId = element.getId(), .fieldName = fieldName});
}
