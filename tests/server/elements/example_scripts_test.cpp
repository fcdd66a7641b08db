/*
 * Runs script elements in a real server process and checks which files they deliver. The fixture
 * puts a script package on disk, registers its declaration in the test process, builds a flow with
 * FlowMaker, saves it and starts the server; the type has to be registered before a flow can use
 * it. After that the test and the server share little but the file system: tests drop jobs into
 * "in", poll with waitFor until files turn up in "out" or ProblemFiles, and use marker files in
 * the server's root to tell how far a script has come. Many tests kill the server in mid-script
 * and start it again, to see that nothing is lost and nothing arrives twice.
 */
#include "server/support/designer_caller.h"
#include "server/support/flow_maker.h"
#include "server/support/server_process.h"

#include "corekit/files/file_handler.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/flow/script_package.h"
#include "support/files.h"
#include "support/sample_pdf.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QFile>

#include <fstream>
#include <sys/stat.h>

using namespace ZECore;
using namespace std::chrono_literals;

namespace {

// A real server whose users have put script packages into its data folder.
class ExampleScripts : public testing::Test
{
protected:
    // Packs the files of an element, and makes its type known to the flow maker.
    void install(const QString &name, const QString &declaration, const QString &script, bool isJavaScript)
    {
        // An ASSERT in a helper like this one leaves only the helper, not the test. The test goes
        // on after a failed installation, so look at the first failure in the output.
        const QString folder = server.dataFolder("third-party-plugins/" + name);
        ASSERT_TRUE(ScriptPackageManager::create(folder + '/' + name + ".sscript", declaration, script, isJavaScript, {}));
        ASSERT_TRUE(FlowStaticInfoManager::instance().setStaticPlugin(declaration, {}));
    }

    // Does what users are told to do: copies the element's folder.
    void installExample(const QString &name)
    {
        // The package comes from the samples beside the test program, but the declaration from the
        // EXAMPLE_SCRIPTS folder. Both have to describe the same element.
        const QString package = '/' + name + ".sscript";
        const QString folder = server.dataFolder("third-party-plugins/" + name);
        ASSERT_TRUE(QDir().mkpath(folder));
        ASSERT_TRUE(
            QFile::copy(QCoreApplication::applicationDirPath() + "/samples/elements/" + name + package, folder + package));
        const QString declaration = contentOf(QString(EXAMPLE_SCRIPTS) + '/' + name + "/declaration.xml");
        ASSERT_TRUE(FlowStaticInfoManager::instance().setStaticPlugin(declaration, {}));
    }

    // Installs a JavaScript element, and starts a flow from "in" through it to "out".
    void startScript(const QString &script, const char *plainNames = "No", const QString &mode = "Concurrent")
    {
        // The declaration is built anew for each call, because the execution mode is part of it.
        // The script gets a constant "root" in front, with which it reaches files outside its job;
        // the path stands between single quotes and so must not contain one.
        install("Own",
                "<Object><ElementFields><Name>Own</Name><ExecutionMode>" + mode + "</ExecutionMode></ElementFields></Object>",
                "const root = '" + server.root() + "/';" + script, true);
        FlowMaker maker("1", "Own");
        auto element = maker.element("Own", "Script");
        // The declaration above has no such field, so it is created on the element itself.
        element.createField("OutgoingConnections").setProperty("Editor", "hide");
        maker.connect(maker.folder("In", folder("in")), element);
        auto out = maker.folder("Out", folder("out"));
        // With "No", files in "out" keep the prefix that the server gives them, so results of the
        // same name lie side by side. With "Yes" they bear their plain names, and a later file can
        // replace an earlier one.
        out.getField("StripUnikName").setValue(plainNames);
        maker.connect(element, out, "Move");
        start(maker);
    }

    // Starts a flow that collects the jobs of "in" into batches, which arrive in "out" under their plain names.
    void startCollecting(const QString &minutes = "0.05")
    {
        // The element has to be installed before FlowMaker is asked for it. The default of 0.05
        // minutes closes a batch after three seconds.
        installExample("Collect jobs");
        FlowMaker maker("1", "Batches");
        auto collector = maker.element("Collect jobs", "Collect");
        collector.getField("Minutes").setValue(minutes);
        collector.getField("Minutes").setProperty("Validation", "None"); // nobody else is in such a hurry
        maker.connect(maker.folder("In", folder("in")), collector);
        auto out = maker.folder("Out", folder("out"));
        out.getField("StripUnikName").setValue("Yes");
        maker.connect(collector, out, "Move");
        start(maker);
    }

    // Does the watchdog's part until the condition holds, and returns the number of restarts.
    int restartsUntil(const std::function<bool()> &condition)
    {
        int restarts = 0;
        EXPECT_TRUE(waitFor([&] {
            // Only a start that succeeds counts, so a failed one is tried again at the next poll.
            // The server is looked after before the condition is checked, which means that a crash
            // seen in the last round is still counted.
            if (!server.isRunning() && server.start())
                ++restarts;
            return condition();
        }));
        return restarts;
    }

    // The flow is saved first, so that the starting server finds it. The id is fixed: every flow
    // that is started here has to be made with "1", and tests that edit the stored flow rely on
    // the name Flow_1.xml.
    void start(const FlowMaker &maker)
    {
        ASSERT_TRUE(maker.save(server.dataFolder("flows")));
        server.reactivate("1");
        ASSERT_TRUE(server.start());
    }

    // Also serves for single files, as in folder("in/a.xml"). The folders of the flow lie directly
    // in the server's root, where the scripts find them through "root".
    QString folder(const QString &name) const { return server.root() + '/' + name; }
    QStringList entries(const QString &name) const
    {
        // Hidden files are not listed. A folder counts as one entry, however much is in it.
        return QDir(folder(name)).entryList(QDir::Files | QDir::Dirs | QDir::NoDotAndDotDot);
    }

