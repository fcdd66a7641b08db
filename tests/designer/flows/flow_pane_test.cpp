#include "designer/canvas/properties_pane.h"
#include "designer/flows/flow_pane.h"
#include "designer/flows/flow_tree.h"
#include "designer/properties/properties_explorer.h"
#include "designer/shell/designer.h"
#include "designer/shell/view_modes.h"
#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QHeaderView>
#include <QLabel>
#include <QListWidget>
#include <QMessageBox>
#include <QTest>

using namespace Qt::StringLiterals;
using namespace Pictora;

namespace {

// Keeps the order of the names, which the sorting test relies on when it compares the tree with
// its own list.
QList<std::shared_ptr<ZECore::Flow>> flowsNamed(const QStringList &names)
{
    QList<std::shared_ptr<ZECore::Flow>> flows;
    for (const QString &name : names)
        flows << twoFolders(name);
    return flows;
}

// The server is declared before the designer, so it exists when the designer starts and outlives
// it on destruction.
struct Flows
{
    // EXPECT is used because ASSERT returns from the function, which a constructor does not allow.
    explicit Flows(const QStringList &names = {u"A"_s, u"B"_s, u"C"_s}) : server(flowsNamed(names))
    {
        EXPECT_TRUE(designer.start());
    }
    FlowPane &pane() { return designer.window().flowPane(); }
    FlowTree &tree() { return *pane().findChild<FlowTree *>(); }
    // Searches at every depth, since flows move into groups. Gives null when no row has the name,
    // which tests use as proof of removal, and the first match when several have it.
    QTreeWidgetItem *row(const QString &name) { return tree().findItems(name, Qt::MatchExactly | Qt::MatchRecursive).value(0); }
    // The row must exist and its group must be expanded: a row in a collapsed group has an empty
    // rectangle, so the click would land elsewhere. Rectangles are in viewport coordinates, hence
    // the viewport as target.
    void click(const QString &name, Qt::KeyboardModifiers modifiers = {})
    {
        QTest::mouseClick(tree().viewport(), Qt::LeftButton, modifiers, tree().visualItemRect(row(name)).center());
    }
    // Makes a group by typing its name into the editor that addGroup leaves open, then moves the
    // given flows into it. The flows must be at top level, and they become children in the order
    // given.
    void group(const QString &name, const QStringList &flows)
    {
        tree().clearSelection();
        designer.settle();
        tree().addGroup();
        designer.type(name);
        for (const QString &flow : flows) {
            QTreeWidgetItem *item = row(flow);
            // The item has to leave the tree first, because Qt ignores addChild for an item that
            // still belongs to one.
            tree().takeTopLevelItem(tree().indexOfTopLevelItem(item));
            row(name)->addChild(item);
        }
        // Expanded so that later clicks can hit the children, and with nothing selected so that
        // each test makes its own first selection.
        row(name)->setExpanded(true);
        tree().clearSelection();
    }
    // Asks the workspace what is open, not the tree what is selected. Sorting makes the comparison
    // independent of the order in which flows were opened.
    QStringList shown()
    {
        QStringList names;
        for (const FlowView *flow : designer.core().workspace().shown.flows())
            names << flow->flowName();
        names.sort();
        return names;
    }

    StandIn server;
    Designer designer;
};

} // namespace

TEST(FlowPane, AGroupIsSelectedWithAllInIt)
{
    Flows flows;
    flows.group(u"Customers"_s, {u"A"_s, u"B"_s});
    flows.click(u"Customers"_s);
    EXPECT_EQ(flows.shown(), (QStringList{u"A"_s, u"B"_s}));
    EXPECT_TRUE(flows.row(u"A"_s)->isSelected());
    // Taking one child out leaves the group incomplete, so the group loses its own selection while
    // B stays shown.
    flows.click(u"A"_s, Qt::ControlModifier);
    EXPECT_FALSE(flows.row(u"Customers"_s)->isSelected());
    EXPECT_EQ(flows.shown(), QStringList(u"B"_s));
    flows.click(u"Customers"_s);
    flows.click(u"A"_s);
    EXPECT_EQ(flows.shown(), QStringList(u"A"_s));
    // The first round starts with only A selected, the second with the whole group. Both must end
    // alike: a repeated click may not toggle the group off.
    for (int click = 0; click < 2; ++click) {
        flows.click(u"Customers"_s);
        EXPECT_TRUE(flows.tree().selectedItems().contains(flows.row(u"Customers"_s))) << click;
        EXPECT_EQ(flows.shown(), (QStringList{u"A"_s, u"B"_s})) << click;
    }
}

