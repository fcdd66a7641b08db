/*
 * Carries out edits on a flow: placing, joining, inserting, redirecting, copying, removing and
 * resetting its objects, and setting their fields. New connections come about in joinDirectly,
 * which adds the fields of the source's script package, matches hold and traffic type to the
 * siblings and lights, and then settles the source's folder. Where a folder has to go in between,
 * it is placed first and joined on both sides. FlowObject serves as a handle here: setting a field
 * through one passed by value or as const changes the flow, and copy() is used where that must not
 * happen.
 */
#include "designer/canvas/flow_changes.h"

#include "corekit/files/file_handler.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/text/name_text.h"
#include "designer/canvas/connection_rules.h"
#include "designer/canvas/traffic_lights.h"
#include "designer/elements/new_objects.h"
#include "designer/widgets/languages.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using ZECore::FileHandler;
using ZECore::Flow;
using ZECore::FlowObject;
using ZECore::FlowObjectField;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

namespace {

// A reset keeps position, the ends of a connection, and the fields that the server maintains.
bool isItsOwn(const FlowObjectField &field)
{
    // Asked of the definition's field, not of the object's own.
    return field.getProperty(XMLKey::EDITOR) == XMLValues::HIDE || field.getName() == XMLKey::SCRIPTPACKAGE;
}

// In the middle or, where the names of the two would touch that of a third, beside it.
QPoint placeBetween(const FlowObject &one, const FlowObject &other)
{
    constexpr int nameWidth = 112;
    constexpr int rowHeight = 80;
    // For (100, 200) and (200, 200) the half is (50, 0), less than a name's width, so the place
    // moves from (150, 200) up a row to (150, 120).
    const QPoint half = (positionOf(other) - positionOf(one)) / 2;
    const QPoint middle = positionOf(one) + half;
    if (std::abs(half.x()) >= nameWidth || std::abs(half.y()) >= rowHeight)
        return middle;
    // The two stand more above each other than side by side, so the free place is to the right.
    if (std::abs(half.x()) < std::abs(half.y()))
        return middle + QPoint(nameWidth, 0);
    // Goes up a row, or down if that would lead above 0.
    return middle + QPoint(0, middle.y() >= rowHeight ? -rowHeight : rowHeight);
}

// A new connection is held like those that it is held together with, and carries what its lights allow.
void settleConnection(const Flow &flow, const FlowObject &connection)
{
    // The connection must already be in the flow, since its siblings are found by its id. For one
    // that shares no jobs the list has only itself, and hold stays as it is.
    for (const QString &sibling : heldTogether(flow, connection.getId()))
        if (sibling != connection.getId())
            connection.getField(XMLKey::HOLD).setValue(flow.getFlowObject(sibling).getFieldAsString(XMLKey::HOLD));
    if (!connection.is(ZECore::ElementType::TrafficLight))
        return;
    const TrafficLights lights(connection);
    const bool data = lights.offersTraffic(XMLValues::DATA);
    const bool log = lights.offersTraffic(XMLValues::LOG);
    // Lights that offer both kinds, or neither, leave the type alone.
    if (data != log)
        connection.getField(XMLKey::TRAFFICTYPE).setValue(data ? XMLValues::DATA : XMLValues::LOG);
}

// Any link may lead to a script package, because only the person who may read that sees its fields. The server has its own rule.
void takeConnectionFields(FlowObject connection, const QString &package)
{
    // A package that cannot be read is only logged; the connection itself stays.
    if (!package.isEmpty() && !connection.injectScriptConnectProp(FileHandler::canonicalPath(package)))
        qWarning("The connection fields of '%s' cannot be read", qPrintable(package));
}

FlowObject joinDirectly(Flow &flow, const QString &from, const QString &to)
{
    const FlowObject connection = newConnection(flow, flow.getFlowObject(from), flow.getFlowObject(to));
    takeConnectionFields(connection, flow.getFlowObject(from).getFieldAsString(XMLKey::SCRIPTPACKAGE));
    // Done while the connection is in place, so that its siblings can be found; the folder comes
    // after it, as its connections have changed.
    settleConnection(flow, connection);
    settleFolder(flow, from);
    return connection;
}

bool needsFolder(const Flow &flow, const QString &from, const QString &to)
{
    // Tells nothing about permission: a refused pair gives false just like one that needs no
    // folder.
    return ConnectionRules::canConnect(flow, from, to) == Allowed::WithFolder;
}

QString folderBetween(Flow &flow, const QString &one, const QString &other)
{
    return placeElement(flow, XMLValues::FOLDER, placeBetween(flow.getFlowObject(one), flow.getFlowObject(other))).getId();
}

// A text with variables would be a plain one without its editor. The package may no longer offer that.
void keepValue(const FlowObjectField &from, FlowObjectField to)
{
    to.setValue(from.getValue(), true);
    // The property lists editors separated by semicolons, each with its id before a bar: "a|x;b"
    // offers a and b.
    const QStringList offered = to.getProperty(XMLKey::EDITOR).split(u';');
    const bool isOffered =
        std::ranges::any_of(offered, [&](const QString &id) { return id.section(u'|', 0, 0) == from.getSubType(); });
    if (isOffered)
        to.setProperty(XMLKey::SUBTYPE, from.getSubType());
}

// These fields say what can be connected, and how. The package alone decides that.
bool isAboutConnections(const QString &field)
{
    static const QStringList names{XMLKey::CATEGORY, XMLKey::CONNECTIONTYPE, XMLKey::INCOMINGCONNECTIONS,
                                   XMLKey::OUTGOINGCONNECTIONS};
    return names.contains(field);
}

// Takes the fields of the chosen package. What users have set in fields of the same name stays; an unreadable package changes
// nothing.
void takeScriptFields(FlowObject element, const QString &package)
{
    // The definition has the fields of a plain script element, and declared adds those of the
    // package. The copy of the element keeps the old values readable while its fields are
    // exchanged.
    const FlowObject definition = ZECore::FlowStaticInfoManager::instance().getStaticObject(XMLValues::SCRIPTELEMENT);
    const FlowObject before = element.copy();
    FlowObject declared = definition.copy();
    // Returns before the element has been touched. An empty package passes, and then the fields of
    // the former one go and none come.
    if (!package.isEmpty() && !declared.injectScriptProperties(FileHandler::canonicalPath(package)))
        return;
    // Removes what the former package brought. With A = 5 and B = 7 before, and a package that
    // declares B and C, A goes, B comes back with 7, and C has its declared value.
    for (const FlowObjectField &field : before.getFields())
        if (!definition.hasField(field.getName()))
            element.removeField(field.getName());
    for (const FlowObjectField &field : declared.getFields()) {
        // The element's basic fields were not removed, so they keep their values.
        if (definition.hasField(field.getName()))
            continue;
        element.addField(field);
        const FlowObjectField present = before.getField(field.getName());
        if (!present.isNull() && !isAboutConnections(field.getName()))
            keepValue(present, element.getField(field.getName()));
    }
}

} // namespace

