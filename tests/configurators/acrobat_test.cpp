#include "configurators/acrobat/merge_order.h"
#include "configurators/configurator_run.h"
#include "corekit/files/known_mounts.h"

#include <QScopeGuard>

#include <csignal>
#include <fstream>
#include <future>
#include <thread>

#include <sys/resource.h>

using Acrobat = ConfiguratorRun;

TEST_F(Acrobat, SavesInEachFormat)
{
    // Each row holds the SaveAs value, the expected result names and bytes that must occur in the
    // first result. Names stand in sorted order because results() is a map. The comma of "a,b.pdf"
    // has become an underscore in each of them.
    const std::tuple<QString, QStringList, QByteArray> formats[] = {
        {"Adobe PDF", {"a_b.pdf"}, "%PDF"},
        {"PostScript", {"a_b.ps"}, "%!PS"},
        {"Encapsulated PostScript", {"a_b/a_b_Page_1.eps", "a_b/a_b_Page_2.eps"}, "%!PS"},
        {"JPEG", {"a_b/a_b_Page_1.jpg", "a_b/a_b_Page_2.jpg"}, "JFIF"},
        {"JPEG2000", {"a_b/a_b_Page_1.jpf", "a_b/a_b_Page_2.jpf"}, "jp2k"},
        {"TIFF", {"a_b/a_b_Page_1.tif", "a_b/a_b_Page_2.tif"}, "II*"},
        {"PNG", {"a_b/a_b_Page_1.png", "a_b/a_b_Page_2.png"}, "PNG"},
        {"Rich Text", {"a_b.rtf"}, "rtf\none"},
        {"Microsoft Word", {"a_b.doc"}, "doc\none"},
        {"XML", {"a_b/a_b.xml"}, "xml-1-00"},
        {"HTML 3", {"a_b/a_b.html"}, "html-3-20"},
        {"HTML 4", {"a_b/a_b.html"}, "html-4-01"},
        {"Text (plain)", {"a_b.txt"}, "plain-text"},
        {"Text (accessible)", {"a_b.txt"}, "accesstext"},
        {"Split", {"a_b/a_b_1-1_2.pdf", "a_b/a_b_2-2_2.pdf"}, "%PDF"}};
    const QByteArray pdf = pdfWithWords({"one", "two"});
    for (const auto &[format, names, mark] : formats) {
        use("Acrobat", {{"SaveAs", format}});
        EXPECT_EQ(process("a,b.pdf", pdf), JobResult::Finalize) << reason();
        EXPECT_EQ(results().keys(), names);
        EXPECT_TRUE(results().value(names.first()).contains(mark)) << format;
    }
}

TEST_F(Acrobat, SplitsIntoJobsOfTheirOwnAndLosesNoPage)
{
    // Three pages at two per file make parts that begin at pages 1 and 3, hence "_1" and "_3". The
    // slash and the quote of the prefix each become an underscore, so the prefix cannot lead out
    // of the folder.
    use("Acrobat", {{"SaveAs", "Split"},
                    {"PagesPerFile", "2"},
                    {"FilenamePrefix", "../\"x"},
                    {"FilenameSuffix", ""},
                    {"MakeJobFolder", "No"}});
    EXPECT_EQ(process("a.pdf", pdfWithWords({"one", "two", "three"})), JobResult::Finalize) << reason();
    EXPECT_EQ(results().keys(), (QStringList{"..__xa_1.pdf", "..__xa_3.pdf"}));
}

TEST_F(Acrobat, MergesAJobFolder)
{
    use("Acrobat", {{"Open", "Merge"}});
    prepare({{"book/p10.pdf", pdfWithWords({"ten"})},
             {"book/p2.pdf", pdfWithWords({"small"})},
             {"book/P2.pdf", pdfWithWords({"capital"})},
             {"book/\"]; x(\\\n1.PDF", pdfWithWords({"first"})},
             {"book/._p0.pdf", "resource fork"}});
    // Written with a plain stream because the byte F6 is not valid UTF-8, so a QString path would
    // not keep it. It has to follow prepare(), which sets the run that knows the job's path.
    std::ofstream(run->jobPath().toStdString() + "/K\xF6ln 11.pdf") << pdfWithWords({"last"}).toStdString();
    EXPECT_EQ(execute(), JobResult::Finalize) << reason();
    // The numbers give 1, 2, 2, 10, 11, and the capital P goes first among the two equal ones. The
    // "._" file is left out, although its 0 would put it in front.
    EXPECT_EQ(resultWords(), "first capital small ten last");

    EXPECT_EQ(process("book/notes.txt"), JobResult::Discard);
    EXPECT_EQ(reason(), "Script execution error: ERROR: %1 <- The job folder holds no PDF file");
    EXPECT_EQ(process("a.pdf"), JobResult::Discard);
    EXPECT_TRUE(reason().startsWith("Acrobat expects a job folder"));
}