    // In order.
    QStringList contentsOf(const QString &name) const
    {
        // Sorted by content and not by file name, so a comparison does not depend on the prefixes
        // or names that the server chose.
        QStringList contents;
        for (const QString &file : entries(name))
            contents << contentOf(folder(name) + '/' + file);
        contents.sort();
        return contents;
    }

    // Two slots let two scripts run at the same time. Tests in which one job waits for its
    // neighbour, or which wait for the traces of two scripts, would hang or fail with a single
    // slot.
    ServerProcess server{ServerProcess::Pace::Quick,
                         {{"Processing/ConcurrentExternalProcesses", "2"}, {"Processing/ConcurrentSlotsAvailable", "2"}}};
};

} // namespace

TEST_F(ExampleScripts, SortByAValue)
{
    installExample("Sort by XML value");
    FlowMaker maker("1", "Sorting");
    const auto sorter = maker.element("Sort by XML value", "Sort");
    maker.connect(maker.folder("In", folder("in")), sorter);
    // The names of the connected folders are the values that the script finds in the XML files, so
    // "ad" and "flyer" have a way out and "poster" has none.
    maker.connect(sorter, maker.folder("ad", folder("ad")), "Move");
    maker.connect(sorter, maker.folder("flyer", folder("flyer")), "Move");
    start(maker);
    writeFile(folder("in/a.xml"), "<job kind='flyer'/>");
    writeFile(folder("in/b.xml"), "<job kind='ad'/>");
    writeFile(folder("in/c.xml"), "<job kind='poster'/>");
    EXPECT_TRUE(waitFor([&] { return entries("ad").size() == 1 && entries("flyer").size() == 1 && entries("in").isEmpty(); }));
    // The plain name has a prefix here, because this flow does not strip it; hence endsWith.
    EXPECT_TRUE(entries("ad").value(0).endsWith("_b.xml"));
    // This is c.xml, the job whose value fits no folder.
    EXPECT_EQ(QDir(server.dataFolder("ProblemFiles/Sorting")).entryList(QDir::Files).size(), 1);
}

// The archive of a customer whose location the job carries, and one without customers.
TEST_F(ExampleScripts, SortByDate)
{
    installExample("Sort by date");
    FlowMaker maker("1", "Months");
    const auto sorter = maker.element("Sort by date", "Months");
    // Two input folders feed the same sorter and differ in this one setting. It decides whether
    // the job carries the name of its input folder along.
    for (const QString &hierarchyInfo : {"No", "Yes"}) {
        const auto in = maker.folder("In " + hierarchyInfo, folder("in " + hierarchyInfo));
        setFields(in, {{"AttachHierarchyInfo", hierarchyInfo}});
        maker.connect(in, sorter);
    }
    const auto archive = maker.element("ArchiveHierarchy", "Archive", folder("archive"));
    setFields(archive, {{"StripUnikName", "Yes"}, {"SubfolderLevels", "0"}});
    maker.connect(sorter, archive, "Move");
    start(maker);
    writeFile(folder("in No/a.pdf"));
    writeFile(folder("in Yes/b.pdf"));
    const QString month = QDate::currentDate().toString("yyyy-MM");
    // Without hierarchy info, the month is the top folder of the archive. With it, the name of the
    // input folder comes first, as in "In Yes/2026-12/b.pdf".
    EXPECT_TRUE(waitFor([&] { return QFile::exists(folder("archive/" + month + "/a.pdf")); }));
    EXPECT_TRUE(waitFor([&] { return QFile::exists(folder("archive/In Yes/" + month + "/b.pdf")); }));
}

TEST_F(ExampleScripts, CallAProgram)
{
    installExample("PDF preview");
    FlowMaker maker("1", "Previews");
    const auto preview = maker.element("PDF preview", "Preview");
    maker.connect(maker.folder("In", folder("in")), preview);
    maker.connect(preview, maker.folder("Out", folder("out")), "Move");
    start(maker);
    // A PDF with a single empty page of 72 by 72 points, which is one inch square. It has no
    // cross-reference table, so the program that is called has to find the objects by itself.
    writeFile(folder("in/a.pdf"),
              "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n2 0 obj<</Type/Pages/Count 1/Kids[3 0 R]>>endobj\n"
              "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 72 72]>>endobj\ntrailer<</Root 1 0 R>>\n%%EOF\n");
    EXPECT_TRUE(waitFor([&] { return entries("out").size() == 1; }));
    // These are the first four bytes of each PNG file. They show that a picture has arrived, and
    // not the PDF passed on as it was.
    EXPECT_TRUE(contentOf(folder("out/" + entries("out").value(0))).startsWith("\x89PNG"));
}

TEST_F(ExampleScripts, SplitAFileAndJoinItsParts)
{
    installExample("Split and join PDF");
    FlowMaker maker("1", "Pages");
    const auto element = maker.element("Split and join PDF", "Pages");
    maker.connect(maker.folder("In", folder("in")), element);
    auto out = maker.folder("Out", folder("out"));
    // The plain names are compared below, so the prefixes have to go.
    out.getField("StripUnikName").setValue("Yes");
    maker.connect(element, out, "Move");
    start(maker);
    // A file is split and a folder is joined: the book gives one file for each of its two pages,
    // the catalogue a single file named after the folder.
    writeFile(folder("in/book.pdf"), twoPagePdf);
    writeFile(folder("in/catalogue/1.pdf"), twoPagePdf);
    writeFile(folder("in/catalogue/2.pdf"), twoPagePdf);
    // These three are not pages. Were one of them treated as a PDF, joining the catalogue could
    // fail.
    writeFile(folder("in/catalogue/.DS_Store"), "left by a Mac");
    writeFile(folder("in/catalogue/._1.pdf"), "left by a Mac");
    writeFile(folder("in/catalogue/Icon\r"));
    // In the order in which QDir sorts names. The comparison covers the whole list, so a surplus
    // file would fail the test as well.
    const QStringList results{"1 book.pdf", "2 book.pdf", "catalogue.pdf"};
    EXPECT_TRUE(waitFor([&] { return entries("out") == results; }));
}

