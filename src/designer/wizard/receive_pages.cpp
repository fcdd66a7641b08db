#include "designer/wizard/receive_pages.h"

#include "corekit/ftp/ftp_manager.h"
#include "corekit/mail/mail_protocol_manager.h"
#include "corekit/values/value_document.h"
#include "designer/properties/property_values.h"
#include "designer/widgets/await.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"

#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>
#include <QtConcurrentRun>

using namespace Qt::StringLiterals;
using GuiLib::EntryField;
using ZECore::EnvManager, ZECore::XMLValueProcessor;

namespace Pictora {

namespace {

constexpr int column = 75, step = 75; // where the receivers stand on the canvas

// "ftp://host/folder", as people type it.
std::pair<QString, QString> hostAndFolder(QString server)
{
    server.replace(u'\\', u'/');
    if (server.startsWith("ftp://"_L1, Qt::CaseInsensitive))
        server.remove(0, 6);
    while (server.endsWith(u'/'))
        server.chop(1);
    const qsizetype end = server.indexOf(u'/');
    return end < 0 ? std::pair(server, u"/"_s) : std::pair(server.left(end), server.mid(end));
}

} // namespace

ReceivePage::ReceivePage(const QString &heading, const QString &explanation, const QList<EntryField> &fields)
    : WizardPage(heading, explanation), m_entries(new GuiLib::EntryList(fields, {})),
      m_test(new QPushButton(tr("Test connection"))), m_outcome(new QLabel)
{
    m_outcome->setTextFormat(Qt::PlainText);
    m_outcome->setWordWrap(true);
    m_outcome->setObjectName(u"outcome"_s);
    m_test->setAutoDefault(false);
    m_test->setEnabled(false);
    auto *row = new QHBoxLayout;
    row->addWidget(m_outcome, 1);
    row->addWidget(m_test);
    content()->addWidget(m_entries, 1);
    content()->addLayout(row);
    connect(m_entries, &GuiLib::EntryList::changed, this, [this] { m_outcome->clear(); });
    connect(m_entries, &GuiLib::EntryList::currentChanged, this,
            [this] { m_test->setEnabled(!m_entries->current().value(u"Server"_s).isEmpty()); });
    connect(m_test, &QPushButton::clicked, this, &ReceivePage::test);
}

QFuture<void> ReceivePage::test()
{
    const QString server = m_entries->current().value(u"Server"_s);
    m_test->setEnabled(false);
    m_outcome->setText(tr("Connecting to %1...").arg(server));
    const auto connected = co_await QtConcurrent::run(testOf(m_entries->current()));
    m_outcome->setText(
        (connected == true ? tr("Connection established with server %1") : tr("Cannot establish connection with server %1"))
            .arg(server));
    m_test->setEnabled(true);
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
        const int place = step * (int(draft.receivers.size()) + 1);
        draft.receivers << draft.builder.add(elementType(), {column, place}, fields);
    };
    if (!wasSeen())
        return add({});
    for (const Entry &entry : m_entries->entries())
        add(fieldsOf(entry));
}

FtpReceivePage::FtpReceivePage()
    : ReceivePage(tr("Receive files from FTP"),
                  tr("%1 can download files from one or more FTP servers for you. To use this feature, add one or more FTP "
                     "servers using the \"Add\" button. If you do not want to use FTP, simply click \"Next >\" to move to the "
                     "next step.")
                      .arg(EnvManager::displayName()),
                  {{u"Server"_s, tr("FTP server and directory")},
                   {u"Name"_s, tr("Display server as")},
                   {u"User"_s, tr("User name")},
                   {u"Password"_s, tr("Password"), EntryField::Secret},
                   {.key = u"Port"_s, .label = tr("Port"), .initial = u"21"_s},
                   {.key = u"Passive"_s, .label = tr("Passive mode"), .kind = EntryField::Check, .initial = u"Yes"_s},
                   {.key = u"JobFolders"_s,
                    .label = tr("This FTP server may contain job folders as well as regular files"),
                    .kind = EntryField::Check,
                    .initial = u"No"_s},
                   {u"Client"_s, tr("Client email address")}})
{
}