// Traffic lights, and the filters behind an element that is no entrance, share their jobs: one that is held alone would tear
// these apart. Elsewhere a job takes one of the connections, as behind a checkpoint.
QStringList heldTogether(const Flow &flow, const QString &id)
{
    const FlowObject connection = flow.getFlowObject(id);
    const QString source = connection.sourceId();
    const FlowObject element = flow.getFlowObject(source);
    const bool isEntrance = element.is(ZECore::ElementType::Folder) || element.is(ZECore::ElementType::SubmitHierarchy) ||
                            element.is(ZECore::ElementType::SubmitPoint);
    const bool sharesJobs =
        connection.is(ZECore::ElementType::TrafficLight) || (connection.is(ZECore::ElementType::Filter) && !isEntrance);
    // The id itself is part of the result in either case, so callers can treat the list as the
    // whole group.
    if (!sharesJobs)
        return {id};
    QStringList ids;
    for (const FlowObject &sibling : flow.getOutgoingConnections(source))
        ids << sibling.getId();
    return ids;
}

FlowObject addCopy(Flow &flow, const FlowObject &object)
{
    FlowObject copy = object.copy();
    // The copy must not go by the original's id. The object returned is the one in the flow, with
    // an id of its own.
    copy.setProperty(XMLKey::ID_, {});
    return flow.createFlowObject(copy);
}

void forgetPast(const FlowObject &copy)
{
    // Empties the fields but does not remove them, and skips those that are empty already.
    for (const QString &name : {XMLValues::INJECTEDPATH, XMLKey::LEAVEORIGINALSLISTPATH, XMLKey::LEAVEORIGINALSLISTPATHEXPORTED})
        if (!copy.getFieldAsString(name).isEmpty())
            copy.getField(name).setValue({});
}

