/*
 * Checks what the context menu of the element tree offers for third-party applications. A
 * catalogue is filled from a declaration in XML, the pane shows it as a tree, and the tests open
 * the menu at the place of a row. One entry leads to a web page, caught by a fake desktop, the
 * other to a file dialog that starts at the known path.
 */
#include "designer/connection/ostrel_connection.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/elements/element_catalogue.h"
#include "designer/elements/element_tree.h"
#include "designer/elements/elements_pane.h"
#include "designer/fake_desktop.h"
#include "designer/user_input.h"
#include "designer/widgets/designer_settings.h"

#include <gtest/gtest.h>

#include <QFileDialog>

using namespace Qt::StringLiterals;
using namespace Pictora;

namespace {

struct ToolBox
{
    ToolBox()
    {
        catalogue.addServerDeclarations(
            u"<FlowElements><Group Name='Processing' Dynamic='true'><Object Name='PDF &amp; more'><ObjectId>Distill</ObjectId>"
            "<ApplicationPath/><Available>No</Available></Object><Object Name='Convert'><ObjectId>Convert</ObjectId>"
            "<PluginSettable>/usr/bin/env</PluginSettable></Object></Group></FlowElements>"_s);
        pane.resize(240, 200);
        pane.show();
    }

    ElementTree &tree() { return *pane.findChild<ElementTree *>(); }

    // Scrolls to the last row of that name, and gives a point in it.
    QPoint placeOf(const QString &name)
    {
        // The pane is small, so the row has to be scrolled into view before its rectangle gives a
        // point that can be clicked. The name must exist, since last() needs a list that is not
        // empty.
        QTreeWidgetItem *row = tree().findItems(name, Qt::MatchExactly | Qt::MatchRecursive).last();
        tree().scrollToItem(row);
        return tree().visualItemRect(row).center();
    }

    // The pane takes references to the three members before it, so it has to be built after them
    // and destroyed before them, which this order ensures.
    ElementCatalogue catalogue;
    OstrelConnection connection;
    ServerOperationDialog dialog{connection};
    ElementsPane pane{catalogue, connection, dialog};
};

} // namespace

TEST(ElementsPane, LeadsToThePageOnAnApplication)
{
    const FakeDesktop desktop;
    ToolBox box;
    const QString info = u"Info on third-party application..."_s;
    const auto chooseInfo = [&] { return user::chooseFromMenu(*box.tree().viewport(), info, box.placeOf(u"PDF & more"_s)); };
    EXPECT_FALSE(chooseInfo()) << "there is no site";
    GuiLib::writeDesignerSetting(u"ElementsPane/ConfiguratorInfoSite"_s, u"https://example.com"_s);
    ASSERT_TRUE(chooseInfo());
    // The ampersand of the name is sent as %26, or it would end the name there and begin another
    // parameter.
    EXPECT_EQ(desktop.opened(), "https://example.com/tidewell-configurator-info?name=PDF%20%26%20more&lang=enUS&plat=Win");
    EXPECT_FALSE(user::chooseFromMenu(*box.tree().viewport(), info, box.placeOf(u"Folder"_s)));
}

TEST(ElementsPane, LooksForAnApplicationWhereItIs)
{
    ToolBox box;
    ASSERT_TRUE(user::chooseFromMenu(*box.tree().viewport(), u"Set path to application..."_s, box.placeOf(u"Convert"_s)));
    auto *chooser = qobject_cast<QFileDialog *>(user::frontDialog());
    ASSERT_TRUE(chooser);
    EXPECT_EQ(chooser->selectedFiles(), QStringList(u"/usr/bin/env"_s));
    chooser->reject();
}
