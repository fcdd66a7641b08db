/*
 * Sends jobs over FTP and SMTP to small server scripts and checks what arrives, under which name,
 * and where the job goes afterwards. Most tests use the fixture Sending: addFlow() saves a flow,
 * files are laid into in(), and start() activates the flows and starts the server process. Names
 * of files, such as "overtaken.pdf" or "unconfirmed.pdf", can be cues that make a script misbehave
 * in a certain way. Two tests at ElementRun call the sender plugins directly instead. Where a test
 * stops or kills the server, the next start() has to go on from what was kept on the disk.
 */
#include "corekit/element/element_run.h"
#include "corekit/files/file_handler.h"
#include "corekit/mail/mail_reader.h"
#include "corekit/test_server.h"
#include "corekit/values/value_document.h"
#include "server/settings/ostrel_settings.h"
#include "server/support/designer_caller.h"
#include "server/support/flow_maker.h"
#include "server/support/server_process.h"
#include "server/transfer/ftp_send.h"
#include "server/transfer/mail_send.h"
#include "server/watch/silent_sites.h"
#include "support/disk_shortage.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QHostAddress>
#include <QTcpServer>
#include <QTcpSocket>

using namespace ZECore;

namespace {

using Preferences = QMap<QString, QString>;

Preferences together(Preferences all, const Preferences &more)
{
    // insert() lets the values of "more" win where both have a key. In Sending the fixture's own
    // mail settings are passed as "more", so a test can add preferences but not replace those.
    all.insert(more);
    return all;
}

QString alertsTo(const QString &address)
{
    // Escaped because this XML becomes the text of a value inside another XML document, where its
    // own tags would otherwise be taken for structure.
    return XMLValueProcessor::generateXMLValue("mapeinfoedit", QList<EmailInfo>{{{address}, {}, false, {}}}).toHtmlEscaped();
}

} // namespace

// Flows "<folder In> -> sender", with folders behind it where the test wants them, and small servers to send to.
class Sending : public testing::Test
{
protected:
    Sending() = default;
    explicit Sending(const Preferences &more) : m_more(more) {}

    // Without a folder for errors, a job that can't be sent waits.
    enum class Behind { Nothing, FoldersForSuccess, Folders };

    // Saves a flow that leads from the folder in(name) to one sender. The folders "Sent",
    // "Summary" and "Failed" behind it show how the job ended. Call it before start(), which
    // activates only the flows in m_ids.
    void addFlow(const QString &name, const QString &type, const Fields &fields, Behind behind = Behind::Nothing)
    {
        // The id follows from the number of flows so far. A test that clears m_ids gets "1" again,
        // and so saves a changed version of its first flow over the old one.
        const QString id = QString::number(m_ids.size() + 1);
        FlowMaker maker(id, name);
        const FlowObject sender = maker.element(type, name);
        setFields(sender, fields);
        maker.connect(maker.folder("In", in(name)), sender);
        if (behind != Behind::Nothing) {
            const auto lead = [&](const char *folder, const Fields &light) {
                const FlowObject out = maker.folder(folder, outOf(name) + '/' + folder);
                // Lets the tests look for plain names like "a.pdf" in the output folders.
                setFields(out, {{"StripUnikName", "Yes"}});
                setFields(maker.connect(sender, out, "TrafficLight"), light);
            };
            lead("Sent", {{"TrafficType", "Data"}, {"Success", "Yes"}, {"Error", "No"}});
            lead("Summary", {{"TrafficType", "Log"}, {"Success", "Yes"}});
            // With FoldersForSuccess this connection is missing. A job that fails then has nowhere
            // to go and waits at the sender for another try.
            if (behind == Behind::Folders)
                lead("Failed", {{"TrafficType", "Data"}, {"Success", "No"}, {"Error", "Yes"}});
        }
        ASSERT_TRUE(maker.save(m_server.dataFolder("flows")));
        m_ids << id;
    }

    // The caller's fields come last and replace these, as with another FTPPort for a server of the
    // test's own.
    Fields ftp(const Fields &more) const
    {
        return Fields{{"FTPServer", "127.0.0.1"},
                      {"FTPPort", QString::number(m_ftpServer.port)},
                      {"FTPLogin", "anna"},
                      {"FTPPassword", "secret"}} +
               more;
    }

    void start()
    {
        // Done before each start, also after a stop or a kill, so that flows saved in between are
        // active too.
        m_server.reactivate(m_ids.join(';'));
        ASSERT_TRUE(m_server.start());
    }

    // Built from m_disk, so a test that moves its folders to another place must set m_disk before
    // it calls addFlow().
    QString in(const QString &flow) const { return m_disk + "/in/" + flow; }
    QString outOf(const QString &flow) const { return m_disk + "/out/" + flow; }
    QStringList remote() const { return FileHandler::getFileList(m_remote.path()); }
    // Takes only the files at the top, so a test may keep its own working copies in a subfolder.
    QStringList mails() const { return QDir(m_mails.path()).entryList(QDir::Files); }

    QTemporaryDir m_remote;
    QTemporaryDir m_mails;
    // A member only for its side effect and its place: members are initialized in the order of
    // their declaration, so the home folder exists before the FTP server starts.
    const bool m_hasHome = QDir().mkpath(m_remote.path() + "/home/anna");
    const TestServer m_ftpServer{"ftp/ftp_server.py", {m_remote.path()}};
    const TestServer m_mailServer{"mail/mail_server.py", {"smtp", m_mails.path()}};
    const Preferences m_more;
    // Must stay behind m_mailServer and m_more, as its initializer reads the port of the one and
    // the preferences of the other.
    ServerProcess m_server{ServerProcess::Pace::Quick,
                           together(m_more, {{"MailSend/SMTPServerAddress", "127.0.0.1"},
                                             {"MailSend/SMTPPort", QString::number(m_mailServer.port)},
                                             {"MailSend/SMTPAuth", "Yes"},
                                             {"MailSend/SMTPUserName", "anna"},
                                             {"MailSend/SMTPPassword", "secret"},
                                             {"MailSend/UseSecurePasswordVerification", "Yes"},
                                             {"MailSend/ReplyEmailAddress", "press@x.example"}})};
    QString m_disk = m_server.root();
    QStringList m_ids;
};

