#include "corekit/files/archive.h"
#include "corekit/files/file_handler.h"
#include "server/support/flow_maker.h"
#include "server/support/server_process.h"
#include "server/tools/dismantle_job.h"
#include "server/tools/file_type.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>

using namespace ZECore;

// One flow for each tool: a folder, the tool, a folder. All run at once.
class ToolFlows : public testing::Test
{
protected:
    FlowObject addTool(const QString &type, const Fields &fields = {})
    {
        const QString id = QString::number(++flows_);
        FlowMaker maker(id, type + id);
        const FlowObject in = maker.folder("In", in_(type)), out = maker.folder("Out", out_(type));
        setFields(out, {{"StripUnikName", "Yes"}});
        FlowObject tool = maker.element(type, type, type == "RecycleBin" || type == "ArchiveHierarchy" ? out_(type) : QString());
        if (type == "JobDismantler") {
            setFields(tool, {{"InjectedPath", server_.root() + "/hidden"}});
            QDir().mkpath(server_.root() + "/hidden");
        }
        setFields(tool, fields);
        maker.connect(in, tool);
        if (type != "RecycleBin" && type != "ArchiveHierarchy")
            maker.connect(tool, out, type == "JobDismantler" ? "Filter" : "Move");
        EXPECT_TRUE(maker.save(server_.dataFolder("flows")));
        ids_ << id;
        return tool;
    }

    void start()
    {
        server_.reactivate(ids_.join(';'));
        ASSERT_TRUE(server_.start());
    }

    QString in_(const QString &type) const { return server_.root() + "/in/" + type; }
    QString out_(const QString &type) const { return server_.root() + "/out/" + type; }
    QStringList results(const QString &type) const { return FileHandler::getFileList(out_(type)); }

    ServerProcess server_;
    int flows_ = 0;
    QStringList ids_;
};

