#include "preflight/helper_session.h"

using LibraryHelpers = HelperSession;

namespace {

// Some entries have gaps on purpose: Action2 comes without an Action1, which is passed over, and
// IccGraySource2 names an unknown profile, which leaves its place empty. Keys that end in 2 belong
// to the second of two colour settings.
const QString job =
    "Input=~/warning.pdf\nOutput=~/out.pdf\nReport=~/report.pdf\nAdditionalXMLReport=~/more.xml\n"
    "ReportType=AnnotatedPDF\nOptimization=Web\nLanguage=French\nUnits=Millimeters\nFontFolder=/fonts\n"
    "Profile=Name:Sheetfed\nActionCount=2\nAction2=Path:/b.action\nVarnet=Start\nRemoveHistory=True\nUserName=Zoë\n"
    "CompanyName=Press\nEmailAddress=z@example.org\nColorManaged=True\nOtherColorMgmt=Different\n"
    "IccRGBTarget=Path:/a.icc\nIccGraySource2=Name:unknown\nCmmEngine=LittleCMS\nRenderingIntent2=Saturation\n"
    "OutIntOverridesTarget2=True\nProcess\nGetStats\nListWarnings\nFinalizeProcess";

// The second message of 1000 letters must arrive whole, so no buffer on the way may cut it.
const QString answers = "Startup=Done\nProcess=Done\nGetStats=Data\nWarnings=2\nErrors=0\nFixes=0\nGetStats=Done\n"
                        "ListWarnings=Data\nMessage=5:1:Thin line\nMessage=5:2:" +
                        QString(1000, 'w') + "\nListWarnings=Done\nFinalizeProcess=Done";

// The calls that generations 8 and 4 have in common; %1 is the profile.
const QString configuration = "Initialize\nFontAddDefaultSystemFontFolders\nCreateConfiguration\nString 1001 12 frFR\n"
                              "Path 2001 (20 100004 0 /fonts)\nLong 1 5\nCreateMutatorHandle 12 (20 100004 2 %1)\n"
                              "DeleteMutatorHandle\nPath 6001 (20 100004 2 %1)\nLong 6002 1049602\n"
                              "Path 6001 (20 100004 0 /b.action)\nLong 3018 4000031\nLong 3019 4000011\nLong 3018 4000030\n"
                              "Bool 3021 1\nString 3007 12 Zoë\nString 3008 12 Press\nString 3016 12 z@example.org\n"
                              "SetAsCurrentConfiguration\n";
// Kept apart from the configuration because each generation sets its own colours and report
// template between the two.
const QString processing = "CreatePdfHandle 16 (20 100004 0 ~/warning.pdf)\nProcess 16 7 12 20000000\n";
// The walk through the messages is ended before the PDF and the report it reads from are deleted,
// and the library is finalized last.
const QString release = "End\nDeletePdfHandle 7\nDeleteReportHandle 8\nCloseConfiguration\nFinalize";

} // namespace

TEST_F(LibraryHelpers, Generation8CallsItsLibrary)
{
    // The job asks for the name Sheetfed, which is the content of this file and not its file name.
    // The helper must therefore search the subfolders and open the profile to learn its name,
    // hence the early pair of CreateMutatorHandle and DeleteMutatorHandle.
    const QString profile = "~/engine-folders/5/more/s.profile";
    m_standIns.installEngine(8);
    writeFile(path(profile), "Sheetfed");
    EXPECT_EQ(talk(8, job), answers);
    EXPECT_EQ(takeLibraryCalls(),
              configuration.arg(profile) +
                  "Colours 40 1 1 20---- 20-(20 100004 0 /a.icc)-- 5410001 3 0 0\nColours 40 2 1 20---- 20---- 5410004 0 0 1\n"
                  "Path 7002 (20 100004 2 BIN/Resources/Velmora8/ReportTemplates/ServerReportAnnotated.prefs)\n" +
                  processing +
                  "SavePdf 44 7 (20 100004 0 ~/out.pdf) 1 1\nSaveReport 12 8 (20 100004 0 ~/report.pdf)\n"
                  "ExportXMLReport 12 8 (20 100004 0 ~/more.xml)\nStats 28 8\nBegin 16 8\nGetWarning 16 36\n" +
                  release);
}

TEST_F(LibraryHelpers, Generation4CallsItsLibraryWithShorterBlocks)
{
    const QString profile = "~/data/Corvane Prefs Folder/PDF Profiles/more/s.profile";
    m_standIns.installEngine(4);
    writeFile(path(profile), "Sheetfed");
    EXPECT_EQ(talk(4, job), answers);
    // Compared with generation 8, Colours shrinks from 40 to 28, SavePdf from 44 to 40, Stats from
    // 28 to 24, Begin from 16 to 12 and the second number of GetWarning from 36 to 28. A library
    // that gets the wrong size would misread its fields. There is also no ExportXMLReport call,
    // although the job names an additional XML report.
    EXPECT_EQ(takeLibraryCalls(),
              configuration.arg(profile) +
                  "Colours 28 1 1 20---- 20-(20 100004 0 /a.icc)-- 5410001 0 0 0\nColours 28 2 1 20---- 20---- 5410004 0 0 0\n"
                  "Path 7002 (20 100004 2 BIN/Resources/Velmora4/ReportTemplates/Default/LibraryReportDefault.prefs)\n" +
                  processing +
                  "SavePdf 40 7 (20 100004 0 ~/out.pdf) 0 0\nSaveReport 12 8 (20 100004 0 ~/report.pdf)\n"
                  "Stats 24 8\nBegin 12 8\nGetWarning 16 28\n" +
                  release);
}

