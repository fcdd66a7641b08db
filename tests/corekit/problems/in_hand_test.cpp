/*
 * Runs work in forked child processes that end in various ways, then reads the record they left to
 * see which names are charged with the death. An InHand object keeps its name in hand for as long
 * as it lives, so a process that dies within its scope leaves the name marked. The tests go
 * through runAndDie(), which opens the record in the child and again in the parent, as the next
 * start would.
 */
#include "corekit/problems/in_hand.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

#include <csignal>
#include <functional>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using ZECore::InHand;

namespace {

class InHandTest : public testing::Test
{
protected:
    // A sanitizer would report a crash instead of letting the process die of it.
    static void SetUpTestSuite()
    {
        for (const int crash : {SIGSEGV, SIGBUS, SIGFPE})
            std::signal(crash, SIG_DFL);
    }

    // Plays a server that dies in its work, and the next start.
    void runAndDie(const std::function<void()> &work)
    {
        const pid_t server = ::fork();
        if (server == 0) {
            InHand::openRecord(file);
            // Work that returns leads to _exit(0), a normal exit that fails the expectation in the
            // parent. It also skips destructors, so the child does not remove the folder that the
            // parent still needs.
            work();
            ::_exit(0);
        }
        int status = 0;
        ::waitpid(server, &status, 0);
        EXPECT_TRUE(WIFSIGNALED(status));
        InHand::openRecord(file);
    }

    const QTemporaryDir folder;
    const QString file = folder.filePath("in hand");
};

[[noreturn]] void crash()
{
    std::abort();
}

// The compiler can't turn this into a loop, and does not know that it never ends.
int useUpTheStack(volatile char *above)
{
    volatile char block[4096];
    block[0] = above ? above[0] : 'x';
    // 'x' is copied from frame to frame, so the condition stays true, and the addition after the
    // call keeps each frame in use.
    return block[0] ? useUpTheStack(block) + block[0] : 0;
}

} // namespace

TEST_F(InHandTest, ChargesWhatMayHaveEndedTheServer)
{
    const auto signalFromOutside = [] {
        const pid_t server = ::getpid();
        if (::fork() == 0) {
            ::kill(server, SIGABRT);
            ::_exit(0);
        }
        ::pause();
    };
    struct Case
    {
        const char *end;
        std::function<void()> work;
        bool chargesOwn;
        bool chargesNeighbour;
    };
    for (const Case &entry : std::initializer_list<Case>{
             {"a crash", crash, true, false},
             {"a used-up stack", [] { useUpTheStack(nullptr); }, true, false},
             {"a crash on a thread that helps", [] { std::thread(InHand::onOtherThread(crash)).join(); }, true, false},
             {"a crash on a thread that serves a client", [] { std::thread(crash).join(); }, false, false},
             {"a signal of another program", signalFromOutside, true, true},
             {"a kill", [] { ::raise(SIGKILL); }, false, false}}) {
        QFile::remove(file);
        runAndDie([&] {
            std::atomic<bool> isBusy = false;
            std::thread neighbour([&] {
                const InHand other("neighbour");
                isBusy = true;
                ::pause();
            });
            // Without this wait the crash could come before the neighbour has its name in hand,
            // and the results would depend on timing.
            while (!isBusy)
                std::this_thread::yield();
            const InHand own("own");
            {
                const InHand finished("finished");
            }
            entry.work();
        });
        EXPECT_EQ(!InHand::needs("own").isEmpty(), entry.chargesOwn) << entry.end;
        EXPECT_EQ(!InHand::needs("neighbour").isEmpty(), entry.chargesNeighbour) << entry.end;
        EXPECT_TRUE(InHand::wasCutOff("own") && InHand::wasCutOff("neighbour")) << entry.end;
        EXPECT_FALSE(InHand::wasCutOff("finished")) << entry.end;
    }
}

TEST_F(InHandTest, RefusesWhatHasEndedTheServerTwice)
{
    const auto crashInHand = [] {
        const InHand work("bad");
        {
            // The end of this inner object must not take "bad" out of hand, as the outer one is
            // still at work.
            const InHand another("bad");
        }
        crash();
    };
    runAndDie(crashInHand);
    EXPECT_FALSE(InHand::refused("bad"));
    {
        // Coming to an end clears the first charge. The count is 0 here, 1 after the next crash,
        // still 1 after the kill, and 2 after the last crash, when the name is refused.
        const InHand comesToItsEnd("bad");
    }
    EXPECT_FALSE(InHand::wasCutOff("bad"));
    runAndDie(crashInHand);
    runAndDie([] { ::raise(SIGKILL); }); // What has not run again is still charged.
    EXPECT_FALSE(InHand::refused("bad"));
    runAndDie(crashInHand);
    EXPECT_TRUE(InHand::refused("bad"));
    InHand::pardon("bad");
    EXPECT_FALSE(InHand::refused("bad"));
}
