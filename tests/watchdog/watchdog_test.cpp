#include "platform/paths.h"
#include "platform/process.h"
#include "services/krdH.h"
#include "services/namespaces.h"
#include "services/soap_context.h"
#include "support/files.h"
#include "support/reserved_port.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QTcpServer>
#include <QTemporaryDir>

#include <csignal>

#include <grp.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace std::chrono_literals;

constexpr uid_t nobody = 65534;

// The real program watches a stand-in, in an installation and a program folder of their own.
class WatchdogTest : public testing::Test
{
protected:
    void SetUp() override
    {
        // The programs are expected beside the test program. Copies let a test replace or remove
        // them without touching the build.
        const QString programs = QFileInfo(platform::applicationFilePath()).path();
        ASSERT_TRUE(QFile::copy(programs + "/NevaroWatchdog", m_root.filePath("NevaroWatchdog")));
        ASSERT_TRUE(QFile::copy(programs + "/stand_ins/Nevaro_Service", m_root.filePath("Nevaro_Service")));
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert("NEVARO_ROOT", m_root.path());
        // The copies lie outside the build folder, so the loader has to be told where the
        // libraries are.
        environment.insert("LD_LIBRARY_PATH", programs);
        m_watchdog.setProcessEnvironment(environment);
        write("config/Corvane/Nevaro Designer.conf",
              "[InternalCommunication]\nPortForListeningByWatchdog=" + QByteArray::number(m_port) + '\n');
        // Small values keep the tests short: two restarts are used up and a hang is noticed
        // quickly. Both files must exist before the watchdog starts.
        write("machine/Corvane/Nevaro Watchdog/CustomSettings.prefs",
              "#BEGINPREFS\n\"ProcessMonitoring\"\n#BEGINDICT\n\"PingInterval\" \"1\"\n\"MaxNumberOfRestarts\" \"2\"\n"
              "\"SoapTimeout\" \"1\"\n#ENDDICT\n#ENDPREFS\n");
    }

    void TearDown() override
    {
        // The watchdog goes first, since it would replace a server killed under its eyes. The
        // servers do not end with it and are looked up by their folder.
        m_watchdog.kill();
        m_watchdog.waitForFinished();
        for (const ProcessRef &server : SystemProcess::find("Nevaro_Service", m_root.path()))
            SystemProcess::kill(server);
    }

    void write(const QString &name, const QByteArray &content) { writeFile(m_root.filePath(name), content); }
    QByteArray read(const QString &name) const { return contentOf(m_root.filePath(name)); }

    void start()
    {
        m_watchdog.start(m_root.filePath("NevaroWatchdog"), {"standalone"});
        ASSERT_TRUE(m_watchdog.waitForStarted());
    }

    // Runs the program of m_watchdog a second time with other arguments, so start() or
    // setProgram() must have come before. The installation is a folder below m_root. The result is
    // -1 if the program does not end in time.
    int exitCodeOf(const QStringList &arguments, const QString &installation = ".") const
    {
        QProcessEnvironment environment = m_watchdog.processEnvironment();
        environment.insert("NEVARO_ROOT", m_root.filePath(installation));
        QProcess program;
        program.setProcessEnvironment(environment);
        program.start(m_watchdog.program(), arguments);
        return program.waitForFinished() ? program.exitCode() : -1;
    }

    int starts() const { return read("starts").count('\n'); }
    QByteArray log() const { return read("machine/Corvane/Nevaro Watchdog/log.txt"); }

    // The server that was started last.
    ProcessRef server(int start)
    {
        // An ASSERT is not possible in a function that returns a value, so after a timeout the
        // test goes on with whatever the file holds.
        EXPECT_TRUE(waitFor([&] { return starts() >= start; })) << log().constData();
        return SystemProcess::of(read("starts").trimmed().split('\n').last().toLongLong());
    }

    using Request = int (*)(soap *, const char *, const char *, int &);
    bool ask(Request request) const
    {
        // Starts at -1, so that a reply which never sets it is not taken for success. Both the
        // transport and the service have to report 0.
        int answer = -1;
        const SoapContext context = newSoapClient(krd::namespaces, 5);
        const std::string address = "http://127.0.0.1:" + std::to_string(m_port);
        return request(context.get(), address.c_str(), nullptr, answer) == SOAP_OK && answer == 0;
    }

    QTemporaryDir m_root;
    QProcess m_watchdog;
    const quint16 m_port = reservePort();
};

