/*
 * Runs a whole server process against an FTP server whose files lie in a temporary folder, and
 * judges it from outside by what is left there, what arrives in the output folder and what the log
 * says. A test stores its flow and puts files on the remote side, then starts the process and
 * waits with waitFor, since jobs arrive at a time of their own. Stored flows are changed while the
 * process is stopped. To prove that something is not taken again, a test adds a new file and waits
 * for that one first.
 */
#include "corekit/files/file_handler.h"
#include "corekit/files/job_name.h"
#include "corekit/test_server.h"
#include "corekit/values/value_document.h"
#include "server/support/flow_maker.h"
#include "server/support/server_process.h"
#include "server/transfer/ftp_download.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>

#include <csignal>

using namespace Qt::StringLiterals;

using namespace ZECore;

// Flows "receiver -> folder Out" and a small FTP server.
class FtpReceiving : public testing::Test
{
protected:
    // Ids count up from 1, so the first flow of a test is stored as Flow_1.xml, a name that a test
    // may rely on. A failing ASSERT in here leaves this helper but not the test that called it.
    void addFlow(const QString &name, const Fields &fields, const Fields &outFields = {{"StripUnikName", "Yes"}})
    {
        const QString id = QString::number(m_ids.size() + 1);
        FlowMaker maker(id, name);
        const FlowObject receiver = maker.element("FTPReceive", name);
        const FlowObject out = maker.folder("Out", outOf(name));
        // The caller's fields come last so that they can replace these, as the test with vsftpd
        // does with port and login.
        setFields(receiver, Fields{
                                {"FTPServer", "127.0.0.1"},
                                {"FTPPort", QString::number(m_ftpServer.port)},
                                {"FTPLogin", "anna"},
                                {"FTPPassword", "secret"},
                            } + fields);
        setFields(out, outFields);
        maker.connect(receiver, out);
        ASSERT_TRUE(maker.save(m_server.dataFolder("flows")));
        m_ids << id;
        // All flows so far are named again, "1;2" after the second call, not just the new one.
        m_server.reactivate(m_ids.join(';'));
    }

    QString outOf(const QString &flow) const { return m_server.root() + "/out/" + flow; }
    // A directory such as "/in" is looked up below this login folder, while one with two slashes,
    // such as "//shared", begins at the root of the server.
    QString home() const { return m_remote.path() + "/home/anna"; }

    // The order of the members matters: the FTP server needs the path of this folder when it is
    // constructed, and on the way out the server process goes first, then the FTP server, then the
    // folder.
    QTemporaryDir m_remote;
    const TestServer m_ftpServer{"ftp/ftp_server.py", {m_remote.path(), "old"}};
    ServerProcess m_server;
    QStringList m_ids;
};