TEST_F(ExampleScripts, CollectBatchesThatLieSideBySideWhileTheOldestJobCantBeCopied)
{
    // This folder is the oldest job, as it is there before the server starts. With mode 0, an
    // ordinary user can't read the file in it, so the job can't be copied into a batch.
    writeFile(folder("in/set/closed.txt"));
    ASSERT_EQ(::chmod(QFile::encodeName(folder("in/set/closed.txt")), 0), 0);
    server.obeyFilePermissions();
    startCollecting();
    for (int batch = 1; batch <= 2; ++batch) {
        // Each round adds one job and waits for one more batch. The entry that remains in "in" is
        // the unreadable folder, which must hold up neither the first batch nor the second.
        writeFile(folder("in/job %1.txt").arg(batch));
        EXPECT_TRUE(waitFor([&] { return entries("in").size() == 1 && entries("out").size() == batch; }));
    }
}

TEST_F(ExampleScripts, CollectInOneBatchWhatHasWaitedDuringARestart)
{
    // Written before the start, so that the jobs are waiting when the collector begins.
    constexpr int jobs = 10;
    for (int i = 0; i < jobs; ++i)
        writeFile(folder("in/job %1.txt").arg(i));
    // An hour is far longer than the test runs, so no batch can close before the server is
    // stopped.
    startCollecting("60");
    // The leading underscore belongs to the prefix that the server puts before a name. Once all
    // ten have it, the server has seen each of them; stopping earlier would leave some as
    // newcomers for the next start.
    ASSERT_TRUE(waitFor([&] { return entries("in").filter(QRegularExpression("^_")).size() == jobs; }));
    ASSERT_TRUE(server.stop());
    // The flow is changed while the server is down. With 0.1 minutes, which are six seconds, the
    // batch closes soon after the start.
    ASSERT_TRUE(changeStoredFlow(server.dataFolder("flows/Flow_1.xml"), "Collect", {{"Minutes", "0.1"}}));
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor([&] { return entries("in").isEmpty(); }));
    // All ten jobs in one batch. A second entry would mean that the restart had torn them apart.
    EXPECT_EQ(entries("out").size(), 1);
}

// The server is killed as soon as a batch has arrived, while the jobs in it still wait for their end.
TEST_F(ExampleScripts, CollectEachJobOnceEvenWhenTheServerIsKilled)
{
    constexpr int jobs = 40;
    for (int i = 0; i < jobs; ++i)
        writeFile(folder("in/job %1.txt").arg(i));
    startCollecting();
    // One batch is visible, but its jobs may not have been removed from "in" yet. This is the
    // moment at which a restart could collect them again.
    ASSERT_TRUE(waitFor([&] { return !entries("out").isEmpty(); }));
    server.kill();
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor([&] { return entries("in").isEmpty(); }));
    // Stopped before counting, so that no batch arrives while the list is made.
    EXPECT_TRUE(server.stop());
    QStringList names;
    // Takes what follows the first space, so "job 7.txt" becomes "7.txt" whether or not a prefix
    // stands before it.
    for (const QString &batch : entries("out"))
        for (const QString &name : entries("out/" + batch))
            names.append(name.section(' ', 1));
    // The two checks belong together: the number shows that no job is lost, and removeDuplicates,
    // which returns how many it has removed, that none came twice. One lost and one doubled would
    // still add up to 40.
    EXPECT_EQ(names.size(), jobs);
    EXPECT_EQ(names.removeDuplicates(), 0);
}

// The job itself and a file made of it: both arrive, each once.
TEST_F(ExampleScripts, CountOnceHoweverOftenTheServerIsKilled)
{
    constexpr int files = 40;
    constexpr int kills = 5;
    // This flow is built by hand, not with startScript, because the script does not need "root"
    // and the declaration has a field of its own.
    const QString declaration = "<Object><ElementFields><Name>Twice</Name><PositionInElementPane>Custom:</PositionInElementPane>"
                                "<ExecutionMode>Concurrent</ExecutionMode></ElementFields></Object>";
    install("Twice", declaration,
            "function jobArrived(s, job) { const path = job.createPathWithExtension('log'); File.write(path, job.getName());"
            "job.sendToSingle(job.getPath()); job.sendToSingle(path); }",
            true);
    FlowMaker maker("1", "Twice");
    auto script = maker.element("Twice", "Script");
    script.createField("OutgoingConnections").setProperty("Editor", "hide");
    maker.connect(maker.folder("In", folder("in")), script);
    maker.connect(script, maker.folder("Out", folder("out")), "Move");
    for (int i = 0; i < files; ++i)
        writeFile(folder("in/job %1.txt").arg(i), "text");
    start(maker);
    for (int i = 0; i < kills; ++i) {
        // Spreads the kills over the run: they wait for more than 0, 8, 16, 24 and 32 files in
        // "out", of 80 in the end.
        ASSERT_TRUE(waitFor([&] { return entries("out").size() > i * files / kills; }));
        server.kill();
        ASSERT_TRUE(server.start());
    }
    // At least, not exactly, so that a surplus file ends the waiting too and is then reported by
    // the count below.
    EXPECT_TRUE(waitFor([&] { return entries("out").size() >= 2 * files && entries("in").isEmpty(); }));
    EXPECT_TRUE(server.stop());
    QStringList names;
    // The prefix lies between two underscores, so section 2 and what follows is the plain name.
    // The job and its log differ in their extension, so "job 3.txt" and "job 3.log" do not count
    // as duplicates.
    for (const QString &name : entries("out"))
        names.append(name.section('_', 2));
    EXPECT_EQ(names.size(), 2 * files);
    EXPECT_EQ(names.removeDuplicates(), 0);
    EXPECT_TRUE(entries("in").isEmpty());
}

