#include "corekit/mail/file_mailer_manager.h"
#include "corekit/mail/mail_addresses.h"
#include "corekit/mail/mail_protocol_manager.h"
#include "corekit/mail/mime_parser.h"
#include "corekit/test_server.h"
#include "corekit/text/name_text.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

using namespace Qt::StringLiterals;

using namespace ZECore;

namespace {

QString serverAt(const TestServer &server)
{
    return u"127.0.0.1:%1"_s.arg(server.port);
}

} // namespace

TEST(FileMailer, WhatItSendsReadsBackAsItWas)
{
    QTemporaryDir sent, dir;
    const TestServer server("mail/mail_server.py", {"smtp", sent.path()});
    const QByteArray content = QByteArray(100000, 'x') + "\r\n.\r\nend";
    writeFile(dir.filePath("a.bin"), content);
    writeFile(dir.filePath("logo.png"), "picture");
    FileMailerManager mailer;
    ASSERT_TRUE(
        mailer.connectToHost("127.0.0.1", "anna", "secret", "press@x.example", u"Die Bühne"_qs, true, server.port, true, false))
        << mailer.getLastError();
    FileMailerSendParams mail{.subject = u"Prüfung\r\nBcc: evil@x"_qs,
                              .to = u"\"Müller, Jörg\" <j@x.example>; b@x.example"_qs,
                              .body = u"<p>Schöne <img src=\"logo.png\">Grüße</p>"_qs,
                              .plainAlternative = u"Schöne\nGrüße"_qs,
                              .html = true,
                              .bcc = "hidden@x.example",
                              .attachmentPaths = {dir.filePath("a.bin")},
                              .attachmentNames = {u"Prospekt für Köln.pdf"_qs},
                              .embeddedImages = {dir.filePath("logo.png")}};
    ASSERT_TRUE(mailer.send(mail)) << mailer.getLastError();

    const QByteArray message = contentOf(sent.filePath("sent-1"));
    for (const char *line :
         {"MAIL FROM:<press@x.example>", "RCPT TO:<j@x.example>", "RCPT TO:<b@x.example>", "RCPT TO:<hidden@x.example>"})
        EXPECT_TRUE(message.contains(line)) << line;
    EXPECT_EQ(message.count("hidden"), 1) << "no header names him";
    EXPECT_FALSE(message.contains("\nBcc"));
    EXPECT_FALSE(message.contains("=0A")) << "a line break is no character of the text";

    writeFile(dir.filePath("mail"), message.mid(message.indexOf('\n', message.lastIndexOf("\nRCPT TO") + 1) + 1));
    EmailData read;
    QList<MailPart> parts;
    QString error;
    ASSERT_TRUE(MimeParser::parseMailFile(dir.filePath("mail"), dir.path(), read, parts, error)) << error;
    EXPECT_EQ(read.subject, u"Prüfung Bcc: evil@x"_qs);
    EXPECT_TRUE(read.from.contains(u"Die Bühne"_qs)) << read.from;
    EXPECT_EQ(read.text, u"Schöne\nGrüße"_qs);
    ASSERT_EQ(parts.size(), 2);
    EXPECT_EQ(parts[1].name, u"Prospekt für Köln.pdf"_qs);
    EXPECT_EQ(contentOf(parts[1].path), content);

    mail.to = "nobody@x.example";
    EXPECT_FALSE(mailer.send(mail));
    EXPECT_TRUE(mailer.getLastError().contains("550")) << mailer.getLastError();
    mail.attachmentPaths = {dir.filePath("missing")};
    EXPECT_FALSE(mailer.send(mail));
}

TEST(FileMailer, NeverSendsAReadablePasswordWhenItMustBeSecure)
{
    QTemporaryDir sent;
    const TestServer server("mail/mail_server.py", {"smtp", sent.path(), "plain"});
    FileMailerManager mailer;
    EXPECT_FALSE(mailer.connectToHost("127.0.0.1", "anna", "secret", {}, {}, true, server.port, true, false));
    EXPECT_TRUE(mailer.getLastError().contains("CRAM-MD5 authentication: ")) << mailer.getLastError();
    EXPECT_FALSE(mailer.connectToHost("127.0.0.1", "anna", "secret", {}, {}, true, server.port, false, true))
        << "the server offers no encryption";
    EXPECT_TRUE(mailer.connectToHost("127.0.0.1", "anna", "secret", {}, {}, true, server.port, false, false))
        << mailer.getLastError();
    mailer.abort();
    EXPECT_FALSE(mailer.send({.to = "a@x"}));
}