QPoint positionOf(const FlowObject &element)
{
    return {element.getFieldAsInt(XMLKey::XPOS), element.getFieldAsInt(XMLKey::YPOS)};
}

void setPosition(FlowObject element, QPoint position)
{
    element.createField(XMLKey::XPOS).setValue(QString::number(position.x()));
    element.createField(XMLKey::YPOS).setValue(QString::number(position.y()));
}

QString nameForNew(Flow &flow, const FlowObject &element)
{
    const QString type = element.getType();
    const QString name = GuiLib::translateWithContext("ElementName", element.getName().remove(u'\r'));
    // The number is the count of this type at the time of the call, so a newly placed element has
    // to be in the flow already.
    if (element.is(ZECore::ElementType::SubmitPoint) || element.is(ZECore::ElementType::Checkpoint))
        return name + u' ' + QString::number(flow.getFlowObjects(type).size());
    const FlowObjectField path = element.getField(XMLKey::PATH);
    if (path.isNull() || element.is(ZECore::ElementType::RecycleBin))
        return name;
    if (path.getValue() == automanaged) {
        // The counter lives in the flow's header and goes up with each call, so asking for a name
        // changes the flow. An empty counter counts as 0 and gives 1.
        FlowObjectField counter = flow.getHeader().createField(XMLKey::AUTOMANAGEDCOUNTER);
        counter.setValue(QString::number(counter.getValue().toInt() + 1));
        return name + u' ' + counter.getValue();
    }
    // "/jobs/In" gives "In". A path that ends in a slash has no last part, and the general name
    // stays.
    const QString last = QFileInfo(path.getValue()).fileName();
    return last.isEmpty() ? name : ZECore::sanitizeNameKeepTail(last);
}

FlowObject placeElement(Flow &flow, const QString &type, QPoint position, const FieldValues &values)
{
    FlowObject element = newElement(flow, type, position);
    // Callers get the null object back and have to check for it.
    if (element.isNull())
        return element;
    for (auto value = values.begin(); value != values.end(); ++value)
        if (element.hasField(value.key()))
            element.getField(value.key()).setValue(value.value(), true);
    // Comes after the values, as they decide whether the path is still an automanaged one. A path
    // that was given gets the editor for choosing a folder.
    if (element.getFieldAsString(XMLKey::PATH) != automanaged && values.contains(XMLKey::PATH))
        element.getField(XMLKey::PATH).setProperty(XMLKey::SUBTYPE, XMLValues::EDITOR_CHOOSEFOLDER);
    // The name may come from the path, so the path has to be final here.
    element.getField(XMLKey::NAME).setValue(nameForNew(flow, element));
    settleFolder(flow, element.getId());
    return element;
}

FlowObject joinElements(Flow &flow, const QString &from, const QString &to, bool withFolder)
{
    if (!withFolder)
        return joinDirectly(flow, from, to);
    // Placed between the two while they are still unconnected. Of the two connections, the one
    // that reaches the destination is returned.
    const QString folder = folderBetween(flow, from, to);
    joinDirectly(flow, from, folder);
    return joinDirectly(flow, folder, to);
}

void removeObjects(Flow &flow, const QStringList &ids)
{
    QStringList sources;
    for (const QString &id : ids) {
        const FlowObject object = flow.getFlowObject(id);
        // Collected before the removal, since afterwards the connections can no longer be asked:
        // the source of a connection itself, and those of the connections that lead to an element.
        sources << object.sourceId();
        for (const FlowObject &connection : flow.getIncomingConnections(id))
            sources << connection.sourceId();
        flow.removeFlowObject(id);
    }
    // Folders are settled after the last removal, so each source is looked at once and in its
    // final state. The list can contain elements that were removed in this same call.
    sources.removeDuplicates();
    for (const QString &source : std::as_const(sources))
        settleFolder(flow, source);
}

// The connection leads to the element now, and a new one from there to where it went before.
void insertElement(Flow &flow, const QString &element, const QString &connection)
{
    FlowObject present = flow.getFlowObject(connection);
    const QString from = present.sourceId();
    const QString to = present.destinationId();
    // Both questions have to be asked before anything is changed: once the connection leads to the
    // element, the two count as connected and the answer would be No.
    const bool folderBefore = needsFolder(flow, from, element);
    const bool folderAfter = needsFolder(flow, element, to);
    // With a folder, the present connection ends there and a new one goes on to the element. It
    // keeps its source, and so its fields, in both cases.
    const QString entry = folderBefore ? folderBetween(flow, from, element) : element;
    present.setDestinationId(entry);
    if (folderBefore)
        joinDirectly(flow, entry, element);
    joinElements(flow, element, to, folderAfter);
}