TEST_F(Sending, FilesAndFoldersReachTheFtpServerUnderTheNameThatTheElementWants)
{
    // One slash starts at the home folder of the login, so this leads to "home/anna/new/in". The
    // two slashes in the flows below start at the root of the server.
    addFlow("Versions", "FTPSend", ftp({{"FTPDirectory", "/new/in"}, {"DuplicateLogic", "Add version number"}}), Behind::Folders);
    addFlow("Root", "FTPSend", ftp({{"FTPDirectory", "//top"}, {"DuplicateLogic", "Overwrite"}}));
    addFlow("Refused", "FTPSend", ftp({{"FTPDirectory", "//top"}, {"DuplicateLogic", "Fail"}}), Behind::Folders);
    addFlow("Shaky", "FTPSend", ftp({{"FTPDirectory", "//top"}, {"DuplicateLogic", "Fail"}}), Behind::Folders);
    addFlow("Locked", "FTPSend", ftp({{"FTPPassword", "not-the-pass-word"}}));
    // Gives a directory that a script computes for each job. A script that throws, or returns
    // nothing, must make the job fail; otherwise the file would land in the home folder.
    const auto byScript = [this](const char *expression) {
        return ftp({{"FTPDirectory", XMLValueProcessor::generateXMLValue("scriptexp", QStringList(expression))}});
    };
    addFlow("Nowhere", "FTPSend", byScript("throw 'no customer'"), Behind::Folders);
    addFlow("Empty", "FTPSend", byScript("''"), Behind::Folders);
    addFlow("By script", "FTPSend", byScript("'/by script'"));
    writeFile(m_remote.path() + "/home/anna/new/in/a.pdf", "theirs");
    writeFile(m_remote.path() + "/top/b.pdf", "old");
    writeFile(m_remote.path() + "/top/c.pdf", "theirs");
    writeFile(m_remote.path() + "/top/breaks off/theirs.pdf", "theirs");
    writeFile(in("Versions") + "/a.pdf", "ours");
    writeFile(in("Versions") + u"/Prüfung/sub/é.txt"_qs, "deep");
    // On Linux these backslashes are ordinary characters of one file name. On a server that takes
    // them for slashes, the name would lead two folders up.
    writeFile(in("Versions") + u"/Prüfung/..\\..\\up.txt"_qs, "stays below");
    QDir().mkpath(in("Versions") + u"/Prüfung/empty"_qs);
    writeFile(in("Root") + "/b.pdf", "new");
    writeFile(in("Refused") + "/c.pdf", "ours");
    writeFile(in("Shaky") + "/breaks off/ours.pdf", "ours");
    writeFile(in("Locked") + "/d.pdf", "stays");
    writeFile(in("Nowhere") + "/e.pdf", "not for everybody");
    writeFile(in("Empty") + "/g.pdf", "not for everybody");
    writeFile(in("By script") + "/f.pdf");
    start();

    const QString anna = m_remote.path() + "/home/anna/new/in";
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("Versions") + "/Sent/a.pdf"); }));
    EXPECT_EQ(contentOf(anna + "/a.pdf"), "theirs");
    EXPECT_EQ(contentOf(anna + "/a2.pdf"), "ours");
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("Versions") + u"/Sent/Prüfung/sub/é.txt"_qs); }));
    // The folder is looked for in decomposed form, with the "u" and its two dots as separate
    // characters. normalized() applies to this literal only, not to the path before it.
    const QString folder = anna + u"/Prüfung"_qs.normalized(QString::NormalizationForm_D);
    EXPECT_EQ(contentOf(folder + u"/sub/é.txt"_qs), "deep");
    EXPECT_EQ(contentOf(folder + "/.._.._up.txt"), "stays below") << "for some servers, a backslash is a slash";
    EXPECT_TRUE(QFileInfo(folder + "/empty").isDir());
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("Versions") + "/Summary/a.xml"); }));
    // The summary must name the place where the file really went, with the version number, and not
    // the one that was asked for.
    EXPECT_TRUE(contentOf(outOf("Versions") + "/Summary/a.xml").contains("/home/anna/new/in/a2.pdf"));

    EXPECT_TRUE(waitFor([&] { return contentOf(m_remote.path() + "/top/b.pdf") == "new" && QDir(in("Root")).isEmpty(); }))
        << "without a connection the job ends at the sender";
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("Refused") + "/Failed/c.pdf"); }));
    EXPECT_EQ(contentOf(m_remote.path() + "/top/c.pdf"), "theirs");
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("Shaky") + "/Failed/breaks off/ours.pdf"); }));
    EXPECT_EQ(contentOf(m_remote.path() + "/top/breaks off/theirs.pdf"), "theirs") << "no answer is no leave to replace";
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("Nowhere") + "/Failed/e.pdf"); }));
    EXPECT_FALSE(remote().contains("home/anna/e.pdf"));
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("Empty") + "/Failed/g.pdf"); }));
    EXPECT_TRUE(waitFor([&] { return remote().contains("home/anna/by script/f.pdf"); }));
    EXPECT_TRUE(waitFor([&] { return m_server.logHolds("Can't login to the FTP server"); }));
    EXPECT_TRUE(m_server.stop());
    // This flow has no connection for errors, so its job stays. The log is searched for the
    // password only after the stop, when it is complete.
    EXPECT_EQ(FileHandler::getFileList(in("Locked")).size(), 1) << "what could not be sent waits in its place";
    EXPECT_FALSE(m_server.logHolds("not-the-pass-word"));
}