// Such a job lies in a folder that nobody scans, and so do its results until the next element has them.
TEST_F(ExampleScripts, PassOnAllResultsOfAJobThatAnotherScriptHasMade)
{
    // One package serves three elements and asks for the element's name to know its part. "Make"
    // sends a new job and discards its own, "Split" sends three files of one job, and "Pass on"
    // sends one file for each job it gets. So a.txt becomes one job, then three, and three files
    // arrive.
    install("Own", "<Object><ElementFields><Name>Own</Name><ExecutionMode>Concurrent</ExecutionMode></ElementFields></Object>",
            R"(function jobArrived(s, job) {
        const made = s.getElementName() === 'Make' ? s.createNewJob() : job;
        for (const name of s.getElementName() === 'Split' ? ['a', 'b', 'c'] : ['all']) {
            const path = made.createPathWithName(name);
            File.write(path, name);
            made.sendToSingle(path);
        }
        if (made !== job) job.sendToNull(job.getPath());
    })",
            true);
    FlowMaker maker("1", "Own");
    FlowObject last = maker.folder("In", folder("in"));
    // Chains the elements: each is connected to the one before it, and "last" moves on. Only the
    // first connection starts at a watched folder, and it has another type than those between
    // elements.
    for (const char *name : {"Make", "Split", "Pass on"}) {
        auto element = maker.element("Own", name);
        element.createField("OutgoingConnections").setProperty("Editor", "hide");
        maker.connect(last, element, last.isWatchedFolder() ? "Filter" : "Move");
        last = element;
    }
    maker.connect(last, maker.folder("Out", folder("out")), "Move");
    writeFile(folder("in/a.txt"));
    start(maker);
    // The three files bear the same plain name "all". They stay apart because "Out" does not strip
    // the prefixes.
    EXPECT_TRUE(waitFor([&] { return entries("out").size() == 3; }));
}

// The server is killed as soon as the first of them has arrived.
TEST_F(ExampleScripts, SplitAJobOnceEvenWhenTheServerIsKilled)
{
    // Has to equal the number in the script's loop, which is written out there.
    constexpr int pieces = 40;
    writeFile(folder("in/book.txt"));
    // The book is given up only after the last piece has been sent. Until then it lies in "in",
    // and a server that starts again has a job to look after.
    startScript(R"(function jobArrived(s, job) {
        for (let i = 0; i < 40; i++) {
            const piece = s.createNewJob(), path = piece.createPathWithName('page ' + i + '.txt');
            File.write(path, 'text');
            piece.sendToSingle(path);
        }
        job.sendToNull(job.getPath());
    })");
    ASSERT_TRUE(waitFor([&] { return !entries("out").isEmpty(); }));
    server.kill();
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor([&] { return entries("in").isEmpty(); }));
    EXPECT_TRUE(server.stop());
    // Fewer would mean that pieces were lost in the kill, more that a second run of the script had
    // sent some again.
    EXPECT_EQ(entries("out").size(), pieces);
}

// The first page goes on as the job, all others are new.
TEST_F(ExampleScripts, TakePagesOutOfAJobOnceEvenWhenTheServerIsKilled)
{
    constexpr int pages = 40;
    writeFile(folder("in/book.txt"));
    // For i = 0 the condition is false and the page is made of the job itself, so there is no
    // sendToNull here: the job ends by being sent on.
    startScript(R"(function jobArrived(s, job) {
        for (let i = 0; i < 40; i++) {
            const page = i ? s.createNewJob() : job, path = page.createPathWithName('page ' + i + '.txt');
            File.write(path, 'text');
            page.sendToSingle(path);
        }
    })");
    ASSERT_TRUE(waitFor([&] { return !entries("out").isEmpty(); }));
    server.kill();
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor([&] { return entries("in").isEmpty() && entries("out").size() == pages; }));
    EXPECT_TRUE(server.stop());
    // Counted again after the stop, because the wait above ends at the first moment with 40 pages
    // and would not see one that comes later.
    EXPECT_EQ(entries("out").size(), pages);
}

// The script moves its own job away, writes something else in its place and fetches a file from
// outside, then the server dies. The second run has to find the job as it was, and the fetched
// file must still reach the set, although its move has no source any more.
TEST_F(ExampleScripts, WhatAScriptHasMovedOutlivesAKilledServer)
{
    writeFile(folder("in/a.txt"), "A");
    writeFile(folder("outside.txt"), "O");
    startScript(R"(function jobArrived(s, job) {
        const set = job.createPathWithName('set', true);
        File.move(job.getPath(), set + '/a.txt');
        File.write(job.getPath(), 'half a result');
        File.move(root + 'outside.txt', set + '/outside.txt');
        if (!File.exists(root + 'second start')) s.sleep(60);
        job.sendToSingle(set);
    })");
    // The move of this file is the last step before the long sleep, so the script has done all its
    // work on files by now and has sent nothing.
    ASSERT_TRUE(waitFor([&] { return !QFile::exists(folder("outside.txt")); }));
    server.kill();
    // Tells the script not to sleep this time. It has to exist before the server starts, or the
    // second run would sleep for a minute as well.
    writeFile(folder("second start"));
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor([&] { return entries("out").size() == 1; }));
    const QString set = "out/" + entries("out").value(0);
    EXPECT_EQ(entries(set), (QStringList{"a.txt", "outside.txt"}));
    // With "half a result" in it, the file that the first run left at the job's path would have
    // been taken for the job.
    EXPECT_EQ(contentOf(folder(set + "/a.txt")), "A");
}

