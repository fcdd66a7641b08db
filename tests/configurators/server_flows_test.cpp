// The configurators in flows on the real server.
#include "configurators/plugin_library.h"
#include "corekit/files/job_name.h"
#include "server/support/designer_caller.h"
#include "server/support/flow_maker.h"
#include "server/support/server_process.h"
#include "support/files.h"
#include "support/stand_ins.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDirIterator>
#include <QSettings>

#include <csignal>

using namespace ostrelservice;
using namespace ZECore;

namespace {

// A flow's folders are "<flow>/In", "Success", "Warning", "Error" and "Log".
class ServerFlows : public testing::Test
{
protected:
    ServerFlows() { m_standIns.installApplications(); }

    // Builds the flow In, element, result folders, saves it where the server reads its flows, and
    // keeps its text for tests that submit it again. Call it before the server starts.
    void addFlow(const QString &name, const QString &type, const Fields &properties)
    {
        if (type == preflightType)
            declarePreflightElement();
        else
            loadPlugin(type);
        // The ids count up from 1 in the order of the calls, so the id and the text of a flow have
        // the same index.
        m_flowIds.append(QString::number(m_flowIds.size() + 1));
        FlowMaker maker(m_flowIds.last(), name);
        const FlowObject element = maker.element(type, name);
        setFields(element, properties);
        const auto folder = [&](const QString &place) { return maker.folder(place, path(name + '/' + place)); };
        maker.connect(folder("In"), element);
        // Such an element has a single way out. Its failed jobs have no connection to follow and
        // end among the problem jobs.
        if (element.getFieldAsString("ConnectionType") == "Move") {
            maker.connect(element, folder("Success"), "Move");
        } else {
            for (const QString level : {"Success", "Warning", "Error"}) {
                // Each connection is open for just one level, so the folder in which a file
                // arrives tells how the job was judged. The level's own "Yes" stands behind the
                // three "No" and overrides one of them.
                setFields(maker.connect(element, folder(level), "TrafficLight"),
                          {{"Success", "No"}, {"Warning", "No"}, {"Error", "No"}, {level, "Yes"}});
            }
            setFields(maker.connect(element, folder("Log"), "TrafficLight"), {{"TrafficType", "Log"}, {"Error", "Yes"}});
        }
        ASSERT_TRUE(maker.save(m_server.dataFolder("flows")));
        // The ids of all flows so far are handed over again, not just the new one.
        m_server.reactivate(m_flowIds.join(';'));
        m_flowTexts.push_back(maker.flow().toXmlString().toStdString());
    }

    void startServerForDesigner()
    {
        ASSERT_TRUE(m_server.start());
        // The process may run for a while before it answers calls.
        ASSERT_TRUE(waitFor([this] { return m_server.answers(); }));
    }

    QString path(const QString &relative) const { return m_server.root() + '/' + relative; }

    // The files in a folder and below it, by their names without prefix.
    QMultiMap<QString, QString> filesIn(const QString &folder) const
    {
        // Two files can have the same name once their prefixes are gone. A multimap keeps both, so
        // a job that was delivered twice is noticed.
        QMultiMap<QString, QString> paths;
        // filePath() leaves an absolute path as it is, so a flow's folder and the full path of the
        // problem jobs can both be given. Subfolders count too, so the name of a flow alone covers
        // all its folders.
        for (QDirIterator file(QDir(m_server.root()).filePath(folder), QDir::Files, QDirIterator::Subdirectories);
             file.hasNext();) {
            const QFileInfo found = file.nextFileInfo();
            paths.insert(JobName::fileNameWithoutPrefix(found.fileName()), found.filePath());
        }
        return paths;
    }

    // The content of the file, once it has come.
    QByteArray arrival(const QString &folder, const QString &name) const
    {
        // If the file does not come, this is recorded but the test goes on with empty content.
        // Where that would cost much time, the caller has to check for a failure.
        EXPECT_TRUE(waitFor([&] { return filesIn(folder).contains(name); })) << folder << '/' << name;
        return contentOf(filesIn(folder).value(name));
    }

