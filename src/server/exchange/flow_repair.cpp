/*
 * Adapts a flow to the tools, types and field definitions of this server, changing it in place and
 * adding what the user should know to the caller's findings. Elements of an unknown type are
 * rebuilt by a conversion rule or removed, connections take the type that their source's
 * definition names, and fields are then compared with the current definitions. Objects are found
 * by id in nearly every step, so ids have to be distinct before anything else happens. Objects and
 * fields act as handles: a value set through a copy changes the object itself.
 */
#include "server/exchange/flow_repair.h"

#include "corekit/element/dawnlit_plugin.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/job_name.h"
#include "corekit/flow/conversion_tables.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/log/localize_manager.h"
#include "corekit/log/log_message.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "server/exchange/field_update.h"
#include "server/tools/tool_registry.h"

#include <QHash>
#include <QSet>

using namespace ZECore;

namespace {

// The kind of editor goes along only where the new field offers it. If that field has the editors
// "a;b", a subtype "b" is kept, while "c" leaves the subtype that the new field already has.
void carryOver(const FlowObjectField &from, FlowObjectField to, const QString &value)
{
    to.setValue(value);
    if (to.getProperty(XMLKey::EDITOR).split(';', Qt::SkipEmptyParts).contains(from.getSubType()))
        to.setProperty(XMLKey::SUBTYPE, from.getSubType());
}

void setFixed(const FlowObject &object, const std::vector<conversion::FixedValue> &values)
{
    // Fields that the object lacks are passed over, so one list can serve objects of different
    // types.
    for (const auto &[field, value, editor] : values)
        if (object.hasField(field))
            object.getField(field).setValue(value);
}

int highestPriority(const Flow &flow)
{
    // Stays -1 for a flow without Move connections, which differs from a flow whose highest
    // priority is 0.
    int highest = -1;
    for (const FlowObject &connection : flow.getFlowObjects(ElementType::Move))
        highest = std::max(highest, connection.getFieldAsInt(XMLKey::PRIORITY));
    return highest;
}

// Later steps override earlier ones: first fields of the same name, then those that the rule
// renames or converts, and last the rule's own finish, which sees both objects.
void carryFieldsOver(const conversion::TypeRule &rule, const FlowObject &old, const FlowObject &made)
{
    // These are carried over even if the new definition hides them. Any other field needs a
    // counterpart of the same name that isn't hidden, or its value is dropped here.
    static const QSet<QString> placed{"Xpos", "Ypos", "Name"};
    for (const FlowObjectField &field : old.getFields()) {
        const QString name = field.getName();
        if (placed.contains(name) || (made.hasField(name) && made.getField(name).getProperty(XMLKey::EDITOR) != XMLValues::HIDE))
            carryOver(field, made.getField(name), field.getValue());
    }
    for (const conversion::FieldRule &change : rule.fields) {
        // An empty old value leaves the new field as it is, and the fixed values that belong to
        // this change aren't set either.
        const QString value = old.getFieldAsString(change.oldField);
        if (value.isEmpty() || !made.hasField(change.newField))
            continue;
        carryOver(old.getField(change.oldField), made.getField(change.newField), change.convert ? change.convert(value) : value);
        setFixed(made, change.fixed);
    }
    if (rule.finish)
        rule.finish(old, made);
}

Finding sharedId(const QList<FlowObject> &elements, const QString &id)
{
    Finding finding{.objectId = id, .kind = "Fatal"};
    // A pair is described by names and types. Three or more elements are only listed by name,
    // joined into the single argument of the other text.
    if (elements.size() == 2) {
        finding.text =
            "Flow element '%1' of type '%2' had the same internal ID as flow element '%3' of type '%4'; all connections "
            "to and from these objects have been removed";
        finding.arguments = {elements[0].getName(), elements[0].getType(), elements[1].getName(), elements[1].getType()};
        return finding;
    }
    QStringList names;
    for (const FlowObject &element : elements)
        names.append(element.getName());
    finding.text = "Flow elements %1 had the same internal ID; all connections to and from these objects have been removed";
    finding.arguments = {names.join(", ")};
    return finding;
}

QString scriptPackageOf(const FlowObject &element)
{
    // Empty for other elements and for a script element that names no package; callers then use
    // the plain definition.
    return element.is(ElementType::ScriptElement) ? element.getFieldAsString(XMLKey::SCRIPTPACKAGE) : QString();
}

// A script element has its own fields and those that its package declares. Null when the package can't be read.
FlowObject definitionOfElement(const FlowObject &element)
{
    const auto &definitions = FlowStaticInfoManager::instance();
    const FlowObject plain = definitions.getStaticObject(element.getType());
    const QString package = scriptPackageOf(element);
    if (package.isEmpty())
        return plain;
    FlowObject declared = definitions.getScriptStaticObject(package);
    if (declared.isNull())
        return {};
    // The package wins: where both declare a field of the same name, its declaration stays and the
    // plain one is ignored.
    for (const FlowObjectField &field : plain.getFields())
        if (!declared.hasField(field.getName()))
            declared.addField(field);
    dropUnknownEditors(declared);
    return declared;
}

// Null, too, when the package of its source can't be read.
FlowObject definitionOfConnection(const FlowObject &connection, const FlowObject &source)
{
    FlowObject definition = FlowStaticInfoManager::instance().getStaticConnection(source.getType(), connection.getType());
    // What a script adds to its connections is declared by the element they leave, so the package
    // is that of the source.
    const QString package = scriptPackageOf(source);
    if (!package.isEmpty() && !definition.injectScriptConnectProp(package)) {
        log_assert("Can't read script package: " + package, "FlowRepair::updateAllFields");
        return {};
    }
    dropUnknownEditors(definition);
    return definition;
}

} // namespace