// The next tick makes its batch again; what it has fetched exists nowhere else.
TEST_F(ExampleScripts, ATickThatAKilledServerHasCutOffLeavesOnlyWhatItHasFetched)
{
    writeFile(folder("in/a.txt"), "A");
    writeFile(folder("outside.txt"), "O");
    // The first tick asks for both jobs to be sent or dropped before it is cut off, and then
    // fetches a file. The second does the same work but returns before the fetching. A timer may
    // also fire before a.txt has arrived, hence the early return without jobs.
    startScript(R"(function timerFired(s) {
        s.setTimerInterval(1);
        const jobs = s.getJobs();
        if (jobs.length === 0) return;
        const batch = s.createNewJob(), set = batch.createPathWithName('set', true);
        s.copy(jobs.at(0).getPath(), set + '/a.txt');
        jobs.at(0).sendToNull(jobs.at(0).getPath());
        batch.sendToSingle(set);
        if (File.exists(root + 'second start')) return;
        File.move(root + 'outside.txt', batch.createPathWithName('outside.txt'));
        File.write(root + 'fetched', '');
        s.sleep(60);
    })");
    ASSERT_TRUE(waitFor([&] { return QFile::exists(folder("fetched")); })) << "until then the file would go back";
    server.kill();
    writeFile(folder("second start"));
    ASSERT_TRUE(server.start());
    // Exactly one batch: what the first tick had sent must not arrive in addition to that of the
    // second.
    EXPECT_TRUE(waitFor([&] { return entries("out").size() == 1 && entries("in").isEmpty(); }));
    const QStringList problems = QDir(server.dataFolder("ProblemFiles/Own")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot);
    ASSERT_EQ(problems.size(), 1) << problems.join(' ').toStdString();
    // The fetched file belonged to a job that no later tick knows about, so it is kept as a
    // problem. The copy in the unfinished batch is not, since a.txt still existed.
    EXPECT_TRUE(problems[0].endsWith("_outside.txt"));
}

// Old FTP clients leave names in other encodings.
TEST_F(ExampleScripts, SeeFilesWithAnyName)
{
    // Made here because std::ofstream, which writes the files below, does not create folders.
    QDir().mkpath(folder("in/set"));
    // The bytes F6 and DF are "ö" and "ß" in Latin-1 and are not valid UTF-8. The literal is cut
    // in two because the "e" is a hexadecimal digit and would become part of the escape before it.
    // A plain std::string passes the bytes on unchanged, while a QString would be encoded on the
    // way.
    for (const char *name : {"a.pdf", "Gr\xF6\xDF"
                                      "e.pdf"})
        std::ofstream(folder("in/set/").toStdString() + name) << name;
    startScript("function jobArrived(s, job) { for (const name of new Dir(job.getPath()).entryList())"
                " job.sendToSingle(job.getPath() + '/' + name); job.sendToNull(job.getPath()); }");
    EXPECT_TRUE(waitFor([&] { return entries("out").size() == 2; }));
    // The name has arrived in proper Unicode, so the script could list the file, and open it under
    // the name it was given.
    EXPECT_EQ(entries("out").filter("_Größe.pdf").size(), 1);
}

// The bad job waits until the good one runs, so both are in the script at the first crash. $PPID
// is the parent of the shell, which is the server. On the second start the marker exists, so the
// bad job crashes the server again at once, while the good one takes half a second more.
TEST_F(ExampleScripts, AJobThatCrashesTheServerBecomesAProblemAndSparesItsNeighbour)
{
    writeFile(folder("in/bad.txt"));
    writeFile(folder("in/good.txt"));
    startScript(R"(function jobArrived(s, job) {
        if (job.getName() == 'bad.txt') {
            while (!File.exists(root + 'neighbour runs')) s.sleep(0.01);
            Process.execute('sh', '-c', 'kill -ABRT $PPID');
            s.sleep(60);
        } else if (!File.exists(root + 'neighbour runs')) {
            File.write(root + 'neighbour runs', '');
            s.sleep(60);
        }
        s.sleep(0.5);
        job.sendToSingle(job.getPath());
    })");
    const QDir problems(server.dataFolder("ProblemFiles/Own"));
    // Two crashes and two restarts: after the second, the bad job is put aside instead of getting
    // a third try. A third restart would mean that it had run again.
    EXPECT_EQ(restartsUntil([&] { return entries("out").size() == 1 && problems.entryList({"*bad.txt"}).size() == 1; }), 2);
    EXPECT_TRUE(waitFor([&] { return server.logHolds("each time this job was in element"); }));
}

// Both files get the same name from the script, and "out" strips the prefixes, so the second has
// to take the place of the first.
TEST_F(ExampleScripts, AFileReplacesTheOneWhoseNameTheScriptGivesIt)
{
    startScript("function jobArrived(s, job) { job.sendToSingle(job.getPath(), 'Prices.pdf'); }", "Yes");
    for (const QString day : {"29", "30"}) {
        // The content is the day, so the wait sees which of the two files lies there: first "29",
        // then "30".
        writeFile(folder("in/Prices.2026-12-%1.pdf").arg(day), day.toLatin1());
        EXPECT_TRUE(waitFor([&] { return contentOf(folder("out/Prices.pdf")) == day; }));
    }
    EXPECT_EQ(entries("out"), QStringList("Prices.pdf"));
}