TEST(MergeOrder, GoesByNumbersWhenAllNamesHaveSome)
{
    // Each list is in the expected order and goes in reversed. In the first, two names have no
    // number, so letters decide and "b10" precedes "B2". In the others numbers decide: 3 before
    // 12, and 7 before 2010 despite the "x".
    const QStringList orders[] = {
        {"A.pdf", "a.pdf", "b10.pdf", "B2.pdf"}, {"a_2010_3.pdf", "a_2010_12.pdf"}, {"x7.pdf", "a_2010_12.pdf", "a_2010_3.pdf"}};
    for (const QStringList &order : orders)
        EXPECT_EQ(configurators::orderMergeInput({order.rbegin(), order.rend()}), order);
}

TEST_F(Acrobat, PrintsAndEndsTheJob)
{
    use("Acrobat",
        {{"Command", "Print"}, {"Printer", "Hall \"2\""}, {"PageScaling", "Fit to printer margins"}, {"SaveAs", "None"}});
    // With SaveAs "None" the job ends at the printer, so the element can do without an outgoing
    // connection, and the job finishes with no result.
    EXPECT_FALSE(plugin->needsOutgoingConnection(element));
    EXPECT_EQ(process("a.pdf", pdfWithWords({"one"})), JobResult::Finalize) << reason();
    EXPECT_EQ(results(), Files());
    EXPECT_TRUE(contentOf(standIns.folderOf("Acrobat") + "/printed.txt")
                    .endsWith("interactive=silent printerName=Hall \"2\" pageHandling=fit"));
}

TEST_F(Acrobat, RunsTheUsersScriptsAlsoInVersion7)
{
    // The script ends inside a line comment without a newline. Code put straight behind it would
    // become part of that comment and never run.
    const QString script = write(root.filePath("mine.js"), R"(if ($arg1 == "throw") throw new Error("Grüße");
        $outfile = $outfolder + "/mine.txt"; host.write($outfile, $arg1 + $doc.numPages); // no line end)");
    const QByteArray pdf = pdfWithWords({"one"});
    for (const int version : {9, 7}) {
        standIns.installAcrobat(version);
        use("Acrobat", {{"SaveAs", "Use script"}, {"ScriptFileForSaveAs", script}, {"Arg1ForSaveAs", "\"日本\\"}});
        EXPECT_EQ(process("a.pdf", pdf), JobResult::Finalize) << reason();
        // The argument's quote, backslash and Japanese characters arrive unchanged, followed by
        // the page count 1.
        EXPECT_EQ(results(), (Files{{"mine.txt", "\"日本\\1"}}));
        element.getField("Arg1ForSaveAs").setValue("throw");
        EXPECT_EQ(process("a.pdf", pdf), JobResult::Discard);
        EXPECT_EQ(reason(), "Script execution error: ERROR: %1 <- Grüße");
    }
}

TEST_F(Acrobat, AScriptThatIsWrittenInPartFailsTheJob)
{
    constexpr rlim_t lessThanAScript = 1000;
    use("Acrobat");
    prepare({{"a.pdf", "job"}}, std::chrono::seconds(20));
    rlimit usual{};
    ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &usual), 0);
    // By default this signal kills a process that writes beyond the limit. When it is ignored, the
    // write fails with an error that the plug-in can report.
    const auto usualHandler = std::signal(SIGXFSZ, SIG_IGN);
    // Restores on each way out, also after a failed ASSERT. The limit is lifted before the handler
    // returns, so no write in between can raise the signal.
    const auto restore = qScopeGuard([&] {
        ::setrlimit(RLIMIT_FSIZE, &usual);
        std::signal(SIGXFSZ, usualHandler);
    });
    // Only the soft limit is lowered. An ordinary process could not raise the hard limit again.
    const rlimit tight{lessThanAScript, usual.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &tight), 0);
    EXPECT_EQ(execute(), JobResult::Discard);
    EXPECT_TRUE(reason().startsWith("Can't create script file")) << reason();
    EXPECT_TRUE(QDir(standIns.folderOf("Acrobat") + "/Javascripts").isEmpty());
}

