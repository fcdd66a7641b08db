/*
 * Edits a list of tagged values in which the editor id decides the fields of an entry. The
 * constructor turns the stored XML into entries, check reports missing and repeated tags, and
 * value writes the entries back as XML. Both check and value read an entry through dataFieldOf, so
 * duplicates are judged in the form in which they are stored. For datasets, a button leads to
 * chooseBackingFile, which fills in the value of the current entry.
 */
#include "designer/editors/data_fields_dialog.h"

#include "corekit/values/value_document.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/tones.h"
#include "env/xml_values.h"

#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using ZECore::UniversalData, ZECore::XMLValueProcessor, ZECore::XMLValues;

namespace GuiLib {

namespace {

// The three layouts share the keys Tag, ScopeOrModel and Value, so that dataFieldOf can read an
// entry of any of them. Private data has no ScopeOrModel input. An editor id that is neither of
// the two tested gets the dataset layout.
EntryList *dataFieldsList(const QString &editor)
{
    const EntryField tag{.key = u"Tag"_s, .label = DataFieldsDialog::tr("Tag"), .isListed = true};
    const EntryField value{u"Value"_s, DataFieldsDialog::tr("Value"), EntryField::Lines};
    if (editor == XMLValues::EDITOR_USERDATAFIELDS)
        return new EntryList({tag, value}, EntryList::numbered(tag.key, DataFieldsDialog::tr("MyTag")));
    if (editor == XMLValues::EDITOR_GLOBALDATAFIELDS)
        return new EntryList(
            {{.key = u"ScopeOrModel"_s, .label = DataFieldsDialog::tr("Scope"), .initial = u"myScript"_s}, tag, value},
            EntryList::numbered(tag.key, DataFieldsDialog::tr("MyTag")));
    return new EntryList({tag,
                          {.key = u"ScopeOrModel"_s,
                           .label = DataFieldsDialog::tr("Model"),
                           .kind = EntryField::Choice,
                           .choices = {u"XML"_s, u"JDF"_s, u"XMP"_s, u"Opaque\t"_s + DataFieldsDialog::tr("Opaque")},
                           .initial = u"XML"_s},
                          {u"Value"_s, DataFieldsDialog::tr("Dataset")},
                          {u"choose"_s, DataFieldsDialog::tr("Choose metadata backing file..."), EntryField::Button}},
                         EntryList::numbered(tag.key, DataFieldsDialog::tr("XML")));
}

// Trims all three parts: " A" and "A" are one tag, and blank lines around a value are dropped. A
// key that the entry lacks gives an empty text.
UniversalData dataFieldOf(const EntryList::Entry &entry)
{
    return {entry.value(u"Tag"_s).trimmed(), entry.value(u"ScopeOrModel"_s).trimmed(), entry.value(u"Value"_s).trimmed()};
}

} // namespace

DataFieldsDialog::DataFieldsDialog(const EditorRequest &request)
    : ValueDialog(request, {space(170), space(90)}), m_isGlobal(request.editorId == XMLValues::EDITOR_GLOBALDATAFIELDS),
      m_entries(dataFieldsList(request.editorId))
{
    QList<EntryList::Entry> entries;
    for (const UniversalData &field : XMLValueProcessor(request.value).universaldataFields())
        entries.append({{u"Tag"_s, field.tag}, {u"ScopeOrModel"_s, field.scopeOrModel}, {u"Value"_s, field.value}});
    content()->addWidget(m_entries, 1);
    // Connected before setEntries, so that a signal it emits for the loaded entries reaches check.
    connect(m_entries, &EntryList::currentChanged, this, &DataFieldsDialog::check);
    connect(m_entries, &EntryList::pressed, this, &DataFieldsDialog::chooseBackingFile);
    m_entries->setEntries(entries);
}

void DataFieldsDialog::check()
{
    const QList<EntryList::Entry> entries = m_entries->entries();
    // Compares the field with all entries, itself included, so a count of 1 means that its tag is
    // unique. For global data the tag A may stand once in each scope. Otherwise it may stand once
    // in the whole list. Letter case counts.
    const auto errorIn = [&](const UniversalData &field) {
        const auto isSame = [&](const EntryList::Entry &entry) {
            const UniversalData other = dataFieldOf(entry);
            return other.tag == field.tag && (!m_isGlobal || other.scopeOrModel == field.scopeOrModel);
        };
        if (field.tag.isEmpty())
            return tr("Every field needs a tag.");
        if (std::count_if(entries.begin(), entries.end(), isSame) < 2)
            return QString();
        if (m_isGlobal)
            return tr("The scope '%1' has two fields with the tag '%2'.").arg(field.scopeOrModel, field.tag);
        return tr("There are two fields with the tag '%1'.").arg(field.tag);
    };
    QString error;
    // The first faulty entry in list order gives the message, even when another entry is being
    // edited.
    for (const EntryList::Entry &entry : entries)
        if (error.isEmpty())
            error = errorIn(dataFieldOf(entry));
    const UniversalData current = dataFieldOf(m_entries->current());
    setError(error, current.tag.isEmpty() ? Fault::Missing : Fault::Wrong);
    // The tag input is marked for a repeated tag but not for an empty one, which counts as missing
    // and not as wrong.
    markRefused(*m_entries->input(u"Tag"_s), !current.tag.isEmpty() && !errorIn(current).isEmpty());
}

// The model of the current entry gives the file pattern: XML leads to "*.xml", and Opaque to "*".
// It also goes into the settings key, so each model has its own last path. A cancelled or empty
// choice leaves the value as it was.
QFuture<void> DataFieldsDialog::chooseBackingFile()
{
    const QString model = m_entries->current().value(u"ScopeOrModel"_s);
    const QString pattern = model == "Opaque"_L1 ? u"*"_s : u"*."_s + model.toLower();
    const QString filter = u"%1 (%2)"_s.arg(tr("Metadata files"), pattern);
    const QString lastPathKey = u"Editors/Metadata_%1_LastPath"_s.arg(model);
    const auto chosen = co_await choose(Choose::OpenFile, tr("Choose metadata backing file"), filter, lastPathKey);
    if (chosen && !chosen->isEmpty())
        m_entries->setValue(u"Value"_s, chosen->first());
}

QString DataFieldsDialog::value() const
{
    QList<UniversalData> fields;
    for (const EntryList::Entry &entry : m_entries->entries())
        fields << dataFieldOf(entry);
    // Without entries the result is an empty string and not a document with an empty list.
    return fields.isEmpty() ? QString() : XMLValueProcessor::generateXMLValue(request().editorId, fields);
}

} // namespace GuiLib
