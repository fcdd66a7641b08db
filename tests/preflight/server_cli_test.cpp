/*
 * Tests the helper of generation 9, which works through a command-line program: it writes a task
 * as XML, runs the engine and answers from the reports that come back. An engine must be installed
 * first, and its version is checked at the start. Parameters stay set from one job to the next
 * within a session, so later jobs name only what changes. The waiting time for the engine is
 * computed from the parameters and tested without a process.
 */
#include "preflight/helper_session.h"
#include "preflight/protocol/job_settings.h"

#include <QRegularExpression>

using ServerCli = HelperSession;

TEST_F(ServerCli, StartsOnlyWithARecentEngine)
{
    // A failed start is the only answer here: GetStats gets none, so the helper stops instead of
    // reading on.
    EXPECT_EQ(talk(9, "GetStats"), "Startup=Error:-1:Incompatible version of Velmora Server");
    m_standIns.installEngine(9);
    EXPECT_EQ(talk(9, "GetStats"), "Startup=Done\nGetStats=Data\nGetStats=Error:-1:Not processed yet");
    // The major version alone is not enough, as update 1 of version 9 is still refused.
    writeFile(path("~/apps/Velmora Server/version.txt"), "Corvane Velmora Server CLA 9 update 1 Build 7");
    EXPECT_EQ(talk(9, "GetStats"), "Startup=Error:-4:Please upgrade Velmora Server to version 9 update 2");
}

TEST(WaitingTime, IsTheTimeoutLessATenth)
{
    // The timeout is in minutes, and the result is cut to whole minutes: 5 less a tenth is 4.5 and
    // gives 4, while 25 gives 22.5 and so 22. For 1 that would leave nothing, so it is taken in
    // seconds, 60 - 6 = 54. Text that is not a number gives 18 minutes, the same as a timeout of
    // 20.
    const std::pair<QString, int> secondsByTimeout[] = {{"1", 54}, {"5", 4 * 60}, {"25", 22 * 60}, {"none", 18 * 60}};
    for (const auto &[timeout, seconds] : secondsByTimeout) {
        preflight::Parameters parameters;
        parameters.set("Timeout", timeout);
        EXPECT_EQ(preflight::waitingTimeOf(parameters), std::chrono::seconds(seconds)) << timeout;
    }
}