FlowRepair::FlowRepair(Flow &flow, const ToolRegistry &tools, QList<Finding> &findings)
    : m_flow(flow), m_tools(tools), m_findings(findings), m_highestPriority(highestPriority(flow))
{
}

void FlowRepair::run()
{
    // The order matters. Types of elements must be settled before renewConnections, which derives
    // a connection's type from its source, and updateAllFields comes last so that replaced and
    // renewed objects are covered, too.
    separateIds();
    replaceOldTypes();
    renewConnections();
    checkPlaces();
    updateAllFields();
}

// The kinds used in this class are "Info", "Alert" and "Fatal". None of them is the "Abort" that
// keeps an import from being stored, so even a "Fatal" here only tells what was lost.
void FlowRepair::report(const char *kind, const QString &text, const QStringList &arguments, const QString &objectId,
                        const QString &field)
{
    m_findings.append({.text = text, .arguments = arguments, .objectId = objectId, .fieldName = field, .kind = kind});
}

// Of objects with the same id connections get new ones; when elements share it, nobody can tell whose the connections are.
void FlowRepair::separateIds()
{
    QMap<QString, QList<FlowObject>> byId;
    // The counter in the header may lag behind the ids in use, so the higher of both counts. With
    // a counter of 7 and the ids 3, 9 and 9, last becomes 9 and the first new id is 10. An id that
    // isn't a number counts as 0.
    quint64 last = m_flow.getHeader().getFieldAsString(XMLKey::LASTOBJID).toULongLong();
    for (const FlowObject &object : m_flow.getFlowObjects()) {
        byId[object.getId()].append(object);
        last = std::max(last, object.getId().toULongLong());
    }
    const auto renumber = [&](FlowObject object) { object.setProperty(XMLKey::ID_, QString::number(++last)); };
    for (const auto &[id, objects] : byId.asKeyValueRange()) {
        if (objects.size() < 2)
            continue;
        QList<FlowObject> elements = objects;
        elements.removeIf(std::mem_fn(&FlowObject::isConnection));
        // Done even if just one element has the id. That element keeps it, so connections that
        // name it as an end still find it.
        for (const FlowObject &object : objects)
            if (object.isConnection())
                renumber(object);
        if (elements.size() < 2)
            continue;
        // Must come before the elements are renumbered, as the connections are found by the shared
        // id. Afterwards no element has that id any more.
        m_flow.removeIncomingConnections(id);
        m_flow.removeOutgoingConnections(id);
        m_findings.append(sharedId(elements, id));
        std::for_each(elements.begin(), elements.end(), renumber);
    }
    // Written after the last new id has been given out, so that the header covers all of them.
    m_flow.getHeader().createField(XMLKey::LASTOBJID).setValue(QString::number(last));
}

