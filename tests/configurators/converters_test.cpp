// Distiller and PDF Creator, which do real work through Ghostscript, and the frame that runs a program for each job.
#include "configurators/configurator_run.h"
#include "corekit/files/known_mounts.h"
#include "corekit/log/message_text.h"
#include "platform/files.h"
#include "platform/process.h"
#include "support/disk_shortage.h"
#include "support/refused_calls.h"

#include <QProcess>

#include <linux/fs.h>
#include <thread>

using namespace std::chrono_literals;

namespace {

class Converter : public ConfiguratorRun, public testing::WithParamInterface<const char *>
{
protected:
    // Loads the plug-in that the parameter names and gives its settings field the first choice
    // that the plug-in itself offers. A test that needs particular settings overwrites the field
    // afterwards. With no choice at all, value(0) would leave an empty string there instead of
    // failing.
    void SetUp() override
    {
        ConfiguratorRun::SetUp();
        const bool isDistiller = GetParam() == "Distiller"_L1;
        const QString property = isDistiller ? "JobOption" : "Configuration";
        use(GetParam());
        element.getField(property).setValue(plugin->getData(property, Logging::instance(), {}).value(0));
    }

    QByteArray outputOf(const QString &command) const
    {
        QProcess shell;
        shell.setWorkingDirectory(root.path());
        shell.start("sh", {"-c", command});
        EXPECT_TRUE(shell.waitForFinished(-1) && shell.exitCode() == 0) << command;
        return shell.readAllStandardOutput();
    }
};

// The first line is five bytes long. So mid(4) drops "%!PS" but keeps the line end, which then
// separates what is put in front, while mid(5) drops both and needs a line end before it.
const QByteArray page = "%!PS\n/Courier 20 selectfont 72 72 moveto (Hello press) show showpage\n";
// The only text on this 400 by 300 page runs upwards, because the whole coordinate system is
// turned by 90 degrees before it is drawn.
const QByteArray chart =
    "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 0 0 400 300\n200 0 translate 90 rotate" + page.mid(4) + "%%EOF\n";

} // namespace

// The type becomes the last part of the test's name, so it has to be unique and may hold only what
// GoogleTest allows in names.
INSTANTIATE_TEST_SUITE_P(Each, Converter, testing::Values("Distiller", "PDFCreator"), [](const auto &row) { return row.param; });

TEST_P(Converter, MakesSoundPdfOfRealPostScript)
{
    hostileName += '\n';
    // Two of the commands below read this file, so it has to be there before the loop runs them.
    writeFile(root.filePath("a.pdf"), pdfWithWords({"Hello press"}));
    // The words start at 700, 1000, which is outside an A4 or Letter page. They can be found in
    // the PDF only if the page follows the box in the trailer, 600 to 900 across and up to 1100,
    // which the "(atend)" in the header points to.
    writeFile(root.filePath("poster"), "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: (atend)\n/Courier 20 selectfont\n"
                                       "700 1000 moveto (Hello press) show showpage\n%%BoundingBox: 600 -9 900 1100\n%%EOF\n");
    // The names are as awkward as the sources are varied: a leading dash reads like an option,
    // $(id) would be run by a shell, and %d in an output name makes Ghostscript number its pages.
    // The suffix also comes in capitals.
    const QMap<QString, QString> makers{{"gs.ps", "echo Hello press | groff -Tps | gs -q -sDEVICE=ps2write -o - -"},
                                        {"gs.EPS", "echo Hello press | groff -Tps | gs -q -sDEVICE=eps2write -o - -"},
                                        {"groff.v2.ps", "echo Hello press | groff -Tps"},
                                        {"-cairo $(id) %d.ps", "pdftocairo -ps a.pdf -"},
                                        {"cairo.eps", "pdftocairo -eps a.pdf -"},
                                        {"box at the end.eps", "cat poster"}};
    for (const auto &[name, command] : makers.asKeyValueRange()) {
        EXPECT_EQ(process(name, outputOf(command)), JobResult::Finalize) << name;
        // Only the last suffix is replaced, so groff.v2.ps has to become groff.v2.pdf. Comparing
        // the whole list also shows that nothing else lies beside the result.
        EXPECT_EQ(results().keys(), QStringList(QFileInfo(name).completeBaseName() + ".pdf"));
        EXPECT_EQ(resultWords(), "Hello press") << name;
    }
}

