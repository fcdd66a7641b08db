/*
 * Checks what a server does at a start, and after it, when something is absent, unreadable,
 * damaged or was interrupted. The tests prepare folders, settings or permissions first, start the
 * server as a process of its own, and then follow it through its log, its dashboard and the files
 * in the end folder. Where a flow is to run, it is saved and marked for reactivation before the
 * start. Fixed pauses stand only where the server does nothing that could be awaited.
 */
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/flow/script_package.h"
#include "server/support/designer_caller.h"
#include "server/support/flow_maker.h"
#include "server/support/server_process.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>

#include <csignal>
#include <cstdio>

using namespace ZECore;
using namespace std::chrono_literals;

namespace {

// A server with one flow, from folder "in" to folder "out".
class Restart : public testing::Test
{
protected:
    // The input folder must exist, since opening the file doesn't create it.
    void write(const QString &name) const
    {
        QFile file(server.root() + "/in/" + name);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write("content");
    }
    // Waits for the server first, so it can be called right after a start. Being reached and
    // accepting the settings are two things, and both are checked.
    void submit(const std::string &preferences) const
    {
        bool isAccepted = false;
        EXPECT_TRUE(waitFor([&] { return server.answers(); }));
        EXPECT_EQ(Designer(server)(ostrelservice::soap_call_ostrelservice__SubmitSettings,
                                   "<UserPreferences><Group>" + preferences + "</Group></UserPreferences>", isAccepted),
                  0);
        EXPECT_TRUE(isAccepted);
    }
    // Flows stop below the first limit, and a mere alert comes below the second. The tests use 0
    // for a limit that is never reached and 100000000, about 100 TB if taken as megabytes, for one
    // that no usual disk satisfies.
    void stopBelow(const std::string &megabytes, const std::string &alertBelow = "1000") const
    {
        submit("<UserPreference QSettingsKey=\"Processing/StopIfFreeDiskSpace\">" + megabytes +
               "</UserPreference><UserPreference QSettingsKey=\"ProblemAlerts/AlertIfFreeDiskSpace\">" + alertBelow +
               "</UserPreference>");
    }
    // Searches the whole answer, so the text may stand in any entry.
    bool dashboardHolds(const char *text) const
    {
        std::string dashboard;
        EXPECT_EQ(Designer(server)(ostrelservice::soap_call_ostrelservice__GetDashboardData, dashboard), 0);
        return dashboard.find(text) != std::string::npos;
    }
    // Counts plain files only. A job that is a folder would not show.
    qsizetype arrived() const { return QDir(out).entryList(QDir::Files).size(); }
    // Read from the file and not asked of the server, so it also works while the server is
    // stopping. "=1" would match a flow 12 too, but here there is only flow 1.
    bool isRememberedToSkip() const
    {
        return contentOf(server.root() + "/config/Corvane/Nevaro Server.conf").contains("FlowsToSkip=1");
    }

    // Must stay ahead of the two paths, which are made from its root when the fixture is built.
    ServerProcess server;
    const QString in = server.root() + "/in";
    const QString out = server.root() + "/out";
    FlowMaker maker{"1", "Overnight"};
};

} // namespace

TEST_F(Restart, AFlowWaitsForItsFolderAndAFolderForItsReturn)
{
    maker.connect(maker.folder("In", in), maker.folder("Out", out));
    ASSERT_TRUE(maker.save(server.dataFolder("flows")));
    // Removed after the flow was laid out and before the start, so the server knows a folder that
    // isn't there.
    ASSERT_TRUE(QDir().rmdir(in));
    server.reactivate("1");
    ASSERT_TRUE(server.start());
    // Messages are looked for with their placeholder %1, not with a name filled in.
    ASSERT_TRUE(waitFor([&] { return server.logHolds("Folder '%1' does not exist"); }));
    EXPECT_TRUE(server.logHolds("Flow %1 will be reactivated as soon as its folders"));
    EXPECT_FALSE(server.logHolds("Flow '%1' was activated"));
    ASSERT_TRUE(QDir().mkdir(in));
    write("a.txt");
    EXPECT_TRUE(waitFor([&] { return arrived() == 1; }));

    // Renamed and not removed, so the very same folder comes back while the flow is active.
    ASSERT_TRUE(QDir().rename(in, in + " is away"));
    std::this_thread::sleep_for(2s); // The folder is scanned each second, and the scans log nothing that could be awaited.
    ASSERT_TRUE(QDir().rename(in + " is away", in));
    write("b.txt");
    EXPECT_TRUE(waitFor([&] { return arrived() == 2; }));
    EXPECT_TRUE(server.stop());
}