    // Makes a shell script the application that the user has once chosen for PDF Creator.
    void useConverter(const QByteArray &script) const
    {
        writeFile(path("converter"), "#!/bin/sh\n" + script);
        QFile::setPermissions(path("converter"), QFile::ReadOwner | QFile::ExeOwner);
        // QSettings writes its file at the latest when it is destroyed, which is at the end of
        // this method, so the server finds the path when it starts.
        QSettings settings(path("config/Corvane/Nevaro Server.conf"), QSettings::IniFormat);
        settings.setValue("PluginsInfo/PDFCreator/ApplicationPath", path("converter"));
    }

    QString problemJobs() const { return m_server.dataFolder("ProblemFiles"); }

    // For the temporary files of the preflight helpers.
    QStringList helperFolders() const { return QDir(m_server.dataFolder("temp")).entryList({"*_preflight"}); }

    // Four external processes may run at once. The orderly shutdown below needs that many, as each
    // of its four jobs has to hang at the same time.
    ServerProcess m_server{ServerProcess::Pace::Quick, {{"Processing/ConcurrentExternalProcesses", "4"}}};
    // This needs the root folder of the server, so it has to be declared after it.
    const StandIns m_standIns{m_server.root()};
    QStringList m_flowIds;
    std::vector<std::string> m_flowTexts;
};

const QByteArray page = "%!PS\n/Courier 20 selectfont 72 72 moveto (one) show showpage\n";

} // namespace

