/*
 * Lays out an old and a new data folder and checks which subfolder names MovedData hands to
 * updatePath, and in what order.
 */
#include "corekit/files/moved_data.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

using namespace ZECore;

TEST(MovedData, FollowsNoNamesakeOfAnotherCustomersFolder)
{
    const QTemporaryDir before;
    const QTemporaryDir now;
    ASSERT_TRUE(QDir(before.path()).mkpath("jobs") && QDir(before.path()).mkpath("backing/a file that could not be removed"));
    for (const char *name : {"jobs", "backing", "hot"})
        ASSERT_TRUE(QDir(now.path()).mkpath(name));
    struct
    {
        // Keeps just the last section of each old path, since the temporary folders differ between
        // runs.
        QStringList moved;
        bool updatePath(const QString &from, const QString &)
        {
            moved << from.section('/', -1);
            return true;
        }
    } paths;
    EXPECT_TRUE(MovedData(before.path(), now.path()).follow(paths));
    EXPECT_EQ(paths.moved, QStringList({"backing", "hot"}));
}