TEST_F(Restart, AShorterScanPeriodCountsBeforeTheFormerOneIsOver)
{
    const auto scanEvery = [&](const std::string &seconds) {
        submit("<UserPreference QSettingsKey=\"Processing/ScanInputFolderEverySeconds\">" + seconds + "</UserPreference>");
    };
    maker.connect(maker.folder("In", in), maker.folder("Out", out));
    ASSERT_TRUE(maker.save(server.dataFolder("flows")));
    server.reactivate("1");
    // Its arrival shows that scans go on at the usual pace before the period is changed.
    write("a.txt");
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor([&] { return arrived() == 1; }));
    // With an hour between scans, "b.txt" would not be found in time. It arrives only if the new
    // period of one second cuts the running wait short.
    scanEvery("3600");
    std::this_thread::sleep_for(2s); // Nothing tells that the last of the former scans is over.
    write("b.txt");
    scanEvery("1");
    EXPECT_TRUE(waitFor([&] { return arrived() == 2; }));
}

TEST_F(Restart, SettingsThatCannotBeReadAreWaitedForAndNotReplaced)
{
    const QString settings = server.dataFolder("settings") + "/settingsNew.xml";
    ASSERT_TRUE(QFile::rename(settings, server.root() + "/kept"));
    // Opening such a link fails because it never comes to an end. Taking away permissions would
    // not stop a server that runs as root.
    ASSERT_TRUE(QFile::link(settings, settings)) << "a link to itself can't be opened, not even by root";
    ASSERT_TRUE(server.start());
    std::this_thread::sleep_for(1s); // A server that waits does nothing that could be awaited.
    // In one step: without any settings the server would begin new ones.
    ASSERT_EQ(std::rename(QFile::encodeName(server.root() + "/kept"), QFile::encodeName(settings)), 0);
    // An answer at the expected port shows that the old settings were read and not replaced by new
    // ones.
    EXPECT_TRUE(waitFor([&] { return server.answers(); })) << "its port stands in the settings";
}

TEST_F(Restart, LostPreferencesAreOnTheDashboardUntilTheyAreStoredAgain)
{
    const QString settings = server.dataFolder("settings") + "/settingsNew.xml";
    // A port that isn't a number spoils the preferences, while the file stays well-formed XML.
    writeFile(settings, contentOf(settings).replace("</Group>", "<UserPreference QSettingsKey=\"MailSend/SMTPPort\">x"
                                                                "</UserPreference></Group>"));
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(waitFor([&] { return server.answers(); }));
    EXPECT_TRUE(dashboardHolds("Server settings are corrupt"));
    // The limits don't matter here. It is the storing of preferences that has to clear the
    // message.
    stopBelow("0");
    EXPECT_TRUE(waitFor([&] { return !dashboardHolds("Server settings are corrupt"); }));
}

TEST_F(Restart, DamagedDataAreOnTheDashboard)
{
    // Both files break off within their first tag, so neither can be read as XML. The server must
    // answer nevertheless.
    writeFile(server.dataFolder("tickets/1A") + "/000001A.xml", "<Ticket");
    writeFile(server.dataFolder("settings") + "/UserGlobalData.xml", "<UserGlobalData");
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(waitFor([&] { return server.answers(); }));
    EXPECT_TRUE(dashboardHolds("Job tickets are damaged"));
    EXPECT_TRUE(dashboardHolds("The data that scripts share can't be read"));
}