TEST_F(Sending, WhatLiesOnTheFtpServerIsReplacedOnlyByAWholeJobAndOnlyByTheRule)
{
    // Each row is a flow of its own with its own folder on the server. "Overwrite" replaces a
    // foreign file, as in "write once.pdf", but not a foreign folder: "Job 5" stays and ours
    // becomes "Job 5v2". A file gets the plain number, so "page 1.pdf" becomes "page 12.pdf". A
    // file and a folder of one name never replace each other. Where the new content did not arrive
    // whole, as with "too much.pdf", the old one must still be there.
    const struct
    {
        const char *rule;
        const char *file;
        const char *theirs; // lies there before, unless it comes during the upload
        QStringList remote; // in the end
        bool isSent;
    } cases[] = {
        {"Overwrite", "Job 5/a.pdf", "Job 5/old.pdf", {"Job 5/old.pdf: theirs", "Job 5v2/a.pdf: ours"}, true},
        {"Add version number", "overtaken.pdf", "", {"overtaken.pdf: theirs", "overtaken2.pdf: ours"}, true},
        {"Add version number", "page 1.pdf", "page 1.pdf", {"page 1.pdf: theirs", "page 12.pdf: ours"}, true},
        {"Fail", "overtaken.pdf", "", {"overtaken.pdf: theirs"}, false},
        {"Overwrite", "overtaken.pdf", "", {"overtaken.pdf: ours"}, true},
        {"Overwrite", "halved.pdf", "halved.pdf", {"halved.pdf: theirs"}, false},
        {"Overwrite", "breaks off", "breaks off", {"breaks off: ours"}, true},
        {"Overwrite", "write once.pdf", "write once.pdf", {"write once.pdf: ours"}, true},
        {"Overwrite", "too much.pdf", "too much.pdf", {"too much.pdf: theirs"}, false},
        {"Overwrite", "Job", "Job/old.pdf", {"Job/old.pdf: theirs", "Job2: ours"}, true},
        {"Overwrite", "Job/a.pdf", "Job", {"Job: theirs", "Job2/a.pdf: ours"}, true},
        {"Overwrite", "Job/too much.pdf", "Job/old.pdf", {"Job/old.pdf: theirs"}, false},
        {"Add version number", "answer lost.pdf", "answer lost.pdf", {"answer lost.pdf: theirs", "answer lost2.pdf: ours"}, true},
        {"Overwrite", "command lost.pdf", "command lost.pdf", {"command lost.pdf: theirs"}, false},
        {"Overwrite", "Plan 1:2.pdf", "Plan 1_2.pdf", {"Plan 1_2.pdf: theirs", "Plan 1_2~8FDA74EA.pdf: ours"}, true},
        {"Overwrite", "Sent before, then cut off/a.pdf", "", {"Sent before, then cut off/a.pdf: ours"}, true},
    };
    for (const auto &c : cases) {
        // The index of the row names the flow and its remote folder. The subtraction works because
        // c is a reference into the array; a copy would give nonsense.
        const QString name = QString::number(&c - cases);
        addFlow(name, "FTPSend", ftp({{"FTPDirectory", "//" + name}, {"DuplicateLogic", c.rule}}), Behind::Folders);
        writeFile(in(name) + '/' + c.file, "ours");
        // An empty string means that nothing is laid there beforehand.
        if (*c.theirs)
            writeFile(m_remote.path() + '/' + name + '/' + c.theirs, "theirs");
    }
    start();
    for (const auto &c : cases) {
        const QString name = QString::number(&c - cases);
        // A job must end in exactly one of the two folders, so waiting for the expected one also
        // checks the outcome.
        const QString end = outOf(name) + (c.isSent ? "/Sent" : "/Failed");
        EXPECT_TRUE(waitFor([&] { return FileHandler::getFileList(end).size() == 1; })) << c.file;
        QStringList found;
        // Puts name and content into one string, so that a single comparison shows both a wrong
        // name and a wrong owner.
        for (const QString &file : FileHandler::getFileList(m_remote.path() + '/' + name))
            found << file + ": " + contentOf(m_remote.path() + '/' + name + '/' + file);
        EXPECT_EQ(found, c.remote) << c.rule;
    }

    // Our own folder is replaced, also when a Mac has shown it.
    const QString last = QString::number(std::size(cases) - 1);
    const QString remoteFolder = m_remote.path() + '/' + last;
    // The Finder leaves such files in folders it has shown. They must not make the folder look
    // like somebody else's, or the job would be sent beside it under a new name.
    writeFile(remoteFolder + "/Sent before, then cut off/.DS_Store");
    writeFile(remoteFolder + "/Sent before, then cut off/._a.pdf");
    writeFile(in(last) + "/Sent before, then cut off/b.pdf", "corrected");
    EXPECT_TRUE(waitFor([&] { return FileHandler::getFileList(remoteFolder) == QStringList{"Sent before, then cut off/b.pdf"}; }))
        << FileHandler::getFileList(remoteFolder).join('|');

    // But not the one that has this name only because its own was taken.
    writeFile(in("0") + "/Job 5v2/b.pdf", "of another job");
    // "Job 5v2" on the server belongs to the job "Job 5". The job that is really called "Job 5v2"
    // must therefore move on to "Job 5v2v2".
    EXPECT_TRUE(waitFor([&] { return QFile::exists(m_remote.path() + "/0/Job 5v2v2/b.pdf"); }));
    EXPECT_TRUE(QFile::exists(m_remote.path() + "/0/Job 5v2/a.pdf"));
}

TEST_F(Sending, AFileForOneAccountIsNotReplacedByOneForAnother)
{
    const QTemporaryDir site;
    // In this mode each login has a folder of its own under the site, and a file named "closed"
    // and the login makes the server refuse that login.
    const TestServer server("ftp/ftp_server.py", {site.path(), "accounts"});
    // The two flows differ in nothing but the login: same server, same directory, same rule. Only
    // the account tells their files apart.
    for (const char *login : {"xaver", "yvonne"})
        addFlow(login, "FTPSend",
                ftp({{"FTPPort", QString::number(server.port)},
                     {"FTPLogin", login},
                     {"FTPDirectory", "/"},
                     {"DuplicateLogic", "Overwrite"}}),
                Behind::FoldersForSuccess);
    ASSERT_TRUE(QDir().mkpath(site.path() + "/yvonne"));
    // Lies there from before, so that the job has something to replace once the account is open
    // again.
    writeFile(site.path() + "/xaver/plate.tif", "yesterday");
    writeFile(site.path() + "/closed xaver", "");
    writeFile(in("xaver") + "/plate.tif", "today's X");
    start();
    ASSERT_TRUE(waitFor([&] { return m_server.logHolds("Can't login to the FTP server"); }));
    // Comes later than xaver's job and has the same name and directory. If the account were left
    // out of the comparison, xaver's older job would count as overtaken and never be sent.
    writeFile(in("yvonne") + "/plate.tif", "today's Y");
    ASSERT_TRUE(waitFor([&] { return contentOf(site.path() + "/yvonne/plate.tif") == "today's Y"; }));
    ASSERT_TRUE(waitFor([&] { return QFile::exists(outOf("yvonne") + "/Sent/plate.tif"); }));
    ASSERT_TRUE(QFile::remove(site.path() + "/closed xaver"));
    // The waiting job is tried again after a restart, and by then the account is open.
    ASSERT_TRUE(m_server.stop());
    start();
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("xaver") + "/Sent/plate.tif"); }));
    EXPECT_EQ(contentOf(site.path() + "/xaver/plate.tif"), "today's X");
    // This line would mean that the sender had mixed up the two accounts.
    EXPECT_FALSE(m_server.logHolds("A job that came later has the name"));
}

