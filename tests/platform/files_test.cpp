#include "platform/files.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

using namespace platform;

TEST(Files, MovingNeverReplaces)
{
    QTemporaryDir dir;
    const QString one = dir.filePath("one"), two = dir.filePath("two");
    writeFile(one, "1");
    writeFile(two, "2");
    EXPECT_EQ(moveWithoutReplacing(one, two), MoveResult::TargetExists);
    EXPECT_EQ(moveWithoutReplacing(one, dir.filePath("three")), MoveResult::Moved);
    EXPECT_EQ(moveWithoutReplacing(one, dir.filePath("four")), MoveResult::Failed);
    EXPECT_TRUE(QFile::exists(dir.filePath("three")));
    EXPECT_EQ(QFile(two).size(), 1);
}

TEST(Files, AFileThatIsBeingWrittenShows)
{
    QTemporaryDir dir;
    QFile file(dir.filePath("growing"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    EXPECT_TRUE(isOpenForWriting(file.fileName()));
    file.close();
    EXPECT_FALSE(isOpenForWriting(file.fileName()));
}

TEST(Files, FreeSpaceIsKnownForFoldersYetToBeMade)
{
    QTemporaryDir dir;
    const auto space = freeDiskSpace(dir.filePath("a/b/c"));
    ASSERT_TRUE(space.has_value());
    EXPECT_GT(*space, 0u);
}
