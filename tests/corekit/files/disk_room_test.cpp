#include "corekit/files/disk_room.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

#include <fcntl.h>

#include <thread>

using namespace ZECore;

// Two films that are packed at a time would otherwise fail together, and so at each retry.
TEST(DiskRooms, OfTwoThatUseUpTheRoomOneGoesOn)
{
    constexpr qint64 gigabyte = 1 << 30; // Others use the disk, too.
    const QTemporaryDir dir;
    const qint64 keptFree = DiskRoom::bytesKeptFree();
    DiskRoom::keepFree(0);
    DiskRoom::keepFree(DiskRoom::in(dir.path()) - 2 * gigabyte);
    writeFile(dir.filePath("half"));
    QFile half(dir.filePath("half"));
    ASSERT_TRUE(half.open(QIODevice::ReadWrite) && ::fallocate(half.handle(), 0, 0, 3 * gigabyte / 2) == 0);
    std::jthread first([&] { EXPECT_TRUE(DiskRoom(dir.path()).take(gigabyte)); });
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    EXPECT_FALSE(DiskRoom(dir.path()).take(gigabyte));
    EXPECT_TRUE(half.resize(0)) << "its writer gives up";
    first.join();
    DiskRoom::keepFree(keptFree);
}
