/*
 * Makes several instances under one name, in this process or in forked ones, and checks who owns
 * the name, whether texts arrive and what the lock leaves in its folder. The first instance made
 * under a name is its owner; a later one sees isRunning() and hands its texts over with
 * sendMessage(). Texts sent before startDelivery() are kept, and then reach messageReceived in the
 * order of sending through the event loop.
 */
#include "platform/single_instance.h"

#include "platform/process.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QTemporaryDir>

#include <csignal>
#include <sys/inotify.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace platform;

TEST(SingleInstance, TakesTextsBeforeItDeliversThem)
{
    QStringList received;
    {
        SingleInstance first("one/two");
        SingleInstance second("one/two");
        SingleInstance other("another");
        EXPECT_FALSE(first.isRunning());
        EXPECT_TRUE(second.isRunning());
        EXPECT_FALSE(other.isRunning());
        EXPECT_EQ(SingleInstance::owner("one/two").pid, QCoreApplication::applicationPid());
        EXPECT_TRUE(second.sendMessage("grün", 5000));
        EXPECT_TRUE(second.sendMessage(QString(3'000'000, 'x'), 5000));

        QObject::connect(&first, &SingleInstance::messageReceived, [&](const QString &text) { received.append(text); });
        // Both texts have been accepted by now, yet even a turn of the event loop must not deliver
        // them before startDelivery().
        QCoreApplication::processEvents();
        EXPECT_TRUE(received.isEmpty());
        first.startDelivery();
        EXPECT_TRUE(second.sendMessage("last", 5000));
        for (const QDeadlineTimer deadline(5000); received.size() < 3 && !deadline.hasExpired();)
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 50);
    }
    EXPECT_EQ(received, QStringList({"grün", QString(3'000'000, 'x'), "last"}));
    EXPECT_FALSE(SingleInstance("one/two").isRunning());
}

TEST(SingleInstance, AProcessWithTheSameNumbersAfterARestartOfTheSystemIsNotTheOwner)
{
    const QTemporaryDir folder;
    const SingleInstance instance("one", folder.path());
    const QString lock = folder.filePath("one.lock");
    const QByteArray text = contentOf(lock);
    EXPECT_GT(SingleInstance::owner("one", folder.path()).pid, 0);
    // Just the last word of the lock's text changes. This process still runs, but it no longer
    // counts as the owner.
    writeFile(lock, text.first(text.lastIndexOf(' ')) + " other\n");
    EXPECT_EQ(SingleInstance::owner("one", folder.path()).pid, -1);
}

// Whoever owns the folder could put a link in the place of such a folder, and all behind the link would be removed with it.
TEST(SingleInstance, MakesNoFolderBesideItsLock)
{
    const QTemporaryDir folder;
    // Non-blocking, so that a folder without events leads to the failed check below and not to a
    // read that hangs.
    const int watch = ::inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    // The watch must stand before the first instance is made, because inotify reports only what
    // happens afterwards.
    ASSERT_GE(::inotify_add_watch(watch, qPrintable(folder.path()), IN_CREATE | IN_ONLYDIR), 0);
    {
        const SingleInstance first("one", folder.path());
        EXPECT_TRUE(SingleInstance("one", folder.path()).sendMessage("text", 5000));
    }
    alignas(inotify_event) char events[4096];
    const ssize_t size = ::read(watch, events, sizeof events);
    ::close(watch);
    ASSERT_GT(size, 0);
    for (ssize_t at = 0; at < size;) {
        const auto *event = reinterpret_cast<const inotify_event *>(events + at);
        EXPECT_FALSE(event->mask & IN_ISDIR) << event->name;
        // The name is padded: "one.lock" takes 16 bytes behind the 16 of the header, so the next
        // event lies 32 bytes on.
        at += ssize_t(sizeof(inotify_event) + event->len);
    }
}

TEST(SingleInstance, NobodyTakesATextWhenTheFirstIsGone)
{
    auto first = std::make_unique<SingleInstance>("left");
    SingleInstance second("left");
    first.reset();
    EXPECT_EQ(SingleInstance::owner("none").pid, -1);
    EXPECT_FALSE(second.sendMessage("text", 100));
}

TEST(SingleInstance, AProgramThatWasJustBeingStartedDoesNotKeepTheLockOfAKilledOne)
{
    const pid_t first = ::fork();
    if (first == 0) {
        const SingleInstance instance("killed");
        // The grandchild inherits the open descriptors and calls no exec, so close-on-exec doesn't
        // drop them. SIGKILL then ends its parent without running a destructor.
        if (::fork() == 0)
            ::pause();
        ::raise(SIGKILL);
    }
    ASSERT_EQ(::waitpid(first, nullptr, 0), first);
    EXPECT_TRUE(waitFor([] { return !SingleInstance("killed").isRunning(); }));
}
