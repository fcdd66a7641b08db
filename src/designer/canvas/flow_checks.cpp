/*
 * Collects what is wrong with a flow from two sources and puts it into words for the user. The
 * server's answer comes as XML and is stored in a FlowValidator under keys made of object id and
 * field; the local checks look at the fields, connections and settings of one object. warningText
 * merges both sources for a single object, while problemLines lists the stored answer for a whole
 * flow. The merge works because both sides use the same key for a remark about an object as a
 * whole. forgetChanged and setRefusedFields adjust the stored messages without a new answer from
 * the server.
 */
#include "designer/canvas/flow_checks.h"

#include "corekit/flow/validation.h"
#include "corekit/xml/xml_node.h"
#include "designer/elements/new_objects.h"
#include "designer/widgets/languages.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QCoreApplication>

using namespace Qt::StringLiterals;
using ZECore::FlowObject;
using ZECore::FlowObjectField;
using ZECore::XMLKey;
using ZECore::XmlNode;
using ZECore::XMLValues;

namespace Pictora {

namespace {

// Takes the place of a field name in a key. A server message that names the Type field itself
// therefore also counts as one about the whole object.
const QString wholeObject = XMLKey::TYPE;

// Gives the free functions here a tr() that looks up its texts under the context of the checker.
// Translations are found by this string, so another string would no longer find them.
struct Checks
{
    Q_DECLARE_TR_FUNCTIONS(Pictora::FlowObjectChecker)
};

// Case does not matter, so "none" and "None" are the same choice.
bool has(const FlowObject &object, const QString &field, const QString &value)
{
    return object.getFieldAsString(field).compare(value, Qt::CaseInsensitive) == 0;
}

// Walks the whole tree, so results are found at any depth and in document order. Node names are
// put in lower case first, which is why the literals below must be in lower case too.
void read(const XmlNode &node, FlowValidator &result)
{
    const QString name = node.name.toLower();
    const QString message = node.attribute(XMLKey::MESSAGE);
    if (name == "abort"_L1) {
        result.messages << message;
    } else if (name == "fatal"_L1) {
        result.fatalMessages << message;
    } else if (name == "submitresult"_L1 || name == "alert"_L1) {
        const QString id = node.attribute(XMLKey::OBJECTID);
        const QString field = node.attribute(XMLKey::FIELDNAME);
        // Anything but the exact value for true is a refusal.
        const bool isRefusal = node.attribute(XMLKey::SUCCESS) != XMLValues::VAL_TRUE;
        if (!id.isEmpty()) {
            // An id is listed again for each further message about the same object, so the list
            // may hold duplicates.
            result.objectIds << id;
            // Id "3" with field "Path" gives "3_Path", without a field "3_Type". A later message
            // with the same key replaces the earlier one.
            result.fieldMessages.insert(id + u'_' + (field.isEmpty() ? wholeObject : field), message);
            // One refusal is enough: later successes cannot set this back to true.
            result.accepted &= !isRefusal;
        } else if (isRefusal && name == "submitresult"_L1) {
            // An alert about the whole flow only reports something that the server has already corrected.
            result.messages << message;
            result.accepted = false;
        }
    }
    for (const XmlNode &child : node.children)
        read(child, result);
}

// Tests the beginning only, so a traffic type that goes on after the data part still counts.
// Unlike has(), it heeds case.
bool carriesData(const FlowObject &connection)
{
    return connection.getFieldAsString(XMLKey::TRAFFICTYPE).startsWith(XMLValues::DATA);
}

QStringList missingConnections(const FlowObject &element)
{
    const auto flow = element.getFlow();
    const auto needsOne = [&](const QString &field) {
        return element.getField(field).getProperty(XMLKey::REQUIREATLEASTONE) == XMLValues::YES;
    };
    QStringList missing;
    // Outside a flow there are no connections to count, so nothing is reported as missing.
    if (!flow)
        return missing;
    if (needsOne(XMLKey::INCOMINGCONNECTIONS) && flow->getIncomingConnections(element.getId()).isEmpty())
        missing << Checks::tr("the flow element requires at least one incoming connection");
    if (!needsOne(XMLKey::OUTGOINGCONNECTIONS))
        return missing;
    const QList<FlowObject> leaving = flow->getOutgoingConnections(element.getId());
    const bool hasLights = has(element, XMLKey::CONNECTIONTYPE, XMLValues::CONNECTION_TRAFFICLIGHT);
    // Without lights any connection will do; with lights one of them must carry data. If nothing
    // leaves an element with lights, none_of is true for the empty list and the second message
    // appears.
    if (!hasLights && leaving.isEmpty())
        missing << Checks::tr("the flow element requires at least one outgoing connection");
    else if (hasLights && std::none_of(leaving.begin(), leaving.end(), carriesData))
        missing << Checks::tr("the flow element requires at least one outgoing data connection");
    const auto carriesLog = [](const FlowObject &connection) { return has(connection, XMLKey::TRAFFICTYPE, XMLValues::LOG); };
    // Comes on top of the message above: an export element without any outgoing connection gets
    // both.
    if (element.is(ZECore::ElementType::ExportMetadata) && std::none_of(leaving.begin(), leaving.end(), carriesLog))
        missing << Checks::tr("the flow element requires at least one outgoing log connection");
    return missing;
}

// Finds combinations of settings with which an outside application would do nothing.
void checkChoices(const FlowObject &element, QMap<QString, QString> &found)
{
    const auto flow = element.getFlow();
    if (has(element, XMLKey::TYPE, XMLValues::ACROBAT)) {
        const bool savesNothing = has(element, XMLKey::SAVEAS, XMLValues::NONE);
        QStringList findings;
        if (savesNothing && has(element, XMLKey::COMMAND, XMLValues::NONE))
            findings << Checks::tr("The combination of 'None' for both \"Command\" and \"Save as\" fields is not possible");
        // Only "Save as" None together with the command Print may go without an outgoing
        // connection. With None for both and nothing leaving, both findings apply and are joined
        // in one entry.
        if (flow && flow->getOutgoingConnections(element.getId()).isEmpty() &&
            !(savesNothing && has(element, XMLKey::COMMAND, XMLValues::PRINT)))
            findings << Checks::tr("No outgoing connection is allowed only for \"Print\" command in combination with 'None' for "
                                   "\"Save as\" property");
        // Replaces what the check of the single field may have found, so this has to run after
        // that check.
        if (!findings.isEmpty())
            found[XMLKey::SAVEAS] = findings.join(u'\n');
    } else if (has(element, XMLKey::TYPE, XMLValues::PHOTOSHOP) && has(element, XMLKey::OPEN, XMLValues::AUTOMATIC) &&
               has(element, XMLKey::COMMAND, XMLValues::NONE) && has(element, XMLKey::SAVEAS, XMLValues::SAVEDBYACTION)) {
        found[XMLKey::SAVEAS] =
            Checks::tr("The combination of 'None' for \"Command\" and 'Saved by action' for \"Save as\" fields is not possible");
    }
}

// The preflight element needs a profile or an action list. When it refuses both fields, one sentence takes their place.
QStringList takePreflightFindings(const FlowObject &element, QMap<QString, QString> &found)
{
    // When just one of the two is refused, it keeps its own message.
    if (!has(element, XMLKey::TYPE, XMLValues::VELMORASERVER) || !found.contains(XMLKey::PDFPROFILE) ||
        !found.contains(XMLKey::ACTIONLIST))
        return {};
    // Taken out so that warningText does not list the two again among the required fields.
    found.remove(XMLKey::PDFPROFILE);
    found.remove(XMLKey::ACTIONLIST);
    return {Checks::tr("At least one of the following fields shouldn't be empty: PDF Profile, Action List(s)")};
}

// Of the fields of one group, one must be filled.
bool isGroupEmpty(const FlowObject &object, const QString &group)
{
    const QList<FlowObjectField> fields = object.getFields();
    // Looks at hidden fields and at those that do not apply as well, so a value in one of them
    // also fills the group.
    return std::none_of(fields.begin(), fields.end(), [&](const FlowObjectField &field) {
        return field.getProperty(XMLKey::GROUP) == group && isFilled(field);
    });
}

// The order of the tests matters. Hidden fields and those that do not apply are valid whatever
// they hold. In a group only the group counts: with "To" empty and "Copy to" filled both are
// valid, and neither value is validated on its own.
bool isFieldValid(const FlowObject &object, const FlowObjectField &field)
{
    if (field.getProperty(XMLKey::EDITOR) == XMLValues::HIDE || !object.applies(field))
        return true;
    const QString group = field.getProperty(XMLKey::GROUP);
    if (!group.isEmpty())
        return !isGroupEmpty(object, group);
    // A field whose validation does not mention the standard one accepts any value.
    const bool isStandard = field.getProperty(XMLKey::VALIDATION).contains(XMLValues::STANDARD, Qt::CaseInsensitive);
    return !isStandard || ZECore::Validation::isValid(field, field.getValue());
}

QString labelOf(const FlowObjectField &field)
{
    return GuiLib::translateWithContext("PropertyTagName", field.getProperty(XMLKey::LOCALIZEDTAGNAME));
}

} // namespace

QString labelToFillIn(const FlowObject &object, const FlowObjectField &field)
{
    const QString group = field.getProperty(XMLKey::GROUP);
    // Outside a group, or when another field already fills the group, the field speaks for itself.
    if (group.isEmpty() || !isGroupEmpty(object, group))
        return labelOf(field);
    QList<FlowObjectField> choice = object.getFields();
    // Hidden members and those that do not apply count as valid, so they drop out here and are not
    // offered as a choice.
    choice.removeIf(
        [&](const FlowObjectField &each) { return each.getProperty(XMLKey::GROUP) != group || isFieldValid(object, each); });
    // The first remaining member speaks for all. The others return an empty text, which
    // warningText removes from its list.
    if (choice.isEmpty() || choice.first().getName() != field.getName())
        return {};
    QString labels = labelOf(field);
    // Grows from left to right: A, then "A or B", then "A or B or C".
    for (const FlowObjectField &other : std::as_const(choice).sliced(1))
        labels = Checks::tr("%1 or %2").arg(labels, labelOf(other));
    return labels;
}

bool isFilled(const FlowObjectField &field)
{
    return field.getProperty(XMLKey::TYPE) == XMLValues::EDITORTYPE_BOOL ? field.getValue() == XMLValues::YES
                                                                         : !field.getValue().isEmpty();
}

FlowValidator FlowValidator::fromXml(const QString &resultXml)
{
    FlowValidator result;
    // XML that cannot be parsed leaves the defaults: accepted, with no messages.
    if (const auto root = XmlNode::parse(resultXml.toUtf8()))
        read(*root, result);
    return result;
}

void FlowValidator::forgetChanged(const ZECore::Flow &before, const ZECore::Flow &after)
{
    // Compares numbers, not the connections themselves: going from two to three counts as a
    // change.
    const auto connectionsOf = [](const ZECore::Flow &flow, const QString &id) {
        return flow.getIncomingConnections(id).size() + flow.getOutgoingConnections(id).size();
    };
    fieldMessages.removeIf([&](const auto &message) {
        // Splits at the first underscore: "3_My_Field" is object "3" and field "My_Field". Field
        // names may contain underscores, ids may not.
        const QString id = message.key().section(u'_', 0, 0);
        const QString field = message.key().section(u'_', 1);
        const FlowObject old = before.getFlowObject(id);
        const FlowObject now = after.getFlowObject(id);
        // A remark about the whole object may be about its connections, so it stays only while
        // both content and number of connections are the same. Other messages depend on the value
        // of their own field alone.
        const bool isSame = field == wholeObject
                                ? old.hasSameContent(now) && connectionsOf(before, id) == connectionsOf(after, id)
                                : old.getFieldAsString(field) == now.getFieldAsString(field);
        return now.isNull() || !isSame;
    });
    // Runs after the messages are thinned out, so that objects without any left are no longer
    // listed. The messages about the flow as a whole and `accepted` are not touched.
    objectIds.removeIf([this](const QString &id) { return messagesOf(id).isEmpty(); });
}

void FlowValidator::setRefusedFields(const QString &objectId, const QStringList &fields)
{
    const QString start = objectId + u'_';
    const QString refusal = Checks::tr("Required field is not valid");
    // Earlier marks are known by their text. They all go first, so a field that has become valid
    // loses its mark.
    fieldMessages.removeIf([&](const auto &message) { return message.key().startsWith(start) && message.value() == refusal; });
    // Where the server has already said something about the field, its message is kept.
    for (const QString &field : fields)
        if (!fieldMessages.contains(start + field))
            fieldMessages.insert(start + field, refusal);
    // Keeps the list in step with the messages. removeAll is needed because read() may have listed
    // the id more than once.
    if (messagesOf(objectId).isEmpty())
        objectIds.removeAll(objectId);
    else if (!objectIds.contains(objectId))
        objectIds << objectId;
}

QMap<QString, QString> FlowValidator::messagesOf(const QString &objectId) const
{
    QMap<QString, QString> found;
    const QString start = objectId + u'_';
    // The map is sorted, so the keys of one object lie next to each other and the loop can stop at
    // the first other key. The underscore in `start` keeps object "3" apart from "31_Path".
    for (auto it = fieldMessages.lowerBound(start); it != fieldMessages.end() && it.key().startsWith(start); ++it)
        found.insert(it.key().mid(start.size()), it.value());
    return found;
}

QMap<QString, QString> FlowObjectChecker::validateElement(const FlowObject &object)
{
    QMap<QString, QString> found;
    for (const FlowObjectField &field : object.getFields()) {
        if (isFieldValid(object, field))
            continue;
        // An unknown variable is named in the message; this also keeps warningText from reducing
        // the finding to a mere label.
        const QStringList unknown = ZECore::Validation::unknownVariables(field);
        found.insert(field.getName(), unknown.isEmpty() ? Checks::tr("Required field is not valid")
                                                        : Checks::tr("There is no variable '%1'").arg(unknown.join(", "_L1)));
    }
    // What follows concerns elements only; a connection is done once its fields are checked.
    if (!isElement(object))
        return found;
    checkChoices(object, found);
    const QStringList missing = missingConnections(object);
    // Several findings share one entry, a line for each; warningText splits them again.
    if (!missing.isEmpty())
        found.insert(wholeObject, missing.join(u'\n'));
    return found;
}

QStringList problemLines(const ZECore::Flow &flow, const FlowValidator &validator)
{
    QStringList lines;
    for (const QString &message : validator.messages + validator.fatalMessages)
        lines << GuiLib::translateWithContext("Logging", message);
    // Goes by the order of the keys as text, so object "10" comes before object "3".
    for (const auto &[key, message] : validator.fieldMessages.asKeyValueRange()) {
        const FlowObject object = flow.getFlowObject(key.section(u'_', 0, 0));
        const QString label = object.getField(key.section(u'_', 1)).getProperty(XMLKey::LOCALIZEDTAGNAME);
        QStringList parts{object.getName().isEmpty() ? Checks::tr("Connection") : object.getName(),
                          GuiLib::translateWithContext("PropertyTagName", label),
                          GuiLib::translateWithContext("Logging", message)};
        // Without this, a missing label would leave two separators in a row. A full line reads
        // like "Inbox: Path: message".
        parts.removeAll(QString());
        lines << parts.join(u": "_s);
    }
    return lines;
}

QString warningText(const FlowObject &object, const FlowValidator &validator)
{
    QMap<QString, QString> found = FlowObjectChecker::validateElement(object);
    const QString plainFinding = Checks::tr("Required field is not valid");
    // Taken out of `found`, so that what remains there is about single fields.
    QStringList lines = found.take(wholeObject).split(u'\n', Qt::SkipEmptyParts);
    QStringList invalid;
    const QMap<QString, QString> told = validator.messagesOf(object.getId());
    for (auto message = told.begin(); message != told.end(); ++message) {
        const QString text = GuiLib::translateWithContext("Logging", message.value());
        // The server often has to say what the local check has found too; a text that is already
        // part of a line is not repeated.
        const bool isSaid = std::any_of(lines.begin(), lines.end(),
                                        [&](const QString &line) { return line.contains(text, Qt::CaseInsensitive); });
        if (message.key() == wholeObject && !isSaid)
            lines << text;
        else if (message.key() != wholeObject)
            found.insert(message.key(), text);
    }
    // Has to wait until the server's messages are merged in, since one of the two refusals may
    // come from there, and has to precede the list of fields below.
    lines += takePreflightFindings(object, found);
    // Follows the order of the object's fields instead of the alphabetical order of the map.
    for (const FlowObjectField &field : object.getFields()) {
        const auto finding = found.constFind(field.getName());
        if (finding == found.constEnd())
            continue;
        // The heading already says that the fields are not valid, so a plain finding needs just
        // the label. Anything more exact follows the label after a colon.
        const bool isPlain = *finding == plainFinding || finding->isEmpty();
        invalid << (isPlain ? labelToFillIn(object, field) : labelOf(field) + u": "_s + *finding);
    }
    invalid.removeAll(QString());
    if (!invalid.isEmpty())
        lines << Checks::tr("required fields are not valid:") + u"\n     "_s + invalid.join(u"\n     "_s);
    return lines.isEmpty() ? QString() : Checks::tr("WARNING: ") + u"\n - "_s + lines.join(u"\n - "_s);
}

} // namespace Pictora
