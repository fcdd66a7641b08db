/*
 * Checks how programs are started, fed, stopped and found again. The runProgram tests use small
 * shell scripts and compare the way they ended, their output and the count of lost answers. The
 * SystemProcess tests start programs that sleep, look them up by name, folder or id, and kill
 * them. What happens in another process takes time, so the tests poll with waitFor where they
 * depend on it.
 */
#include "platform/helper_process.h"
#include "platform/process.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QFile>
#include <QTemporaryDir>
#include <QThread>

#include <sys/syscall.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace platform;
using namespace std::chrono_literals;

namespace {

// The file is closed when the function returns. That has to come before the start, since Linux
// does not execute a file that is still open for writing.
QString writeScript(const QTemporaryDir &dir, const QString &name, const QByteArray &lines)
{
    QFile file(dir.filePath(name));
    EXPECT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("#!/bin/sh\n" + lines);
    file.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    return file.fileName();
}

// Gives 0 for a file that is missing, empty or without a number, so a caller can poll until a
// script has written its id.
qint64 numberIn(const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll().trimmed().toLongLong() : 0;
}

} // namespace

TEST(RunProgram, TellsHowAProgramEnded)
{
    struct
    {
        QStringList arguments;
        RunResult::End end;
        // The exit status of a program that finished, or the number of the signal that ended one
        // that crashed.
        int code;
        bool isLost;
    } cases[] = {
        {{"-c", "cat; echo wrong >&2; exit 3"}, RunResult::Finished, 3, false},
        {{"-c", "cat; echo wrong >&2; kill -6 $$"}, RunResult::Crashed, 6, false},
        {{"-c", "cat; echo wrong >&2; kill -9 $$"}, RunResult::Crashed, 9, true},
    };
    for (const auto &one : cases) {
        // The count belongs to the whole process and may have grown in earlier tests, so just the
        // difference tells something. Signal 9 raises it, signal 6 does not.
        const int lost = lostAnswers();
        const RunResult result = runProgram("/bin/sh", one.arguments, {.input = "given"});
        EXPECT_EQ(result.end, one.end);
        EXPECT_EQ(result.exitCode, one.code);
        EXPECT_EQ(result.output, "given");
        EXPECT_EQ(result.errors, "wrong\n");
        EXPECT_EQ(lostAnswers() > lost, one.isLost);
    }
    EXPECT_EQ(runProgram("/none/such", {}, {.attempts = 1}).end, RunResult::NotStarted);
    // The limit is given in bytes: 1 << 30 is 1073741824, and divided by 1024 that makes 1048576.
    EXPECT_EQ(runProgram("/bin/sh", {"-c", "ulimit -d"}, {.mostMemory = 1 << 30}).output, "1048576\n") << "in kilobytes";
}

TEST(RunProgram, APasswordIsTypedWhenTheProgramAsks)
{
    QTemporaryDir dir;
    // stty needs a terminal as its input, so the script works just if it is given one. It turns
    // the echo off before it reads, as programs do that ask for a password.
    const QStringList asks{"-c", "stty -echo; read word; stty echo; echo $word > word"};
    // The space, the umlauts and "$1" would come out changed if a shell or a narrower encoding
    // handled the password on its way.
    EXPECT_EQ(runProgram("/bin/sh", asks, {.folder = dir.path(), .password = "größe $1"}).end, RunResult::Finished);
    QFile word(dir.filePath("word"));
    EXPECT_TRUE(word.open(QIODevice::ReadOnly));
    EXPECT_EQ(word.readAll(), "größe $1\n");
}

TEST(RunProgram, TimeOutAndStopEndWhatTheProgramStarted)
{
    QTemporaryDir dir;
    // The shell notes the id of its background child and waits for it. Ending the shell alone
    // would leave that child running.
    const QStringList arguments{"-c", "sleep 60 & echo $! > child; wait"};
    std::stop_source source;
    const std::jthread stopper([&] {
        // The stop has to come after the child's id is on disk, or there would be no child to
        // check.
        EXPECT_TRUE(waitFor([&] { return numberIn(dir.filePath("child")) > 0; }));
        source.request_stop();
    });
    EXPECT_EQ(runProgram("/bin/sh", arguments, {.stop = source.get_token(), .folder = dir.path()}).end, RunResult::Stopped);
    const ProcessRef child = SystemProcess::of(numberIn(dir.filePath("child")));
    EXPECT_TRUE(waitFor([&] { return !SystemProcess::isAlive(child); }));

    const int lost = lostAnswers();
    EXPECT_EQ(runProgram("/bin/sh", arguments, {.timeout = 300ms, .folder = dir.path()}).end, RunResult::TimedOut);
    // A program that ran out of time owes its answer.
    EXPECT_GT(lostAnswers(), lost);
}

