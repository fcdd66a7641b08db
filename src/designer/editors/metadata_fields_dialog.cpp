/*
 * Edits a list of metadata field definitions, in one form for fields that only display a
 * calculated value and another for fields with a default value. The constructor parses the stored
 * XML and entryOfField flattens each field into a map of strings, which EntryList shows and
 * changes. When the list reports a change, offerChoices adapts the choices to the current entry
 * and check then looks at all entries. value() goes the way back through fieldOfEntry, so a key
 * added on one side needs its counterpart on the other.
 */
#include "designer/editors/metadata_fields_dialog.h"

#include "corekit/values/value_document.h"
#include "corekit/variables/variable_manager.h"
#include "designer/editors/variable_catalogue.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/tones.h"
#include "env/js_reg_exp.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QLabel>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using ZECore::MetadataField, ZECore::VariableManager, ZECore::XMLValueProcessor, ZECore::XMLKey, ZECore::XMLValues;

// An entry of the list holds the stored attributes under their names, which begin with a capital, and what only the form
// needs under keys in small letters.
namespace GuiLib {

namespace {

using MetadataEntry = EntryList::Entry;

// These two serve both as the stored source of a displayed value and as the id of the editor that
// defineVariables opens.
const QString &byText = XMLValues::EDITOR_SLTEXTWITHVAR;
const QString &byCondition = XMLValues::EDITOR_CONDITIONWITHVAR;

// Whatever else a displayed field says about its value, the server runs that as a script expression.
const QString &byScript = XMLValues::NO;

// Describes the inputs for one entry. A choice is written as its value, a tab and its label, and
// onlyFor names the key and the values for which an input applies. The conditions refer to other
// keys of the same entry, so a renamed key must be changed there too.
QList<EntryField> metadataForm(bool isDisplayed)
{
    QStringList types{u"string\t"_s + MetadataFieldsDialog::tr("String"), u"bool\t"_s + MetadataFieldsDialog::tr("Boolean")};
    if (!isDisplayed)
        types << u"enum\t"_s + MetadataFieldsDialog::tr("Choice");
    QList<EntryField> form{{XMLKey::MD_LABEL, MetadataFieldsDialog::tr("Label")},
                           {XMLKey::MD_DESCRIPTION, MetadataFieldsDialog::tr("Description"), EntryField::Lines},
                           {.key = u"type"_s,
                            .label = MetadataFieldsDialog::tr("Data type"),
                            .kind = EntryField::Choice,
                            .choices = types,
                            .initial = XMLValues::EDITORTYPE_STRING}};
    // The source has no choices here because they depend on the entry; offerChoices fills them in.
    // A script can be edited as text but has no button for variables, and a condition appears only
    // as a note.
    if (isDisplayed)
        return form + QList<EntryField>{
                          {.key = u"source"_s,
                           .label = MetadataFieldsDialog::tr("Calculated value:"),
                           .kind = EntryField::Choice,
                           .initial = byText},
                          {.key = u"text"_s, .kind = EntryField::Lines, .onlyFor = u"source=%1;%2"_s.arg(byText, byScript)},
                          {.key = u"note"_s, .kind = EntryField::Note, .onlyFor = u"source="_s + byCondition},
                          {.key = u"variables"_s,
                           .label = MetadataFieldsDialog::tr("Define variables"),
                           .kind = EntryField::Button,
                           .onlyFor = u"source=%1;%2"_s.arg(byText, byCondition)}};
    // The default value has a key for each type: text for a string, item for a choice and isTrue
    // for a Boolean. writeEditable reads only the one that fits the type.
    return form +
           QList<EntryField>{{.key = XMLKey::MD_DATAFORMAT,
                              .label = MetadataFieldsDialog::tr("Data format (regexp)"),
                              .onlyFor = u"type=string"_s},
                             {.key = u"items"_s,
                              .label = MetadataFieldsDialog::tr("Data values"),
                              .kind = EntryField::Lines,
                              .onlyFor = u"type=enum"_s,
                              .toolTip = MetadataFieldsDialog::tr("Enter one item per line")},
                             {.key = u"text"_s, .label = MetadataFieldsDialog::tr("Default value"), .onlyFor = u"type=string"_s},
                             {.key = u"variables"_s,
                              .label = MetadataFieldsDialog::tr("Define variables"),
                              .kind = EntryField::Button,
                              .onlyFor = u"type=string"_s},
                             {.key = u"item"_s,
                              .label = MetadataFieldsDialog::tr("Default value"),
                              .kind = EntryField::Choice,
                              .onlyFor = u"type=enum"_s},
                             {.key = u"isTrue"_s,
                              .label = MetadataFieldsDialog::tr("Set value as 'true'"),
                              .kind = EntryField::Check,
                              .onlyFor = u"type=bool"_s},
                             {.key = u"note"_s, .kind = EntryField::Note, .onlyFor = u"DefineAsScriptExpression=Yes"_s},
                             {.key = XMLKey::MD_VALUEISREQUIRED,
                              .label = MetadataFieldsDialog::tr("Value is required"),
                              .kind = EntryField::Check,
                              .initial = XMLValues::NO,
                              .onlyFor = u"type=string"_s},
                             {.key = XMLKey::MD_REMEMBERLASTVALUE,
                              .label = MetadataFieldsDialog::tr("Remember last value"),
                              .kind = EntryField::Check,
                              .initial = XMLValues::NO}};
}

// Splits the entered lines into items, trimmed and without blank ones. A carriage return becomes a
// line break, so "A\r\n B " turns into "A", "", " B " and ends as "A" and "B". Repeated items are
// kept.
QStringList itemsOf(const MetadataEntry &entry)
{
    QStringList items;
    for (const QString &line : entry.value(u"items"_s).replace(u'\r', u'\n').split(u'\n'))
        if (!line.trimmed().isEmpty())
            items << line.trimmed();
    return items;
}

// The form shows only that a condition exists, not its text, so the note must be renewed whenever
// the condition changes.
QString conditionNote(const QString &condition)
{
    return condition.isEmpty() ? QString() : MetadataFieldsDialog::tr("Condition with variables defined");
}

// Turns a stored field into an entry. The attributes are taken over whole, so those the form does
// not show survive the editing, and the value goes under the key of the input that edits it.
MetadataEntry entryOfField(const MetadataField &field, bool isDisplayed)
{
    MetadataEntry entry = field.attributes;
    const QString dataType = entry.value(XMLKey::MD_DATATYPE, XMLValues::EDITORTYPE_STRING);
    // The type and its items share one attribute: "enum:A\nB" gives the type "enum" and the items
    // "A\nB". Only the first colon separates, so an item may contain one itself.
    const QString type = dataType.section(u':', 0, 0);
    entry.insert(u"type"_s, type);
    entry.insert(u"items"_s, dataType.section(u':', 1));
    if (isDisplayed) {
        const QString source = entry.value(XMLKey::MD_DEFINEVARIABLES).toLower();
        if (source == byCondition)
            entry.insert({{u"source"_s, byCondition}, {u"condition"_s, field.value}, {u"note"_s, conditionNote(field.value)}});
        else if (source == byText || source == "yes"_L1 || field.value.isEmpty())
            entry.insert({{u"source"_s, byText}, {u"text"_s, field.value}});
        else
            entry.insert({{u"source"_s, byScript}, {u"text"_s, field.value}, {u"script"_s, field.value}});
    } else if (entry.value(XMLKey::MD_DEFINEASSCRIPTEXP) == XMLValues::YES) {
        // The script is kept apart from the inputs for the default, which have no value from it.
        // writeEditable can thus tell an untouched default from one the user has set.
        entry.insert(
            {{u"script"_s, field.value},
             {u"note"_s, MetadataFieldsDialog::tr("The default value comes from a script expression, until you set one here.")}});
    } else if (type == XMLValues::EDITORTYPE_BOOL) {
        entry.insert(u"isTrue"_s, field.value == XMLValues::VAL_TRUE ? XMLValues::YES : XMLValues::NO);
    } else {
        entry.insert(type == XMLValues::EDITORTYPE_ENUM ? u"item"_s : u"text"_s, field.value);
    }
    return entry;
}

// Writes the default value and the attributes that depend on the type. It expects the attributes
// of the entry to be in the field already, since it overrides some of them and may remove one.
void writeEditable(const MetadataEntry &entry, MetadataField &field)
{
    const QString type = entry.value(u"type"_s);
    QString entered;
    // A format applies to strings only. It is cleared first and put back in the string branch, so
    // a field changed to another type does not keep its old pattern.
    field.attributes.insert(XMLKey::MD_DATAFORMAT, QString());
    if (type == XMLValues::EDITORTYPE_BOOL) {
        entered = entry.value(u"isTrue"_s);
        field.value = entered == XMLValues::YES ? XMLValues::VAL_TRUE : XMLValues::VAL_FALSE;
        field.attributes.insert(XMLKey::MD_VALUEISREQUIRED, XMLValues::NO);
    } else if (type == XMLValues::EDITORTYPE_ENUM) {
        const QStringList items = itemsOf(entry);
        entered = entry.value(u"item"_s);
        // The default has to be one of the items. With the items A and B, a leftover default C
        // becomes A; with no items at all it is empty.
        field.value = items.contains(entered) ? entered : items.value(0);
        field.attributes.insert(XMLKey::MD_VALUEISREQUIRED, XMLValues::YES);
    } else {
        entered = entry.value(u"text"_s).trimmed();
        field.value = entered;
        field.attributes.insert(XMLKey::MD_DATAFORMAT, entry.value(XMLKey::MD_DATAFORMAT).trimmed());
    }
    // Tests what was entered and not field.value, which is already "false" or the first item when
    // the user has set nothing. An untouched default gets its script back, and its attribute
    // stays.
    if (entry.contains(u"script"_s) && entered.isEmpty())
        field.value = entry.value(u"script"_s);
    else if (entry.contains(u"script"_s))
        field.attributes.remove(XMLKey::MD_DEFINEASSCRIPTEXP);
}

MetadataField fieldOfEntry(const MetadataEntry &entry, bool isDisplayed)
{
    MetadataField field;
    // Only the stored attributes start with a capital; the keys of the form stay behind. The lines
    // below overwrite some of what is copied here, so the loop has to come first.
    for (const auto &[key, value] : entry.asKeyValueRange())
        if (!key.front().isLower())
            field.attributes.insert(key, value);
    const QString type = entry.value(u"type"_s);
    field.attributes.insert(XMLKey::MD_LABEL, entry.value(XMLKey::MD_LABEL).trimmed());
    // The counterpart of the split in entryOfField: the items A and B are stored as "enum:A\nB",
    // without blank lines.
    field.attributes.insert(XMLKey::MD_DATATYPE,
                            type == XMLValues::EDITORTYPE_ENUM ? u"enum:"_s + itemsOf(entry).join(u'\n') : type);
    if (isDisplayed) {
        const QString source = entry.value(u"source"_s);
        field.attributes.insert(XMLKey::MD_DEFINEVARIABLES, source);
        // Only the value of the chosen source is stored. A condition defined before the user
        // changed to text is left out.
        field.value = entry.value(source == byCondition ? u"condition"_s : u"text"_s);
    } else {
        writeEditable(entry, field);
    }
    return field;
}

// True only for text that has at least one variable, parses without errors and names no unknown
// variable. Plain text gives false, and isFormatMet then matches it against the pattern.
bool usesKnownVariables(const QString &text)
{
    const CheckedText checked = checkTextWithVariables(text);
    return checked.errors.isEmpty() && !checked.variables.isEmpty() &&
           !VariableManager::instance().checkForUnknownVariables(checked.variables);
}

// Without a format everything passes. An invalid pattern fails even when there is no default, and
// an empty default passes any valid one. A text with known variables is not matched, since its
// final value is not known here. With the format [0-9]+ the default 12 passes and 12a does not.
bool isFormatMet(const MetadataEntry &entry)
{
    const QString format = entry.value(XMLKey::MD_DATAFORMAT).trimmed();
    const QString value = entry.value(u"text"_s).trimmed();
    const JSRegExp pattern(format);
    return format.isEmpty() || (pattern.isValid() && (value.isEmpty() || usesKnownVariables(value) || pattern.exactMatch(value)));
}

} // namespace

// The form is built from m_isDisplayed, so that member must be initialised before m_entries.
MetadataFieldsDialog::MetadataFieldsDialog(const EditorRequest &request)
    : ValueDialog(request, {space(180), space(115)}), m_isDisplayed(request.editorId == XMLValues::EDITOR_METADADTAFIELDSREAD),
      m_entries(new EntryList(metadataForm(m_isDisplayed), EntryList::numbered(XMLKey::MD_LABEL, tr("Metadata Field "))))
{
    QList<MetadataEntry> entries;
    for (const MetadataField &field : XMLValueProcessor(request.value).metadataFields())
        entries << entryOfField(field, m_isDisplayed);
    m_entries->input(XMLKey::MD_DESCRIPTION)->setMaximumHeight(space(16));
    m_entries->input(XMLKey::MD_DESCRIPTION)->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    // In this form the text input has no label of its own, so it takes the name of the source
    // above it.
    if (m_isDisplayed)
        m_entries->input(u"text"_s)->setAccessibleName(tr("Calculated value:"));
    content()->addWidget(m_entries, 1);
    // Connected before check, and slots run in the order of connection. offerChoices may correct
    // the source of the entry, and check should see the corrected one.
    connect(m_entries, &EntryList::currentChanged, this, &MetadataFieldsDialog::offerChoices);
    connect(m_entries, &EntryList::currentChanged, this, &MetadataFieldsDialog::check);
    connect(m_entries, &EntryList::pressed, this, &MetadataFieldsDialog::defineVariables);
    // The entries are set after the connections, so that the choices and the error also follow
    // from the first entry shown.
    m_entries->setEntries(entries);
}

// The default of a choice is one of its items, and only a Boolean can come from a condition.
void MetadataFieldsDialog::offerChoices()
{
    const MetadataEntry entry = m_entries->current();
    if (!m_isDisplayed)
        return m_entries->setChoices(u"item"_s, itemsOf(entry));
    const bool isBoolean = entry.value(u"type"_s) == XMLValues::EDITORTYPE_BOOL;
    QStringList sources{byText + u'\t' + tr("text with variables")};
    if (isBoolean)
        sources << byCondition + u'\t' + tr("condition with variables");
    // A script can be kept and edited where the field came with one, but no other field is offered
    // this source.
    if (entry.contains(u"script"_s))
        sources << byScript + u'\t' + tr("script expression");
    m_entries->setChoices(u"source"_s, sources);
    // A field changed from Boolean to string can't keep a condition as its source, so it goes back
    // to text. This follows setChoices, so the list already has its new choices.
    if (!isBoolean && entry.value(u"source"_s) == byCondition)
        m_entries->setValue(u"source"_s, byText);
}

void MetadataFieldsDialog::check()
{
    QStringList labels;
    QStringList withoutItems;
    QStringList withWrongFormat;
    QStringList withoutCondition;
    for (const MetadataEntry &entry : m_entries->entries()) {
        const QString type = entry.value(u"type"_s);
        labels << entry.value(XMLKey::MD_LABEL).trimmed();
        if (!m_isDisplayed && type == XMLValues::EDITORTYPE_ENUM && itemsOf(entry).isEmpty())
            withoutItems << labels.last();
        if (!m_isDisplayed && type == XMLValues::EDITORTYPE_STRING && !isFormatMet(entry))
            withWrongFormat << labels.last();
        // Entries of the other form have no source and so never count here.
        if (entry.value(u"source"_s) == byCondition && entry.value(u"condition"_s).isEmpty())
            withoutCondition << labels.last();
    }
    const QString label = m_entries->current().value(XMLKey::MD_LABEL).trimmed();
    // Marks the label of the current entry alone, and only when another entry has the same one. An
    // empty label is reported in the message but not marked.
    markRefused(*m_entries->input(XMLKey::MD_LABEL), !label.isEmpty() && labels.count(label) > 1);
    QStringList messages;
    // Has to be computed before the next condition, where removeDuplicates shortens the list: A,
    // A, B has two labels A here but only one afterwards. What is merely absent, such as a label,
    // items or a condition, does not count as wrong.
    const bool isWrong = !withWrongFormat.isEmpty() || (!label.isEmpty() && labels.count(label) > 1);
    if (labels.contains(QString()) || labels.removeDuplicates() > 0)
        messages << tr("Every field needs a label of its own.");
    const std::pair<QString, QStringList> faults[] = {
        {tr("Items are not defined: %1"), withoutItems},
        {tr("Regular expression is invalid or default value doesn't match the data format for field(s): %1"), withWrongFormat},
        {tr("Condition is not defined: %1"), withoutCondition}};
    for (const auto &[message, names] : faults)
        if (!names.isEmpty())
            messages << message.arg(names.join(", "_L1));
    setError(messages.join(u'\n'), isWrong ? Fault::Wrong : Fault::Missing);
}

QFuture<void> MetadataFieldsDialog::defineVariables()
{
    // In the form for editable fields there is no source, so this is false there and the default
    // text is edited.
    const bool isCondition = m_entries->current().value(u"source"_s) == byCondition;
    const QString editor = isCondition ? byCondition : byText;
    const QString key = isCondition ? u"condition"_s : u"text"_s;
    const QString before = m_entries->current().value(key);
    const auto edited = co_await editWithVariables(editor, before);
    // Without a result from the editor the entry stays as it was.
    if (!edited)
        co_return;
    m_entries->setValue(key, *edited);
    // The condition has no input of its own, so the note is the only sign on the form that it was
    // set or emptied.
    if (isCondition)
        m_entries->setValue(u"note"_s, conditionNote(*edited));
}

QString MetadataFieldsDialog::value() const
{
    QList<MetadataField> fields;
    for (const MetadataEntry &entry : m_entries->entries())
        fields << fieldOfEntry(entry, m_isDisplayed);
    // An empty list is stored as an empty string, not as XML without fields.
    return fields.isEmpty() ? QString() : XMLValueProcessor::generateXMLValue(request().editorId, fields);
}

} // namespace GuiLib
