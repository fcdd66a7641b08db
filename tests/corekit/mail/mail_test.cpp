/*
 * Runs the outgoing mailer and the POP3 and IMAP clients against a scripted server on this
 * computer and checks the result on both sides; address lists are tested without one. The tests
 * start mail/mail_server.py through TestServer with a protocol and a folder, then connect to its
 * port. For smtp the folder receives the recorded session as sent-1; for a mailbox its files are
 * the messages, so a deletion shows as a file that has gone. A third argument or a special folder
 * name goes with the odd behaviour under test. What was deleted is checked after
 * disconnectFromHost().
 */
#include "corekit/mail/file_mailer_manager.h"
#include "corekit/mail/mail_addresses.h"
#include "corekit/mail/mail_protocol_manager.h"
#include "corekit/mail/mail_reader.h"
#include "corekit/test_server.h"
#include "corekit/text/name_text.h"
#include "support/disk_shortage.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include <sched.h>
#include <unistd.h>

#include <thread>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

using namespace ZECore;

namespace {

// A mailbox login takes host and port in one string, while the mailer gets them as two arguments.
// The port is that of the running server, which must therefore be started first.
QString serverAt(const TestServer &server)
{
    return u"127.0.0.1:%1"_s.arg(server.port);
}

} // namespace

TEST(FileMailer, WhatItSendsReadsBackAsItWas)
{
    QTemporaryDir sent;
    QTemporaryDir dir;
    const TestServer server("mail/mail_server.py", {"smtp", sent.path()});
    // A line with a single dot ends a mail in SMTP. If the attachment went out unencoded, the
    // server would stop there and "end" would be lost.
    const QByteArray content = QByteArray(100000, 'x') + "\r\n.\r\nend";
    writeFile(dir.filePath("a.bin"), content);
    writeFile(dir.filePath("logo.png"), "picture");
    writeFile(dir.filePath("order.eml"), "Subject: Order");
    FileMailerManager mailer;
    // The sender names two mailboxes. The envelope below must carry the second, with its domain in
    // the ASCII form that SMTP commands need, while the reader is shown the separate name "Die
    // Bühne".
    ASSERT_TRUE(mailer.connectToHost("127.0.0.1", "anna", "secret", u"Eve <evil@x.example>, a.pdf <press@bühne.example>"_qs,
                                     u"Die Bühne"_qs, true, server.port, true, false))
        << mailer.getLastError();
    FileMailerSendParams mail{.subject = u"Prüfung\r\nBcc: evil@x"_qs,
                              .to = u"\"Müller, Jörg\" <j@x.example>; b@x.example"_qs,
                              .body = u"<p>Schöne <img src=\"logo.png\">Grüße</p>"_qs,
                              .plainAlternative = u"Schöne\rGrüße\r\nJörg"_qs,
                              .html = true,
                              .bcc = "hidden@x.example, J@x.example",
                              .attachmentPaths = {dir.filePath("a.bin"), dir.filePath("order.eml")},
                              .attachmentNames = {u"Prospekt  für Köln.pdf"_qs},
                              .embeddedImages = {dir.filePath("logo.png")}};
    ASSERT_TRUE(mailer.send(mail)) << mailer.getLastError();

    // The recording starts with the commands of the session, and the mail itself follows the last
    // RCPT TO line.
    const QByteArray message = contentOf(sent.filePath("sent-1"));
    for (const char *line : {"MAIL FROM:<press@xn--bhne-0ra.example>", "RCPT TO:<j@x.example>", "RCPT TO:<b@x.example>",
                             "RCPT TO:<hidden@x.example>"})
        EXPECT_TRUE(message.contains(line)) << line;
    EXPECT_EQ(message.count("RCPT TO"), 3) << "each gets one mail";
    EXPECT_EQ(message.count("hidden"), 1) << "no header names him";
    EXPECT_FALSE(message.contains("\nBcc"));
    EXPECT_FALSE(message.contains("=0A")) << "a line break is no character of the text";
    EXPECT_FALSE(message.contains("message/rfc822")) << "readers would take the encoded bytes for the attached mail";

    // Cuts off the commands to leave the bare mail. The match begins with the line feed before the
    // last RCPT TO, so the inner + 1 steps over it; otherwise the search would find that same line
    // feed and the command would stay in the mail. The outer + 1 skips the end of the command
    // line.
    writeFile(dir.filePath("mail"), message.mid(message.indexOf('\n', message.lastIndexOf("\nRCPT TO") + 1) + 1));
    MailProblem problem;
    const auto read = readMail(dir.filePath("mail"), dir.path(), problem);
    ASSERT_TRUE(read) << problem.text;
    EXPECT_EQ(read->data.subject, u"Prüfung Bcc: evil@x"_qs);
    EXPECT_TRUE(read->data.from.contains(u"Die Bühne"_qs)) << read->data.from;
    EXPECT_EQ(read->data.text, u"Schöne\nGrüße\nJörg"_qs);
    EXPECT_TRUE(read->isAutomatic) << "nobody's out-of-office notice may answer it";
    // The two attachments count, but the embedded logo does not.
    ASSERT_EQ(read->files.size(), 2);
    EXPECT_EQ(read->files.first().name, u"Prospekt  für Köln.pdf"_qs);
    EXPECT_EQ(contentOf(read->files.first().path), content);

    mail.to = "nobody@x.example";
    EXPECT_FALSE(mailer.send(mail));
    EXPECT_TRUE(mailer.getLastError().contains("550")) << mailer.getLastError();
    // Both addresses are refused, the second with 550 as seen above. The error has to be that of
    // the first, with its answer of several lines joined into one. The two Bcc addresses are still
    // in the mail, yet nobody counts as reached.
    mail.to = "unwanted@x.example, nobody@x.example";
    EXPECT_FALSE(mailer.send(mail));
    EXPECT_EQ(mailer.getLastError(), "The server has refused the request (552-mailbox full see x.example)");
    EXPECT_TRUE(mailer.reached().isEmpty());
    // The list covers both To and both Bcc addresses, one of them in other capitals. No recipient
    // is left, so send() succeeds although the server would still refuse two of them.
    mail.reached = QStringList{"Unwanted@x.example", "nobody@x.example", "hidden@x.example", "j@x.example"};
    EXPECT_TRUE(mailer.send(mail)) << "nobody on the list lacks it any more";
    mail.reached.clear();
    mail.to = "b@x.example";
    writeFile(dir.filePath("film.mov"));
    // Resizing makes a file of 2^40 bytes, 1 TiB, without writing its content, so it takes hardly
    // any space where the file system allows holes. Transferring it would take far too long for a
    // test.
    ASSERT_TRUE(QFile::resize(dir.filePath("film.mov"), 1LL << 40));
    mail.attachmentPaths = {dir.filePath("film.mov")};
    EXPECT_FALSE(mailer.send(mail)) << "the server refuses it before it comes";
    EXPECT_TRUE(mailer.getLastError().contains("552")) << mailer.getLastError();
    const QString unreadable = "/sys/class/net/lo/speed"; // It can be opened, and has a size.
    // The first path fails on opening, the second only when it is read. In both cases the user
    // must learn from the error which file it was.
    for (const QString &path : {dir.filePath("missing"), unreadable}) {
        mail.attachmentPaths = {path};
        EXPECT_FALSE(mailer.send(mail)) << path;
        EXPECT_TRUE(mailer.getLastError().contains(path)) << mailer.getLastError();
    }
    mail.attachmentPaths.clear();
    // The connection ends before the server has confirmed the mail. Without that confirmation it
    // must not count as sent.
    mail.subject = "unconfirmed.pdf";
    EXPECT_FALSE(mailer.send(mail));
    EXPECT_EQ(mailer.getLastError(), "The mail server has closed the connection");
}

