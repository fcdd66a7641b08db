/*
 * Checks what the plug-ins tell about their elements and how PDF settings files move with a flow.
 * Each use() loads a plug-in anew, so a change to the installed programs shows only after the next
 * one.
 */
#include "configurators/configurator_run.h"
#include "corekit/xml/xml_node.h"

using Definitions = ConfiguratorRun;

// The counts are fixed numbers, so a field that is added to an element or taken away has to be
// changed here too.
TEST_F(Definitions, ElementsAreGreyWithoutTheirApplicationAndBringAllThatTheyNeed)
{
    const QMap<QString, int> fieldCounts{{"PDFEnhancer", 11}, {"PDFCreator", 11},       {"Distiller", 11}, {"FlightCheck", 15},
                                         {"Acrobat", 61},     {"pdfAutoOptimizer", 13}, {"InDesign", 47},  {"InDesignServer", 46},
                                         {"Photoshop", 51},   {"Illustrator", 40}};
    const auto entry = [this] { return XmlNode::parse(plugin->getUIXml().toUtf8()).value(); };
    for (const auto &[type, count] : fieldCounts.asKeyValueRange()) {
        SCOPED_TRACE(type);
        use(type);
        EXPECT_EQ(element.getFields().size(), count);
        EXPECT_EQ(entry().child("Available")->text, "Yes");
        EXPECT_EQ(entry().child("Description")->text, plugin->getFullName());
        EXPECT_EQ(entry().child("Keywords")->text, element.getFieldAsString("Keywords"));
        EXPECT_TRUE(QByteArray::fromBase64(entry().child("DefaultIconBody")->text.toLatin1()).startsWith("\x89PNG"));
    }
    // Distiller and PDF Creator work through Ghostscript and stay available without this list.
    ASSERT_TRUE(QFile::remove(root.filePath("machine/installed-programs.ini")));
    for (const QString &type : fieldCounts.keys()) {
        use(type);
        const bool isBuiltIn = type == "Distiller" || type == "PDFCreator";
        EXPECT_EQ(entry().child("Available")->text, isBuiltIn ? "Yes" : "No") << type;
    }
}

TEST_F(Definitions, PdfSettingsTravelWithAFlow)
{
    for (const QString &type : {u"Distiller"_s, u"Illustrator"_s}) {
        SCOPED_TRACE(type);
        use(type);
        const QString property = type == "Distiller" ? "JobOption" : "AdobePDFPreset";
        const QString packaged = write(root.filePath("packaged"), "settings");
        QString value = "Ours for " + type;
        EXPECT_FALSE(plugin->hasProperty(value, {}));
        EXPECT_FALSE(plugin->importProperty("../" + value, packaged));
        EXPECT_TRUE(plugin->importProperty(value, packaged));
        // With or without its suffix this is the same name, so the second import is refused and
        // the first content has to survive.
        EXPECT_FALSE(plugin->importProperty(value + ".joboptions", write(packaged, "others")));
        EXPECT_TRUE(plugin->hasProperty(value + ".joboptions", property));
        // From here on the value has the form in which the plug-in lists it.
        value = plugin->getData(property, Logging::instance(), {}).filter(value).value(0);
        QString file;
        bool isPlainFile = true;
        EXPECT_TRUE(plugin->exportProperty(value, root.path(), file, isPlainFile));
        EXPECT_EQ(contentOf(file), "settings");
        EXPECT_FALSE(isPlainFile);
    }
}