TEST_F(Sending, NoJobCountsAsUploadedWhoseNameALaterOneHas)
{
    const QTemporaryDir site;
    const TestServer server("ftp/ftp_server.py", {site.path(), "accounts"});
    // Here both flows use the same account, so their files do compete for one name, unlike in the
    // test before.
    for (const char *flow : {"early", "late"})
        addFlow(flow, "FTPSend",
                ftp({{"FTPPort", QString::number(server.port)},
                     {"FTPLogin", "xaver"},
                     {"FTPDirectory", "/"},
                     {"DuplicateLogic", "Overwrite"}}),
                Behind::FoldersForSuccess);
    ASSERT_TRUE(QDir().mkpath(site.path() + "/xaver"));
    writeFile(site.path() + "/closed xaver", "");
    writeFile(in("early") + "/plate.tif", "yesterday's");
    start();
    ASSERT_TRUE(waitFor([&] { return m_server.logHolds("Can't login to the FTP server"); }));
    ASSERT_TRUE(QFile::remove(site.path() + "/closed xaver"));
    // Arrives after the job that waits in "early", and so has the right to the name.
    writeFile(in("late") + "/plate.tif", "today's");
    ASSERT_TRUE(waitFor([&] { return QFile::exists(outOf("late") + "/Sent/plate.tif"); }));
    ASSERT_TRUE(m_server.stop());
    // The first run has logged the upload of the later job. With the logs gone, what is found
    // below can only come from the second run.
    ASSERT_TRUE(QDir(m_server.dataFolder("logs")).removeRecursively());
    start();
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("early") + "/Sent/plate.tif"); }));
    ASSERT_TRUE(m_server.stop());
    // The older job ends among the sent ones without an upload, because sending it now would put
    // yesterday's file over today's.
    EXPECT_EQ(contentOf(site.path() + "/xaver/plate.tif"), "today's");
    EXPECT_TRUE(m_server.logHolds("A job that came later has the name"));
    EXPECT_FALSE(m_server.logHolds("Finished uploading file"));
}

TEST_F(Sending, AJobThatGivesNoUserNameIsNotSentToTheAccountForGuests)
{
    const QTemporaryDir site;
    const TestServer server("ftp/ftp_server.py", {site.path(), "accounts"});
    // The folder for guests exists, so that a wrong login as a guest would succeed and be seen.
    // Without it, such an attempt could fail unnoticed.
    ASSERT_TRUE(QDir().mkpath(site.path() + "/anonymous"));
    const QString failing = XMLValueProcessor::generateXMLValue("scriptexp", QStringList("throw 'no customer'"));
    addFlow("Customers", "FTPSend", ftp({{"FTPPort", QString::number(server.port)}, {"FTPLogin", failing}}), Behind::Folders);
    writeFile(in("Customers") + "/a.pdf");
    start();
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("Customers") + "/Failed/a.pdf"); }));
    EXPECT_EQ(FileHandler::getFileList(site.path()), QStringList());
}

// People take jobs from a checkpoint later than they came, so the record of the site holds greater arrival stamps than the
// tickets can tell.
TEST_F(Sending, AJobReachesTheFtpServerAfterTheCountersWereLost)
{
    addFlow("Daily", "FTPSend", ftp({{"FTPDirectory", "//"}, {"DuplicateLogic", "Overwrite"}}));
    const QString counters = m_server.dataFolder("settings") + "/CountSettings.xml";
    // Starts the count of arrivals at 1000, so the first job gets a high stamp, which the record
    // of the site keeps.
    writeFile(counters, "<Counters LastArrivalStamp=\"1000\"/>");
    for (const char *content : {"yesterday", "today"}) {
        writeFile(in("Daily") + "/a.pdf", content);
        start();
        EXPECT_TRUE(waitFor([&] { return contentOf(m_remote.path() + "/a.pdf") == content; }));
        ASSERT_TRUE(m_server.stop());
        // Removed while the server is down. The next run has to count anew, and its job gets a
        // lower stamp than the one on record. Comparing stamps alone would make "today" look older
        // than "yesterday".
        ASSERT_TRUE(QFile::remove(counters));
    }
}

// Orders have a "print.pdf" in each of their folders.
TEST_F(Sending, PartsOfOneJobDoNotReplaceEachOtherOnTheFtpServer)
{
    FlowMaker maker("1", "Orders");
    const FlowObject dismantler = maker.element("JobDismantler", "Files");
    const FlowObject sender = maker.element("FTPSend", "Site");
    // The dismantler makes a job of each file, so two jobs called "print.pdf" head for the same
    // directory although they come from one order.
    setFields(dismantler, {{"SubfolderLevels", "2"}});
    setFields(sender, ftp({{"FTPDirectory", "//"}}));
    maker.connect(maker.folder("In", in("Orders")), dismantler);
    maker.connect(dismantler, sender);
    ASSERT_TRUE(maker.save(m_server.dataFolder("flows")));
    m_ids << "1";
    start();
    for (const char *part : {"back", "front"})
        writeFile(m_disk + "/order/" + part + "/print.pdf", part);
    // The order is written elsewhere and moved in with one rename, so the folder is never seen
    // with only one of its parts.
    ASSERT_TRUE(QDir().rename(m_disk + "/order", in("Orders") + "/order"));
    // Compares the contents and not the names, since it is left open which of the parts gets the
    // plain name. A temporary ".part" file means that an upload is still under way.
    const auto holds = [&](const QStringList &wanted) {
        QStringList contents;
        for (const QString &file : remote())
            contents << contentOf(m_remote.path() + '/' + file);
        contents.sort();
        return contents == wanted && remote().filter(".part").isEmpty();
    };
    EXPECT_TRUE(waitFor([&] { return holds({"back", "front"}); })) << remote().join('|');
    for (const QString part : {"back", "front"}) { // Each replaces only itself.
        writeFile(in("Orders") + "/order/" + part + "/print.pdf", part.toUtf8() + " alone");
        // After the first round the contents are "back alone" and "front", after the second "back
        // alone" and "front alone". Three files, or a lost one, would mean that a part did not
        // find its own place again.
        const QStringList wanted = part == "back" ? QStringList{"back alone", "front"} : QStringList{"back alone", "front alone"};
        EXPECT_TRUE(waitFor([&] { return holds(wanted); })) << remote().join('|');
    }
}

// A Mac's "Flyer 12/26.pdf" is "Flyer 12:26.pdf" here.
TEST_F(Sending, ACharacterThatNoNameMayHoldAddsAChecksumOnlyBesideAnotherJobOnTheFtpServer)
{
    addFlow("Site", "FTPSend", ftp({{"FTPDirectory", "//"}, {"DuplicateLogic", "Overwrite"}}));
    start();
    // Waits for the content and not for the name, so each call needs a content that the place has
    // not had before.
    const auto arrives = [&](const QString &name, const QByteArray &content, const QString &place) {
        writeFile(in("Site") + '/' + name, content);
        return waitFor([&] { return contentOf(m_remote.path() + '/' + place) == content; });
    };
    EXPECT_TRUE(arrives("Flyer 12:26.pdf", "slash", "Flyer 12_26.pdf"));
    // This name is legal as it stands, but "Flyer 12:26.pdf" already holds it on the server. The
    // checksum keeps the two apart.
    EXPECT_TRUE(arrives("Flyer 12_26.pdf", "line", "Flyer 12_26~00C91F26.pdf"));
    // Corrections must go where the first version went, in whatever order the two jobs come. Two
    // files at the end show that none was added.
    EXPECT_TRUE(arrives("Flyer 12:26.pdf", "corrected slash", "Flyer 12_26.pdf"));
    EXPECT_TRUE(arrives("Flyer 12_26.pdf", "corrected line", "Flyer 12_26~00C91F26.pdf"));
    EXPECT_EQ(remote().size(), 2) << remote().join('|');

    EXPECT_TRUE(arrives("Plan 1:2.pdf", "slash", "Plan 1_2.pdf"));
    EXPECT_TRUE(QFile::remove(m_remote.path() + "/Plan 1_2.pdf")) << "the peer fetches it";
    // With the file gone from the server, the name is free again and no checksum is needed,
    // although another job once had it.
    EXPECT_TRUE(arrives("Plan 1_2.pdf", "line", "Plan 1_2.pdf"));
}

