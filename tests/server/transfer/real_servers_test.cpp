/*
 * Runs the flow server against FTP, mailbox and SMTP servers that RealServer starts by name, and
 * compares what lies on both sides afterwards. A fixture's build() starts the peer first, since
 * its port goes into the fields of the element, and start() then sets the flow going. The tests
 * learn of progress by polling the output folder, the mailbox, the log or the dashboard with
 * waitFor. Some hold a download through the files "hold" and "holding" in the root folder, and
 * others kill and restart the server to see that jobs are neither lost nor doubled.
 */
#include "corekit/files/file_handler.h"
#include "corekit/jobs/leave_originals_list.h"
#include "corekit/mail/mail_protocol_manager.h"
#include "corekit/mail/mail_reader.h"
#include "corekit/test_server.h"
#include "server/support/designer_caller.h"
#include "server/support/flow_bench.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>

using namespace Qt::StringLiterals;

using namespace ZECore;
using namespace ostrelservice;

namespace {

// A row of the parametrized FTP tests. The other tests fill one in on the spot and leave its name
// empty, because only googletest's listing needs it.
struct Account
{
    // Becomes the end of the test's name through nameOfAccount, so it may hold only letters,
    // digits and underscores and must be unique within its suite.
    const char *name;
    QString server;
    // The default lets a row stop after the server, as {"", "pyftpdlib"} does.
    QStringList options = {};
};

// googletest finds this by argument-dependent lookup, so it must stay in the namespace of Account.
// Without it, a failure would show the row as raw bytes.
void PrintTo(const Account &row, std::ostream *out)
{
    *out << row.name;
}

const auto nameOfAccount = [](const auto &info) { return info.param.name; };

// Serves TEST_P and TEST_F alike. A TEST_F has no parameter, so it must pass its own account to
// build() and must not call GetParam(). The aliases below give each group of parametrized tests a
// suite name of its own, so that each can be instantiated with other accounts.
class RealFtp : public testing::TestWithParam<Account>, protected FlowBench
{
protected:
    FlowObject build(const QString &type, const Account &account, const Fields &fields = {})
    {
        // Must come before the fields are put together, because the port is known only once the
        // peer exists. A second call would end the first peer.
        ftp.emplace(account.server, remote(), account.options);
        // The caller's fields are added last so that they can replace these: the test with the
        // wrong password passes its own FTPPassword over "secret". The login follows the server,
        // "ftp" for vsftpd and "anna" for the other.
        return FlowBench::build(type, Fields{{"FTPServer", "127.0.0.1"},
                                             {"FTPPort", QString::number(ftp->port)},
                                             {"FTPLogin", account.server == "vsftpd" ? "ftp" : "anna"},
                                             {"FTPPassword", "secret"}} +
                                          fields);
    }

    // Asks for a check of the FTP sites now instead of waiting for the next regular one. The
    // answer in done is not looked at; callers judge by the files that arrive.
    void checkNow() const
    {
        bool done = false;
        Designer{server}(soap_call_ostrelservice__CheckAllFTPsNow, "1", done);
    }

    QString remote() const { return server.root() + "/remote"; }
    // Paths are relative to remote() and come in code point order, which the expected lists must
    // follow: "Job/sub/b.pdf" stands before "a.pdf" because a capital J sorts before a small a.
    QStringList remoteFiles() const { return FileHandler::getFileList(remote()); }

    // Optional because its server and options differ from test to test, and because a test can
    // take the site down with reset(). As a member of the derived class it is gone before the
    // members of FlowBench are destroyed.
    std::optional<RealServer> ftp;
};

using RealFtpReceive = RealFtp;
using RealFtpUploadOnly = RealFtp;
using RealFtpDirectory = RealFtp;

QByteArray mailWithFile(const QByteArray &name)
{
    // The body of this mail is the attachment itself, without a multipart around it, and the
    // file's content is the one line "content". The kill test below also uses the whole text as a
    // part inside a multipart mail.
    return "From: anna@acme.example\r\nSubject: Job\r\nContent-Type: application/pdf\r\nContent-Disposition: attachment; "
           "filename=" +
           name + "\r\n\r\ncontent\r\n";
}

// The parameter is the protocol as the element spells it, "POP3" or "IMAP4". Tests with TEST_F
// name it in their call of build().
class RealMailbox : public testing::TestWithParam<QString>, protected FlowBench
{
protected:
    RealMailbox() : FlowBench({{"Logging/LogDebugMessages", "Yes"}})
    {
        // QTemporaryDir makes a folder that only its owner may enter. With the permissions of
        // /usr, a mail process that runs as another user can also reach the maildir in it.
        QFile::setPermissions(mails.path(), QFile::permissions("/usr"));
    }

