/*
 * Fits the fields of an object from another release to a current definition. updateFields() moves
 * the old fields into a map and rebuilds the object in the order of the definition, taking out of
 * the map what the definition still knows. The converters then take fields with former names from
 * the same map, and what is left after them is reported as unsupported, apart from a few cases
 * that are dropped silently. repairEditors() and dropUnknownEditors() stand apart from this and
 * only deal with the editors that a field has chosen or offers.
 */
#include "server/exchange/field_update.h"

#include "corekit/flow/conversion_tables.h"
#include "corekit/values/value_document.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "server/flows/hidden_fields.h"

#include <QSet>

using namespace ZECore;

namespace {

using Fields = QMap<QString, FlowObjectField>; // The keys are the names.

// What describes a field comes from its definition, what was chosen for it stays.
void describe(FlowObjectField field, const FlowObjectField &definition)
{
    // These follow the definition even where the field has its own: a field with the tooltip "a"
    // gets "b" if the definition says "b". Properties outside this set are copied only when the
    // field lacks them.
    static const QSet<QString> renewed{"Tooltip",         "Type",       "Editor",          "Validation",
                                       "Dependencyvalue", "Dependency", "LocalizedTagName"};
    for (const QString &name : definition.propertyNames())
        if (renewed.contains(name) || !field.hasProperty(name))
            field.setProperty(name, definition.getProperty(name));
    dropUndefinedDependency(field, definition);
    static const QSet<QString> settled{"Category", "LogModuleName", "ConnectionType", "IncomingConnections",
                                       "OutgoingConnections"};
    if (settled.contains(field.getName())) // These say what can be connected, and how.
        field.setValue(definition.getValue());
}

void setText(const FlowObject &object, const QString &field, const QString &value, const QString &editor)
{
    // A FlowObjectField is a handle, so changes made through this local variable reach the object.
    FlowObjectField target = object.getField(field);
    target.setValue(value);
    target.setProperty(XMLKey::SUBTYPE, editor);
}

// Addresses and text were one field, in two kinds of elements.
bool convertEmailInfo(const FlowObject &object, const FlowObjectField &old, const QString &addresses, const QString &body)
{
    // Nothing to convert counts as success: the caller removes the old field, and the new ones
    // keep their present values.
    if (old.getValue().isEmpty())
        return true;
    const QList<EmailInfo> mails = XMLValueProcessor(old.getValue()).emailInfos();
    if (mails.isEmpty())
        return false;
    // Only the first mail is taken over. Its addresses are joined with one on each line.
    setText(object, addresses, mails.first().addresses.join('\n'), "mltextwithvar");
    setText(object, body, mails.first().bodyText, "mltextwithvar");
    return true;
}

Finding about(const FlowObject &object, const char *kind, const QString &text, const QString &field, const QStringList &arguments)
{
    return {.text = text, .arguments = arguments, .objectId = object.getId(), .fieldName = field, .kind = kind};
}

void convertMailFields(const FlowObject &object, Fields &old, QList<Finding> &findings)
{
    const bool sends = object.is(ElementType::MailSend) || object.is(ElementType::CheckpointViaMail);
    // The field leaves the map only once it is converted. If its XML can't be read, it stays
    // there, and updateFields() lists it among the unsupported ones too.
    if ((object.is(ElementType::Folder) || sends) && old.contains("EmailInfo")) {
        if (convertEmailInfo(object, old["EmailInfo"], sends ? "ToAddresses" : "AttachEmailAddresses",
                             sends ? "BodyText" : "AttachEmailBodyText"))
            old.remove("EmailInfo");
        else
            findings.append(about(object, "Fatal", "The XML string does not represent email info", "EmailInfo", {}));
    }
    if (sends && old.contains("AttachedEmailInfo")) {
        // One switch used to cover both addresses and text, so its value goes to both of its
        // successors.
        const QString value = old.take("AttachedEmailInfo").getValue();
        object.getField(XMLKey::INCLUDEATTACHEDADDRESSES).setValue(value);
        object.getField(XMLKey::INCLUDEATTACHEDBODYTEXT).setValue(value);
    }
}

// Two filters have become the first two of five rules.
void convertFolderFilters(const FlowObject &object, Fields &old)
{
    if (!object.is(ElementType::SubmitHierarchy) && !object.is(ElementType::FTPReceive))
        return;
    struct Filter
    {
        const char *field;
        const char *levels;
        const char *nothing;
        const char *rule;
    };
    static const Filter filters[] = {
        {"ProcessOnlyTheseFolders", "ProcessSubfolderRange", "allfolders", "Excluding folders not named"},
        {"SkipTheseFolders", "SkipSubfolderRange", "nofolders", "Excluding folders named"}};
    // Moves on only when a filter is really used, so the rules have no gaps. If the first filter
    // is "allfolders" and the second one names folders, the second becomes rule 1.
    int rule = 1;
    for (const Filter &filter : filters) {
        // Both fields are taken out before the filter is judged. An unused filter would otherwise
        // stay in the map and be reported as unsupported.
        const FlowObjectField folders = old.take(filter.field);
        const QString levels = old.take(filter.levels).getValue();
        const QString number = QString::number(rule);
        if (folders.isNull() || folders.getSubType() == filter.nothing)
            continue;
        object.getField("AdjustedByRule" + number).setValue(filter.rule);
        setText(object, "FolderNameRule" + number, folders.getValue(), folders.getSubType());
        if (!levels.isEmpty())
            object.getField("OnLevelsRule" + number).setValue(levels);
        ++rule;
    }
}

bool isMadeFromOldFields(const FlowObject &object, const QString &field)
{
    // These get their values from fields with other names, so their absence from the old flow is
    // no news. CorneringFactor, for one, becomes "0" for a straight connection and "-90" for a
    // bent one. Hidden fields are passed over as well.
    static const QSet<QString> converted{"CorneringFactor", "AttachEmailAddresses",     "AttachEmailBodyText",    "ToAddresses",
                                         "BodyText",        "IncludeAttachedAddresses", "IncludeAttachedBodyText"};
    return converted.contains(field) || object.getField(field).getProperty(XMLKey::EDITOR) == XMLValues::HIDE;
}

bool isDroppedSilently(const FlowObject &object, const FlowObjectField &field)
{
    static const QSet<QString> pickUps{"XMPPickup", "XMLPickup", "JDFPickup", "OpaquePickup"};
    // An empty name is dropped without a word, and only in these types. One with a value is lost
    // to the user, so it is reported.
    if (field.getName() == "AssetFileName")
        return pickUps.contains(object.getType()) && field.getValue().isEmpty();
    if (field.getName() == "LeaveOriginalsListPath")
        return object.canHaveLeaveOriginalsProperty();
    return field.getName() == "Cornering";
}

} // namespace