TEST(FlowPane, GroupsAndMarkersAreKept)
{
    Flows flows;
    flows.group(u"Customers"_s, {u"A"_s, u"B"_s});
    flows.click(u"A"_s);
    flows.pane().markSelectedFlows(u"12"_s);
    FlowTree again(flows.designer.core().workspace().flows);
    const QTreeWidgetItem *group = nullptr;
    // Storing may lag behind the marking, so each poll loads again and looks the group up anew.
    // Child 0 is A, the only flow marked.
    ASSERT_TRUE(waitFor([&] {
        again.load();
        group = again.findItems(u"Customers"_s, Qt::MatchExactly).value(0);
        return group && !group->child(0)->icon(1).isNull();
    }));
    EXPECT_EQ(group->childCount(), 2);
    EXPECT_TRUE(group->icon(1).isNull()); // not all have it
}

TEST(FlowPane, KeepsTheSelectedFlowInView)
{
    QStringList names;
    // Sixty rows are meant to overfill the tree, so that the last one is visible only if the tree
    // scrolls to it.
    for (int i = 0; i < 60; ++i)
        names << QString::number(i);
    Flows flows(names);
    flows.tree().setCurrentItem(flows.row(u"59"_s));
    FlowTree stored(flows.designer.core().workspace().flows);
    // Waits until the selection can be read back from storage; loading the pane earlier could
    // restore an older state.
    ASSERT_TRUE(waitFor([&] {
        stored.load();
        return !stored.selectedItems().isEmpty();
    }));
    flows.pane().load();
    const auto isInView = [&] {
        return flows.tree().viewport()->rect().contains(flows.tree().visualItemRect(flows.row(u"59"_s)).center());
    };
    EXPECT_TRUE(isInView());

    for (const int mode : {ViewMode::Run, ViewMode::Design}) {
        flows.designer.window().setViewMode(mode);
        flows.designer.settle();
        EXPECT_TRUE(isInView()) << mode;
    }
}

TEST(FlowPane, AFlowThatComesBackHasItsOldPlace)
{
    Flows flows;
    flows.group(u"Customers"_s, {u"A"_s, u"B"_s});
    FlowManager &all = flows.designer.core().workspace().flows;
    // The copy and both ids are taken while the flows are still known, as they can't be looked up
    // by name once forgotten. The copy keeps the name A but gets another id.
    const std::shared_ptr<ZECore::Flow> copy = flows.designer.flow(u"A"_s)->flow()->clone();
    copy->setId(u"renewed"_s);
    const QString a = flows.designer.flow(u"A"_s)->flowId();
    const QString b = flows.designer.flow(u"B"_s)->flowId();
    // The tree is told before the flow is forgotten, so that it can remember the place for what
    // comes next. For B nothing follows, and the final call with no id ends the waiting.
    flows.tree().awaitSuccessor(a);
    all.forget({a});
    all.takeOver(copy);
    flows.tree().awaitSuccessor(b);
    all.forget({b});
    flows.tree().awaitSuccessor({});
    EXPECT_EQ(flows.row(u"A"_s)->parent(), flows.row(u"Customers"_s));
    EXPECT_FALSE(flows.row(u"B"_s)); // it did not come back
}

