#include "corekit/files/job_name.h"
#include "corekit/tickets/count_manager.h"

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
    for (int start = 0; start < 4; ++start) { // each time as if the last run had been killed
        ASSERT_TRUE(counters.setFileName(path));
        for (int i = 0; i < 1500; ++i) {
            const QString prefix = counters.getNextPrefix();
            EXPECT_TRUE(JobName::isPrefix(prefix) && !prefixes.contains(prefix)) << prefix.toStdString();
            prefixes.insert(prefix);
            const quint64 next = counters.getNextArrivalStamp();
            EXPECT_GT(next, stamp);
            stamp = next;
        }
        if (start == 2) { // the tickets tell how far the count had come
            QFile ticket(dir.filePath("tickets/zz/" + JobName::prefixFor(900'000) + ".xml")), broken(path);
            ASSERT_TRUE(ticket.open(QIODevice::WriteOnly) && broken.open(QIODevice::WriteOnly));
            broken.write("<Counters LastFile");
        }
    }
    EXPECT_TRUE(QFile::exists(path + ".bad"));
    EXPECT_GT(JobName::numberOf(counters.getNextPrefix()).value_or(0), 900'000u);
    QFile fromBackup(path);
    ASSERT_TRUE(fromBackup.open(QIODevice::WriteOnly) && fromBackup.write("<Counters LastFilePrefix=\"5\"/>") > 0);
    fromBackup.close();
    ASSERT_TRUE(counters.setFileName(path));
    EXPECT_GT(JobName::numberOf(counters.getNextPrefix()).value_or(0), 900'000u);
    const quint64 flow = counters.getNextFlowId({"1", "2", "3"});
    EXPECT_GT(flow, 3u);
    EXPECT_GT(counters.getNextFlowId({}), flow);
    EXPECT_FALSE(counters.setFileName("/proc/no/such/folder/CountSettings.xml"));
    CountManager::finalize();
}
