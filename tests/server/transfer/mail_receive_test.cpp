/*
 * Checks the receiving of mail in two ways. The tests with the fixture run a whole server process
 * against mail servers whose mailboxes are folders with one file for each message, and compare
 * mailbox and output. The others run MailPoll directly in the test's own process, most of them
 * twice with the same state, to count how often a problem is told. There the ElementProblems
 * instance is shared by all tests, so those that check or leave problems reset their flow at the
 * end.
 */
#include "corekit/files/file_handler.h"
#include "corekit/files/job_name.h"
#include "corekit/test_server.h"
#include "corekit/values/value_document.h"
#include "server/settings/settings_values.h"
#include "server/support/flow_maker.h"
#include "server/support/server_process.h"
#include "server/transfer/mail_poll.h"
#include "server/watch/silent_sites.h"
#include "support/disk_shortage.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>

using namespace Qt::StringLiterals;

using namespace ZECore;

namespace {

// Builds a multipart mail with a text part and one part for each name; an empty list leaves just
// the text. The content is "content of " and the name, and the line break before the next boundary
// does not count, so a.pdf has 16 bytes. Names go in unescaped and must not hold a quotation mark.
QByteArray mailWith(const QByteArray &subject, const QList<QByteArray> &attachments)
{
    QByteArray mail = "From: Anna <anna@acme.example>\r\nSubject: " + subject +
                      "\r\nMIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=cut\r\n\r\n"
                      "--cut\r\nContent-Type: text/plain\r\n\r\nPlease print.\r\n";
    for (const QByteArray &name : attachments)
        mail += "--cut\r\nContent-Type: application/pdf\r\nContent-Disposition: attachment; filename=\"" + name +
                "\"\r\n\r\ncontent of " + name + "\r\n";
    return mail + "--cut--\r\n";
}

} // namespace

// Flows "receiver -> archive Out", each with a mailbox of its own.
class MailReceiving : public testing::Test
{
protected:
    void addFlow(const QString &name, const QString &protocol, const Fields &fields, const Fields &outFields = {},
                 const QString &moreAccounts = {})
    {
        const QString id = QString::number(m_ids.size() + 1);
        QDir().mkpath(box(name));
        // The first four letters in lower case give the server its protocol: "IMAP4" becomes
        // "imap" and "POP3" becomes "pop3". The mailbox folder is made beforehand.
        m_servers.push_back(
            std::make_unique<TestServer>("mail/mail_server.py", QStringList{protocol.left(4).toLower(), box(name)}));
        FlowMaker maker(id, name);
        FlowObject receiver = maker.element("MailReceive", name);
        const FlowObject out = maker.element("ArchiveHierarchy", "Out", outOf(name));
        setFields(receiver, Fields{
                                {"ServerType", protocol},
                                {"POP3Server", u"127.0.0.1:%1"_s.arg(m_servers.back()->port)},
                                {"UseSecurePasswordVerification", "Yes"},
                            } + fields);
        // The accounts are given as XML, each as login and password with a semicolon between them.
        // moreAccounts is put in as it is, so callers pass complete Value elements.
        receiver.createField("POP3Accounts")
            .setValue("<ValueDescription Type=\"accountsdef\"><Value>anna;secret</Value>" + moreAccounts + "</ValueDescription>",
                      true);
        setFields(out, outFields);
        maker.connect(receiver, out);
        ASSERT_TRUE(maker.save(m_server.dataFolder("flows")));
        m_ids << id;
        m_server.reactivate(m_ids.join(';'));
    }

    QString outOf(const QString &flow) const { return m_server.root() + "/out/" + flow; }
    QString box(const QString &flow) const { return m_mails.path() + '/' + flow; }
    QStringList messages(const QString &flow) const { return QDir(box(flow)).entryList(QDir::Files); }

    // Members are destroyed from the last to the first: the server process ends before the mail
    // servers it talks to, and these before the folder with their mailboxes.
    QTemporaryDir m_mails;
    std::vector<std::unique_ptr<TestServer>> m_servers;
    ServerProcess m_server;
    QStringList m_ids;
};