TEST(FileMailer, AnAbortDoesNotWaitForAServerThatHasFallenSilent)
{
    const QTemporaryDir sent;
    const TestServer server("mail/mail_server.py", {"smtp", sent.path()});
    // The clock starts outside the block and is read behind it, so the time that the destructors
    // of the thread and the mailer take counts too.
    const auto began = std::chrono::steady_clock::now();
    {
        FileMailerManager mailer;
        ASSERT_TRUE(mailer.connectToHost("127.0.0.1", "anna", "secret", {}, {}, true, server.port, true, false));
        // abort() comes from a second thread while send() is blocked in this one. The thread is
        // declared after the mailer and is therefore joined before the mailer is destroyed.
        const std::jthread user([&] {
            std::this_thread::sleep_for(500ms);
            mailer.abort();
        });
        EXPECT_FALSE(mailer.send({.subject = "unanswered", .to = "a@x.example"}));
    }
    EXPECT_LT(std::chrono::steady_clock::now() - began, 20s);
}

TEST(FileMailer, AMailThatHasArrivedDoesNotWaitForTheGoodbye)
{
    const QTemporaryDir sent;
    const TestServer server("mail/mail_server.py", {"smtp", sent.path(), "rude"});
    FileMailerManager mailer;
    ASSERT_TRUE(mailer.connectToHost("127.0.0.1", "anna", "secret", {}, {}, true, server.port, true, false));
    ASSERT_TRUE(mailer.send({.to = "a@x.example"})) << mailer.getLastError();
    // Measured from here, the time is that of the goodbye alone. The mail has already been
    // accepted, so there is nothing left worth a long wait.
    const auto began = std::chrono::steady_clock::now();
    mailer.disconnectFromHost();
    EXPECT_LT(std::chrono::steady_clock::now() - began, 20s);
}