// Sends one good and one bad file through each type of element on a single server. The good one
// has to arrive converted under a cleaned name, the bad one unchanged on the error way, and in the
// end nothing may be left running.
TEST_F(ServerFlows, EachElementCarriesAJobOnItsGoodAndOnItsErrorWay)
{
    m_standIns.installEngine(9);
    // The set has to be in this list, or the flow with FlightCheck would not pass the server's
    // checks.
    writeFile(path("data/FCVIS.INI"), "<TFS><section><record><entry name='SetEntry'>Newspaper</entry></record></section></TFS>");
    writeFile(path("target.pec"), "-dCompatibilityLevel=1.4");
    const QByteArray pdf = pdfWithWords({"one"});
    // The missing font makes this a readable PDF with a finding, which is what the two checking
    // elements need for their error way. For the converting ones plain nonsense will do.
    const QByteArray pdfWithoutFont = pdfWithWords({"one"}, false);
    const struct Row
    {
        QString type;
        Fields properties;
        QString suffix;
        QString resultSuffix;
        QByteArray good;
        QByteArray bad;
        // Has to be true for the elements that get an Error folder in addFlow(). The others leave
        // their failed jobs among the problem jobs.
        bool hasErrorConnection = false;
    } rows[] = {{"PDFCreator", {{"Configuration", "Default"}}, ".ps", ".pdf", page, "nonsense", true},
                {"Distiller", {{"JobOption", "Standard"}}, ".ps", ".pdf", page, "nonsense", true},
                {"PDFEnhancer", {{"Targets", path("target.pec")}}, ".pdf", ".pdf", pdf, "nonsense", true},
                {"FlightCheck", {{"GroundControlsSet", "Newspaper"}}, ".pdf", ".pdf", pdf, pdfWithoutFont, true},
                {preflightType, {{"PDFprofile", "Newspaper"}}, ".pdf", ".pdf", pdf, pdfWithoutFont, true},
                {"Acrobat", {{"SaveAs", "PostScript"}}, ".pdf", ".ps", pdf, "nonsense"},
                {"pdfAutoOptimizer", {}, ".pdf", ".pdf", pdf, "nonsense"},
                {"InDesign", {}, ".inx", ".indd", "job", "nonsense"},
                {"InDesignServer", {}, ".inx", ".indd", "job", "nonsense"},
                {"Photoshop", {}, ".eps", ".psd", page, "nonsense"},
                {"Illustrator", {}, ".eps", ".ai", "job", "nonsense"}};
    for (const Row &row : rows) {
        addFlow(row.type, row.type, row.properties);
        writeFile(path(row.type + "/In/-\"a\" $(id) %d \\ '\n" + row.suffix), row.good);
        // The type is part of the name because several elements share the folder of problem jobs,
        // where equal names could not be told apart.
        writeFile(path(row.type + "/In/broken " + row.type + row.suffix), row.bad);
    }
    // The flows are started as the designer does it, so each must pass the server's checks.
    m_server.reactivate({});
    startServerForDesigner();
    Designer designer(m_server);
    // The flows were added in the order of the rows, so one index serves for the ids, the texts
    // and the rows.
    for (qsizetype i = 0; i < m_flowIds.size(); ++i) {
        SubmitResult submitted;
        ASSERT_EQ(designer(soap_call_ostrelservice__SubmitFlow, m_flowTexts[i], true, submitted), SOAP_OK);
        // An empty answer means that the server has found nothing to object to in the flow.
        ASSERT_EQ(submitted.resultXml, "") << rows[i].type;
        bool isStarted = false;
        ASSERT_EQ(designer(soap_call_ostrelservice__StartFlow, m_flowIds[i].toStdString(), isStarted), SOAP_OK);
    }
    for (const Row &row : rows) {
        // The quotes, the backslash and the line end have each become "_". The dash, $(id), %d and
        // the single quote stay, so they do reach the programs.
        arrival(row.type + "/Success", "-_a_ $(id) %d _ '_" + row.resultSuffix);
        // arrival() does not end the test by itself. Without this line a broken server would cost
        // the full waiting time for each further file.
        ASSERT_FALSE(HasFailure());
        EXPECT_EQ(arrival(row.hasErrorConnection ? row.type + "/Error" : problemJobs(), "broken " + row.type + row.suffix),
                  row.bad);
        // The incoming files have to be gone as well, or the next start would process them again.
        EXPECT_TRUE(waitFor([&] { return filesIn(row.type + "/In").isEmpty(); }));
    }
    // After an orderly stop neither a program nor the temporary folder of a helper may remain.
    EXPECT_TRUE(m_server.stop());
    EXPECT_EQ(m_standIns.runningProcesses(), QStringList());
    EXPECT_EQ(helperFolders(), QStringList());
}

// The settings travel inside the exported flow. An import puts them into the machine's folder if
// they are missing there, says nothing if the same file is already there, and reports a different
// one without overwriting it.
TEST_F(ServerFlows, AnExportedFlowBringsItsPdfSettingsAlong)
{
    const QString settings = "/Adobe/Adobe PDF/Settings/Ours.joboptions";
    writeFile(path("data" + settings), "% ours");
    addFlow("F", "Distiller", {{"JobOption", "Ours"}});
    m_server.reactivate({});
    startServerForDesigner();
    Designer designer(m_server);
    std::string problems;
    ASSERT_EQ(designer(soap_call_ostrelservice__ExportFlow, "1", path("F.sflow").toStdString(), problems), SOAP_OK);
    // With the original gone, only the exported flow can supply the settings.
    ASSERT_TRUE(QFile::remove(path("data" + settings)));
    SubmitResult imported;
    ASSERT_EQ(designer(soap_call_ostrelservice__ImportFlow, path("F.sflow").toStdString(), imported), SOAP_OK);
    EXPECT_EQ(contentOf(path("machine" + settings)), "% ours") << problems << imported.resultXml;

    const auto tellsOfOtherSettings = [&imported] {
        return imported.resultXml.find("another version of the file 'Ours.joboptions'") != std::string::npos;
    };
    ASSERT_EQ(designer(soap_call_ostrelservice__ImportFlow, path("F.sflow").toStdString(), imported), SOAP_OK);
    EXPECT_FALSE(tellsOfOtherSettings()) << imported.resultXml;
    // Only the content differs now, not the name, so the third import has to compare what is in
    // the files.
    writeFile(path("machine" + settings), "% those of this machine");
    ASSERT_EQ(designer(soap_call_ostrelservice__ImportFlow, path("F.sflow").toStdString(), imported), SOAP_OK);
    EXPECT_TRUE(tellsOfOtherSettings()) << imported.resultXml;
    EXPECT_EQ(contentOf(path("machine" + settings)), "% those of this machine");
}