TEST(FlowPane, AGroupHasPropertiesOfItsOwn)
{
    Flows flows;
    flows.group(u"Customers"_s, {u"A"_s, u"B"_s});
    flows.click(u"Customers"_s);
    auto &pane = *flows.designer.window().findChild<PropertiesPane *>();
    // Polls the label, because the pane follows a selection with a delay.
    const auto shows = [&](const QString &name) {
        return waitFor([&] { return pane.findChild<QLabel *>(u"selectedName"_s)->text() == name; });
    };
    const auto enter = [&](const QString &tag, const QString &value) {
        return GuiLib::findPropertyByTag(pane.explorer().properties(), tag)->enter({value, {}});
    };
    ASSERT_TRUE(shows(u"Customers"_s));
    EXPECT_TRUE(enter(u"Description"_s, u"Daily work"_s));
    EXPECT_TRUE(enter(u"Name"_s, u"Printers"_s));
    EXPECT_TRUE(shows(u"Printers"_s));
    // The row is now found by its new name, which shows that the property renamed the group
    // itself.
    ASSERT_TRUE(flows.row(u"Printers"_s));
    EXPECT_TRUE(flows.row(u"Printers"_s)->toolTip(0).contains("Daily work"_L1));
    QTest::qWait(QApplication::doubleClickInterval() + 300); // from then on, a click renames what is selected
    flows.click(u"A"_s);
    EXPECT_TRUE(shows(u"A"_s));
    // Selecting an element inside the flow moves the pane from the flow to that element. Leaving
    // for B and returning must show the flow again, not the element.
    FlowView &flow = *flows.designer.flow(u"A"_s);
    flow.select({flow.flow()->getFlowObjects().first().getId()});
    EXPECT_TRUE(shows(u"In"_s));
    flows.click(u"B"_s);
    flows.click(u"A"_s);
    EXPECT_TRUE(shows(u"A"_s)) << "what was chosen last";
}

TEST(FlowPane, CopiesAreFlowsOfTheirOwn)
{
    Flows flows;
    flows.click(u"A"_s);
    QTest::keySequence(&flows.tree(), QKeySequence::Copy);
    QTest::keySequence(&flows.tree(), QKeySequence::Paste);
    EXPECT_TRUE(waitFor([&] { return flows.designer.flow(u"A [Copy]"_s); }));
    EXPECT_NE(flows.designer.flow(u"A [Copy]"_s)->flowId(), flows.designer.flow(u"A"_s)->flowId());
    EXPECT_TRUE(waitFor([&] { return flows.row(u"A [Copy]"_s); }));
    // The copy goes directly below its original: with A at index 0 it lands at 1.
    EXPECT_EQ(flows.tree().indexOfTopLevelItem(flows.row(u"A [Copy]"_s)),
              flows.tree().indexOfTopLevelItem(flows.row(u"A"_s)) + 1);
    EXPECT_TRUE(waitFor([&] { return flows.tree().currentItem() == flows.row(u"A [Copy]"_s); })) << "F2 would rename another";

    flows.group(u"Customers"_s, {u"B"_s, u"C"_s});
    flows.click(u"Customers"_s);
    QTest::keySequence(&flows.tree(), QKeySequence::Copy);
    flows.click(u"A"_s);
    QTest::keySequence(&flows.tree(), QKeySequence::Paste);
    EXPECT_TRUE(waitFor([&] { return flows.designer.flow(u"C [Copy]"_s) && flows.row(u"C [Copy]"_s); }));
    // Two groups are now called Customers and a lookup by name would give just the first, so the
    // new one is reached through its child.
    const QTreeWidgetItem *group = flows.row(u"B [Copy]"_s)->parent();
    ASSERT_TRUE(group && group->childCount() == 2);
    EXPECT_EQ(group->text(0), u"Customers"_s);
    EXPECT_NE(group, flows.row(u"B"_s)->parent());
}

