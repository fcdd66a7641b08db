/*
 * Plays the life of an installation by loading one OstrelSettings object after another, each
 * standing for a start of the server. What one object leaves behind reaches the next through the
 * settings file, the machine and user settings, and the data folders. A submission changes most
 * values at once, but a new port or data root takes effect only when a later object loads, and a
 * move of the data stays pending until finishAppDataMove(). The tests damage or change that stored
 * state between two loads, then check the result of load(), its notice and the folders.
 */
#include "server/settings/ostrel_settings.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/tree_copy.h"
#include "corekit/xml/xml_node.h"
#include "env/env_manager.h"
#include "env/ports.h"
#include "platform/settings_store.h"
#include "server/support/numbered_jobs.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QSettings>
#include <QTcpServer>
#include <QTemporaryDir>

#include <csignal>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/ptrace.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace ZECore;

namespace {

// Asks for the path anew each time, because the settings folder follows the data root when that is
// moved.
QString fileOf(const OstrelSettings &settings)
{
    return settings.values()->settings + "/settingsNew.xml";
}

// Gives the form that submit() takes, with all entries in one group. Tests also write it straight
// into a settings file, to get one that holds nothing but these entries.
QString submission(const std::vector<std::pair<QString, QString>> &entries)
{
    XmlNode document{.name = "UserPreferences"};
    XmlNode &group = document.add("Group");
    for (const auto &[key, value] : entries)
        group.add("UserPreference", value).setAttribute("QSettingsKey", key);
    return document.toXml();
}

// Runs the work in a process of its own, which is killed at its system call of this number. False when it has ended before.
bool isKilledAfter(int calls, const std::function<void()> &work)
{
    // The child asks to be traced and stops itself before the work begins, so the first waitpid
    // finds it halted and the count starts there. It leaves with _exit, which skips the exit
    // handlers that it has inherited from the test process.
    const pid_t child = ::fork();
    if (child == 0) {
        ::ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
        ::raise(SIGSTOP);
        work();
        ::_exit(0);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    // Each call stops it twice, when it begins and when it ends.
    for (int stops = 0; WIFSTOPPED(status) && stops < 2 * calls; ++stops) {
        // SIGTRAP and SIGSTOP come from the tracing itself and are swallowed. Another signal is
        // handed on, as it would otherwise be lost to the child.
        const int signal = WSTOPSIG(status) == SIGTRAP || WSTOPSIG(status) == SIGSTOP ? 0 : WSTOPSIG(status);
        ::ptrace(PTRACE_SYSCALL, child, nullptr, signal);
        ::waitpid(child, &status, 0);
    }
    // A child that is no longer stopped has ended and was already collected by waitpid. Otherwise
    // it is killed and then waited for, so that it is surely gone before the caller looks at the
    // files.
    if (!WIFSTOPPED(status))
        return false;
    ::kill(child, SIGKILL);
    ::waitpid(child, &status, 0);
    return true;
}

// Each test begins with an installation that was never started.
class ServerSettings : public testing::Test
{
protected:
    // NEVARO_ROOT must name a folder made for tests, as everything in it is deleted. The test that
    // kills moves also calls this before each round.
    void SetUp() override { QDir(qEnvironmentVariable("NEVARO_ROOT")).removeRecursively(); }
};

} // namespace

TEST_F(ServerSettings, FirstStartMakesThemAndTheNextOneFindsThem)
{
    OstrelSettings first;
    EXPECT_EQ(first.load(), OstrelSettings::Loaded::New);
    const auto values = first.values();
    EXPECT_EQ(values->designerPort, 51003);
    EXPECT_EQ(values->cleanUpAt, QTime(2, 0));
    EXPECT_EQ(values->serverName, "Nevaro Server");
    EXPECT_GE(values->designerPassword.size(), 40);
    for (const QString &folder : {values->backing, values->tickets, values->flows, values->problemFiles, values->logExportFolder})
        EXPECT_TRUE(QDir(folder).exists()) << folder;
    // The first start also publishes the port in the machine settings under the designer's id,
    // apart from the server's own file.
    EXPECT_EQ(platform::openSettings(platform::SettingsScope::Machine, EnvManager::designerId())
                  ->value("InternalCommunication/PortForListeningToPictora")
                  .toInt(),
              51003);

    OstrelSettings second;
    EXPECT_EQ(second.load(), OstrelSettings::Loaded::Ok);
    // The whole XML is compared, so a second start must neither make new values nor lose any.
    EXPECT_EQ(second.getXml(), first.getXml());
}

TEST_F(ServerSettings, OneBadEntryCostsNothingElse)
{
    OstrelSettings first;
    ASSERT_EQ(first.load(), OstrelSettings::Loaded::New);
    ASSERT_TRUE(first.submit(submission({{"MailSend/SMTPServerAddress", "smtp"},
                                         {"MailSend/SMTPPassword", "s3cret"},
                                         {"Processing/ConcurrentFileTransfers", "7"}})));
    const QByteArray stored = contentOf(fileOf(first));
    // Only the number is spoiled, the XML stays well formed. The copy is needed because replace()
    // works in place and stored is const.
    writeFile(fileOf(first), QByteArray(stored).replace(">7<", ">many<"));
    const QString key = qEnvironmentVariable("NEVARO_ROOT") + "/machine/secret.key";
    // Without its key the stored password cannot be read, which gives the same load a second,
    // different fault.
    ASSERT_TRUE(QFile::rename(key, key + " is away"));

    OstrelSettings second;
    EXPECT_EQ(second.load(), OstrelSettings::Loaded::Repaired);
    EXPECT_TRUE(second.loadNotice().text.contains("ConcurrentFileTransfers"));
    // The spoiled 7 gives way to 2, while the mail server from the same submission is kept.
    EXPECT_EQ(second.values()->fileTransfers, 2);
    EXPECT_EQ(second.values()->mail.smtpServer, "smtp");
    EXPECT_EQ(second.values()->root, first.values()->root);
    // The file is kept under another name before the repaired one takes its place, so the
    // unreadable entry can still be looked up.
    EXPECT_TRUE(contentOf(second.values()->settings + "/settingsNew.bad").contains(">many<"));

    EXPECT_TRUE(second.loadNotice().text.contains("SMTPPassword"));
    // std::rename replaces a file that is already there, which QFile::rename refuses to do. The
    // third load then reads the password again, so the second one must have kept the stored entry
    // although it could not read it.
    ASSERT_EQ(std::rename(QFile::encodeName(key + " is away"), QFile::encodeName(key)), 0);
    OstrelSettings third;
    EXPECT_EQ(third.load(), OstrelSettings::Loaded::Ok);
    EXPECT_EQ(third.values()->mail.smtpPassword, "s3cret");
}

TEST_F(ServerSettings, AFileThatNamesNoFolderForTheLogLeavesItInTheData)
{
    OstrelSettings first;
    ASSERT_EQ(first.load(), OstrelSettings::Loaded::New);
    // Replaces the whole file by a single entry, so the folder for the log has to come from the
    // defaults.
    writeFile(fileOf(first), submission({{"Logging/ExportMessagesToXML", "Yes"}}).toUtf8());

    OstrelSettings second;
    second.load();
    EXPECT_TRUE(second.values()->exportLog);
    EXPECT_EQ(second.values()->logExportFolder, first.values()->logExportFolder);
}

TEST_F(ServerSettings, AFileThatCannotBeReadIsReportedAlsoWhenItCannotBeReplaced)
{
    OstrelSettings first;
    ASSERT_EQ(first.load(), OstrelSettings::Loaded::New);
    // A folder with the name of the file can neither be read as a file nor be overwritten by one,
    // so loading and saving both fail. The notice has to tell of both.
    ASSERT_TRUE(QFile::remove(fileOf(first)) && QDir().mkdir(fileOf(first)));
    OstrelSettings second;
    EXPECT_EQ(second.load(), OstrelSettings::Loaded::Repaired);
    EXPECT_TRUE(second.loadNotice().text.contains("loading default settings")) << second.loadNotice().text;
    EXPECT_TRUE(second.loadNotice().text.contains("Failed save file"));
}

TEST_F(ServerSettings, AreFoundInTheStandardFolderWhenTheMachineHasForgottenIt)
{
    OstrelSettings first;
    ASSERT_EQ(first.load(), OstrelSettings::Loaded::New);
    const QTemporaryDir place;
    // The mail server shows later that this very file was found, although the new root submitted
    // with it is not followed.
    ASSERT_TRUE(first.submit(
        submission({{"MailSend/SMTPServerAddress", "smtp"}, {"ApplicationData/ApplicationDataRoot", place.path()}})));
    platform::openSettings(platform::SettingsScope::Machine, EnvManager::serverId())->remove("SettingsFolder");

    OstrelSettings second;
    EXPECT_EQ(second.load(), OstrelSettings::Loaded::Ok);
    EXPECT_EQ(second.values()->mail.smtpServer, "smtp");
    EXPECT_EQ(second.values()->root, first.values()->root) << "a move may have been done already, and must not be repeated";
    EXPECT_FALSE(second.getAppDataMoveInfo());
}

TEST_F(ServerSettings, OfACopyAreItsOwnAlsoWhenAnEarlierVersionHasMadeThem)
{
    OstrelSettings copy;
    ASSERT_EQ(copy.load(), OstrelSettings::Loaded::New);
    const QTemporaryDir original;
    writeFile(original.path() + "/settings/settingsNew.xml", contentOf(fileOf(copy)));
    const auto machine = platform::openSettings(platform::SettingsScope::Machine, EnvManager::serverId());
    // The machine now points to the folder of the original, whose file has the same content as
    // that of the copy. findFolder() therefore cannot tell them apart by what they contain, and
    // must still choose the folder of the copy.
    machine->setValue("SettingsFolder", original.path() + "/settings");
    machine->remove("StandardSettingsFolder");
    // The object stays open, so its changes are written out explicitly before findFolder() looks
    // at the machine settings.
    machine->sync();
    EXPECT_EQ(OstrelSettings::findFolder(), copy.values()->settings);
}

TEST_F(ServerSettings, TellWhenAnotherServerWorksOnTheData)
{
    OstrelSettings first;
    const QTemporaryDir place;
    ASSERT_EQ(first.load(), OstrelSettings::Loaded::New);
    platform::openSettings(platform::SettingsScope::Machine, EnvManager::serverId())
        ->setValue("SettingsFolder", place.path() + "/settings");
    // A lock of flock() belongs to the opened file, not to the process, so it also shuts out a
    // second opening by this same process. That lets the test play the other server.
    const int other = ::open(QFile::encodeName(place.path()), O_RDONLY | O_DIRECTORY);
    ASSERT_EQ(::flock(other, LOCK_EX), 0);
    // The root is the parent of the settings folder: place/settings leads to place. Closing the
    // descriptor gives up the lock, and the answer becomes empty.
    EXPECT_EQ(OstrelSettings::rootInUse(), place.path());
    ::close(other);
    EXPECT_EQ(OstrelSettings::rootInUse(), "");
}

TEST_F(ServerSettings, AnEarlierVersionsSettingsAreTakenOrReported)
{
    OstrelSettings first;
    ASSERT_EQ(first.load(), OstrelSettings::Loaded::New);
    const QString old = first.values()->settings + "/settings.xml";
    writeFile(old, submission({{"MailSend/SMTPServerAddress", "smtp"}}).toUtf8());
    // The older file is only consulted once the present one is gone. The result is still New, but
    // with the mail server taken over.
    ASSERT_TRUE(QFile::remove(fileOf(first)));
    OstrelSettings second;
    EXPECT_EQ(second.load(), OstrelSettings::Loaded::New);
    EXPECT_EQ(second.values()->mail.smtpServer, "smtp");

    // An older file that cannot be parsed does not stop the start. New settings are made, and the
    // notice names the file.
    writeFile(old, "no XML");
    ASSERT_TRUE(QFile::remove(fileOf(first)));
    OstrelSettings third;
    EXPECT_EQ(third.load(), OstrelSettings::Loaded::New);
    EXPECT_TRUE(third.loadNotice().text.contains(old)) << third.loadNotice().text;
}

TEST_F(ServerSettings, ASubmissionCountsAsAWholeOrNotAtAll)
{
    OstrelSettings settings;
    ASSERT_EQ(settings.load(), OstrelSettings::Loaded::New);
    int changes = 0;
    settings.setChanged([&](const SettingsValues &) { ++changes; });

    EXPECT_TRUE(settings.submit(submission({{"MailSend/SMTPPassword", "s3cret"},
                                            {"ErrorHandling/AbortProcessesAfter", "0"},
                                            {"InternalCommunication/PortForListeningToPictora", "51999"}})));
    EXPECT_EQ(settings.values()->mail.smtpPassword, "s3cret");
    // The submitted 0 is turned into a whole day, 1440 minutes.
    EXPECT_EQ(settings.values()->abortProcessesMinutes, 24 * 60);
    EXPECT_EQ(settings.values()->designerPort, 51003) << "a port counts at the next start";
    EXPECT_TRUE(settings.getXml().contains(">s3cret<"));
    // getXml() gives the password in clear, but the file must not contain it.
    EXPECT_FALSE(contentOf(fileOf(settings)).contains("s3cret"));
    EXPECT_EQ(changes, 2) << "at once, and after the submission";

    const QByteArray before = contentOf(fileOf(settings));
    // Each bad entry travels with a valid mail server, so a submission accepted in part would show
    // in the file or in smtpServer. Among them are an hour past 23, a port above 65535 and 51053,
    // the port of the watchdog. Only the first pair names its type, and the list takes its element
    // type from it.
    for (const auto &[key, value] : {std::pair("Processing/ScanInputFolderEverySeconds", "often"),
                                     {"MailSend/SMTPAuth", "maybe"},
                                     {"Logging/SavingLogMessages", "fast"},
                                     {"ApplicationData/RunCleanupStartingAt", "25:00"},
                                     {"ApplicationData/ApplicationDataRoot", "/does/not/exist"},
                                     {"ApplicationData/ApplicationDataRoot", "/"},
                                     {"ApplicationData/ApplicationDataRoot", "/proc"},
                                     {"InternalCommunication/PortForListeningToQuillon", "70000"},
                                     {"InternalCommunication/PortForListeningToPictora", "51053"}})
        EXPECT_FALSE(settings.submit(submission({{"MailSend/SMTPServerAddress", "other"}, {key, value}}))) << key;
    EXPECT_FALSE(settings.submit("<UserPreferences><Group>"));
    EXPECT_EQ(contentOf(fileOf(settings)), before);
    EXPECT_EQ(settings.values()->mail.smtpServer, "");
}

TEST_F(ServerSettings, APortThatAnotherUserChoosesCountsMoreThanAnEarlierOne)
{
    const QString key = "InternalCommunication/PortForListeningToPictora";
    // Above those that the system hands out: any outgoing connection could have taken one of these.
    platform::openSettings(platform::SettingsScope::User, EnvManager::designerId())->setValue(key, 65100);
    OstrelSettings settings;
    ASSERT_EQ(settings.load(), OstrelSettings::Loaded::New);
    EXPECT_EQ(settings.values()->designerPort, 65100);
    // The later choice wins: the next start takes 65101, although the user settings began with
    // 65100.
    ASSERT_TRUE(settings.submit(submission({{key, "65101"}})));
    OstrelSettings next;
    ASSERT_EQ(next.load(), OstrelSettings::Loaded::Ok);
    EXPECT_EQ(next.values()->designerPort, 65101);
}

TEST_F(ServerSettings, APortThatCannotBeOpenedFallsBackToTheOneThatWorked)
{
    const QString key = "InternalCommunication/PortForListeningToPictora";
    ASSERT_EQ(OstrelSettings().load(), OstrelSettings::Loaded::New);
    QTcpServer stranger;
    // Without a port number the system picks a free one, which stays taken as long as stranger
    // lives.
    ASSERT_TRUE(stranger.listen(QHostAddress::LocalHost));
    const int watchdogPort = 51053;
    // One port is held by somebody else, the other is reserved for the watchdog. The cast gives
    // both the same type, as the list requires.
    for (const int wanted : {int(stranger.serverPort()), watchdogPort}) {
        platform::openSettings(platform::SettingsScope::User, EnvManager::designerId())->setValue(key, wanted);
        OstrelSettings settings;
        // The settings themselves are sound, so this counts as Ok and not as Repaired. The refused
        // port is only mentioned in the notice, and 51003 stays in force.
        ASSERT_EQ(settings.load(), OstrelSettings::Loaded::Ok);
        EXPECT_EQ(settings.values()->designerPort, 51003);
        EXPECT_EQ(ports::inForce(key), 51003);
        EXPECT_TRUE(settings.loadNotice().text.contains(QString::number(wanted)));
    }
}

TEST_F(ServerSettings, AnotherRootTakesAllDataAtTheNextStart)
{
    QTemporaryDir place;
    const QString chosen = place.path();
    const QString key = "ApplicationData/ApplicationDataRoot";
    OstrelSettings first;
    ASSERT_EQ(first.load(), OstrelSettings::Loaded::New);
    const QString old = first.values()->root;
    writeFile(first.values()->flows + "/Flow_1.xml", "<Flow/>");
    // The flows folder lies below the present root, so the data would have to be moved into
    // themselves.
    EXPECT_FALSE(first.submit(submission({{key, first.values()->flows}}))) << "inside the present one";
    writeFile(chosen + "/temp/letter.txt");
    EXPECT_FALSE(first.submit(submission({{key, chosen}}))) << "the server would empty somebody's own folder";
    ASSERT_TRUE(QDir(chosen + "/temp").removeRecursively());
    ASSERT_TRUE(first.submit(submission({{key, chosen}})));
    // Submitting only records the wish. Paths stay valid for the running server until the next
    // load.
    EXPECT_EQ(first.values()->root, old);

    writeFile(old + "/scripted-plugins/Count/Count.sscript", "a script");
    // Hotfolder does not belong to the server's data, so it must stay behind when the rest is
    // moved.
    writeFile(old + "/Hotfolder/customer.pdf", "somebody's file");
    writeFile(first.values()->backing + "/Jobs/In/a.pdf", "a whole job");
    writeFile(first.values()->backing + "/Jobs/In/b.pdf", "another");
    for (int start = 0; start < 2; ++start) { // killed before flows and tickets have their new paths: the next start goes on
        OstrelSettings second;
        ASSERT_EQ(second.load(), OstrelSettings::Loaded::Ok);
        EXPECT_EQ(second.values()->root, chosen);
        EXPECT_EQ(contentOf(second.values()->flows + "/Flow_1.xml"), "<Flow/>");
        EXPECT_EQ(contentOf(second.values()->backing + "/Jobs/In/a.pdf"), "a whole job");
        EXPECT_EQ(contentOf(second.values()->backing + "/Jobs/In/b.pdf"), "another");
        EXPECT_EQ(contentOf(chosen + "/scripted-plugins/Count/Count.sscript"), "a script");
        EXPECT_FALSE(QFile::exists(chosen + "/Hotfolder"));
        // The move is reported again at the second start too, because nobody has called
        // finishAppDataMove() yet.
        EXPECT_EQ(second.getAppDataMoveInfo(), std::pair(old, chosen));
        EXPECT_EQ(QDir(old).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList("Hotfolder"));
        // Saving another preference in between must not drop the record of the move, which the
        // second round checks.
        EXPECT_TRUE(second.submit(submission({{"MailSend/SMTPServerAddress", "smtp"}})));
    }
    OstrelSettings third;
    ASSERT_EQ(third.load(), OstrelSettings::Loaded::Ok);
    // These bytes still record the pending move. Writing them back later plays a finish that never
    // reached the disk.
    const QByteArray unfinished = contentOf(fileOf(third));
    third.finishAppDataMove();
    EXPECT_FALSE(third.getAppDataMoveInfo());

    // The disk was full, so the file does not tell that the move is finished. The old folder is somebody else's by now.
    writeFile(fileOf(third), unfinished);
    writeFile(old + "/flows/letter.txt");
    OstrelSettings again;
    ASSERT_EQ(again.load(), OstrelSettings::Loaded::Ok);
    again.finishAppDataMove();
    EXPECT_FALSE(again.getAppDataMoveInfo());
    // Finishing a second time must not clear the old folder, though flows is a name that the
    // server used there.
    EXPECT_TRUE(QFile::exists(old + "/flows/letter.txt"));

    ASSERT_TRUE(place.remove());
    OstrelSettings fourth;
    EXPECT_EQ(fourth.load(), OstrelSettings::Loaded::Failed) << "a disk that isn't mounted is not replaced by an empty folder";
}

// The next start goes on, whichever system call was the last one. All of them: NEVARO_CALLS_BETWEEN_KILLS=1
TEST_F(ServerSettings, AMoveThatIsKilledAtAnyMomentLosesAndDoublesNothing)
{
    const QString key = "ApplicationData/ApplicationDataRoot";
    const QString jobs = "/backing/Jobs/In";
    // With the default, the rounds stop the child after 397, 794, 1191 calls and so on. A step of
    // 1 tries each call, at the cost of a full round for each.
    const int step = numberFromEnvironment("NEVARO_CALLS_BETWEEN_KILLS", 397);
    // The way back differs because the folder that is left then holds a customer's file, and the
    // one that is entered has been used before.
    for (const bool isWayBack : {false, true}) {
        bool isKilled = true;
        // Goes on until a load ends before its kill is due. That last round checks an undisturbed
        // move.
        for (int calls = step; isKilled; calls += step) {
            SetUp();
            const QTemporaryDir place;
            writeFile(place.path() + "/Hotfolder/customer.pdf", "somebody's file");
            OstrelSettings before;
            ASSERT_EQ(before.load(), OstrelSettings::Loaded::New);
            QString old = before.values()->root;
            QString chosen = place.path();
            if (isWayBack) {
                // The way back needs data that already live in the chosen place. So a first move
                // is made and finished, then the two roots trade roles.
                ASSERT_TRUE(before.submit(submission({{key, chosen}})));
                OstrelSettings moved;
                ASSERT_EQ(moved.load(), OstrelSettings::Loaded::Ok);
                moved.finishAppDataMove();
                std::swap(old, chosen);
            }
            OstrelSettings last;
            ASSERT_EQ(last.load(), OstrelSettings::Loaded::Ok);
            writeFile(old + jobs + "/a.pdf", "a whole job");
            writeFile(old + jobs + "/folder/b.pdf", "another");
            writeFile(old + "/flows/Flow_1.xml", "<Flow/>");
            // The relative name systemdata leads back to the root of a new installation, which the
            // check of root below confirms.
            ASSERT_TRUE(last.submit(submission({{key, isWayBack ? "systemdata" : chosen}})));

            isKilled = isKilledAfter(calls, [] { (void)OstrelSettings().load(); });
            QStringList expected{"a.pdf", "folder/b.pdf"};
            // If the old job folder still exists after the kill, a job can arrive there, and the
            // next start has to bring it along as well.
            if (QDir(old + jobs).exists()) { // People don't know that the data are being moved.
                writeFile(old + jobs + "/late.pdf", "late");
                expected << "late.pdf";
            }
            OstrelSettings next;
            ASSERT_EQ(next.load(), OstrelSettings::Loaded::Ok) << calls;
            ASSERT_EQ(next.values()->root, chosen) << calls << qPrintable(next.loadNotice().text);
            // The exact list shows loss and doubling alike: a file that is missing, or one that is
            // there under a second name, breaks it.
            ASSERT_EQ(FileHandler::getFileList(chosen + jobs), expected) << calls;
            ASSERT_EQ(contentOf(chosen + jobs + "/a.pdf"), "a whole job") << calls;
            ASSERT_EQ(contentOf(chosen + "/flows/Flow_1.xml"), "<Flow/>") << calls;
            // Nothing of the server may remain at the old root. Only on the way back is the
            // customer's file left, since it was there before the data came.
            ASSERT_EQ(FileHandler::getFileList(old), isWayBack ? QStringList("Hotfolder/customer.pdf") : QStringList()) << calls;
            ASSERT_FALSE(QFile::exists(chosen + "/.nevaro-move")) << calls;
        }
    }
}

TEST_F(ServerSettings, AnotherRootThatSomebodyHasUsedMeanwhileIsLeftAlone)
{
    const QTemporaryDir place;
    OstrelSettings first;
    ASSERT_EQ(first.load(), OstrelSettings::Loaded::New);
    ASSERT_TRUE(first.submit(submission({{"ApplicationData/ApplicationDataRoot", place.path()}})));
    // The folder was free when it was submitted, so the check has to be made again when the move
    // begins.
    writeFile(place.path() + "/logs/letter.txt", "a letter");

    OstrelSettings second;
    ASSERT_EQ(second.load(), OstrelSettings::Loaded::Ok);
    EXPECT_EQ(second.values()->root, first.values()->root);
    EXPECT_EQ(contentOf(place.path() + "/logs/letter.txt"), "a letter");
    // Hidden entries are listed too, so that a given-up move leaves no trace of itself beside the
    // letter.
    EXPECT_EQ(QDir(place.path()).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot).join(' '), "logs");