TEST_F(Sending, NoFolderIsReplacedThatTheFtpServerListsOnlyInPart)
{
    // In this mode the server breaks off its listings, so the sender can't see all that a folder
    // holds.
    const TestServer server("ftp/ftp_server.py", {m_remote.path(), "cuts"});
    addFlow("Cut", "FTPSend", ftp({{"FTPPort", QString::number(server.port)}, {"DuplicateLogic", "Overwrite"}}), Behind::Folders);
    writeFile(in("Cut") + "/Job/a.pdf", "ours");
    start();
    ASSERT_TRUE(waitFor([&] { return QFile::exists(outOf("Cut") + "/Sent/Job/a.pdf"); }));
    // The folder was made by our own job, but now it also holds a file of somebody else. Since the
    // listing is incomplete, the sender can't rule that out and must use "Job2" instead of
    // replacing "Job".
    writeFile(m_remote.path() + "/home/anna/Job/theirs.pdf", "theirs");
    writeFile(in("Cut") + "/Job/a.pdf", "corrected");
    const QStringList wanted{"home/anna/Job/a.pdf", "home/anna/Job/theirs.pdf", "home/anna/Job2/a.pdf"};
    EXPECT_TRUE(waitFor([&] { return remote() == wanted; })) << remote().join('|');
}

TEST_F(Sending, AServerThatAcceptsAnyFolderGetsItsFiles)
{
    // This server says yes to any change of directory. A sender that took this as proof that a
    // folder "a.pdf" exists would avoid the name and send "a2.pdf".
    const TestServer server("ftp/ftp_server.py", {m_remote.path(), "agrees"});
    for (const char *rule : {"Overwrite", "Add version number"})
        addFlow(rule, "FTPSend", ftp({{"FTPPort", QString::number(server.port)}, {"DuplicateLogic", rule}}), Behind::Folders);
    writeFile(in("Overwrite") + "/a.pdf", "ours");
    writeFile(in("Add version number") + "/b.pdf", "ours");
    start();
    const QStringList wanted{"home/anna/a.pdf", "home/anna/b.pdf"};
    EXPECT_TRUE(waitFor([&] { return remote() == wanted; })) << remote().join('|');
}

TEST_F(Sending, JobsThatNameABusyServerThemselvesHoldUpNoOthers)
{
    // The script always gives the same address, but it is known only when a job is looked at, not
    // from the settings of the flow.
    const QString named = XMLValueProcessor::generateXMLValue("scriptexp", QStringList("'127.0.0.1'"));
    addFlow("Busy", "FTPSend", ftp({{"FTPServer", named}}));
    addFlow("Other", "FTPSend", ftp({{"FTPServer", "localhost"}}));
    for (int i = 0; i < 10; ++i)
        writeFile(in("Busy") + "/last words " + QString::number(i), "kept waiting");
    start();
    // Waits until the busy site is really at work, and only then adds the other jobs.
    ASSERT_TRUE(waitFor([&] { return remote().size() == 2; }));
    for (int i = 0; i < 10; ++i)
        writeFile(in("Other") + '/' + QString::number(i), "quick");
    // The limit is part of the test: the quick jobs must get through while the slow ones still
    // wait.
    EXPECT_TRUE(waitFor([&] { return QDir(in("Other")).isEmpty(); }, std::chrono::seconds(20)));
    writeFile(m_remote.path() + "/awake", "");
}