// Helvetica is one of the standard PDF fonts, which a PDF may leave out. The first two yes/no
// columns of pdffonts tell whether a font is embedded and whether it is a subset, so "yes yes"
// means that it travels with the file.
TEST_P(Converter, EmbedsTheFontsThatEveryPrinterHas)
{
    EXPECT_EQ(process("a.ps", "%!PS\n/Helvetica 20 selectfont 72 72 moveto (one) show showpage\n"), JobResult::Finalize);
    EXPECT_TRUE(outputOf("pdffonts Success/*a.pdf").contains("yes yes"));
}

// Black is set as 0 0 0 1 in CMYK and has to arrive as just that. A detour through RGB could
// spread it over all four inks. The operator k sets a CMYK fill colour, and qpdf unpacks the page
// streams so that it can be searched for as text.
TEST_P(Converter, KeepsBlackTextInOneColour)
{
    // This replaces the first choice that SetUp has put into the field.
    element.getField(GetParam() == "Distiller"_L1 ? "JobOption" : "Configuration").setValue("High Quality Print");
    EXPECT_EQ(process("a.ps", "%!PS\n0 0 0 1 setcmykcolor" + page.mid(4)), JobResult::Finalize);
    EXPECT_TRUE(outputOf("qpdf --qdf Success/*a.pdf -").contains("\n0 0 0 1 k\n"));
}

// Ghostscript can turn a page to suit the direction of most of its text. All text of the chart
// runs upwards, so a page rotation other than 0 would mean that the labels have tipped the whole
// drawing over.
TEST_P(Converter, LeavesAChartUprightWhoseLabelsAreNot)
{
    EXPECT_EQ(process("a.eps", chart), JobResult::Finalize);
    EXPECT_TRUE(outputOf("pdfinfo Success/*a.pdf").contains("Page rot:        0"));
}

TEST_P(Converter, KeepsTheTitleInAllScripts)
{
    // 上村 (表) and 下田, whose codes hold a line end and brackets.
    EXPECT_EQ(
        process("a.ps", "%!PS\n[/Title <FEFF4E0A67510020002888680029> /Author <FEFF4E0B7530> /DOCINFO pdfmark\n" + page.mid(5)),
        JobResult::Finalize);
    // The strings above start with FEFF, which marks them as UTF-16. The title is looked for as
    // UTF-8 in the XMP metadata, which can be searched in the raw file because it is not
    // compressed.
    const QByteArray pdf = results().value("a.pdf");
    EXPECT_TRUE(pdf.contains("<rdf:li xml:lang='x-default'>上村 (表)</rdf:li>"));
    EXPECT_TRUE(pdf.contains("<rdf:li>下田</rdf:li>"));
}

TEST_P(Converter, TakesAJobWithTheLongestName)
{
    // 252 letters and ".ps" make 255 bytes, the most that common Linux file systems take for one
    // name. With ".pdf" it would be 256, so the result can't keep the full name, and only its
    // words are compared.
    EXPECT_EQ(process(QString(252, 'n') + ".ps", page), JobResult::Finalize);
    EXPECT_EQ(resultWords(), "Hello press");
}