TEST_F(FtpReceiving, ItemsBecomeJobsAndGoFromTheServerUnlessTheyAreToStay)
{
    // With one level, the folders directly in "/in" are gone through and what lies in them becomes
    // a job: acme/Proofs/sub/a.pdf arrives as Proofs/sub/a.pdf, and Müller/é.pdf as é.pdf.
    addFlow("Taken", {{"FTPDirectory", "/in"}, {"SubfolderLevels", "1"}});
    addFlow("Left", {{"FTPDirectory", "//shared"}, {"LeaveOriginals", "Yes"}});
    writeFile(home() + u"/in/Müller/é.pdf"_qs, "file");
    writeFile(home() + "/in/acme/Proofs/sub/a.pdf", "deep");
    QDir().mkpath(home() + "/in/acme/Proofs/empty");
    writeFile(home() + "/in/half.pdf.part", "still coming");
    writeFile(m_remote.path() + "/shared/b.pdf", "stays");
    writeFile(m_remote.path() + "/shared/.elsewhere", "behind a link");
    ASSERT_TRUE(QFile::link(".elsewhere", m_remote.path() + "/shared/link.pdf"));
    ASSERT_TRUE(m_server.start());

    EXPECT_TRUE(waitFor([&] {
        return FileHandler::getFileList(outOf("Taken")) == QStringList{"Proofs/sub/a.pdf", u"é.pdf"_qs} &&
               FileHandler::getFileList(m_remote.path()) ==
                   QStringList{"home/anna/in/half.pdf.part", "shared/.elsewhere", "shared/b.pdf"};
    })) << qPrintable(FileHandler::getFileList(outOf("Taken")).join('\n') + "\nremote:\n" +
                      FileHandler::getFileList(m_remote.path()).join('\n'));
    // The list above holds files, so a folder without any has to be looked for by itself.
    EXPECT_TRUE(QFileInfo(outOf("Taken") + "/Proofs/empty").isDir());
    EXPECT_TRUE(waitFor([&] { return FileHandler::getFileList(outOf("Left")) == QStringList{"b.pdf", "link.pdf"}; }));
    EXPECT_TRUE(m_server.stop());

    // If b.pdf were taken a second time, it would show up here again. The arrival of c.pdf proves
    // that the directory has been read since the restart.
    ASSERT_TRUE(QFile::remove(outOf("Left") + "/b.pdf"));
    writeFile(m_remote.path() + "/shared/c.pdf", "new");
    ASSERT_TRUE(m_server.start());
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("Left") + "/c.pdf"); }));
    EXPECT_FALSE(QFile::exists(outOf("Left") + "/b.pdf")) << "what stays on the server is taken once";
    EXPECT_TRUE(m_server.stop());
}

TEST_F(FtpReceiving, WhatCouldNotBeRemovedIsNotTakenAgainWhenOriginalsMayStay)
{
    addFlow("Kept", {{"FTPDirectory", "/in"}});
    writeFile(home() + "/in/sticky.pdf"); // the server says that it has removed it
    ASSERT_TRUE(m_server.start());
    // Removing succeeds as soon as the file has arrived, so this waits for it and clears the
    // output in one step.
    ASSERT_TRUE(waitFor([&] { return QFile::remove(outOf("Kept") + "/sticky.pdf"); }));
    EXPECT_TRUE(m_server.stop());
    // The file was taken while originals were not to stay. That it was taken must have been
    // remembered even so, or this change would bring it a second time.
    ASSERT_TRUE(changeStoredFlow(m_server.dataFolder("flows") + "/Flow_1.xml", "Kept", {{"LeaveOriginals", "Yes"}}));
    writeFile(home() + "/in/z.pdf");
    ASSERT_TRUE(m_server.start());
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("Kept") + "/z.pdf"); }));
    EXPECT_FALSE(QFile::exists(outOf("Kept") + "/sticky.pdf"));
    EXPECT_TRUE(m_server.stop());
}

TEST_F(FtpReceiving, JobsWhoseNamesHadToBeChangedDoNotReplaceEachOther)
{
    // With "Overwrite", two jobs that end up with the same name would leave one file, and the
    // count at the end would be below four.
    addFlow("Names", {{"FTPDirectory", "/in"}}, {{"StripUnikName", "Yes"}, {"DuplicateLogic", "Overwrite"}});
    // Four different names in two pairs that are easily made equal: the first two differ in a
    // character that may have to be replaced, the others just in whether the ü is composed or
    // written as u with a combining mark.
    const QStringList names{u"1:2.pdf"_s, u"1|2.pdf"_s, u"Mu\u0308ller.pdf"_s, u"M\u00fcller.pdf"_s};
    for (const QString &name : names)
        writeFile(home() + "/in/" + name);
    ASSERT_TRUE(m_server.start());
    EXPECT_TRUE(waitFor([&] { return FileHandler::getFileList(home()).isEmpty(); }));
    EXPECT_TRUE(waitFor([&] { return FileHandler::getFileList(outOf("Names")).size() == names.size(); }))
        << qPrintable(FileHandler::getFileList(outOf("Names")).join('|'));
}

TEST(FtpPlace, EachNameIsReadInItsOwnEncoding)
{
    // fromLatin1 turns each byte into one character, so the path carries raw bytes. C3 B6 is ö in
    // UTF-8, while a lone FC is not valid UTF-8 and is ü in Latin-1. Both occur in one path, so
    // the encoding has to be chosen for each name and not for the whole path.
    EXPECT_EQ(placeBelow("/in", QString::fromLatin1("/in/S\xC3\xB6hne/M\xFCller.pdf")), u"/Söhne/Müller.pdf"_s);
}