    // Meanwhile the other preferences can be changed.
    EXPECT_TRUE(second.submit(submission({{"MailSend/SMTPServerAddress", "smtp"}})));
    EXPECT_EQ(second.values()->root, first.values()->root);
}

TEST_F(ServerSettings, TellWhyTheDataStayWhereTheyAre)
{
    const QTemporaryDir place;
    OstrelSettings first;
    ASSERT_EQ(first.load(), OstrelSettings::Loaded::New);
    ASSERT_TRUE(first.submit(submission({{"ApplicationData/ApplicationDataRoot", place.path()}})));
    const QString pipe = first.values()->flows + "/pipe";
    // A pipe has no content that could be copied, and opening it to read would wait for a writer.
    // The move is given up, the old root stays in use, and the notice names the pipe.
    ASSERT_EQ(::mkfifo(QFile::encodeName(pipe), 0600), 0);

    OstrelSettings second;
    ASSERT_EQ(second.load(), OstrelSettings::Loaded::Ok);
    EXPECT_EQ(second.values()->root, first.values()->root);
    EXPECT_TRUE(second.loadNotice().text.contains(pipe)) << qPrintable(second.loadNotice().text);
}

TEST_F(ServerSettings, AnotherRootTakesAlsoWhatArrivesWhileTheDataAreCopied)
{
    const QTemporaryDir place;
    OstrelSettings first;
    ASSERT_EQ(first.load(), OstrelSettings::Loaded::New);
    writeFile(first.values()->backing + "/Jobs/In/early.pdf", "early");
    writeFile(first.values()->flows + "/Flow_1.xml", "<Flow/>");
    ASSERT_TRUE(first.submit(submission({{"ApplicationData/ApplicationDataRoot", place.path()}})));

    const QString late = "/Jobs/In/late.pdf";
    bool hasArrived = false;
    const CopyObserver arrival([&](qint64) {
        // Once flows has appeared at the new place the copying is under way, and a job arrives in
        // the old folder. std::exchange lets this happen a single time, however often the observer
        // is called.
        if (QFile::exists(place.path() + "/flows") && !std::exchange(hasArrived, true))
            writeFile(first.values()->backing + late, "late");
        return true;
    });
    OstrelSettings second;
    ASSERT_EQ(second.load(), OstrelSettings::Loaded::Ok);
    // Without this the test could pass although nothing had arrived during the copying.
    ASSERT_TRUE(hasArrived);
    EXPECT_EQ(contentOf(second.values()->backing + late), "late");
}