void FlowRepair::replaceOldTypes()
{
    for (const FlowObject &object : m_flow.getFlowObjects()) {
        // Renamed only if the old name has no plugin here and the new one has. Otherwise the type
        // stays, and the checks below decide about the object.
        const QString renamed = conversion::renamedType(object.getType());
        if (!renamed.isEmpty() && !m_tools.findPlugin(object.getType()) && m_tools.findPlugin(renamed))
            object.getField(XMLKey::TYPE).setValue(renamed);
        const IDawnlitPlugin *tool = m_tools.findTool(object.getType());
        if (!m_tools.isKnownElementType(object.getType()))
            replaceElement(object);
        else if (tool && object.uses3rdPartyApplication() && !tool->isReadyForUse())
            report("Alert", "Application %1 is not available",
                   {LocalizeManager::instance().translate(tool->getFullName(), "Configurator")}, object.getId());
    }
}

void FlowRepair::replaceElement(const FlowObject &old)
{
    const QString name = old.getName();
    const QString type = old.getType();
    const QString id = old.getId();
    if (m_flow.getFlowObject(id).isNull()) // This connection was removed with its element.
        return;
    const FlowObject source = m_flow.getFlowObject(old.sourceId());
    const FlowObject destination = m_flow.getFlowObject(old.destinationId());
    // The ends of a connection can be named only while both exist, hence a text without names for
    // the other case.
    if (old.isConnection() && (source.isNull() || destination.isNull()))
        report("Fatal", "Skipped unsupported connection", {}, id);
    else if (old.isConnection())
        report("Fatal", "Skipped unsupported connection between '%1' and '%2'", {source.getName(), destination.getName()}, id);
    else if (isReplaced(old))
        report("Info", "Replaced flow element '%1' of type '%2' for corresponding scripted plugin", {name, type}, id);
    else
        report("Fatal", "Skipped unsupported flow element '%1' of type '%2' and all its connections", {name, type}, id);
    // Reached in each of the cases above. After a replacement the connections already belong to
    // the new element and survive this.
    m_flow.removeFlowObject(id);
}

// Builds the new element beside the old one and moves the connections over; the caller removes the
// old one. It returns false only before a connection has been touched.
bool FlowRepair::isReplaced(const FlowObject &old)
{
    const conversion::TypeRule *rule = conversion::findType(old.getType());
    if (!rule || !m_tools.findPlugin(rule->newType))
        return false;
    const FlowObject made = m_flow.createFlowObject(FlowStaticInfoManager::instance().getStaticObject(rule->newType));
    if (made.isNull())
        return false;
    carryFieldsOver(*rule, old, made);
    // Only the end changes here, because the type of an incoming connection depends on the element
    // it comes from.
    for (FlowObject connection : m_flow.getIncomingConnections(old.getId()))
        connection.setDestinationId(made.getId());
    for (FlowObject connection : m_flow.getOutgoingConnections(old.getId())) {
        // Has to precede the renewal, which copies both ends from this connection to the one it
        // makes.
        connection.setSourceId(made.getId());
        // A rule with its own connect forces a renewal even if the type stays the same. It can
        // then read the old fields from connection, while the flow has the new object under the
        // same id.
        renewConnection(connection, made, rule->connect != nullptr);
        if (rule->connect)
            rule->connect(connection, m_flow.getFlowObject(connection.getId()), m_highestPriority);
    }
    return true;
}