TEST_F(ServerFlows, TheChosenApplicationPathIsUsedAfterARestart)
{
    // The loop does nothing but leave the last argument in "file", which is the job. The result is
    // then written beside it, with .pdf instead of the last suffix. Only this script writes
    // "mine", so the content proves which program has run.
    useConverter(R"(for file; do :; done; echo mine >"${file%.*}.pdf")");
    addFlow("F", "PDFCreator", {{"Configuration", "Default"}});
    writeFile(path("F/In/a.ps"), page);
    ASSERT_TRUE(m_server.start());
    EXPECT_EQ(arrival("F/Success", "a.pdf"), "mine\n");
}

TEST_F(ServerFlows, AJobInTheMiddleOfWhichTheServerIsKilledIsDeliveredOnce)
{
    // The script waits for a file called "go" and then turns into the real converter with the same
    // arguments. So the first run is certain to be under way when the server is killed, and the
    // second one can finish.
    useConverter("until [ -e \"$NEVARO_ROOT/go\" ]; do sleep 0.1; done; exec '" +
                 QCoreApplication::applicationDirPath().toUtf8() + "/bridges/ToPDF' \"$@\"");
    addFlow("F", "PDFCreator", {{"Configuration", "Default"}});
    writeFile(path("F/In/a.ps"), page);
    ASSERT_TRUE(m_server.start());
    ASSERT_TRUE(waitFor([this] { return !m_standIns.processIds("converter").isEmpty(); }));
    m_server.kill();
    // The old converter has to be gone before "go" is written. Otherwise it could finish too, and
    // the file would have been converted by both runs.
    ASSERT_TRUE(waitFor([this] { return m_standIns.runningProcesses().isEmpty(); }));
    writeFile(path("go"));
    m_server.reactivate("1");
    ASSERT_TRUE(m_server.start());
    arrival("F/Success", "a.pdf");
    // The job has to leave the incoming folder and its programs have to end before the results are
    // counted, as a second delivery could still be on its way.
    EXPECT_TRUE(waitFor([&] { return filesIn("F/In").isEmpty() && m_standIns.runningProcesses().isEmpty(); }));
    EXPECT_EQ(filesIn("F/Success").size(), 1);
    EXPECT_EQ(wordsInPdf(filesIn("F/Success").first()), "one");
    EXPECT_EQ(filesIn(problemJobs()).size(), 0);
}

TEST_F(ServerFlows, PostScriptWithoutAnEndHoldsUpNoOtherFiles)
{
    addFlow("Creator", "PDFCreator", {{"Configuration", "Default"}});
    addFlow("Distiller", "Distiller", {{"JobOption", "Standard"}});
    const QStringList flows{"Creator", "Distiller"};
    for (const QString &flow : flows)
        writeFile(path(flow + "/In/endless.ps"), "%!PS\n{} loop\n%%EOF\n");
    ASSERT_TRUE(m_server.start());
    // Both endless jobs must be running before the ordinary ones are added. Otherwise these could
    // slip through first, and the test would prove nothing.
    ASSERT_TRUE(waitFor([this] { return m_standIns.processIds("gs -q").size() == 2; }));
    for (const QString &flow : flows)
        writeFile(path(flow + "/In/a.ps"), page);
    for (const QString &flow : flows)
        arrival(flow + "/Success", "a.pdf");
    m_server.kill();
}