TEST_F(Sending, MailsTellOfTheJobAndBringIt)
{
    addFlow("Plain", "MailSend",
            {{"Subject", "Ready"}, {"ToAddresses", "a@x.example\nb@x.example"}, {"BodyText", "Hello"}, {"AttachFiles", "Yes"}},
            Behind::Folders);
    addFlow("Page", "MailSend",
            {{"ToAddresses", "html@x.example"},
             {"MessageFormat", "HTML"},
             {"BodyText", "<b>100 %job%</b>\nAsk Anna <anna@x.example>"},
             {"AttachFiles", "Yes"}});
    addFlow("Template", "MailSend",
            {{"ToAddresses", "template@x.example"},
             {"MessageFormat", "HTML"},
             {"BodyTemplate", "Fixed file"},
             {"TemplateFile", m_server.root() + "/page.html"}});
    // This flow has no address in To and relies on the job to bring one. A plain file brings none,
    // so no mail may go out to the copy address alone.
    addFlow("Nobody", "MailSend", {{"CCAddresses", "cc@x.example"}, {"IncludeAttachedAddresses", "Yes"}});
    addFlow("Refused", "MailSend", {{"ToAddresses", "nobody@x.example"}}, Behind::Folders);
    const QString failing = XMLValueProcessor::generateXMLValue("scriptexp", QStringList("throw 'busy'"));
    // The name of the flow is also the name of the field whose script fails. A mail that lacks a
    // copy address or its text counts as incomplete and must not be sent at all.
    for (const char *field : {"CCAddresses", "BodyText"})
        addFlow(field, "MailSend", {{"ToAddresses", "incomplete@x.example"}, {field, failing}}, Behind::Folders);
    // The "&" in the job's name has to be escaped in the page and plain in the text version, and
    // the comment for one mail program must not show up as text.
    writeFile(m_server.root() + "/page.html", "<!--[if mso]><![endif]--><b>[Job.Name]</b>");
    writeFile(in("Template") + "/R&D.pdf");
    writeFile(in("Plain") + u"/Größe.pdf"_qs, "content");
    writeFile(in("Page") + "/Proofs/sub/a.txt", "deep");
    writeFile(in("Nobody") + "/c.pdf", "kept");
    writeFile(in("Refused") + "/d.pdf", "kept");
    writeFile(in("CCAddresses") + "/e.pdf", "kept");
    writeFile(in("BodyText") + "/f.pdf", "kept");
    start();

    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("CCAddresses") + "/Failed/e.pdf"); }));
    // Three flows can send: "Plain", "Page" and "Template". The others lack a recipient, a text or
    // a server that accepts the address.
    EXPECT_TRUE(waitFor([&] { return mails().size() == 3; }));
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("Plain") + u"/Sent/Größe.pdf"_qs); }));
    const QString summary = outOf("Plain") + u"/Summary/Größe.xml"_qs;
    EXPECT_TRUE(waitFor([&] { return contentOf(summary).contains(">a@x.example, b@x.example<"); })) << contentOf(summary).data();
    EXPECT_TRUE(waitFor([&] { return QDir(in("Page")).isEmpty(); }));
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("Refused") + "/Failed/d.pdf"); }));
    EXPECT_TRUE(waitFor([&] { return m_server.logHolds("550 nobody"); }));
    EXPECT_TRUE(waitFor([&] { return FileHandler::getFileList(m_server.dataFolder("ProblemFiles")).size() == 2; }))
        << "no mail goes out without a recipient, nor without its text";
    for (const QString &name : mails()) {
        const QByteArray message = contentOf(m_mails.path() + '/' + name);
        // The mail server stores the commands of the SMTP dialogue in front of the message. The
        // copy starts on the line after the last RCPT TO, because readMail needs a file that
        // begins with the headers. The 1 inside the search skips the line break before RCPT TO
        // itself, the outer one the break at its end.
        writeFile(m_mails.path() + "/read/" + name, message.mid(message.indexOf('\n', message.lastIndexOf("\nRCPT TO") + 1) + 1));
        MailProblem problem;
        const auto read = readMail(m_mails.path() + "/read/" + name, m_mails.path() + "/read", problem);
        ASSERT_TRUE(read) << problem.text;
        const EmailData &mail = read->data;
        const QList<MailFile> &parts = read->files;
        if (message.contains("template@x.example")) {
            EXPECT_TRUE(message.contains("<b>R&amp;D.pdf</b>")) << message.constData();
            EXPECT_EQ(mail.text, "R&D.pdf");
            continue;
        }
        ASSERT_EQ(parts.size(), 1);
        if (message.contains("html@x.example")) {
            // Quoted-printable cuts long lines with "=" at the end. Joined again, the texts below
            // can be found wherever the cut fell.
            const QByteArray page = QByteArray(message).replace("=\n", "");
            // Known tags like <b> stay as they are, while an address in angle brackets is no tag
            // and has to be escaped, or it would vanish from the page.
            EXPECT_TRUE(page.contains("<b>100 %job%</b><br>Ask Anna &lt;anna@x.example&gt;")) << message.constData();
            // The list of files shows the depth by its indent, three places for each level: "sub"
            // has three and "a.txt" six.
            EXPECT_TRUE(page.contains("Proofs<br>&nbsp;&nbsp; sub<br>&nbsp;&nbsp;&nbsp;&nbsp;&nbsp; a.txt"))
                << message.constData();
            EXPECT_TRUE(mail.text.startsWith("100 %job%\nAsk Anna <anna@x.example>")) << mail.text;
            EXPECT_TRUE(mail.text.contains("Proofs\n   sub\n      a.txt")) << mail.text;
            // A folder can't be attached as such, so it comes as one archive named after it.
            EXPECT_EQ(parts[0].name, "Proofs.zip");
        } else {
            EXPECT_TRUE(message.contains("RCPT TO:<a@x.example>") && message.contains("RCPT TO:<b@x.example>"));
            EXPECT_EQ(mail.subject, "Ready");
            EXPECT_TRUE(mail.text.startsWith("Hello") && mail.text.contains(u"Größe.pdf"_qs)) << mail.text;
            EXPECT_EQ(parts[0].name, u"Größe.pdf"_qs);
            EXPECT_EQ(contentOf(parts[0].path), "content");
        }
    }
    EXPECT_TRUE(m_server.stop());
}

TEST_F(Sending, ARefusedRecipientKeepsTheMailFromNobodyElse)
{
    const auto sendTo = [this](const char *addresses) {
        // Makes the next flow number 1 again, so the second call corrects the recipients of the
        // flow in which the job waits.
        m_ids.clear();
        addFlow("Proofs", "MailSend", {{"ToAddresses", addresses}}, Behind::FoldersForSuccess);
        start();
    };
    writeFile(in("Proofs") + "/a.pdf");
    sendTo("a@x.example, nobody@x.example, b@x.example");
    EXPECT_TRUE(waitFor([&] { return m_server.logHolds("550 nobody; all have got the mail but nobody@x.example"); }));
    // A kill leaves no time for tidying up. Who has got the mail must have been written down
    // before.
    m_server.kill();
    sendTo("A@x.example, corrected@x.example, b@x.example");
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("Proofs") + "/Sent/a.pdf"); }));
    QStringList recipients;
    for (const QString &mail : mails()) {
        const QString text = QString::fromUtf8(contentOf(m_mails.path() + '/' + mail));
        recipients << text.split(u'\n').filter("RCPT TO:").join(u' ');
    }
    EXPECT_EQ(recipients, QStringList({"RCPT TO:<a@x.example> RCPT TO:<b@x.example>", "RCPT TO:<corrected@x.example>"}));
}