ReceivePage::Texts FtpReceivePage::summaryTexts() const
{
    return {tr("- You have not specified any FTP servers"), tr("- You have specified %1 FTP server(s):")};
}

FlowBuilder::Fields FtpReceivePage::fieldsOf(const Entry &entry) const
{
    const auto [host, folder] = hostAndFolder(entry.value(u"Server"_s));
    const QString name = entry.value(u"Name"_s), client = entry.value(u"Client"_s);
    FlowBuilder::Fields fields{{u"Name"_s, name.isEmpty() ? tr("Receive from FTP") : name},
                               {u"FTPServer"_s, host},
                               {u"FTPPort"_s, entry.value(u"Port"_s)},
                               {u"FTPPassive"_s, entry.value(u"Passive"_s)},
                               {u"FTPLogin"_s, entry.value(u"User"_s)},
                               {u"FTPPassword"_s, entry.value(u"Password"_s)},
                               {u"FTPDirectory"_s, GuiLib::storedRemotePath(folder)},
                               {u"SubfolderLevels"_s, entry.value(u"JobFolders"_s) == "Yes"_L1 ? u"0"_s : u"99"_s},
                               {u"AllowCleanup"_s, u"Yes"_s}};
    if (!client.isEmpty())
        fields.insert(u"EmailInfo"_s,
                      XMLValueProcessor::generateXMLValue(
                          u"mapeinfoedit"_s,
                          QList<ZECore::EmailInfo>{
                              {.addresses = ZECore::splitAddresses(client),
                               .bodyText = tr("Notification: file received from ftp \"%1\".").arg(name.isEmpty() ? host : name),
                               .key = u"<all>"_s}}));
    return fields;
}

std::function<bool()> FtpReceivePage::testOf(const Entry &entry) const
{
    return [entry] {
        ZECore::FtpManager server;
        server.setPassive(entry.value(u"Passive"_s) == "Yes"_L1);
        return server.connectToHost(hostAndFolder(entry.value(u"Server"_s)).first, entry.value(u"Port"_s).toUShort()) &&
               server.login(entry.value(u"User"_s), entry.value(u"Password"_s));
    };
}

MailReceivePage::MailReceivePage()
    : ReceivePage(tr("Receive files through email"),
                  tr("%1 can download files from one or more email accounts for you. To use this feature, add one or more email "
                     "accounts using the \"Add\" button. If you do not want to use email, simply click \"Next >\" to move to the "
                     "next step.")
                      .arg(EnvManager::displayName()),
                  {{u"Server"_s, tr("Incoming mail server")},
                   {u"Name"_s, tr("Display server as")},
                   {u"User"_s, tr("User name")},
                   {u"Password"_s, tr("Password"), EntryField::Secret}})
{
}

ReceivePage::Texts MailReceivePage::summaryTexts() const
{
    return {tr("- You have not specified any email servers"), tr("- You have specified %1 email server(s):")};
}

FlowBuilder::Fields MailReceivePage::fieldsOf(const Entry &entry) const
{
    const QString name = entry.value(u"Name"_s), account = entry.value(u"User"_s) + u';' + entry.value(u"Password"_s);
    return {{u"Name"_s, name.isEmpty() ? tr("Receive from email") : name},
            {u"POP3Server"_s, entry.value(u"Server"_s)},
            {u"POP3Accounts"_s, XMLValueProcessor::generateXMLValue(u"accountsdef"_s, QStringList(account))}};
}

std::function<bool()> MailReceivePage::testOf(const Entry &entry) const
{
    return [entry] {
        const auto mailbox = ZECore::MailProtocolManager::create(u"POP3"_s);
        const bool connected = mailbox && mailbox->connectToHost({.server = entry.value(u"Server"_s),
                                                                  .login = entry.value(u"User"_s),
                                                                  .password = entry.value(u"Password"_s),
                                                                  .leaveOriginals = true},
                                                                 {});
        if (connected)
            mailbox->disconnectFromHost();
        return connected;
    };
}

} // namespace Pictora