    void build(const QString &protocol, const QStringList &options = {}, const Fields &fields = {})
    {
        // The element says "IMAP4" where the mail server is started as "imap", so the protocol is
        // translated here. Whatever is not "POP3" counts as IMAP.
        dovecot.emplace(protocol == "POP3" ? "pop3" : "imap", maildir(), options);
        const QString account = XMLValueProcessor::generateXMLValue("accountsdef", QStringList{"anna;secret"});
        FlowBench::build("MailReceive", Fields{{"ServerType", protocol},
                                               {"POP3Server", u"127.0.0.1:%1"_s.arg(dovecot->port)},
                                               {"POP3Accounts", account},
                                               {"UseSecurePasswordVerification", "Yes"}} +
                                            fields);
    }

    QString maildir() const { return mails.filePath("maildir"); }
    // Looks into both places where a maildir keeps delivered mail: "new" for what no client has
    // seen yet, and "cur" for the rest, with flags behind ":2,". The mail server may move a
    // message from one to the other at any time, so a test has to ask for both. The names come
    // without their folder.
    QStringList messages() const
    {
        return FileHandler::getFileList(maildir() + "/cur") + FileHandler::getFileList(maildir() + "/new");
    }

    // Declared before dovecot, so that the mail server is gone before its folder is removed.
    QTemporaryDir mails;
    std::optional<RealServer> dovecot;
};

} // namespace

TEST_P(RealFtpReceive, AFolderArrivesWholeAndLeavesNothingBehind)
{
    build("FTPReceive", GetParam(), {{"FTPDirectory", "/Aufträge"}});
    // A colon becomes an underscore on arrival, so "a:b.pdf" and "a_b.pdf" both want to be
    // "a_b.pdf" here, and one of them has to become "a_b-2.pdf". Neither may overwrite the other.
    // The name with "._" checks that hidden files are not dropped from a folder.
    for (const char *name : {"Job/a:b.pdf", "Job/a_b.pdf", "Job/sub/._c.pdf", "Job/sub/c.pdf", "日本.pdf"})
        writeFile(remote() + "/Aufträge/" + name);
    start();
    expectResults({"Job/a_b-2.pdf", "Job/a_b.pdf", "Job/sub/._c.pdf", "Job/sub/c.pdf", "日本.pdf"});
    // Folders and hidden entries count too, so an emptied "Job/sub" that stayed behind would fail
    // the test. The originals may go a little later than the results come, hence the wait.
    EXPECT_TRUE(
        waitFor([&] { return QDir(remote() + "/Aufträge").isEmpty(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot); }));
}

// In pyftpdlib's letters, "elrd" allows changing the directory, listing, reading and deleting. The
// "f" for renaming is missing, so receiving must work without it.
INSTANTIATE_TEST_SUITE_P(Accounts, RealFtpReceive,
                         testing::Values(Account{"Vsftpd", "vsftpd"}, Account{"MayNotRename", "pyftpdlib", {"rights=elrd"}}),
                         nameOfAccount);

TEST_P(RealFtpUploadOnly, JobsArriveUnderTheirRealNames)
{
    build("FTPSend", GetParam());
    writeFile(in() + "/a.pdf");
    writeFile(in() + "/Job/sub/b.pdf");
    // A file name may have 255 bytes on Linux. Sixty of these syllables take 60 x 3 = 180 bytes in
    // UTF-8, but decomposed into three letters each they would take 60 x 9 = 540. So the folder
    // arrives only if its name is not sent in decomposed form.
    const QString korean = QString(60, u'각') + "/c.pdf";
    writeFile(in() + '/' + korean);
    start();
    EXPECT_TRUE(waitFor([&] { return QDir(in()).isEmpty(); })) << dashboard().toXml().constData();
    // The exact list also shows that no temporary name is left over.
    EXPECT_EQ(remoteFiles(), (QStringList{"Job/sub/b.pdf", "a.pdf", korean}));
}

// "emw" lacks "l" for listing and "f" for renaming. The sender can neither look at what lies there
// nor upload under a temporary name and rename it afterwards.
INSTANTIATE_TEST_SUITE_P(Accounts, RealFtpUploadOnly,
                         testing::Values(Account{"Vsftpd", "vsftpd", {"upload_only=1"}},
                                         Account{"MayNotList", "pyftpdlib", {"rights=emw"}}),
                         nameOfAccount);

