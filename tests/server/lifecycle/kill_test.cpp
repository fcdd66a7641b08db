#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/flow/script_package.h"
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
        killOften([=] { return std::ranges::none_of(ends, [&](const QString &end) { return filesIn(end).size() < files; }); });
    }

    void killOften(const std::function<bool()> &isDone)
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
        EXPECT_TRUE(waitFor(isDone));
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
    const auto pack = maker_.element("Compress", "Pack");
    const auto unpack = maker_.element("Uncompress", "Unpack");
    const auto packed = maker_.folder("Packed", folder("packed"));
    const auto unpacked = maker_.folder("Unpacked", folder("unpacked"));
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

// Each job fetches a file, and puts something else in its own place meanwhile. A job that is in its script at two kills is given
// up.
TEST_F(KilledServer, LosesAndDoublesNoFileThatAScriptMoves)
{
    const int jobs = numberFromEnvironment("NEVARO_KILL_FILES", 50);
    const QString declaration =
        "<Object><ElementFields><Name>Own</Name><ExecutionMode>Concurrent</ExecutionMode></ElementFields></Object>";
    const QString script = "const fetched = '" + folder("fetched/") + R"(';
        function jobArrived(s, job) {
            const made = s.createNewJob(), path = job.createPathWithName(job.getName());
            File.move(job.getPath(), path);
            File.write(job.getPath(), 'half');
            const other = made.createPathWithName(job.getName());
            if (File.move(fetched + job.getName(), other))
                made.sendToSingle(other);
            job.sendToSingle(path);
        })";
    ASSERT_TRUE(ZECore::ScriptPackageManager::create(server_.dataFolder("third-party-plugins/Own") + "/Own.sscript", declaration,
                                                     script, true, {}));
    ASSERT_TRUE(ZECore::FlowStaticInfoManager::instance().setStaticPlugin(declaration, {}));
    auto element = maker_.element("Own", "Script");
    element.createField("OutgoingConnections").setProperty("Editor", "hide");
    maker_.connect(maker_.folder("In", folder("in")), element);
    maker_.connect(element, maker_.folder("Out", folder("out")), "Move");
    for (int i = 0; i < jobs; ++i) {
        drop(u"%1.txt"_s.arg(i), i);
        writeFile(folder("fetched/") + u"%1.txt"_s.arg(i), contentOfJob(jobs + i));
    }
    const QString problems = server_.dataFolder("ProblemFiles") + "/Killed";
    killOften([&] { return filesIn(folder("in")).isEmpty(); });
    for (const QString &rest : {problems, folder("fetched")}) {
        for (const QString &name : filesIn(rest))
            QFile::rename(rest + '/' + name, folder("out/") + QFileInfo(rest).fileName() + ' ' + name);
    }
    expectEachJobOnce(folder("out"), 2 * jobs);
}