TEST_F(Restart, DataThatCannotBeReadAreWaitedFor)
{
    maker.connect(maker.folder("In", in), maker.folder("Out", out));
    ASSERT_TRUE(maker.save(server.dataFolder("flows")));
    server.reactivate("1");
    write("a.txt");
    const QString users = server.dataFolder("settings") + "/users.db";
    writeFile(users, {});
    const QString copy = server.dataFolder("settings") + "/users of May.db";
    writeFile(copy, {});
    // It never gets its permissions back, so a server that waited for it would never deliver the
    // job.
    ASSERT_TRUE(QFile::setPermissions(copy, {})) << "nobody waits for this one";
    const QString scriptsData = server.dataFolder("settings") + "/UserGlobalData.xml";
    writeFile(scriptsData, "<UserGlobalData/>");
    ASSERT_TRUE(QFile::setPermissions(scriptsData, QFile::ReadOwner)) << "only scripts that change it need to write it";
    const QString counters = server.dataFolder("settings") + "/CountSettings.xml";
    writeFile(counters, "<Counters/>");
    // The server has to wait for each of these. One that gave up or went on without them could
    // lose data or leave the flow out.
    const QStringList places{server.dataFolder("tickets/1A"), server.dataFolder("flows"), users, counters};
    // Taken from a folder, so it includes the right to enter, which the folders in the list need.
    // The files among them just don't use it.
    const QFile::Permissions usual = QFile::permissions(places[0]);
    for (const QString &place : places)
        ASSERT_TRUE(QFile::setPermissions(place, {}));
    server.obeyFilePermissions();
    ASSERT_TRUE(server.start());
    // Released one by one, so the server can get past one place and be held up by the next. The
    // job arrives only after the last of the four.
    for (const QString &place : places) {
        std::this_thread::sleep_for(1s); // A server that waits does nothing that could be awaited.
        ASSERT_TRUE(QFile::setPermissions(place, usual));
    }
    EXPECT_TRUE(waitFor([&] { return arrived() == 1; }));
}

TEST_F(Restart, AFlowWhoseFileCannotBeReadRunsAsSoonAsItCan)
{
    maker.connect(maker.folder("In", in), maker.folder("Out", out));
    ASSERT_TRUE(maker.save(server.dataFolder("flows")));
    const QString file = server.dataFolder("flows/Flow_1.xml");
    const QFile::Permissions usual = QFile::permissions(file);
    ASSERT_TRUE(QFile::setPermissions(file, {}));
    // Without it a server that runs as root would read the file all the same, and there would be
    // nothing to wait for.
    server.obeyFilePermissions();
    server.reactivate("1");
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor([&] { return server.logHolds("can't be opened"); }));
    // No second start follows: the running server has to notice by itself that the file can be
    // read.
    ASSERT_TRUE(QFile::setPermissions(file, usual));
    write("a.txt");
    EXPECT_TRUE(waitFor([&] { return arrived() == 1; }));
}

TEST_F(Restart, AFlowWhoseFileWasDamagedIsMissedOnceThatIsRepaired)
{
    maker.connect(maker.folder("In", in), maker.folder("Out", out));
    ASSERT_TRUE(maker.save(server.dataFolder("flows")));
    const QString file = server.dataFolder("flows/Flow_1.xml");
    const QByteArray whole = contentOf(file);
    // Of 1000 bytes, 501 are cut off and 499 are left, so the closing tags are gone.
    writeFile(file, whole.chopped(1 + whole.size() / 2));
    server.reactivate("1");
    for (int start = 0; start < 2; ++start) { // Most people first try whether another start helps.
        ASSERT_TRUE(server.start());
        // The flow must be noted again at the second start too. If that start forgot it, nothing
        // would be missed after the repair.
        ASSERT_TRUE(waitFor([&] { return server.answers() && isRememberedToSkip(); }));
        ASSERT_TRUE(server.stop());
    }
    // The flow is whole again but doesn't simply run. The log has to tell that it was left out.
    writeFile(file, whole);
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor([&] { return server.logHolds("has not started again with the server"); }));
}

TEST_F(Restart, TheServerStartsOnADayThatSkipsTheTimeOfTheCleanUp)
{
    // It is noon, and daylight saving began at two.
    const QDateTime now = QDateTime::currentDateTimeUtc();
    // TZ counts the days from 0, while dayOfYear begins with 1: the first of March is day 59 in a
    // common year.
    const int today = now.date().dayOfYear() - 1;
    // The offset in TZ counts hours west of UTC. At 15 UTC it is 3, and at 5 UTC it is -7, which
    // gives 12 o'clock standard time either way, on the same date. The clock goes from two to
    // three today, so the hour between doesn't exist. The end, 100 days later, wraps at the turn
    // of the year: day 300 gives 35.
    qputenv("TZ", QString("AAA%1BBB,%2/2,%3/2").arg(now.time().hour() - 12).arg(today).arg((today + 100) % 365).toLatin1());
    EXPECT_TRUE(server.start());
    // Taken back as soon as the server has started with it, so that later tests keep their own
    // zone.
    qunsetenv("TZ");
    EXPECT_TRUE(waitFor([&] { return server.answers(); }));
}