// Ghostscript's exit code alone can't decide these cases. Some jobs have already made a page when
// they fail, one catches its own error and ends normally, and others end well with fewer pages
// than they announce.
TEST_P(Converter, ABrokenFileGoesTheErrorWayUnchangedWithItsLog)
{
    // Each content is paired with a text that the log must hold. The page counts cover a plain
    // number, "(atend)" without a trailer, a header behind printer commands, and an embedded
    // document whose count of 1 must not replace the outer 2. The last job tries to write a file
    // outside its own work, which Ghostscript has to refuse.
    const QMap<QByteArray, QByteArray> complaints{
        {page + "nonsense", "/undefined in nonsense"},
        {page + "{senseless showpage} stopped {handleerror} if", "/undefined in senseless"},
        {page + "(GPL Ghostscript 10.00.0: ERROR: ioerror (-12) on closing pdfwrite device.\n) print", "on closing"},
        {"%!PS\n", "No PDF file produced"},
        {"%!PS-Adobe-3.0\n%%Pages: 2\n" + page, "Pages are missing"},
        {"%!PS-Adobe-3.0\n%%Pages: (atend)\n" + page, "Pages are missing"},
        {"\033%-12345X@PJL\n@PJL SET ECONOMODE=OFF\n@PJL ENTER LANGUAGE=POSTSCRIPT\n%!PS-Adobe-3.0\n%%Pages: 2\n" + page,
         "Pages are missing"},
        {"%!PS-Adobe-3.0\n%%Pages: 2\n%%BeginDocument: a.eps\n%%Pages: 1\n%%EOF\n%%EndDocument\n" + page, "Pages are missing"},
        {page + "(" + root.filePath("escaped").toUtf8() + ") (w) file", "/invalidfileaccess"}};
    for (const auto &[content, complaint] : complaints.asKeyValueRange()) {
        // Finalize means here that the job has been dealt with, not that it went well. The folder
        // in which the file ends up tells the difference.
        EXPECT_EQ(process("a.b.ps", content), JobResult::Finalize);
        EXPECT_EQ(results(), Files());
        // The job must come back byte for byte under its own name, without a half-made PDF beside
        // it.
        EXPECT_EQ(results("Error"), (Files{{"a.b.ps", content}}));
        EXPECT_TRUE(results("Log").value("a.b.log").contains(complaint)) << results("Log").value("a.b.log").constData();
    }
}

TEST_P(Converter, AJobThatPrintsVeryMuchFillsNoMemory)
{
    // The job prints 1000 letters 10000 times, about ten million bytes, and fails only after that.
    // The log has to stay under three million and still hold the error, so the end of the output
    // can't be what is dropped.
    const QByteArray chatter = "%!PS\n/line 1000 string def 0 1 999 { line exch 120 put } for 10000 { line print } repeat\n";
    EXPECT_EQ(process("a.ps", chatter + "nonsense"), JobResult::Finalize);
    const QByteArray log = results("Log").value("a.log");
    EXPECT_TRUE(log.contains("/undefined in nonsense"));
    EXPECT_LT(log.size(), 3'000'000);
}

TEST_P(Converter, AnAbortEndsAJobThatNeverEnds)
{
    prepare({{"endless.ps", "%!PS\n{} loop"}});
    // execute() blocks until the job ends, so the abort has to come from another thread. It waits
    // until a Ghostscript process is there, as an earlier abort would not show that a running one
    // is ended. The jthread joins when the test is left.
    const std::jthread stopper([this] {
        EXPECT_TRUE(waitFor([this] { return !standIns.processIds("-dSAFER").isEmpty(); }));
        run->abort();
    });
    EXPECT_EQ(execute(), JobResult::Suspend);
}

// This is the endless job from above, but the process is ended from outside and not by the run.
// That says nothing about the file, so the job is discarded and must not turn up in the Error
// folder as if it were broken.
TEST_P(Converter, AJobGoesNowhereWhenTheSystemKillsGhostscript)
{
    prepare({{"large.ps", "%!PS\n{} loop"}});
    const std::jthread system([this] {
        EXPECT_TRUE(waitFor([this] { return !standIns.processIds("-dSAFER").isEmpty(); }));
        for (const qint64 id : standIns.processIds("-dSAFER"))
            EXPECT_TRUE(SystemProcess::kill(SystemProcess::of(id)));
    });
    EXPECT_EQ(execute(), JobResult::Discard);
    EXPECT_EQ(results("Error"), Files());
}

