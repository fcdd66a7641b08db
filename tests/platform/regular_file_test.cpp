/*
 * Checks that RegularFile opens ordinary files without waiting and without being led astray by
 * links in folders that anybody can write to. The first test goes through a table of paths, the
 * next ones add a thread that keeps replacing files and a holder of a lease. The last one lets
 * system calls fail and watches lostAnswers, which tells a failure of the storage from a plain no.
 */
#include "platform/regular_file.h"

#include "platform/helper_process.h"
#include "support/files.h"
#include "support/refused_calls.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

using namespace platform;

TEST(RegularFile, OpensNothingThatCouldWaitOrThatAStrangersLinkLeadsTo)
{
    const QTemporaryDir dir;
    writeFile(dir.filePath("file"), "content");
    ASSERT_EQ(::mkfifo(QFile::encodeName(dir.filePath("pipe")), 0600), 0);
    ASSERT_TRUE(QFile::link("file", dir.filePath("link")) && QFile::link("pipe", dir.filePath("link to pipe")));
    // Anybody could have put these there.
    writeFile(dir.filePath("open/v3/file"), "content");
    // From here on, a link inside "open" may be anybody's work. Links elsewhere in the folder are
    // followed as usual.
    ASSERT_EQ(::chmod(QFile::encodeName(dir.filePath("open")), 0777), 0);
    // Both of these lead out of the open folder and are refused, though the file they reach can be
    // opened by its own path.
    ASSERT_TRUE(QFile::link("../file", dir.filePath("open/link")) && QFile::link("..", dir.filePath("open/up")));
    // These stay inside the open folder, where whoever placed them could have put the file itself,
    // so they are followed.
    ASSERT_TRUE(QFile::link("v3/file", dir.filePath("open/inner")) && QFile::link("v3", dir.filePath("open/current")));
    ASSERT_TRUE(QFile::link(dir.filePath("open/v3"), dir.filePath("open/by full path")));
    // Each path with whether it opens. A pipe without a writer would hold up a plain open, and
    // files in /proc report a size of 0 but do have content.
    const std::pair<QString, bool> cases[] = {{dir.filePath("file"), true},
                                              {dir.filePath("link"), true},
                                              {dir.filePath("open/link"), false},
                                              {dir.filePath("open/up/file"), false},
                                              {dir.filePath("open/inner"), true},
                                              {dir.filePath("open/current/file"), true},
                                              {dir.filePath("open/by full path/file"), true},
                                              {dir.filePath("pipe"), false},
                                              {dir.filePath("link to pipe"), false},
                                              {"/dev/ptmx", false},
                                              {dir.path(), false},
                                              {"/proc/self/stat", true},
                                              {dir.filePath("missing"), false}};
    for (const auto &[path, isOpened] : cases) {
        RegularFile file(path);
        EXPECT_EQ(file.open(QIODevice::ReadOnly), isOpened) << path;
        EXPECT_EQ(file.readAll().isEmpty(), !isOpened) << path;
        // After a refusal, the path meant for other libraries must not lead to the file either;
        // contentOf then gives "missing".
        EXPECT_EQ(contentOf(QString::fromLatin1(file.pathForLibraries())) == "missing", !isOpened) << path;
    }
}

TEST(RegularFile, IsReadWhileSomebodyReplacesItButNoLinkInItsPlace)
{
    const QTemporaryDir dir;
    ASSERT_EQ(::chmod(QFile::encodeName(dir.path()), 0777), 0);
    const QTemporaryDir elsewhere;
    writeFile(elsewhere.filePath("file"), "private");
    // rename puts the finished file in place in one step, so a reader finds the old one or the new
    // one, but no gap and no half-written file.
    const auto replace = [&](const char *name) {
        writeFile(dir.filePath("new"), "content");
        std::rename(QFile::encodeName(dir.filePath("new")), QFile::encodeName(dir.filePath(name)));
    };
    // The name "swapped" is a harmless file at one moment and a link to the private one at the
    // next, to hit the time between a check and the opening.
    const auto replaceBoth = [&] {
        replace("file");
        replace("swapped");
        QFile::link(elsewhere.filePath("file"), dir.filePath("new"));
        std::rename(QFile::encodeName(dir.filePath("new")), QFile::encodeName(dir.filePath("swapped")));
    };
    // Both names have to exist before the first read, which may come before the thread's first
    // round.
    replaceBoth();
    const std::jthread writer([&](const std::stop_token &stop) {
        while (!stop.stop_requested())
            replaceBoth();
    });
    int read = 0;
    int readPrivate = 0;
    for (int i = 0; i < 1000; ++i) {
        // Each successful open adds 1, so a single failure in the 1000 rounds shows in the sum.
        read += RegularFile(dir.filePath("file")).open(QIODevice::ReadOnly);
        RegularFile swapped(dir.filePath("swapped"));
        // Refusing to open is fine here, as the link may be in place at that moment. What counts
        // is whether the private text ever comes through.
        readPrivate += swapped.open(QIODevice::ReadOnly) && swapped.readAll() == "private";
    }
    EXPECT_EQ(read, 1000);
    EXPECT_EQ(readPrivate, 0);
}

TEST(RegularFile, DoesNotWaitForWhoeverHoldsALeaseOnIt)
{
    const QTemporaryDir dir;
    const QString path = dir.filePath("file");
    writeFile(path, "content");
    // Whoever opens a file under a write lease normally waits until the holder gives it up, and
    // the holder gets a signal. SIGURG does nothing by default.
    const int holder = ::open(QFile::encodeName(path), O_RDWR | O_CLOEXEC);
    // SIGIO would end this program.
    ASSERT_EQ(::fcntl(holder, F_SETSIG, SIGURG) | ::fcntl(holder, F_SETLEASE, F_WRLCK), 0);
    RegularFile file(path);
    EXPECT_FALSE(file.open(QIODevice::ReadOnly));
    ::close(holder);
    // Closing the holder's handle ended the lease, and the same object can be opened after its
    // failed attempt.
    EXPECT_TRUE(file.open(QIODevice::ReadOnly));
}

// A connection would take the job's metadata for missing, and send the job the way of all other files.
TEST(RegularFile, CountsTheAnswersThatAShareOwesIt)
{
    const QTemporaryDir dir;
    writeFile(dir.filePath("file"), "content");
    // Tells whether a failing system call raises the count. The calls are refused inside a thread
    // of their own, which is joined before the result is read.
    const auto countsWithout = [&](const QString &name, int call, int error) {
        bool isCounted = false;
        std::thread([&] {
            refuseCalls({{call, error}});
            const int lost = lostAnswers();
            RegularFile file(dir.filePath(name));
            // An error may show at the opening or at the first read; either way no content may
            // arrive.
            EXPECT_FALSE(file.open(QIODevice::ReadOnly) && !file.readAll().isEmpty());
            isCounted = lostAnswers() > lost;
        }).join();
        return isCounted;
    };
    EXPECT_TRUE(countsWithout("file", SYS_openat, EIO));
    EXPECT_TRUE(countsWithout("file", SYS_openat, EMFILE));
    EXPECT_TRUE(countsWithout("file", SYS_read, EIO));
    // A denied access is an answer, unlike an input error or a lack of handles, and is not
    // counted.
    EXPECT_FALSE(countsWithout("file", SYS_openat, EACCES));
    // The opening already fails because there is no such file, so the refused read is not reached.
    EXPECT_FALSE(countsWithout("missing", SYS_read, EIO));
}