TEST(FlowPane, DeletesOnlyWhatTheServerHasRemoved)
{
    Flows flows;
    flows.server.refuse(u"RemoveFlow"_s);
    flows.click(u"A"_s);
    // The key is pressed only once the action is enabled, which happens some time after the
    // selection.
    ASSERT_TRUE(waitFor([&] { return flows.designer.isEnabled(u"deleteFlowsAction"_s); }));
    QTest::keyClick(&flows.tree(), Qt::Key_Delete);
    flows.designer.answer(u"Confirm flow removal"_s, u"Yes"_s);
    QMessageBox *refusal = flows.designer.message(u"Flow removal failed"_s);
    ASSERT_TRUE(refusal);
    refusal->close();
    EXPECT_TRUE(flows.row(u"A"_s));
    flows.server.heal();
    // No new click is needed: A is still selected after the refusal, so the same key now removes
    // it.
    QTest::keyClick(&flows.tree(), Qt::Key_Delete);
    flows.designer.answer(u"Confirm flow removal"_s, u"Yes"_s);
    EXPECT_TRUE(waitFor([&] { return !flows.row(u"A"_s); }));
}

TEST(FlowPane, AGroupGoesWithItsFlows)
{
    Flows flows;
    flows.group(u"Customers"_s, {u"A"_s, u"B"_s});
    flows.click(u"Customers"_s);
    ASSERT_TRUE(waitFor([&] { return flows.designer.isEnabled(u"deleteFlowsAction"_s); }));
    QTest::keyClick(&flows.tree(), Qt::Key_Delete);
    flows.designer.answer(u"Confirm flow removal"_s, u"Yes"_s);
    EXPECT_TRUE(waitFor([&] { return !flows.row(u"Customers"_s); }));
    EXPECT_TRUE(flows.row(u"C"_s));
}

TEST(FlowPane, AClickRenamesAndADoubleClickActivates)
{
    Flows flows;
    flows.server.refuse(u"SubmitFlow"_s, u"In"_s, u"Path"_s, u"Folder is missing"_s); // it stays as it is
    // The pauses are part of the input: the time between clicks decides what they mean.
    const int patience = QApplication::doubleClickInterval() + 300;
    const QPoint name = flows.tree().visualItemRect(flows.row(u"A"_s)).center();
    const auto isNaming = [&] { return flows.tree().viewport()->findChild<QLineEdit *>(); };
    flows.click(u"A"_s);
    QTest::qWait(patience);
    QTest::mouseDClick(flows.tree().viewport(), Qt::LeftButton, {}, name);
    EXPECT_TRUE(waitFor([&] { return flows.server.timesAsked(u"SubmitFlow"_s) == 1; }));
    EXPECT_TRUE(waitFor([&] { return flows.designer.flow(u"A"_s)->isEditable(); }));
    // A rename started by the first half of the double click would open its editor late, so the
    // test waits before it concludes that there is none.
    QTest::qWait(patience);
    EXPECT_FALSE(isNaming());
    QTest::mouseClick(flows.tree().viewport(), Qt::LeftButton, {}, name);
    EXPECT_TRUE(waitFor(isNaming));
}

TEST(FlowPane, TheHeaderSortsAndGivesTheOwnOrderBack)
{
    const QStringList own{u"c"_s, u"F10"_s, u"a"_s, u"F9"_s, u"B"_s, u"h"_s, u"g"_s, u"k"_s, u"j"_s, u"i"_s, u"m"_s, u"l"_s};
    // Case is ignored and digits compare as numbers: B stands between a and c, and F9 comes before
    // F10.
    const QStringList sorted{u"a"_s, u"B"_s, u"c"_s, u"F9"_s, u"F10"_s, u"g"_s, u"h"_s, u"i"_s, u"j"_s, u"k"_s, u"l"_s, u"m"_s};
    Flows flows(own);
    QHeaderView &header = *flows.tree().header();
    const auto order = [](const FlowTree &tree) {
        QStringList names;
        for (int i = 0; i < tree.topLevelItemCount(); ++i)
            names << tree.topLevelItem(i)->text(0);
        return names;
    };
    EXPECT_EQ(order(flows.tree()), own);
    // Three clicks on the same header go through ascending, descending and back to the own order.
    for (const QStringList &expected : {sorted, QStringList(sorted.rbegin(), sorted.rend()), own}) {
        QTest::mouseClick(header.viewport(), Qt::LeftButton, {}, {10, header.height() / 2});
        EXPECT_EQ(order(flows.tree()), expected);
        flows.click(u"B"_s); // the arrangement is stored
        FlowTree again(flows.designer.core().workspace().flows);
        // Without a sort column the second tree shows the stored order. It must equal the own
        // order each time, even while the visible tree is sorted.
        again.header()->setSortIndicator(-1, Qt::AscendingOrder);
        again.load();
        EXPECT_EQ(order(again), own);
    }
}