TEST(MailAddresses, ListsAreTakenApartAndWrittenSafely)
{
    const auto list = parseMailAddresses("a@x, Anna <b@x>;\"C, D\" <c@x>\r\n\n d@x ;");
    ASSERT_EQ(list.size(), 4);
    EXPECT_EQ(list[2].name, "C, D");
    EXPECT_EQ(list[3].address, "d@x");
    EXPECT_EQ(formatMailAddresses({{"Anna", "b@x"}, {{}, "c@x\r\nSubject: y"}}), "\"Anna\" <b@x>,\r\n c@xSubject:y");
    const QString longText = QString(u"ä𝄞 "_qs).repeated(60).trimmed();
    EXPECT_EQ(decodeMailHeaderText(encodeMailHeader(longText), false), longText);
    for (const MailAddress &entry : parseMailAddresses("\"a@x>\r\nRCPT TO:<evil@y>\r\nNOOP \"@x"))
        EXPECT_FALSE(entry.address.contains('\n') || entry.address.contains(' ')) << entry.address;
}

class MailboxTest : public testing::TestWithParam<const char *>
{
};

TEST_P(MailboxTest, MessagesComeWholeAndGoWhenDeleted)
{
    QTemporaryDir box, dir;
    const QByteArray first = "Subject: one\r\n\r\n.dot\r\n..\r\n" + QByteArray(3'000'000, 'x') + "\r\n",
                     second = "Subject: two\r\n\r\nN4 OK {5}\r\n";
    writeFile(box.filePath("1"), first);
    writeFile(box.filePath("2"), second);
    const TestServer server("mail/mail_server.py", {QString(GetParam()).left(4).toLower(), box.path()});
    const auto mailbox = MailProtocolManager::create(GetParam());
    ASSERT_TRUE(mailbox);
    MailboxLogin login{.server = serverAt(server), .login = "anna", .password = "wrong"};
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
    EXPECT_TRUE(mailbox->deleteMessage(1));
    ASSERT_TRUE(QFile::link("/dev/full", dir.filePath("full")));
    EXPECT_FALSE(mailbox->fetchMessage(2, dir.filePath("full"))) << "a full disk";
    ASSERT_TRUE(mailbox->fetchMessage(2, dir.filePath("b"))) << mailbox->getLastError();
    EXPECT_EQ(contentOf(dir.filePath("b")), second);
    EXPECT_TRUE(mailbox->disconnectFromHost()) << mailbox->getLastError();
    EXPECT_EQ(QDir(box.path()).entryList(QDir::Files), QStringList{"2"});
}

TEST_P(MailboxTest, AStopEndsTheWorkButKeepsWhatWasDeleted)
{
    QTemporaryDir box, dir;
    writeFile(box.filePath("1"), "Subject: one\r\n\r\n");
    writeFile(box.filePath("2"), "Subject: two\r\n\r\n");
    const TestServer server("mail/mail_server.py", {QString(GetParam()).left(4).toLower(), box.path()});
    const auto mailbox = MailProtocolManager::create(GetParam());
    std::stop_source stop;
    ASSERT_TRUE(mailbox->connectToHost({.server = serverAt(server), .login = "anna", .password = "secret"}, stop.get_token()));
    EXPECT_TRUE(mailbox->deleteMessage(1));
    stop.request_stop();
    EXPECT_FALSE(mailbox->fetchMessage(2, dir.filePath("a")));
    EXPECT_FALSE(QFile::exists(dir.filePath("a")));
    EXPECT_TRUE(mailbox->disconnectFromHost()) << mailbox->getLastError();
    EXPECT_EQ(QDir(box.path()).entryList(QDir::Files), QStringList{"2"});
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
    for (int i = 1; i <= messages; ++i)
        ASSERT_TRUE(mailbox->deleteMessage(i));
    EXPECT_TRUE(mailbox->disconnectFromHost()) << mailbox->getLastError();
    EXPECT_TRUE(box.isValid() && QDir(box.path()).isEmpty());
}

INSTANTIATE_TEST_SUITE_P(Protocols, MailboxTest, testing::Values("POP3", "IMAP4"),
                         [](const auto &info) { return std::string(info.param); });

TEST(MimeParser, OnlyWhatTheWriterHasAttachedIsAnAttachment)
{
    QTemporaryDir dir;
    const QByteArray text = "--b\nContent-Type: text/plain\n\n";
    const QByteArray content = "Content-Type: multipart/mixed; boundary=b\n\n" + text + "Here it is:\n" +
                               "--b\nContent-Type: application/pdf; name=a.pdf\n\nx\n" + text + "Sent from a phone\n" +
                               "--b\nContent-Type: text/plain; name=notes.txt\n\nx\n--b--\n";
    writeFile(
        dir.filePath("mail"),
        "Subject: Job\nContent-Type: multipart/signed; protocol=\"application/pkcs7-signature\"; boundary=s\n\n--s\n" + content +
            "--s\nContent-Type: application/pkcs7-signature; name=smime.p7s\nContent-Disposition: attachment\n\nx\n--s--\n");
    EmailData mail;
    QList<MailPart> parts;
    QString error;
    ASSERT_TRUE(MimeParser::parseMailFile(dir.filePath("mail"), dir.path(), mail, parts, error)) << error;
    EXPECT_EQ(mail.text.trimmed(), "Here it is:\nSent from a phone");
    ASSERT_EQ(parts.size(), 2);
    EXPECT_EQ(parts[0].name + parts[1].name, "a.pdfnotes.txt");
}