TEST_F(MailReceiving, AttachmentsAndTextsBecomeJobsAndABadMailBlocksNobody)
{
    const Fields strip{{"StripUnikName", "Yes"}};
    addFlow("Taken", "POP3",
            {{"InjectMessageAsFile", "If no attachments"}, {"AttachHierarchyInfo", "Yes"}, {"BaseOn", "Sender's email address"}},
            strip);
    addFlow("Left", "IMAP4", {{"LeaveOriginals", "Yes"}}, strip);
    // Without any header this can't be read as a mail. It lies before the others, so it would hold
    // them up if a bad message ended the check.
    writeFile(box("Taken") + "/1", "\r\n\r\n");
    writeFile(box("Taken") + "/2", mailWith("Two files", {"a.pdf", ".pdf"}));
    writeFile(box("Taken") + "/2 too", mailWith("The server takes it for the other", {"c.pdf"}));
    writeFile(box("Taken") + "/3", mailWith("...Hello: there", {}));
    writeFile(box("Left") + "/1", mailWith("One file", {"c.pdf"}));
    ASSERT_TRUE(m_server.start());

    // The sender's address makes the folder. A name that begins with a dot gets an underscore in
    // front, and the colon of the subject becomes one: "...Hello: there" turns into "_...Hello_
    // there.txt". That mail has no attachment, so its text is the job.
    const QStringList expected{"anna@acme.example/_...Hello_ there.txt", "anna@acme.example/_.pdf", "anna@acme.example/a.pdf",
                               "anna@acme.example/c.pdf"};
    EXPECT_TRUE(waitFor([&] { return FileHandler::getFileList(outOf("Taken")) == expected && messages("Taken").size() == 1; }))
        << qPrintable(FileHandler::getFileList(outOf("Taken")).join('\n') + "\nin the mailbox:\n" + messages("Taken").join('\n'));
    EXPECT_EQ(FileHandler::readFile(outOf("Taken") + "/anna@acme.example/a.pdf").value_or(""), "content of a.pdf");
    EXPECT_EQ(messages("Taken"), QStringList{"1"}) << "what can't be read stays on the server";
    // The unreadable message is told by its place among the four in the mailbox.
    EXPECT_TRUE(waitFor([&] { return m_server.logHolds("is no mail (letter 1 of 4)"); }));
    EXPECT_TRUE(waitFor([&] { return FileHandler::getFileList(outOf("Left")) == QStringList{"c.pdf"}; }));
    EXPECT_TRUE(m_server.stop());

    // Were the first mail taken again, c.pdf would be back. The arrival of d.pdf shows that the
    // mailbox has been read after the restart.
    ASSERT_TRUE(QFile::remove(outOf("Left") + "/c.pdf"));
    writeFile(box("Left") + "/2", mailWith("Another", {"d.pdf"}));
    ASSERT_TRUE(m_server.start());
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("Left") + "/d.pdf"); }));
    EXPECT_FALSE(QFile::exists(outOf("Left") + "/c.pdf")) << "what stays on the server is taken once";
    EXPECT_TRUE(m_server.stop());
    EXPECT_EQ(messages("Left").size(), 2);

    // "Left" was added second, hence Flow_2. From now on originals are to go, and that includes
    // the two mails received earlier, which must be removed without becoming jobs again.
    ASSERT_TRUE(changeStoredFlow(m_server.dataFolder("flows") + "/Flow_2.xml", "Left", {{"LeaveOriginals", "No"}}));
    writeFile(box("Left") + "/3", mailWith("The last", {"e.pdf"}));
    ASSERT_TRUE(m_server.start());
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("Left") + "/e.pdf") && messages("Left").isEmpty(); }));
    EXPECT_FALSE(QFile::exists(outOf("Left") + "/c.pdf")) << "what was received before is only removed";
    EXPECT_TRUE(m_server.stop());
}

TEST_F(MailReceiving, AttachmentsWhoseNamesHadToBeChangedDoNotReplaceEachOther)
{
    // The mails have the same headers, and this server does not tell them apart.
    const QString flow = "Names without ids";
    addFlow(flow, "POP3", {}, {{"StripUnikName", "Yes"}, {"DuplicateLogic", "Overwrite"}});
    // With 260 characters the names are longer than the 255 bytes that common file systems allow.
    // They differ just behind these, so merely cutting off the end would make them equal.
    const QByteArray longName(260, 'x');
    const QList<QByteArray> names{"1:2.pdf", "1|2.pdf", longName + "1.pdf", longName + "2.pdf"};
    // The mailbox files are called 1 to 4, since the attachment names would partly be too long for
    // files. The search by value works because no name occurs twice.
    for (const QByteArray &name : names)
        writeFile(box(flow) + '/' + QString::number(names.indexOf(name) + 1), mailWith("Pages", {name}));
    ASSERT_TRUE(m_server.start());
    EXPECT_TRUE(waitFor([&] { return messages(flow).isEmpty(); }));
    EXPECT_TRUE(waitFor([&] { return FileHandler::getFileList(outOf(flow)).size() == names.size(); }))
        << qPrintable(FileHandler::getFileList(outOf(flow)).join('\n'));
    EXPECT_TRUE(m_server.stop());
}