// Two ways to lose a server. A killed one is gone at once. One halted by SIGSTOP keeps its port
// but answers nothing, and only SIGKILL ends it while it is stopped. It must have answered a ping
// before, because a server that never answered does not count as hung.
TEST_F(WatchdogTest, BringsBackAServerThatDiedOrHangs)
{
    start();
    const ProcessRef first = server(1);
    SystemProcess::kill(first);
    EXPECT_TRUE(waitFor([&] { return starts() == 2; }));
    const ProcessRef second = server(2);
    // The second ping is sent only after the answer to the first has arrived.
    EXPECT_TRUE(waitFor([&] { return read("pings").count(QByteArray::number(second.pid)) > 1; }));
    ::kill(pid_t(second.pid), SIGSTOP);
    EXPECT_TRUE(waitFor([&] { return starts() == 3; }));
    EXPECT_FALSE(SystemProcess::isAlive(second));
    EXPECT_TRUE(log().contains("Corvane Nevaro Watchdog has restarted Corvane Nevaro Server because of an unexpected problem."));
    EXPECT_TRUE(log().contains("has force quit"));
}

TEST_F(WatchdogTest, LeavesNoZombiesAsTheFirstProcessOfAContainer)
{
    // Tries with a harmless program whether a new process namespace is permitted here.
    if (QProcess::execute("unshare", {"--pid", "--fork", "--mount-proc", "true"}) != 0)
        GTEST_SKIP() << "Only root can start a program as the first process.";
    // With --fork the watchdog becomes process 1 of the namespace, which inherits orphans and has
    // to reap them. --kill-child ends it together with unshare, the process that TearDown() kills.
    m_watchdog.start("unshare",
                     {"--pid", "--fork", "--kill-child", "--mount-proc", m_root.filePath("NevaroWatchdog"), "standalone"});
    EXPECT_TRUE(waitFor([&] { return starts() == 1; })) << m_watchdog.readAllStandardError().constData();
    // The number in "starts" is valid only inside the namespace, so the server is looked up from
    // outside instead of with server().
    const ProcessRef first = SystemProcess::find("Nevaro_Service", m_root.path()).value(0);
    ASSERT_TRUE(SystemProcess::kill(first));
    EXPECT_TRUE(waitFor([&] { return starts() == 2; }));
    // A zombie would keep its entry in /proc until somebody has waited for it.
    EXPECT_FALSE(QFileInfo::exists(QString("/proc/%1").arg(first.pid)));
}

TEST_F(WatchdogTest, GivesUpAServerThatDiesTooOftenAndSaysSo)
{
    write("behaviour", "crash");
    start();
    EXPECT_TRUE(waitFor([&] { return log().contains("has crashed 3 times in the last 60 minutes"); }));
    // The first start and the two permitted restarts make three crashes.
    EXPECT_EQ(starts(), 3);
    // Has to change before the reset, or the fourth server would crash as well.
    write("behaviour", "");
    EXPECT_TRUE(ask(krd::soap_call_KRD__ResetRestartCounts));
    EXPECT_TRUE(SystemProcess::isAlive(server(4)));
}

TEST_F(WatchdogTest, TakesOverTheServerOfAnEarlierWatchdog)
{
    start();
    const ProcessRef running = server(1);
    // A hard kill gives the watchdog no chance to end its server, which is left for the next one
    // to find.
    m_watchdog.kill();
    m_watchdog.waitForFinished();
    EXPECT_TRUE(SystemProcess::isAlive(running));

    start();
    // The new watchdog needs a moment until it listens, and the next request is sent only once.
    ASSERT_TRUE(waitFor([&] { return ask(krd::soap_call_KRD__Ping); }));
    EXPECT_TRUE(ask(krd::soap_call_KRD__TerminateWatchedProcesses));
    EXPECT_TRUE(waitFor([&] { return !SystemProcess::isAlive(running); }));
    // Still one start: the second watchdog used the running server and did not replace it after
    // the requested end.
    EXPECT_EQ(starts(), 1);
}