TEST_F(ToolFlows, EachToolHandsItsResultOn)
{
    addTool("Compress", {{"UsePassword", "Yes"}, {"Password", "geheim"}});
    addTool("Uncompress", {{"RemoveRedundantFolders", "Yes"}});
    addTool("FileType", {{"FileType", "PDF document (*.pdf)"}});
    addTool("XSLTTransform", {{"XSLTStylesheet", server_.root() + "/my style%20/s.xsl"}, {"FileType", "txt"}});
    addTool("JobDismantler", {{"SubfolderLevels", "2"}});
    addTool("ArchiveHierarchy", {});
    addTool("RecycleBin", {{"SaveNrOfJobs", "1"}, {"SaveHoursOfJobs", "0"}});

    writeFile(server_.root() + "/my style%20/s.xsl",
              R"xml(<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
<xsl:output method="text"/><xsl:template match="/"><xsl:value-of select="/job/@client"/>|<xsl:value-of
select="document(string(/job/@prices))"/></xsl:template></xsl:stylesheet>)xml");
    writeFile(server_.root() + "/my style%20/prices.xml", "<price>7</price>");
    writeFile(in_("Compress") + "/a.txt", "packed");
    writeFile(in_("Compress") + '/' + QString(251, 'n') + ".txt", "packed, too");
    writeFile(server_.root() + "/pack/outer/inner/b.txt", "unpacked");
    writeFile(server_.root() + "/pack/outer/inner/c.txt", "too");
    ASSERT_TRUE(ZipHelper::compressItem(server_.root() + "/pack/outer", in_("Uncompress") + "/b.zip"));
    writeFile(in_("Uncompress") + "/mail.eml", "Subject: Plates\n\n500 more, please");
    writeFile(in_("FileType") + "/c.v2.eps", "typed");
    writeFile(in_("XSLTTransform") + "/d%20.xml",
              "<!DOCTYPE job SYSTEM \"http://127.0.0.1:1/job.dtd\"><job client=\"Acme\" prices=\"prices.xml\"/>");
    writeFile(in_("XSLTTransform") + "/evil.xml", "<job client=\"Acme\" prices=\"/etc/fonts/fonts.conf\"/>");
    writeFile(in_("XSLTTransform") + "/xxe.xml",
              "<!DOCTYPE job [<!ENTITY x SYSTEM \"/etc/fonts/fonts.conf\">]><job prices=\"prices.xml\">&x;</job>");
    writeFile(in_("XSLTTransform") + "/bomb.xml", // "<!" is hidden by the encoding
              "<?xml version=\"1.0\" encoding=\"UTF-7\"?><+ACE-DOCTYPE job [<!ENTITY a \"" + QByteArray(100, 'x') +
                  "\"><!ENTITY b \"" + QByteArray("&a;").repeated(100) + "\"><!ENTITY c \"" + QByteArray("&b;").repeated(100) +
                  "\">]><job client=\"&c;\" prices=\"prices.xml\"/>");
    writeFile(in_("JobDismantler") + "/job/one.txt", "1");
    writeFile(in_("JobDismantler") + "/job/sub/two.txt", "2");
    writeFile(in_("JobDismantler") + "/job/.hidden", "goes with the folder");
    writeFile(in_("ArchiveHierarchy") + "/e.pdf", "kept");
    writeFile(in_("RecycleBin") + "/old.txt", "old");
    writeFile(in_("RecycleBin") + "/new.txt", "new");
    start();

    EXPECT_TRUE(waitFor([&] { return results("Compress").contains("a.txt.zip") && results("Compress").size() == 2; }));
    QDir().mkpath(server_.root() + "/check");
    EXPECT_FALSE(ZipHelper::extractFiles(out_("Compress") + "/a.txt.zip", server_.root() + "/check"));
    EXPECT_TRUE(ZipHelper::extractFiles(out_("Compress") + "/a.txt.zip", server_.root() + "/check", "geheim"));
    EXPECT_EQ(contentOf(server_.root() + "/check/a.txt"), "packed");
    EXPECT_TRUE(waitFor([&] { return results("Uncompress") == QStringList{"Plates.txt", "inner/b.txt", "inner/c.txt"}; }));
    EXPECT_TRUE(waitFor([&] { return results("FileType") == QStringList{"c.pdf"}; }));
    EXPECT_TRUE(waitFor([&] { return results("XSLTTransform") == QStringList{"d%20.txt"}; }));
    EXPECT_EQ(contentOf(out_("XSLTTransform") + "/d%20.txt").toStdString(), "Acme|7");
    EXPECT_TRUE(waitFor([&] { return FileHandler::getFileList(server_.dataFolder("ProblemFiles")).size() == 3; }))
        << "jobs that read outside the stylesheet's folder, or grow without end, are problem jobs";
    EXPECT_TRUE(waitFor([&] { return results("JobDismantler") == QStringList{"one.txt", "two.txt"}; }));
    EXPECT_TRUE(waitFor([&] { return results("ArchiveHierarchy") == QStringList{"e.pdf"}; }));
    EXPECT_TRUE(waitFor([&] { return QDir(in_("RecycleBin")).isEmpty() && results("RecycleBin").size() == 1; }));
    EXPECT_TRUE(QDir(in_("JobDismantler")).isEmpty());
    EXPECT_TRUE(server_.stop());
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
    for (const Case &c : {Case{"/a/b/c/x.pdf", 2, true, "/a/b"},
                          {"/a/b/c/x.pdf", 2, false, "/b/c"},
                          {"/a/b/c/x.pdf", 0, true, ""},
                          {"/a/b/c/x.pdf", -1, false, "/a/b/c"},
                          {"/x.pdf", 2, true, ""}})
        EXPECT_EQ(hierarchyOf(c.place, c.levels, c.fromTop).toStdString(), c.expected) << c.place << c.levels << c.fromTop;
}

TEST(FileType, TheFirstPatternGivesTheSuffix)
{
    using Ostrel::nameForType;
    EXPECT_EQ(nameForType("a.v2.eps", false, "PDF document (*.PDF;*.fdf)"), "a.pdf");
    EXPECT_EQ(nameForType("a.V2.EPS", false, "All (*.*)"), "a.v2.eps");
    EXPECT_EQ(nameForType("a.EPS", false, "*.abc"), "a.eps");
    EXPECT_EQ(nameForType("job.x", true, "PDF document (*.pdf)"), "job");
}