TEST_F(RealFtp, AFolderThatGrowsDuringItsDownloadIsLeftForTheNextCheck)
{
    build("FTPReceive", {"", "pyftpdlib"});
    writeFile(remote() + "/Job/a.pdf");
    // With "hold" in place, the peer stops in the middle of a download and reports it by making
    // "holding". Removing "holding" lets it go on. "hold" must exist before start(), or the
    // download could be over too soon.
    writeFile(server.root() + "/hold");
    start();
    ASSERT_TRUE(waitFor([&] { return QFile::exists(server.root() + "/holding"); }));
    // The folder has been listed by now with one file in it, so this one is new to the receiver.
    writeFile(remote() + "/Job/b.pdf");
    QFile::remove(server.root() + "/holding");
    ASSERT_TRUE(waitFor([&] { return server.logHolds("is left for the next check"); }));
    // Both files must still be on the site. Had the receiver removed what it had fetched, the next
    // check would bring only half the folder.
    EXPECT_EQ(remoteFiles().size(), 2);
    // Asks again in each round, so that the test does not depend on a single request coming at the
    // right moment.
    EXPECT_TRUE(waitFor([&] {
        checkNow();
        return results() == QStringList{"Job/a.pdf", "Job/b.pdf"};
    }));
}

TEST(RealFtpSite, ANewVersionOfTheSameSizeIsReceivedOnce)
{
    // With a single connection, one of the two files is held in its download while the other has
    // been listed but not begun. The test needs both states at once.
    FlowBench bench({{"Processing/FTPConnections", "1"}});
    const QString remote = bench.server.root() + "/remote";
    const RealServer ftp("pyftpdlib", remote);
    bench.build("FTPReceive", {{"FTPServer", "127.0.0.1"},
                               {"FTPPort", QString::number(ftp.port)},
                               {"FTPLogin", "anna"},
                               {"FTPPassword", "secret"},
                               {"LeaveOriginals", "Yes"}});
    const QStringList files{"a.pdf", "b.pdf"};
    const auto upload = [&](const QByteArray &content) {
        for (const QString &file : files)
            writeFile(remote + u'/' + file, content);
    };
    // A whole minute would look like a time without seconds.
    ASSERT_TRUE(waitFor([] { return QTime::currentTime().second() > 0; }));
    // "old" and "new" have three bytes each, so the size can't tell the versions apart and the
    // time has to.
    upload("old");
    writeFile(bench.server.root() + "/hold");
    bench.start();
    // One is being fetched now, and the other waits for the connection.
    ASSERT_TRUE(waitFor([&] { return QFile::exists(bench.server.root() + "/holding"); }));
    // Replaces both files after they were listed: one during its download, the other before it.
    // Either way the new content must arrive, and must not come again at the next check.
    upload("new");
    QFile::remove(bench.server.root() + "/holding");
    // Each call also asks for another check. all_of stops at the first file that is missing, so
    // the second is looked for only once the first is there.
    const auto hasArrived = [&](const QString &file) {
        bool done = false;
        Designer{bench.server}(soap_call_ostrelservice__CheckAllFTPsNow, "1", done);
        return QFile::exists(bench.out() + '/' + file);
    };
    EXPECT_TRUE(waitFor([&] { return std::ranges::all_of(files, hasArrived); }));
    writeFile(remote + "/c.pdf"); // With this one, the others would come again.
    EXPECT_TRUE(waitFor([&] { return hasArrived("c.pdf"); }));
    // A file that was received twice would show up here under an additional name.
    EXPECT_EQ(bench.results(), files + QStringList{"c.pdf"});
    for (const QString &file : files)
        EXPECT_EQ(contentOf(bench.out() + '/' + file), "new");
}

TEST(RealFtpSite, OneConnectionIsEnoughForManyJobs)
{
    constexpr int jobs = 20;
    FlowBench bench({{"Processing/FTPConnections", "1"}});
    const QString remote = bench.server.root() + "/remote";
    // The peer takes one client at a time, so a second connection opened beside the first, or
    // before it is closed, would be turned away.
    const RealServer ftp("vsftpd", remote, {"max_clients=1"});
    bench.build("FTPSend", {{"FTPServer", "127.0.0.1"}, {"FTPPort", QString::number(ftp.port)}, {"FTPLogin", "ftp"}});
    for (int i = 0; i < jobs; ++i)
        writeFile(bench.in() + '/' + QString::number(i));
    bench.start();
    EXPECT_TRUE(waitFor([&] { return QDir(bench.in()).isEmpty(); })) << bench.dashboard().toXml().constData();
    EXPECT_EQ(FileHandler::getFileList(remote).size(), jobs);
}

TEST_F(RealFtp, AWrongPasswordIsShownOnTheDashboard)
{
    build("FTPReceive", {"", "pyftpdlib"}, {{"FTPPassword", "wrong"}});
    start();
    const QString message = dashboardItem().attribute("Message");
    // 530 is the FTP reply for a login that failed. The dashboard has to pass on what the server
    // said, not just its own sentence.
    EXPECT_TRUE(message.startsWith("Can't login to the FTP server") && message.contains("530")) << message;
}