TEST(SystemProcess, IsFoundByNameOnlyInItsFolder)
{
    QTemporaryDir here;
    QTemporaryDir elsewhere;
    // Longer than the 15 characters that Linux keeps as a process's short name, so a search that
    // went by that name would miss it.
    const QString name = "a rather long name of a program.sh";
    const QString path = writeScript(here, name, "sleep 60\n");
    EXPECT_FALSE(SystemProcess::startDetached(path + "x", {}));
    const auto process = SystemProcess::startDetached(path, {});
    ASSERT_TRUE(process);
    // The pattern differs from the name in case and ends in a wildcard.
    ASSERT_TRUE(waitFor([&] { return SystemProcess::checkProcess("A Rather*"); }));
    // An ".exe" at the end of the name does not keep the program from being found.
    EXPECT_EQ(SystemProcess::find(name + ".exe", here.path()), QList{*process});
    // The process runs the shell that reads the script, yet the script's path is expected.
    EXPECT_EQ(SystemProcess::programPath(*process), path);
    EXPECT_TRUE(SystemProcess::find(name, elsewhere.path()).isEmpty());
    EXPECT_TRUE(SystemProcess::find(name, elsewhere.filePath("missing")).isEmpty());
    // Having nothing to kill in that folder counts as success, and the program of the same name
    // elsewhere lives on.
    EXPECT_TRUE(SystemProcess::killProcess(name, elsewhere.path()));
    EXPECT_TRUE(SystemProcess::isAlive(*process));
    EXPECT_TRUE(SystemProcess::killGroup(*process));
    EXPECT_TRUE(waitFor([&] { return !SystemProcess::isAlive(*process); }));
}

// As "/usr/bin/gimp" leads to "gimp-2.10".
TEST(SystemProcess, IsFoundByTheLinkThroughWhichItWasStarted)
{
    const QTemporaryDir here;
    const QString link = here.filePath("viewer");
    ASSERT_TRUE(QFile::link("/bin/sh", link));
    // The command after sleep keeps the shell there; with sleep as the last one, some shells turn
    // into it, and the link's name would be gone.
    const auto process = SystemProcess::startDetached(link, {"-c", "sleep 60; true"});
    ASSERT_TRUE(process);
    EXPECT_TRUE(waitFor([&] { return SystemProcess::find("viewer", here.path()) == QList{*process}; }));
    EXPECT_TRUE(SystemProcess::killGroup(*process));
}

TEST(SystemProcess, AReusedIdIsAnotherProcess)
{
    QProcess process;
    ASSERT_TRUE(SystemProcess::repeatingStart(process, "/bin/sleep", {"60"}, 1));
    const ProcessRef real = SystemProcess::of(process);
    // Same id, but another start time: this stands for a process that had the id before. None of
    // the calls may touch the real one on its behalf.
    const ProcessRef earlier{real.pid, real.startTime - 1};
    EXPECT_FALSE(SystemProcess::isAlive(earlier));
    EXPECT_FALSE(SystemProcess::kill(earlier));
    EXPECT_FALSE(SystemProcess::killGroup(earlier));
    EXPECT_FALSE(SystemProcess::kill(SystemProcess::of(1)));
    EXPECT_TRUE(SystemProcess::setPriority(real, 20));
    EXPECT_TRUE(SystemProcess::isAlive(real));
    EXPECT_TRUE(SystemProcess::kill(real));
    process.waitForFinished();
    EXPECT_FALSE(SystemProcess::isAlive(real));
}

TEST(SystemProcess, IsAliveUntilItsLastThreadHasEnded)
{
    const pid_t child = ::fork();
    if (child == 0) {
        // This thread keeps the process going after the main thread has ended.
        std::thread([] { ::pause(); }).detach();
        ::syscall(SYS_exit, 0); // ends the main thread alone
    }
    const ProcessRef process = SystemProcess::of(child);
    // The state follows the name in brackets, and Z marks a main thread that has ended, though the
    // process still runs.
    EXPECT_TRUE(waitFor([&] {
        QFile state(QString("/proc/%1/stat").arg(child));
        return state.open(QIODevice::ReadOnly) && state.readAll().contains(") Z ");
    }));
    EXPECT_TRUE(SystemProcess::isAlive(process));
    EXPECT_TRUE(SystemProcess::kill(process));
    // The child has not been waited for yet, so its id still exists here; it must count as dead
    // all the same.
    EXPECT_TRUE(waitFor([&] { return !SystemProcess::isAlive(process); }));
    ::waitpid(child, nullptr, 0);
}