TEST_F(Restart, JobsOfARemovedElementAreReported)
{
    maker.connect(maker.folder("In", in), maker.folder("Out", out));
    ASSERT_TRUE(maker.save(server.dataFolder("flows")));
    // The flow has no element "Proofs", yet the folder of that name lies where the flow's own
    // folders are. Its job would otherwise stay there unnoticed.
    writeFile(server.dataFolder("backing/Overnight/automanaged/Proofs") + "/_0000001_a.txt");
    server.reactivate("1");
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor([&] { return server.logHolds("still holds jobs of an element that has been removed"); }));
}

TEST_F(Restart, FlowsPauseWhileTheDiskIsAlmostFull)
{
    maker.connect(maker.folder("In", in), maker.folder("Out", out));
    ASSERT_TRUE(maker.save(server.dataFolder("flows")));
    server.reactivate("1");
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(waitFor([&] { return server.logHolds("Flow '%1' was activated"); }));
    // More than the disk has, so the running flow must stop at once.
    stopBelow("100000000");
    ASSERT_TRUE(waitFor([&] { return server.logHolds("Flow '%1' was deactivated"); }));
    EXPECT_TRUE(dashboardHolds("All active flows will be stopped"));
    write("a.txt");
    // Killed during the pause, so the next start has to know that the flow was only waiting.
    server.kill();
    ASSERT_TRUE(server.start());
    // The stop limit no longer holds the flow, but the alert limit does. A flow that has paused
    // waits until there is more room than that, so it doesn't stop and start around a single
    // value.
    stopBelow("0", "100000000");
    EXPECT_TRUE(waitFor([&] { return dashboardHolds("flows wait until"); }));
    // The alert limit is back at 1000, and now the job that came during the pause goes through.
    stopBelow("0");
    EXPECT_TRUE(waitFor([&] { return arrived() == 1; }));
    EXPECT_TRUE(server.stop());
}

TEST_F(Restart, AFlowThatHeldUpTheStopStaysOffAfterAKill)
{
    const QString declaration = "<Object><ElementFields><Name>Rest</Name><PositionInElementPane>Custom:</PositionInElementPane>"
                                "<ExecutionMode>Concurrent</ExecutionMode></ElementFields></Object>";
    // The job sleeps for 60 seconds and so outlasts the 20 that the test allows for the flow to be
    // noted.
    ASSERT_TRUE(ScriptPackageManager::create(server.dataFolder("third-party-plugins/Rest") + "/Rest.sscript", declaration,
                                             "function jobArrived(s, job) { s.sleep(60); }", true, {}));
    ASSERT_TRUE(FlowStaticInfoManager::instance().setStaticPlugin(declaration, {}));
    maker.connect(maker.folder("In", in), maker.element("Rest", "Rest"));
    ASSERT_TRUE(maker.save(server.dataFolder("flows")));
    write("a.txt");
    server.reactivate("1");
    ASSERT_TRUE(server.start());
    // The script must be running when the stop is asked for, or nothing would hold it up.
    ASSERT_TRUE(waitFor([&] { return server.logHolds("Executing"); }));
    // Only asks and doesn't wait for the end, because the server is to be killed while it is still
    // stopping.
    server.askToStop();
    // The note must be on disk before the kill, since the next start has nothing else to go by.
    ASSERT_TRUE(waitFor([&] { return isRememberedToSkip(); }, 20s));
    server.kill();
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor(
        [&] { return server.logHolds("Flow %1 is not automatically reactivated since the server was terminated unexpectedly"); },
        20s));
    EXPECT_TRUE(server.stop());
    EXPECT_EQ(QDir(in).entryList(QDir::Files).size(), 1) << "its job waits";
}

