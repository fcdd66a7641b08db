// InDesign, InDesign Server, Photoshop and Illustrator. A stand-in's document is a text that tells what was done with it.
#include "configurators/configurator_run.h"
#include "configurators/frame/application_lists.h"
#include "configurators/frame/job_script.h"
#include "configurators/frame/running_program.h"
#include "platform/process.h"

#include <fstream>
#include <sys/stat.h>
#include <thread>

using AdobeConfigurator = ConfiguratorRun;

// Runs one job per row and looks for a piece of text in the result. Rows without properties check
// the defaults, for example that Photoshop turns "a.tif" into "a.psd".
TEST_F(AdobeConfigurator, EachChoiceReachesTheApplication)
{
    // The result is a path below "Success": the PDF made from the package "p/B.INDD" lies at the
    // top as "B.pdf", while InDesign Server's JPEG pages go to a folder, as in "a/a_2.jpg". With
    // German chosen, Photoshop gets "[Press Quality]" as "Druckausgabequalität" without brackets,
    // but InDesign ends up with the English name.
    const struct
    {
        QString type;
        Properties properties;
        QString job;
        QString result;
        QByteArray story;
    } cases[] = {
        {"Photoshop", {}, "a.tif", "a.psd", "job\n\nkind=PSD"},
        {"Photoshop", {{"SaveAs", "PNG"}}, "a.PDF", "a.png", "kind=openPDF resolution=300 mode=RGB antiAlias=true\nkind=PNG"},
        {"Photoshop", {{"SaveAs", "Photoshop Raw"}, {"OpenAutomaticColorSpace", "Gray"}}, "a.eps", "a.raw", "mode=GRAYSCALE"},
        {"Photoshop", {{"SaveAs", "Adobe PDF"}, {"AdobePDFPreset", "[Press]"}}, "a.tif", "a.pdf", "presetFile=Press"},
        {"Photoshop",
         {{"SaveAs", "Adobe PDF"}, {"AdobePDFPreset", "[Press Quality]"}, {"AdobeAppLang", "German"}},
         "a.tif",
         "a.pdf",
         "presetFile=Druckausgabequalität"},
        {"Photoshop", {{"SaveAs", "Photoshop EPS"}}, "a.tif", "a.eps", "preview=EIGHTBITTIFF embedColorProfile=true"},
        {"Photoshop", {{"SaveAs", "JPEG"}, {"IncludeICCProfile", "No"}}, "a.tif", "a.jpg", "quality=5 embedColorProfile=false"},
        {"Photoshop", {{"SaveAs", "TIFF"}, {"TIFFCompression", "LZW"}}, "a.jpg", "a.tif", "imageCompression=TIFFLZW"},
        {"Photoshop",
         {{"Command", "Photoshop action"}, {"ActionForCommand", "Set A\\Save"}, {"SaveAs", "Saved by action"}},
         "a.tif",
         "a.tif",
         "action=Save\nsaved"},
        {"Photoshop",
         {{"Command", "Photoshop action"}, {"ActionForCommand", "Set B\\Close"}, {"SaveAs", "Saved by action"}},
         "a.tif",
         "a.tif",
         "action=Close\nsaved"},
        {"Illustrator", {}, "a.eps", "a.ai", "kind=AI"},
        {"Illustrator", {{"SaveAs", "Adobe PDF"}, {"AdobePDFPreset", "A\"B"}}, "a.ai", "a.pdf", "pDFPreset=A\"B"},
        {"Illustrator", {{"SaveAs", "Illustrator EPS"}}, "a.ai", "a.eps", "kind=EPS"},
        {"Illustrator", {{"SaveAs", "SVG"}}, "a.ai", "a.svg", "type=SVG"},
        {"Illustrator", {{"SaveAs", "SVG compressed"}}, "a.ai", "a.svgz", "compressed=true"},
        {"InDesign", {}, "a.inx", "a.indd", "saved"},
        {"InDesign", {{"SaveAs", "Adobe PDF"}, {"AdobePDFPreset", "[Press]"}}, "p/B.INDD", "B.pdf", "pdfType preset=[Press]"},
        {"InDesign",
         {{"SaveAs", "Adobe PDF"}, {"AdobePDFPreset", "[Press Quality]"}, {"AdobeAppLang", "German"}},
         "a.indd",
         "a.pdf",
         "preset=[Press Quality]"},
        {"InDesignServer", {{"SaveAs", "PostScript"}, {"PrintPreset", "Plates"}}, "a.indd", "a.ps", "activePrinterPreset=Plates"},
        {"InDesignServer", {{"SaveAs", "JPEG"}}, "a.indd", "a/a_2.jpg", "high jpegRenderingStyle=baselineEncoding"},
    };
    for (const auto &[type, properties, job, result, story] : cases) {
        SCOPED_TRACE(type + ' ' + result);
        use(type, properties);
        EXPECT_EQ(process(job), JobResult::Finalize) << reason();
        // A name that was not delivered gives an empty value, so a wrong result name fails here as
        // well as a wrong content.
        EXPECT_TRUE(results().value(result).contains(story)) << results().value(result).constData();
    }
}