// The three flows stand for the three ways in which work leaves the server: a program, a bridge
// and a preflight helper. A killed server can't end any of them, so they have to notice its death
// and go by themselves.
TEST_F(ServerFlows, WhatHangsDoesNotOutliveAKilledServer)
{
    m_standIns.installEngine(9);
    writeFile(path("target.pec"));
    addFlow("Program", "PDFEnhancer", {{"Targets", path("target.pec")}});
    addFlow("Bridge", "Illustrator", {});
    addFlow("Helper", preflightType, {{"PDFprofile", "Sheetfed"}});
    for (const QString flow : {"Program", "Bridge", "Helper"})
        writeFile(path(flow + "/In/hang.pdf"));
    ASSERT_TRUE(m_server.start());
    ASSERT_TRUE(waitFor([this] { return m_standIns.processIds("sleep 600").size() == 3; }));
    m_server.kill();
    EXPECT_TRUE(waitFor([this] { return m_standIns.runningProcesses().isEmpty(); })) << m_standIns.runningProcesses().join('\n');

    // Nobody was left to remove the helper's folder, so it is still there. The next start has to
    // clear it away.
    const QStringList abandoned = helperFolders();
    ASSERT_FALSE(abandoned.isEmpty());
    m_server.reactivate(m_flowIds.join(';'));
    ASSERT_TRUE(m_server.start());
    // When all three jobs hang again, the new helper is up, and the old folder must be gone by
    // then.
    EXPECT_TRUE(waitFor([this] { return m_standIns.processIds("sleep 600").size() == 3; }));
    EXPECT_FALSE(helperFolders().contains(abandoned.first()));
    m_server.kill();
}

// Whoever shuts down the machine tells everybody to end, and the programs are faster than the server.
TEST_F(ServerFlows, AnOrderlyShutdownCostsNoJob)
{
    m_standIns.installEngine(9);
    writeFile(path("target.pec"));
    addFlow("Program", "PDFEnhancer", {{"Targets", path("target.pec")}});
    addFlow("Checker", "FlightCheck", {{"GroundControlsSet", "Newspaper"}});
    addFlow("Bridge", "Illustrator", {});
    addFlow("Helper", preflightType, {{"PDFprofile", "Sheetfed"}});
    const QStringList flows{"Program", "Checker", "Bridge", "Helper"};
    for (const QString &flow : flows)
        writeFile(path(flow + "/In/hang.pdf"));
    ASSERT_TRUE(m_server.start());
    // Three jobs hang in a sleep, while FlightCheck is known by the configuration file on its
    // command line. All four have to run before the signal is sent, or a job that had not begun
    // would pass without being tested.
    ASSERT_TRUE(waitFor(
        [this] { return m_standIns.processIds("sleep 600").size() == 3 && m_standIns.processIds("conf.cfg").size() == 1; }));
    // The programs are told to end before the server is, so it sees them fail while it is still in
    // full work. It must not blame the jobs for that.
    for (const qint64 program : m_standIns.processIds({}))
        ::kill(pid_t(program), SIGTERM);
    EXPECT_TRUE(m_server.stop());
    // The whole flow is searched, not just its incoming folder. Each job has to be there exactly
    // once, with no report or result beside it.
    for (const QString &flow : flows)
        EXPECT_EQ(filesIn(flow).keys(), QStringList("hang.pdf")) << flow;
    EXPECT_EQ(filesIn(problemJobs()).size(), 0);
}

