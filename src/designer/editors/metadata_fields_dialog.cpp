#include "designer/editors/metadata_fields_dialog.h"

#include "corekit/values/value_document.h"
#include "corekit/variables/variable_manager.h"
#include "designer/editors/variable_catalogue.h"
#include "designer/widgets/tones.h"
#include "env/js_reg_exp.h"

#include <QLabel>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using ZECore::MetadataField, ZECore::VariableManager, ZECore::XMLValueProcessor;

// An entry of the list holds the stored attributes under their names, which begin with a capital, and what only the form
// needs under keys in small letters.
namespace GuiLib {

namespace {

using MetadataEntry = EntryList::Entry;

const QString byText = u"sltextwithvar"_s;
const QString byCondition = u"conditionwithvar"_s;

// Whatever else a displayed field says about its value, the server runs that as a script expression.
const QString byScript = u"No"_s;

QList<EntryField> metadataForm(bool isDisplayed)
{
    QStringList types{u"string\t"_s + MetadataFieldsDialog::tr("String"), u"bool\t"_s + MetadataFieldsDialog::tr("Boolean")};
    if (!isDisplayed)
        types << u"enum\t"_s + MetadataFieldsDialog::tr("Choice");
    QList<EntryField> form{{u"Label"_s, MetadataFieldsDialog::tr("Label")},
                           {u"Description"_s, MetadataFieldsDialog::tr("Description"), EntryField::Lines},
                           {.key = u"type"_s,
                            .label = MetadataFieldsDialog::tr("Data type"),
                            .kind = EntryField::Choice,
                            .choices = types,
                            .initial = u"string"_s}};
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
    return form +
           QList<EntryField>{
               {.key = u"DataFormat"_s, .label = MetadataFieldsDialog::tr("Data format (regexp)"), .onlyFor = u"type=string"_s},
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
               {.key = u"ValueIsRequired"_s,
                .label = MetadataFieldsDialog::tr("Value is required"),
                .kind = EntryField::Check,
                .initial = u"No"_s,
                .onlyFor = u"type=string"_s},
               {.key = u"RememberLastValue"_s,
                .label = MetadataFieldsDialog::tr("Remember last value"),
                .kind = EntryField::Check,
                .initial = u"No"_s}};
}

QStringList itemsOf(const MetadataEntry &entry)
{
    QStringList items;
    for (const QString &line : entry.value(u"items"_s).replace(u'\r', u'\n').split(u'\n'))
        if (!line.trimmed().isEmpty())
            items << line.trimmed();
    return items;
}

QString conditionNote(const QString &condition)
{
    return condition.isEmpty() ? QString() : MetadataFieldsDialog::tr("Condition with variables defined");
}

MetadataEntry entryOfField(const MetadataField &field, bool isDisplayed)
{
    MetadataEntry entry = field.attributes;
    const QString dataType = entry.value(u"DataType"_s, u"string"_s);
    const QString type = dataType.section(u':', 0, 0);
    entry.insert(u"type"_s, type);
    entry.insert(u"items"_s, dataType.section(u':', 1));
    if (isDisplayed) {
        const QString source = entry.value(u"DefineVariables"_s).toLower();
        if (source == byCondition)
            entry.insert({{u"source"_s, byCondition}, {u"condition"_s, field.value}, {u"note"_s, conditionNote(field.value)}});
        else if (source == byText || source == "yes"_L1 || field.value.isEmpty())
            entry.insert({{u"source"_s, byText}, {u"text"_s, field.value}});
        else
            entry.insert({{u"source"_s, byScript}, {u"text"_s, field.value}, {u"script"_s, field.value}});
    } else if (entry.value(u"DefineAsScriptExpression"_s) == "Yes"_L1) {
        entry.insert(
            {{u"script"_s, field.value},
             {u"note"_s, MetadataFieldsDialog::tr("The default value comes from a script expression, until you set one here.")}});
    } else if (type == "bool"_L1) {
        entry.insert(u"isTrue"_s, field.value == "true"_L1 ? u"Yes"_s : u"No"_s);
    } else {
        entry.insert(type == "enum"_L1 ? u"item"_s : u"text"_s, field.value);
    }
    return entry;
}

void writeEditable(const MetadataEntry &entry, MetadataField &field)
{
    const QString type = entry.value(u"type"_s);
    QString entered;
    field.attributes.insert(u"DataFormat"_s, QString());
    if (type == "bool"_L1) {
        entered = entry.value(u"isTrue"_s);
        field.value = entered == "Yes"_L1 ? u"true"_s : u"false"_s;
        field.attributes.insert(u"ValueIsRequired"_s, u"No"_s);
    } else if (type == "enum"_L1) {
        const QStringList items = itemsOf(entry);
        entered = entry.value(u"item"_s);
        field.value = items.contains(entered) ? entered : items.value(0);
        field.attributes.insert(u"ValueIsRequired"_s, u"Yes"_s);
    } else {
        entered = entry.value(u"text"_s).trimmed();
        field.value = entered;
        field.attributes.insert(u"DataFormat"_s, entry.value(u"DataFormat"_s).trimmed());
    }
    if (entry.contains(u"script"_s) && entered.isEmpty())
        field.value = entry.value(u"script"_s);
    else if (entry.contains(u"script"_s))
        field.attributes.remove(u"DefineAsScriptExpression"_s);
}

MetadataField fieldOfEntry(const MetadataEntry &entry, bool isDisplayed)
{
    MetadataField field;
    for (const auto &[key, value] : entry.asKeyValueRange())
        if (!key.front().isLower())
            field.attributes.insert(key, value);
    const QString type = entry.value(u"type"_s);
    field.attributes.insert(u"Label"_s, entry.value(u"Label"_s).trimmed());
    field.attributes.insert(u"DataType"_s, type == "enum"_L1 ? u"enum:"_s + itemsOf(entry).join(u'\n') : type);
    if (isDisplayed) {
        const QString source = entry.value(u"source"_s);
        field.attributes.insert(u"DefineVariables"_s, source);
        field.value = entry.value(source == byCondition ? u"condition"_s : u"text"_s);
    } else {
        writeEditable(entry, field);
    }
    return field;
}

bool usesKnownVariables(const QString &text)
{
    const CheckedText checked = checkTextWithVariables(text);
    return checked.errors.isEmpty() && !checked.variables.isEmpty() &&
           !VariableManager::instance().checkForUnknownVariables(checked.variables);
}

bool isFormatMet(const MetadataEntry &entry)
{
    const QString format = entry.value(u"DataFormat"_s).trimmed();
    const QString value = entry.value(u"text"_s).trimmed();
    const JSRegExp pattern(format);
    return format.isEmpty() || (pattern.isValid() && (value.isEmpty() || usesKnownVariables(value) || pattern.exactMatch(value)));
}

} // namespace

MetadataFieldsDialog::MetadataFieldsDialog(const EditorRequest &request)
    : ValueDialog(request, {space(180), space(115)}), m_isDisplayed(request.editorId == "metadatafieldsread"_L1),
      m_entries(new EntryList(metadataForm(m_isDisplayed), EntryList::numbered(u"Label"_s, tr("Metadata Field "))))
{
    QList<MetadataEntry> entries;
    for (const MetadataField &field : XMLValueProcessor(request.value).metadataFields())
        entries << entryOfField(field, m_isDisplayed);
    m_entries->input(u"Description"_s)->setMaximumHeight(space(16));
    m_entries->input(u"Description"_s)->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    content()->addWidget(m_entries, 1);
    connect(m_entries, &EntryList::currentChanged, this, &MetadataFieldsDialog::offerChoices);
    connect(m_entries, &EntryList::currentChanged, this, &MetadataFieldsDialog::check);
    connect(m_entries, &EntryList::pressed, this, &MetadataFieldsDialog::defineVariables);
    m_entries->setEntries(entries);
}

// The default of a choice is one of its items, and only a Boolean can come from a condition.
void MetadataFieldsDialog::offerChoices()
{
    const MetadataEntry entry = m_entries->current();
    if (!m_isDisplayed)
        return m_entries->setChoices(u"item"_s, itemsOf(entry));
    const bool isBoolean = entry.value(u"type"_s) == "bool"_L1;
    QStringList sources{byText + u'\t' + tr("text with variables")};
    if (isBoolean)
        sources << byCondition + u'\t' + tr("condition with variables");
    if (entry.contains(u"script"_s))
        sources << byScript + u'\t' + tr("script expression");
    m_entries->setChoices(u"source"_s, sources);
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
        labels << entry.value(u"Label"_s).trimmed();
        if (!m_isDisplayed && type == "enum"_L1 && itemsOf(entry).isEmpty())
            withoutItems << labels.last();
        if (!m_isDisplayed && type == "string"_L1 && !isFormatMet(entry))
            withWrongFormat << labels.last();
        if (entry.value(u"source"_s) == byCondition && entry.value(u"condition"_s).isEmpty())
            withoutCondition << labels.last();
    }
    const QString label = m_entries->current().value(u"Label"_s).trimmed();
    markRefused(*m_entries->input(u"Label"_s), !labels.isEmpty() && (label.isEmpty() || labels.count(label) > 1));
    QStringList messages;
    if (labels.contains(QString()) || labels.removeDuplicates() > 0)
        messages << tr("Every field needs a label of its own.");
    const std::pair<QString, QStringList> faults[] = {
        {tr("Items are not defined: %1"), withoutItems},
        {tr("Regular expression is invalid or default value doesn't match the data format for field(s): %1"), withWrongFormat},
        {tr("Condition is not defined: %1"), withoutCondition}};
    for (const auto &[message, names] : faults)
        if (!names.isEmpty())
            messages << message.arg(names.join(", "_L1));
    setError(messages.join(u'\n'));
}

QFuture<void> MetadataFieldsDialog::defineVariables()
{
    const bool isCondition = m_entries->current().value(u"source"_s) == byCondition;
    const QString editor = isCondition ? byCondition : byText;
    const QString key = isCondition ? u"condition"_s : u"text"_s;
    const QString before = m_entries->current().value(key);
    const auto edited = co_await editWithVariables(editor, before);
    if (!edited)
        co_return;
    m_entries->setValue(key, *edited);
    if (isCondition)
        m_entries->setValue(u"note"_s, conditionNote(*edited));
}

QString MetadataFieldsDialog::value() const
{
    QList<MetadataField> fields;
    for (const MetadataEntry &entry : m_entries->entries())
        fields << fieldOfEntry(entry, m_isDisplayed);
    return fields.isEmpty() ? QString() : XMLValueProcessor::generateXMLValue(request().editorId, fields);
}

} // namespace GuiLib