using Distiller = ConfiguratorRun;

TEST_F(Distiller, FollowsItsSettingsFile)
{
    // The lines end with a bare carriage return. NeverEmbed holds a boolean instead of font names,
    // and the JPXEncode filter belongs to a later PDF version than the 1.3 asked for. The page
    // size at the end must not win over the size that a job sets itself.
    writeFile(root.filePath("data/Adobe/Adobe PDF/Settings/Old.joboptions"),
              "<<\r/CompatibilityLevel 1.3\r/ColorConversionStrategy /CMYK\r/NeverEmbed [ true ]\r"
              "/AutoFilterColorImages false\r/ColorImageFilter /JPXEncode\r>> setdistillerparams\r"
              "<< /HWResolution [2400 2400] /PageSize [612 792] >> setpagedevice");
    use("Distiller", {{"JobOption", "Old.joboptions"}});
    // A printer driver restores the former page behind each of its own.
    EXPECT_EQ(process("a.ps", "%!PS\nsave << /PageSize [400 300] >> setpagedevice\n" + page.mid(5) + "restore"),
              JobResult::Finalize);
    EXPECT_TRUE(results().value("a.pdf").startsWith("%PDF-1.3"));
    EXPECT_TRUE(results().value("a.pdf").contains("/FontFile"));
    // The settings say nothing about turning pages, and still the chart may not be turned.
    EXPECT_EQ(process("a.eps", chart), JobResult::Finalize);
    EXPECT_FALSE(results().value("a.pdf").contains("/Rotate 90"));

    writeFile(root.filePath("data/Adobe/Adobe PDF/Settings/Capital.JOBOPTIONS"), "% A name alone would not lead to this file.");
    EXPECT_FALSE(plugin->hasProperty("Capital", {}));
    use("Distiller", {{"JobOption", "/missing"}});
    EXPECT_EQ(process("a.ps", page), JobResult::Discard);
    // reason() gives the message with its placeholder unfilled, and behind the arrow the values
    // that belong into it.
    EXPECT_EQ(reason(), "PDF settings file '%1' does not exist <- /missing");
}

// The job and the log would tell what is in the file, to whoever has put the link there. He could also put it there after the
// server has found something else.
TEST_F(ConfiguratorRun, NoSettingsAreReadBehindALinkOfOthers)
{
    writeFile(root.filePath("private"), "secret");
    writeFile(root.filePath("open/ours"), "% settings");
    // The target is relative to the folder of the link, so it leads to root/private, outside the
    // open folder.
    ASSERT_TRUE(QFile::link("../private", root.filePath("open/link")));
    ASSERT_TRUE(QDir().mkdir(root.filePath("open/folder")));
    // Everybody may now write to this folder, so whatever lies in it could have been put there by
    // somebody else.
    QFile::setPermissions(root.filePath("open"), QFile::Permissions(0x7777));
    const std::tuple<const char *, const char *, QString> applications[] = {
        {"Distiller", "JobOption", "a.ps"}, {"PDFEnhancer", "Targets", "a.pdf"}, {"FlightCheck", "GroundControlsFile", "a.indd"}};
    for (const auto &[type, property, job] : applications) {
        // Only the plain file may be used. The link and the folder have to fail, and the job is
        // then discarded, for each of the three types.
        for (const QString name : {"ours", "link", "folder"}) {
            use(type, {{property, root.filePath("open/" + name)}});
            if (element.hasField("GroundControlsSet"))
                element.getField("GroundControlsSet").setValue("Newspaper");
            EXPECT_EQ(process(job, page), name == "ours" ? JobResult::Finalize : JobResult::Discard) << type << reason();
        }
    }
}