TEST_F(Restart, AJobThatIsBeingPackedHoldsUpNoStopAndIsPackedAgain)
{
    // That is 1,099,511,627,776 bytes, far too many to be packed before the stop comes.
    constexpr qint64 terabyte = 1ll << 40; // Of zeros, which take no room.
    const FlowObject pack = maker.element("Compress", "Pack");
    maker.connect(maker.folder("In", in), pack);
    maker.connect(pack, maker.folder("Out", out), "Move");
    ASSERT_TRUE(maker.save(server.dataFolder("flows")));
    server.reactivate("1");
    write("poster.tif");
    ASSERT_TRUE(QFile::resize(in + "/poster.tif", terabyte));
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(waitFor([&] { return server.logHolds("Compressing job"); }));
    // Packing has to break off for this, as it would never be through in time.
    EXPECT_TRUE(server.stop());

    const QStringList waiting = QDir(in).entryList(QDir::Files);
    // The server may have given the file another name, so the one that is found is used from here
    // on.
    ASSERT_EQ(waiting.size(), 1);
    EXPECT_EQ(QFileInfo(in + '/' + waiting[0]).size(), terabyte);
    // One byte is left, so the second packing ends soon.
    ASSERT_TRUE(QFile::resize(in + '/' + waiting[0], 1));
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor([&] { return arrived() == 1; }));
    EXPECT_TRUE(server.stop());
    EXPECT_TRUE(QDir(in).isEmpty(QDir::Files));
}

// Whoever shuts down the machine tells everybody to end, and the program is faster than the server.
TEST_F(Restart, AJobWhoseProgramEndsWithTheServerIsRepeated)
{
    const QString declaration = "<Object><ElementFields><Name>Work</Name><PositionInElementPane>Custom:</PositionInElementPane>"
                                "<OutgoingConnections>One</OutgoingConnections><ConnectionType>Move</ConnectionType>"
                                "<ExecutionMode>Concurrent</ExecutionMode></ElementFields></Object>";
    const QString program = server.root() + "/program";
    // The shell writes its process number to another name and then renames it, so the test never
    // reads half a number. With exec the sleep takes over that number, and the signal hits it
    // directly. The script either waits within Process.execute or, once ".asks" exists, asks for
    // the exit code itself. Both ways lead to job.fail when the program ends.
    const QString script =
        QString("function jobArrived(s, job) { if (File.exists('%1.done')) return job.sendToSingle(job.getPath());"
                "const command = ['-c', 'echo $$ > %1.new; mv %1.new %1; exec sleep 60'];"
                "if (!File.exists('%1.asks')) Process.execute('/bin/sh', command);"
                "else { const p = new Process('/bin/sh', command); p.start(); while (p.getExitCode() < 0) s.sleep(0.02); }"
                "job.fail('Ended'); }")
            .arg(program);
    ASSERT_TRUE(ScriptPackageManager::create(server.dataFolder("third-party-plugins/Work") + "/Work.sscript", declaration, script,
                                             true, {}));
    ASSERT_TRUE(FlowStaticInfoManager::instance().setStaticPlugin(declaration, {}));
    const FlowObject work = maker.element("Work", "Work");
    maker.connect(maker.folder("In", in), work);
    maker.connect(work, maker.folder("Out", out), "Move");
    ASSERT_TRUE(maker.save(server.dataFolder("flows")));
    write("a.txt");
    server.reactivate("1");
    // One round for each way in which a script can wait for its program, with the same job both
    // times.
    for (const bool asks : {false, true}) {
        if (asks)
            writeFile(program + ".asks");
        ASSERT_TRUE(server.start());
        ASSERT_TRUE(waitFor([&] { return QFile::exists(program); }));
        // The program ends first, so the script may get to job.fail before the server is told to
        // stop. The job must not count as failed for that.
        ASSERT_EQ(::kill(contentOf(program).trimmed().toInt(), SIGTERM), 0);
        EXPECT_TRUE(server.stop());
        // The next round waits for this file to appear, and an old one would give it the number of
        // a process that has ended.
        ASSERT_TRUE(QFile::remove(program));
    }
    // Now the script sends the job on without starting a program. It can arrive only if neither
    // round has made it a problem job.
    writeFile(program + ".done");
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor([&] { return arrived() == 1; }));
}