// The server calls both jobs "Flyer 12_26.pdf".
TEST_F(ExampleScripts, JobsWhoseNamesTheServerMadeEqualStayApartUnderTheNamesThatAScriptMakesOfThem)
{
    startScript("function jobArrived(s, job) { job.sendToSingle(job.getPath(), 'Proof ' + job.getNameProper() + '_small.pdf'); }",
                "Yes");
    for (const QString version : {"first", "corrected"}) {
        // The content is the original name and the version, which tells the jobs apart although
        // their names have become equal. The list is in sorted order as it is built, since ":"
        // comes before "_", and so matches what contentsOf returns.
        QStringList wanted;
        for (const QString name : {"Flyer 12:26.pdf", "Flyer 12_26.pdf"}) {
            writeFile(folder("in/" + name), (name + version).toUtf8());
            wanted << name + version;
        }
        // In the second round, the corrected files have to replace their own predecessors. Four
        // files, or two versions mixed, would not match.
        EXPECT_TRUE(waitFor([&] { return contentsOf("out") == wanted; })) << contentsOf("out").join('|');
    }
    EXPECT_TRUE(entries("out").contains("Proof Flyer 12_26_small.pdf")) << entries("out").join('|');
}

TEST_F(ExampleScripts, ATimerThatCrashesTheServerRests)
{
    startScript("function timerFired(s) { Process.execute('sh', '-c', 'kill -ABRT $PPID'); s.sleep(60); }");
    // The timer crashes the server at the first start and again after the first restart. After the
    // second restart it is left alone, and the log says so.
    EXPECT_EQ(restartsUntil([&] { return server.logHolds("the timer rests"); }), 2);
    std::string dashboard;
    Designer{server}(ostrelservice::soap_call_ostrelservice__GetDashboardData, dashboard);
    EXPECT_NE(dashboard.find("the timer rests"), std::string::npos) << dashboard;
}

const QString tickThatFetches = R"(function timerFired(s) {
    const job = s.createNewJob(), path = job.createPathWithName('fetched.txt');
    if (s.isDeactivating() || !File.move(root + 'outside.txt', path))
        return;
    File.write(root + 'fetched', '');
    while (!s.isDeactivating()) s.sleep(0.01);
    s.sleep(0.3);
    job.sendToSingle(path);
})";

TEST_F(ExampleScripts, StoppingTheServerDeliversWhatATickHasFetched)
{
    writeFile(folder("outside.txt"));
    startScript(tickThatFetches);
    ASSERT_TRUE(waitFor([&] { return !QFile::exists(folder("outside.txt")); }));
    EXPECT_TRUE(server.stop());
    // Checked without waiting: the file has to be delivered before the server has stopped.
    EXPECT_EQ(entries("out").size(), 1);
}

TEST_F(ExampleScripts, StoppingTheFlowDeliversWhatATickHasFetched)
{
    writeFile(folder("outside.txt"));
    startScript(tickThatFetches);
    ASSERT_TRUE(waitFor([&] { return !QFile::exists(folder("outside.txt")); }));
    Designer designer(server);
    bool done = false;
    // Repeated until the call succeeds, as the server may not be ready to answer yet.
    ASSERT_TRUE(waitFor([&] { return designer(ostrelservice::soap_call_ostrelservice__StopFlow, "1", done) == SOAP_OK; }));
    std::string state;
    EXPECT_TRUE(waitFor([&] {
        designer(ostrelservice::soap_call_ostrelservice__GetFlowStatus, "1", state);
        return state == "Ready";
    })) << state;
    // "Ready" has to mean that the last tick has ended and its result is delivered, so there is no
    // waiting here either.
    EXPECT_EQ(entries("out").size(), 1);
}

TEST_F(ExampleScripts, WhatATickHasFetchedOutlivesAKilledServer)
{
    writeFile(folder("outside.txt"));
    startScript(tickThatFetches);
    ASSERT_TRUE(waitFor([&] { return QFile::exists(folder("fetched")); })) << "until then the file would go back";
    server.kill();
    ASSERT_TRUE(server.start());
    const QString problems = server.dataFolder("ProblemFiles/Own");
    // The tick never came to send its file, and no other tick can make it again. It is therefore
    // found among the problem files, under the name that the script gave it.
    EXPECT_TRUE(waitFor([&] { return QDir(problems).entryList({"*fetched.txt"}).size() == 1; }));
}

// To make a string of its object, trim calls toString, which is trim again, so the recursion has
// no end. Only the job that causes this may fail.
TEST_F(ExampleScripts, AScriptThatCrashesItsEngineFailsItsJobAndNoOther)
{
    writeFile(folder("in/bad.txt"));
    writeFile(folder("in/good.txt"));
    startScript(R"(function jobArrived(s, job) {
        if (job.getName() == 'bad.txt')
            String({toString: String.prototype.trim});
        job.sendToSingle(job.getPath());
    })");
    const QString problems = server.dataFolder("ProblemFiles/Own");
    // No restarts at all: the server has to survive the failure of the script engine.
    EXPECT_EQ(restartsUntil([&] { return entries("out").size() == 1 && QDir(problems).entryList({"*bad.txt"}).size() == 1; }), 0);
}

// The new file lies beside the job in the watched folder, where it could be taken for a new job.
// The job itself is not sent, and still must not remain there.
TEST_F(ExampleScripts, WhatAScriptMakesBesideItsJobIsSentOnce)
{
    startScript(
        "function jobArrived(s, job) { const made = job.getPath() + '.x'; File.write(made, 'X'); job.sendToSingle(made); }");
    writeFile(folder("in/a.txt"), "A");
    EXPECT_TRUE(waitFor([&] { return entries("out").size() == 1; }));
    // Waits for something that must not happen: for three seconds no second file may arrive.
    EXPECT_FALSE(waitFor([&] { return entries("out").size() > 1; }, 3s));
    EXPECT_EQ(entries("in"), QStringList());
}