// A missing file on a share that is known but away is a passing trouble, so the job is held. The
// same path without a known share is simply wrong, and the job is discarded. The share's folder is
// not created in either case.
TEST_F(ConfiguratorRun, JobsWaitForTheShareWithTheSettingsScriptOrProgram)
{
    const QString share = root.filePath("share");
    const QString list = root.filePath("mounts.list");
    writeFile(list, QString("<Mounts><Mount Folder=\"%1\" Point=\"%1\"/></Mounts>").arg(share).toUtf8());
    const std::tuple<const char *, Properties, QString> applications[] = {
        {"Distiller", {{"JobOption", share + "/a"}}, "a.ps"},
        {"PDFEnhancer", {{"Targets", share + "/a"}}, "a.pdf"},
        {"FlightCheck", {{"GroundControlsFile", share + "/a"}}, "a.indd"},
        {"Illustrator", {{"Command", "Use script"}, {"ScriptFileForCommand", share + "/a"}}, "a.ai"},
        {"PDFCreator", {}, "a.ps"}};
    for (const auto &[type, properties, job] : applications) {
        use(type, properties);
        // PDF Creator stands for the case in which the program itself lies on the share, not its
        // settings.
        if (properties.isEmpty())
            plugin->setApplicationPath(share + "/program");
        // The list of mounts is shared by the whole process. The pass with an empty list comes
        // last, so none is left behind for the next type or test.
        for (const bool isMounted : {false, true}) {
            KnownMounts::open(isMounted ? QString() : list);
            EXPECT_EQ(process(job, page), isMounted ? JobResult::Discard : JobResult::Hold) << type << reason();
        }
    }
}

// A flow from elsewhere may bring settings under a name that Distiller has itself. The imported
// file prints DRAFT on each page, so the words in the result tell which settings were used: "Press
// Quality" stays Distiller's own, while "Ours" is known only from the import.
TEST_F(Distiller, TakesNoFileOfAnImportedFlowForItsOwnSettings)
{
    const QString draft =
        write(root.filePath("packaged"), "<< /BeginPage { pop /Courier 9 selectfont 9 9 moveto (DRAFT) show } >> "
                                         "setpagedevice");
    for (const QString name : {"Press Quality", "Ours"}) {
        use("InDesign");
        EXPECT_TRUE(plugin->importProperty('[' + name + ']', draft));
        use("Distiller", {{"JobOption", name}});
        EXPECT_EQ(process("a.ps", page), JobResult::Finalize);
        EXPECT_EQ(resultWords(), name == "Ours" ? "Hello press DRAFT" : "Hello press");
    }
}

// Ghostscript replaces a font that it can't find and goes on. The PDF is made, but it does not
// look as meant, so it goes to Warning, and the log names the missing font.
TEST_F(Distiller, WarnsWhenAnotherFontWasUsed)
{
    use("Distiller", {{"JobOption", "Standard"}});
    EXPECT_EQ(process("a.ps", "%!PS\n/Nowhere-Bold 20 selectfont 72 72 moveto (one) show showpage\n"), JobResult::Finalize);
    EXPECT_EQ(results("Warning").keys(), QStringList("a.pdf"));
    EXPECT_TRUE(results("Log").value("a.log").contains("Nowhere-Bold"));
}

// The header promises a structured file, yet no %%EOF closes it as it does in the chart above. The
// page may still be whole, so this is a warning and not an error.
TEST_F(Distiller, WarnsWhenAFileMayHaveBeenCutOff)
{
    use("Distiller", {{"JobOption", "Standard"}});
    EXPECT_EQ(process("a.eps", "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 0 0 300 200\n" + page), JobResult::Finalize);
    EXPECT_EQ(results("Warning").keys(), QStringList("a.pdf"));
}