TEST(FlowPane, FindsFlowsAndLeadsToThem)
{
    Flows flows;
    // An empty group stays selected in the tree behind the results, to show later that commands
    // there don't reach it.
    flows.group(u"Customers"_s, {});
    flows.click(u"Customers"_s);
    auto *search = flows.pane().findChild<QLineEdit *>();
    auto *results = flows.pane().findChild<QListWidget *>();
    search->setFocus();
    QTest::keyClicks(search, u"b"_s);
    ASSERT_TRUE(waitFor([&] { return results->isVisible() && results->count() == 1; }));
    QTest::keyClick(search, Qt::Key_Down);
    EXPECT_EQ(flows.shown(), QStringList(u"B"_s));
    for (const QString &action : {u"createFlowAction"_s, u"markerMenu"_s})
        EXPECT_FALSE(flows.designer.isEnabled(action)) << action;
    // The text is now "b c", and either term is enough for a match, so B and C are both found.
    QTest::keyClicks(search, u" c"_s);
    ASSERT_TRUE(waitFor([&] { return results->count() == 2; }));
    QTest::keyClick(search, Qt::Key_Down);
    QTest::keyClick(results, Qt::Key_A, Qt::ControlModifier);
    EXPECT_EQ(flows.shown(), QStringList({u"B"_s, u"C"_s}));
    Workspace &workspace = flows.designer.core().workspace();
    workspace.shown.show({flows.designer.flow(u"C"_s)}); // its tile was opened
    EXPECT_EQ(flows.pane().selectedFlowIds(), QStringList(flows.designer.flow(u"C"_s)->flowId())) << "what commands are for";
    results->setCurrentRow(0);
    search->clear();
    EXPECT_TRUE(waitFor([&] { return flows.tree().isVisible() && flows.row(u"B"_s)->isSelected(); }));

    flows.click(u"Customers"_s);
    QTest::keyClicks(search, u"c"_s);
    // One result, although Customers also contains a c: groups are not listed.
    ASSERT_TRUE(waitFor([&] { return results->isVisible() && results->count() == 1; }));
    results->setCurrentRow(0);
    flows.designer.settle();
    QTest::keyClick(results, Qt::Key_Delete);
    flows.designer.answer(u"Confirm flow removal"_s, u"Yes"_s);
    EXPECT_TRUE(waitFor([&] { return !flows.row(u"C"_s); }));
    EXPECT_TRUE(flows.row(u"Customers"_s)) << "selected behind the results";

    const FlowView &other = *flows.designer.flow(u"A"_s);
    const QStringList in(other.flow()->getFlowObjects().first().getId());
    // A does not match the search text still entered, so leading to its element has to bring the
    // tree back.
    workspace.flows.showFlowElement(other.flowId(), in.first());
    EXPECT_TRUE(waitFor([&] { return flows.tree().isVisible() && flows.row(u"A"_s)->isSelected(); })) << "not among the results";
    EXPECT_EQ(other.selectedIds(), in);
}

TEST(FlowSearch, LooksAtTheFieldsThatOneSees)
{
    const std::shared_ptr<ZECore::Flow> flow = twoFolders(u"Jobs"_s);
    const FlowSearch sunday{.terms = {u"Sunday"_s}, .propertyValues = true};
    EXPECT_FALSE(sunday.in(*flow).matches) << "the usual last day";
    const ZECore::FlowObject in = flow->getFlowObjects().first();
    // The field with Sunday counts only once this one is set to Yes. The object is a handle on the
    // flow's data, so the change reaches the flow searched below.
    in.getField(u"DayOfWeekWindow"_s).setValue(u"Yes"_s);
    EXPECT_EQ(sunday.in(*flow).elementIds, QStringList(in.getId()));
}
