#include "designer/editors/entry_dialogs.h"

#include "corekit/values/validators.h"
#include "corekit/values/value_document.h"

#include <QLabel>
#include <QPlainTextEdit>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using ZECore::EmailInfo, ZECore::MetadataField, ZECore::UniversalData, ZECore::XMLValueProcessor;

namespace GuiLib {

namespace {

using Entry = EntryList::Entry;
using Entries = QList<Entry>;

struct Texts
{
    Q_DECLARE_TR_FUNCTIONS(GuiLib::EntriesDialog)
};

// How one editor's value becomes entries, and back.
struct Format
{
    const char *editor;
    QList<EntryField> (*fields)();
    QString (*newName)();
    Entries (*read)(const XMLValueProcessor &document);
    QString (*write)(const QString &editor, const Entries &entries);
    bool hasUniqueNames;
};

// Data fields: three texts, of which the middle one is a scope or a model.

Entries readDataFields(const XMLValueProcessor &document)
{
    Entries entries;
    for (const UniversalData &field : document.universaldataFields())
        entries.append({{u"Tag"_s, field.tag}, {u"Scope"_s, field.scopeOrModel}, {u"Value"_s, field.value}});
    return entries;
}

QString writeDataFields(const QString &editor, const Entries &entries)
{
    QList<UniversalData> fields;
    for (const Entry &entry : entries)
        fields.append({entry.value(u"Tag"_s), entry.value(u"Scope"_s), entry.value(u"Value"_s)});
    return XMLValueProcessor::generateXMLValue(editor, fields);
}

QString newTag()
{
    return Texts::tr("New tag");
}

QList<EntryField> privateFields()
{
    return {{u"Tag"_s, Texts::tr("Tag")}, {u"Value"_s, Texts::tr("Value"), EntryField::Lines}};
}

QList<EntryField> globalFields()
{
    return {{u"Tag"_s, Texts::tr("Tag")},
            {.key = u"Scope"_s, .label = Texts::tr("Scope"), .initial = u"myScript"_s},
            {u"Value"_s, Texts::tr("Value"), EntryField::Lines}};
}

QList<EntryField> datasetFields()
{
    return {{u"Tag"_s, Texts::tr("Tag")},
            {.key = u"Scope"_s,
             .label = Texts::tr("Model"),
             .kind = EntryField::Choice,
             .choices = {u"XML"_s, u"JDF"_s, u"XMP"_s, u"Opaque"_s},
             .initial = u"XML"_s},
            {u"Value"_s, Texts::tr("Metadata backing file"), EntryField::File}};
}

// Mail accounts: "login;password", where the password may hold a ";", too.

QList<EntryField> accountFields()
{
    return {{u"Login"_s, Texts::tr("User name (login)")}, {u"Password"_s, Texts::tr("Password"), EntryField::Secret}};
}

Entries readAccounts(const XMLValueProcessor &document)
{
    Entries entries;
    for (const QString &account : document.values())
        entries.append({{u"Login"_s, account.section(u';', 0, 0)}, {u"Password"_s, account.section(u';', 1)}});
    return entries;
}

QString writeAccounts(const QString &editor, const Entries &entries)
{
    QStringList accounts;
    for (const Entry &entry : entries)
        accounts << entry.value(u"Login"_s) + u';' + entry.value(u"Password"_s);
    return XMLValueProcessor::generateXMLValue(editor, accounts);
}

// E-mail information by a key.

QList<EntryField> mailFields()
{
    return {{u"Key"_s, Texts::tr("Map key")},
            {u"Addresses"_s, Texts::tr("Enter one or more email adresses, one per line"), EntryField::Lines},
            {u"Body"_s, Texts::tr("Body text: enter one or more paragraphs."), EntryField::Lines}};
}

Entries readMails(const XMLValueProcessor &document)
{
    Entries entries;
    for (const EmailInfo &mail : document.emailInfos())
        entries.append({{u"Key"_s, mail.key},
                        {u"Addresses"_s, mail.addresses.join(u'\n')},
                        {u"Body"_s, mail.bodyText},
                        {u"UseHtml"_s, mail.useHtml ? u"Yes"_s : u"No"_s}});
    return entries;
}

QString writeMails(const QString &editor, const Entries &entries)
{
    QList<EmailInfo> mails;
    for (const Entry &entry : entries)
        mails.append({.addresses = ZECore::splitAddresses(entry.value(u"Addresses"_s)),
                      .bodyText = entry.value(u"Body"_s),
                      .useHtml = entry.value(u"UseHtml"_s) == "Yes"_L1,
                      .key = entry.value(u"Key"_s)});
    return XMLValueProcessor::generateXMLValue(editor, mails);
}

// Metadata fields: attributes that have no line here stay as they were read.

QList<EntryField> metadataFields()
{
    return {
        {u"Label"_s, Texts::tr("Name")},
        {u"Description"_s, Texts::tr("Description"), EntryField::Lines},
        {.key = u"Kind"_s,
         .label = Texts::tr("Type"),
         .kind = EntryField::Choice,
         .choices = {u"string|"_s + Texts::tr("Text"), u"bool|"_s + Texts::tr("Yes or no"), u"enum|"_s + Texts::tr("Choice")},
         .initial = u"string"_s},
        {.key = u"Items"_s, .label = Texts::tr("Choices, one per line"), .kind = EntryField::Lines, .onlyFor = u"Kind=enum"_s}};
}

QList<EntryField> editableFields()
{
    return metadataFields() +
           QList<EntryField>{
               {.key = u"DataFormat"_s, .label = Texts::tr("Format (regular expression)"), .onlyFor = u"Kind=string"_s},
               {u"Default"_s, Texts::tr("Default value")},
               {.key = u"ValueIsRequired"_s,
                .label = Texts::tr("Value is required"),
                .kind = EntryField::Check,
                .initial = u"No"_s},
               {.key = u"RememberLastValue"_s,
                .label = Texts::tr("Remember last value"),
                .kind = EntryField::Check,
                .initial = u"No"_s}};
}

QList<EntryField> readOnlyFields()
{
    return metadataFields() + QList<EntryField>{{.key = u"DefineVariables"_s,
                                                 .label = Texts::tr("Value is"),
                                                 .kind = EntryField::Choice,
                                                 .choices = {u"No|"_s + Texts::tr("as it stands"),
                                                             u"sltextwithvar|"_s + Texts::tr("a text with variables"),
                                                             u"conditionwithvar|"_s + Texts::tr("a condition with variables")},
                                                 .initial = u"sltextwithvar"_s},
                                                {u"Default"_s, Texts::tr("Value"), EntryField::Lines}};
}

Entries readMetadata(const XMLValueProcessor &document)
{
    Entries entries;
    for (const MetadataField &field : document.metadataFields()) {
        Entry entry = field.attributes;
        const QString type = entry.value(u"DataType"_s);
        entry.insert(u"Kind"_s, type.section(u':', 0, 0));
        entry.insert(u"Items"_s, type.section(u':', 1));
        entry.insert(u"Default"_s, field.value);
        entries << entry;
    }
    return entries;
}

QString writeMetadata(const QString &editor, const Entries &entries)
{
    QList<MetadataField> fields;
    for (Entry entry : entries) {
        const QString kind = entry.take(u"Kind"_s), items = entry.take(u"Items"_s), value = entry.take(u"Default"_s);
        entry.insert(u"DataType"_s, kind == "enum"_L1 ? u"enum:"_s + items : kind);
        fields.append({entry, value});
    }
    return XMLValueProcessor::generateXMLValue(editor, fields);
}

QString newField()
{
    return Texts::tr("New field");
}

const Format formats[] = {
    {"userdatafieldsedit", privateFields, newTag, readDataFields, writeDataFields, true},
    {"scriptermetadatafieldsedit", datasetFields, newTag, readDataFields, writeDataFields, true},
    {"globaldatafieldsedit", globalFields, newTag, readDataFields, writeDataFields, false},
    {"accountsdef", accountFields, [] { return QString(); }, readAccounts, writeAccounts, false},
    {"mapeinfoedit", mailFields, [] { return Texts::tr("key"); }, readMails, writeMails, true},
    {"metadatafieldsedit", editableFields, newField, readMetadata, writeMetadata, true},
    {"metadatafieldsread", readOnlyFields, newField, readMetadata, writeMetadata, true},
};

const Format *formatOf(const QString &editor)
{
    for (const Format &format : formats)
        if (editor == QLatin1String(format.editor))
            return &format;
    return nullptr;
}

QString wrongAddress(const QString &addresses)
{
    const ZECore::EmailsValidator validator(u";"_s);
    const bool isRight = ZECore::isAcceptable(validator, ZECore::splitAddresses(addresses).join(u';'));
    return isRight ? QString() : Texts::tr("Invalid email address defined");
}

} // namespace

EntriesDialog::EntriesDialog(const EditorRequest &request)
    : ValueDialog(request, {680, 440}), m_editor(request.editorId),
      m_entries(new EntryList(formatOf(m_editor)->fields(), formatOf(m_editor)->newName()))
{
    m_entries->setEntries(formatOf(m_editor)->read(XMLValueProcessor(request.value)));
    content()->addWidget(m_entries, 1);
    connect(m_entries, &EntryList::changed, this, &EntriesDialog::check);
}

void EntriesDialog::check()
{
    const QString doubled = m_entries->doubledName();
    QString error;
    if (formatOf(m_editor)->hasUniqueNames && !doubled.isNull())
        error = doubled.isEmpty() ? tr("An entry needs a name.") : tr("There are two entries named '%1'.").arg(doubled);
    for (const Entry &entry : m_entries->entries())
        if (error.isEmpty())
            error = wrongAddress(entry.value(u"Addresses"_s));
    setError(error);
}

QString EntriesDialog::value() const
{
    const Entries entries = m_entries->entries();
    return entries.isEmpty() ? QString() : formatOf(m_editor)->write(m_editor, entries);
}

EmailInfoDialog::EmailInfoDialog(const EditorRequest &request)
    : ValueDialog(request, {560, 420}), m_addresses(new QPlainTextEdit), m_body(new QPlainTextEdit)
{
    const EmailInfo info = XMLValueProcessor(request.value).emailInfos().value(0);
    m_useHtml = info.useHtml;
    m_addresses->setObjectName(u"addresses"_s);
    m_addresses->setPlainText(info.addresses.join(u'\n'));
    m_body->setObjectName(u"body"_s);
    m_body->setPlainText(info.bodyText);
    content()->addWidget(new QLabel(tr("Enter one or more email adresses, one per line")));
    content()->addWidget(m_addresses, 1);
    content()->addWidget(new QLabel(tr("Body text: enter one or more paragraphs.")));
    content()->addWidget(m_body, 2);
    connect(m_addresses, &QPlainTextEdit::textChanged, this, [this] { setError(wrongAddress(m_addresses->toPlainText())); });
}

QString EmailInfoDialog::value() const
{
    const QStringList addresses = ZECore::splitAddresses(m_addresses->toPlainText());
    const QString body = m_body->toPlainText();
    if (addresses.isEmpty() && body.isEmpty())
        return {};
    return XMLValueProcessor::generateXMLValue(
        u"einfoedit"_s, QList<EmailInfo>{{.addresses = addresses, .bodyText = body, .useHtml = m_useHtml}});
}

} // namespace GuiLib