TEST_F(Distiller, WarnsWhenTheSettingsAskForAStandard)
{
    // The standard stands on a line of its own inside the brackets, so the settings can't be
    // judged line by line.
    writeFile(root.filePath("data/Adobe/Adobe PDF/Settings/X1a.joboptions"),
              "<<\r\n  /CheckCompliance [\r\n    /PDFX1a:2001\r\n  ]\r\n>> setdistillerparams");
    use("Distiller", {{"JobOption", "X1a.joboptions"}});
    EXPECT_EQ(process("a.ps", page), JobResult::Finalize);
    EXPECT_EQ(results("Warning").keys(), QStringList("a.pdf"));
}

TEST_F(Distiller, JudgesByLogAndOutput)
{
    // This one logs the job's text, and makes a PDF when that holds a "+".
    const QString bridge = write(root.filePath("bridge"), R"(#!/usr/bin/python3
import json, os, sys
ask = json.loads(input())
assert ask["call"] == "FileToPDF2"
text = open(ask["args"][0]).read()
if "+" in text: open(ask["args"][1], "w").write("PDF")
if "crash" in text: os.abort()
print(json.dumps({"event": "OnLogMessage", "args": [text]}), json.dumps({"result": 0}), sep="\n")
)");
    // The script is started directly through its first line, so it needs the right to be executed.
    QFile::setPermissions(bridge, QFile::ReadOwner | QFile::ExeOwner);
    // The entry makes Distiller work through the bridge. It has to be written before use() loads
    // the plug-in, which looks for its application at that moment.
    writeFile(root.filePath("config/nevaro/installed-programs.ini"),
              "[Distiller]\nVersion=9\nProgIDs=PdfDistiller.PdfDistiller\nSettings=A\nPath=/bin/sh\nBridge=" + bridge.toUtf8());
    use("Distiller", {{"JobOption", "A"}});
    // The bridge reports the result 0 every time, so only the log and the PDF can decide. A small
    // "error: none" does no harm, "Warning:" and "Error:" do, and a friendly log without a PDF is
    // an error too. When an error comes with a PDF, both files are delivered.
    const std::tuple<QByteArray, QString, QStringList> cases[] = {{"+ error: none", "Success", {"a.pdf"}},
                                                                  {"+ Warning: thin", "Warning", {"a.pdf"}},
                                                                  {"+ Error: bad", "Error", {"a.pdf", "a.ps"}},
                                                                  {"all is well", "Error", {"a.ps"}}};
    for (const auto &[log, folder, names] : cases) {
        EXPECT_EQ(process("a.ps", log), JobResult::Finalize);
        EXPECT_EQ(results(folder).keys(), names) << log.constData();
        EXPECT_TRUE(results("Log").value("a.log").startsWith(log));
    }
    // The "+" makes the bridge write the PDF before it aborts. A result from a crashed bridge must
    // not be taken.
    EXPECT_EQ(process("a.ps", "+ crash"), JobResult::Discard);

    ASSERT_TRUE(QFile::remove(bridge));
    EXPECT_EQ(process("a.ps", "+"), JobResult::Hold) << "the dashboard tells that it can't be started";
}

using FullDisk = ConfiguratorRun;

TEST_F(FullDisk, AJobWithoutRoomForItsResultIsTriedAgain)
{
    const struct
    {
        const char *type;
        Properties properties;
        QString name;
    } rows[] = {{"PDFCreator", {{"Configuration", "Default"}}, "a.ps"}, // Copies the job first.
                {"PDFEnhancer", {{"Targets", "a.pec"}}, "a.pdf"},
                {"Distiller", {{"JobOption", "Standard"}}, "a.pdf"}};
    for (const auto &[type, properties, name] : rows) {
        use(type, properties);
        // This program fails at once and writes nothing, so only the space on the disk can tell
        // why there is no result.
        plugin->setApplicationPath("/bin/false");
        const QString job = root.filePath("new/" + name);
        writeFile(job, {});
        ASSERT_TRUE(QFile::resize(job, qint64(*platform::freeDiskSpace(job)) * 2)); // A hole, which takes no space.
        prepare({{name, {}}});
        EXPECT_EQ(execute(), JobResult::Hold) << type;
        EXPECT_EQ(reason(), "There is not enough free disk space <- ") << type;
    }
}