// An EPS drawing has no resolution, so Photoshop is told to open it at 300. When the metadata
// states one, here 1500000/10000 or 150, the file holds pixels already, and opening it at 300
// would calculate them anew.
TEST_F(ServerFlows, PhotoshopDoesNotRasterizeAFileThatStatesItsResolution)
{
    const QByteArray metadata = "<?xpacket begin='' id='W5M0MpCehiHzreSzNTczkc9d'?><x:xmpmeta xmlns:x='adobe:ns:meta/'>"
                                "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description rdf:about='' "
                                "xmlns:tiff='http://ns.adobe.com/tiff/1.0/' tiff:XResolution='1500000/10000'/></rdf:RDF>"
                                "</x:xmpmeta><?xpacket end='w'?>";
    addFlow("F", "Photoshop", {});
    // The "% " makes the metadata a PostScript comment. It has no line end inside, so all of it
    // stays one.
    writeFile(path("F/In/pixels.eps"), page + "% " + metadata);
    writeFile(path("F/In/drawing.eps"), page);
    ASSERT_TRUE(m_server.start());
    EXPECT_FALSE(arrival("F/Success", "pixels.psd").contains("resolution=300"));
    EXPECT_TRUE(arrival("F/Success", "drawing.psd").contains("resolution=300"));
}

TEST_F(ServerFlows, PreflightWritesEachKindOfReport)
{
    m_standIns.installEngine(9);
    // This flow has no profile, only two actions separated by a semicolon. Both appear as fixes in
    // its report below.
    addFlow("Text", preflightType, {{"ActionList", "Add bleed;Black & white"}, {"ReportType", "Text summary"}});
    addFlow("XML", preflightType, {{"PDFprofile", "Sheetfed"}, {"ActionList", "None"}, {"ReportType", "XML summary"}});
    addFlow("PDF", preflightType,
            {{"PDFprofile", "Sheetfed"}, {"HyperlinksIncludePrefix", "No"}, {"AdditionalXMLReport", "../More"}});
    const QByteArray pdf = pdfWithWords({"one"});
    for (const QString flow : {"Text", "XML", "PDF"})
        writeFile(path(flow + "/In/warning.pdf"), pdf);
    ASSERT_TRUE(m_server.start());
    EXPECT_EQ(arrival("Text/Warning", "warning.pdf"), pdf);
    // Quotes inside a quoted message are doubled, as is usual in CSV files.
    EXPECT_EQ(arrival("Text/Log", "warning_report.txt"),
              "5,warning,1,\"Low: \"\"72\"\" < 300\"\n8,fix,2,\"Add bleed\"\n8,fix,2,\"Black & white\"\n");
    // The white space is evened out first, so only the elements and their order are compared. The
    // message must be escaped for XML here, not doubled as in the text.
    EXPECT_EQ(arrival("XML/Log", "warning_report.xml").simplified().replace("> <", "><"),
              "<?xml version=\"1.0\"?><Velmora_Preflight_Report_Information><Section_Errors_Fixes_Warnings><EFW_Item>"
              "<EFW_ActionID>5</EFW_ActionID><EFW_Type>warning</EFW_Type><EFW_OccurenceCount>1</EFW_OccurenceCount>"
              "<EFW_Message>Low: \"72\" &lt; 300</EFW_Message></EFW_Item></Section_Errors_Fixes_Warnings>"
              "</Velmora_Preflight_Report_Information>");
    EXPECT_EQ(arrival("PDF/Log", "warning_report.pdf"), "Report on warning.pdf");
    // The columns of a record stand side by side. The progress pane shows only this type.
    EXPECT_TRUE(waitFor([&] { return m_server.logHolds("progressVelmora ServerExecuting task..."); }));
}

