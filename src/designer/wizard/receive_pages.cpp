#include "designer/wizard/receive_pages.h"

#include "corekit/ftp/ftp_manager.h"
#include "corekit/mail/mail_protocol_manager.h"
#include "corekit/values/validators.h"
#include "corekit/values/value_document.h"
#include "designer/properties/property_values.h"
#include "designer/widgets/await.h"
#include "designer/widgets/background.h"
#include "designer/widgets/input_fields.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using GuiLib::EntryField;
using ZECore::EnvManager, ZECore::XMLValueProcessor, ZECore::XMLKey, ZECore::XMLValues;

namespace Pictora {

namespace {

// Where the receivers stand on the canvas.
constexpr int receiversColumn = 75;
constexpr int receiversStep = 75;

constexpr int allSubfolderLevels = 99;

// "ftp://host/folder", as people type it.
std::pair<QString, QString> hostAndFolder(QString server)
{
    server = server.trimmed();
    server.replace(u'\\', u'/');
    if (constexpr QLatin1StringView scheme("ftp://"); server.startsWith(scheme, Qt::CaseInsensitive))
        server.remove(0, scheme.size());
    while (server.endsWith(u'/'))
        server.chop(1);
    const qsizetype end = server.indexOf(u'/');
    return end < 0 ? std::pair(server, u"/"_s) : std::pair(server.left(end), server.mid(end));
}

} // namespace

ReceivePage::ReceivePage(const QString &heading, const QString &explanation, const QString &listTitle,
                         const QList<EntryField> &fields)
    : WizardPage(heading, explanation), m_entries(new GuiLib::EntryList(fields)), m_test(new QPushButton(tr("Test connection"))),
      m_outcome(new QLabel)
{
    m_entries->setListTitle(listTitle);
    m_outcome->setTextFormat(Qt::PlainText);
    m_outcome->setWordWrap(true);
    m_outcome->setObjectName(u"outcome"_s);
    GuiLib::pressOnReturn(*m_test);
    m_test->setEnabled(false);
    auto *row = new QHBoxLayout;
    row->addWidget(m_outcome, 1);
    row->addWidget(m_test);
    content()->addWidget(m_entries, 1);
    content()->addLayout(row);
    connect(m_entries, &GuiLib::EntryList::changed, this, [this] {
        m_outcome->clear();
        emit changed();
    });
    connect(m_entries, &GuiLib::EntryList::currentChanged, this,
            [this] { m_test->setEnabled(errorIn(m_entries->current()).isEmpty()); });
    connect(m_test, &QPushButton::clicked, this, &ReceivePage::test);
}

QFuture<void> ReceivePage::test()
{
    const QString server = m_entries->current().value(u"Server"_s);
    GuiLib::setButtonEnabled(*m_test, false, *this);
    m_outcome->setText(tr("Connecting to %1...").arg(server));
    const auto outcome = co_await GuiLib::inBackground(testOf(m_entries->current()));
    m_outcome->setText(textOf(outcome.value_or(Outcome::NoConnection)).arg(server));
    m_test->setEnabled(errorIn(m_entries->current()).isEmpty());
}

QString ReceivePage::textOf(Outcome outcome)
{
    switch (outcome) {
    case Outcome::Connected:
        return tr("Connection established with server %1");
    case Outcome::LoginRefused:
        return tr("Server %1 refuses this user name or password");
    case Outcome::NoConnection:
        break;
    }
    return tr("Cannot establish connection with server %1");
}

QString ReceivePage::error() const
{
    for (const Entry &entry : m_entries->entries())
        if (const QString missing = errorIn(entry); !missing.isEmpty())
            return missing;
    return {};
}

QString ReceivePage::summaryText() const
{
    const QList<Entry> entries = m_entries->entries();
    if (entries.isEmpty())
        return summaryTexts().none + u'\n';
    QString text = summaryTexts().some.arg(entries.size()) + u'\n';
    for (const Entry &entry : entries)
        text += u"\t - %1 %2\n"_s.arg(entry.value(u"Server"_s), entry.value(u"User"_s));
    return text;
}

void ReceivePage::applyToFlow(FlowDraft &draft) const
{
    const auto add = [&](const FlowBuilder::Fields &fields) {
        const int place = receiversStep * (int(draft.receivers.size()) + 1);
        draft.receivers << draft.builder.add(elementType(), {receiversColumn, place}, fields);
    };
    if (!wasSeen())
        return add({});
    for (const Entry &entry : m_entries->entries())
        add(fieldsOf(entry));
}

FtpReceivePage::FtpReceivePage()
    : ReceivePage(
          tr("Receive files from FTP"),
          tr("%1 can download files from one or more FTP servers for you. To use this feature, add one or more FTP "
             "servers using the \"Add\" button. If you do not want to use FTP, simply click \"Next >\" to move to the "
             "next step.")
              .arg(EnvManager::displayName()),
          tr("FTP servers"),
          {{.label = tr("What FTP server do you want to check?"), .kind = EntryField::Heading},
           {.key = u"Server"_s,
            .label = tr("FTP server and directory"),
            .toolTip =
                fieldHelp(tr("FTP server address"),
                          tr("Enter the name or IP address of the FTP server. If you want to check just a specific directory on "
                             "the FTP server, enter the directory name as well. Example: ftp.example.com/incoming"))},
           {.key = u"Name"_s,
            .label = tr("Display server as"),
            .toolTip = fieldHelp(tr("User-friendly FTP server name"),
                                 tr("Enter a short descriptive name for this FTP server. This name will be used in the flow "
                                    "created by the flow wizard as the name of FTP element."))},
           {.key = u"User"_s,
            .label = tr("User name"),
            .toolTip = fieldHelp(tr("Login on the FTP server"), tr("Enter the user name for the FTP server.")),
            .isListed = true},
           {.key = u"Password"_s,
            .label = tr("Password"),
            .kind = EntryField::Secret,
            .toolTip = fieldHelp(tr("Login on the FTP server"), tr("Enter the password for the FTP server."))},
           {.key = u"Port"_s,
            .label = tr("Port"),
            .initial = u"21"_s,
            .toolTip =
                fieldHelp(tr("Advanced FTP settings"), tr("Most FTP servers use port 21. Unless you have received another port "
                                                          "from your system administrator, enter 21 in this field."))},
           {.key = u"Passive"_s,
            .label = tr("Passive mode"),
            .kind = EntryField::Check,
            .initial = XMLValues::YES,
            .toolTip = fieldHelp(tr("Advanced FTP settings"),
                                 tr("Most FTP servers will work correctly using \"Passive mode\". Unless you have been told "
                                    "otherwise by your system administrator, leave this checked."))},
           {.label = tr("How is this FTP server used?"), .kind = EntryField::Heading},
           {.key = u"JobFolders"_s,
            .label = tr("This FTP server may contain job folders as well as regular files"),
            .kind = EntryField::Check,
            .initial = XMLValues::NO,
            .toolTip = fieldHelp(tr("Support job folders"),
                                 tr("If this check is off, individual files are downloaded from the FTP server regardless of "
                                    "whether they are placed in subdirectories or not. If the check is on, folders placed on the "
                                    "FTP server are treated as job folders (such as QuarkXPress or Adobe InDesign jobs)"))},
           {.key = u"Client"_s,
            .label = tr("Client email address"),
            .toolTip =
                fieldHelp(tr("Support notification"),
                          tr("Enter an email address to be associated with all files downloaded from this FTP server. This email "
                             "address can be used later in the flow to send notification emails about downloaded files."))}})
{
}

QString FtpReceivePage::errorIn(const Entry &entry) const
{
    const QString host = hostAndFolder(entry.value(u"Server"_s)).first;
    if (host.isEmpty())
        return tr("Enter the name or IP address of the FTP server.");
    if (!ZECore::isAcceptable(ZECore::URLValidator(), host))
        return tr("'%1' is not a server name or IP address. The port has a field of its own.").arg(host);
    if (entry.value(u"Port"_s).toUShort() == 0)
        return tr("The port of '%1' must be a number from 1 to 65535.").arg(host);
    if (!ZECore::isAcceptable(ZECore::EmailsValidator(), entry.value(u"Client"_s)))
        return tr("The client email address of '%1' is not valid.").arg(host);
    return {};
}

ReceivePage::Texts FtpReceivePage::summaryTexts() const
{
    return {tr("- You have not specified any FTP servers"), tr("- You have specified %1 FTP server(s):")};
}

FlowBuilder::Fields FtpReceivePage::fieldsOf(const Entry &entry) const
{
    const auto [host, folder] = hostAndFolder(entry.value(u"Server"_s));
    const QString name = entry.value(u"Name"_s);
    const QString client = entry.value(u"Client"_s);
    FlowBuilder::Fields fields{
        {XMLKey::NAME, name.isEmpty() ? tr("Receive from FTP") : name},
        {XMLKey::FTPSERVER, host},
        {XMLKey::FTPPORT, entry.value(u"Port"_s).trimmed()},
        {XMLKey::FTPPASSIVE, entry.value(u"Passive"_s)},
        {XMLKey::FTPLOGIN, entry.value(u"User"_s)},
        {XMLKey::FTPPASSWORD, entry.value(u"Password"_s)},
        {XMLKey::FTPDIRECTORY, GuiLib::storedRemotePath(folder)},
        {XMLKey::SUBFOLDERLEVELS, entry.value(u"JobFolders"_s) == XMLValues::YES ? u"0"_s : QString::number(allSubfolderLevels)},
        {XMLKey::ALLOWCLEANUP, XMLValues::YES}};
    if (!client.isEmpty())
        fields.insert(XMLKey::EMAILINFO,
                      XMLValueProcessor::generateXMLValue(
                          XMLValues::EDITOR_MAPEINFOEDIT,
                          QList<ZECore::EmailInfo>{
                              {.addresses = ZECore::splitAddresses(client),
                               .bodyText = tr("Notification: file received from ftp \"%1\".").arg(name.isEmpty() ? host : name),
                               .key = u"<all>"_s}}));
    return fields;
}

std::function<ReceivePage::Outcome()> FtpReceivePage::testOf(const Entry &entry) const
{
    return [entry] {
        ZECore::FtpManager server;
        server.setPassive(entry.value(u"Passive"_s) == XMLValues::YES);
        if (!server.connectToHost(hostAndFolder(entry.value(u"Server"_s)).first, entry.value(u"Port"_s).toUShort()))
            return Outcome::NoConnection;
        if (server.login(entry.value(u"User"_s), entry.value(u"Password"_s)))
            return Outcome::Connected;
        return server.hasAnswered() ? Outcome::LoginRefused : Outcome::NoConnection;
    };
}

MailReceivePage::MailReceivePage()
    : ReceivePage(tr("Receive files through email"),
                  tr("%1 can download files from one or more email accounts for you. To use this feature, add one or more email "
                     "accounts using the \"Add\" button. If you do not want to use email, simply click \"Next >\" to move to the "
                     "next step.")
                      .arg(EnvManager::displayName()),
                  tr("Email accounts"),
                  {{.label = tr("What email account do you want to check?"), .kind = EntryField::Heading},
                   {.key = u"Server"_s,
                    .label = tr("Incoming mail server"),
                    .toolTip = fieldHelp(
                        tr("Incoming mail server"),
                        tr("Enter the name or IP address of the incoming email (POP3) server. Example: pop.example.com"))},
                   {.key = u"Name"_s,
                    .label = tr("Display server as"),
                    .toolTip = fieldHelp(tr("User-friendly mail account name"),
                                         tr("Enter a short descriptive name for this email account. This name will be used in "
                                            "the flow created by the flow wizard as the name of the mail element."))},
                   {.key = u"User"_s,
                    .label = tr("User name"),
                    .toolTip = fieldHelp(tr("Login on the mail server"), tr("Fill in the user name for the email server.")),
                    .isListed = true},
                   {.key = u"Password"_s,
                    .label = tr("Password"),
                    .kind = EntryField::Secret,
                    .toolTip = fieldHelp(tr("Login on the mail server"), tr("Fill in the password for the email server."))}})
{
}

QString MailReceivePage::errorIn(const Entry &entry) const
{
    const QString server = entry.value(u"Server"_s).trimmed();
    if (server.isEmpty())
        return tr("Enter the name or IP address of the incoming mail server.");
    if (!ZECore::isAcceptable(ZECore::MailServerValidator(), server))
        return tr("'%1' is not a server name or IP address.").arg(server);
    const QString user = entry.value(u"User"_s);
    if (user.isEmpty())
        return tr("Enter the user name for '%1'.").arg(server);
    // An account is stored as "login;password".
    return user.contains(u';') ? tr("A user name cannot contain a semicolon.") : QString();
}

ReceivePage::Texts MailReceivePage::summaryTexts() const
{
    return {tr("- You have not specified any email servers"), tr("- You have specified %1 email server(s):")};
}

FlowBuilder::Fields MailReceivePage::fieldsOf(const Entry &entry) const
{
    const QString name = entry.value(u"Name"_s);
    const QString account = entry.value(u"User"_s) + u';' + entry.value(u"Password"_s);
    return {{XMLKey::NAME, name.isEmpty() ? tr("Receive from email") : name},
            {XMLKey::POP3SERVER, entry.value(u"Server"_s).trimmed()},
            {XMLKey::POP3ACCOUNTS, XMLValueProcessor::generateXMLValue(XMLValues::EDITOR_ACCOUNTSDEF, QStringList(account))}};
}

std::function<ReceivePage::Outcome()> MailReceivePage::testOf(const Entry &entry) const
{
    return [entry] {
        const auto mailbox = ZECore::MailProtocolManager::create(XMLValues::POP3);
        const bool connected = mailbox && mailbox->connectToHost({.server = entry.value(u"Server"_s).trimmed(),
                                                                  .login = entry.value(u"User"_s),
                                                                  .password = entry.value(u"Password"_s),
                                                                  .leaveOriginals = true},
                                                                 {});
        if (connected)
            mailbox->disconnectFromHost();
        return connected ? Outcome::Connected : Outcome::NoConnection;
    };
}

} // namespace Pictora
