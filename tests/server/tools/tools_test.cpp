/*
 * Tests the built-in tools at three depths. Tests on FlowBench build a flow, put files into its
 * input folder, start a server and wait for what arrives in the output folder or on the dashboard.
 * Tests on ElementRun call a tool's executeJob() in this process and look at its result. The
 * JobNeeds tests run no job: they take the places that a job would need and keep the leases in a
 * vector, since a place is free again when its lease goes.
 */
#include "corekit/element/element_run.h"
#include "corekit/files/apple_double.h"
#include "corekit/files/archive.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/known_mounts.h"
#include "corekit/flow/path_field.h"
#include "corekit/ftp/ftp_connections.h"
#include "corekit/log/log_manager.h"
#include "corekit/problems/element_problems.h"
#include "corekit/values/value_document.h"
#include "corekit/variables/evaluators.h"
#include "platform/files.h"
#include "platform/helper_process.h"
#include "platform/mounts.h"
#include "server/settings/ostrel_settings.h"
#include "server/settings/settings_values.h"
#include "server/support/designer_caller.h"
#include "server/support/flow_bench.h"
#include "server/support/scratch_volume.h"
#include "server/tools/arrival.h"
#include "server/tools/bin_contents.h"
#include "server/tools/compress.h"
#include "server/tools/dismantle_job.h"
#include "server/tools/file_type.h"
#include "server/tools/job_needs.h"
#include "server/tools/move.h"
#include "server/tools/uncompress.h"
#include "server/tools/xslt_transform.h"
#include "server/transfer/ftp_receive.h"
#include "server/transfer/ftp_send.h"
#include "server/transfer/mail_send.h"
#include "server/watch/silent_sites.h"
#include "support/files.h"
#include "support/handle_shortage.h"
#include "support/refused_calls.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>
#include <QThread>

#include <fstream>
#include <sys/stat.h>
#include <thread>

using namespace ZECore;

namespace {

using Files = QMap<QString, QByteArray>;

// With its suffix it has 255 characters, the most that common Linux file systems take. A tool that
// adds a suffix of its own, such as ".zip", has to shorten it.
const QString longestName = QString(251, 'n') + ".txt";

QByteArray stylesheet(const QByteArray &content)
{
    return R"(<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">)" + content + "</xsl:stylesheet>";
}

// The expression is put into an attribute with double quotes, so texts within it need single ones.
QByteArray printing(const QByteArray &expression)
{
    return R"(<xsl:output method="text"/><xsl:template match="/"><xsl:value-of select=")" + expression + R"("/></xsl:template>)";
}

// The stylesheet of these tests prints the job's client and the file that the job names.
const Files styles{{"my style%20/s.xsl", stylesheet(printing("concat(/job/@client, '|', document(string(/job/@prices)))"))},
                   {"my style%20/prices.xml", "<price>7</price>"},
                   {"secret.xml", "<secret>42</secret>"}};

// Where both have the same path, the content in the second argument wins. The first is a copy, so
// the shared styles stay as they are.
Files with(Files files, const Files &more)
{
    files.insert(more);
    return files;
}

// A document that gives each of its elements "b" a thousand attributes.
QByteArray withDefinitions(const QByteArray &elements)
{
    // The attributes a0 to a999 have default values, which a parser adds to each "b". Four bytes
    // of "<b/>" so become a thousand attributes, and the 20,000 elements of the test below twenty
    // million.
    QByteArray definitions;
    for (int i = 0; i < 1000; ++i)
        definitions += " a" + QByteArray::number(i) + " CDATA 'x'";
    return "<!DOCTYPE a [<!ATTLIST b" + definitions + ">]><a>" + elements + "</a>";
}

const QByteArray companionStart = QByteArray::fromHex("00051607 00020000") + QByteArray(16, '\0');

// An AppleDouble companion whose only entry is the Finder information.
QByteArray companionWith(const QByteArray &typeAndCreator)
{
    // The start has 24 bytes, the count of entries 2 and the entry 12. That makes 38, hexadecimal
    // 26, which is the place that the entry names for its 32 bytes. Type and creator are the first
    // eight of these, and the rest is filled with zeros.
    return companionStart + QByteArray::fromHex("0001 00000009 00000026 00000020") + typeAndCreator.leftJustified(32, '\0');
}

// Gives each text with variables the same value.
class FixedEvaluator : public IVariableEvaluator
{
public:
    // The object makes itself the evaluator of the whole process and leaves none behind when it
    // goes. A test therefore has one at a time, and it must live longer than the runs that use it.
    explicit FixedEvaluator(std::function<QString()> answer) : m_answer(std::move(answer)) { setInstance(this); }
    ~FixedEvaluator() override { setInstance(nullptr); }
    QString evaluateText(const QString &, const QString &, const Flow *, const QString &, const IJT *, ILogInterface *,
                         ValueForm) override
    {
        return m_answer();
    }
    QString evaluateCondition(const QString &, const QString &, const Flow *, const QString &, const IJT *,
                              ILogInterface *) override
    {
        return {};
    }

private:
    const std::function<QString()> m_answer;
};

// One row of the table for EachTool. The fields that are left empty decide how a row is judged:
// with a problem the job has to fail and nothing may arrive; with results exactly these names have
// to arrive; with neither, one file of whatever name is enough.
struct ToolCase
{
    const char *name;
    QString type;
    Fields fields;

    // Paths below the server's root; jobs lie in "in/".
    Files files;

    // The files that arrive; an empty content is not compared.
    Files results = {};

    // For a job that must fail: a part of its message on the dashboard, and one of the log.
    QString problem = {};

    // An empty text is found in any log file, so a row without it checks the dashboard alone.
    QByteArray logged = {};
};

// GoogleTest finds this function by its name and uses it for its messages; otherwise it would
// print the bytes of the row.
void PrintTo(const ToolCase &row, std::ostream *out)
{
    *out << row.name;
}