// Each job goes back to the server, into a folder that is called after its addresses and its text.
TEST_F(FtpReceiving, AJobsFoldersChooseItsEmailInfoAlsoWhenItIsOneOfThem)
{
    const QString mails =
        XMLValueProcessor::generateXMLValue("mapeinfoedit", QList<EmailInfo>{{{"acme"}, {}, false, "acme"},
                                                                             {{"all"}, "[Job.Size]", false, "<all>"},
                                                                             {{"in"}, {}, false, "in"},
                                                                             {{"proofs"}, {}, false, "Proofs"}});
    const Fields login{{"FTPServer", "127.0.0.1"},
                       {"FTPPort", QString::number(m_ftpServer.port)},
                       {"FTPLogin", "anna"},
                       {"FTPPassword", "secret"}};
    FlowMaker maker("1", "Mails");
    const FlowObject receiver = maker.element("FTPReceive", "From");
    const FlowObject sender = maker.element("FTPSend", "Back");
    setFields(receiver, login + Fields{{"FTPDirectory", "/in"}, {"SubfolderLevels", "1"}, {"EmailInfo", mails}});
    // The two slashes put the target beside the login folder, so what is sent back is not received
    // again, and home() can become empty.
    setFields(sender, login + Fields{{"FTPDirectory", "//back/[Job.EmailAddresses]/[Job.EmailBody]"}});
    sender.getField("FTPDirectory").setProperty("Subtype", "sltextwithvar");
    maker.connect(receiver, sender);
    ASSERT_TRUE(maker.save(m_server.dataFolder("flows")));
    m_server.reactivate("1");
    writeFile(home() + "/in/acme/Proofs/a.pdf");
    writeFile(home() + "/in/acme/Proofs.pdf");
    ASSERT_TRUE(m_server.start());
    EXPECT_TRUE(waitFor([&] { return FileHandler::getFileList(home()).isEmpty(); }));
    EXPECT_TRUE(waitFor([&] {
        // The addresses of "<all>" come first, then those of the folders from the innermost
        // outwards. Proofs is itself the job and adds its address too, but Proofs.pdf does not
        // match that key. The 7 is the size of the job, from the text of "<all>".
        return FileHandler::getFileList(m_remote.path() + "/back") ==
               QStringList{"all;acme;in/7/Proofs.pdf", "all;proofs;acme;in/7/Proofs/a.pdf"};
    })) << qPrintable(FileHandler::getFileList(m_remote.path()).join('\n'));
}

TEST_F(FtpReceiving, HalfATextStaysOnTheServer)
{
    addFlow("Text", {{"FTPDirectory", "/in"}, {"FTPTransferMode", "No"}});
    writeFile(home() + "/in/halved.txt", QByteArray("one\ntwo\nthree\n").repeated(100));
    writeFile(home() + "/in/whole.txt", "one\ntwo\n");
    ASSERT_TRUE(m_server.start());
    // The log is waited for first, because before the attempt halved.txt would be on the server as
    // well.
    EXPECT_TRUE(waitFor([&] { return m_server.logHolds("is left for the next check"); }));
    EXPECT_TRUE(waitFor([&] { return FileHandler::getFileList(home()) == QStringList{"in/halved.txt"}; }));
    EXPECT_TRUE(waitFor([&] { return FileHandler::getFileList(outOf("Text")) == QStringList{"whole.txt"}; }));
}

TEST_F(FtpReceiving, AStopDoesNotWaitForAServerThatHasFallenSilent)
{
    addFlow("Silent", {{"FTPDirectory", "/in"}});
    writeFile(home() + "/in/last words.txt");
    ASSERT_TRUE(m_server.start());
    // Once this is logged the download is under way, so the stop falls into the middle of it.
    ASSERT_TRUE(waitFor([&] { return m_server.logHolds("Started downloading file"); }));
    EXPECT_TRUE(m_server.stop());
}

