/*
 * Checks that the designer's texts can be translated, by way of a language pack whose translations
 * are the source texts with a mark in front. The fixture builds the pack from the sources and
 * installs it before the test, and goes back to English afterwards. The test starts the designer
 * with a StandIn server, gathers the texts of menus, tool box, properties and preferences, and
 * expects none without the mark. Texts of the log and of some other contexts are looked up
 * directly.
 */
#include "corekit/log/languages.h"
#include "corekit/log/localize_manager.h"
#include "corekit/log/running_jobs.h"
#include "corekit/xml/xml_node.h"
#include "designer/elements/element_tree.h"
#include "designer/elements/new_objects.h"
#include "designer/monitoring/dashboard_problems.h"
#include "designer/properties/editor_table.h"
#include "designer/shell/designer.h"
#include "designer/shell/preferences.h"
#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"
#include "designer/widgets/languages.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QMenuBar>
#include <QProcess>
#include <QTranslator>

using namespace Qt::StringLiterals;
using namespace Pictora;
using ZECore::XmlNode;

namespace {

// Its presence alone tells a translated text from an untranslated one: Folder becomes ¤Folder.
const QString mark = u"¤"_s;

// Translates every message of a catalogue by putting the mark in front of it.
void markAll(XmlNode &node)
{
    // A translation stands beside its source in the same node. Nodes higher up have no source, so
    // the pointer may be null there and is used only at a translation.
    const XmlNode *source = node.child(u"source"_s);
    for (XmlNode &child : node.children) {
        if (child.name != "translation"_L1) {
            markAll(child);
            continue;
        }
        // New entries of a catalogue carry an attribute that calls them unfinished, and without it
        // they count as done. A translation with plural forms holds its text in child nodes, of
        // which the first is filled.
        child.attributes.clear();
        XmlNode &text = child.children.empty() ? child : child.children.front();
        text.text = mark + source->text;
    }
}

// Makes a language pack with the translators' own tools, and installs it.
class Language : public testing::Test
{
protected:
    void SetUp() override
    {
        const QString strings = ZECore::languagesFolder() + u"/deDE/Strings"_s;
        const QString catalogue = strings + u"/Common_deDE.ts"_s;
        ASSERT_TRUE(QDir().mkpath(strings));
        const QString build = QCoreApplication::applicationDirPath() + u"/.."_s;
        // The script gets the file to write and the build folder, which lies one above the
        // program. An assertion that fails in SetUp skips the test's body.
        ASSERT_EQ(QProcess::execute(QStringLiteral(SOURCES "/src/designer/documents/make_catalogue"), {catalogue, build}), 0);
        XmlNode messages = XmlNode::parse(contentOf(catalogue).replace("<!DOCTYPE TS>", "")).value();
        markAll(messages);
        ASSERT_TRUE(messages.save(catalogue));
        // The compiled catalogue is written beside its source, in the folder of the pack.
        ASSERT_EQ(QProcess::execute(u"/usr/lib/qt6/bin/lrelease"_s, {u"-silent"_s, catalogue}), 0);
        // The name of the pack is itself a marked text. The whole list is compared, so another
        // pack left in the folder would fail here too.
        ASSERT_EQ(ZECore::installedLanguages(), (QStringList{u"English"_s, mark + u"language"_s}));
        GuiLib::installLanguage(mark + u"language"_s);
    }

    void TearDown() override
    {
        // A QTranslator takes itself out of the application when it is deleted. This runs even
        // after a failed SetUp, so later tests do not get marked texts.
        qDeleteAll(qApp->findChildren<QTranslator *>());
        GuiLib::installLanguage(u"English"_s);
    }
};

// Goes down into submenus. Separators add empty texts, which the test sifts out later.
void collectMenu(const QWidget &menu, QStringList &texts)
{
    for (const QAction *action : menu.actions()) {
        texts << action->text();
        if (action->menu())
            collectMenu(*action->menu(), texts);
    }
}

void collectProperties(const GuiLib::IProperty &parent, QStringList &texts)
{
    for (const GuiLib::IProperty *property : parent.children(false)) {
        // Name and editors are translated here, while the tooltip is taken as the property gives
        // it. Of the tooltip only the part before the first closing paragraph tag counts, or all
        // of it when there is none.
        texts << GuiLib::translateWithContext("PropertyTagName", property->name())
              << property->toolTip().section("</p>"_L1, 0, 0);
        for (const QString &editor : property->editors())
            texts << GuiLib::editorTitle(editor, property->type());
        // Only the choices of these two kinds are looked up as translatable words.
        if (property->isBool() || property->isEnum())
            for (const QString &choice : property->choices())
                texts << GuiLib::translateWithContext("PropertyEnums", choice);
        collectProperties(*property, texts);
    }
}

} // namespace