// The rows for XSLT all use the stylesheet "my style%20/s.xsl", a name that would change if a path
// were taken for a URL. Several rows need their sizes: the nested entities make 100 times 100
// times 100, that is a million characters, from a short file, and 100,000 nested elements go
// deeper than a recursive copy can follow. The port 1 in addresses of document types is one where
// nothing is expected to answer.
const ToolCase toolCases[] = {
    {"CompressTakesTheLongestName", "Compress", {}, {{"in/" + longestName, "packed"}}, {}},
    {"CompressRefusesAMacFileThatWouldBecomeEmpty",
     "Compress",
     {},
     {{"in/._Akzidenz", companionStart + QByteArray::fromHex("0001 00000002 00000026 00001000") + QByteArray(4096, 'f')},
      {"in/Akzidenz", {}}},
     {},
     "all data of",
     "are in its resource fork"},
    {"UncompressGivesTheTextOfAMail", "Uncompress", {}, {{"in/mail.eml", "Subject: Plates\n\n500 more"}}, {{"Plates.txt", {}}}},
    {"UncompressGivesThePhotoInAMail",
     "Uncompress",
     {},
     {{"in/mail.eml",
       "Subject: Job\nContent-Type: multipart/related; boundary=b\n\n--b\nContent-Type: text/html\n\n<img src=cid:p>\n--b\n"
       "Content-Type: image/jpeg; name=photo.jpg\nContent-ID: <p>\n\n" +
           QByteArray(150'000, 'x') + "\n--b--\n"}},
     {{"photo.jpg", {}}}},
    {"FileTypeReplacesTheSuffix", "FileType", {{"FileType", "PDF document (*.pdf)"}}, {{"in/c.v2.eps", "x"}}, {{"c.pdf", "x"}}},
    {"ArchiveKeepsTheJob", "ArchiveHierarchy", {{"StripUnikName", "Yes"}}, {{"in/e.pdf", "kept"}}, {{"e.pdf", "kept"}}},
    {"DismantlerGivesPiecesAndExtendsOnlyBareNames",
     "JobDismantler",
     {{"SubfolderLevels", "2"}},
     {{"in/job/orders.csv", "a,b\n"},
      {"in/job/sub/bare", "%PDF-1.4\n"},
      {"in/job/.hidden", "goes with the folder"},
      {"in/job/Thumbs.db", "left by Windows"},
      {"in/job/Icon\r", {}},
      {"in/job/sub/desktop.ini", "left by Windows"}},
     {{"orders.csv", "a,b\n"}, {"bare.pdf", {}}}},
    {"MacTypeCodesExtendNamesWithoutAKnownExtension",
     "ArchiveHierarchy",
     {{"StripUnikName", "Yes"}},
     {{"in/Ad v1.2", "x"},
      {"in/._Ad v1.2", companionWith("XPRJXPR3")},
      {"in/logo", "%PDF-1.4\n"},
      {"in/._logo", companionWith("PDF ART5")},
      {"in/scan.tiff", "x"},
      {"in/._scan.tiff", companionWith("TIFF8BIM")}},
     {{"Ad v1.2.qxp", {}}, {"._Ad v1.2.qxp", {}}, {"logo.ai", {}}, {"._logo.ai", {}}, {"scan.tiff", {}}, {"._scan.tiff", {}}}},
    {"XsltReadsBesideItsStylesheet",
     "XSLTTransform",
     {},
     with(styles, {{"in/d%20.xml",
                    R"(<!DOCTYPE job SYSTEM "http://127.0.0.1:1/job.dtd" [%parts;]><job client="Acme" prices="prices.xml"/>)"}}),
     {{"d%20.txt", "Acme|7"}}},
    {"XsltImportsAndReadsWhatItNamesAboveItsFolder",
     "XSLTTransform",
     {},
     {{"my style%20/s.xsl", stylesheet(R"(<xsl:import href="../für alle/b.xsl"/>)")},
      {"für alle/b.xsl", stylesheet(R"(<xsl:include href="c d.xsl"/>)")},
      {"für alle/c d.xsl", stylesheet(printing("document('../Preise für 7.xml') div 4"))},
      {"Preise für 7.xml", "<price>9</price>"},
      {"in/a.xml", "<job/>"}},
     {{"a.txt", "2.25"}}}, // with a point in every country
    {"XsltRefusesAFileThatOnlyTheJobNames",
     "XSLTTransform",
     {},
     with(styles, {{"in/a.xml", R"(<job prices="../secret.xml"/>)"}}),
     {},
     "Error while applying stylesheet to file '/",
     "secret.xml"},
    {"XsltReadsNoPasswordsOfTheServer",
     "XSLTTransform",
     {},
     {{"my style%20/s.xsl", stylesheet(printing("document('../machine/secrets/login.xml')"))},
      {"machine/secrets/login.xml", "<login>42</login>"},
      {"in/a.xml", "<job/>"}},
     {},
     "Error while applying stylesheet to file '/",
     "login.xml"},
    {"XsltRefusesInstructionsOfLaterVersions",
     "XSLTTransform",
     {},
     {{"my style%20/s.xsl", stylesheet(R"(<xsl:template match="/"><xsl:result-document href="b.xml"/></xsl:template>)")},
      {"in/a.xml", "<job/>"}},
     {},
     "Error while applying stylesheet to file '/"},
    {"XsltTellsWhereAJobIsNoXml",
     "XSLTTransform",
     {},
     with(styles, {{"in/a.xml", "<job>\n<page>\n</job>"}}),
     {},
     "Can't parse input XML file '/",
     "a.xml': line 3: Opening and ending tag mismatch"},
    {"XsltRefusesForeignEntities",
     "XSLTTransform",
     {},
     with(styles, {{"my style%20/secret.ent", "42"},
                   {"in/a.xml",
                    R"(<!DOCTYPE job [<!ENTITY x SYSTEM "../my%20style%2520/secret.ent">]><job prices="prices.xml">&x;</job>)"}}),
     {},
     "Can't parse input XML file '/"},
    {"XsltLeavesOutNoTextWhoseDefinitionIsMissing",
     "XSLTTransform",
     {},
     with(styles,
          {{"in/a.xml", R"(<!DOCTYPE job SYSTEM "http://127.0.0.1:1/job.dtd"><job client="M&uuml;ller" prices="prices.xml"/>)"}}),
     {},
     "Can't parse input XML file '/",
     "job.dtd"},
    {"XsltRefusesEntitiesThatGrowWithoutEnd", // The encoding hides the "<!".
     "XSLTTransform",
     {},
     with(styles,
          {{"in/a.xml", R"(<?xml version="1.0" encoding="UTF-7"?><+ACE-DOCTYPE job [<!ENTITY a ")" + QByteArray(100, 'x') +
                            R"("><!ENTITY b ")" + QByteArray("&a;").repeated(100) + R"("><!ENTITY c ")" +
                            QByteArray("&b;").repeated(100) + R"(">]><job client="&c;" prices="prices.xml"/>)"}}),
     {},
     "Can't parse input XML file '/"},
    {"XsltRefusesJobsThatWouldUseUpTheMemory",
     "XSLTTransform",
     {},
     with(styles, {{"in/a.xml", withDefinitions(QByteArray("<b/>").repeated(20'000))}}),
     {},
     "Can't parse input XML file '/"},
    {"XsltRefusesJobsThatWouldUseUpTheStack",
     "XSLTTransform",
     {},
     {{"my style%20/s.xsl", stylesheet(R"(<xsl:template match="/"><xsl:copy-of select="."/></xsl:template>)")},
      {"in/a.xml", QByteArray("<a>").repeated(100'000) + QByteArray("</a>").repeated(100'000)}},
     {},
     "Can't parse input XML file '/"},
};

// The preference holds for all rows, since each has a server of its own but the same settings. It
// is needed by the row in which Mac type codes give the suffix.
class EachTool : public testing::TestWithParam<ToolCase>, protected FlowBench
{
protected:
    EachTool() : FlowBench({{"MacFileTypes/AddExtension", "Yes"}}) {}
};

class ToolFlow : public testing::Test, protected FlowBench
{
protected:
    void overwriteLastFolder() { setRuleOfLastFolder("Overwrite"); }
    void setRuleOfLastFolder(const QString &rule)
    {
        // The flow has to be built before, because elements are found by their name "Out". Without
        // such an element nothing changes, and no test is told so.
        for (const FlowObject &element : maker.flow().getFlowObjects())
            if (element.getName() == "Out")
                setFields(element, {{"DuplicateLogic", rule}});
    }

    // Another flow takes the jobs out of Out to this folder, in which they may replace each other.
    QString end() const { return server.root() + "/end"; }
    // Replaces start() for tests with two flows. The folder Out is the end of flow 1 and the
    // beginning of flow 2, so jobs pass through it with the names that the first flow gave them.
    // Both flows are stored and named for reactivation before the server starts.
    void startWithNextFlow()
    {
        FlowMaker next("2", "Next");
        const FlowObject last = next.folder("End", end());
        setFields(last, {{"StripUnikName", "Yes"}, {"DuplicateLogic", "Overwrite"}});
        next.connect(next.folder("Out", out()), last);
        ASSERT_TRUE(maker.save(server.dataFolder("flows")) && next.save(server.dataFolder("flows")));
        server.reactivate("1;2");
        ASSERT_TRUE(server.start());
    }
};

// By the rule for equal names in the folder between the two flows.
class NextFlow : public ToolFlow, public testing::WithParamInterface<const char *>
{
};

} // namespace

// Runs a row from its files to its result: the flow is built, the files are laid out, and only
// then does the server start. The row's problem and results choose what is waited for.
TEST_P(EachTool, HandsItsResultOnOrFailsTheJob)
{
    const ToolCase &row = GetParam();
    const FlowObject tool = build(row.type, row.fields);
    if (tool.is(ElementType::XSLTTransform))
        setFields(tool, {{"XSLTStylesheet", server.root() + "/my style%20/s.xsl"}, {"FileType", "txt"}});
    // The server isn't running yet, so it can't take a folder or a file whose companion is still
    // to be written.
    for (const auto &[path, content] : row.files.asKeyValueRange())
        writeFile(server.root() + '/' + path, content);
    start();

    if (!row.problem.isEmpty()) {
        const QString message = dashboardItem().attribute("Message");
        EXPECT_TRUE(message.contains(row.problem)) << message;
        EXPECT_TRUE(waitFor([&] { return server.logHolds(row.logged); }));
        // This comes after the waits, when the job has already failed; before that an empty folder
        // would prove nothing.
        EXPECT_EQ(results(), QStringList());
    } else if (row.results.isEmpty()) {
        EXPECT_TRUE(waitFor([&] { return results().size() == 1; }));
    } else {
        expectResults(row.results.keys());
    }
    for (const auto &[path, content] : row.results.asKeyValueRange())
        EXPECT_TRUE(content.isEmpty() || contentOf(out() + '/' + path) == content) << path;
    // A job has to leave the input folder in either case, whether it was handed on or failed.
    // Otherwise it would be taken again.
    EXPECT_TRUE(waitFor([&] { return QDir(in()).isEmpty(); }));
}

// The name of the row becomes the name of the test, so it has to be unique and may hold letters
// and digits only.
INSTANTIATE_TEST_SUITE_P(Tools, EachTool, testing::ValuesIn(toolCases), [](const auto &info) { return info.param.name; });

TEST_F(ToolFlow, CompressProtectsWithThePassword)
{
    build("Compress", {{"UsePassword", "Yes"}, {"Password", "geheim"}});
    writeFile(in() + "/a.txt", "packed");
    start();
    expectResults({"a.txt.zip"});
    // The attempt without the password comes first, when no a.txt lies there that could make the
    // content look right.
    EXPECT_FALSE(ZipHelper::extractFiles(out() + "/a.txt.zip", out()));
    EXPECT_TRUE(ZipHelper::extractFiles(out() + "/a.txt.zip", out(), "geheim"));
    EXPECT_EQ(contentOf(out() + "/a.txt"), "packed");
}

TEST_F(ToolFlow, CompressFailsAJobWithALinkAndNamesIt)
{
    build("Compress");
    writeFile(in() + "/job/a.txt");
    // The link leads to a file within the job, so even a harmless target is refused. The message
    // has to name the link, not the file behind it.
    ASSERT_TRUE(QFile::link("a.txt", in() + "/job/font.otf"));
    start();
    const QString message = dashboardItem().attribute("Message");
    EXPECT_TRUE(message.endsWith("job/font.otf' is a link")) << message;
    EXPECT_EQ(problemFiles().size(), 1);
}

TEST_F(ToolFlow, XsltDoesNotTakeTheJobForAMissingStylesheet)
{
    // A script that throws gives the property no value. The message has to name the property; it
    // may not complain of the job's own file, as would happen if the empty path were filled with
    // it.
    const QString failing = XMLValueProcessor::generateXMLValue("scriptexp", QStringList("throw 'no customer'"));
    setFields(build("XSLTTransform"), {{"XSLTStylesheet", failing}});
    writeFile(in() + "/a.xml", "<job/>");
    start();
    EXPECT_EQ(dashboardItem().attribute("Message"), "Property 'XSLTStylesheet' is empty for this job");
}

TEST_F(ToolFlow, XsltGivesAJobNoFileThatItsOwnCatalogNames)
{
    const FlowObject tool = build("XSLTTransform");
    setFields(tool, {{"XSLTStylesheet", server.root() + "/styles/s.xsl"}, {"FileType", "txt"}});
    const QByteArray root = "file://" + QFile::encodeName(server.root());
    const QByteArray allowed = root + "/styles/empty.dtd?"; // Jobs may read the file, but none has this name on disk.
    const auto entry = [&](const char *query, const char *file) {
        return "<system systemId='" + allowed + query + "' uri='" + root + file + "'/>";
    };
    writeFile(server.root() + "/styles/s.xsl", stylesheet(printing("/job")));
    writeFile(server.root() + "/styles/empty.dtd", "");
    writeFile(server.root() + "/other/order.txt", "42");
    // If the job's catalog were used, the document type would lead to this file, its entity
    // "order" to /other/order.txt, and &x; would become 42. The server has to fail the job
    // instead, since none of the names with "?" exists on disk.
    writeFile(server.root() + "/own/job.dtd", "<!ENTITY % order SYSTEM '" + allowed + "order'><!ENTITY x '%order;'>");
    writeFile(server.root() + "/own/catalog.xml", "<catalog xmlns='urn:oasis:names:tc:entity:xmlns:xml:catalog'>" +
                                                      entry("dtd", "/own/job.dtd") + entry("order", "/other/order.txt") +
                                                      "</catalog>");
    writeFile(in() + "/a.xml", "<?oasis-xml-catalog catalog='" + root + "/own/catalog.xml'?><!DOCTYPE job SYSTEM '" + allowed +
                                   "dtd'><job>&x;</job>");
    start();
    const QString message = dashboardItem().attribute("Message");
    EXPECT_TRUE(message.startsWith("Can't parse input XML file")) << message;
}

TEST_F(ToolFlow, XsltReadsNothingBehindALinkThatAnybodyMayHaveMade)
{
    const FlowObject tool = build("XSLTTransform");
    setFields(tool, {{"XSLTStylesheet", server.root() + "/styles/s.xsl"}, {"FileType", "txt"}});
    writeFile(server.root() + "/styles/s.xsl", stylesheet(printing("document('prices.xml')")));
    writeFile(server.root() + "/private/prices.xml", "<price>7</price>");
    ASSERT_TRUE(QFile::link("../private/prices.xml", server.root() + "/styles/prices.xml"));
    // With these rights any user could have put the link into the folder. The same link in a
    // folder that only its owner may change isn't tested here.
    ASSERT_EQ(::chmod(QFile::encodeName(server.root() + "/styles"), 0777), 0);
    writeFile(in() + "/a.xml", "<job/>");
    start();
    EXPECT_TRUE(dashboardItem().attribute("Message").contains("applying stylesheet"));
    EXPECT_TRUE(waitFor([&] { return server.logHolds("a link that may be another user's is not followed"); }));
}

// The tool cuts names at the first point, so three of the flyers all become "Flyer 4.pdf" and both
// pages "page.pdf". The last folder overwrites equal names, yet every job has to arrive, and a
// corrected job may replace only its own predecessor.
TEST_F(ToolFlow, JobsThatDifferOnlyInWhatIsCutOffAllArrive)
{
    build("FileType", {{"FileType", "PDF document (*.pdf)"}});
    overwriteLastFolder();
    // The content is the job's name, so that contents() tells which jobs have arrived whatever
    // their files are called by then.
    for (const char *name :
         {"Flyer 4.12.2026.eps", "Flyer 4.11.2026.eps", "Flyer 4.eps", "page.001", "page.002", "Ad: 4.1.eps", "Ad? 4.1.eps"})
        writeFile(in() + '/' + name, name);
    for (const char *name : {"Order A.Bell/a", "Order A.Cook/b", "Order A/c"})
        writeFile(in() + '/' + name, name);
    // All names are there before the start, so the ten jobs may be worked on at the same time and
    // in any order.
    start();
    ASSERT_TRUE(waitFor([&] { return results().size() == 10; })) << results().join('|');
    EXPECT_TRUE(QFile::exists(out() + "/Flyer 4.pdf"));

    writeFile(in() + "/Flyer 4.11.2026.eps", "corrected");
    // Still ten texts: "corrected" stands in place of "Flyer 4.11.2026.eps", and the other flyers
    // are untouched. The list is sorted by character codes, so capitals come before small letters.
    const QStringList wanted{"Ad: 4.1.eps",    "Ad? 4.1.eps", "Flyer 4.12.2026.eps", "Flyer 4.eps", "Order A.Bell/a",
                             "Order A.Cook/b", "Order A/c",   "corrected",           "page.001",    "page.002"};
    EXPECT_TRUE(waitFor([&] { return contents() == wanted; })) << contents().join('|');
}

// Orders have a "print.pdf" in each of their folders.
TEST_F(ToolFlow, PartsOfOneJobDoNotReplaceEachOther)
{
    // Two dismantlers follow each other: the first splits the order into its folders, the second
    // these into files. By then all three files are called "print.pdf", and only their way tells
    // them apart.
    const FlowObject folders = maker.element("JobDismantler", "Folders");
    const FlowObject files = maker.element("JobDismantler", "Files");
    const FlowObject end = maker.folder("Out", out());
    setFields(end, {{"StripUnikName", "Yes"}, {"DuplicateLogic", "Overwrite"}});
    maker.connect(maker.folder("In", in()), folders);
    maker.connect(folders, files);
    maker.connect(files, end);
    start();
    // The second round sends the same order with other contents. Three texts must remain, each
    // replaced by its own successor; six would mean that parts were taken for new jobs, fewer that
    // they replaced each other.
    for (const QString version : {"", " corrected"}) {
        QStringList wanted;
        for (const QString part : {"back", "front", "inside"}) {
            writeFile(server.root() + "/order/" + part + "/print.pdf", (part + version).toUtf8());
            wanted << part + version;
        }
        // Renaming lets the order appear in the input folder with all its parts at once.
        ASSERT_TRUE(QDir().rename(server.root() + "/order", in() + "/order"));
        EXPECT_TRUE(waitFor([&] { return contents() == wanted; })) << contents().join('|');
    }
    EXPECT_TRUE(QFile::exists(out() + "/print.pdf"));

    // A part that is sent alone has to find the place that it had as part of the whole order, and
    // leave the other two alone.
    writeFile(in() + "/order/inside/print.pdf", "inside alone");
    const QStringList wanted{"back corrected", "front corrected", "inside alone"};
    EXPECT_TRUE(waitFor([&] { return contents() == wanted; })) << contents().join('|');
}

// A Mac's "Flyer 12/26.pdf" is "Flyer 12:26.pdf" here.
TEST_F(ToolFlow, ACharacterThatNoNameMayHoldAddsAChecksumOnlyBesideAnotherJob)
{
    build("Uncompress");
    overwriteLastFolder();
    start();
    // Sends a job and waits until its content lies at the given place. The content differs in each
    // call, so an older file at the same place isn't taken for the new one.
    const auto arrives = [&](const QString &name, const QByteArray &content, const QString &place) {
        writeFile(in() + '/' + name, content);
        return waitFor([&] { return contentOf(out() + '/' + place) == content; });
    };
    EXPECT_TRUE(arrives("Flyer 12:26.pdf", "slash", "Flyer 12_26.pdf"));
    EXPECT_TRUE(arrives("Flyer 12_26.pdf", "line", "Flyer 12_26~00C91F26.pdf"));
    // The names must not depend on which job came last. The first keeps the plain name and the
    // second its checksum, so each corrected job replaces its own file and two files remain.
    EXPECT_TRUE(arrives("Flyer 12:26.pdf", "corrected slash", "Flyer 12_26.pdf"));
    EXPECT_TRUE(arrives("Flyer 12_26.pdf", "corrected line", "Flyer 12_26~00C91F26.pdf"));
    EXPECT_EQ(results().size(), 2);
}

TEST_F(ToolFlow, JobsWhoseNamesTheServerHasToChangeAllArriveAtTheEndOfTheNextFlow)
{
    build("Uncompress");
    startWithNextFlow();
    // An archive may hold what no folder would give to a flow.
    const QMap<QString, QString> names{{".pdf", "_.pdf"},
                                       {"b.part", "b.part_"},
                                       {"Thumbs.db", "_Thumbs.db"},
                                       {"Flyer 12:26.pdf", "Flyer 12_26.pdf"},
                                       {"Flyer 12_26.pdf", "Flyer 12_26~00C91F26.pdf"}};
    // The map goes through its keys in order, and ":" comes before "_". So "Flyer 12:26.pdf"
    // arrives first and takes the plain name, and "Flyer 12_26.pdf" is the one that needs a
    // checksum.
    for (const auto &[name, last] : names.asKeyValueRange()) {
        writeFile(server.root() + "/job", name.toUtf8());
        // The file on disk is always "job"; only innerName gives the difficult name, which is also
        // the content by which the result is known.
        ASSERT_TRUE(ZipHelper::compressItem(server.root() + "/job", server.root() + "/job.zip", {.innerName = name}));
        // The archive is made outside the input folder and moved there when it is complete.
        ASSERT_TRUE(QFile::rename(server.root() + "/job.zip", in() + "/job.zip"));
        EXPECT_TRUE(waitFor([&] { return contentOf(end() + '/' + last) == name; })) << name;
    }
}

// Sends the same order four times through two flows, whatever rule the folder between them has for
// equal names. At the end there have to be three files, each with the newest version of its own
// part.
TEST_P(NextFlow, KeepsThePartsOfOneJobApart)
{
    build("JobDismantler", {{"SubfolderLevels", "2"}});
    setRuleOfLastFolder(GetParam());
    startWithNextFlow();
    const auto found = [&] { return FileHandler::getFileList(end()); };
    // This does more than look: each call also retries the failed jobs on the dashboard. It hides
    // the method of the same name, which would read the folder between the flows.
    const auto contents = [&] {
        // With "Fail", the others are problem jobs until the one before them has gone on.
        for (const XmlNode &failed : dashboard().children)
            retry(failed.attribute("ID"));
        QStringList texts;
        for (const QString &file : found())
            texts << contentOf(end() + '/' + file);
        texts.sort();
        return texts;
    };
    // The parts come in any sequence, and each time another one may be first.
    for (const QString version : {"1", "2", "3", "4"}) {
        // The words are in alphabetical order, so the list equals the sorted texts without being
        // sorted itself.
        const QStringList parts{"back " + version, "front " + version, "inside " + version};
        for (const QString &part : parts)
            writeFile(server.root() + "/order/" + part.section(' ', 0, 0) + "/print.pdf", part.toLatin1());
        ASSERT_TRUE(QDir().rename(server.root() + "/order", in() + "/order"));
        EXPECT_TRUE(waitFor([&] { return contents() == parts; })) << contents().join('|');
    }
    // The last file is one with a changed name if any has one. It is sent back under just this
    // name, so the server has to see that it belongs to the same part and not add a fourth file.
    const QString last = found().last();
    QFile corrected(end() + '/' + last);
    ASSERT_TRUE(corrected.open(QIODevice::Append) && corrected.write(" by hand") > 0);
    corrected.close();
    ASSERT_TRUE(corrected.rename(in() + '/' + last));
    EXPECT_TRUE(waitFor([&] { return found().size() == 3 && contents().join('|').contains("by hand"); })) << found().join('|');

    writeFile(in() + "/order/tomorrow/print.pdf", "tomorrow");
    // A new part takes the plain name "print.pdf" and so replaces the part that had it. The count
    // stays at three.
    EXPECT_TRUE(waitFor([&] { return contentOf(end() + "/print.pdf") == "tomorrow"; })) << "another order replaces it";
    EXPECT_EQ(found().size(), 3);
}

INSTANTIATE_TEST_SUITE_P(Rules, NextFlow, testing::Values("Overwrite", "Keep unique name", "Fail"));

// Two ways lead to the same folder. The first job is held on the slow one while a corrected job of
// the same name passes on the fast one. When the first is let go after a restart, it is the older
// job, so it may not replace the corrected file and arrives as "order2.pdf".
TEST_F(ToolFlow, AJobThatWasOvertakenDoesNotReplaceTheLaterOneAtTheEndOfTheNextFlow)
{
    const FlowObject last = maker.folder("Out", out());
    setFields(last, {{"StripUnikName", "Yes"}, {"DuplicateLogic", "Overwrite"}});
    setFields(maker.connect(maker.folder("In", in()), last), {{"Name", "Slow"}, {"Hold", "Yes"}});
    maker.connect(maker.folder("Fast", server.root() + "/fast"), last);
    startWithNextFlow();
    writeFile(in() + "/order.pdf", "first");
    // Once the file has left the input folder, the server has taken it, and the order of the two
    // jobs is settled.
    ASSERT_TRUE(waitFor([&] { return !QFile::exists(in() + "/order.pdf"); }));
    writeFile(server.root() + "/fast/order.pdf", "corrected");
    ASSERT_TRUE(waitFor([&] { return contentOf(end() + "/order.pdf") == "corrected"; }));
    ASSERT_TRUE(server.stop());
    // The server is stopped first, so that it doesn't work with the flow while its file is
    // changed.
    ASSERT_TRUE(changeStoredFlow(server.dataFolder("flows") + "/Flow_1.xml", "Slow", {{"Hold", "No"}}));
    server.reactivate("1;2");
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(waitFor([&] { return contentOf(end() + "/order2.pdf") == "first"; }));
    EXPECT_EQ(contentOf(end() + "/order.pdf"), "corrected");
}

// Both flyers become "Flyer 4.pdf" and are only then packed. The difference is lost to the eye in
// the first step, so the server has to carry it along to the archive, where the second gets a
// checksum.
TEST_F(ToolFlow, JobsThatDifferOnlyInWhatIsCutOffAllArriveWhenTheyArePackedLater)
{
    const FlowObject type = maker.element("FileType", "Type");
    const FlowObject between = maker.folder("Between", server.root() + "/between");
    const FlowObject compress = maker.element("Compress", "Compress");
    const FlowObject end = maker.folder("Out", out());
    setFields(type, {{"FileType", "PDF document (*.pdf)"}});
    setFields(end, {{"StripUnikName", "Yes"}, {"DuplicateLogic", "Overwrite"}});
    maker.connect(maker.folder("In", in()), type);
    maker.connect(type, between, "Move");
    maker.connect(between, compress);
    maker.connect(compress, end, "Move");
    writeFile(in() + "/Flyer 4.11.eps", "first");
    start();
    // The first has to arrive before the second is written; otherwise either could get the plain
    // name.
    expectResults({"Flyer 4.pdf.zip"});
    writeFile(in() + "/Flyer 4.12.eps", "second");
    expectResults({"Flyer 4.pdf.zip", "Flyer 4.pdf~76A45822.zip"});
}

// A missing target folder is no fault of the job. It has to wait with an entry on the dashboard,
// its file may not go to the problem jobs, and a retry has to finish it once the folder is back.
TEST_F(ToolFlow, AJobOfFileTypeWaitsWhileTheFolderBehindItIsAway)
{
    build("FileType", {{"FileType", "PDF document (*.pdf)"}});
    start();
    ASSERT_TRUE(waitFor([&] { return server.logHolds("Flow '%1' was activated"); }));
    ASSERT_TRUE(QDir().rename(out(), out() + " is away"));
    writeFile(in() + "/a.eps");
    XmlNode item;
    // The check of folders may have named it first.
    EXPECT_TRUE(waitFor([&] {
        for (const XmlNode &each : dashboard().children)
            if (each.attribute("Message").contains("can't access target folder"))
                item = each;
        return !item.name.isEmpty();
    }));
    EXPECT_TRUE(problemFiles().isEmpty());
    ASSERT_TRUE(QDir().rename(out() + " is away", out()));
    // The first id belongs to no job. The answer has to be that not all were known, but the real
    // one is retried all the same.
    const std::vector<std::string> anotherAndThis{"Process_1_999", item.attribute("ID").toStdString()};
    bool areBothKnown = true;
    Designer{server}(ostrelservice::soap_call_ostrelservice__RetryDashboardItems, anotherAndThis, areBothKnown);
    EXPECT_FALSE(areBothKnown);
    expectResults({"a.pdf"});
}

TEST_F(ToolFlow, AnArchiveHierarchyDirectlyBehindAToolMakesItsSubfolders)
{
    const FlowObject input = maker.element("SubmitHierarchy", "In", in());
    const FlowObject compress = maker.element("Compress", "Compress");
    // Both files are called "cover.pdf", so only the attached hierarchy can tell them apart.
    // Compress has to pass it on, or the archive could not make "Acme" and "Brown".
    setFields(input, {{"SubfolderLevels", "1"}, {"AttachHierarchyInfo", "Yes"}});
    maker.connect(input, compress);
    maker.connect(compress, maker.element("ArchiveHierarchy", "Archive", out()), "Move");
    writeFile(in() + "/Acme/cover.pdf");
    writeFile(in() + "/Brown/cover.pdf");
    start();
    expectResults({"Acme/cover.pdf.zip", "Brown/cover.pdf.zip"});
}

// The date in an archive's name makes no new job of the file in it: "Ads.pdf" from the 30th
// replaces that of the 29th. Where the names of the archives lose their dates only through the
// server, the two orders both stay.
TEST_F(ToolFlow, AFileOutOfADatedArchiveReplacesYesterdays)
{
    build("Uncompress");
    overwriteLastFolder();
    start();
    for (const QString day : {"29", "30"}) {
        writeFile(server.root() + "/Ads.pdf", day.toLatin1());
        ASSERT_TRUE(ZipHelper::compressItem(server.root() + "/Ads.pdf", in() + "/Ads.202612" + day + ".zip"));
        EXPECT_TRUE(waitFor([&] { return contentOf(out() + "/Ads.pdf") == day; }));
    }
    expectResults({"Ads.pdf"});

    writeFile(server.root() + "/Ads/a");
    writeFile(server.root() + "/Ads/b");
    for (const QString day : {"29", "30"})
        ASSERT_TRUE(ZipHelper::compressFolderContents(server.root() + "/Ads", in() + "/Order.202612" + day + ".zip"));
    // Five are the one "Ads.pdf" and the files "a" and "b" of each of the two orders.
    EXPECT_TRUE(waitFor([&] { return results().size() == 5; })) << "only we have named the two orders alike";
}

TEST_F(ToolFlow, UncompressDropsRedundantFolders)
{
    // "outer" holds nothing but "inner" and is dropped. "inner" holds two files, so it still says
    // something and stays.
    build("Uncompress", {{"RemoveRedundantFolders", "Yes"}});
    writeFile(server.root() + "/outer/inner/b.txt");
    writeFile(server.root() + "/outer/inner/c.txt");
    ASSERT_TRUE(ZipHelper::compressItem(server.root() + "/outer", in() + "/b.zip"));
    start();
    expectResults({"inner/b.txt", "inner/c.txt"});
}

TEST_F(ToolFlow, UncompressSaysWhyItFails)
{
    // The same word is the password of the archive and the text of the script, which fails because
    // no such variable exists. A message that quoted the script would thus give the password away.
    build("Uncompress", {{"Passwords", XMLValueProcessor::generateXMLValue("scriptexp", QStringList("geheim"))}});
    writeFile(server.root() + "/a.txt");
    ASSERT_TRUE(ZipHelper::compressItem(server.root() + "/a.txt", in() + "/a.zip", {.password = "geheim"}));
    start();
    const QString message = dashboardItem().attribute("Message");
    EXPECT_TRUE(message.startsWith("The archive is protected")) << message;
    EXPECT_TRUE(waitFor([&] { return server.logHolds("The archive is protected"); }));
    EXPECT_FALSE(server.logHolds("geheim")) << "the expression is no valid one, but may be the password";
}

TEST_F(ToolFlow, UncompressDoesNotCallAnArchiveDamagedThatItMayNotRead)
{
    // This comes before the start and is needed when root runs the tests, since root may read a
    // file without any permissions.
    server.obeyFilePermissions();
    build("Uncompress");
    writeFile(in() + "/a.zip");
    ASSERT_TRUE(QFile::setPermissions(in() + "/a.zip", {}));
    start();
    EXPECT_EQ(dashboardItem().attribute("Message"), "The archive can't be unpacked: Permission denied");
}

TEST_F(ToolFlow, UncompressTakesThePasswordsFromAnExpression)
{
    // The archive is called "geheim.zip", so the script gives "old" and "geheim". The first is
    // wrong, and the tool has to go on to the second.
    const QString passwords = XMLValueProcessor::generateXMLValue("scriptexp", QStringList("['old', job.getNameProper()]"));
    build("Uncompress", {{"Passwords", passwords}});
    writeFile(server.root() + "/a.txt");
    ASSERT_TRUE(ZipHelper::compressItem(server.root() + "/a.txt", in() + "/geheim.zip", {.password = "geheim"}));
    start();
    expectResults({"a.txt"});
}

TEST_F(ToolFlow, DismantlerKeepsNamesThatAreNotUtf8)
{
    build("JobDismantler", {{"SubfolderLevels", "2"}});
    // The byte FC is "ü" in Latin-1 but isn't valid UTF-8, so these names are written through the
    // standard library, as a QString would not keep the byte. Converted, both files are called
    // "Broschüre.pdf", and one has to get a number.
    const std::filesystem::path folder = diskPath(in()) / "job" / "Entw\xFCrfe";
    std::filesystem::create_directories(folder);
    std::ofstream(folder / "Brosch\xFCre.pdf") << "Latin-1";
    std::ofstream(folder / "Broschüre.pdf") << "UTF-8";
    start();
    expectResults({"Broschüre-2.pdf", "Broschüre.pdf"});
}

TEST_F(ToolFlow, DismantlerAttachesItsNameAndTheMailEntriesForAllJobsAndForItsJob)
{
    const auto mails = XMLValueProcessor::generateXMLValue(
        "mapeinfoedit", QList<EmailInfo>{{{"all@x"}, {}, false, "<all>"}, {{"ads@x"}, {}, false, "Ads"}});
    build("JobDismantler",
          {{"EmailInfo", mails}, {"Name", "A4/A5"}, {"AttachHierarchyInfo", "Yes"}, {"IncludeDismantlerName", "Yes"}});
    writeFile(in() + "/Ads/a.txt");
    start();
    expectResults({"a.txt"});
    const QString tickets = server.dataFolder("tickets");
    // All three have to be in the same ticket: the address for all jobs, the one for "Ads", and
    // the dismantler's name, whose "/" became "_" because it would otherwise make two folders.
    const auto isWanted = [&](const QString &file) {
        const QByteArray ticket = contentOf(tickets + '/' + file);
        return ticket.contains("all@x") && ticket.contains("ads@x") && ticket.contains("/A4_A5");
    };
    // It gets another place once its job has arrived, maybe just now.
    EXPECT_TRUE(waitFor([&] { return std::ranges::any_of(FileHandler::getFileList(tickets), isWanted); }));
}

TEST_F(ToolFlow, DismantlerFailsAJobWithAClosedFolder)
{
    server.obeyFilePermissions();
    build("JobDismantler", {{"SubfolderLevels", "2"}});
    writeFile(in() + "/job/a.txt");
    writeFile(in() + "/job/closed/b.txt");
    QFile::setPermissions(in() + "/job/closed", {});
    start();
    const XmlNode problem = dashboardItem();
    // The folder is opened again where the failed job now lies. Without this the test could
    // neither count the two files nor remove them at the end.
    QFile::setPermissions(problem.attribute("PathInProblemJobsFolder") + "/closed", QFile::permissions(in()));
    EXPECT_TRUE(problem.attribute("Message").endsWith("closed'")) << problem.attribute("Message");
    EXPECT_EQ(problemFiles().size(), 2);
}

TEST_F(ToolFlow, DismantlerFailsAJobWhoseContentIsHidden)
{
    build("JobDismantler");
    writeFile(server.root() + "/job/.store/1.pdf");
    writeFile(server.root() + "/job/a.pdf");
    // This link leads to a file that is visible in the job, so nothing would be lost by it. Only
    // "b.pdf", whose data lie in a hidden folder, has to fail the job.
    ASSERT_TRUE(QFile::link("./a.pdf", server.root() + "/job/also a.pdf"));
    ASSERT_TRUE(QFile::link(".store/1.pdf", server.root() + "/job/b.pdf"));
    // The job is put together elsewhere, because the order of files and links would otherwise
    // matter to a server that may already look.
    ASSERT_TRUE(QDir().rename(server.root() + "/job", in() + "/job"));
    start();
    const XmlNode problem = dashboardItem();
    EXPECT_TRUE(problem.attribute("Message").endsWith("b.pdf'")) << problem.attribute("Message");
    EXPECT_TRUE(QFile::exists(problem.attribute("PathInProblemJobsFolder") + "/b.pdf")) << "with what it leads to";
}

TEST_F(ToolFlow, DismantlerLeavesOutALinkToTheJobItself)
{
    build("JobDismantler");
    writeFile(server.root() + "/job/a.pdf");
    // A walk that followed this link would find the job within itself again and again. The link
    // has to be left out without failing the job.
    ASSERT_TRUE(QFile::link(".", server.root() + "/job/self"));
    ASSERT_TRUE(QDir().rename(server.root() + "/job", in() + "/job"));
    start();
    expectResults({"a.pdf"});
}

TEST_F(ToolFlow, ManySmallFilesArePackedQuickly)
{
    build("Compress");
    const QString order = server.root() + "/order";
    for (int number = 0; number < 4000; ++number)
        writeFile(order + '/' + QString::number(number));
    start();
    ASSERT_TRUE(waitFor([&] { return server.answers(); }));
    // The processor time for the start serves as the measure, so that the limit of twenty times as
    // much suits slow and fast machines alike. The files are packed after it has been read.
    const double forTheStart = server.processorSeconds();
    ASSERT_TRUE(QDir().rename(order, in() + "/order"));
    expectResults({"order.zip"});
    EXPECT_LT(server.processorSeconds(), 20 * forTheStart);
}

TEST_F(ToolFlow, RecycleBinKeepsItsNumberOfJobsAndAllThatOthersHaveThere)
{
    build("RecycleBin", {{"SaveNrOfJobs", "1"}, {"SaveHoursOfJobs", "24"}});
    // This file has a name such as the server gives to its jobs, but the bin didn't put it there.
    // It must stay although the bin keeps only one job.
    const QString archived = JobName::make(JobName::prefixFor(12345), "archived.txt");
    writeFile(out() + "/letter.txt");
    writeFile(out() + '/' + archived);
    const auto keepsOnly = [&](const QString &name) {
        // Three files are the letter, the archived file and the one job that the bin may keep. The
        // empty input folder shows that the new job has been taken.
        return QDir(in()).isEmpty() && results().size() == 3 && results().join(' ').contains(name);
    };
    writeFile(in() + "/one.txt");
    start();
    EXPECT_TRUE(waitFor([&] { return keepsOnly("one.txt"); })) << results().join(' ');
    // After the restart the bin has to know its own job again, or "one.txt" would stay beside
    // "two.txt".
    server.kill();
    ASSERT_TRUE(server.start());
    writeFile(in() + "/two.txt");
    EXPECT_TRUE(waitFor([&] { return keepsOnly("two.txt"); })) << results().join(' ');
    EXPECT_TRUE(results().contains("letter.txt") && results().contains(archived));
}

using StoppedRun = ElementRun;

using AwayShare = ElementRun;

TEST_F(AwayShare, JobsWaitForTheStylesheetOrTemplateOnIt)
{
    const QString share = root.filePath("share");
    const QString list = root.filePath("mounts.list");
    const OstrelSettings settings;
    SilentSites sites;
    XsltTransform transformation(settings);
    MailSend mail(settings, sites);
    for (IDawnlitPlugin *tool : std::initializer_list<IDawnlitPlugin *>{&transformation, &mail}) {
        setFields(addElement(tool->getName()), {{"XSLTStylesheet", share + "/s.xsl"},
                                                {"ToAddresses", "a@x.example"},
                                                {"BodyTemplate", "Fixed file"},
                                                {"TemplateFile", share + "/page.html"}});
        // In the first round the list names the share as a mount, but nothing is mounted there, so
        // the job has to wait. In the second no list is given; the folder then counts as an
        // ordinary one, in which a missing file is an error of the job.
        for (const bool isMounted : {false, true}) {
            writeFile(list, QString("<Mounts><Mount Folder=\"%1\" Point=\"%1\"/></Mounts>").arg(share).toUtf8());
            KnownMounts::open(isMounted ? QString() : list);
            startRun();
            const JobResult result = tool->executeJob(*run);
            EXPECT_EQ(result, isMounted ? JobResult::Discard : JobResult::Hold) << tool->getName();
            EXPECT_TRUE(run->close(result));
        }
    }
}

// A directory without the customer's name is that of all customers.
TEST_F(ElementRun, NothingIsSentWhileAValueForItGetsNoAnswer)
{
    // Each evaluation counts as a lost answer and gives an empty text. An empty text alone would
    // be a valid value, so the tools have to notice the count.
    const FixedEvaluator silent([] {
        platform::countLostAnswer();
        return "";
    });
    const OstrelSettings settings;
    SilentSites sites;
    FTPSend ftp(settings, sites);
    MailSend mail(settings, sites);
    for (const auto &[tool, property] :
         {std::pair<IDawnlitPlugin *, QString>(&ftp, "FTPDirectory"), {&mail, "ToAddresses"}, {&mail, "BodyText"}}) {
        const FlowObject element = addElement(tool->getName());
        setFields(element, {{"FTPServer", "127.0.0.1"}, {"FTPLogin", "anna"}, {"ToAddresses", "a@x.example"}});
        // The property is set last and so replaces the plain address above when it is
        // "ToAddresses" itself. Each round thus has just one value that needs an evaluator.
        setFields(element, {{"BodyTemplate", "Built-in"}, {property, "/customers/[Metadata.Text]"}});
        element.getField(property).setProperty("Subtype", "sltextwithvar");
        startRun();
        EXPECT_EQ(tool->executeJob(*run), JobResult::Hold) << tool->getName();
        EXPECT_TRUE(run->log().lastRecord().text.contains("has not answered")) << run->log().lastRecord().text;
        // The run ends before the next element is added.
        run.reset();
    }
}

// Customers fill in some of the values.
TEST_F(ElementRun, NoValueChoosesAnotherCustomersStylesheetOrTemplate)
{
    // The fixed part of the path is "/styles/", but the value climbs out of it and ends in "/other
    // customer/offer". The job has to be discarded with the text for this case, not with one about
    // a missing file.
    const FixedEvaluator upwards([] { return "/styles/../other customer/offer"; });
    const OstrelSettings settings;
    SilentSites sites;
    XsltTransform transformation(settings);
    MailSend mail(settings, sites);
    for (const auto &[tool, property] :
         {std::pair<IDawnlitPlugin *, QString>(&transformation, "XSLTStylesheet"), {&mail, "TemplateFile"}}) {
        const FlowObject element = addElement(tool->getName());
        setFields(element, {{"ToAddresses", "a@x.example"}, {"BodyTemplate", "Fixed file"}, {property, "/styles/[Job.Name]"}});
        element.getField(property).setProperty("Subtype", "sltextwithvar");
        startRun();
        EXPECT_EQ(tool->executeJob(*run), JobResult::Discard) << tool->getName();
        EXPECT_EQ(run->log().lastRecord().text, QLatin1StringView(leadsOutText)) << tool->getName();
        run.reset();
    }
}

// Checks how the places for large and small jobs are shared out. Each job that begins keeps its
// lease until the end of the test, as if it ran on, so every line depends on those before it.
TEST(JobNeeds, LargeJobsHoldUpNeitherSmallOnesNorThoseOfOthers)
{
    if (QThread::idealThreadCount() < 2)
        GTEST_SKIP() << "One core packs only two large jobs at a time.";
    const QTemporaryDir dir;
    writeFile(dir.filePath("small.tif"));
    writeFile(dir.filePath("zeros.tif"));
    // The file has a size of two terabytes but no data, so it takes up hardly any disk.
    ASSERT_TRUE(QFile::resize(dir.filePath("zeros.tif"), 2LL << 40));
    const Compress compress;
    const SettingsValues settings;
    std::vector<Lease> places;
    const auto begins = [&](const char *file, const QString &flowId, const QString &owner) {
        FlowMaker maker(flowId, "Flow");
        IJT job = IJT::createIJT(dir.filePath(file), flowId, "Flow");
        job.setOwner(owner);
        job.setFileIdentity(platform::identityOf(dir.filePath(file)));
        // A refused job leaves an empty lease in the vector, which holds no place and does no harm
        // there.
        return bool(places.emplace_back(Capacity::instance().take(needsOf(job, maker.flow(), compress, settings).all())));
    };
    EXPECT_TRUE(begins("zeros.tif", "1", "1001"));
    // The same owner and flow may not begin a second large job, while other owners still may, and
    // so may a small job of the same owner.
    EXPECT_FALSE(begins("zeros.tif", "1", "1001"));
    EXPECT_TRUE(begins("zeros.tif", "1", "1002"));
    EXPECT_TRUE(begins("zeros.tif", "1", "1003"));
    EXPECT_TRUE(begins("small.tif", "1", "1001"));

    // They may take long, too, as far as one can tell.
    while (begins("small.tif", "1", "1001"))
        continue;
    EXPECT_TRUE(begins("small.tif", "1", "1002"));

    // Counting begins at 3 because the owners 1001, 1002 and 1003 each have a large job at work.
    // Each further one gets a flow of its own. On eight cores the loop has to stop at 16; 200 only
    // keeps it from running on for ever.
    int large = 3;
    while (large < 200 && begins("zeros.tif", QString::number(large), "1001"))
        ++large;
    EXPECT_EQ(large, 2 * QThread::idealThreadCount()) << "more at once would all run out of time";
    EXPECT_TRUE(begins("small.tif", "200", "1001"));
}

TEST(JobNeeds, AJobThatKeepsAnApplicationBusyHoldsUpNoOtherOwners)
{
    class Application : public BuiltInTool
    {
    public:
        // Without a number the application takes one job at a time, as a program with a single
        // window does.
        explicit Application(const char *name, int atOnce = 1) : BuiltInTool(name, name, TaskCategory::ExternalProcess, atOnce) {}

    protected:
        JobResult executeJobImpl(JobRun &) override { return JobResult::Finalize; }
    };
    const Application converter("Converter");
    const Application printer("Printer");
    const Application preflight("Preflight");
    SettingsValues settings;
    FlowMaker maker("1", "Flow");
    std::vector<Lease> places;
    const auto begins = [&](const IDawnlitPlugin &application, const QString &owner) {
        IJT job = IJT::createIJT("/in/endless.ps", "1", "Flow");
        job.setOwner(owner);
        return bool(places.emplace_back(Capacity::instance().take(needsOf(job, maker.flow(), application, settings).all())));
    };
    EXPECT_TRUE(begins(converter, "1001"));
    // The printer is free, but this owner already keeps the converter busy. In the next line it is
    // the other way round: the owner has nothing at work, but the converter has.
    EXPECT_FALSE(begins(printer, "1001"));
    EXPECT_FALSE(begins(converter, "1002")) << "it takes one at a time";
    EXPECT_TRUE(begins(printer, "1002"));
    EXPECT_TRUE(begins(preflight, "1003"));

    // With a hundred processes and a tool that sets no limit, one owner may begin many scripts.
    // The loop ends at the owner's limit, and even then the owner can still have a file moved.
    settings.externalProcesses = 100;
    const Application script("Script", Need::all);
    while (begins(script, "1004"))
        continue;
    EXPECT_TRUE(begins(ActionMove(), "1004"));
}

// The copying must not use up the time that the element has for the job.
TEST(JobNeeds, AFolderThatIsToBePackedIsCopiedBeforeItsTurn)
{
    FlowMaker maker("1", "Flow");
    const IJT job = IJT::createIJT("/mnt/share/order", "1", "Flow");
    // True means that the element stays free for other jobs while this one is copied.
    EXPECT_TRUE(leavesElementToOthers(job, maker.element("Compress", "Pack"), Compress()));
}

// The filter reads them, so they are first taken to the disk of the server.
TEST(JobNeeds, ArrivalsThatAreCopiedHoldUpNoOthers)
{
    // /dev/shm is a file system in memory, so bringing a job from there to the disk is a copy and
    // not a mere renaming.
    const QTemporaryDir disk("/dev/shm/nevaro-XXXXXX");
    IJTQueue queue;
    const ActionArrival arrival(queue);
    SettingsValues settings;
    settings.taken = "/";
    FlowMaker maker("1", "Flow");
    const FlowObject in = maker.folder("In", disk.filePath("in"));
    const FlowObject filter = maker.connect(in, maker.folder("Out", disk.filePath("out")));
    // The number of files is known only after the job's folder has been read, which is why such an
    // arrival is copied first.
    setFields(filter, {{"IncludeMask", XMLValueProcessor::generateXMLValue("scriptexp", {"job.getFileCount() > 9"})}});
    std::vector<Lease> places;
    for (int number = 0; number < 10; ++number) {
        IJT job = IJT::createIJT(disk.filePath("in/order"), "1", "Flow");
        job.setNextAction(in.getId(), in.getId(), IJTAction::arrivalType);
        places.push_back(Capacity::instance().take(needsOf(job, maker.flow(), arrival, settings).all()));
        EXPECT_TRUE(places.back());
    }
    // All ten leases are still held, yet the slot for arrivals that need no copy has to be free.
    EXPECT_TRUE(Capacity::instance().isFree(slotFor(arrival.getTaskCategory(), settings)));
}

// The calls to a file server that is gone for good may never end.
TEST(JobNeeds, CopiesThatHangHoldUpNoneOnTheShareThatTakesTheirPlace)
{
    if (!enterMountNamespace())
        GTEST_SKIP() << "This user may not mount file systems.";
    const QTemporaryDir point;
    FlowMaker maker("1", "Flow");
    const FlowObject out = maker.folder("Out", "/out");
    std::vector<Lease> places;
    const auto begins = [&] {
        IJT job = IJT::createIJT(point.filePath("order"), "1", "Flow");
        job.setNextAction(out.getId(), out.getId(), out.getType());
        return bool(places.emplace_back(Capacity::instance().take(needsOf(job, maker.flow(), ActionMove(), {}).all())));
    };
    // Both volumes have the same mount point, and the second is mounted over the first, which
    // stays. The paths of the jobs are therefore equal, and only the mount itself can tell the two
    // shares apart.
    ScratchVolume dead = ScratchVolume::memory(point.path(), "size=1m");
    ScratchVolume replacement = ScratchVolume::memory(point.path(), "size=1m");
    for (ScratchVolume *share : {&dead, &replacement}) {
        if (!share->mount() || !platform::isMountPoint(point.path()))
            GTEST_SKIP() << "This machine can't do it, or an earlier test of this process has opened the list of mounts";
        // Each thread remembers for a moment what is mounted.
        std::thread([&] {
            // For the replacement this holds although all leases of the dead share are still in
            // the vector.
            EXPECT_TRUE(begins());
            while (begins())
                continue;
        }).join();
    }
}

// For each tool the busy owners take places until they are refused, and then owner 1003 has to get
// one. Leases pile up from tool to tool, so a tool that used the places of another would fail here
// too.
TEST(JobNeeds, WhoeverKeepsAToolBusyLeavesAPlaceToOthers)
{
    const OstrelSettings settings;
    IJTQueue queue;
    const ActionMove copy;
    const ActionMove move;
    const ActionArrival arrival(queue);
    const ActionDismantleJob dismantler(settings);
    const XsltTransform transformation(settings);
    FlowMaker maker("1", "Flow");
    std::vector<Lease> places;
    const auto begins = [&](const IDawnlitPlugin &tool, const QString &owner) {
        IJT job = IJT::createIJT("/in/order", "1", "Flow");
        job.setOwner(owner);
        // "copy" and "move" are the same class. Only this flag, set for "copy" alone, makes the
        // job one that writes its data out and so takes long.
        job.setNeedsFlush(&tool == &copy);
        return bool(places.emplace_back(Capacity::instance().take(needsOf(job, maker.flow(), tool, *settings.values()).all())));
    };
    const auto expectPlaceForOthers = [&](const IDawnlitPlugin &tool, const QStringList &busyOwners = {"1001"}) {
        for (const QString &owner : busyOwners) {
            EXPECT_TRUE(begins(tool, owner)) << tool.getName();
            while (begins(tool, owner))
                continue;
        }
        EXPECT_TRUE(begins(tool, "1003")) << tool.getName();
    };
    const QStringList two{"1001", "1002"};
    expectPlaceForOthers(copy, two);
    expectPlaceForOthers(dismantler, two);
    if (QThread::idealThreadCount() > 1) // Two owners keep a single core busy.
        expectPlaceForOthers(transformation, two);
    EXPECT_TRUE(Capacity::instance().isFree(slotFor(TaskCategory::ShortProcess, *settings.values()))) << "for arrivals";
    // The long jobs let go of their places, so the two checks that follow start from an empty
    // state and with one busy owner.
    places.clear();
    // Their filters and fields may have to measure huge files.
    expectPlaceForOthers(arrival);
    expectPlaceForOthers(move);
}

TEST(JobNeeds, LargeJobsOfOneOwnerLeaveAConnectionOfTheirSiteToOthers)
{
    const QTemporaryDir dir;
    writeFile(dir.filePath("film.mov"));
    ASSERT_TRUE(QFile::resize(dir.filePath("film.mov"), 2LL << 40));
    writeFile(dir.filePath("proof.pdf"));
    // This number holds for the whole process, so it is set to 0 again at the end for the tests
    // that follow.
    setMostFtpConnections(2);
    const OstrelSettings settings;
    SilentSites sites;
    const FTPSend send(settings, sites);
    FlowMaker maker("1", "Flow");
    const FlowObject element = maker.element("FTPSend", "Press");
    setFields(element, {{"FTPServer", "press.example"}});
    std::vector<Lease> places;
    const auto begins = [&](const char *file) {
        IJT job = IJT::createIJT("/mnt/share/" + QString(file), "1", "Flow"); // It may be silent, so nobody asks it.
        // The identity is taken from the file in the temporary folder, so the size is known
        // although the job's path leads nowhere.
        job.setFileIdentity(platform::identityOf(dir.filePath(file)));
        job.setNextAction(element.getId(), element.getId(), element.getType());
        return bool(places.emplace_back(Capacity::instance().take(needsOf(job, maker.flow(), send, *settings.values()).all())));
    };
    EXPECT_TRUE(begins("film.mov"));
    // One connection is still free, but a large job may not take the last one. The small one gets
    // it in the next line, and with both in use even a small job is refused.
    EXPECT_FALSE(begins("film.mov"));
    EXPECT_TRUE(begins("proof.pdf"));
    EXPECT_FALSE(begins("proof.pdf"));
    setMostFtpConnections(0);
}

// That may take minutes, and the dispatcher serves all flows.
TEST(JobNeeds, NoJobIsReadForTheNameOfItsServer)
{
    const OstrelSettings settings;
    SilentSites sites;
    const FTPSend send(settings, sites);
    FlowMaker maker("1", "Flow");
    const FlowObject element = maker.element("FTPSend", "Press");
    // The server's name depends on what is written in the file. Reading it just to learn which
    // site the job needs would be too slow here, so the tool has to name no needs at all.
    setFields(element, {{"FTPServer", "[IPTC.City].example"}});
    element.getField("FTPServer").setProperty("Subtype", "sltextwithvar");
    const IJT job = IJT::createIJT("/in/proof.pdf", "1", "Flow");
    EXPECT_TRUE(send.needs(element, &job).isEmpty());
}

// Their paths are those on the site.
TEST(JobNeeds, SmallDownloadsGetThePlacesForSmallJobs)
{
    const OstrelSettings settings;
    SilentSites sites;
    const FTPReceive receive(settings, sites, [](const QString &, const QString &) { return nullptr; });
    FlowMaker maker("1", "Flow");
    const IJT job = IJT::createIJT("/in/proof.pdf", "1", "Flow");
    std::vector<Lease> places;
    // Places are taken until none is left. The path "/in/proof.pdf" doesn't exist on this machine,
    // and a download whose size were taken as unknown and large would get fewer places than there
    // are.
    while (Lease place = Capacity::instance().take(needsOf(job, maker.flow(), receive, *settings.values()).all()))
        places.push_back(std::move(place));
    EXPECT_EQ(places.size(), slotFor(TaskCategory::FileTransfer, *settings.values()).places);
}

TEST(JobNeeds, AMailServerLeavesAPlaceToOthersAndMailsLeaveATransferToFiles)
{
    const SettingsValues settings;
    const Need transfer = slotFor(TaskCategory::FileTransfer, settings);
    std::vector<Lease> mails;
    const auto takeAll = [&](const QString &server) {
        const size_t before = mails.size();
        // Each mail takes a place at its server and one among the transfers, both or neither. The
        // loop ends when either is used up.
        while (Lease mail = Capacity::instance().take(placesForMail(settings, server) << transfer))
            mails.push_back(std::move(mail));
        return mails.size() - before;
    };
    // The slow server may not take everything that mails have: one place has to be left for the
    // other server. After both, a transfer is still free for files.
    EXPECT_EQ(takeAll("slow.example"), settings.fileTransfers);
    EXPECT_EQ(takeAll("other.example"), 1);
    EXPECT_TRUE(Capacity::instance().isFree(transfer));
}

TEST_F(StoppedRun, UncompressBlamesNoArchiveForIt)
{
    addElement("Uncompress");
    const QString archive = root.filePath("a.zip");
    ASSERT_TRUE(ZipHelper::compressItem(write(root.filePath("a.txt"), "text"), archive));
    // The run has an hour, so the abort can't be taken for the end of its time. It comes before
    // the tool begins, and the tool has to give Suspend instead of calling the archive damaged.
    startRun(archive, in.getFolderPath(), std::chrono::hours(1));
    run->abort();
    EXPECT_EQ(UnCompress().executeJob(*run), JobResult::Suspend);
}

TEST_F(StoppedRun, CompressEndsWhateverTheSizeOfItsJob)
{
    constexpr qint64 terabyte = 1ll << 40;
    addElement("Compress");
    const QString poster = write(root.filePath("poster.tif"), "II*");
    // A file of a terabyte without data. If the tool looked for the abort only after packing, the
    // test would hardly end.
    ASSERT_TRUE(QFile::resize(poster, terabyte));
    startRun(poster, in.getFolderPath(), std::chrono::hours(1));
    run->abort();
    EXPECT_EQ(Compress().executeJob(*run), JobResult::Suspend);
}

TEST_F(StoppedRun, XsltTransformEndsHoweverLongItsStylesheetTakes)
{
    // Each of the 20,000 elements asks for all of them again, and this on three levels. Worked out
    // plainly, that would take far longer than any test may.
    const QString style =
        write(root.filePath("s.xsl"), "<a xsl:version='1.0' xmlns:xsl='http://www.w3.org/1999/XSL/Transform'>"
                                      "<xsl:value-of select='count(//i[count(//i[count(//i) > 1]) > 1])'/></a>");
    setFields(addElement("XSLTTransform"), {{"XSLTStylesheet", style}});
    const QString job = write(root.filePath("a.xml"), "<a>" + QByteArray("<i>x</i>").repeated(20'000) + "</a>");
    startRun(job, in.getFolderPath(), std::chrono::hours(1));
    // The thread aborts the run while the main thread is inside executeJob(). It is joined when
    // the test ends, before the fixture and its run go.
    const std::jthread stopping([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100)); // so that it is at work
        run->abort();
    });
    const OstrelSettings settings;
    EXPECT_EQ(XsltTransform(settings).executeJob(*run), JobResult::Suspend);
}

TEST_F(StoppedRun, ADownloadThatTakesTooLongSaysSo)
{
    addElement("FTPReceive");
    const OstrelSettings settings;
    SilentSites sites;
    const auto site = std::make_shared<FtpWatchFolder>([] { return FtpAccess(); }, 0, std::chrono::hours(1), nullptr);
    FTPReceive receive(settings, sites, [&](const QString &, const QString &) { return site; });
    // The run has no time at all, so here the same abort means that the time is over, unlike in
    // the tests above with their hour.
    startRun(write(root.filePath("a.pdf"), "job"), in.getFolderPath(), std::chrono::seconds(0));
    run->abort();
    receive.executeJob(*run);
    const QList<ElementProblem> problems = ElementProblems::instance().all();
    ASSERT_EQ(problems.size(), 1);
    EXPECT_TRUE(problems.first().message.contains("timed out")) << problems.first().message;
}

// All that lies in such a folder is the bin's.
static FlowObject binWithOwnFolder(FlowMaker &maker, const QString &folder)
{
    const FlowObject bin = maker.element("RecycleBin", "Bin");
    // With a limit of one job the tests below can count what is left. The folder is given as a
    // property of the path field and not as its value.
    setFields(bin, {{"SaveNrOfJobs", "1"}});
    bin.getField("Path").setProperty("AutomanagedPath", folder);
    return bin;
}

TEST(BinContents, KeepsItsLimitsAfterItsFolderCouldNotBeListed)
{
    const QTemporaryDir folder;
    for (const quint32 number : {1, 2})
        writeFile(folder.filePath(JobName::make(JobName::prefixFor(number), "a.txt")));
    FlowMaker maker("1", "Bench");
    BinContents bin(binWithOwnFolder(maker, folder.path()), LogManager::instance().createLogInterface("Recycle bin"));
    {
        // While this object lives, the folder can't be opened. The bin may not conclude from the
        // failed listing that it is empty; once the shortage is over it has to bring the two jobs
        // down to one.
        const HandleShortage shortage;
        bin.applyLimits();
    }
    bin.applyLimits();
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files).size(), 1);
}

TEST(BinContents, TakesTheJobsOfAFolderThatComesBackLater)
{
    const QTemporaryDir share;
    FlowMaker maker("1", "Bench");
    // The folder "bin" doesn't exist yet when the bin is made; the files written below create it.
    // The bin has to look again instead of relying on its first sight.
    BinContents bin(binWithOwnFolder(maker, share.filePath("bin")), LogManager::instance().createLogInterface("Recycle bin"));
    for (const quint32 number : {1, 2})
        writeFile(share.filePath("bin/" + JobName::make(JobName::prefixFor(number), "a.txt")));
    bin.applyLimits();
    EXPECT_EQ(QDir(share.filePath("bin")).entryList(QDir::Files).size(), 1);
}

// Counts records and keeps none of them, so a test can tell how often something was logged but not
// what.
class CountingLog : public ILogInterface
{
public:
    QString moduleName() const override { return {}; }
    LogMessage lastRecord() const override { return {}; }
    void attach(std::shared_ptr<ILogInterface>) override {}

    int records = 0;

protected:
    void write(const LogMessage &, LogWeight) override { ++records; }
};

TEST(BinContents, TellsOnceOfEachJobThatItCantRemove)
{
    const QTemporaryDir folder;
    for (const quint32 number : {1, 2, 3})
        writeFile(folder.filePath(JobName::make(JobName::prefixFor(number), "a.txt")));
    FlowMaker maker("1", "Bench");
    const auto log = std::make_shared<CountingLog>();
    BinContents bin(binWithOwnFolder(maker, folder.path()), log);
    // The refusal is set up in a thread of its own, which takes it along when it ends. The last
    // call of applyLimits() runs outside it and can remove files again.
    std::thread([&bin] {
        refuseCalls({{SYS_unlinkat, EPERM}});
        for (int minute = 0; minute < 3; ++minute)
            bin.applyLimits();
    }).join();
    // Three rounds leave three records, so the later ones have repeated nothing. The round that
    // works then adds two, as two of the three jobs have to go.
    EXPECT_EQ(log->records, 3);
    bin.applyLimits();
    EXPECT_EQ(log->records, 5);
}

TEST_F(ToolFlow, SystemBinIsMadeForAnAccountThatHasNone)
{
    build("RecycleBin", {{"SaveNrOfJobs", "0"},
                         {"SaveMbOfJobs", "0"},
                         {"SaveHoursOfJobs", "0"},
                         {"SystemRecBin", "Yes"},
                         {"StripUnikName", "Yes"}});
    writeFile(in() + "/a.txt");
    ASSERT_TRUE(QDir().mkdir(server.root() + "/home"));
    const QByteArray home = qgetenv("HOME");
    // The server inherits the environment when it starts, so the home folder is changed just
    // around the start and then set back for later tests. XDG_DATA_HOME would win over the folder
    // below HOME and is removed.
    qputenv("HOME", server.root().toUtf8() + "/home");
    qunsetenv("XDG_DATA_HOME");
    start();
    qputenv("HOME", home);
    EXPECT_TRUE(waitFor([&] { return QFile::exists(server.root() + "/home/.local/share/Trash/files/a.txt"); }));
}

TEST_F(ToolFlow, AFlowIsReactivatedAlthoughItsStylesheetIsAway)
{
    // No such file exists at any time in this test. The flow has to be activated all the same,
    // since the stylesheet may come back before a job needs it.
    build("XSLTTransform", {{"XSLTStylesheet", server.root() + "/later.xsl"}});
    start();
    EXPECT_TRUE(waitFor([&] { return server.logHolds("Flow '%1' was activated"); }));
}

TEST(DismantleJob, HierarchyIsTakenFromTheTopOrFromTheJob)
{
    struct Case
    {
        const char *place;
        int levels;
        bool fromTop;
        const char *expected;
    };
    // The folders of the first file are a, b and c. Two levels from the top are "/a/b", two from
    // the job "/b/c"; 0 gives nothing and -1 all of them. A file without folders gives an empty
    // text, however many levels are asked for.
    for (const Case &c : {Case{"/a/b/c/x.pdf", 2, true, "/a/b"},
                          {"/a/b/c/x.pdf", 2, false, "/b/c"},
                          {"/a/b/c/x.pdf", 0, true, ""},
                          {"/a/b/c/x.pdf", -1, false, "/a/b/c"},
                          {"/x.pdf", 2, true, ""}})
        EXPECT_EQ(hierarchyOf(c.place, c.levels, c.fromTop), c.expected) << c.place << c.levels << c.fromTop;
}

TEST(FileType, TheFirstPatternGivesTheSuffix)
{
    using Ostrel::nameForType;
    // Of the two patterns the first counts, in small letters, and it replaces all from the first
    // point on.
    EXPECT_EQ(nameForType("a.v2.eps", false, "PDF document (*.PDF;*.fdf)"), "a.pdf");
    // "*.*" names no suffix, and neither does a text without brackets in the next line. The name
    // then keeps its parts and is only put into small letters at its end.
    EXPECT_EQ(nameForType("a.V2.EPS", false, "All (*.*)"), "a.v2.eps");
    EXPECT_EQ(nameForType("a.EPS", false, "*.abc"), "a.eps");
    EXPECT_EQ(nameForType("job.x", true, "PDF document (*.pdf)"), "job");
}