TEST_F(RealFtp, AFailedDownloadIsRetriedFromTheDashboard)
{
    build("FTPReceive", {"", "vsftpd"});
    // The link points to a file that does not exist yet. The site lists "a.pdf", but can't open it
    // for the download.
    ASSERT_TRUE(QFile::link(".later", remote() + "/a.pdf"));
    start();
    const XmlNode problem = dashboardItem();
    EXPECT_TRUE(problem.attribute("Message").startsWith("Can't download file '/a.pdf'")) << problem.attribute("Message");
    // The failed job must be over before the target of the link appears. Otherwise it might still
    // succeed by itself, and the retry would prove nothing.
    ASSERT_TRUE(waitFor([&] { return server.logHolds("Job was finished"); }));
    writeFile(remote() + "/.later");
    EXPECT_TRUE(retry(problem.attribute("ID")));
    expectResults({"a.pdf"});
    EXPECT_TRUE(dashboard().children.empty());
}

TEST_F(RealFtp, ASiteThatGoesDownHasOneEntryForAllFilesThatWaitThere)
{
    constexpr int files = 200;
    build("FTPReceive", {"", "pyftpdlib"});
    for (int i = 0; i < files; ++i)
        writeFile(remote() + '/' + QString::number(i));
    start();
    // One file has arrived, so the connection worked, and with 200 files many are still waiting
    // when the site goes down.
    ASSERT_TRUE(waitFor([&] { return !results().isEmpty(); }));
    ftp.reset();
    XmlNode outage;
    EXPECT_TRUE(waitFor([&] {
        for (const XmlNode &item : dashboard().children) {
            if (item.attribute("Message").startsWith("Can't connect to the FTP server"))
                outage = item;
        }
        // A default XmlNode has no name, which serves here as "not found yet".
        return !outage.name.isEmpty();
    }));
    // The entry names no job because it stands for the site and not for one of the files.
    EXPECT_EQ(outage.attribute("Job"), "");
}

TEST_F(RealFtp, AFileKeepsApartFromAFolderOfItsNameAndAFolderFromAFile)
{
    build("FTPSend", {"", "vsftpd"}, {{"DuplicateLogic", "Add version number"}});
    writeFile(remote() + "/a/old.txt");
    writeFile(remote() + "/b");
    writeFile(in() + "/a");
    writeFile(in() + "/b/new.txt");
    start();
    // The file "a" meets a folder "a" and becomes "a2". The folder "b" meets a file "b" and
    // becomes "b2". What lay there before stays as it was.
    const QStringList expected{"a/old.txt", "a2", "b", "b2/new.txt"};
    EXPECT_TRUE(waitFor([&] { return remoteFiles() == expected; })) << remoteFiles().join(' ');
}

TEST_F(RealFtp, AnAccountThatMayRemoveNothingGoesOnSendingUnderAFreeName)
{
    // "elrafmw" has all that an upload needs but not "d" for deleting, so the sender can't clear
    // the old "a.pdf.part" away and must find another temporary name.
    build("FTPSend", {"", "pyftpdlib", {"rights=elrafmw"}}, {{"DuplicateLogic", "Fail"}});
    QDir().mkpath(remote() + "/a.pdf.part"); // as a job of an earlier run has left it
    start();
    for (const char *content : {"first", "second"}) {
        writeFile(in() + "/a.pdf", content);
        EXPECT_TRUE(waitFor([&] { return contentOf(remote() + "/a.pdf") == content && QDir(in()).isEmpty(); }))
            << dashboard().toXml().constData();
        // Removed on the disk and not over FTP, because the second job would otherwise meet the
        // first and end by the rule "Fail".
        QFile::remove(remote() + "/a.pdf");
    }
}

TEST_F(RealFtp, AFolderFromAMacIsSentWithItsIcon)
{
    build("FTPSend", {"", "vsftpd"});
    // The Mac keeps the icon of a folder in a file whose name ends with a carriage return. An FTP
    // command ends at such a character, so it must be replaced before the name is sent; here it
    // becomes an underscore.
    writeFile(in() + "/Job/Icon\r");
    writeFile(in() + "/Job/a.pdf");
    start();
    EXPECT_TRUE(waitFor([&] { return remoteFiles() == QStringList{"Job/Icon_", "Job/a.pdf"}; })) << remoteFiles().join(' ');
}