TEST_F(Acrobat, AnAbortDoesNotRunTheMenuItem)
{
    // The script leaves the body of main(), so that Acrobat notes each call and never has the item ready.
    const QString script = write(root.filePath("slow.js"), R"(}
        standIn.objects[0].MenuItemIsEnabled = () => { host.write(programFolder + "/asked", "yes"); return false; };
        standIn.objects[0].MenuItemExecute = () => { host.write(programFolder + "/executed", "yes"); return true; };
        function rest() {)");
    const QDir folder(standIns.folderOf("Acrobat"));
    use("Acrobat", {{"Command", "Use script"}, {"ScriptFileForCommand", script}});
    prepare({{"a.pdf", "job"}});
    // execute() blocks this thread, so the abort comes from another, once the file "asked" shows
    // that Acrobat has been asked for the menu item. The thread is declared after all that it uses
    // and is joined before those are destroyed.
    const std::jthread stopper([&] {
        EXPECT_TRUE(waitFor([&] { return folder.exists("asked"); }));
        run->abort();
    });
    EXPECT_EQ(execute(), JobResult::Suspend) << reason();
    EXPECT_FALSE(folder.exists("executed"));
}

using AutoOptimizer = ConfiguratorRun;

TEST_F(AutoOptimizer, FlattensWithTheChosenSetting)
{
    // Quotes, "%outfile%" and the backslash must reach the application as they are, without being
    // taken for a placeholder or an escape.
    const QString setting = R"(A "%outfile%" \ setting)";
    use("pdfAutoOptimizer",
        {{"OptimizerSetting", setting}, {"ColorSpace", "DeviceCMYK"}, {"OptimizationMethod", "Extended Best"}});
    EXPECT_EQ(process("a,b.pdf", pdfWithWords({"one"})), JobResult::Finalize) << reason();
    EXPECT_TRUE(results().value("a,b.pdf").startsWith("%PDF-1.3"));
    EXPECT_EQ(contentOf(standIns.folderOf("Acrobat") + "/optimized.txt"), "optimizeExtended_best|" + setting + "|DeviceCMYK");

    element.getField("OptimizerSetting").setValue("Other");
    EXPECT_EQ(process("a.pdf"), JobResult::Discard);
    EXPECT_EQ(reason(), "Script execution error: %1 <- ERROR: Invalid optimizer setting 'Other'");
}

TEST_F(AutoOptimizer, ItsResultWaitsForAShareThatIsNotMounted)
{
    use("pdfAutoOptimizer");
    const QString list = root.filePath("mounts.list");
    // The list names "Success" as a mount point, but it is an ordinary folder, so the result must
    // not be written there.
    writeFile(list, QString("<Mounts><Mount Folder=\"%1\" Point=\"%1\"/></Mounts>").arg(root.filePath("Success")).toUtf8());
    KnownMounts::open(list);
    prepare({{"a.pdf", pdfWithWords({"one"})}});
    // execute() is not used because it expects the job's path to be gone after Finalize, while
    // here the result lies at that path.
    EXPECT_EQ(plugin->executeJob(*run), JobResult::Finalize) << reason();
    EXPECT_TRUE(run->close(JobResult::Finalize));
    EXPECT_EQ(results(), Files());
    EXPECT_TRUE(contentOf(run->jobPath()).startsWith("%PDF-1.3")) << "It waits where the job lay.";
    KnownMounts::open({});
}

TEST_F(AutoOptimizer, AsksAcrobatForChoicesOnlyWhileNoJobHasIt)
{
    use("pdfAutoOptimizer");
    const auto choices = [this](const char *property) { return plugin->getData(property, Logging::instance(), {}); };
    EXPECT_EQ(choices("ColorSpace"), (QStringList{"DeviceGray", "DeviceCMYK", "DeviceRGB"}));

    const std::unique_ptr<QObject> acrobat = loadPlugin("Acrobat");
    Lease job = Capacity::instance().take(qobject_cast<IDawnlitPlugin *>(acrobat.get())->needs({}, nullptr));
    // Acrobat's lease blocks the optimizer as well, so both need the same application. The color
    // spaces are still answered meanwhile, without waiting for it.
    EXPECT_FALSE(Capacity::instance().take(plugin->needs({}, nullptr)));
    EXPECT_EQ(choices("ColorSpace").size(), 3);
    // There is no last answer to this question yet. An empty one would make the server refuse the flow.
    auto first = std::async(std::launch::async, choices, "OptimizerSetting");
    EXPECT_EQ(first.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    job.release();
    EXPECT_TRUE(first.get().contains("pdfAutoOptimizer_2r0_Default"));
    writeFile(root.filePath("data/Adobe/Acrobat/9.0/Preferences/PDF Optimizer/Heavy.optimize"));
    EXPECT_EQ(choices("OptimizerSetting"), (QStringList{"Standard", "Heavy"}));
}
