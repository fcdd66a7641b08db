#include "configurators/configurator_run.h"
#include "corekit/files/known_mounts.h"

#include <QRegularExpression>

using FlightCheck = ConfiguratorRun;

TEST_F(FlightCheck, RoutesByTheWorstFindingWithTheReportsThatAreWanted)
{
    // A capital X marks an error and "!" a warning, whatever language the last word is in. A small
    // x does not count, so the first job succeeds. The third has both kinds and goes the way of
    // the worse one.
    const std::tuple<QByteArray, QString, QString, QStringList> cases[] = {
        {"x small  Error", "Report", "Success", {"a.rep"}},
        {"! Low resolution  Warning", "Result", "Warning", {"a.res"}},
        {"X Schrift fehlt  Fehler\n! Thin  Warning", "Report and result", "Error", {"a.rep", "a.res"}},
        {"", "Something else", "Success", {}}};
    for (const auto &[findings, reportType, folder, logs] : cases) {
        use("FlightCheck", {{"GroundControlsSet", "Newspaper"}, {"ReportType", reportType}});
        EXPECT_EQ(process("a.indd", findings), JobResult::Finalize) << reason();
        EXPECT_EQ(results(folder), (Files{{"a.indd", findings}}));
        EXPECT_EQ(results("Log").keys(), logs);
    }
}

TEST_F(FlightCheck, AResultThatCannotBeReadIsNotAGoodOne)
{
    use("FlightCheck", {{"GroundControlsSet", "Newspaper"}});
    // This is UTF-16 without a mark at its start. The length is given because the text would
    // otherwise end at its first zero byte. Unreadable findings must not pass as no findings.
    EXPECT_EQ(process("a.indd", QByteArray("X\0 \0E\0r\0r\0o\0r\0", 14)), JobResult::Discard);
    EXPECT_TRUE(reason().startsWith("Result file '%1' is damaged")) << reason();
}

TEST_F(FlightCheck, SummarizesInWellFormedXml)
{
    use("FlightCheck", {{"GroundControlsSet", "Newspaper"}, {"ReportType", "XML summary"}});
    process("a.indd", "X Early  Error\nPagina's\nX A < B  Fout\n! W1  Warning\n! W2  Warning\nConf. pág.");
    // The pattern takes out the indentation and the job's prefix. The finding before the first
    // heading is left out, and headings lose the characters that an XML name can't have.
    EXPECT_EQ(QString(results("Log").value("a.xml")).remove(QRegularExpression(R"(\n *|_\w{7}_)")),
              R"(<?xml version="1.0" encoding="UTF-8"?><FlightCheckResults><JobName>CorvaneJobFolder/a.indd</JobName>)"
              "<GroundControlFile>Default</GroundControlFile><GroundControlSet>Newspaper</GroundControlSet><Paginas>"
              "<Warning>W2</Warning><Warning>W1</Warning><Fout>A &lt; B</Fout></Paginas><Conf.pág./></FlightCheckResults>");
}

TEST_F(FlightCheck, FindsTheMainFileOfAJobFolder)
{
    const Files job{{"job/a/deep/1.qxd", ""}, {"job/b/\"2\\.indd", ""}, {"job/notes.txt", ""}};
    const QString rules = write(root.filePath("rules.tfs"), "our rules");
    use("FlightCheck", {{"GroundControlsSet", "Zeitung für alle"}, {"GroundControlsFile", rules}, {"MainFileLevels", "3"}});
    prepare(job);
    EXPECT_EQ(execute(), JobResult::Finalize) << reason();
    EXPECT_EQ(results("Log").value("job.rep"), "\"2\\.indd checked with Zeitung für alle from our rules");
    EXPECT_EQ(results(), job);

    // The documents lie deeper than one level, so now none is found.
    element.getField("MainFileLevels").setValue("1");
    prepare(job);
    EXPECT_EQ(execute(), JobResult::Discard);
    EXPECT_EQ(reason(), "Can't find main file <- ");

    // A line break in a path would put "Finished=x.indd" on a line of its own.
    prepare({{"job/a\nFinished=x.indd", ""}});
    EXPECT_EQ(execute(), JobResult::Discard);
    EXPECT_TRUE(reason().contains("line break"));
}

TEST_F(FlightCheck, ARetryDoesNotReadTheResultsOfTheRunBefore)
{
    use("FlightCheck", {{"GroundControlsSet", "Newspaper"}, {"ReportType", "Result"}});
    prepare({{"nothing.indd", "job"}});
    const QString prefix = JobName::getPrefix(QFileInfo(run->jobPath()).fileName());
    // The prefix of this very job is needed for the name, so the job is prepared first.
    writeFile(standIns.folderOf("FlightCheck") + "/_" + prefix + "_CorvaneJobFolder.res.txt", "");
    EXPECT_EQ(execute(), JobResult::Discard);
    EXPECT_TRUE(reason().startsWith("Can't find result file"));
}

TEST_F(FlightCheck, ListsTheSetsOfTheChosenFile)
{
    use("FlightCheck");
    const auto sets = [this] { return plugin->getData("GroundControlsSet", Logging::instance(), element.toXmlString()); };
    EXPECT_EQ(sets(), QStringList());
    writeFile(root.filePath("data/FCVIS.INI"),
              "<TFS><section><record><entry name='SetEntry'>A</entry><entry name='x'>B</entry></record></section></TFS>");
    EXPECT_EQ(sets(), QStringList{"A"});
    // A bare carriage return would be read as a line feed by an XML parser, so it is written as
    // &#13;. Both separate names, and empty lines drop out.
    element.getField("GroundControlsFile")
        .setValue(write(root.filePath("a.tfs"), "<TFS><section/><section><table>A&#13;B\n C \n\n</table></section></TFS>"));
    EXPECT_EQ(sets(), (QStringList{"C", "A", "B"}));

    const QString list = root.filePath("mounts.list");
    writeFile(list, QString("<Mounts><Mount Folder=\"%1\" Point=\"%1\"/></Mounts>").arg(root.filePath("share")).toUtf8());
    KnownMounts::open(list);
    element.getField("GroundControlsFile").setValue(root.filePath("share/a.tfs"));
    element.getField("GroundControlsSet").setValue("D");
    EXPECT_EQ(sets(), QStringList{"D"}) << "its flow can start while the share is away";
    // The list of mounts is shared by all tests of the process.
    KnownMounts::open({});
}
