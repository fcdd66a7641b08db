#include "corekit/files/job_name.h"
#include "corekit/tickets/count_manager.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QSet>
#include <QTemporaryDir>

using namespace ZECore;

TEST(CountManager, NoNumberComesTwiceWhateverHappens)
{
    QTemporaryDir dir;
    QDir(dir.path()).mkpath("tickets/zz");
    const QString path = dir.filePath("settings/CountSettings.xml");
    CountManager &counters = CountManager::instance();
    QSet<QString> prefixes;
    quint64 stamp = 0;
    // Each start is as if the last run had been killed.
    for (int start = 0; start < 4; ++start) {
        ASSERT_TRUE(counters.setFileName(path));
        for (int i = 0; i < 1500; ++i) {
            const QString prefix = counters.getNextPrefix();
            EXPECT_TRUE(JobName::isPrefix(prefix) && !prefixes.contains(prefix)) << prefix;
            prefixes.insert(prefix);
            const quint64 next = counters.getNextArrivalStamp();
            EXPECT_GT(next, stamp);
            stamp = next;
        }
        // When the file is damaged, the tickets tell how far the count had come.
        if (start == 2) {
            writeFile(dir.filePath("tickets/zz/" + JobName::prefixFor(900'000) + ".xml"), {});
            writeFile(path, "<Counters LastFile");
        }
    }
    EXPECT_TRUE(QFile::exists(path + ".bad"));
    EXPECT_GT(JobName::numberOf(counters.getNextPrefix()).value_or(0), 900'000u);
    // An old file has come back from a backup.
    writeFile(path, R"(<Counters LastFilePrefix="5"/>)");
    ASSERT_TRUE(counters.setFileName(path));
    EXPECT_GT(JobName::numberOf(counters.getNextPrefix()).value_or(0), 900'000u);
    // The tickets have come back, too, and lack those of the last day.
    const auto latest = JobName::numberOf(counters.getNextPrefix()).value_or(0);
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite) &&
                file.setFileTime(QDateTime::currentDateTime().addDays(-1), QFileDevice::FileModificationTime));
    file.close();
    ASSERT_TRUE(counters.setFileName(path));
    EXPECT_GT(JobName::numberOf(counters.getNextPrefix()).value_or(0), latest + 20'000);
    EXPECT_GT(counters.getNextArrivalStamp(), stamp + 20'000);
    const quint64 flow = counters.getNextFlowId({"1", "2", "3"});
    EXPECT_GT(flow, 3u);
    EXPECT_GT(counters.getNextFlowId({}), flow);
    EXPECT_FALSE(counters.setFileName("/proc/no/such/folder/CountSettings.xml"));
    CountManager::finalize();
}
