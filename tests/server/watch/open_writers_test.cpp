/*
 * Checks what OpenWriters can say about a file in a followed folder: open for writing, closed, or
 * unknown. follow() returns a Lease, which the tests hold for as long as they ask stateOf(). A
 * file whose beginning was not seen is unknown, and so is one that was linked into place. The
 * later tests bring about very many folders, lost events, and a shortage of handles or threads.
 */
#include "server/watch/open_writers.h"

#include "support/files.h"
#include "support/handle_shortage.h"
#include "support/thread_shortage.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include <fcntl.h>
#include <thread>
#include <unistd.h>

using namespace ZECore;
using platform::Writing;

TEST(OpenWriters, FollowsAFileFromItsFirstByteToItsClose)
{
    const QTemporaryDir root;
    OpenWriters writers;
    const auto stateOf = [&](const char *name) { return writers.stateOf(root.filePath(name).toUtf8()); };
    writeFile(root.filePath("older.pdf"));
    const Lease following = writers.follow(root.path().toUtf8());
    // The file was there before the folder was followed, so nobody can tell whether a writer still
    // has it open.
    EXPECT_EQ(stateOf("older.pdf"), Writing::Unknown);

    ASSERT_TRUE(QDir(root.path()).mkdir("job"));
    // The folder was made under observation, so a name without a writer is closed, even one that
    // does not exist.
    EXPECT_EQ(stateOf("job/none.pdf"), Writing::Closed);
    QFile file(root.filePath("job/a.tmp"));
    // Without a buffer "half" reaches the file at once, where the reader below looks for it.
    ASSERT_TRUE(file.open(QIODevice::WriteOnly | QIODevice::Unbuffered));
    EXPECT_EQ(stateOf("job/a.tmp"), Writing::Open);
    file.write("half");
    // Opens and closes the file for reading. This close must not be taken for the writer's.
    EXPECT_EQ(contentOf(file.fileName()), "half");
    EXPECT_EQ(stateOf("job/a.tmp"), Writing::Open) << "a reader has come and gone";
    ASSERT_TRUE(QDir(root.path()).rename("job/a.tmp", "job/a.pdf") && QDir(root.path()).rename("job", "order"));
    EXPECT_EQ(stateOf("order/a.pdf"), Writing::Open) << "file and folder have new names";
    file.close();
    EXPECT_EQ(stateOf("order/a.pdf"), Writing::Closed);
}

TEST(OpenWriters, DoesNotWaitForAFileThatWasLinkedIntoPlace)
{
    const QTemporaryDir root;
    OpenWriters writers;
    ASSERT_TRUE(QDir(root.path()).mkdir("hot"));
    const Lease following = writers.follow(root.filePath("hot").toUtf8());
    const QByteArray linked = root.filePath("hot/a.txt").toUtf8();
    writeFile(root.filePath("upload"));
    // A link appears without anybody opening the file under this name, so no close would ever
    // follow to wait for.
    ASSERT_EQ(::link(root.filePath("upload").toUtf8(), linked), 0);
    EXPECT_EQ(writers.stateOf(linked), Writing::Unknown);
    EXPECT_EQ(contentOf(root.filePath("hot/a.txt")), "content");
    EXPECT_EQ(writers.stateOf(linked), Writing::Unknown) << "a reader has come and gone";
}

// To look into so many makes more events than the kernel keeps.
TEST(OpenWriters, FollowsTheFirstOfVeryManyFolders)
{
    const QTemporaryDir root;
    for (int i = 0; i < 6000; ++i)
        ASSERT_TRUE(QDir(root.path()).mkdir(QString::number(i)));
    OpenWriters writers;
    const Lease following = writers.follow(root.path().toUtf8());
    writeFile(root.filePath("a.pdf"));
    EXPECT_EQ(writers.stateOf(root.filePath("a.pdf").toUtf8()), Writing::Closed);
}

// To begin anew makes events of its own, for each folder that was followed before.
TEST(OpenWriters, GoesOnWhenEventsAreLost)
{
    const QTemporaryDir root;
    OpenWriters writers;
    // Keeps the leases, so that all thousand folders are still followed when the events are lost.
    std::vector<Lease> following;
    for (int i = 0; i < 1000; ++i) {
        const QString folder = root.filePath("hot/" + QString::number(i));
        ASSERT_TRUE(QDir().mkpath(folder));
        following.push_back(writers.follow(folder.toUtf8()));
    }
    for (int i = 0; i < 4000; ++i)
        ASSERT_TRUE(QDir().mkpath(root.filePath("deep/" + QString::number(i))));
    {
        // Makes events without pause while follow() looks into the 4000 folders. At the end of the
        // block the jthread asks it to stop and joins it.
        const std::jthread customer([&](std::stop_token stop) {
            const QByteArray file = root.filePath("hot/0/a.pdf").toUtf8();
            while (!stop.stop_requested())
                ::close(::open(file, O_CREAT | O_WRONLY, 0600));
        });
        following.push_back(writers.follow(root.filePath("deep").toUtf8()));
    }
    // This folder was followed long before the loss and must be known again, with Closed and not
    // Unknown.
    EXPECT_EQ(writers.stateOf(root.filePath("hot/1/none.pdf").toUtf8()), Writing::Closed);
}

TEST(OpenWriters, FollowsAFolderAsSoonAsTheSystemAllowsIt)
{
    const QTemporaryDir root;
    OpenWriters writers;
    {
        // Without handles follow() gives an empty lease. The failure must not spoil the same
        // object for the call at the end.
        const HandleShortage shortage;
        EXPECT_FALSE(writers.follow(root.path().toUtf8()));
    }
    {
        const ThreadShortage shortage;
        EXPECT_FALSE(writers.follow(root.path().toUtf8()));
    }
    EXPECT_TRUE(writers.follow(root.path().toUtf8()));
}