void updateFields(FlowObject object, const FlowObject &definition, QList<Finding> &findings)
{
    // Has to be filled before removeAllFields(), as it is what keeps the old fields at hand. If a
    // name occurs twice, the later field wins.
    Fields old;
    for (const FlowObjectField &field : object.getFields())
        old.insert(field.getName(), field);
    const QString name = object.getName();
    const QString type = object.getType();
    QStringList missing;
    object.removeAllFields();
    for (const FlowObjectField &defined : definition.getFields()) {
        const QString fieldName = defined.getName();
        // take() also removes the entry, so the map ends up with just those fields that the
        // definition doesn't know.
        const FlowObjectField present = old.take(fieldName);
        object.addField(present.isNull() ? defined : present);
        if (present.isNull())
            missing.append(fieldName);
        else
            describe(object.getField(fieldName), defined);
    }
    // Waits until the object is complete, because isMadeFromOldFields() looks up the editor of the
    // field in it.
    for (const QString &field : missing)
        if (!isMadeFromOldFields(object, field))
            findings.append(
                about(object, "Info", "Missing property '%1' for object '%2'; default value was used", field, {field, name}));
    // Older flows only knew bent and straight connections.
    if (missing.contains("CorneringFactor") && !missing.contains("Straightline"))
        object.getField(XMLKey::CORNERINGFACTOR).setValue(object.getFieldAsBool(XMLKey::STRAIGHTLINE) ? "0" : "-90");
    // The converters write into fields that the loop over the definition has added, so they can't
    // run earlier. They must also run before the report below, which takes whatever is still in
    // the map for unsupported.
    convertMailFields(object, old, findings);
    convertFolderFilters(object, old);
    for (const FlowObjectField &field : old)
        if (!isDroppedSilently(object, field))
            findings.append(about(object, "Fatal", "Skipped unsupported property '%1' for '%2' of type '%3'", field.getName(),
                                  {field.getName(), name, type}));
}

void repairEditors(const FlowObject &object)
{
    for (FlowObjectField field : object.getFields()) {
        // With "a;;b" the empty part is skipped, leaving a and b; an unknown choice then becomes
        // "a". When nothing is offered, value(0) gives an empty string and the choice is cleared.
        // A field without a chosen editor doesn't get one.
        const QStringList offered = field.getProperty(XMLKey::EDITOR).split(';', Qt::SkipEmptyParts);
        const QString chosen = field.getSubType();
        if (field.hasProperty(XMLKey::SUBTYPE) && !conversion::isKnownEditor(chosen) && !offered.contains(chosen))
            field.setProperty(XMLKey::SUBTYPE, offered.value(0));
    }
}

void dropUnknownEditors(const FlowObject &definition)
{
    const auto isUnknown = [](const QString &id) {
        return !conversion::isKnownEditor(id) && !id.contains(XMLValues::EDITOR_CHOOSEFILE);
    };
    for (FlowObjectField field : definition.getFields()) {
        // The property is written only if something was cut. With x unknown, "a;x;b" becomes
        // "a;b", and "x" alone becomes the inline editor.
        QStringList editors = field.getProperty(XMLKey::EDITOR).split(';', Qt::SkipEmptyParts);
        if (editors.removeIf(isUnknown) > 0)
            field.setProperty(XMLKey::EDITOR, editors.isEmpty() ? XMLValues::EDITOR_INLINE : editors.join(';'));
    }
}