TEST_F(Sending, AStopDoesNotWaitForAServerThatSaysNothingAndTheJobIsSentNextTime)
{
    // Accepts connections but never sends the greeting with which an FTP server has to begin, so
    // the sender hangs in its wait for it.
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    addFlow("Stuck", "FTPSend", ftp({{"FTPPort", QString::number(silent.serverPort())}}));
    writeFile(in("Stuck") + "/a.pdf", "content");
    start();
    // The stop must come while the sender is connected and waiting, not before it has begun.
    ASSERT_TRUE(silent.waitForNewConnection(30'000));
    EXPECT_TRUE(m_server.stop());
    EXPECT_TRUE(m_server.logHolds("FTP send was aborted"));

    m_ids.clear(); // the same flow, mended
    addFlow("Stuck", "FTPSend", ftp({}));
    start();
    EXPECT_TRUE(waitFor([&] { return QFile::exists(m_remote.path() + "/home/anna/a.pdf"); }));
}

TEST_F(Sending, AJobThatCouldNotBeSentWaitsForItsRetry)
{
    QTcpServer broken;
    ASSERT_TRUE(broken.listen(QHostAddress::LocalHost));
    addFlow("Broken", "FTPSend", ftp({{"FTPPort", QString::number(broken.serverPort())}}));
    writeFile(in("Broken") + "/a.pdf", "content");
    start();
    ASSERT_TRUE(waitFor([&] {
        // Closes each connection as soon as it has come. Without a waiting connection the pointer
        // is null, and deleting that does nothing.
        delete broken.nextPendingConnection(); // It tries more than once.
        return m_server.logHolds("Can't connect to the FTP server");
    }));
    EXPECT_FALSE(broken.waitForNewConnection(3000)) << "its folder must not send it on at the next scan";
    EXPECT_TRUE(m_server.stop());
}

using SilentServer = ElementRun;

// Hundreds of jobs may want to leave over that connection.
TEST_F(SilentServer, EachJobTakesTheErrorConnectionAfterAShortTryOfItsOwn)
{
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    const OstrelSettings settings;
    SilentSites sites;
    FTPSend ftp(settings, sites);
    MailSend mail(settings, sites);
    // The mail sender takes its server from the settings and not from the element, so only its
    // port is looked up here.
    const std::tuple<IDawnlitPlugin *, QString, int> senders[] = {{&ftp, "127.0.0.1", silent.serverPort()},
                                                                  {&mail, {}, settings.values()->mail.smtpPort}};
    for (const auto &[sender, server, port] : senders) {
        addElement(sender->getName());
        setFields(
            element,
            {{"ToAddresses", "a@x.example"}, {"FTPServer", server}, {"FTPPort", QString::number(port)}, {"FTPLogin", "anna"}});
        // The same failure is tried without and with an error connection. Without it the job is
        // held for a later try, and with it the job leaves.
        for (const bool hasErrorConnection : {false, true}) {
            if (hasErrorConnection)
                connect(sender->getName());
            startRun();
            const auto now = SilentSites::Clock::now();
            // Notes a failed try half a minute ago, so the site already counts as silent when the
            // job comes.
            sites.noteTry(server, port, now - std::chrono::seconds(30), false);
            const JobResult result = sender->executeJob(*run);
            EXPECT_EQ(result, hasErrorConnection ? JobResult::Finalize : JobResult::Hold) << sender->getName();
            // Measures against the short try, with some room for a slow machine. A full timeout
            // for each job would block a long queue behind a dead server.
            EXPECT_LT(SilentSites::Clock::now() - now, 3 * SilentSites::shortTry);
            EXPECT_TRUE(run->close(result));
        }
        // Of the two runs only the one with the error connection may have delivered a file there.
        EXPECT_EQ(filesIn(sender->getName()).size(), 1);
    }
}

using FullDisk = ElementRun;

TEST_F(FullDisk, AJobFolderWaitsForRoomToBePackedThoughThereIsAnErrorConnection)
{
    const TestServer server("mail/mail_server.py", {"smtp", root.path()});
    const auto preference = [](const char *key, const QString &value) {
        return QString("<UserPreference QSettingsKey=\"MailSend/%1\">%2</UserPreference>").arg(key, value);
    };
    OstrelSettings settings;
    ASSERT_NE(settings.load(), OstrelSettings::Loaded::Failed);
    // The plugin reads server and port from the settings object, so the test submits them as the
    // preferences document would bring them.
    ASSERT_TRUE(settings.submit("<UserPreferences><Group>" + preference("SMTPServerAddress", "127.0.0.1") +
                                preference("SMTPPort", QString::number(server.port)) + "</Group></UserPreferences>"));
    SilentSites sites;
    setFields(addElement("MailSend"), {{"ToAddresses", "a@x.example"}, {"AttachFiles", "Yes"}});
    connect("Errors");
    writeFile(root.filePath("order/a.pdf"));
    startRun(root.filePath("order"), in.getFolderPath(), std::chrono::hours(1));
    // Lasts until the end of the test. It is made after the job has been written and the run
    // started, since those need room on the disk themselves.
    const DiskShortage shortage;
    // Too little room says nothing about the job and may soon be over, so the job is held and does
    // not take the error connection, which is there on purpose.
    EXPECT_EQ(MailSend(settings, sites).executeJob(*run), JobResult::Hold) << run->log().lastRecord().text;
    EXPECT_TRUE(run->close(JobResult::Hold));
}

// As after a kill: the job has arrived, and nobody here knows.
TEST_F(Sending, AJobWhoseArrivalWasNotConfirmedIsNoSecondJobForThePeer)
{
    const QStringList rules{"Add version number", "Keep unique name", "Fail", "Overwrite"};
    for (const QString &rule : rules) {
        // Each rule has its own flow and remote folder, because each has its own way of treating a
        // name that is taken, and here it is taken by the job itself.
        addFlow(rule, "FTPSend", ftp({{"FTPDirectory", "//" + rule}, {"DuplicateLogic", rule}}));
        writeFile(in(rule) + "/unconfirmed.pdf", "ours");
    }
    // A foreign folder holds the name of our file, so this job goes out as "unconfirmed2.pdf".
    // After the restart it must recognize that name as its own too.
    writeFile(m_remote.path() + '/' + rules.last() + "/unconfirmed.pdf/theirs");
    writeFile(in(rules.first()) + "/also unconfirmed.pdf", "ours");
    writeFile(in(rules.last()) + "/1:2 unconfirmed.pdf", "ours");
    const QString cut = "/strict, sticky.pdf"; // Half of it stays under the real name.
    writeFile(in(rules.first()) + cut, "ours");
    addFlow("Mail", "MailSend", {{"ToAddresses", "a@x.example"}});
    writeFile(in("Mail") + "/unconfirmed.pdf");
    start();
    const QString half = m_remote.path() + '/' + rules.first() + cut;
    ASSERT_TRUE(waitFor([&] {
        // Eight files: "unconfirmed.pdf" under each of the four rules, and four more, namely the
        // foreign file, "also unconfirmed.pdf", "1_2 unconfirmed.pdf" and the half one. That one
        // holds "ou", the first half of "ours".
        return remote().size() == rules.size() + 4 && remote().filter(".part").isEmpty() && contentOf(half) == "ou" &&
               mails().size() == 1;
    }));
    EXPECT_TRUE(waitFor([&] { return m_server.logHolds("it may have arrived all the same"); }));
    m_server.kill();
    // The peer has fetched one, and somebody else has used its name.
    const QString theirs = m_remote.path() + '/' + rules.first() + "/also unconfirmed.pdf";
    // "them" is as long as "ours", so the size does not give the exchange away. The sender must
    // notice that this is not its file, leave it alone and send its own as "also
    // unconfirmed2.pdf".
    writeFile(theirs, "them");
    start();

    for (const QString &flow : rules + QStringList{"Mail"})
        EXPECT_TRUE(waitFor([&] { return QDir(in(flow)).isEmpty(); })) << flow;
    // Jobs have left their folders while they are being sent.
    const QStringList sent{"Add version number/also unconfirmed.pdf",
                           "Add version number/also unconfirmed2.pdf",
                           "Add version number" + cut,
                           "Add version number/unconfirmed.pdf",
                           "Fail/unconfirmed.pdf",
                           "Keep unique name/unconfirmed.pdf",
                           "Overwrite/1_2 unconfirmed.pdf",
                           "Overwrite/unconfirmed.pdf/theirs",
                           "Overwrite/unconfirmed2.pdf"};
    EXPECT_TRUE(waitFor([&] { return remote() == sent; })) << remote().join('|');
    EXPECT_EQ(contentOf(theirs), "them");
    // The half file is ours, so it is completed under its name and not left beside a second one.
    EXPECT_EQ(contentOf(half), "ours");
    const auto idOf = [&](const QString &mail) {
        const QByteArray text = contentOf(m_mails.path() + '/' + mail);
        return text.mid(text.indexOf("Message-ID:")).split('\n').front();
    };
    ASSERT_TRUE(waitFor([&] { return mails().size() == 2; }));
    EXPECT_FALSE(idOf(mails().first()).isEmpty());
    // A mail server can't be asked whether a message arrived, so the mail goes out twice. The same
    // Message-ID lets the receiving side see that it is one mail.
    EXPECT_EQ(idOf(mails().first()), idOf(mails().last()));
}

TEST_F(Sending, AJobIsNotSentAgainWhileItsShareIsAway)
{
    // A file system in memory, separate from the server's own disk. The Xs are replaced to make
    // the name unique.
    const QTemporaryDir place("/dev/shm/nevaro-XXXXXX");
    const QString away = place.filePath("away");
    // Set before addFlow(), so that the input and output folders both lie on the share and
    // disappear together.
    m_disk = place.filePath("share");
    const QStringList flows{"Mail", "Ftp"};
    addFlow(flows[0], "MailSend", {{"ToAddresses", "a@x.example"}}, Behind::FoldersForSuccess);
    addFlow(flows[1], "FTPSend", ftp({}), Behind::FoldersForSuccess);
    for (const QString &flow : flows) {
        writeFile(in(flow) + "/unconfirmed.pdf");
        // So the server takes the job to its own disk.
        ASSERT_TRUE(QFile::setPermissions(in(flow), QFile::permissions(in(flow)) | QFile::WriteOther));
    }
    start();
    // Both jobs have arrived at their peers, but the sender has had no confirmation.
    ASSERT_TRUE(waitFor([&] { return mails().size() == 1 && remote().size() == 1 && remote().filter(".part").isEmpty(); }));
    ASSERT_TRUE(QDir().rename(m_disk, away));
    // Repeated until the server accepts it, because the entry can be retried only once the job has
    // come to rest on the dashboard.
    for (const std::string id : {"Process_1_1", "Process_2_1"}) {
        EXPECT_TRUE(waitFor([&] {
            bool isRetried = false;
            Designer{m_server}(ostrelservice::soap_call_ostrelservice__RetryDashboardItems, std::vector{id}, isRetried);
            return isRetried;
        }));
    }
    // Both are confirmed now while the share is away, so the server knows that the jobs are sent
    // but can't put them into "Sent".
    EXPECT_TRUE(
        waitFor([&] { return m_server.logHolds("Finished sending message") && m_server.logHolds("Finished uploading file"); }));
    EXPECT_TRUE(m_server.stop());
    // The joined list is a valid path only if there is exactly one file, so a second upload would
    // make this fail. With the file gone, the next run can't find out by looking at the server and
    // must rely on its own record.
    EXPECT_TRUE(QFile::remove(m_remote.path() + '/' + remote().join('|'))) << "the peer fetches it";

    ASSERT_TRUE(QDir().rename(away, m_disk));
    start();
    for (const QString &flow : flows) {
        EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf(flow) + "/Sent/unconfirmed.pdf"); })) << flow;
        EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf(flow) + "/Summary/unconfirmed.xml"); })) << flow;
    }
    // One mail without confirmation and one from the retry. A third would mean that the restart
    // had sent the job again.
    EXPECT_EQ(mails().size(), 2);
    EXPECT_EQ(remote(), QStringList());
}

