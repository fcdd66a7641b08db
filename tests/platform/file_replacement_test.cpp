/*
 * Checks writing to files whose place others may control, and replacing a file as a whole.
 * openForWriting() changes a file where it is, while replaceFile() and FileReplacement put a
 * complete new one in its place or leave the old one alone. A FileReplacement is opened, written
 * and committed; one that is destroyed before the commit must leave neither a change nor a
 * remnant, which is why hidden files are listed too.
 */
#include "platform/file_replacement.h"
#include "support/files.h"
#include "support/full_disk.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace platform;

// Each write goes to "file" in a folder in which others may write, or may not. There the name is a link to "secret".
TEST(FileReplacement, FollowsOnlyOurLinks)
{
    for (const mode_t rights : {0700, 0777}) {
        const QTemporaryDir dir;
        const QString file = dir.filePath("open/file");
        const QString secret = dir.filePath("secret");
        const bool isOurs = rights == 0700;
        writeFile(secret, "old");
        ASSERT_TRUE(QDir(dir.path()).mkdir("open") && QFile::link("../secret", file));
        ASSERT_EQ(::chmod(QFile::encodeName(dir.filePath("open")), rights), 0);

        QFile inPlace;
        EXPECT_EQ(openForWriting(inPlace, file, QIODevice::WriteOnly | QIODevice::Append), isOurs);
        // The text has 8 bytes. In the other case the file was never opened, and QFile answers -1.
        EXPECT_EQ(inPlace.write(" and new"), isOurs ? 8 : -1);
        inPlace.close();
        EXPECT_EQ(contentOf(secret), isOurs ? "old and new" : "old");
        // Succeeds in both folders but with different results: through our link it replaces
        // secret, while in the open folder the link itself gives way to a new file and secret
        // keeps its text.
        EXPECT_TRUE(replaceFile(file, "whole"));
        EXPECT_EQ(contentOf(secret), isOurs ? "whole" : "old");
        EXPECT_EQ(contentOf(file), "whole");
        EXPECT_EQ(QDir(dir.filePath("open")).entryList(QDir::Files | QDir::Hidden), QStringList{"file"});
    }
}

// Somebody may have put it there who never reads.
TEST(OpenForWriting, WritesIntoDevicesButNotIntoPipes)
{
    const QTemporaryDir dir;
    const QByteArray path = QFile::encodeName(dir.filePath("pipe"));
    ASSERT_EQ(::mkfifo(path, 0600), 0);
    QFile file;
    EXPECT_FALSE(openForWriting(file, dir.filePath("pipe"), QIODevice::WriteOnly));
    const int reader = ::open(path, O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    // Now that somebody reads, opening the pipe would work, so it has to be refused for being a
    // pipe. Without a reader, a plain open for writing would have waited for one.
    EXPECT_FALSE(openForWriting(file, dir.filePath("pipe"), QIODevice::WriteOnly));
    ::close(reader);
    EXPECT_TRUE(openForWriting(file, "/dev/null", QIODevice::WriteOnly));
}

TEST(FileReplacement, KeepsTheOldFileUntilTheNewOneIsComplete)
{
    const QTemporaryDir dir;
    const QString path = dir.filePath("file");
    writeFile(path, "old");
    // Only root may give a file to any group.
    const gid_t group = ::geteuid() == 0 ? 65534 : ::getegid();
    ASSERT_EQ(::chown(QFile::encodeName(path), uid_t(-1), group) | ::chmod(QFile::encodeName(path), 0640), 0);
    {
        FileReplacement abandoned(path);
        ASSERT_TRUE(abandoned.open(QIODevice::WriteOnly));
        EXPECT_EQ(abandoned.write("half"), 4);
    }
    EXPECT_EQ(contentOf(path), "old");
    EXPECT_TRUE(replaceFile(path, "new"));
    EXPECT_EQ(contentOf(path), "new");
    EXPECT_EQ(QFileInfo(path).groupId(), group);
    EXPECT_EQ(int(QFile::permissions(path) & (QFile::ReadGroup | QFile::ReadOther)), int(QFile::ReadGroup));
    EXPECT_EQ(QDir(dir.path()).entryList(QDir::Files | QDir::Hidden), QStringList{"file"});
    FileReplacement missing(dir.filePath("missing/file"));
    EXPECT_FALSE(missing.open(QIODevice::WriteOnly));
    EXPECT_EQ(missing.errorString(), qt_error_string(ENOENT));
    EXPECT_FALSE(replaceFile(dir.path(), "new"));
}

TEST(FileReplacement, HasNoGapWhereTheDiskWasFull)
{
    const QTemporaryDir dir;
    const QString path = dir.filePath("file");
    FileReplacement file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    const auto writeLines = [&file] {
        for (int line = 0; line < 200; ++line)
            file.write(QByteArray(1'000, 'a'));
    };
    {
        // The first 200 lines come to 200,000 bytes, twice this limit, so a part of them is lost.
        // The next 200 find room again, and commit() must still remember the failure.
        const FullDisk disk(100'000);
        writeLines();
    }
    writeLines();
    EXPECT_FALSE(file.commit());
    EXPECT_FALSE(QFile::exists(path));
}