TEST(MimeParser, WhatOtherSystemsAttachIsTakenWhole)
{
    QTemporaryDir dir;
    const QByteArray text = "--b\nContent-Type: text/plain\n\n";
    const auto part = [](const QByteArray &type, const QByteArray &name, const QByteArray &content) {
        return "Content-Type: " + type + "; name=\"" + name + "\"\n\n" + content + '\n';
    };
    writeFile(dir.filePath("mail"),
              u"Subject: Grüße\n"_qs.toUtf8() + "Content-Type: multipart/mixed; boundary=b\n\n" + text +
                  "begin with this:\nbegin 644 old mailer.pdf\n#<&%G\n`\nend\nbegin 644 words\nthat go on\nend\n" +
                  "--b\nContent-Type: multipart/appledouble; boundary=m\n\n--m\n" +
                  part("application/applefile", "mac.pdf", "fork") + "--m\n" + part("application/pdf", "mac.pdf", "content") +
                  "--m--\n--b\n" + part("application/pdf", "._usb.pdf", "fork") + "--b\n" +
                  part("application/pdf", "usb.pdf", "content") + "--b--\n");
    EmailData mail;
    QList<MailPart> parts;
    QString error;
    ASSERT_TRUE(MimeParser::parseMailFile(dir.filePath("mail"), dir.path(), mail, parts, error)) << error;
    EXPECT_EQ(mail.subject, u"Grüße"_qs);
    EXPECT_EQ(mail.text.trimmed(), "begin with this:\nbegin 644 words\nthat go on\nend");
    ASSERT_EQ(parts.size(), 3);
    EXPECT_EQ(contentOf(dir.filePath("old mailer.pdf")), "pag");
    for (const QString name : {"mac.pdf", "usb.pdf"}) {
        EXPECT_EQ(contentOf(dir.filePath(name)), "content") << name;
        EXPECT_EQ(contentOf(dir.filePath("._" + name)), "fork") << name;
    }
}

TEST(MimeParser, HostileAndBrokenMailsDoNoHarm)
{
    QTemporaryDir dir;
    QDir().mkpath(dir.filePath("parts"));
    const QByteArray start = "Subject: =?utf-8?q?caf=c3=a9?=\nX-Sender: a@x\nContent-Type: multipart/mixed; boundary=b\n\n";
    const auto attachment = [](const QByteArray &name) {
        return "--b\nContent-Type: application/pdf\nContent-Disposition: attachment; filename=\"" + name + "\"\n\nx\n";
    };
    writeFile(dir.filePath("mail"), start +
                                        "--b\nContent-Type: text/html; charset=iso-8859-1\n\n<style>x</style><p>Gr\xFC\xDF"
                                        "e</p>an <b>alle</b><br>\n" +
                                        attachment("../../evil.pdf") + attachment("a.pdf") + attachment("a.pdf") +
                                        attachment(""));
    EmailData mail;
    QList<MailPart> parts;
    QString error;
    ASSERT_TRUE(MimeParser::parseMailFile(dir.filePath("mail"), dir.filePath("parts"), mail, parts, error)) << error;
    EXPECT_EQ(mail.subject, u"café"_qs);
    EXPECT_EQ(mail.sender, "a@x");
    EXPECT_EQ(mail.text, u"Grüße\nan alle"_qs);
    EXPECT_EQ(QDir(dir.filePath("parts")).entryList(QDir::Files | QDir::Hidden, QDir::Name),
              (QStringList{".._.._evil.pdf", "a-2.pdf", "a.pdf", "attachment.pdf"}));

    writeFile(dir.filePath("binary"), QByteArray("\x00\x01\x02 no mail \xFF", 14));
    EXPECT_FALSE(MimeParser::parseMailFile(dir.filePath("binary"), dir.filePath("parts"), mail, parts, error));
    EXPECT_FALSE(MimeParser::parseMailFile(dir.filePath("missing"), dir.filePath("parts"), mail, parts, error));
    EXPECT_FALSE(MimeParser::parseMailFile(dir.filePath("mail"), "/no/such/folder", mail, parts, error));
    EXPECT_TRUE(parts.isEmpty());

    QByteArray deep = "Subject: deep\n";
    for (int i = 0; i < 20000; ++i)
        deep += "Content-Type: multipart/mixed; boundary=b" + QByteArray::number(i) + "\n\n--b" + QByteArray::number(i) + '\n';
    writeFile(dir.filePath("deep"), deep);
    (void)MimeParser::parseMailFile(dir.filePath("deep"), dir.filePath("parts"), mail, parts, error);
}