TEST(FileMailer, NeverSendsAReadablePasswordWhenItMustBeSecure)
{
    QTemporaryDir sent;
    const TestServer server("mail/mail_server.py", {"smtp", sent.path(), "plain"});
    FileMailerManager mailer;
    // The last two arguments are the demands on security: the first forbids a readable password,
    // the second insists on an encrypted connection. Each of them alone must make the login fail
    // here, and only without both may it succeed.
    EXPECT_FALSE(mailer.connectToHost("127.0.0.1", "anna", "secret", {}, {}, true, server.port, true, false));
    EXPECT_TRUE(mailer.getLastError().contains("CRAM-MD5 authentication: ")) << mailer.getLastError();
    EXPECT_FALSE(mailer.connectToHost("127.0.0.1", "anna", "secret", {}, {}, true, server.port, false, true))
        << "the server offers no encryption";
    EXPECT_TRUE(mailer.connectToHost("127.0.0.1", "anna", "secret", {}, {}, true, server.port, false, false))
        << mailer.getLastError();
    // The same mailer goes on to another server without a disconnect in between, so connecting
    // must replace the old connection.
    const TestServer other("mail/mail_server.py", {"smtp", sent.path(), "hashed"});
    EXPECT_TRUE(mailer.connectToHost("127.0.0.1", "anna", "secret", {}, {}, true, other.port, false, false))
        << mailer.getLastError();
    // After an abort, send() must fail and not quietly connect again.
    mailer.abort();
    EXPECT_FALSE(mailer.send({.to = "a@x"}));
}

TEST(FileMailer, TellsTheServerTheDomainOfThisComputer)
{
    const QTemporaryDir sent;
    const TestServer server("mail/mail_server.py", {"smtp", sent.path()});
    bool hasName = false;
    std::jthread press([&] { // The name is that of this thread alone.
        constexpr std::string_view name = "press.x.example";
        // The order matters: sethostname() runs only if unshare() has given this thread a name
        // space of its own. Otherwise a test run as root would rename the whole computer.
        hasName = ::unshare(CLONE_NEWUTS) == 0 && ::sethostname(name.data(), name.size()) == 0;
        FileMailerManager mailer;
        EXPECT_TRUE(mailer.connectToHost("127.0.0.1", "anna", "secret", {}, {}, true, server.port, false, false));
        EXPECT_TRUE(mailer.send({.to = "a@x.example"})) << mailer.getLastError();
    });
    // hasName is written by the other thread without a lock, so it may be read only after the
    // join.
    press.join();
    // Sending has been checked by now even without root; just the name in the greeting remains
    // untested.
    if (!hasName)
        GTEST_SKIP() << "only root can give the computer another name";
    EXPECT_TRUE(contentOf(sent.filePath("sent-1")).startsWith("EHLO press.x.example\n"));
}

TEST(FileMailer, FindsAServerByItsIPv6Address)
{
    const QTemporaryDir folder;
    const TestServer server("mail/mail_server.py", {"smtp", folder.path()});
    FileMailerManager mailer;
    // This is the IPv4 address in IPv6 notation, so the server need not listen on IPv6. Its colons
    // must not be mistaken for the start of a port.
    EXPECT_TRUE(mailer.connectToHost("::ffff:127.0.0.1", "anna", "secret", {}, {}, true, server.port, false, false))
        << mailer.getLastError();
}