TEST_F(WatchdogTest, RestartsAndQuitsWhenTheDesignerAsks)
{
    start();
    const ProcessRef first = server(1);
    write("behaviour", "slow");
    EXPECT_TRUE(ask(krd::soap_call_KRD__RestartWatchedProcesses));
    const ProcessRef second = server(2);
    // No waiting is needed here: the second server may start only when the first has left.
    EXPECT_FALSE(SystemProcess::isAlive(first));

    EXPECT_EQ(exitCodeOf({}), 1); // one is enough
    EXPECT_EQ(exitCodeOf({"quit"}), 0);
    EXPECT_TRUE(m_watchdog.waitForFinished(10000));
    EXPECT_EQ(m_watchdog.exitCode(), 0);
    // Nobody is left to be asked, so the same command now fails.
    EXPECT_EQ(exitCodeOf({"quit"}), 1);
    EXPECT_FALSE(SystemProcess::isAlive(second));
    EXPECT_EQ(starts(), 2);
    // A restart on request must not be reported as a crash.
    EXPECT_FALSE(log().contains("unexpected problem")) << log().constData();
}

TEST_F(WatchdogTest, OfACopyLeavesTheOriginalAlone)
{
    start();
    const ProcessRef running = server(1);
    ASSERT_TRUE(QDir(m_root.path()).mkdir("copy"));
    // The copied settings name the same port, so a command that trusted the port alone would reach
    // the watchdog of the original.
    ASSERT_EQ(QProcess::execute("cp", {"-a", m_root.filePath("machine"), m_root.filePath("config"), m_root.filePath("copy")}), 0);
    EXPECT_EQ(exitCodeOf({"quit"}, "copy"), 1);
    EXPECT_EQ(exitCodeOf({"uninstall"}, "copy"), 1);
    EXPECT_EQ(exitCodeOf({"status"}, "copy"), 3);
    EXPECT_TRUE(SystemProcess::isAlive(running));
    // The original still obeys its own installation, so the refused commands have not changed it.
    EXPECT_EQ(exitCodeOf({"quit"}), 0);
}

TEST_F(WatchdogTest, WatchesAlsoWhileSomebodyElseHoldsItsPort)
{
    QTcpServer stranger;
    // Takes the port before the watchdog can, which must then start and watch its server without
    // listening.
    ASSERT_TRUE(stranger.listen(QHostAddress::LocalHost, m_port));
    start();
    const ProcessRef running = server(1);
    EXPECT_TRUE(waitFor([&] { return exitCodeOf({"status"}) == 0; }));
    // Without a timeout this looks only at connections that are already waiting. The status calls
    // above have had their chance to make one.
    EXPECT_FALSE(stranger.waitForNewConnection()) << "no program of ours talks to it";
    stranger.close();
    // The watchdog tries again for the port, so it can be reached once the stranger has gone.
    EXPECT_TRUE(waitFor([&] { return ask(krd::soap_call_KRD__Ping); }));
    EXPECT_EQ(exitCodeOf({"quit"}), 0);
    EXPECT_TRUE(m_watchdog.waitForFinished(60000));
    EXPECT_FALSE(SystemProcess::isAlive(running));
}

TEST_F(WatchdogTest, AfterAnUpdateTheOldServerFinishesAndTheNewOneStarts)
{
    write("behaviour", "slow");
    start();
    const ProcessRef old = server(1);
    m_watchdog.kill();
    m_watchdog.waitForFinished();
    const QString program = m_root.filePath("Nevaro_Service");
    // Renaming keeps the old file for the running server, and the copy is a new file under the old
    // name. Removing the renamed one then leaves that server without its program on disk, as an
    // update does.
    ASSERT_TRUE(QFile::rename(program, program + ".new") && QFile::copy(program + ".new", program));
    ASSERT_TRUE(QFile::remove(program + ".new"));
    start();
    const ProcessRef next = server(2);
    // Both must not run together: the second start comes after the slow end of the first.
    EXPECT_FALSE(SystemProcess::isAlive(old));
    EXPECT_TRUE(SystemProcess::isAlive(next));
    EXPECT_TRUE(log().contains("an update has replaced its program")) << log().constData();
    EXPECT_FALSE(log().contains("unexpected problem")) << log().constData();
}