TEST_F(LibraryHelpers, Generation3CallsTheOldestLibrary)
{
    m_standIns.installEngine(3);
    EXPECT_EQ(talk(3, job), answers);
    // No profile was written for this engine, so the name Sheetfed leads to SetProfile with null.
    // Processing closes its documents at once, and GetStats and ListWarnings each open the report
    // again and close it when done.
    EXPECT_EQ(takeLibraryCalls(),
              "InitializeEx\nSetLanguageCode frFR 100003\nSetUnitCode 5\nSetProfile null 1 100003\nSetActionNone\n"
              "SetAction /b.action 0 100003\nSetVarnetUserInfo 68 Zoë Press z@example.org\nSetVarnetWFParams 32 4000011\n"
              "SetICCProfiles 40 null null null /a.icc null null null null\nSetColorManagementStatus 1\n"
              "AdditionalInfo 36 7000001\nOpenPDFDocument 20 12 ~/warning.pdf\nProcessEx 32 ~/out.pdf ~/report.pdf 20000000 8\n"
              "ClosePDFDocument 8 1\nCloseReportDocument 8 1\nClosePDFDocument 8 1\n"
              "OpenReportDocument 12\nStats 20\nCloseReportDocument 8 1\n"
              "OpenReportDocument 12\nBegin\nGetWarning 16 32\nEnd\nCloseReportDocument 8 1");
    EXPECT_EQ(talk(3, "ListActions"), "Startup=Done\nListActions=Data\nAction=Add bleed\nListActions=Done");
}

TEST_F(LibraryHelpers, TellWhyTheyCannotWork)
{
    // With no engine installed the search for its path fails. The helper still reads on and
    // answers each command, here with error 9999. The two generations look for different program
    // names.
    const QString noRecord =
        R"(Startup=Error:1:Could not get the Path value from the RegKey = HKEY_LOCAL_MACHINE\SOFTWARE\Microsoft\Windows\)"
        R"(CurrentVersion\App Paths\)";
    EXPECT_EQ(talk(8, "Process"), noRecord + "Velmora Server.exe\nProcess=Error:9999:unknown Corvane Library Error");
    EXPECT_EQ(talk(3, "Process"), noRecord + "VelmoraServer.exe\nProcess=Error:9999:Corvane Library Error");

    // GetStats comes before the first Process, and ListFixes after a failed one. Generation 8
    // tells these states apart with errors -1 and -2; generation 3 gives the same error for both.
    const QString brokenJob = "GetStats\nInput=~/broken.pdf\nProcess\nListFixes";
    m_standIns.installEngine(3);
    EXPECT_EQ(talk(3, brokenJob),
              "Startup=Done\nGetStats=Data\nGetStats=Error:-1:Could not open report\n"
              "Process=Error:2004:Cannot open: not a PDF\nListFixes=Data\nListFixes=Error:-1:Could not open report");
    // Generation 4 finds the path through the installation of generation 3, but its own library is
    // not in that folder. FinalizeProcess is answered with Done even so.
    EXPECT_EQ(talk(4, "FinalizeProcess"),
              "Startup=Error:2:Dll does not exist = ~/apps/VelmoraServer/VelmoraLibraryAB.so\nFinalizeProcess=Done");
    m_standIns.installEngine(8);
    EXPECT_EQ(talk(8, brokenJob),
              "Startup=Done\nGetStats=Data\nGetStats=Error:-1:Not processed yet\n"
              "Process=Error:2004:Cannot open: not a PDF\nListFixes=Data\nListFixes=Error:-2:No Report generated");
    // The library is overwritten with plain text, so the file exists but cannot be loaded. That
    // gives another error than a missing file.
    writeFile(path("~/apps/Velmora Server/VelmoraLibraryAB.so"));
    EXPECT_EQ(talk(8, "FinalizeProcess"),
              "Startup=Error:1:Failed to load Velmora library: ~/apps/Velmora Server/VelmoraLibraryAB\nFinalizeProcess=Done");
}

TEST_F(LibraryHelpers, OpenAProfileForItsNameOnlyWhenItHasChanged)
{
    m_standIns.installEngine(8);
    writeFile(path("~/engine-folders/1/a.profile"), "Zebra");
    writeFile(path("~/engine-folders/1/c.action"), "An action");
    // The line break in this name would let it pose as the closing answer of the list, so it must
    // come out as a space. The profile is listed first although its folder comes second, as the
    // order is that of the names.
    writeFile(path("~/engine-folders/2/sub/b.profile"), "Alpha\nListProfiles=Done");
    // The link leads back to its own folder. A search that followed it blindly would list the
    // profile again or never end.
    ASSERT_TRUE(QFile::link(path("~/engine-folders/2/sub"), path("~/engine-folders/2/sub/circle")));
    const QString list = "Startup=Done\nListProfiles=Data\nProfile=Alpha ListProfiles=Done\nProfile=%1\nListProfiles=Done";
    EXPECT_EQ(talk(8, "ListProfiles"), list.arg("Zebra"));
    EXPECT_EQ(takeLibraryCalls().count("CreateMutatorHandle"), 2);

    // Flushing comes before the time is set, since a later write would reset it. The date of
    // tomorrow makes the change visible even on a file system with coarse times.
    QFile changed(path("~/engine-folders/1/a.profile"));
    ASSERT_TRUE(changed.open(QIODevice::WriteOnly) && changed.write("Yak") > 0 && changed.flush());
    changed.setFileTime(QDateTime::currentDateTime().addDays(1), QFile::FileModificationTime);
    EXPECT_EQ(talk(8, "ListProfiles"), list.arg("Yak"));
    // Only the changed profile is opened; the name of the other one comes from what the earlier
    // process stored.
    EXPECT_EQ(takeLibraryCalls().count("CreateMutatorHandle"), 1);
}