TEST_F(ServerCli, WritesTheTaskAndAnswersFromTheReports)
{
    m_standIns.installEngine(9);
    writeFile(path("~/warning Köln.pdf"), pdfWithWords({"a"}, false));
    // Action2 is missing from the count of three and is passed over, while the others keep their
    // order. CompanyName and EmailAddress are absent as well and appear as empty elements in the
    // task.
    EXPECT_EQ(talk(9,
                   "Input=~/warning Köln.pdf\nOutput=~/out.pdf\nReport=~/report.pdf\nReportType=ContinuousPDF\nOptimization=Web\n"
                   "Profile=Name:Sheetfed\nActionCount=3\nAction1=Name:Black & white\nAction3=Path:~/apps/Velmora Server/actions/"
                   "Add bleed\nVarnet=Start\nUserName=Zoë\nColorManaged=True\nOtherColorMgmt=Off\nIccRGBTarget=Path:/a.icc\n"
                   "CmmEngine=Adobe\nRenderingIntent=RelativeColorimetric\nOutIntOverridesTarget=True\nFontFolder=/fonts\n"
                   "Language=German\nUnits=Inches\nProcess\nGetStats\nListErrors\nListWarnings\nListFixes\nFinalizeProcess"),
              "Startup=Done\nProcess=Done\nGetStats=Data\nWarnings=1\nErrors=1\nFixes=2\nGetStats=Done\n"
              "ListErrors=Data\nMessage=17:3:Courier is not embedded\nListErrors=Done\n"
              "ListWarnings=Data\nMessage=5:1:Low: \"72\" < 300\nListWarnings=Done\n"
              "ListFixes=Data\nMessage=8:2:Black & white\nMessage=8:2:Add bleed\nListFixes=Done\nFinalizeProcess=Done");

    QString task = contentOf(path("~/apps/Velmora Server/last-task.xml"));
    task.replace(m_root.path(), "~").replace(QCoreApplication::applicationDirPath(), "BIN");
    // Indentation, closing tags and numbers after an underscore are removed to keep the expected
    // text short and the same in each run. What remains checks the order of the elements and their
    // values, but not where they close.
    task.remove(QRegularExpression(R"(\n *|</\w+>|_\d+)"));
    // Words of the job are translated to those of the engine, such as Web to WebDownload, German
    // to deDE and RelativeColorimetric to Relative. Names of profiles and actions become full
    // paths, and the ampersand in one of them has to be escaped.
    EXPECT_EQ(task,
              "<Configuration xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\" "
              "xsi:noNamespaceSchemaLocation=\"VelmoraServerCLI.xsd\"><Versioning><Version>1<VersioningStrategy>BestEffort"
              "<Initialize><TempPath>~/tmp/Velmora9Helper<TaskReport><TaskReportPath>~/tmp/Velmora9Helper/TaskReport.xml"
              "<LogProcessResults>true<LogErrors>true<Process><InputPDF><InputPath>~/warning Köln.pdf<OutputPDF><OutputPath>"
              "~/out.pdf<SaveOptions><Optimization>WebDownload<PerformFullSave>true<Reports><ReportXML><ReportPath>"
              "~/tmp/Velmora9Helper/ReportXml.xml<ReportPDF><ReportPath>~/report.pdf<ReportTemplatePath>"
              "BIN/Resources/Velmora9/ReportTemplates/ServerReportGrayscale.prefs<Mutators><PreflightProfile>"
              "~/apps/Velmora Server/profiles/Sheetfed<ActionList>~/apps/Velmora Server/actions/Black &amp; white<ActionList>"
              "~/apps/Velmora Server/actions/Add bleed<VarnetPDF><VarnetPDFAction>MakeVarnet<KeepOriginalProfile>false<UserInfo>"
              "<Name>Zoë<Company><Email><SessionComment>Processed by Corvane Tidewell<ColorManagement><Images><Enabled>true"
              "<RenderingIntent>Relative<SourceICCProfiles><Gray><RGB><CMYK><Lab><SourceOutputIntentOverridesICCProfiles>false"
              "<TargetICCProfiles><Gray><RGB>/a.icc<CMYK><Lab><TargetOutputIntentOverridesICCProfiles>true<CMMEngine>AdobeCMM"
              "<Fonts><AdditionalFolder>/fonts<Language>deDE<MeasurementUnit>Inch");
}

TEST_F(ServerCli, AFailedJobLeavesTheReportOfTheOneBeforeAlone)
{
    m_standIns.installEngine(9);
    writeFile(path("~/a.pdf"), pdfWithWords({"a"}));
    writeFile(path("~/text.pdf"));
    // Three jobs share one session: one succeeds, one gets a file that is no PDF, and one takes
    // the engine down. ListFixes after the second gives an empty list and nothing from the first
    // job, and ListProfiles shows that the helper outlives the crash.
    EXPECT_EQ(talk(9, "Input=~/a.pdf\nOutput=~/out.pdf\nReport=~/first.xml\nReportType=XML\nProcess\n"
                      "Input=~/text.pdf\nReport=~/second.pdf\nReportType=PDF\nProcess\nListFixes\n"
                      "Input=~/crash.pdf\nProcess\nListProfiles"),
              "Startup=Done\nProcess=Done\nProcess=Error:2004:Cannot open: not a PDF\nListFixes=Data\nListFixes=Done\n"
              "Process=Error:-13:Velmora Server CLI hung or crashed\n"
              "ListProfiles=Data\nProfile=Newspaper\nProfile=Sheetfed\nListProfiles=Done");
    // The later jobs had another report path, so the first report must be neither overwritten nor
    // deleted.
    EXPECT_EQ(contentOf(path("~/first.xml")), "<Report></Report>");
}

TEST_F(ServerCli, AFailedQueryIsTheOnlyAnswerOfItsCommand)
{
    m_standIns.installEngine(9);
    // Without this folder the engine cannot list its profiles. ListProfiles must then close with
    // the error and no Done after it. Process needs the same list to find Sheetfed by name, so it
    // fails with that error before any work is done.
    QDir(path("~/apps/Velmora Server/profiles")).removeRecursively();
    EXPECT_EQ(talk(9, "ListProfiles\nProfile=Name:Sheetfed\nProcess"),
              "Startup=Done\nListProfiles=Data\nListProfiles=Error:1:Error occurred\nProcess=Error:1:Error occurred");
}