TEST_F(WatchdogTest, MakesRoomForItsUpdateAndForNobodyElse)
{
    start();
    const ProcessRef running = server(1);
    const QString program = m_root.filePath("NevaroWatchdog");
    const QString elsewhere = m_root.filePath("copy");
    // Same installation but another path, so this is no update and has to be turned away with the
    // number of the running process.
    ASSERT_TRUE(QFile::copy(program, elsewhere));
    QProcess second;
    second.setProcessEnvironment(m_watchdog.processEnvironment());
    second.start(elsewhere, {"standalone"});
    ASSERT_TRUE(second.waitForFinished());
    EXPECT_EQ(second.exitCode(), 1);
    EXPECT_TRUE(second.readAllStandardError().contains("process " + QByteArray::number(m_watchdog.processId()) + ": "));
    EXPECT_EQ(m_watchdog.state(), QProcess::Running);
    EXPECT_TRUE(SystemProcess::isAlive(running));

    // Now the file of the running watchdog is gone and another has its path. That is an update,
    // and the first watchdog ends by itself to make room.
    ASSERT_TRUE(QFile::remove(program) && QFile::rename(elsewhere, program));
    second.start(program, {"standalone"});
    EXPECT_TRUE(m_watchdog.waitForFinished());
    EXPECT_TRUE(waitFor([&] { return exitCodeOf({"status"}) == 0; }));
    EXPECT_EQ(exitCodeOf({"quit"}), 0);
    EXPECT_TRUE(second.waitForFinished());
}

TEST_F(WatchdogTest, TellsAboutItselfAndRefusesWhatItDoesNotKnow)
{
    // Nothing is started here, but exitCodeOf() takes the program from m_watchdog.
    m_watchdog.setProgram(m_root.filePath("NevaroWatchdog"));
    const struct
    {
        QStringList arguments;
        // A question for help or version wins over a command beside it, so "uninstall --version"
        // removes nothing and gives 0. A misspelt command or surplus arguments give 1.
        int exitCode;
    } cases[] = {{{"--help"}, 0}, {{"uninstall", "--version"}, 0}, {{"stauts"}, 1}, {{"standalone", "-dl", "3", "4"}, 1}};
    for (const auto &[arguments, exitCode] : cases)
        EXPECT_EQ(exitCodeOf(arguments, "untouched"), exitCode) << qPrintable(arguments.join(' '));
    // The folder did not exist before, and none of these calls may create it.
    EXPECT_FALSE(QFileInfo::exists(m_root.filePath("untouched")));
}

TEST_F(WatchdogTest, TellsTheServiceHowToGetItsDataBack)
{
    if (::geteuid() != 0)
        GTEST_SKIP() << "Only root can start it as somebody else.";
    // A temporary folder is open to its owner only. With 0755 another user can enter and read it
    // but not write, which is the failure wanted here.
    ASSERT_EQ(::chmod(QFile::encodeName(m_root.path()), 0755), 0);
    QProcessEnvironment environment = m_watchdog.processEnvironment();
    // systemd sets this variable for a service, so the watchdog takes itself for one.
    environment.insert("NOTIFY_SOCKET", "/nowhere");
    m_watchdog.setProcessEnvironment(environment);
    // Runs in the child between fork and exec, so only the watchdog changes its user and the test
    // stays root.
    m_watchdog.setChildProcessModifier([] { [[maybe_unused]] const int done = ::setuid(nobody); });
    start();
    EXPECT_TRUE(m_watchdog.waitForFinished());
    const QByteArray errors = m_watchdog.readAllStandardError();
    EXPECT_TRUE(errors.contains("chown -R nevaro:nevaro " + QFile::encodeName(m_root.filePath("machine")))) << errors.constData();
}

TEST_F(WatchdogTest, IsNotEndedByAMemberWhoCannotRemoveItsService)
{
    if (::geteuid() != 0)
        GTEST_SKIP() << "Only root can start a program as somebody else.";
    constexpr char ownerAndGroup[] = "65533:0";
    // The group is 0 because the member below changes only its user and keeps the group of root.
    // That gives it access to the files without being their owner.
    ASSERT_EQ(QProcess::execute("chown", {"-R", ownerAndGroup, m_root.path()}), 0);
    start();
    const ProcessRef first = server(1);
    // Waits for the first start, so that files made by then are opened to the group too.
    ASSERT_EQ(QProcess::execute("chmod", {"-R", "g+rwX", m_root.path()}), 0);
    QProcess member;
    member.setProcessEnvironment(m_watchdog.processEnvironment());
    member.setChildProcessModifier([] { [[maybe_unused]] const int done = ::setuid(nobody); });
    member.start(m_watchdog.program(), {"uninstall"});
    EXPECT_TRUE(member.waitForFinished());
    EXPECT_TRUE(member.readAllStandardError().contains("sudo"));
    EXPECT_EQ(m_watchdog.state(), QProcess::Running);
    EXPECT_TRUE(SystemProcess::isAlive(first));
    // Before the server, which would otherwise be started again.
    m_watchdog.kill();
    m_watchdog.waitForFinished();
    SystemProcess::kill(first); // TearDown() finds only our own.
}