void leadTo(Flow &flow, const QString &connection, bool destinationEnd, const QString &element, bool withFolder)
{
    FlowObject moved = flow.getFlowObject(connection);
    // Kept from before the change, because the former source has to be settled at the end.
    const QString from = moved.sourceId();
    const QString to = moved.destinationId();
    if (!withFolder && destinationEnd) {
        moved.setDestinationId(element);
    } else if (!withFolder) {
        moved.setSourceId(element);
    } else if (destinationEnd) {
        // The connection goes as far as the folder, and a new one from there reaches the element.
        const QString folder = folderBetween(flow, from, element);
        moved.setDestinationId(folder);
        joinDirectly(flow, folder, element);
    } else {
        // Here too the moved connection takes the part that leaves the source, whose script
        // package its fields belong to. The new one goes from the folder to the old destination.
        const QString folder = folderBetween(flow, element, to);
        moved.setSourceId(element);
        moved.setDestinationId(folder);
        joinDirectly(flow, folder, to);
    }
    // The former source may have lost a connection and the element may have gained one, so both
    // are settled. A folder in between was settled when it was joined.
    settleFolder(flow, from);
    settleFolder(flow, element);
}

FlowObject copyConnection(Flow &flow, const QString &connection, bool destinationEnd, const QString &element, bool withFolder)
{
    // For a moment the copy lies between the same two elements as the original, until leadTo moves
    // one of its ends.
    const FlowObject copy = addCopy(flow, flow.getFlowObject(connection));
    leadTo(flow, copy.getId(), destinationEnd, element, withFolder);
    return copy;
}

void resetToDefinition(Flow &flow, const QString &id)
{
    FlowObject object = flow.getFlowObject(id);
    for (const FlowObjectField &first : definitionOf(object).getFields()) {
        FlowObjectField field = object.getField(first.getName());
        // Goes by the definition's fields, so those that only the object has, such as the ones
        // from a script package, are not touched.
        if (field.isNull() || isItsOwn(first))
            continue;
        field.setValue(first.getValue());
        // These attributes say who manages the value and with which editor. One that the
        // definition lacks is removed, or the old state would outlast the reset.
        for (const QString &attribute : {XMLKey::SUBTYPE, XMLKey::VALUEISAUTOMANAGED, XMLKey::USERMANAGEDVALUE}) {
            if (first.hasProperty(attribute))
                field.setProperty(attribute, first.getProperty(attribute));
            else
                field.removeProperty(attribute);
        }
    }
    // The reset has set hold and traffic type back, so a connection is matched to its siblings and
    // lights again.
    if (!isElement(object))
        return settleConnection(flow, object);
    // Uses the name and path that were just reset, so it has to follow the loop. An automanaged
    // path takes a new number from the counter.
    object.getField(XMLKey::NAME).setValue(nameForNew(flow, object));
    settleFolder(flow, id);
}

void changeField(Flow &flow, const QString &id, const QString &name, const QString &value, const QString &editor)
{
    FlowObject object = flow.getFlowObject(id);
    FlowObjectField field = object.getField(name);
    // An unknown field is ignored, and nothing else happens.
    if (field.isNull())
        return;
    // Choosing the present type again must not reset lights that the user has set.
    if (name == XMLKey::TRAFFICTYPE && object.is(ZECore::ElementType::TrafficLight) && value != field.getValue())
        TrafficLights(object).turnTo(value);
    // Follows the lights, because the test above compares with the former value.
    field.setValue(value, true);
    if (!editor.isEmpty())
        field.setProperty(XMLKey::SUBTYPE, editor);
    if (name == XMLKey::STRIPUNIKNAME && object.is(ZECore::ElementType::Folder)) {
        // Records the value as the user's own and no longer automanaged. A reset brings both
        // properties back to those of the definition.
        field.setProperty(XMLKey::VALUEISAUTOMANAGED, XMLValues::NO);
        field.setProperty(XMLKey::USERMANAGEDVALUE, value);
    } else if (name == XMLKey::SCRIPTPACKAGE) {
        takeScriptFields(object, value);
        // A connection has the package fields of its source, so those that leave the element are
        // updated and those that reach it are not.
        for (FlowObject connection : flow.getOutgoingConnections(id))
            takeConnectionFields(connection, value);
    }
}

} // namespace Pictora
