/*
 * Kills a running server at random moments while numbered jobs pass through flows, and checks
 * afterwards that each has arrived once. A test lays out the flow and drops its files before the
 * server has ever started. killOften then saves the flow, starts and kills the server in turn, and
 * lets a last start run until the test's condition holds. The folders are compared only after that
 * last stop, so nothing moves during the checks.
 */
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
    KilledServer() : m_maker("1", "Killed") {}
    QString folder(const char *name) const { return m_server.root() + '/' + QLatin1String(name); }

    // The number alone decides the content, so a job can still be told by it when its name has
    // changed on the way.
    void drop(const QString &name, int number) { writeFile(folder("in/") + name, contentOfJob(number)); }

    // Kills it again and again at any moment, then lets it finish.
    void killOften(int files, const QList<QString> &ends)
    {
        // Done once no end holds fewer files than wanted. More than that is done too, so a doubled
        // job doesn't keep the wait going but is left to the checks of the test.
        killOften([=] { return std::ranges::none_of(ends, [&](const QString &end) { return filesIn(end).size() < files; }); });
    }

    void killOften(const std::function<bool()> &isDone)
    {
        ASSERT_TRUE(m_maker.save(m_server.dataFolder("flows")));
        m_server.reactivate("1");
        for (int kills = numberFromEnvironment("NEVARO_KILLS", 8); kills > 0; --kills) {
            ASSERT_TRUE(m_server.start());
            // From 100 to 1499 milliseconds, so a kill can fall into the start as well as into the
            // work.
            QThread::msleep(QRandomGenerator::global()->bounded(100, 1500));
            // Without this, a server that crashed would pass for one that was killed.
            ASSERT_TRUE(m_server.isRunning()) << "it ended by itself";
            m_server.kill();
        }
        ASSERT_TRUE(m_server.start());
        // Expected and not asserted, so the server is still stopped when the wait runs out.
        EXPECT_TRUE(waitFor(isDone));
        QThread::msleep(1000); // A job that was doubled gets time to arrive too.
        EXPECT_TRUE(m_server.stop());
    }

    ServerProcess m_server;
    FlowMaker m_maker;
};

} // namespace

TEST_F(KilledServer, LosesAndDoublesNoJobOnItsWayThroughFolders)
{
    const int files = numberFromEnvironment("NEVARO_KILL_FILES", 150);
    const auto middle = m_maker.folder("Middle", folder("middle"));
    m_maker.connect(m_maker.folder("In", folder("in")), middle);
    // Two connections leave the middle folder, and each job has to take both: 150 files make 150
    // in either end.
    m_maker.connect(middle, m_maker.folder("Out", folder("out")));
    m_maker.connect(middle, m_maker.folder("Copies", folder("copies")));
    for (int i = 0; i < files; ++i)
        drop(u"job %1.txt"_s.arg(i), i);
    killOften(files, {folder("out"), folder("copies")});
    expectEachJobOnce(folder("out"), files);
    expectEachJobOnce(folder("copies"), files);
    // Joined, so that a failure shows the names of what was left behind.
    EXPECT_EQ(filesIn(folder("in")).join(' '), "");
    EXPECT_EQ(filesIn(folder("middle")).join(' '), "");
}

// Folders of three files are packed, unpacked and taken apart.
TEST_F(KilledServer, LosesAndDoublesNoFileOnItsWayThroughTools)
{
    // Rounded down to whole folders of three: 100 becomes 99, 150 stays.
    const int files = numberFromEnvironment("NEVARO_KILL_FILES", 150) / 3 * 3;
    const auto pack = m_maker.element("Compress", "Pack");
    const auto unpack = m_maker.element("Uncompress", "Unpack");
    const auto packed = m_maker.folder("Packed", folder("packed"));
    const auto unpacked = m_maker.folder("Unpacked", folder("unpacked"));
    auto takeApart = m_maker.element("JobDismantler", "Take apart");
    QDir().mkpath(folder("pieces"));
    takeApart.createField("InjectedPath").setValue(folder("pieces"));
    m_maker.connect(m_maker.folder("In", folder("in")), pack);
    m_maker.connect(pack, packed, "Move");
    m_maker.connect(packed, unpack);
    m_maker.connect(unpack, unpacked, "Move");
    m_maker.connect(unpacked, takeApart);
    m_maker.connect(takeApart, m_maker.folder("Out", folder("out")));
    // Number 4 becomes "job 1/page 4.txt". The page numbers run on across the folders, so no two
    // files share a name once they are taken apart.
    for (int i = 0; i < files; ++i)
        drop(u"job %1/page %2.txt"_s.arg(i / 3).arg(i), i);
    killOften(files, {folder("out")});
    expectEachJobOnce(folder("out"), files);
    // The jobs are folders here, and QDir::isEmpty counts those as well as files.
    EXPECT_TRUE(QDir(folder("in")).isEmpty());
}

// Each job fetches a file, and puts something else in its own place meanwhile. A job that is in its script at two kills is given
// up.
TEST_F(KilledServer, LosesAndDoublesNoFileThatAScriptMoves)
{
    const int jobs = numberFromEnvironment("NEVARO_KILL_FILES", 50);
    const QString declaration =
        "<Object><ElementFields><Name>Own</Name><ExecutionMode>Concurrent</ExecutionMode></ElementFields></Object>";
    // The job's own file goes to a new path, and 'half' takes its former place. Should a restarted
    // server take that for the job, 'half' would arrive instead of the real content. A repeated
    // run may find its file already fetched, hence the condition before the second job is sent.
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
    ASSERT_TRUE(ZECore::ScriptPackageManager::create(m_server.dataFolder("third-party-plugins/Own") + "/Own.sscript", declaration,
                                                     script, true, {}));
    // The server is another process, so the element must be made known in this one too before the
    // flow maker uses it.
    ASSERT_TRUE(ZECore::FlowStaticInfoManager::instance().setStaticPlugin(declaration, {}));
    auto element = m_maker.element("Own", "Script");
    element.createField("OutgoingConnections").setProperty("Editor", "hide");
    m_maker.connect(m_maker.folder("In", folder("in")), element);
    m_maker.connect(element, m_maker.folder("Out", folder("out")), "Move");
    for (int i = 0; i < jobs; ++i) {
        drop(u"%1.txt"_s.arg(i), i);
        // With 50 jobs, job 3 has content 3 and the file it fetches has content 53.
        writeFile(folder("fetched/") + u"%1.txt"_s.arg(i), contentOfJob(jobs + i));
    }
    const QString problems = m_server.dataFolder("ProblemFiles") + "/Killed";
    // The number in the end folder can't be awaited here, as jobs that were given up never get
    // there.
    killOften([&] { return filesIn(folder("in")).isEmpty(); });
    // What was given up or never fetched is not lost, so it is counted with the rest. The prefix,
    // as in "fetched 3.txt", keeps names apart, since QFile::rename doesn't replace an existing
    // file.
    for (const QString &rest : {problems, folder("fetched")}) {
        for (const QString &name : filesIn(rest))
            QFile::rename(rest + '/' + name, folder("out/") + QFileInfo(rest).fileName() + ' ' + name);
    }
    expectEachJobOnce(folder("out"), 2 * jobs);
}