TEST(MailAddresses, ListsAreTakenApartAndWrittenSafely)
{
    // Commas, semicolons and line breaks separate entries, but not the comma within quotes. The
    // semicolon at the end adds no empty entry, which leaves four.
    const auto list = parseMailAddresses("a@x, Anna <b@x>;\"C, D\" <c@x>\r\n\n d@x ;");
    ASSERT_EQ(list.size(), 4);
    EXPECT_EQ(list[2].name, "C, D");
    EXPECT_EQ(list[3].address, "d@x");
    // Line breaks and blanks vanish from an address, so it cannot begin a header of its own. The
    // break in the result is the formatter's: the blank after it marks a continued header line.
    EXPECT_EQ(formatMailAddresses({{"Anna", "b@x"}, {{}, "c@x\r\nSubject: y"}}), "\"Anna\" <b@x>,\r\n c@xSubject:y");
    // An encoded word in a header may have 75 characters at most, and this text has 60 * 7 - 1 =
    // 419 bytes in UTF-8, so it needs several. No cut may split the four bytes of the clef or its
    // two UTF-16 units, and the blanks must survive.
    const QString longText = QString(u"ä𝄞 "_qs).repeated(60).trimmed();
    EXPECT_EQ(decodeMailHeaderText(encodeMailHeader(longText)), longText);
    for (const MailAddress &entry : parseMailAddresses("\"a@x>\r\nRCPT TO:<evil@y>\r\nNOOP \"@x"))
        EXPECT_FALSE(entry.address.contains('\n') || entry.address.contains(' ')) << entry.address;
}

// The parameter is the protocol name for MailProtocolManager::create(). Its first four letters in
// lower case are the server's argument: "POP3" becomes "pop3" and "IMAP4" becomes "imap".
class MailboxTest : public testing::TestWithParam<const char *>
{
};

TEST_P(MailboxTest, MessagesComeWholeAndGoWhenDeleted)
{
    QTemporaryDir box;
    QTemporaryDir dir;
    // POP3 doubles a dot at the start of a line and ends a message with a line of one dot. The
    // reader must undo the first and not take the dot between bare line feeds for the second. The
    // long line has no break in 3,000,000 bytes.
    const QByteArray first = "Subject: one\r\n\r\n.dot\r\n..\r\na\n.\nb\r\n" + QByteArray(3'000'000, 'x') + "\r\n";
    // The body looks like an IMAP answer that announces a literal, so the reader has to go by the
    // announced length and not by the text.
    const QByteArray second = "Subject: two\r\n\r\nN4 OK {5}\r\n";
    writeFile(box.filePath("1"), first);
    writeFile(box.filePath("2"), second);
    const TestServer server("mail/mail_server.py", {QString(GetParam()).left(4).toLower(), box.path()});
    const auto mailbox = MailProtocolManager::create(GetParam());
    ASSERT_TRUE(mailbox);
    MailboxLogin login{.server = serverAt(server), .login = "anna", .password = "wrong"};
    // The empty second argument is a stop token that never asks for a stop. The same object must
    // be able to log in after this failure.
    EXPECT_FALSE(mailbox->connectToHost(login, {}));
    EXPECT_FALSE(mailbox->getLastError().isEmpty());
    login.password = "secret";
    login.securePasswordVerification = true;
    ASSERT_TRUE(mailbox->connectToHost(login, {})) << mailbox->getLastError();
    ASSERT_EQ(mailbox->getMessageCount(), 2);
    const QString key = mailbox->getMessageKey(2);
    EXPECT_TRUE(key.startsWith("anna/") && key != mailbox->getMessageKey(1)) << key;
    ASSERT_TRUE(mailbox->fetchMessage(1, dir.filePath("a"))) << mailbox->getLastError();
    EXPECT_EQ(contentOf(dir.filePath("a")), first);
    // Message 2 keeps its number after this, as the fetches below rely on it.
    EXPECT_TRUE(mailbox->deleteMessage(1));
    ASSERT_TRUE(QFile::link("/dev/full", dir.filePath("full")));
    // Writing to /dev/full always fails for lack of space. The connection has to stay usable, with
    // no rest of this message taken for the answer to a later command.
    EXPECT_FALSE(mailbox->fetchMessage(2, dir.filePath("full"))) << "a full disk";
    {
        // The shortage lasts as long as this object, so the same fetch can succeed right after the
        // block.
        const DiskShortage shortage;
        EXPECT_FALSE(mailbox->fetchMessage(2, dir.filePath("b"))) << "what is left belongs to the flows";
    }
    ASSERT_TRUE(mailbox->fetchMessage(2, dir.filePath("b"))) << mailbox->getLastError();
    EXPECT_EQ(contentOf(dir.filePath("b")), second);
    EXPECT_TRUE(mailbox->disconnectFromHost()) << mailbox->getLastError();
    EXPECT_EQ(QDir(box.path()).entryList(QDir::Files), QStringList{"2"});
}