// After the start, other jobs may be in the script before the one that was cut off.
TEST_F(ExampleScripts, WhatAScriptMakesBesideItsJobIsSentOnceEvenWhenTheServerIsKilled)
{
    // More jobs than slots, so that some are still waiting when the server is killed and may get
    // into the script first after the start.
    constexpr int jobs = 12;
    for (int i = 0; i < jobs; ++i)
        writeFile(folder("in/%1.txt").arg(i));
    startScript("function jobArrived(s, job) { const made = job.getPath() + '.csv'; File.write(made, 'M');"
                " s.sleep(1.5); job.sendToSingle(job.getPath()); job.sendToSingle(made); }");
    // On a busy machine, the first job may have left before the second script begins.
    ASSERT_TRUE(waitFor([&] { return entries("in").filter(".csv").size() == 2; }));
    server.kill();
    ASSERT_TRUE(server.start());
    // With 1.5 seconds for each job and two at a time, twelve jobs need at least nine seconds,
    // hence the longer limit.
    EXPECT_TRUE(waitFor([&] { return entries("in").isEmpty(); }, 60s));
    // Each job gives two files, itself and its .csv.
    EXPECT_EQ(entries("out").size(), 2 * jobs);
}

TEST_F(ExampleScripts, AJobThatItsScriptHasArchivedOutlivesAKilledServer)
{
    // The move has to succeed in the second run too, or the job fails with "taken". So the job
    // must be back at its path, although the first run had moved it away.
    startScript(R"(function jobArrived(s, job) {
        if (!File.move(job.getPath(), root + 'archived.txt')) job.fail('taken');
        if (!File.exists(root + 'second start')) s.sleep(60);
        job.sendToSingle(root + 'archived.txt', job.getName());
    })");
    writeFile(folder("in/a.txt"), "A");
    ASSERT_TRUE(waitFor([&] { return QFile::exists(folder("archived.txt")); }));
    server.kill();
    writeFile(folder("second start"));
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor([&] { return entries("out").size() == 1; }));
    // The archived file is sent from a place outside the job, and it has to stay there: only a
    // copy goes to "out".
    EXPECT_EQ(contentOf(folder("archived.txt")), "A");
}

TEST_F(ExampleScripts, WhatAFailedScriptHasMadeBesideAJobFromAnotherDiskIsNotLost)
{
    // On Linux, /dev/shm is a file system in memory, so moving a file from there to the server's
    // folders can't be a mere rename. QTemporaryDir opens its folder to its owner alone, so the
    // mode is widened before "in" becomes a link to it.
    const QTemporaryDir disk("/dev/shm/nevaro-XXXXXX");
    ASSERT_EQ(::chmod(QFile::encodeName(disk.path()), S_IRWXU | S_IRWXO), 0);
    ASSERT_TRUE(QFile::link(disk.path(), folder("in")));
    // The check of the name keeps a log that comes in as a job from getting a log of its own.
    startScript(R"(function jobArrived(s, job) {
        if (job.getName() == 'a.txt') File.write(job.getPath() + '.log', 'L');
        job.fail('bad');
    })");
    writeFile(folder("in/a.txt"), "A");
    const QDir problems(server.dataFolder("ProblemFiles/Own"));
    // The job and its log, both among the problem files.
    EXPECT_TRUE(waitFor([&] { return problems.entryList(QDir::Files).size() == 2; })) << problems.entryList().join(' ');
}

// Whoever has uploaded it could otherwise put a link to another customer's files in its place.
TEST_F(ExampleScripts, AJobThatItsScriptKeepsStaysOutOfReach)
{
    ASSERT_TRUE(QDir().mkpath(folder("in")));
    ASSERT_EQ(::chmod(QFile::encodeName(folder("in")), S_IRWXU | S_IRWXO), 0);
    // The first job finds no other and stays in the script, as it is not completed when the
    // function returns. The second finds the first and sends both.
    startScript(R"(function jobArrived(s, job) {
        const kept = s.getJobs();
        if (kept.length == 0) return job.setAutoComplete(false);
        for (const one of [job, kept.at(0)]) one.sendToSingle(one.getPath());
    })");
    const auto taken = [&] { return FileHandler::getFileList(server.dataFolder("taken")); };
    writeFile(folder("in/a.txt"), "A");
    // The kept job has left "in", where others may write, and lies in a folder of the server.
    ASSERT_TRUE(waitFor([&] { return taken().size() == 1 && entries("in").isEmpty(); }));
    writeFile(folder("in/b.txt"), "B");
    EXPECT_TRUE(waitFor([&] { return entries("out").size() == 2; }));
    // QDir also sees folders, so no empty folder of a finished job may remain either.
    EXPECT_TRUE(waitFor([&] { return QDir(server.dataFolder("taken")).isEmpty(); }));
}

// In serialized mode one job at a time has the script. The large job comes from another file
// system and has to be copied file by file, and during this time the small one must get its turn.
TEST_F(ExampleScripts, OthersHaveTheScriptWhileALargeJobIsCopiedForIt)
{
    const QTemporaryDir disk("/dev/shm/nevaro-XXXXXX");
    ASSERT_EQ(::chmod(QFile::encodeName(disk.path()), S_IRWXU | S_IRWXO), 0);
    ASSERT_TRUE(QFile::link(disk.path(), folder("in")));
    constexpr int files = 3000;
    for (int file = 0; file < files; ++file)
        writeFile(folder("in/1 large/" + QString::number(file)));
    writeFile(folder("in/2 small.txt"));
    startScript("function jobArrived(s, job) { job.sendToSingle(job.getPath()); }", "Yes", "Serialized");
    EXPECT_TRUE(waitFor([&] { return !entries("out").isEmpty(); }));
    // The small job overtakes the large one, although its name comes later.
    EXPECT_EQ(entries("out"), QStringList("2 small.txt"));
    EXPECT_TRUE(waitFor([&] { return entries("out").size() == 2; }));
    // count() includes "." and "..", hence the two more.
    EXPECT_EQ(QDir(folder("out/1 large")).count(), files + 2);
}