// Asks the running server what the designer asks while somebody sets up the element: where the
// application is, which choices there are, and whether a value may be used.
TEST_F(ServerFlows, PreflightAnswersTheDesigner)
{
    declarePreflightElement();
    FlowMaker maker("1", "F");
    const FlowObject element = maker.element(preflightType, "Preflight");
    const std::string type = preflightType.toStdString();
    const std::string flow = maker.flow().toXmlString().toStdString();
    const std::string id = element.getId().toStdString();
    // The share is in the list but is not mounted. The list has to be in place before the server
    // starts.
    writeFile(m_server.dataFolder("tickets") + "/mounts.list",
              QString("<Mounts><Mount Folder=\"%1\" Point=\"%1\"/></Mounts>").arg(path("share")).toUtf8());
    startServerForDesigner();
    Designer designer(m_server);

    std::string found;
    EXPECT_EQ(designer(soap_call_ostrelservice__SearchForApplication, type, found), SOAP_OK);
    EXPECT_EQ(found, "");
    // The engine is installed while the server runs, and the same question must now find it. So
    // the earlier failure may not be remembered.
    m_standIns.installEngine(9);
    EXPECT_EQ(designer(soap_call_ostrelservice__SearchForApplication, type, found), SOAP_OK);
    EXPECT_TRUE(found.ends_with("/Velmora Server")) << found;

    ostrelservice__GetPluginDataResponse choices;
    EXPECT_EQ(designer(soap_call_ostrelservice__GetPluginData, type, flow, id, "ActionList", "", choices), SOAP_OK);
    EXPECT_EQ(choices.values, (std::vector<std::string>{"Add bleed", "Black & white"}));

    // Names are compared with their case, and an existing file will do as a profile. A path on a
    // share that is away can't be checked and is accepted. Of a list each action has to exist, so
    // one unknown name spoils it.
    const std::tuple<std::string, std::string, bool> cases[] = {
        {"PDFprofile", "Sheetfed", true},
        {"PDFprofile", "sheetfed", false},
        {"PDFprofile", "/bin/sh", true},
        {"PDFprofile", path("share/on a share that is away").toStdString(), true},
        {"PDFprofile", "", false},
        {"ActionList", "<List><Value>Black &amp; white</Value></List>", true},
        {"ActionList", "Add bleed;Other", false},
        {"ActionList", "None", false}};
    for (const auto &[tag, value, expected] : cases) {
        // Starting with the wrong answer shows when a call has not set it at all.
        bool isValid = !expected;
        EXPECT_EQ(designer(soap_call_ostrelservice__IsPropertyValid, flow, id, tag, value, isValid), SOAP_OK);
        EXPECT_EQ(isValid, expected) << tag << '=' << value;
    }
}

// The name of the flow becomes part of the job's path. Quotes, backslashes, XML signs and "=" have
// to get through to the engine unharmed. A line break would turn "Output=b" into a line of its
// own, so that job is refused and kept among the problem jobs.
TEST_F(ServerFlows, PreflightTakesAnyPathButOneWithALineBreak)
{
    m_standIns.installEngine(9);
    const QString odd = "\"a\" \\ <&> =";
    const QString broken = "a\nOutput=b";
    const QByteArray pdf = pdfWithWords({"one"});
    for (const QString &flow : {odd, broken}) {
        addFlow(flow, preflightType, {{"PDFprofile", "Sheetfed"}});
        writeFile(path(flow + "/In/a.pdf"), pdf);
    }
    ASSERT_TRUE(m_server.start());
    EXPECT_EQ(arrival(odd + "/Success", "a.pdf"), pdf);
    EXPECT_EQ(arrival(problemJobs(), "a.pdf"), pdf);
    EXPECT_TRUE(waitFor([&] { return m_server.logHolds("a value with a line break"); }));
}

TEST_F(ServerFlows, PreflightKeepsAJobWithTheLongestNameApartFromItsReport)
{
    // With its prefix the name is as long as that of a job may be.
    const QString name = QString(240, 'a') + ".pdf";
    m_standIns.installEngine(9);
    addFlow("F", preflightType, {{"PDFprofile", "Sheetfed"}});
    const QByteArray pdf = pdfWithWords({"one"});
    writeFile(path("F/In/" + name), pdf);
    ASSERT_TRUE(m_server.start());
    // If the report had been given the same shortened name, its text would stand here instead of
    // the PDF.
    EXPECT_EQ(arrival("F/Success", name), pdf);
}