// Both elements work on a copy of the job. While space is short, even a tiny job has to be held
// before it is copied.
TEST_F(FullDisk, ACopyOfTheJobLeavesTheFlowsTheirRoom)
{
    const std::tuple<const char *, Properties, QString> applications[] = {
        {"PDFCreator", {{"Configuration", "Default"}}, "a.ps"}, {"FlightCheck", {{"GroundControlsSet", "Newspaper"}}, "a.indd"}};
    for (const auto &[type, properties, job] : applications) {
        use(type, properties);
        prepare({{job, "%!PS"}});
        const DiskShortage shortage;
        std::thread([&] {
            // FICLONE is the second argument of ioctl, counted from 0 as 1. EOPNOTSUPP is what a
            // file system without shared blocks answers, so an ordinary copy has to be made.
            refuseCall(SYS_ioctl, 1, int(FICLONE), EOPNOTSUPP); // Copies that share their blocks take no space.
            EXPECT_EQ(execute(), JobResult::Hold) << type;
        }).join();
    }
}

using PDFCreator = ConfiguratorRun;

TEST_F(PDFCreator, FailsWhatItCannotRun)
{
    use("PDFCreator", {{"Configuration", "Default"}});
    // Only the last suffix counts, so a packed PostScript file is refused.
    EXPECT_EQ(process("a.ps.gz"), JobResult::Discard);
    EXPECT_TRUE(reason().startsWith("Unsupported file type"));

    prepare({{"endless.ps", "%!PS\n{} loop"}}, 1s);
    EXPECT_EQ(execute(), JobResult::Discard);
    EXPECT_EQ(reason(), "PDFCreator exceeded timeout and will be aborted <- ");

    // Even when the element is not ready for use, a job that still reaches it has to end with a
    // clear reason.
    plugin->setApplicationPath(root.filePath("missing"));
    EXPECT_FALSE(plugin->isReadyForUse());
    EXPECT_EQ(process("a.ps", page), JobResult::Discard);
    EXPECT_EQ(reason(), "Failed to start PDFCreator <- ");
}

TEST_F(PDFCreator, TriesAJobAgainThatIsReplacedOnItsShareAsItIsCopied)
{
    use("PDFCreator", {{"Configuration", "Default"}});
    prepare({{"Flyer%20A4.ps", "%!PS"}});
    std::thread([&] {
        // ESTALE is what a network file system answers when the file behind a handle has been
        // replaced. The third argument of openat holds the flags, so only an open with exactly
        // these flags fails.
        refuseCall(SYS_openat, 2, O_RDONLY | O_NOFOLLOW | O_CLOEXEC | O_NONBLOCK, ESTALE);
        EXPECT_EQ(execute(), JobResult::Hold);
    }).join();
    // In a Qt message "%20" looks like a placeholder, so filling in the values must leave the name
    // of the job alone.
    EXPECT_TRUE(fillMessage(run->log().lastRecord()).contains("Flyer%20A4.ps"));
}

using PDFEnhancer = ConfiguratorRun;

// For a job called a.log the program's log has the name that a result could have. No result may be
// found, and the job has to come back in Error with its own content.
TEST_F(PDFEnhancer, NeverTakesItsLogForTheResult)
{
    use("PDFEnhancer", {{"Targets", write(root.filePath("a.pec"), "-dCompatibilityLevel=1.4")}});
    EXPECT_EQ(process("a.log"), JobResult::Finalize);
    EXPECT_EQ(results(), Files());
    EXPECT_EQ(results("Error"), (Files{{"a.log", "job"}}));
}
