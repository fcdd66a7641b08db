/*
 * Edits three kinds of email setting: pairs of login and password, one mail with addresses and a
 * body, and a map of mails under keys. Each constructor turns the stored XML into inputs or list
 * entries, and value builds the XML again, or gives an empty string when nothing is left to store.
 * The two dialogs with a body share insertVariables, which is offered depending on the owner of
 * the value. In the map, the key for all is shown translated and stored in one fixed form, and
 * storedMapKey leads from the first to the second.
 */
#include "designer/editors/email_dialogs.h"

#include "corekit/values/validators.h"
#include "corekit/values/value_document.h"
#include "designer/widgets/entered_text.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/tones.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using ZECore::EmailInfo, ZECore::XMLValueProcessor, ZECore::XMLKey, ZECore::XMLValues;

namespace GuiLib {

namespace {

const QString keyForAll = u"<all>"_s;

// A function and not a constant, because a constant would be set at program start, before a
// translator can be installed.
QString wordForAll()
{
    return EmailInfoMapDialog::tr("<all>");
}

bool areAddressesValid(const QString &lines)
{
    return ZECore::isAcceptable(ZECore::EmailsValidator(), lines);
}

// The translated word and "<ALL>" in any letter case both become "<all>". Other keys stay as
// typed. Naming, checking and storing all use this, so they agree on which keys are the same.
QString storedMapKey(const EntryList::Entry &entry)
{
    const QString key = entry.value(u"Key"_s);
    return key == wordForAll() || key.toLower() == keyForAll ? keyForAll : key;
}

// The first new entry becomes the one for all. Once such an entry exists, further ones get a
// numbered key.
void nameMapEntry(EntryList::Entry &entry, const QList<EntryList::Entry> &others)
{
    if (std::any_of(others.begin(), others.end(), [](const auto &other) { return storedMapKey(other) == keyForAll; }))
        EntryList::numbered(u"Key"_s, EmailInfoMapDialog::tr("key "))(entry, others);
    else
        entry.insert(u"Key"_s, wordForAll());
}

} // namespace

// An account is stored as "login;password", and the password may hold a ";" too.
EmailAccountsDialog::EmailAccountsDialog(const EditorRequest &request)
    : ValueDialog(request, {space(150), space(80)}),
      m_entries(new EntryList({{u"Login"_s, tr("User name (login)")}, {u"Password"_s, tr("Password"), EntryField::Secret}}))
{
    QList<EntryList::Entry> entries;
    // A document of another type leaves the list empty. The account "a;b;c" is split at the first
    // semicolon into the login "a" and the password "b;c".
    if (const XMLValueProcessor document(request.value); document.valueType() == request.editorId)
        for (const QString &account : document.values())
            entries.append({{u"Login"_s, account.section(u';', 0, 0)}, {u"Password"_s, account.section(u';', 1)}});
    content()->addWidget(m_entries, 1);
    connect(m_entries, &EntryList::currentChanged, this, [this] {
        const QList<EntryList::Entry> all = m_entries->entries();
        // A login "a;b" with the password "pw" would be read back as the login "a" with the
        // password "b;pw".
        const auto isCut = [](const EntryList::Entry &entry) { return entry.value(u"Login"_s).contains(u';'); };
        setError(std::any_of(all.begin(), all.end(), isCut) ? tr("A user name cannot contain a semicolon.") : QString());
    });
    m_entries->setEntries(entries);
}

QString EmailAccountsDialog::value() const
{
    QStringList accounts;
    for (const EntryList::Entry &entry : m_entries->entries())
        accounts << entry.value(u"Login"_s) + u';' + entry.value(u"Password"_s);
    // An entry with neither login nor password is stored as a lone semicolon and dropped here. One
    // with either of them is kept.
    accounts.removeAll(u";"_s);
    return accounts.isEmpty() ? QString() : XMLValueProcessor::generateXMLValue(request().editorId, accounts);
}

bool EmailBodyDialog::offersVariables() const
{
    return request().ownerType != XMLKey::UP_USERPREFERENCES;
}

// The editor starts empty, and its result goes in at the cursor of the body, replacing a
// selection. The body gets the focus back after a cancel too. It must outlive the wait, as it is
// used afterwards.
QFuture<void> EmailBodyDialog::insertVariables(QPlainTextEdit *body)
{
    const auto text = co_await editWithVariables(XMLValues::EDITOR_SLTEXTWITHVAR, QString());
    if (text && !text->isEmpty())
        body->insertPlainText(*text);
    body->setFocus();
}

EmailInfoDialog::EmailInfoDialog(const EditorRequest &request)
    : EmailBodyDialog(request, {space(140), space(105)}), m_addresses(new QPlainTextEdit), m_body(new QPlainTextEdit)
{
    // Takes the first mail. An empty list gives a default one, and so empty inputs.
    const EmailInfo info = XMLValueProcessor(request.value).emailInfos().value(0);
    // There is no input for this flag. It is kept so that value can write it back unchanged.
    m_useHtml = info.useHtml;
    m_addresses->setObjectName(u"addresses"_s);
    m_addresses->setPlainText(info.addresses.join(u'\n'));
    // Tab moves on to the next input instead of being typed into the text, which would trap
    // keyboard users here.
    m_addresses->setTabChangesFocus(true);
    m_body->setObjectName(u"body"_s);
    m_body->setPlainText(info.bodyText);
    m_body->setTabChangesFocus(true);
    content()->setSpacing(space(2));
    auto *addressesLabel = new QLabel(tr("Enter one or more email adresses, one per line"));
    addressesLabel->setBuddy(m_addresses);
    auto *bodyLabel = new QLabel(tr("Body text: enter one or more paragraphs."));
    bodyLabel->setBuddy(m_body);
    content()->addWidget(addressesLabel);
    content()->addWidget(m_addresses, 1);
    content()->addWidget(bodyLabel);
    content()->addWidget(m_body, 2);
    // OK stays on: the addresses are stored as typed.
    const auto warn = [this] {
        showRefusal(areAddressesValid(m_addresses->toPlainText()) ? QString() : tr("Invalid email address defined"));
    };
    connect(m_addresses, &QPlainTextEdit::textChanged, this, warn);
    // The text was set before the signal was connected, so loaded addresses need this first call.
    warn();
    if (!offersVariables())
        return;
    auto *variables = new QPushButton(tr("Define variables"));
    variables->setObjectName(u"variables"_s);
    pressOnReturn(*variables);
    content()->addWidget(variables, 0, Qt::AlignLeft);
    connect(variables, &QPushButton::clicked, this, [this] { insertVariables(m_body); });
}

QString EmailInfoDialog::value() const
{
    const QStringList addresses = ZECore::splitAddresses(m_addresses->toPlainText());
    const QString body = enteredText(*m_body);
    // A body without addresses is still stored. With both empty the HTML flag alone is not worth a
    // document.
    if (addresses.isEmpty() && body.isEmpty())
        return {};
    return XMLValueProcessor::generateXMLValue(
        request().editorId, QList<EmailInfo>{{.addresses = addresses, .bodyText = body, .useHtml = m_useHtml}});
}

EmailInfoMapDialog::EmailInfoMapDialog(const EditorRequest &request)
    : EmailBodyDialog(request, {space(180), space(120)}), m_entries(new EntryList(fields(), nameMapEntry))
{
    QList<EntryList::Entry> entries;
    // UseHtml has no field in the list and travels in the entry for value to read. A new entry
    // lacks it and is stored as plain text.
    for (const EmailInfo &mail : XMLValueProcessor(request.value).emailInfos())
        entries.append({{u"Key"_s, mail.key.toLower() == keyForAll ? wordForAll() : mail.key},
                        {u"Addresses"_s, mail.addresses.join(u'\n')},
                        {u"Body"_s, mail.bodyText},
                        {u"UseHtml"_s, mail.useHtml ? XMLValues::YES : XMLValues::NO}});
    content()->addWidget(m_entries, 1);
    connect(m_entries, &EntryList::currentChanged, this, &EmailInfoMapDialog::check);
    // The cast relies on Body being a Lines field with a QPlainTextEdit as its input. Another kind
    // of field needs another cast here.
    connect(m_entries, &EntryList::pressed, this,
            [this] { insertVariables(static_cast<QPlainTextEdit *>(m_entries->input(u"Body"_s))); });
    m_entries->setEntries(entries);
}

// Runs while m_entries is being initialised, so it may use the base class, such as request(), but
// not m_entries.
QList<EntryField> EmailInfoMapDialog::fields() const
{
    QList<EntryField> all{{u"Key"_s, tr("Map key")},
                          {u"Addresses"_s, tr("Enter one or more email adresses, one per line"), EntryField::Lines},
                          {u"Body"_s, tr("Body text: enter one or more paragraphs."), EntryField::Lines}};
    if (offersVariables())
        all.append({u"variables"_s, tr("Define variables"), EntryField::Button});
    return all;
}

void EmailInfoMapDialog::check()
{
    QStringList keys;
    QStringList withoutAddresses;
    int invalid = 0;
    for (const EntryList::Entry &entry : m_entries->entries()) {
        // Keys are compared in stored form, so the translated word and "<all>" count as duplicates
        // of each other.
        keys << storedMapKey(entry);
        // An entry without addresses is counted as missing and not as invalid too. The text begins
        // with a space because it follows the colon or comma of the message directly.
        if (ZECore::splitAddresses(entry.value(u"Addresses"_s)).isEmpty())
            withoutAddresses << u" '%1'"_s.arg(entry.value(u"Key"_s));
        else if (!areAddressesValid(entry.value(u"Addresses"_s)))
            ++invalid;
    }
    QStringList messages;
    // Empty and repeated keys share one message. removeDuplicates returns how many it took out,
    // and keys is not needed after this.
    if (keys.contains(QString()) || keys.removeDuplicates() > 0)
        messages << tr("Every entry needs a key of its own");
    if (withoutAddresses.size() == 1)
        messages << tr("Email address is not defined for key:") + withoutAddresses.first();
    else if (withoutAddresses.size() > 1)
        messages << tr("Email address is not defined for keys:") + withoutAddresses.join(u',');
    if (invalid > 0)
        messages << (invalid > 1 ? tr("Invalid email address defined for one of the keys")
                                 : tr("Invalid email address for the key"));
    // The fault is Missing when absent addresses are the sole complaint. One entry without
    // addresses gives Missing, and with a repeated key beside it there are two messages and so
    // Wrong.
    const bool isWrong = invalid > 0 || messages.size() > 1 || withoutAddresses.isEmpty();
    setError(messages.join("; "_L1), isWrong ? Fault::Wrong : Fault::Missing);
}

QString EmailInfoMapDialog::value() const
{
    QList<EmailInfo> mails;
    for (const EntryList::Entry &entry : m_entries->entries())
        mails.append({.addresses = ZECore::splitAddresses(entry.value(u"Addresses"_s)),
                      .bodyText = entry.value(u"Body"_s),
                      .useHtml = entry.value(u"UseHtml"_s) == XMLValues::YES,
                      .key = storedMapKey(entry)});
    return mails.isEmpty() ? QString() : XMLValueProcessor::generateXMLValue(request().editorId, mails);
}

} // namespace GuiLib