TEST_F(MailReceiving, AnAccountForgetsNothingOfAnotherWhoseLoginBeginsLikeIts)
{
    // Both accounts read the same mailbox, so each mail has to arrive twice. Names keep their
    // prefix here, or the two jobs would collide. Keys of received mails begin with the login, as
    // in "anna/7/99", so a search for what begins with "anna/" would also hit those of
    // "anna/orders".
    addFlow("Left", "IMAP4", {{"LeaveOriginals", "Yes"}}, {{"StripUnikName", "No"}}, "<Value>anna/orders;secret</Value>");
    const auto countOf = [this](const QString &name) { return FileHandler::getFileList(outOf("Left")).filter(name).size(); };
    for (const QString name : {"1.pdf", "2.pdf"}) {
        writeFile(box("Left") + '/' + name.first(1), mailWith("One file", {name.toUtf8()}));
        ASSERT_TRUE(m_server.start());
        // Both accounts must be through before the stop, so that each has looked at the mailbox in
        // both rounds.
        EXPECT_TRUE(waitFor([&] { return countOf('_' + name) == 2; }));
        EXPECT_TRUE(m_server.stop());
    }
    // If one account had dropped the other's records in the second round, the first mail would
    // have come again and the count would be above 2.
    EXPECT_EQ(countOf("_1.pdf"), 2) << "each account has taken it once";
}

TEST_F(MailReceiving, TheExtraTextCanSayWhatHasCome)
{
    // The first variable reads the subject from the mail's own dataset, the second is the size of
    // the job. For the mail below this gives "Order: 16", the 16 being the length of "content of
    // a.pdf".
    const QString text = u"[Metadata.Text:Dataset=\"Email\",Model=\"XML\",Path=\"/Email/Subject\"]: [Job.Size]"_s;
    const QList<EmailInfo> forAll{{.addresses = {"acme"}, .bodyText = text, .key = "<all>"}};
    addFlow("Told", "POP3",
            {{"ExtraEmailInfo", "Yes"}, {"EmailInfo", XMLValueProcessor::generateXMLValue("mapeinfoedit", forAll)}});
    writeFile(box("Told") + "/1", mailWith("Order", {"a.pdf"}));
    ASSERT_TRUE(m_server.start());
    const QString tickets = m_server.dataFolder("tickets") + '/';
    // The names of the tickets are not known here, so each one is searched for the finished text.
    EXPECT_TRUE(waitFor([&] {
        return std::ranges::any_of(FileHandler::getFileList(tickets),
                                   [&](const QString &ticket) { return contentOf(tickets + ticket).contains("Order: 16"); });
    }));
    EXPECT_TRUE(m_server.stop());
}

// Sets up a receiver for the tests that poll directly. It keeps originals, so a message that fails
// is still in the mailbox at the second poll.
static FlowObject mailReceiver(FlowMaker &maker, const QString &protocol, const TestServer &server)
{
    FlowObject receiver = maker.element("MailReceive", "Left");
    setFields(receiver, {{"ServerType", protocol},
                         {"POP3Server", u"127.0.0.1:%1"_s.arg(server.port)},
                         {"UseSecurePasswordVerification", "Yes"},
                         {"LeaveOriginals", "Yes"}});
    receiver.createField("POP3Accounts")
        .setValue("<ValueDescription Type=\"accountsdef\"><Value>anna;secret</Value></ValueDescription>", true);
    return receiver;
}

// How many errors the log tells when the mailbox is looked at twice.
static int errorsOfTwoPolls(const FlowObject &receiver, const SettingsValues &settings,
                            const std::shared_ptr<LeaveOriginalsList> &originals = nullptr)
{
    // Counts the records of type Error and drops all others, so warnings or notes do not disturb
    // the numbers that the tests expect.
    struct ErrorCount : ILogInterface
    {
        QString moduleName() const override { return {}; }
        LogMessage lastRecord() const override { return {}; }
        void attach(std::shared_ptr<ILogInterface>) override {}
        void write(const LogMessage &message, LogWeight) override { errors += message.type == LogType::Error; }
        int errors = 0;
    };
    // These outlive the single poll on purpose. What the first poll notes in them is there for the
    // second, which can then keep quiet about the same trouble; with new objects each time it
    // would be told twice.
    SilentSites silentSites;
    QHash<QString, UnreadableMail> unreadable;
    ErrorCount log;
    for (int poll = 0; poll < 2; ++poll)
        MailPoll(receiver, settings, silentSites, originals, unreadable, log, {}).run();
    return log.errors;
}

TEST(MailPoll, AServerThatIsAwayForLongIsToldOnce)
{
    FlowMaker maker("1", "Orders");
    const FlowObject receiver = maker.element("MailReceive", "Orders");
    const QString account = XMLValueProcessor::generateXMLValue("accountsdef", QStringList{"anna;secret"});
    // Nothing is expected to listen on port 1, so each connection fails at once and no mail server
    // is needed.
    setFields(receiver, {{"POP3Server", "127.0.0.1:1"}, {"POP3Accounts", account}});
    EXPECT_EQ(errorsOfTwoPolls(receiver, {}), 1);
    EXPECT_EQ(ElementProblems::instance().all().size(), 1);
    // The instance lives as long as the test process. A problem left in it would be counted by a
    // later test that expects exactly one.
    ElementProblems::instance().resetFlow("1");
}