TEST_P(MailboxTest, ALoginThatTheServerOnlySeemsToOfferIsNoObstacle)
{
    const QTemporaryDir box;
    const TestServer server("mail/mail_server.py", {QString(GetParam()).left(4).toLower(), box.path(), "hashed"});
    const auto mailbox = MailProtocolManager::create(GetParam());
    MailboxLogin login{.server = serverAt(server), .login = "anna ", .password = "secret"}; // pasted with a blank
    EXPECT_TRUE(mailbox->connectToHost(login, {})) << mailbox->getLastError();
    login.securePasswordVerification = true;
    EXPECT_FALSE(mailbox->connectToHost(login, {})) << "the password would be readable";
}

TEST_P(MailboxTest, AStopEndsTheWorkButKeepsWhatWasDeleted)
{
    QTemporaryDir box;
    QTemporaryDir dir;
    writeFile(box.filePath("1"), "Subject: one\r\n\r\n");
    writeFile(box.filePath("2"), "Subject: two\r\n\r\n");
    const TestServer server("mail/mail_server.py", {QString(GetParam()).left(4).toLower(), box.path()});
    const auto mailbox = MailProtocolManager::create(GetParam());
    std::stop_source stop;
    ASSERT_TRUE(mailbox->connectToHost({.server = serverAt(server), .login = "anna", .password = "secret"}, stop.get_token()));
    EXPECT_TRUE(mailbox->deleteMessage(1));
    // The token was handed over on connecting and also governs the later calls. The goodbye is
    // exempt from the stop: if it were skipped, message 1 could still be there at the next login.
    stop.request_stop();
    EXPECT_FALSE(mailbox->fetchMessage(2, dir.filePath("a")));
    EXPECT_FALSE(QFile::exists(dir.filePath("a")));
    EXPECT_TRUE(mailbox->disconnectFromHost()) << mailbox->getLastError();
    EXPECT_EQ(QDir(box.path()).entryList(QDir::Files), QStringList{"2"});
}

// A plain EXPUNGE in IMAP removes every message marked as deleted, including those that another
// program has marked. Message 1 must go while the marked one stays.
TEST(ImapMailbox, WhatOthersHaveMarkedStaysWhereOnlyAllCanBeExpunged)
{
    const QTemporaryDir dir;
    const QString box = dir.filePath("without ids");
    writeFile(box + "/1", "Subject: one\r\n\r\n");
    writeFile(box + "/2 marked", "Subject: two\r\n\r\n");
    const TestServer server("mail/mail_server.py", {"imap", box});
    const auto mailbox = MailProtocolManager::create("IMAP4");
    ASSERT_TRUE(mailbox->connectToHost({.server = serverAt(server), .login = "anna", .password = "secret"}, {}));
    EXPECT_TRUE(mailbox->deleteMessage(1));
    EXPECT_TRUE(mailbox->disconnectFromHost()) << mailbox->getLastError();
    EXPECT_EQ(QDir(box).entryList(QDir::Files), QStringList{"2 marked"});
}

TEST(PopMailbox, MessagesGetNoOtherIdsWhenTheServerIsBusy)
{
    const QTemporaryDir dir;
    for (const QString &name : {u"empty and busy"_s, u"busy"_s, u"without ids"_s}) {
        ASSERT_TRUE(QDir(dir.path()).mkdir(name));
        if (name != "empty and busy")
            writeFile(dir.filePath(name) + "/1", "Subject: one\r\n\r\n");
        const TestServer server("mail/mail_server.py", {"pop3", dir.filePath(name)});
        const auto mailbox = MailProtocolManager::create("POP3");
        const MailboxLogin login{.server = serverAt(server), .login = "anna", .password = "secret"};
        // Expected are true, false and true. A server that is merely busy must not lead to
        // substitute ids, because known messages would then look new. Without messages there is
        // nothing to confuse, and a server that has no ids at all is accepted.
        EXPECT_EQ(mailbox->connectToHost(login, {}), name != "busy") << mailbox->getLastError();
    }
}

TEST(PopMailbox, AMessageWithoutAnIdIsNotTakenForAnEarlierOne)
{
    const QTemporaryDir box;
    const TestServer server("mail/mail_server.py", {"pop3", box.path()});
    const auto mailbox = MailProtocolManager::create("POP3");
    // Both rounds use the same file name and message number, so only the content differs. Equal
    // keys would collapse into one entry, and the second mail would pass for one already fetched.
    QSet<QString> keys;
    for (const QByteArray &subject : {"one"_ba, "two"_ba}) {
        writeFile(box.filePath("nameless"), "Subject: " + subject + "\r\n\r\n");
        ASSERT_TRUE(mailbox->connectToHost({.server = serverAt(server), .login = "anna", .password = "secret"}, {}));
        keys << mailbox->getMessageKey(1);
    }
    EXPECT_EQ(keys.size(), 2);
}