TEST_F(ServerFlows, APreflightJobDoesNotGetTheFontsOfTheOneBefore)
{
    m_standIns.installEngine(9);
    addFlow("With", preflightType, {{"PDFprofile", "Sheetfed"}, {"ExtraFontFolder", path("With")}});
    addFlow("Without", preflightType, {{"PDFprofile", "Sheetfed"}});
    const QByteArray pdf = pdfWithWords({"one"});
    ASSERT_TRUE(m_server.start());
    // The order matters: the flow with the font folder comes first, and the second job is added
    // only when the first has arrived. The same server handles both, so settings left over from
    // the first task would show in the second.
    for (const QString flow : {"With", "Without"}) {
        writeFile(path(flow + "/In/a.pdf"), pdf);
        arrival(flow + "/Success", "a.pdf");
        // The file holds the task that the engine was given last, so it is read before the next
        // job is added.
        EXPECT_EQ(contentOf(m_standIns.folderOf("Velmora Server") + "/last-task.xml").contains("<Fonts>"), flow == "With");
    }
}

// First come jobs that fail in different ways, then helpers that are killed between two jobs.
// Neither may keep the server from processing the next good file.
TEST_F(ServerFlows, PreflightOutlivesItsHelpers)
{
    m_standIns.installEngine(9);
    addFlow("F", preflightType, {{"PDFprofile", "Sheetfed"}});
    const QByteArray pdf = pdfWithWords({"one"});
    const QStringList failures{"crash.pdf", "crash helper.pdf", "nothing.pdf", "half.pdf", "text.pdf", "unlisted warning.pdf"};
    for (const QString &name : failures)
        writeFile(path("F/In/" + name), name == "text.pdf" ? "x" : pdf);
    ASSERT_TRUE(m_server.start());
    // Each failed job has to be kept, even when its helper died or left no usable result.
    for (const QString &name : failures)
        arrival(problemJobs(), name);
    EXPECT_TRUE(waitFor([&] { return m_server.logHolds("might remedy this problem"); }));

    writeFile(path("F/In/first.pdf"), pdf);
    EXPECT_EQ(arrival("F/Success", "first.pdf"), pdf);
    // A helper stays alive after its job to serve the next one. The server can learn only from its
    // end that it needs a new one for the second job.
    const QList<qint64> idleHelpers = m_standIns.processIds("Velmora9Helper");
    EXPECT_FALSE(idleHelpers.isEmpty());
    for (const qint64 helper : idleHelpers)
        ::kill(pid_t(helper), SIGKILL);
    writeFile(path("F/In/second.pdf"), pdf);
    EXPECT_EQ(arrival("F/Success", "second.pdf"), pdf);
    EXPECT_TRUE(m_server.stop());
    EXPECT_EQ(m_standIns.runningProcesses(), QStringList());
    EXPECT_EQ(helperFolders(), QStringList());
}

namespace {

class OlderEngine : public ServerFlows, public testing::WithParamInterface<int>
{
};

} // namespace

// The number of the version becomes the end of the test's name.
INSTANTIATE_TEST_SUITE_P(Each, OlderEngine, testing::Values(8, 4, 3), testing::PrintToStringParamName());

TEST_P(OlderEngine, IsFoundAndPreflights)
{
    m_standIns.installEngine(GetParam());
    // The profile is given by its path, so the file has to exist, though it may be empty.
    writeFile(path("a.profile"));
    addFlow("F", preflightType, {{"PDFprofile", path("a.profile")}, {"ReportType", "XML"}});
    writeFile(path("F/In/warning.pdf"), "job");
    ASSERT_TRUE(m_server.start());
    EXPECT_EQ(arrival("F/Warning", "warning.pdf"), "job");
    // The oldest engine has no XML report, so the element writes one.
    EXPECT_TRUE(arrival("F/Log", "warning_report.xml").contains(GetParam() == 3 ? "Thin line" : "<Report/>"));
    // The name of the helper process holds the version, so this shows that the right engine was
    // started, and just once.
    EXPECT_EQ(m_standIns.processIds(QString("Velmora%1Helper").arg(GetParam())).size(), 1);
    EXPECT_TRUE(m_server.stop());
}
