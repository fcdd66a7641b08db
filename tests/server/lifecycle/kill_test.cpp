#include "server/support/flow_maker.h"
#include "server/support/numbered_jobs.h"
#include "server/support/server_process.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QRandomGenerator>
#include <QThread>

using namespace Qt::StringLiterals;

namespace {

// More of it: NEVARO_KILL_FILES=1000 NEVARO_KILLS=50 server_tests --gtest_filter=KilledServer.*
class KilledServer : public testing::Test
{
protected:
    KilledServer() : maker_("1", "Killed") {}
    QString folder(const char *name) const { return server_.root() + '/' + QLatin1String(name); }

    void drop(const QString &name, int number) { writeFile(folder("in/") + name, contentOfJob(number)); }

    // Kills it again and again at any moment, then lets it finish.
    void killOften(int files, const QList<QString> &ends)
    {
        ASSERT_TRUE(maker_.save(server_.dataFolder("flows")));
        server_.reactivate("1");
        for (int kills = numberFromEnvironment("NEVARO_KILLS", 8); kills > 0; --kills) {
            ASSERT_TRUE(server_.start());
            QThread::msleep(QRandomGenerator::global()->bounded(100, 1500));
            ASSERT_TRUE(server_.isRunning()) << "it ended by itself";
            server_.kill();
        }
        ASSERT_TRUE(server_.start());
        const auto isMissing = [&](const QString &end) { return filesIn(end).size() < files; };
        EXPECT_TRUE(waitFor([&] { return std::ranges::none_of(ends, isMissing); }));
        QThread::msleep(1000); // A job that was doubled gets time to arrive too.
        EXPECT_TRUE(server_.stop());
    }

    ServerProcess server_;
    FlowMaker maker_;
};

} // namespace

TEST_F(KilledServer, LosesAndDoublesNoJobOnItsWayThroughFolders)
{
    const int files = numberFromEnvironment("NEVARO_KILL_FILES", 150);
    const auto middle = maker_.folder("Middle", folder("middle"));
    maker_.connect(maker_.folder("In", folder("in")), middle);
    maker_.connect(middle, maker_.folder("Out", folder("out")));
    maker_.connect(middle, maker_.folder("Copies", folder("copies")));
    for (int i = 0; i < files; ++i)
        drop(u"job %1.txt"_s.arg(i), i);
    killOften(files, {folder("out"), folder("copies")});
    expectEachJobOnce(folder("out"), files);
    expectEachJobOnce(folder("copies"), files);
    EXPECT_EQ(filesIn(folder("in")).join(' '), "");
    EXPECT_EQ(filesIn(folder("middle")).join(' '), "");
}

// Folders of three files are packed, unpacked and taken apart.
TEST_F(KilledServer, LosesAndDoublesNoFileOnItsWayThroughTools)
{
    const int files = numberFromEnvironment("NEVARO_KILL_FILES", 150) / 3 * 3;
    const auto pack = maker_.element("Compress", "Pack"), unpack = maker_.element("Uncompress", "Unpack");
    const auto packed = maker_.folder("Packed", folder("packed")), unpacked = maker_.folder("Unpacked", folder("unpacked"));
    auto takeApart = maker_.element("JobDismantler", "Take apart");
    QDir().mkpath(folder("pieces"));
    takeApart.createField("InjectedPath").setValue(folder("pieces"));
    maker_.connect(maker_.folder("In", folder("in")), pack);
    maker_.connect(pack, packed, "Move");
    maker_.connect(packed, unpack);
    maker_.connect(unpack, unpacked, "Move");
    maker_.connect(unpacked, takeApart);
    maker_.connect(takeApart, maker_.folder("Out", folder("out")));
    for (int i = 0; i < files; ++i)
        drop(u"job %1/page %2.txt"_s.arg(i / 3).arg(i), i);
    killOften(files, {folder("out")});
    expectEachJobOnce(folder("out"), files);
    EXPECT_TRUE(QDir(folder("in")).isEmpty());
}
