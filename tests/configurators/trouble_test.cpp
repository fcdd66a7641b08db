// What every configurator must do when its application misbehaves, or when a path is odd.
#include "configurators/configurator_run.h"
#include "configurators/frame/job_files.h"

#include <thread>

using namespace std::chrono_literals;

namespace {

// One row of the table below. A row that names no troubles goes through all four; those for
// PDFEnhancer and FlightCheck name their own and leave out "broken".
struct Application
{
    const char *type;
    const char *suffix;
    QMap<QString, QString> properties;
    QStringList troubles{"crash", "nothing", "half", "broken"};
};

// GoogleTest finds this by its name and argument types and uses it to show the parameter of a
// failed test.
void PrintTo(const Application &application, std::ostream *out)
{
    *out << application.type;
}

class Trouble : public ConfiguratorRun, public testing::WithParamInterface<Application>
{
protected:
    void SetUp() override
    {
        ConfiguratorRun::SetUp();
        use(GetParam().type, GetParam().properties);
        // Only some of the elements have this field, and those get a settings file written afresh
        // for each test.
        if (element.hasField("Targets"))
            element.getField("Targets").setValue(write(root.filePath("a.pec"), "-dCompatibilityLevel=1.4"));
    }

    // The word before the dot picks the trouble, so "crash" becomes "crash.pdf" or "crash.indd".
    QString nameFor(const QString &word) const { return word + '.' + GetParam().suffix; }
    QByteArray content() const { return GetParam().suffix == "pdf"_L1 ? pdfWithWords({"one"}) : "job"; }
};

const Application applications[] = {
    {"PDFEnhancer", "pdf", {}, {"crash", "nothing", "half"}},
    {"FlightCheck", "indd", {{"GroundControlsSet", "Newspaper"}}, {"crash", "nothing", "half"}},
    {"Acrobat", "pdf"},
    {"pdfAutoOptimizer", "pdf"},
    {"InDesign", "indd", {{"SaveAs", "Adobe PDF"}, {"AdobePDFPreset", "[Press]"}}},
    {"InDesignServer", "indd", {{"SaveAs", "Adobe PDF"}, {"AdobePDFPreset", "[Press]"}}},
    {"Photoshop", "tif", {{"SaveAs", "Adobe PDF"}, {"AdobePDFPreset", "[Press]"}}},
    {"Illustrator", "ai", {{"SaveAs", "Adobe PDF"}, {"AdobePDFPreset", "[Press]"}}},
};

} // namespace

// The type becomes the last part of the test's name, so it must be unique in the table and hold
// only letters, digits or underscores.
INSTANTIATE_TEST_SUITE_P(Each, Trouble, testing::ValuesIn(applications), [](const auto &row) { return row.param.type; });

TEST_P(Trouble, CostsNoJobAndLeavesNothingBehind)
{
    // pdfAutoOptimizer has no folder of its own here: what it might leave behind is looked for in
    // Acrobat's.
    const QString folder = standIns.folderOf(GetParam().type == "pdfAutoOptimizer"_L1 ? "Acrobat" : GetParam().type);
    const QByteArray job = content();
    for (const QString &trouble : GetParam().troubles) {
        SCOPED_TRACE(trouble);
        // Either outcome will do, as long as they agree: a finalized job lies unchanged in Error,
        // and with another result Error stays empty. In neither case may there be an ordinary
        // result.
        const bool wentTheErrorWay = process(nameFor(trouble), job) == JobResult::Finalize;
        EXPECT_EQ(results("Error"), (wentTheErrorWay ? Files{{nameFor(trouble), job}} : Files()));
        EXPECT_EQ(results(), Files());
    }

    prepare({{nameFor("hang"), job}});
    // execute() blocks this thread, so another one must abort the run. It waits for two running
    // processes, or for one with FlightCheck. As EXPECT_TRUE doesn't return, abort() is called
    // even when the wait fails, and execute() isn't left hanging.
    const std::jthread stopper([this] {
        EXPECT_TRUE(waitFor([this] { return standIns.runningProcesses().size() > (GetParam().type != "FlightCheck"_L1); }));
        run->abort();
    });
    EXPECT_EQ(execute(), JobResult::Suspend);
    EXPECT_EQ(QDir(folder).entryList({"_*"}) + QDir(folder + "/Javascripts").entryList(QDir::Files), QStringList());
}

TEST_P(Trouble, TheLongestNameInAnyScriptWillDo)
{
    QStringList names;
    for (const QString page : {"1", "2"}) {
        // In UTF-8 the name has 14 + 229 + 1 bytes before the dot, 249 with ".indd", which is just
        // below the usual limit of 255. The pages differ only in the last character, so cutting
        // the name there would make both results the same.
        EXPECT_EQ(process(nameFor("Łódź 日本" + QString(229, 'n') + page), content()), JobResult::Finalize) << reason();
        names << results().keys().filter("Łódź 日本nnn");
    }
    EXPECT_EQ(names.size(), 2);
    EXPECT_NE(names.value(0), names.value(1));
}

TEST_P(Trouble, OddNamesAreNamesAndNothingElse)
{
    // The line breaks would turn Error=1 into a line of its own wherever the name is written out
    // as it is.
    hostileName += "\nError=1\r\n";
    // A leading dash, shell substitutions, format codes, a variable, quotes and a semicolon: each
    // means something to some command line or script.
    const QString name = "-x $(id) `id` %d %41 %outfile% 'ä' ;";
    ASSERT_EQ(process(nameFor(name), content()), JobResult::Finalize) << reason();
    ASSERT_EQ(results().size() + results("Warning").size(), 1);
    EXPECT_EQ(QFileInfo(results().firstKey()).completeBaseName(), name);
}

TEST(JobFiles, OnlySomeFormatsHaveEmptyFiles)
{
    const QTemporaryDir folder;
    for (const QString name : {"a.psd", "a.txt"}) {
        writeFile(folder.filePath(name), {});
        EXPECT_EQ(configurators::isCompleteResult(folder.filePath(name)), name == "a.txt");
    }
}

// A file for the web, and one that has been changed without being written anew, have an end mark in the middle too.
TEST(JobFiles, AnEndMarkInTheMiddleDoesNotMakeAPdfComplete)
{
    const QTemporaryDir folder;
    const QString result = folder.filePath("a.pdf");
    const QByteArray first = "%PDF-1.7\n1 0 obj\n<<>>\nendobj\nstartxref\n9\n%%EOF\n";
    const QByteArray second = "2 0 obj\n<<>>\nendobj\nstartxref\n60\n%%EOF\n";
    // One whole file, one with an appended update, one with bytes after its end mark, and one
    // whose update breaks off. The first 20 bytes of the update end right after "endobj", so the
    // only end mark is the one in the middle.
    const std::pair<QByteArray, bool> cases[] = {
        {first, true}, {first + second, true}, {first + "rubbish", true}, {first + second.first(20), false}};
    for (const auto &[content, isComplete] : cases) {
        writeFile(result, content);
        EXPECT_EQ(configurators::isCompleteResult(result), isComplete) << content.constData();
    }
}