TEST_F(RealFtp, AFolderWithHiddenFilesIsOverwrittenInADirectoryFromAVariable)
{
    const FlowObject sender = build("FTPSend", {"", "vsftpd"}, {{"FTPDirectory", "/Aufträge/[Job.NameProper]"}});
    // Makes the text of the field one with variables in it. It has to be set before start(). For
    // this job [Job.NameProper] gives "日本", so the folder "日本" lands in "Aufträge/日本".
    sender.getField("FTPDirectory").setProperty("Subtype", "sltextwithvar");
    writeFile(in() + "/日本/.old.pdf");
    start();
    // Also waits until the input folder is empty, so that the next file makes a job of its own and
    // does not join the first.
    EXPECT_TRUE(waitFor([&] { return remoteFiles() == QStringList{"Aufträge/日本/日本/.old.pdf"} && QDir(in()).isEmpty(); }));
    writeFile(in() + "/日本/new.pdf");
    // The hidden file must have gone. That works only if the sender sees it when it clears the old
    // folder.
    EXPECT_TRUE(waitFor([&] { return remoteFiles() == QStringList{"Aufträge/日本/日本/new.pdf"}; })) << remoteFiles().join(' ');
}

TEST_F(RealFtp, EachJobIsSentOnceHoweverOftenTheServerIsKilled)
{
    constexpr int jobs = 40;
    constexpr int kills = 6;
    build("FTPSend", {"", "vsftpd"}, {{"DuplicateLogic", "Add version number"}});
    QStringList expected;
    for (int i = 0; i < jobs; ++i) {
        const QString name = u"%1.pdf"_s.arg(i);
        // Each round makes two jobs, a file and a folder with a file, so 80 in all. Their size
        // gives an upload some length in which a kill can hit it.
        writeFile(in() + '/' + name, QByteArray(200'000, 'x'));
        writeFile(in() + u"/Job%1/"_s.arg(i) + name);
        expected << name << u"Job%1/"_s.arg(i) + name;
    }
    expected.sort();
    start();
    for (int i = 0; i < kills; ++i) {
        const qsizetype before = remoteFiles().size();
        // Waits for at least one more file before each kill, so that a run gets somewhere and the
        // kill meets a server at work. The second condition ends the wait when all has been sent
        // already.
        ASSERT_TRUE(waitFor([&] { return remoteFiles().size() > before || QDir(in()).isEmpty(); }));
        server.kill();
        ASSERT_TRUE(server.start());
    }
    EXPECT_TRUE(waitFor([&] { return QDir(in()).isEmpty(); }));
    // Under this rule a job that was sent twice would leave a further file, such as "02.pdf"
    // beside "0.pdf", and an upload cut short would show its temporary name.
    EXPECT_EQ(remoteFiles(), expected) << remoteFiles().join(' ');
}

// The account's option is the directory. Two slashes at its beginning mean the root of the server.
TEST_P(RealFtpDirectory, AVariableCannotLeadOutOfIt)
{
    const FlowObject sender = build("FTPSend", {"", "pyftpdlib"}, {{"FTPDirectory", GetParam().options.first()}});
    sender.getField("FTPDirectory").setProperty("Subtype", "sltextwithvar");
    // The name is made for the first row: after "a" and before "b" there is "..", which gives
    // "/in/..". In the second row the path brings its own slash behind the one in the field, and
    // so makes two.
    writeFile(in() + "/a..b.pdf");
    start();
    const QString message = dashboardItem().attribute("Message");
    EXPECT_TRUE(message.contains("lead out of the FTP directory")) << message;
    EXPECT_EQ(remoteFiles(), QStringList());
}

// The server in these rows is not used, because the test names its own. The raw string spares
// escaping the quotes inside the variable.
INSTANTIATE_TEST_SUITE_P(Directories, RealFtpDirectory,
                         testing::Values(Account{"Upwards", "pyftpdlib", {R"(/in/[Job.Name:After="a",Before="b"])"}},
                                         Account{"FromTheRoot", "pyftpdlib", {"/[Job.Path]"}}),
                         nameOfAccount);

TEST_F(RealFtp, AJobWithALinkIsNotSentInPart)
{
    build("FTPSend", {"", "pyftpdlib"});
    writeFile(in() + "/Job/a.pdf");
    // The link is a good one and its target lies in the same folder. The job is refused all the
    // same, and as a whole, so "a.pdf" must not arrive alone.
    ASSERT_TRUE(QFile::link("a.pdf", in() + "/Job/font.otf"));
    start();
    EXPECT_TRUE(dashboardItem().attribute("Message").endsWith("font.otf' is a link"));
    EXPECT_EQ(remoteFiles(), QStringList());
}

TEST_P(RealMailbox, MessagesBecomeJobsAndLeaveTheMailbox)
{
    build(GetParam());
    writeFile(maildir() + "/new/1", mailWithFile("a.pdf"));
    writeFile(maildir() + "/new/2", mailWithFile("b.pdf"));
    start();
    expectResults({"a.pdf", "b.pdf"});
    EXPECT_TRUE(waitFor([&] { return messages().isEmpty(); }));
}

TEST_P(RealMailbox, NothingIsLostOrTakenTwiceHoweverOftenTheServerIsKilled)
{
    constexpr int mailCount = 60;
    constexpr int kills = 8;
    build(GetParam());
    QStringList expected;
    for (int i = 0; i < mailCount; ++i) {
        const QByteArray number = QByteArray::number(i);
        // Each mail carries two files, so a kill can fall between them. The mail "0" must give
        // "0a.pdf" and "0b.pdf", each exactly once.
        writeFile(maildir() + "/new/" + number, "Subject: Job\nContent-Type: multipart/mixed; boundary=cut\n\n--cut\n" +
                                                    mailWithFile(number + "a.pdf") + "--cut\n" + mailWithFile(number + "b.pdf") +
                                                    "--cut--\n");
        expected << number + "a.pdf" << number + "b.pdf";
    }
    expected.sort();
    start();
    for (int i = 0; i < kills; ++i) {
        const qsizetype before = results().size();
        ASSERT_TRUE(waitFor([&] { return results().size() > before || messages().isEmpty(); }));
        server.kill();
        ASSERT_TRUE(server.start());
    }
    // Waits for at least the expected number, not for equality, so that a surplus does not turn
    // into a timeout. The exact comparison follows after the stop, when nothing more can arrive.
    EXPECT_TRUE(waitFor([&] { return messages().isEmpty() && results().size() >= expected.size(); }));
    EXPECT_TRUE(server.stop());
    EXPECT_EQ(results(), expected);
    EXPECT_EQ(FileHandler::getFileList(server.dataFolder("backing")), QStringList());
}

TEST_P(RealMailbox, MessagesThatStayAreTakenOnceAlsoWhenTheServerGivesThemOtherIds)
{
    build(GetParam(), {}, {{"LeaveOriginals", "Yes"}, {"CheckTime", "0"}});
    // ":2,S" is the maildir's mark for a message that has been read. It must be taken all the
    // same.
    writeFile(maildir() + "/cur/1:2,S", mailWithFile("a.pdf"));
    start();
    expectResults({"a.pdf"});
    // The mail server makes and renames files while our server looks into the mailbox.
    ASSERT_TRUE(waitFor([&] {
        // These files hold what the mail server remembers of the box. Without them it numbers the
        // messages anew, and the receiver can't rely on the ids to know "a.pdf" again.
        for (const QString &index : QDir(maildir()).entryList({"dovecot*"}, QDir::Files))
            QFile::remove(maildir() + '/' + index);
        return QDir(maildir()).entryList({"dovecot*"}, QDir::Files).isEmpty();
    }));
    // Its arrival shows that the box was checked after the ids had changed, so a second "a.pdf"
    // would have come by then.
    writeFile(maildir() + "/new/2", mailWithFile("b.pdf"));
    expectResults({"a.pdf", "b.pdf"});
    // Somebody wants it a second time.
    writeFile(maildir() + "/new/3", mailWithFile("b.pdf"));
    expectResults({"a.pdf", "b.pdf", "b2.pdf"});
    // And once more, from the folder into which he has moved all.
    ASSERT_TRUE(waitFor([&] {
        for (const QString &folder : {maildir() + "/cur/", maildir() + "/new/"})
            for (const QString &message : FileHandler::getFileList(folder))
                QFile::remove(folder + message);
        // The receiver has to see the empty box once. Only then is the next message surely not a
        // neighbour of the old ones.
        return server.logHolds("There are 0 messages in the box");
    }));
    writeFile(maildir() + "/new/4", mailWithFile("b.pdf"));
    expectResults({"a.pdf", "b.pdf", "b2.pdf", "b3.pdf"});
    EXPECT_TRUE(server.stop());
    EXPECT_EQ(results(), (QStringList{"a.pdf", "b.pdf", "b2.pdf", "b3.pdf"}));
}

TEST_P(RealMailbox, AnUnknownCertificateIsRefusedAndDescribed)
{
    build(GetParam(), {"tls=1"}, {{"UseSecureConnection", "Yes"}});
    start();
    EXPECT_TRUE(dashboardItem().attribute("Message").contains("certificate"));
    // The log must say whose certificate it was, so that someone can decide whether to accept it.
    EXPECT_TRUE(waitFor([&] { return server.logHolds("Subject: CN = mail.example"); }));
}

INSTANTIATE_TEST_SUITE_P(Dovecot, RealMailbox, testing::Values("POP3", "IMAP4"),
                         [](const auto &info) { return info.param.toStdString(); });

TEST_F(RealMailbox, AMessageThatWeMarkedBeforeAKillIsExpungedAndOtherMarksStay)
{
    build("IMAP4");
    // ":2,T" marks a message as deleted but not yet expunged. Both carry the mark, so it alone
    // does not tell which of them the server has taken.
    writeFile(maildir() + "/cur/1:2,T", mailWithFile("ours.pdf"));
    writeFile(maildir() + "/cur/2:2,T", mailWithFile("theirs.pdf"));
    const auto mailbox = MailProtocolManager::create("IMAP4");
    ASSERT_TRUE(mailbox->connectToHost({u"127.0.0.1:%1"_s.arg(dovecot->port), "anna", "secret"}, {}));
    const QString list = server.dataFolder("PropertySets/1") + "/leaveOriginalsList.xml";
    // Writes the list that a killed server would have left: message 1 was taken and its removal
    // had begun. The key comes from the mailbox itself, over a connection of the test's own.
    LeaveOriginalsList::create(list, "unnecessary (taken)")->addFile(mailbox->getMessageKey(1), QDateTime::currentDateTime(), 0);
    setFields(maker.flow().getFlowObjects(ElementType::MailReceive).first(), {{"LeaveOriginalsListPathExported", list}});
    start();
    ASSERT_TRUE(waitFor([&] { return server.logHolds("Mail receive was finished"); }));
    EXPECT_EQ(messages(), QStringList{"2:2,T"});
    // The message of ours is removed without being fetched again, so no second job comes of it.
    EXPECT_FALSE(server.logHolds("Started receiving message"));
}

TEST_F(RealMailbox, AFailedPollIsRetriedFromTheDashboard)
{
    build("POP3");
    writeFile(maildir() + "/new/1", mailWithFile("a.pdf"));
    const QFile::Permissions permissions = QFile::permissions(maildir());
    // Without any permissions on the maildir, the mail server can't open the box and the poll
    // fails.
    ASSERT_TRUE(QFile::setPermissions(maildir(), {}));
    start();
    const XmlNode problem = dashboardItem();
    // Must come before the retry, which would otherwise fail for the same reason.
    ASSERT_TRUE(QFile::setPermissions(maildir(), permissions));
    EXPECT_TRUE(retry(problem.attribute("ID")));
    expectResults({"a.pdf"});
    EXPECT_TRUE(waitFor([&] { return dashboard().children.empty(); }));
}

TEST_F(RealMailbox, AMessageThatTheServerOnlySeemsToRemoveBecomesAJobOnce)
{
    build("POP3", {}, {{"CheckTime", "0"}});
    writeFile(maildir() + "/cur/1:2,S", mailWithFile("a.pdf"));
    const QFile::Permissions permissions = QFile::permissions(maildir());
    // A message can still be read, but not deleted, because deleting a file needs write permission
    // on its folder.
    ASSERT_TRUE(QFile::setPermissions(maildir() + "/cur", QFile::ReadOwner | QFile::ExeOwner));
    start();
    EXPECT_TRUE(dashboardItem().attribute("Message").startsWith("Failed to remove message"));
    // After the restart, the knowledge that this message was taken can only come from the disk.
    ASSERT_TRUE(server.stop() && server.start());
    ASSERT_TRUE(QFile::setPermissions(maildir() + "/cur", permissions));
    EXPECT_TRUE(waitFor([&] { return messages().isEmpty() && dashboard().children.empty(); }));
    EXPECT_EQ(results(), QStringList{"a.pdf"});
}

TEST_F(RealMailbox, OriginalsAreReprocessedWhileTheFlowRuns)
{
    build("POP3", {}, {{"CheckTime", "0"}, {"LeaveOriginals", "Yes"}});
    writeFile(maildir() + "/new/1", mailWithFile("a.pdf"));
    start();
    ASSERT_TRUE(waitFor([&] { return results().size() == 1; }));
    // Taken away so that the result can appear a second time. The count below then goes from 0
    // back to 1.
    QFile::remove(out() + "/a.pdf");
    const std::string element = maker.flow().getFlowObjects(ElementType::MailReceive).first().getId().toStdString();
    bool isCleared = false;
    Designer{server}(soap_call_ostrelservice__ClearLeaveOriginalsList, "1", element, isCleared);
    EXPECT_TRUE(isCleared);
    EXPECT_TRUE(waitFor([&] { return results().size() == 1; })) << dashboard().toXml().constData();
}

// Each order is confirmed to its sender. One customer is away, and somebody has sent a mail in the name of the shop itself.
TEST(RealSmtp, TwoProgramsDoNotAnswerEachOtherForEver)
{
    const QTemporaryDir mails;
    QFile::setPermissions(mails.path(), QFile::permissions("/usr"));
    const QString maildir = mails.filePath("maildir");
    const RealServer imap("imap", maildir);
    // Works on the same maildir as the IMAP server. What is sent to the shop's own address lands
    // in the box that the flow reads, which closes the circle.
    const RealServer smtp("smtp", maildir, {"own=orders@x.example"});
    ServerProcess server(ServerProcess::Pace::Quick, {{"MailSend/SMTPServerAddress", "127.0.0.1"},
                                                      {"MailSend/SMTPPort", QString::number(smtp.port)},
                                                      {"MailSend/ReplyEmailAddress", "orders@x.example"}});
    FlowMaker maker("1", "Orders");
    const FlowObject receiver = maker.element("MailReceive", "Orders");
    const FlowObject folder = maker.folder("In", server.root() + "/in");
    const FlowObject sender = maker.element("MailSend", "Confirm");
    setFields(receiver, {{"ServerType", "IMAP4"},
                         {"POP3Server", u"127.0.0.1:%1"_s.arg(imap.port)},
                         {"POP3Accounts", XMLValueProcessor::generateXMLValue("accountsdef", QStringList{"anna;secret"})},
                         {"CheckTime", "0"},
                         {"InjectMessageAsFile", "Always"}});
    setFields(sender, {{"MessageFormat", "HTML"}, {"IncludeAttachedAddresses", "Yes"}, {"AttachFiles", "Yes"}});
    maker.connect(receiver, folder);
    maker.connect(folder, sender);
    ASSERT_TRUE(maker.save(server.dataFolder("flows")));
    server.reactivate("1");
    writeFile(maildir + "/new/1", mailWithFile("a.pdf"));
    // This order seems to come from the shop itself, so its confirmation goes back to the shop.
    writeFile(maildir + "/new/2", mailWithFile("b.pdf").replace("anna@acme.example", "orders@x.example"));
    ASSERT_TRUE(server.start());

    // Of each mail, its text and its file are confirmed. What comes back makes jobs that nobody is told of.
    const auto count = [&](const QString &path) { return QDir(path).entryList(QDir::Files).size(); };
    constexpr int confirmations = 4;
    EXPECT_TRUE(waitFor([&] { return count(mails.filePath("sent")) >= confirmations; }));
    EXPECT_TRUE(waitFor([&] { return FileHandler::getFileList(server.dataFolder("ProblemFiles")).size() >= 2 * confirmations; }));
    // With the box empty, no message is left that could still cause another confirmation.
    EXPECT_TRUE(waitFor([&] { return count(maildir + "/new") + count(maildir + "/cur") == 0; }));
    EXPECT_TRUE(server.stop());
    // Counted again after the stop: the first wait was content with four or more, and only this
    // shows that there were no others.
    EXPECT_EQ(count(mails.filePath("sent")), confirmations);
}

TEST(RealSmtp, TheBuiltInPageArrivesWithItsPictures)
{
    QTemporaryDir mails;
    const RealServer smtp("smtp", mails.filePath("maildir"));
    // No mailbox server runs in this test, so the three folders of a maildir are made by hand.
    // mkdir makes one level only and relies on "maildir" being there already.
    for (const char *part : {"cur", "new", "tmp"})
        QDir(mails.filePath("maildir")).mkdir(part);
    FlowBench bench({{"MailSend/SMTPServerAddress", "127.0.0.1"},
                     {"MailSend/SMTPPort", QString::number(smtp.port)},
                     {"MailSend/SMTPAuth", "Yes"},
                     {"MailSend/SMTPUserName", "anna"},
                     {"MailSend/SMTPPassword", "secret"},
                     {"MailSend/ReplyEmailAddress", "press@x.example"}});
    // ReplyAddress is the customer's and must end up in Reply-To, while the sender stays the
    // address from the preferences.
    bench.build("MailSend", {{"ToAddresses", "a@x.example"},
                             {"ReplyAddress", "customer@y.example"},
                             {"MessageFormat", "HTML"},
                             {"AttachFiles", "Yes"}});
    writeFile(bench.in() + "/Größe.pdf");
    bench.start();

    const QDir inbox(mails.filePath("maildir/new"));
    ASSERT_TRUE(waitFor([&] { return !FileHandler::getFileList(inbox.path()).isEmpty(); }));
    const QString file = inbox.filePath(FileHandler::getFileList(inbox.path()).first());
    MailProblem problem;
    const auto mail = readMail(file, mails.path(), problem);
    ASSERT_TRUE(mail) << problem.text;
    EXPECT_EQ(mail->data.from, "press@x.example") << "servers refuse mails of others";
    EXPECT_EQ(mail->data.replyTo, "customer@y.example");
    ASSERT_EQ(mail->files.size(), 1) << "the pictures belong to the text";
    EXPECT_EQ(mail->files.first().name, "Größe.pdf");
    // Counted in the raw mail, because the embedded pictures do not appear among the files that
    // readMail returns.
    EXPECT_EQ(contentOf(file).count("Content-ID: <tidewell_html_img_"), 6);
}