// Connections that leave an element are of the type that its definition names.
void FlowRepair::renewConnections()
{
    for (const FlowObject &connection : m_flow.getFlowObjects())
        if (connection.isConnection())
            renewConnection(connection, m_flow.getFlowObject(connection.sourceId()), false);
}

void FlowRepair::renewConnection(const FlowObject &connection, const FlowObject &source, bool hasOldFields)
{
    const auto &definitions = FlowStaticInfoManager::instance();
    const QString type = definitions.getStaticObject(source.getType()).getFieldAsString(XMLKey::CONNECTIONTYPE);
    FlowObject made = definitions.getStaticConnection(source.getType(), type);
    // Nothing changes if the definition names no type, if there is no definition for such a
    // connection, or if the type is right already and no caller needs the old fields apart.
    if (type.isEmpty() || (type == connection.getType() && !hasOldFields) || made.isNull())
        return;
    // The id stays, since isReplaced looks up the new connection by it.
    made.setProperty(XMLKey::ID_, connection.getId());
    for (const char *kept : {"Sourceobject", "Destobject", "Name", "Hold", "CorneringFactor"})
        if (made.hasField(kept) && connection.hasField(kept))
            made.getField(kept).setValue(connection.getFieldAsString(kept));
    setFixed(made, {{"TrafficType", "Data"}, {"Success", "Yes"}, {"Warning", "No"}, {"Error", "No"}});
    // Masks aren't carried over. That loses nothing with "All Files" and "No Files"; any other
    // pair is noted in the log, not among the findings.
    if (connection.hasField(XMLKey::INCLUDEMASK) && (connection.getFieldAsString(XMLKey::INCLUDEMASK) != "All Files" ||
                                                     connection.getFieldAsString(XMLKey::EXCLUDEMASK) != "No Files"))
        log_assert("Object fields cannot be fully converted: " + connection.getName(), "FlowRepair::renewConnection");
    // The old one goes first, as both have the same id.
    m_flow.removeFlowObject(connection.getId());
    m_flow.createFlowObject(made);
}

void FlowRepair::checkPlaces()
{
    for (const FlowObject &element : m_flow.getFlowObjects()) {
        if (!element.keepsJobs())
            continue;
        element.getField(XMLKey::NAME).setValue(JobName::fixupUnallowedSymbols(element.getName()));
        FlowObjectField path = element.getField(XMLKey::PATH);
        // The recorded folder is dropped, as the server makes a new one. A folder chosen by a user
        // is kept even if it is missing, with an alert at its field.
        if (path.getValue() == XMLValues::AUTOMANAGED) {
            path.removeProperty(XMLKey::AUTOMANAGEDPATH);
            path.setProperty(XMLKey::SUBTYPE, "automanaged");
            report("Info", "Auto-managed folder '%1' will be recreated", {element.getName()}, element.getId(), "Path");
        } else if (FileHandler::exists(path.getValue()) == false) {
            report("Alert", "Folder '%1' does not exist", {element.getName()}, element.getId(), "Path");
        }
    }
}

void FlowRepair::updateAllFields()
{
    const QList<FlowObject> objects = m_flow.getFlowObjects();
    QHash<QString, FlowObject> byId; // The flow would rebuild its own index after each change.
    for (const FlowObject &object : objects)
        byId.insert(object.getId(), object);
    for (const FlowObject &object : objects) {
        const FlowObject definition =
            object.isConnection() ? definitionOfConnection(object, byId.value(object.sourceId())) : definitionOfElement(object);
        // Without a definition the fields stay as they came, but the editors are still repaired.
        if (!definition.isNull())
            updateFields(object, definition, m_findings);
        repairEditors(object);
    }
}