TEST_F(AdobeConfigurator, NamesThePresetThatIsMissing)
{
    // The language is German, so the reason must name both the German preset and the English one,
    // as the user may have either in mind.
    use("InDesign", {{"SaveAs", "Adobe PDF"}, {"AdobePDFPreset", "[Smallest File Size]"}, {"AdobeAppLang", "German"}});
    EXPECT_EQ(process("a.indd"), JobResult::Discard);
    EXPECT_TRUE(reason().endsWith("Can't save with the PDF preset '[Kleinste Dateigröße]' or '[Smallest File Size]': "
                                  "The application has no such preset"))
        << reason();

    use("Photoshop", {{"SaveAs", "Adobe PDF"}, {"AdobePDFPreset", ""}});
    EXPECT_EQ(process("a.tif"), JobResult::Discard) << "It would be saved with Photoshop's own settings.";
}

TEST_F(AdobeConfigurator, DeliversWhatTheScriptNames)
{
    // Writes eleven files, named 0 to 10, which is the count that the first row expects. The two
    // rows that extend this script write the same files and then fail, and none of them may be
    // delivered.
    const QString write =
        R"(for (var i = 0; i < 11; i++) { $outfiles[i] = $outfolder + "/" + i; host.write($outfiles[i], $arg1); })";
    // A row holds the script, the number of results and the whole reason. A bare " <- " means that
    // the last record has neither text nor argument. In the second row the script's error holds a
    // line break followed by "Error=", which must stay part of the message instead of being read
    // as a new entry.
    const std::tuple<QString, int, QString> cases[] = {
        {write, 11, " <- "},
        {write + "$error = 'No such font\\nError=';", 0, "Script execution error: %1 <- No such font\nError="},
        {write + "$outfiles.push('/missing');", 0, "Can't find script execution result file %1 <- /missing"},
        {"", 0, "Script returned empty file list <- "},
        {"nonsense();", 0, "Script execution error: %1 <- nonsense is not defined"}};
    for (const auto &[script, count, failure] : cases) {
        writeFile(root.filePath("mine.js"), script.toUtf8());
        use("Illustrator", {{"SaveAs", "Use script"}, {"ScriptFileForSaveAs", root.filePath("mine.js")}, {"Arg1ForSaveAs", "x"}});
        EXPECT_EQ(process("a.ai"), count > 0 ? JobResult::Finalize : JobResult::Discard);
        EXPECT_EQ(results().size(), count);
        EXPECT_EQ(reason(), failure);
    }
}

TEST_F(AdobeConfigurator, AResultReplacesTheOneWhoseNameTheScriptGivesIt)
{
    writeFile(root.filePath("mine.js"), "$outfile = $outfolder + '/Prices.pdf'; host.write($outfile, $filename);");
    use("Illustrator", {{"SaveAs", "Use script"}, {"ScriptFileForSaveAs", root.filePath("mine.js")}});
    // use() has already made the connection to "Success", so its setting is changed on the flow
    // object afterwards.
    for (FlowObject &object : flow->getFlowObjects())
        if (object.getName() == "Success")
            object.getField("StripUnikName").setValue("Yes");
    for (const QString day : {"29", "30"}) {
        const QString job = "Prices.2026-12-" + day;
        writeFile(root.filePath("new/" + job + ".ai"));
        // Started without prepare(), which would empty "Success". The result of the second day has
        // to meet that of the first there.
        startRun(root.filePath("new/" + job + ".ai"), in.getFolderPath(), std::chrono::hours(1));
        EXPECT_EQ(execute(), JobResult::Finalize) << reason();
        EXPECT_EQ(results().keys(), QStringList("Prices.pdf"));
        // The script writes $filename, here the job's name without ".ai". In the second round this
        // proves that the file of the 30th has taken the place of the one of the 29th.
        EXPECT_TRUE(results().value("Prices.pdf").endsWith(job.toUtf8()));
    }
}