TEST_F(Sending, AJobThatComesRoundIsSentAgain)
{
    FlowMaker maker("1", "Ring");
    const FlowObject folder = maker.folder("In", in("Ring"));
    const FlowObject sender = maker.element("MailSend", "Mail");
    setFields(sender, {{"ToAddresses", "a@x.example"}});
    maker.connect(folder, sender);
    const FlowObject back = maker.folder("Back", outOf("Ring"));
    // The job goes from the sender to "Back" and from there into "In" again, with the same name
    // and content each time.
    maker.connect(sender, back, "TrafficLight");
    maker.connect(back, folder);
    ASSERT_TRUE(maker.save(m_server.dataFolder("flows")));
    m_ids << "1";
    writeFile(in("Ring") + "/a.pdf");
    start();
    // The record that keeps a job from being sent twice must not stop one that has really come
    // again. The ring never ends, so the number is only a lower limit.
    EXPECT_TRUE(waitFor([&] { return mails().size() >= 2; }));
}

class Alerts : public Sending
{
protected:
    // The preferences must reach the base class here, because it writes them into the server's
    // settings while it is being constructed.
    Alerts()
        : Sending({{"ProblemAlerts/SendProblemAlertsTo", alertsTo("night@x.example")},
                   {"ProblemAlerts/ProblemJobArrives", "Yes"},
                   {"ProblemAlerts/ExecutionLogWasNotFinalized", "Yes"}})
    {
    }
};

TEST_F(Alerts, AKilledServerAndAProblemJobAlertThePeopleInCharge)
{
    // No address is given and a plain file brings none, so a job in this flow is bound to become a
    // problem.
    addFlow("Nobody", "MailSend", {{"IncludeAttachedAddresses", "Yes"}});
    start();
    // The server has to be fully up before the kill, so that it leaves an open log for the next
    // start to find.
    ASSERT_TRUE(waitFor([&] { return m_server.answers(); }));
    m_server.kill();
    EXPECT_TRUE(mails().isEmpty());
    start();
    // When the first try fails, as on a very busy machine, the next one comes after a minute.
    ASSERT_TRUE(waitFor([&] { return !mails().isEmpty(); }, std::chrono::seconds(150)));
    const QByteArray alert = contentOf(m_mails.path() + '/' + mails().first());
    EXPECT_TRUE(alert.contains("RCPT TO:<night@x.example>") && alert.contains("not properly finalized")) << alert.constData();
    EXPECT_TRUE(m_server.stop());
    // Written while the server is down, after the first alert has been checked, so the second mail
    // can only be about this job.
    writeFile(in("Nobody") + "/plate.pdf", "content");
    start(); // Only the first alert goes at once.
    ASSERT_TRUE(waitFor([&] { return mails().size() == 2; }));
    EXPECT_TRUE(contentOf(m_mails.path() + '/' + mails().last()).contains("plate.pdf"));
    EXPECT_TRUE(m_server.stop());
}