TEST_F(Language, ACatalogueFromTheSourcesCoversMenusToolBoxPropertiesPreferencesAndTheLog)
{
    const auto flow = twoFolders(u"All"_s);
    // Adds an element of each type that can be made, connected to itself, so that the properties
    // of elements and connections both turn up below. Types that give a null element are passed
    // over.
    for (const ElementType &type : ElementCatalogue().elements())
        if (const ZECore::FlowObject element = newElement(*flow, type.id, {}); !element.isNull())
            newConnection(*flow, element, element);
    // The server is declared before the designer, so it is there at the start and outlives it.
    StandIn server({flow});
    Designer designer;
    ASSERT_TRUE(designer.start());

    QStringList texts;
    collectMenu(*designer.window().menuBar(), texts);
    for (QTreeWidgetItemIterator row(designer.window().findChild<ElementTree *>()); *row; ++row)
        texts << (*row)->text(0) << (*row)->toolTip(0);
    FlowView &view = *designer.flow(u"All"_s);
    collectProperties(*view.properties(), texts);
    // The properties follow the selection, so each object is selected in turn. Those gathered
    // before the loop belong to the flow.
    for (const ZECore::FlowObject &object : view.flow()->getFlowObjects()) {
        view.select({object.getId()});
        collectProperties(*view.properties(), texts);
    }
    const Preferences preferences(QString::fromUtf8(contentOf(QStringLiteral(SOURCES "/resources/preferences/server.xml"))));
    for (const PreferenceGroup &group : preferences.groups()) {
        texts << group.name << group.toolTip;
        for (const Preference &preference : group.preferences)
            texts << preference.definition.name << preference.definition.toolTip;
    }

    // Drops texts that hold the mark anywhere, and those without a small letter, such as FTP or an
    // empty one. What is left has missed its translation, and the comparison with an empty list
    // prints each once.
    texts.removeIf([](const QString &text) { return text.contains(mark) || !text.contains(QRegularExpression(u"[a-z]"_s)); });
    texts.removeDuplicates();
    EXPECT_EQ(texts, QStringList());
    EXPECT_EQ(ZECore::LocalizeManager::instance().translate(u"Folder"_s, u"ElementName"_s), mark + u"Folder"_s);
    const std::pair<const char *, QString> dataTexts[] = {
        {"PropertyTooltip", u"The JavaScript script to be executed by the application for saving"_s}, // filled in by the build
        {"VariableDescriptions", u"The unique prefix of the job"_s},
        {"VariableArgument", u"Dataset"_s},
        {"Pictora::FlowScene", u"Success"_s},
    };
    for (const auto &[context, text] : dataTexts)
        EXPECT_EQ(GuiLib::translateWithContext(context, text), mark + text);
    // The pattern is translated first and its argument filled in afterwards. The Message attribute
    // has no mark, so a marked result shows that the pattern was used.
    const auto problems = GuiLib::readDashboardData(
        u"<DashboardData><Job Message=\"Moved job to folder 'Out'\"><LogMessage operation=\"Moved job to folder '%1'\" "
        "argument='Out'/></Job></DashboardData>"_s);
    EXPECT_EQ(problems.value().value(0).message, mark + u"Moved job to folder 'Out'"_s);
    ZECore::RunningJobs running;
    running.note({.type = ZECore::LogType::Started, .text = u"Job was started"_s}, 0);
    EXPECT_TRUE(running.toXml().contains(mark + u"Job was started"_s)) << running.toXml();
    // Only the lookup is checked here, so the pattern keeps its %1.
    for (const QString &logged : {u"Moved job to folder '%1'"_s, u"Flow element requires at least one incoming connection"_s,
                                  u"Warning"_s, u"Server"_s, u"FTP"_s})
        EXPECT_EQ(ZECore::LocalizeManager::instance().translate(logged, u"Logging"_s), mark + logged);
}