// As when memory runs out during long downloads, which need not be the file's fault.
TEST_F(FtpReceiving, AFileIsReceivedAlsoWhenTheServerHasEndedOverItBefore)
{
    addFlow("Crashed", {{"FTPDirectory", "/in"}});
    writeFile(home() + "/in/last words.txt");
    const QString downloads = m_server.dataFolder("temp");
    for (int i = 0; i < 2; ++i) {
        // Emptied in each round, so that a file found below belongs to this round's download and
        // not to the one before. The call also succeeds when there is no such folder.
        ASSERT_TRUE(QDir(downloads).removeRecursively());
        ASSERT_TRUE(m_server.start());
        ASSERT_TRUE(waitFor([&] { return !FileHandler::getFileList(downloads).isEmpty(); }));
        ::kill(pid_t(m_server.processId()), SIGABRT);
        // The signal takes effect in its own time, so the next round must not begin while the old
        // process still answers.
        ASSERT_TRUE(waitFor([&] { return !m_server.answers(); }));
        m_server.kill();
    }
    writeFile(m_remote.path() + "/awake");
    ASSERT_TRUE(m_server.start());
    EXPECT_TRUE(waitFor([&] { return QFile::exists(outOf("Crashed") + "/last words.txt"); }));
}

TEST_F(FtpReceiving, NothingIsLostOrTakenTwiceHoweverOftenTheServerIsKilled)
{
    constexpr int files = 40;
    constexpr int folders = 10;
    constexpr int kills = 8;
    const RealServer vsftpd("vsftpd", home());
    // The empty output fields replace the default that strips the prefix. Jobs keep their unique
    // names, so one that is taken twice shows up as two entries.
    addFlow("Killed", {{"FTPDirectory", "/in"}, {"FTPPort", QString::number(vsftpd.port)}, {"FTPLogin", "ftp"}}, {});
    // The size follows from the name, so a cut file can be told later: 17.txt has 17000 bytes, and
    // 0.txt is empty.
    for (int i = 0; i < files; ++i)
        writeFile(home() + u"/in/%1.txt"_s.arg(i), QByteArray(i * 1000, 'x'));
    for (int i = 0; i < folders; ++i)
        for (int part = 0; part < 5; ++part)
            writeFile(home() + u"/in/job %1/%2.txt"_s.arg(i).arg(part), "part");

    for (int i = 0; i < kills; ++i) {
        const int before = FileHandler::getFileCount(home());
        ASSERT_TRUE(m_server.start());
        // Each kill comes after at least one more file has left the remote side, so it falls
        // between jobs or into one. When none are left there is nothing to wait for.
        ASSERT_TRUE(waitFor([&] { return before == 0 || FileHandler::getFileCount(home()) < before; }));
        m_server.kill();
    }
    ASSERT_TRUE(m_server.start());
    const auto jobs = [&] { return QDir(outOf("Killed")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot); };
    // Asking for at least 50 lets the wait end when there are duplicates too; the exact count is
    // checked below. The remote folder must have lost its "job" folders as well as their files.
    EXPECT_TRUE(waitFor([&] { return jobs().size() >= files + folders && QDir(home() + "/in").isEmpty(); }))
        << jobs().size() << " jobs; still there: " << qPrintable(FileHandler::getFileList(home()).join(' '));
    EXPECT_TRUE(m_server.stop());

    QStringList names;
    for (const QString &job : jobs()) {
        names << JobName::fileNameWithoutPrefix(job);
        const QString path = outOf("Killed") + '/' + job;
        if (QFileInfo(path).isDir())
            EXPECT_EQ(FileHandler::getFileCount(path), 5) << qPrintable(job);
        else
            EXPECT_EQ(QFileInfo(path).size(), names.last().section('.', 0, 0).toInt() * 1000) << qPrintable(job);
    }
    EXPECT_EQ(names.size(), files + folders);
    // removeDuplicates returns how many entries it took out, so 0 means that no name came twice.
    EXPECT_EQ(names.removeDuplicates(), 0);
}