// Its script hung, so somebody has killed the server and taken the script out of the flow.
TEST_F(ExampleScripts, WhatACutOffScriptHasMadeGoesOnWhenItsJobHasLeftWithoutTheScript)
{
    writeFile(folder("in/a.txt"));
    startScript("function jobArrived(s, job) { File.write(job.getPath() + '.csv', 'M'); while (true) s.sleep(1); }");
    // The job and the .csv beside it: the script has begun and will never end by itself.
    ASSERT_TRUE(waitFor([&] { return entries("in").size() == 2; }));
    server.kill();
    const QString file = server.dataFolder("flows/Flow_1.xml");
    const auto flow = Flow::open(file);
    const FlowObject script = flow->getFlowObjects("Own").value(0);
    // Read before anything is removed, because the connection into the script is to lead to this
    // destination. Then the script's outgoing connection and the script itself can go, and the
    // flow leads straight from "In" to "Out".
    const FlowObject toOut = flow->getOutgoingConnections(script.getId()).value(0);
    flow->getIncomingConnections(script.getId())[0].setDestinationId(toOut.destinationId());
    flow->removeFlowObject(toOut.getId());
    flow->removeFlowObject(script.getId());
    ASSERT_TRUE(flow->save(file, true));
    ASSERT_TRUE(server.start());
    // The job takes the direct way, and the .csv that the script had made follows it.
    EXPECT_TRUE(waitFor([&] { return entries("out").size() == 2; }));
}

TEST_F(ExampleScripts, AJobThatAScriptHasRenamedIsNoNewcomerWhileTheScriptRuns)
{
    // The new name lies in the watched folder too. The script then sleeps for eight seconds, which
    // gives the server time to notice the file and mistake it for a new job.
    startScript("function jobArrived(s, job) { const named = root + 'in/named.txt'; File.move(job.getPath(), named); s.sleep(8);"
                " job.sendToSingle(named); }");
    writeFile(folder("in/a.txt"), "A");
    EXPECT_TRUE(waitFor([&] { return entries("out").size() == 1; }, 30s));
    EXPECT_EQ(entries("in"), QStringList());
}

// The package has the name of an element that the server already has. It goes into another folder
// than install() uses and is not made known to the flow maker, because no flow needs it.
TEST_F(ExampleScripts, APackageMakesWayForABuiltInTool)
{
    ASSERT_TRUE(ScriptPackageManager::create(server.dataFolder("scripted-plugins/own") + "/own.sscript",
                                             "<Object><ElementFields><Name>Compress</Name></ElementFields></Object>",
                                             "function jobArrived() {}", true, {}));
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor([&] { return server.logHolds("_Compress"); }));
}

TEST_F(ExampleScripts, AFlowGetsThePropertyThatAnUpdatedPackageDeclares)
{
    const auto installVersion = [&](const QString &property) {
        const QString connections = "<OutgoingConnections Editor='hide'>Unlimited</OutgoingConnections>";
        install("Own", "<Object><ElementFields><Name>Own</Name>" + connections + property + "</ElementFields></Object>",
                "function jobArrived(s, job) { job.sendToSingle(job.getPath(), s.getPropertyValue('Suffix')); }", true);
    };
    // Both flows are made with the old declaration, so their elements lack the property. Only then
    // is the new version installed, over the old one.
    installVersion({});
    FlowMaker maker("1", "Own");
    const auto element = maker.element("Own", "Script");
    maker.connect(maker.folder("In", folder("in")), element);
    maker.connect(element, maker.folder("Out", folder("out")), "Move");
    FlowMaker inDesigner("2", "Submitted after the update");
    inDesigner.element("Own", "Script");
    installVersion("<Suffix Type='string' Editor='inline'>new.txt</Suffix>");
    start(maker);
    writeFile(folder("in/a.txt"));
    // The script uses the property as the name of its result. The flow does not contain it, so the
    // value can only come from the new declaration.
    EXPECT_TRUE(waitFor([&] { return entries("out").value(0).endsWith("new.txt"); }));

    ostrelservice::SubmitResult submitted;
    Designer designer(server);
    designer(ostrelservice::soap_call_ostrelservice__SubmitFlow, inDesigner.flow().toXmlString().toStdString(), false, submitted);
    // The flow that comes back from the server has been completed with the property and its
    // default.
    EXPECT_NE(submitted.outputFlowXml.find("new.txt"), std::string::npos) << submitted.resultXml;
}

// The tick itself puts a file where the folder "out" should be, just before it sends its result.
// The result can't be delivered and has to wait, even over a restart.
TEST_F(ExampleScripts, WhatATickHasFetchedWaitsForItsDestination)
{
    writeFile(folder("outside.txt"));
    startScript(R"(function timerFired(s) {
        const job = s.createNewJob(), path = job.createPathWithName('fetched.txt');
        if (!File.move(root + 'outside.txt', path))
            return;
        Dir.remove(root + 'out');
        File.write(root + 'out', 'a file in the way');
        job.sendToSingle(path);
    })");
    ASSERT_TRUE(waitFor([&] { return QFileInfo(folder("out")).isFile(); }));
    ASSERT_TRUE(server.stop());
    // With the folder back in place, the delivery can succeed. Ticks after the start do not
    // disturb it again, because outside.txt is gone and they return before they touch "out".
    ASSERT_TRUE(QFile::remove(folder("out")) && QDir().mkdir(folder("out")));
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor([&] { return entries("out").size() == 1; }));
}