// Such as a sheet of terms that goes along with each job.
TEST_F(AdobeConfigurator, AFileThatWasThereBeforeTheJobStays)
{
    const QString terms = root.filePath("terms.txt");
    const QString made = root.filePath("made.txt");
    writeFile(terms, "terms");
    // With a time one day ahead, the file looks newer than the start of the job. A comparison of
    // times alone would take it for something that the job has made.
    QFile dated(terms); // By a clock that was ahead.
    ASSERT_TRUE(dated.open(QIODevice::ReadWrite) &&
                dated.setFileTime(QDateTime::currentDateTime().addDays(1), QFileDevice::FileModificationTime));
    dated.close();
    writeFile(root.filePath("mine.js"),
              "$outfiles.push('" + terms.toUtf8() + "', '" + made.toUtf8() + "'); host.write('" + made.toUtf8() + "', 'new');");
    for (const QString type : {"Illustrator", "InDesign"}) {
        // The script runs at a different step for each application, so that both ways of
        // collecting $outfiles are covered.
        const QString step = type == "InDesign" ? "Command" : "SaveAs";
        use(type, {{step, "Use script"}, {"ScriptFileFor" + step, root.filePath("mine.js")}});
        EXPECT_EQ(process(type == "InDesign" ? "a.indd" : "a.ai"), JobResult::Finalize) << reason();
        EXPECT_EQ(results().value("terms.txt"), "terms") << type;
        EXPECT_EQ(results().value("made.txt"), "new") << type;
        // The file that was there before is copied into the results and stays, while the one that
        // the script made is moved. That also clears "made.txt" away for the next round.
        EXPECT_TRUE(QFile::exists(terms)) << type;
        EXPECT_FALSE(QFile::exists(made)) << type;
    }
}

TEST_F(AdobeConfigurator, ADocumentThatWasOpenBeforeIsNeverTheJobs)
{
    const QString script = root.filePath("open.js");
    for (const QString type : {"InDesign", "InDesignServer", "Photoshop"}) {
        use(type,
            {{"Open", "Use script"}, {"ScriptFileForOpen", script}, {"SaveAs", "Adobe PDF"}, {"AdobePDFPreset", "[Press]"}});
        const QString job = type == "Photoshop" ? "a.tif" : "a.indd";
        // The user's script opens the job itself. The result must begin with "job", the default
        // content from process(), which shows that the job's document was saved and not another
        // open one.
        writeFile(script, "app.open(fileAt($infile));");
        EXPECT_EQ(process(job), JobResult::Finalize) << reason();
        EXPECT_TRUE(results().value("a.pdf").startsWith("job")) << type << results().value("a.pdf").constData();
        // When the script opens nothing, the job has to fail. Taking whichever document is open
        // would deliver somebody else's work under this job's name.
        writeFile(script, "// This one opens nothing.");
        EXPECT_EQ(process(job), JobResult::Discard) << type;
    }
}

TEST_F(AdobeConfigurator, AnApplicationThatEndsWhileItSavesDoesNotSpoilTheJob)
{
    // The script overwrites its input and then ends the application, like a save that breaks off
    // halfway. The job file must still hold "job" afterwards, so what the script gets as $infile
    // cannot be the job file itself.
    writeFile(root.filePath("save.js"), "host.write($infile, 'half'); host.crash();");
    for (const QString type : {"InDesign", "Photoshop", "Illustrator"}) {
        use(type, {{"Command", "Use script"}, {"ScriptFileForCommand", root.filePath("save.js")}});
        EXPECT_EQ(process(type == "InDesign" ? "a.indd" : "a.eps"), JobResult::Discard);
        EXPECT_EQ(contentOf(run->jobPath()), "job") << type;
    }
}