TEST(MailPoll, WhatIsMissingInTheSetUpOfEachMailboxIsToldOnce)
{
    FlowMaker maker("1", "Orders");
    const FlowObject receiver = maker.element("MailReceive", "Orders");
    // One account lacks the login, the other the password. Each gives one error at the first poll
    // and none at the second, hence 2 and not 4.
    const QString accounts = XMLValueProcessor::generateXMLValue("accountsdef", QStringList{";secret", "anna;"});
    setFields(receiver, {{"POP3Server", "127.0.0.1:1"}, {"POP3Accounts", accounts}});
    EXPECT_EQ(errorsOfTwoPolls(receiver, {}), 2);
    ElementProblems::instance().resetFlow("1");
}

TEST(MailPoll, AMessageThatIsTooLargeForTheDiskIsToldOnceAlsoWhenTheServerTellsNoSizes)
{
    const QTemporaryDir folder;
    writeFile(folder.filePath("box/1"), "Subject: Film\r\n\r\n");
    // Lasts to the end of the test, so both protocols and both polls meet the shortage.
    const DiskShortage shortage;
    for (const auto &[protocol, argument] : {std::pair("IMAP4", "imap"), std::pair("POP3", "pop3")}) {
        const TestServer server("mail/mail_server.py", {argument, folder.filePath("box")});
        FlowMaker maker("1", "Films");
        const FlowObject receiver = mailReceiver(maker, protocol, server);
        const auto originals = LeaveOriginalsList::create(folder.filePath("originals"), "box");
        SettingsValues settings;
        settings.temp = folder.path();
        EXPECT_EQ(errorsOfTwoPolls(receiver, settings, originals), 1) << protocol;
        // A message that was not received must not be recorded as if it were, or it would be
        // passed over once there is room again.
        EXPECT_TRUE(originals->getStoredFilesPath().isEmpty());
    }
}

TEST(MailPoll, AMessageThatCannotBecomeJobsIsToldOnce)
{
    const QTemporaryDir folder;
    // The mail is well formed, but 1001 attachments are more than is accepted from one message, so
    // it fails at becoming jobs and not at being read.
    writeFile(folder.filePath("box/1"), mailWith("Far too much", QList<QByteArray>(1001, "a.pdf")));
    const TestServer server("mail/mail_server.py", {"pop3", folder.filePath("box")});
    FlowMaker maker("1", "Orders");
    const FlowObject receiver = mailReceiver(maker, "POP3", server);
    const auto originals = LeaveOriginalsList::create(folder.filePath("originals"), "box");
    SettingsValues settings;
    settings.temp = folder.path();
    EXPECT_EQ(errorsOfTwoPolls(receiver, settings, originals), 1);
    EXPECT_EQ(ElementProblems::instance().all().size(), 1);
    ElementProblems::instance().resetFlow("1");
}

// It may look so while the disk with the mails is away. But what is given to new messages must be forgotten.
TEST(MailPoll, AMailboxThatLooksEmptyIsForgottenOnlyWhereKeysAreUsedAgain)
{
    const QTemporaryDir folder;
    QDir(folder.path()).mkdir("box");
    // For IMAP just "anna/7/100" has to go. This fits keys of login, UIDVALIDITY and UID: if 7 is
    // valid now and 100 is the next UID, a new message would get that very key and be taken for
    // one already received. 99 is used up, and 6 belongs to an earlier numbering. For POP3 nothing
    // may be kept.
    for (const auto &[protocol, kept] :
         {std::pair("IMAP4", QStringList{"anna/6/100", "anna/7/99"}), std::pair("POP3", QStringList())}) {
        const TestServer server("mail/mail_server.py", {QString(protocol).left(4).toLower(), folder.filePath("box")});
        FlowMaker maker("1", "Left");
        const FlowObject receiver = mailReceiver(maker, protocol, server);
        const auto originals = LeaveOriginalsList::create(folder.filePath("originals"), "box");
        // All three keys are added for each protocol, whatever the round before has left in the
        // folder.
        for (const char *key : {"anna/6/100", "anna/7/99", "anna/7/100"})
            originals->addFile(key, {}, 0);
        const SettingsValues settings;
        SilentSites silentSites;
        QHash<QString, UnreadableMail> unreadable;
        // A single poll of the empty mailbox is enough, since it is the record that counts here
        // and not the errors.
        MailPoll(receiver, settings, silentSites, originals, unreadable, Logging::instance(), {}).run();
        QStringList left = originals->getStoredFilesPath();
        // Sorted because the order in which the keys are stored is of no concern to this test.
        left.sort();
        EXPECT_EQ(left, kept) << protocol;
    }
}