TEST_F(WatchdogTest, TellsAMemberAboutAServerWhoseProcessIsHidden)
{
    if (::geteuid() != 0)
        GTEST_SKIP() << "Only root can hide processes.";
    constexpr gid_t members = 65533; // Nothing is hidden from the group of root.
    start();
    (void)server(1);
    // Shows first that root sees a working server, so a different result below could only come
    // from the hidden processes.
    EXPECT_TRUE(waitFor([&] { return exitCodeOf({"status"}) == 0; }));
    ASSERT_EQ(QProcess::execute("chgrp", {"-R", QString::number(members), m_root.path()}), 0);
    ASSERT_EQ(QProcess::execute("chmod", {"-R", "g+rwX", m_root.path()}), 0);
    QProcess member;
    member.setProcessEnvironment(m_watchdog.processEnvironment());
    member.setChildProcessModifier([] {
        // The order counts: a mount namespace of its own, made private so that the new /proc does
        // not reach the host, then the groups, and the user last, because after setuid() none of
        // the other steps would be permitted.
        [[maybe_unused]] const bool isHidden = ::unshare(CLONE_NEWNS) == 0 &&
                                               ::mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                                               ::mount("proc", "/proc", "proc", 0, "hidepid=2") == 0 &&
                                               ::setgroups(0, nullptr) == 0 && ::setgid(members) == 0 && ::setuid(nobody) == 0;
    });
    member.start(m_watchdog.program(), {"status"});
    EXPECT_TRUE(member.waitForFinished());
    EXPECT_EQ(member.exitCode(), 0) << member.readAllStandardOutput().constData();
}

TEST_F(WatchdogTest, SaysNothingAboutALocaleWithoutUtf8)
{
    QProcessEnvironment environment = m_watchdog.processEnvironment();
    // Qt warns on stderr about a locale that is not UTF-8, and users of the command should not see
    // that. exitCodeOf() would drop this output, so the program is run here.
    environment.insert("LC_ALL", "C");
    QProcess program;
    program.setProcessEnvironment(environment);
    program.start(m_root.filePath("NevaroWatchdog"), {"status"});
    ASSERT_TRUE(program.waitForFinished());
    EXPECT_EQ(program.readAllStandardError(), "");
}

TEST_F(WatchdogTest, WatchesAgainWhatItHasLetGo)
{
    start();
    const ProcessRef first = server(1);
    ASSERT_TRUE(waitFor([&] { return ask(krd::soap_call_KRD__Ping); }));
    // This request takes more arguments than Request allows. A lambda without captures turns into
    // the function pointer that ask() expects.
    const auto letGo = [](soap *context, const char *address, const char *action, int &answer) {
        return krd::soap_call_KRD__StopMonitoringProcess(context, address, action, "Corvane Nevaro Server", "", answer);
    };
    EXPECT_TRUE(ask(letGo));
    SystemProcess::kill(first);
    // The watchdog runs but its server does not, unlike the 3 for an installation without a
    // watchdog.
    EXPECT_EQ(exitCodeOf({"status"}), 4);
    // A reset also takes back what was let go, and the missing server is started.
    EXPECT_TRUE(ask(krd::soap_call_KRD__ResetRestartCounts));
    EXPECT_TRUE(SystemProcess::isAlive(server(2)));
}

TEST_F(WatchdogTest, EndsOnASignalWhenTheServerHasLeft)
{
    write("behaviour", "slow");
    start();
    const ProcessRef running = server(1);
    const auto asked = std::chrono::steady_clock::now();
    m_watchdog.terminate();
    EXPECT_TRUE(m_watchdog.waitForFinished(60000));
    // A slow server needs at least a second to leave, so a faster end would mean that the watchdog
    // had not waited for it.
    EXPECT_GE(std::chrono::steady_clock::now() - asked, 1s);
    // Tells a handled SIGTERM from a watchdog that simply died of it.
    EXPECT_EQ(m_watchdog.exitStatus(), QProcess::NormalExit);
    EXPECT_EQ(m_watchdog.exitCode(), 0);
    EXPECT_FALSE(SystemProcess::isAlive(running));
}
