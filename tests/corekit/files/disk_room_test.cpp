#include "corekit/files/tree_copy.h"
#include "support/disk_shortage.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

using namespace ZECore;

// Two films that begin together would otherwise both fill the disk and fail, and so at each try again.
TEST(DiskRooms, WhoBeginsHasRoomForAllOfIt)
{
    constexpr qint64 gigabyte = 1 << 30; // Others use the disk, too.
    const QTemporaryDir dir;
    const QTemporaryDir otherDisk("/dev/shm/nevaro-XXXXXX"); // On the same disk, Btrfs and XFS copy without taking any space.
    const QString film = otherDisk.filePath("job/film.mov");
    writeFile(film);
    ASSERT_TRUE(QFile::resize(film, 4 * gigabyte));
    const auto copies = [&] {
        return TreeCopy(TreeCopy::Leaves::RoomForFlows).copy(otherDisk.filePath("job"), dir.filePath("copy"));
    };
    const qint64 keptFree = DiskRoom::bytesKeptFree();
    DiskRoom::keepFree(0);
    DiskRoom::keepFree(DiskRoom::in(dir.path()) - 4 * gigabyte);
    {
        DiskRoom other(dir.path());
        EXPECT_FALSE(other.reserve(6 * gigabyte));
        ASSERT_TRUE(other.reserve(2 * gigabyte));
        EXPECT_FALSE(copies());
        DiskRoom packing(dir.path());
        packing.reserveUpTo(6 * gigabyte);
        EXPECT_TRUE(DiskRoom(dir.path()).take(1)) << "small jobs go on";
        EXPECT_TRUE(other.take(2 * gigabyte));
    }
    ASSERT_TRUE(QFile::resize(film, 1000));
    EXPECT_TRUE(copies());
    DiskRoom::keepFree(keptFree);
}

TEST(DiskRooms, EmptyFilesNeedRoomToo)
{
    const QTemporaryDir dir;
    const QTemporaryDir otherDisk("/dev/shm/nevaro-XXXXXX");
    writeFile(otherDisk.filePath("job/empty"), "");
    const DiskShortage shortage;
    EXPECT_FALSE(TreeCopy(TreeCopy::Leaves::RoomForFlows).copy(otherDisk.filePath("job"), dir.filePath("copy")));
}