TEST_F(AdobeConfigurator, APackageLendsItsFontsAndIsSavedBack)
{
    use("InDesign", {{"FailWithUnavailableFonts", "Yes"}, {"FailWithUnavailableImages", "Yes"}});
    const QByteArray document = "link:linkEmbedded link:linkOutOfDate font:installed";
    // The document is "b.indd"; the "._" file sorts before it but must not be chosen. The font
    // lies one folder deeper and has its extension in capitals, and is still found.
    prepare({{"p/._a.indd", "fork"}, {"p/b.indd", document}, {"p/Fonts/more/x.OTF", "font"}});
    EXPECT_EQ(execute(), JobResult::Finalize) << reason();
    EXPECT_EQ(results(),
              (Files{{"p/Fonts/more/x.OTF", "font"}, {"p/b.indd", document + "\nfonts=x.OTF\nupdated=linkOutOfDate\nsaved"}}));
    // Lent fonts are taken away after the job, or later jobs would find fonts that do not belong
    // to them.
    EXPECT_TRUE(QDir(standIns.folderOf("InDesign") + "/Fonts/Helmfern").isEmpty());

    EXPECT_EQ(process("a.indd", "font:notAvailable"), JobResult::Discard);
    EXPECT_TRUE(reason().endsWith("Unavailable fonts were found in the document"));
    EXPECT_EQ(process("a.indd", "link:linkMissing"), JobResult::Discard);
    EXPECT_TRUE(reason().endsWith("Unavailable images were found in the document"));
    EXPECT_EQ(process("p/notes.txt"), JobResult::Discard);
    EXPECT_TRUE(reason().startsWith("Can't find a source file"));
}

TEST_F(AdobeConfigurator, OnlyTheSavedDocumentReplacesThatOfAPackage)
{
    // The script puts an extra file into $outfiles before the document is saved. The saved
    // document goes back to its place in "p", while the extra file is delivered beside the
    // package.
    writeFile(root.filePath("proof.js"), "$outfiles.push($outfolder + '/proof.txt'); host.write($outfiles[0], 'proof');");
    use("InDesign", {{"Command", "Use script"}, {"ScriptFileForCommand", root.filePath("proof.js")}});
    EXPECT_EQ(process("p/b.indd"), JobResult::Finalize) << reason();
    EXPECT_EQ(results(), (Files{{"p/b.indd", "job\nfonts=\nsaved"}, {"proof.txt", "proof"}}));
}

// Names inside a job folder are not cleaned when the job arrives.
TEST_F(AdobeConfigurator, TheDocumentOfAPackageMayHaveAnyName)
{
    // A quote, a backslash and a line break could end a string in a script, and "Error=" or "%0A"
    // could be misread in an answer.
    const QString name = "\"; throw 1; \\\nError=%0A";
    use("InDesign", {{"SaveAs", "Adobe PDF"}, {"AdobePDFPreset", "[Press]"}});
    EXPECT_EQ(process("p/" + name + ".indd"), JobResult::Finalize) << reason();
    // The PDF takes its name from the document, with the quote, the backslash and the line break
    // each replaced by an underscore. "%0A" stays as four plain characters... it is not decoded.
    EXPECT_EQ(results().keys(), QStringList("_; throw 1; __Error=%0A.pdf"));
    use("InDesignServer");
    EXPECT_EQ(process("p/" + name + ".indd"), JobResult::Finalize) << reason();
    // Saved back into its package, the document keeps its original name, as other files may refer
    // to it.
    EXPECT_TRUE(results().value("p/" + name + ".indd").endsWith("saved"));
}

TEST_F(AdobeConfigurator, AFontWhoseNameIsNotUtf8IsLentToo)
{
    use("InDesign", {{"SaveAs", "Adobe PDF"}, {"AdobePDFPreset", "[Press]"}});
    prepare({{"p/a.indd", "job"}});
    // The name holds the single byte F6, which is not valid UTF-8, so the file is written with a
    // plain stream once prepare() has set the job's path. The application must see the font as
    // "Köln.otf".
    std::ofstream(run->jobPath().toStdString() + "/K\xF6ln.otf") << "font";
    EXPECT_EQ(execute(), JobResult::Finalize) << reason();
    EXPECT_TRUE(results().value("a.pdf").contains("fonts=Köln.otf"));
}

TEST_F(AdobeConfigurator, ALinkIsFollowedOnlyToAnOrdinaryFile)
{
    use("Illustrator");
    writeFile(root.filePath("new/logo.AI"), "logo");
    // Opening a pipe that nobody writes to blocks the reader, so a link to one has to be refused
    // before its content is read.
    ASSERT_EQ(::mkfifo(QFile::encodeName(root.filePath("new/pipe.ai")), 0600), 0);
    for (const QString &target : {u"logo.AI"_s, u"pipe.ai"_s}) {
        ASSERT_TRUE(QFile::link(root.filePath("new/" + target), root.filePath("new/link.ai")));
        // The null content tells prepare() not to write a file, which would otherwise go through
        // the link into its target. The first round finishes and removes the link, so the same
        // name is free for the second.
        EXPECT_EQ(process("link.ai", {}), target == "logo.AI" ? JobResult::Finalize : JobResult::Discard) << reason();
    }
    EXPECT_EQ(contentOf(root.filePath("new/logo.AI")), "logo\nkind=AI");
}

