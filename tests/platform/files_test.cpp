/*
 * Checks moving files without loss, telling whether a file is being written, and judging free
 * space. Much of it happens under conditions that a test sets up first, such as a cloud mount, a
 * lease, a refused system call or a thread that keeps opening the file. After a move the tests
 * also look at the files themselves, not only at the returned value.
 */
#include "platform/files.h"
#include "support/files.h"
#include "support/refused_calls.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include <csignal>
#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>
#include <thread>
#include <unistd.h>

using namespace platform;

TEST(Files, MovingNeverReplaces)
{
    QTemporaryDir dir;
    const QString one = dir.filePath("one");
    const QString two = dir.filePath("two");
    writeFile(one, "1");
    writeFile(two, "2");
    EXPECT_EQ(moveWithoutReplacing(one, two), MoveResult::TargetExists);
    EXPECT_EQ(moveWithoutReplacing(one, dir.filePath("three")), MoveResult::Moved);
    EXPECT_EQ(moveWithoutReplacing(one, dir.filePath("four")), MoveResult::Failed);
    EXPECT_TRUE(QFile::exists(dir.filePath("three")));
    EXPECT_EQ(QFile(two).size(), 1);
}

// It writes an empty file only after it was closed, and lets no folder replace another.
TEST(Files, NothingIsLostByMovingOnCloudStorage)
{
    // The order matters: the process first gets mount points of its own, then makes them private,
    // so that what rclone mounts later does not spread to the rest of the system.
    if (!QFile("/dev/fuse").open(QIODevice::ReadOnly) || ::unshare(CLONE_NEWNS) != 0 ||
        ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0)
        GTEST_SKIP() << "only root can mount something, and only with FUSE";
    const QTemporaryDir storage;
    const QTemporaryDir share;
    ASSERT_EQ(QProcess::execute("rclone", {"mount", "--daemon", "--config=/dev/null", storage.path(), share.path()}), 0);
    const QDir folder(share.path());
    constexpr int count = 100;
    for (int number = 0; number < count; ++number) {
        writeFile(folder.filePath("new"), "job");
        EXPECT_EQ(moveWithoutReplacing(folder.filePath("new"), folder.filePath(QString::number(number))), MoveResult::Moved);
    }
    ASSERT_TRUE(folder.mkpath("new/fonts"));
    EXPECT_EQ(moveWithoutReplacing(folder.filePath("new"), folder.filePath("job")), MoveResult::Moved);
    // The checks below read the storage directly, so they see what really arrived there and not
    // what the mount shows.
    EXPECT_EQ(::umount2(QFile::encodeName(share.path()), 0), 0);
    EXPECT_TRUE(QFile::exists(storage.filePath("job/fonts")));
    for (int number = 0; number < count; ++number)
        EXPECT_EQ(QFile(storage.filePath(QString::number(number))).size(), 3) << number;
}

TEST(Files, AFileThatIsBeingWrittenShows)
{
    QTemporaryDir dir;
    QFile file(dir.filePath("growing"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    EXPECT_EQ(writingStateOf(file.fileName().toUtf8()), Writing::Open);
    // As file servers do for their clients. SIGIO would end this program.
    ASSERT_EQ(::fcntl(file.handle(), F_SETSIG, SIGURG) | ::fcntl(file.handle(), F_SETLEASE, F_WRLCK), 0);
    // A lease makes the kernel signal its holder when somebody else opens the file. SIGURG is
    // ignored by default, so the question does no harm here.
    EXPECT_EQ(writingStateOf(file.fileName().toUtf8()), Writing::Open);
    file.close();
    EXPECT_EQ(writingStateOf(file.fileName().toUtf8()), Writing::Closed);
}

TEST(Files, FreeSpaceIsKnownForFoldersYetToBeMade)
{
    QTemporaryDir dir;
    // None of the three folders exists, so the answer has to come from one above them that does.
    const auto space = freeDiskSpace(dir.filePath("a/b/c"));
    ASSERT_TRUE(space.has_value());
    EXPECT_GT(*space, 0u);
}

TEST(Files, AFileSystemThatTellsNoSizesIsNotTakenForFull)
{
    // The kernel reports no blocks at all for /proc. Taken as zero bytes free, that would look
    // like a full disk.
    EXPECT_EQ(freeDiskSpace("/proc"), std::nullopt);
}

// Its free space tells neither.
TEST(Files, AUsedUpQuotaAndADiskWithErrorsCountAsFull)
{
    const QTemporaryDir dir;
    EXPECT_FALSE(isDiskFull(dir.path()));
    for (const int error : {EDQUOT, EROFS}) {
        std::thread([&] {
            refuseCalls({{SYS_fallocate, error}});
            EXPECT_TRUE(isDiskFull(dir.path()));
        }).join();
    }
}

// A writer that comes while the lease is held makes the kernel signal the process that asks.
TEST(Files, AskingSurvivesAnyNumberOfWriters)
{
    QTemporaryDir dir;
    const QByteArray path = dir.filePath("busy").toUtf8();
    writeFile(path);
    std::atomic<int> opens = 0;
    const std::jthread writer([&](std::stop_token stop) {
        for (; !stop.stop_requested(); ++opens)
            ::close(::open(path, O_WRONLY));
    });
    // Goes on until both sides have had 20,000 turns, so that a slow start of the other thread
    // cannot leave the question without competition. Leaving the test stops and joins the writer
    // before path and opens are destroyed.
    for (int asked = 0; asked < 20'000 || opens < 20'000; ++asked)
        ASSERT_NE(writingStateOf(path), Writing::Unknown);
}