TEST(PopMailbox, AnAnswerThatComesTooLateIsNotThatToTheNextCommand)
{
    const QTemporaryDir dir;
    const QString box = dir.filePath("slow");
    writeFile(box + "/1", "Subject: one\r\n\r\n");
    const TestServer server("mail/mail_server.py", {"pop3", box});
    const auto mailbox = MailProtocolManager::create("POP3");
    MailboxLogin login{.server = serverAt(server), .login = "anna", .password = "secret"};
    for (const int seconds : {1, 60}) {
        login.secondsPerMessage = seconds;
        ASSERT_TRUE(mailbox->connectToHost(login, {})) << mailbox->getLastError();
        const bool isInTime = seconds > 1;
        // With one second, the size comes too late and the fetch must fail as well, since the late
        // answer would otherwise be read as its own. The next round connects anew and has 60
        // seconds.
        EXPECT_EQ(mailbox->getMessageSize(1) > 0, isInTime);
        EXPECT_EQ(mailbox->fetchMessage(1, dir.filePath("a")), isInTime);
    }
}

TEST_P(MailboxTest, AListWithoutEndDoesNotTakeTheMemory)
{
    const QTemporaryDir dir;
    const QString box = dir.filePath("without end");
    writeFile(box + "/1", "Subject: one\r\n\r\n");
    const TestServer server("mail/mail_server.py", {QString(GetParam()).left(4).toLower(), box});
    const auto mailbox = MailProtocolManager::create(GetParam());
    // The list is read while connecting, so it is the login that has to give up.
    EXPECT_FALSE(mailbox->connectToHost({.server = serverAt(server), .login = "anna", .password = "secret"}, {}));
    EXPECT_EQ(mailbox->getLastError(), "The mail server lists messages without end");
}

// Each message has a key in memory, and each failure a record in the log.
TEST_P(MailboxTest, LongAnswersFillNeitherTheMemoryNorTheLog)
{
    const QTemporaryDir dir;
    const QString box = dir.filePath("wordy");
    writeFile(box + "/1", "Subject: one\r\n\r\n");
    const TestServer server("mail/mail_server.py", {QString(GetParam()).left(4).toLower(), box});
    const auto mailbox = MailProtocolManager::create(GetParam());
    ASSERT_TRUE(mailbox->connectToHost({.server = serverAt(server), .login = "anna", .password = "secret"}, {}));
    // The limit applies to the whole key, including the login in front of it.
    EXPECT_LT(mailbox->getMessageKey(1).size(), 100);
    EXPECT_FALSE(mailbox->fetchMessage(1, dir.filePath("1.eml")));
    EXPECT_LE(mailbox->getLastError().size(), 500);
}

TEST_P(MailboxTest, ThousandsOfMessagesGoAtOnce)
{
    constexpr int messages = 1200;
    const QTemporaryDir box;
    for (int i = 0; i < messages; ++i)
        writeFile(box.filePath(QString::number(i)), "Subject: one\r\n\r\n");
    const TestServer server("mail/mail_server.py", {QString(GetParam()).left(4).toLower(), box.path()});
    const auto mailbox = MailProtocolManager::create(GetParam());
    ASSERT_TRUE(mailbox->connectToHost({.server = serverAt(server), .login = "anna", .password = "secret"}, {}));
    // Messages are numbered from 1 to 1200, although the files are called 0 to 1199.
    for (int i = 1; i <= messages; ++i)
        ASSERT_TRUE(mailbox->deleteMessage(i));
    EXPECT_TRUE(mailbox->disconnectFromHost()) << mailbox->getLastError();
    // The folder must be valid first, as the path of one that could not be created would say
    // nothing about the mails.
    EXPECT_TRUE(box.isValid() && QDir(box.path()).isEmpty());
}

// Names the tests after the protocol instead of a running number. GoogleTest accepts only letters,
// digits and underscores here.
INSTANTIATE_TEST_SUITE_P(Protocols, MailboxTest, testing::Values("POP3", "IMAP4"),
                         [](const auto &info) { return std::string(info.param); });