TEST_F(AdobeConfigurator, ListsWhatOnlyTheApplicationKnows)
{
    use("InDesign");
    EXPECT_EQ(plugin->getData("PrintPreset", Logging::instance(), {}), (QStringList{"[Default]", "Plates"}));
    use("Photoshop");
    const QStringList actions{"Set A\\Sharpen", "Set A\\Save", "Set B\\Flip", "Set B\\Close"};
    EXPECT_EQ(plugin->getData("ActionForCommand", Logging::instance(), {}), actions);

    // The application is held by a lease and then removed altogether, so the same list can come
    // only from the earlier answer.
    const Lease job = Capacity::instance().take(plugin->needs({}, nullptr));
    ASSERT_TRUE(QDir(standIns.folderOf("Photoshop")).removeRecursively());
    EXPECT_EQ(plugin->getData("ActionForCommand", Logging::instance(), {}), actions);
}

TEST(ApplicationLists, AQuestionThatHangsIsStoppedAndFreesTheApplication)
{
    // A question may take 100 milliseconds here. The pause would last a minute, but it is given
    // the stop token and can end early.
    configurators::ApplicationLists lists(std::chrono::milliseconds(100));
    const auto hang = [](const std::stop_token &stop) {
        configurators::pause(std::chrono::minutes(1), stop);
        return QStringList{"too late"};
    };
    const Need application{"application"};
    const QString element = "<Object><Fields><Action>Sharpen</Action></Fields></Object>";
    // The late answer is dropped. What comes back instead is the value that the element already
    // has in its "Action" field, "Sharpen".
    EXPECT_EQ(lists.ask("Action", element, {application}, Logging::instance(), hang), QStringList("Sharpen"))
        << "a flow with it can start";
    // The application must be free again after the question was stopped, or each later job that
    // needs it would wait.
    EXPECT_TRUE(Capacity::instance().isFree(application));
}

TEST_F(AdobeConfigurator, ThePathChoosesAmongInstallations)
{
    // The two installations refuse the Japanese action for different reasons, and that tells which
    // one was reached: the first does not find the action, while "Old" cannot take such characters
    // at all.
    standIns.installScripted("Old", "photoshop.js", "Photoshop.Application.9");
    use("Photoshop", {{"Command", "Photoshop action"}, {"ActionForCommand", "日本\\Flip"}});
    EXPECT_EQ(process("a.tif"), JobResult::Discard);
    EXPECT_TRUE(reason().endsWith("The action is not available"));
    plugin->setApplicationPath(standIns.folderOf("Old") + "/Old");
    EXPECT_EQ(process("a.tif"), JobResult::Discard);
    EXPECT_TRUE(reason().startsWith("Adobe Photoshop does not support non-local encoding"));
    plugin->setApplicationPath("/bin/sh");
    EXPECT_FALSE(plugin->isReadyForUse()) << "Nothing tells how to reach it.";
}

TEST_F(AdobeConfigurator, AnAbortEndsAnApplicationThatRanAlready)
{
    use("Photoshop");
    const QString program = standIns.folderOf("Photoshop") + "/Photoshop.exe";
    // A copy of "sleep" under the application's name gives a real process that was running before
    // the job and was not started by the plug-in.
    ASSERT_TRUE(QFile::copy("/bin/sleep", program));
    const std::optional<ProcessRef> application = SystemProcess::startDetached(program, {"120"});
    ASSERT_TRUE(application);
    prepare({{"hang.tif", "job"}});
    // The process "sleep 600" shows that the job is under way. An abort before that could end the
    // run without the application having been involved.
    const std::jthread stopper([this] {
        EXPECT_TRUE(waitFor([this] { return !standIns.processIds("sleep 600").isEmpty(); }));
        run->abort();
    });
    EXPECT_EQ(execute(), JobResult::Suspend);
    EXPECT_FALSE(SystemProcess::isAlive(*application));
}

TEST(AdobeScripts, TextsCannotLeaveTheirQuotes)
{
    EXPECT_EQ(configurators::JobScript::escape(u"x\"; code; \"\\\n\u2028.ps"_s), u"x\\\"; code; \\\"\\\\\\u000a\\u2028.ps"_s);
}
