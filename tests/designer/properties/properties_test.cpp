// What people do in the properties pane: they type, choose from lists, and use the editors of a field.
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/values/value_document.h"
#include "corekit/variables/variable_manager.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/flow_view.h"
#include "designer/canvas/properties_pane.h"
#include "designer/properties/properties_explorer.h"
#include "designer/properties/property_values.h"
#include "designer/stand_in/stand_in.h"
#include "designer/widgets/await.h"
#include "designer/wizard/flow_builder.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QCheckBox>
#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTest>
#include <QToolButton>
#include <QTreeWidget>

using namespace Qt::StringLiterals;
using namespace Pictora;
using ZECore::FlowObject;
using ZECore::VariableType;

namespace {

// What follows an edit comes in a few turns of the event loop.
void settle()
{
    // A fixed number of turns, which does not wait for anything slow. Where an answer comes from a
    // dialog, a program or a server, the tests use waitFor instead.
    for (int turn = 0; turn < 10; ++turn) {
        QCoreApplication::processEvents();
        // processEvents() alone leaves objects given to deleteLater() alive here. An old cell
        // could then still be found by its name.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
}

// In -Rule-> Zip -> End, Out -> Zip
std::shared_ptr<ZECore::Flow> threeFolders()
{
    FlowBuilder flow(u"Jobs"_s);
    const FlowObject in = flow.add(u"Folder"_s, {64, 96}, {{u"Name"_s, u"In"_s}});
    const FlowObject out = flow.add(u"Folder"_s, {320, 96}, {{u"Name"_s, u"Out"_s}});
    const FlowObject zip = flow.add(u"Compress"_s, {192, 96}, {{u"Name"_s, u"Zip"_s}});
    flow.connect(in, zip, {{u"Name"_s, u"Rule"_s}});
    flow.connect(out, zip);
    flow.connect(zip, flow.add(u"Folder"_s, {192, 256}, {{u"Name"_s, u"End"_s}}));
    return flow.flow();
}

class Pane
{
public:
    explicit Pane(const std::shared_ptr<ZECore::Flow> &flow = threeFolders())
        : server({flow}), view(server.flow(u"1"_s), {}, connection), pane(shown)
    {
        pane.resize(320, 900);
        pane.show();
        shown.show({&view});
    }

    // Searches the view's present flow on every call, because an edit or another designer may have
    // replaced it. Without a match it gives an empty object; with equal names, the first.
    FlowObject find(const QString &name) const
    {
        for (const FlowObject &object : view.flow()->getFlowObjects())
            if (object.getName() == name)
                return object;
        return {};
    }
    QString value(const QString &name, const QString &field) const { return find(name).getFieldAsString(field); }
    void select(const QStringList &names)
    {
        // The view selects by id, so the names are looked up first. The rows follow in later turns
        // of the event loop, hence settle().
        QStringList ids;
        for (const QString &name : names)
            ids << find(name).getId();
        view.select(ids);
        settle();
    }
    QStringList rows() const // "Name: In"
    {
        QStringList rows;
        // Visits nested rows as well as top ones, so a row counts wherever it stands in the tree.
        for (QTreeWidgetItemIterator row(&pane.explorer()); *row; ++row)
            rows << (*row)->text(0) + u": "_s + (*row)->text(1);
        return rows;
    }
    // Takes the row in hand first, because only that row has a cell, named after its tag as in
    // "cell_JobState". The result is null if the row cannot be edited or its cell has no such
    // widget, and it may die when another row is taken.
    template<class Widget>
    Widget *cell(const QString &tag) // of the row in hand
    {
        pane.explorer().select(tag);
        settle();
        auto *cell = pane.explorer().findChild<QWidget *>(u"cell_"_s + tag);
        return cell ? cell->findChild<Widget *>() : nullptr;
    }
    // Replaces the whole text and commits it with Return. If there is no line to type into, the
    // assertion ends only this method and the test runs on, so the checks after it may fail as
    // well.
    void type(const QString &tag, const QString &text)
    {
        auto *line = cell<QLineEdit>(tag);
        ASSERT_TRUE(line);
        line->selectAll();
        QTest::keyClicks(line, text);
        QTest::keyClick(line, Qt::Key_Return);
        settle();
    }
    // Triggers the entry of the cell's menu whose object name is the editor, such as "inline" or
    // "filepatterns", without opening the menu. The editor must be among those that the field
    // offers.
    void chooseEditor(const QString &tag, const QString &editor)
    {
        auto *menu = cell<QMenu>(tag);
        ASSERT_TRUE(menu);
        menu->findChild<QAction *>(editor)->trigger();
        settle();
    }
    // Looks only into the first visible dialog, message boxes included, and gives null if the
    // widget is not there. A null name, written {}, fits any widget of the type, so it gives the
    // first one.
    template<class Widget>
    Widget *inDialog(const QString &name)
    {
        for (QWidget *window : QApplication::topLevelWidgets())
            if (auto *dialog = qobject_cast<QDialog *>(window); dialog && dialog->isVisible())
                return dialog->findChild<Widget *>(name);
        return nullptr;
    }
    void pressOk()
    {
        inDialog<QDialogButtonBox>({})->button(QDialogButtonBox::Ok)->click();
        settle();
    }

    // The order of these members counts: the view is made from the server's flow and the
    // connection, and the pane from the shown flows. Destruction runs backwards, so the pane goes
    // before what it shows.
    StandIn server;
    OstrelConnection connection;
    FlowView view;
    ShownFlows shown;
    // Mutable because rows() is const but has to reach the explorer through it.
    mutable PropertiesPane pane;
};

} // namespace

TEST(Properties, TypedAndChosenValuesAreOneStepEach)
{
    Pane pane;
    pane.select({u"In"_s});
    EXPECT_TRUE(pane.rows().contains("Scan every (seconds): Default"_L1));
    EXPECT_FALSE(pane.rows().filter(u"Allow from (hh:mm)"_s).size());

    // The field stands at its fixed "Default" until the inline editor is chosen.
    pane.chooseEditor(u"ScanEvery"_s, u"inline"_s);
    pane.type(u"ScanEvery"_s, u"25"_s);
    EXPECT_EQ(pane.value(u"In"_s, u"ScanEvery"_s), "25");

    // One click on the box, though another row was in hand.
    GuiLib::PropertiesExplorer &rows = pane.pane.explorer();
    const QTreeWidgetItem *window = rows.findItems(u"Time-of-day window"_s, Qt::MatchStartsWith | Qt::MatchRecursive).value(0);
    ASSERT_TRUE(window);
    const QRect value = rows.visualRect(rows.indexFromItem(window, 1));
    // Mouse events of an item view go to its viewport. The point lies ten pixels inside the value
    // column and halfway down the row, where the box is painted.
    QTest::mouseClick(rows.viewport(), Qt::LeftButton, {}, {value.left() + 10, value.center().y()});
    settle();
    EXPECT_EQ(pane.rows().filter(u"Allow from (hh:mm)"_s).size(), 1); // shown with the window
    pane.view.undoStack().undo();
    settle();
    EXPECT_EQ(pane.rows().filter(u"Allow from (hh:mm)"_s).size(), 0);
    // One undo took back the tick only. The 25 typed before is a step of its own and stays.
    EXPECT_EQ(pane.value(u"In"_s, u"ScanEvery"_s), "25");
}

TEST(Properties, TheRowInHandShowsOneTickBox)
{
    Pane pane;
    pane.select({u"In"_s});
    const auto *box = pane.cell<QCheckBox>(u"MiniStat"_s);
    ASSERT_TRUE(box);
    const GuiLib::PropertiesExplorer &rows = pane.pane.explorer();
    // The cell lies over the one that the row paints.
    EXPECT_EQ(box->parentWidget()->geometry(), rows.visualRect(rows.currentIndex().siblingAtColumn(1)));
}

TEST(Properties, TheKeyboardMarksTheRowThatItEnters)
{
    Pane pane;
    pane.select({u"In"_s});
    // Keyboard focus takes effect only in an active window, so this comes before setFocus().
    ASSERT_TRUE(QTest::qWaitForWindowActive(&pane.pane));
    GuiLib::PropertiesExplorer &rows = pane.pane.explorer();
    rows.setFocus(Qt::TabFocusReason);
    settle();
    // Entering with the Tab key must mark the first row, not merely make it current, or nobody
    // would see where the keyboard is.
    EXPECT_EQ(rows.selectedItems(), QList{rows.topLevelItem(0)});
}

TEST(Properties, ListsAreMadeInDialogs)
{
    Pane pane;
    pane.select({u"Rule"_s});
    pane.chooseEditor(u"IncludeMask"_s, u"filepatterns"_s);
    auto *text = pane.inDialog<QPlainTextEdit>(u"text"_s);
    ASSERT_TRUE(text);
    // The empty line between the two patterns must not become a value, so only two are expected
    // below.
    text->setPlainText(u"old*\n\n*.pdf"_s);
    pane.pressOk();
    // The edited value comes back after the dialog has closed, so the test waits for a part of it
    // before it reads the whole.
    const auto isSet = [&] { return pane.value(u"Rule"_s, u"IncludeMask"_s).contains("old"_L1); };
    ASSERT_TRUE(waitFor(isSet));
    const QString value = pane.value(u"Rule"_s, u"IncludeMask"_s);
    EXPECT_EQ(ZECore::XMLValueProcessor(value).values(), (QStringList{u"old*"_s, u"*.pdf"_s}));
    EXPECT_TRUE(pane.rows().contains("Include these files: old*; *.pdf"_L1));
}

TEST(Properties, SeveralElementsAreChangedTogether)
{
    Pane pane;
    pane.select({u"In"_s});
    pane.type(u"JobState"_s, u"New"_s);
    pane.select({u"In"_s, u"Out"_s});
    // A name belongs to one element, so its row goes when two are selected.
    EXPECT_FALSE(pane.rows().filter(u"Name:"_s).size());
    EXPECT_TRUE(pane.rows().contains("Attach job state: "_L1)) << "they differ";
    EXPECT_TRUE(pane.rows().contains("Scan every (seconds): Default"_L1));
    pane.type(u"JobState"_s, u"Waiting"_s);
    // Joining both values checks both elements at once: each must hold "Waiting".
    EXPECT_EQ(pane.value(u"In"_s, u"JobState"_s) + pane.value(u"Out"_s, u"JobState"_s), "WaitingWaiting");
    pane.view.undoStack().undo();
    // A single undo restores both elements, "New" for In and nothing for Out. Two steps would
    // leave one of them at "Waiting".
    EXPECT_EQ(pane.value(u"In"_s, u"JobState"_s) + pane.value(u"Out"_s, u"JobState"_s), "New");

    // Looking into an editor, which is empty since they differ, empties nothing.
    pane.chooseEditor(u"JobState"_s, u"sltextwithvar"_s);
    pane.pressOk();
    EXPECT_EQ(pane.value(u"In"_s, u"JobState"_s), "New");

    pane.select({u"In"_s});
    // The key alone ticks the box for In. Out is left as it was, which gives the mixed state
    // tested next.
    QTest::keyClicks(pane.cell<QCheckBox>(u"MiniStat"_s), u"y"_s);
    pane.select({u"In"_s, u"Out"_s});
    auto *box = pane.cell<QCheckBox>(u"MiniStat"_s);
    ASSERT_TRUE(box);
    EXPECT_EQ(box->checkState(), Qt::PartiallyChecked);
    // From the mixed state the first click sets both elements to Yes, and the second sets both to
    // No.
    box->click();
    EXPECT_EQ(pane.value(u"In"_s, u"MiniStat"_s) + pane.value(u"Out"_s, u"MiniStat"_s), "YesYes");
    // The same box is clicked again after the event loop has run, so the cell has to survive its
    // own edit.
    settle();
    box->click();
    EXPECT_EQ(pane.value(u"In"_s, u"MiniStat"_s) + pane.value(u"Out"_s, u"MiniStat"_s), "NoNo");
}

TEST(Properties, AnElementSaysWhatIsMissingAndWhatIsWrong)
{
    FlowBuilder flow(u"Jobs"_s);
    flow.add(u"Compress"_s, {64, 64}, {{u"Name"_s, u"Zip"_s}});
    // "25:00" has the right form but no such hour exists, so the warning has to judge the value
    // and not only its shape.
    flow.add(u"Folder"_s, {64, 192}, {{u"Name"_s, u"In"_s}, {u"TimeOfDayWindow"_s, u"Yes"_s}, {u"AllowFromHour"_s, u"25:00"_s}});
    flow.connect(flow.add(u"Folder"_s, {192, 64}), flow.add(u"MailSend"_s, {192, 192}, {{u"Name"_s, u"Mail"_s}}));
    Pane pane(flow.flow());
    const auto *warning = pane.pane.findChild<QLabel *>(u"warning"_s);
    pane.select({u"Mail"_s});
    // Either field would do, so the two are named together with "or". The "<" begins the markup
    // after them and thereby proves that nothing else is listed as missing.
    EXPECT_TRUE(warning->text().contains("filled in: To or Include attached email addresses<"_L1)) << warning->text();
    pane.select({u"Zip"_s});
    EXPECT_TRUE(warning->text().contains("Connect something to it."_L1)) << warning->text();
    pane.select({u"In"_s});
    EXPECT_TRUE(warning->text().contains("not valid"_L1)) << warning->text();
}

TEST(Properties, AFolderHasTheFieldsThatItsConnectionsNeed)
{
    Pane pane;
    // The colon ends the name, and exactly one row may match.
    const auto shows = [&pane](const QString &folder, const QString &name) {
        pane.select({folder});
        return pane.rows().filter(name + u':').size() == 1;
    };
    // In only sends, so it has the fields for picking up jobs. End only receives, so it has the
    // ones for putting jobs away and none for scanning.
    EXPECT_TRUE(shows(u"In"_s, u"Scan every (seconds)"_s) && shows(u"In"_s, u"Attach job state"_s));
    EXPECT_FALSE(shows(u"In"_s, u"Strip unique name"_s) || shows(u"In"_s, u"Ignore these subfolders"_s));
    EXPECT_FALSE(shows(u"End"_s, u"Scan every (seconds)"_s) || shows(u"End"_s, u"Attach job state"_s));
    EXPECT_TRUE(shows(u"End"_s, u"Strip unique name"_s));
}

TEST(Properties, WhatOneTypesGoesWhereOneTypedIt)
{
    Pane pane;
    pane.select({u"In"_s});
    auto *line = pane.cell<QLineEdit>(u"JobState"_s);
    ASSERT_TRUE(line);
    // Without Return the text is only in the line, not yet in the flow.
    QTest::keyClicks(line, u"Half"_s);
    pane.pane.update(); // the server has told something meanwhile
    settle();
    EXPECT_EQ(line->text(), "Half") << "is not taken away";
    EXPECT_EQ(pane.value(u"In"_s, u"JobState"_s), "");
    QTest::keyClicks(line, u"way"_s);
    // Leaving the element commits the unfinished text. It must go to In, where it was typed,
    // although Out is already the new selection.
    pane.select({u"Out"_s});
    EXPECT_EQ(pane.value(u"In"_s, u"JobState"_s), "Halfway");
    EXPECT_EQ(pane.value(u"Out"_s, u"JobState"_s), "");

    pane.chooseEditor(u"ScanEvery"_s, u"inline"_s);
    line = pane.cell<QLineEdit>(u"ScanEvery"_s);
    // A comma or a point could separate thousands or decimals, so both are refused like a word,
    // and the stored number stays.
    for (const QString &refused : {u"1,000"_s, u"1.000"_s, u"soon"_s}) {
        pane.type(u"ScanEvery"_s, refused);
        EXPECT_EQ(pane.value(u"Out"_s, u"ScanEvery"_s), "0") << refused;
    }
    // The refused text is still in the line. Escape brings back the stored value.
    QTest::keyClick(line, Qt::Key_Escape);
    EXPECT_EQ(line->text(), "0");
    // Choosing the editor that is already in use must not reset the value.
    pane.chooseEditor(u"ScanEvery"_s, u"inline"_s);
    EXPECT_EQ(pane.value(u"Out"_s, u"ScanEvery"_s), "0");
}

TEST(Properties, WhatIsTypedOverAFixedValueTakesItsPlace)
{
    Pane pane;
    pane.select({u"In"_s});
    // No editor is chosen first here, unlike in the tests above: typing by itself has to leave the
    // fixed value.
    for (const auto &[field, text] : {std::pair(u"Path"_s, u"/srv/in"_s), {u"ScanEvery"_s, u"25"_s}}) {
        pane.type(field, text);
        EXPECT_EQ(pane.value(u"In"_s, field), text);
    }
    // So can a folder that was chosen.
    edits::changeFields(pane.view, {pane.find(u"In"_s).getId()}, {{u"Path"_s, u"/srv/chosen"_s, u"choosefolder"_s}});
    // The field now belongs to the folder chooser, and typing must still replace what was chosen.
    pane.type(u"Path"_s, u"/srv/typed"_s);
    EXPECT_EQ(pane.value(u"In"_s, u"Path"_s), "/srv/typed");
}

TEST(Properties, ATimeCanBeTypedWithoutItsColon)
{
    FlowBuilder flow(u"Jobs"_s);
    const FlowObject in = flow.add(u"Folder"_s, {64, 64}, {{u"Name"_s, u"In"_s}, {u"TimeOfDayWindow"_s, u"Yes"_s}});
    // What a folder offers depends on its connections, so In gets one that leads out, as it has in
    // threeFolders().
    flow.connect(in, flow.add(u"Folder"_s, {192, 64}));
    Pane pane(flow.flow());
    pane.select({u"In"_s});
    pane.type(u"AllowFromHour"_s, u"0830"_s);
    EXPECT_EQ(pane.value(u"In"_s, u"AllowFromHour"_s), "08:30");
    // Read the same way, "2530" would be 25:30. It is refused, and the earlier 08:30 stays.
    pane.type(u"AllowFromHour"_s, u"2530"_s);
    EXPECT_EQ(pane.value(u"In"_s, u"AllowFromHour"_s), "08:30");
}

TEST(Properties, WhatTheServerWouldPassOverIsRefused)
{
    FlowBuilder flow(u"Jobs"_s);
    const FlowObject in =
        flow.add(u"SubmitHierarchy"_s, {64, 64},
                 {{u"Name"_s, u"In"_s}, {u"DayOfMonthWindow"_s, u"Yes"_s}, {u"AdjustedByRule1"_s, u"Excluding folders named"_s}});
    flow.connect(in, flow.add(u"Folder"_s, {192, 64}));
    Pane pane(flow.flow());
    pane.select({u"In"_s});
    const struct
    {
        QString field;
        QString value;
        QString refused;
    } cases[] = {
        {u"Day"_s, u"15"_s, u"32"_s}, {u"OnLevelsRule1"_s, u"2-5"_s, u"2;3"_s}, {u"OnLevelsRule1"_s, u"2, 4"_s, u"5-2"_s}};
    // Each pair types a good value and then a bad one, and the good one must remain. Levels may be
    // a range such as "2-5" or a list such as "2, 4", but not a range that runs backwards or a
    // list with semicolons. A month has no day 32.
    for (const auto &[field, value, refused] : cases) {
        pane.type(field, value);
        pane.type(field, refused);
        EXPECT_EQ(pane.value(u"In"_s, field), value) << refused;
    }
}

TEST(Properties, AFolderOnAnFtpServerIsStoredInItsBytes)
{
    FlowBuilder flow(u"Transfer"_s);
    flow.add(u"FTPSend"_s, {64, 64}, {{u"Name"_s, u"Send"_s}});
    Pane pane(flow.flow());
    pane.select({u"Send"_s});
    auto *line = pane.cell<QLineEdit>(u"FTPDirectory"_s);
    ASSERT_TRUE(line);
    line->selectAll();
    // Inserted in one piece, as pasting does. The blank and the line break at the end must both be
    // gone when the value is stored.
    line->insert(u"/Auftr\u00e4ge \n"_s); // as it comes from a copied line
    QTest::keyClick(line, Qt::Key_Return);
    settle();
    EXPECT_EQ(pane.value(u"Send"_s, u"FTPDirectory"_s), u"/Auftr\u00c3\u00a4ge"_s);
    EXPECT_TRUE(pane.rows().contains(u"FTP directory: /Auftr\u00e4ge"_s));
    EXPECT_EQ(line->text(), u"/Auftr\u00e4ge"_s);

    // Looking into an editor leaves the folder as it is.
    for (const QString &editor : {u"choosedir"_s, u"sltextwithvar"_s}) {
        pane.chooseEditor(u"FTPDirectory"_s, editor);
        // Of the two editors, only one that has a plain text field named "text" can be checked
        // here. It must show the letter and not the stored bytes.
        if (const auto *text = pane.inDialog<QPlainTextEdit>(u"text"_s)) {
            EXPECT_EQ(text->toPlainText(), u"/Auftr\u00e4ge"_s);
        }
        pane.inDialog<QDialogButtonBox>({})->button(QDialogButtonBox::Cancel)->click();
        settle();
        EXPECT_EQ(pane.value(u"Send"_s, u"FTPDirectory"_s), u"/Auftr\u00c3\u00a4ge"_s) << editor;
    }

    // The dialog's other values are one step, and without a connection the folder stays.
    pane.chooseEditor(u"FTPDirectory"_s, u"choosedir"_s);
    pane.inDialog<QLineEdit>(u"FTPServer"_s)->setText(u"ftp.example.com"_s);
    pane.inDialog<QLineEdit>(u"FTPLogin"_s)->setText(u"anna"_s);
    pane.pressOk();
    ASSERT_TRUE(waitFor([&] { return pane.value(u"Send"_s, u"FTPLogin"_s) == "anna"_L1; }));
    // Server and login came from one dialog, so one undo must empty both.
    pane.view.undoStack().undo();
    EXPECT_EQ(pane.value(u"Send"_s, u"FTPServer"_s) + pane.value(u"Send"_s, u"FTPLogin"_s), "");
    EXPECT_EQ(pane.value(u"Send"_s, u"FTPDirectory"_s), u"/Auftr\u00c3\u00a4ge"_s);
}

TEST(Properties, WhileAnEditorRunsTheRowsStay)
{
    // The test itself holds the answer, so the editor counts as running until it is given. That
    // leaves time to take the flow away in between.
    const GuiLib::Answer<GuiLib::EditedValue> answer;
    QString asked;
    GuiLib::PropertiesExplorer explorer([&](const GuiLib::EditorRequest &request) {
        asked = request.editorId;
        return answer.future();
    });
    explorer.show();
    // The editors are separated by semicolons, and what follows the bar is the file filter. The
    // chosen editor is stored without its filter, but the request must carry it.
    const GuiLib::PropertyDefinition image{.tag = u"Image"_s,
                                           .name = u"Image"_s,
                                           .type = u"path"_s,
                                           .editors = u"none;choosefile|Images (*.png);inline"_s,
                                           .value = u"/a.png"_s,
                                           .editor = u"choosefile"_s};
    explorer.showProperties(std::make_unique<GuiLib::PropertyCollection>(u"Flow"_s, QList{image}, nullptr));
    explorer.select(u"Image"_s);
    settle();
    auto *line = explorer.findChild<QLineEdit *>();
    QTest::mouseDClick(line, Qt::LeftButton);
    // Else the button counts as pressed in all tests that follow.
    QTest::mouseRelease(line, Qt::LeftButton);
    EXPECT_EQ(asked, "choosefile|Images (*.png)") << "with its filter";
    explorer.showProperties(nullptr);
    // The old row has to stay while its editor is still out. It goes only after the answer has
    // come, as the last check shows.
    EXPECT_EQ(explorer.topLevelItemCount(), 1);
    answer({u"/a.png"_s, u"choosefile"_s});
    settle();
    EXPECT_EQ(explorer.topLevelItemCount(), 0);
}

TEST(Properties, TheRowsGoBeforeTheirNewCellIsLaidOut)
{
    GuiLib::PropertiesExplorer explorer({});
    explorer.show();
    const GuiLib::PropertyDefinition name{.tag = u"Name"_s, .name = u"Name"_s, .type = u"string"_s, .editors = u"inline"_s};
    explorer.showProperties(std::make_unique<GuiLib::PropertyCollection>(u"Flow"_s, QList{name}, nullptr));
    explorer.select(u"Name"_s);
    settle();
    // Switching to read-only and back makes a new cell without a turn of the event loop, so the
    // cell is not yet laid out when the rows are removed. Calling settle() in between would miss
    // this case.
    explorer.setReadOnly(true);
    explorer.setReadOnly(false);
    ASSERT_TRUE(explorer.findChild<QLineEdit *>());
    explorer.showProperties(nullptr);
    settle();
    EXPECT_EQ(explorer.topLevelItemCount(), 0);
}

TEST(Properties, AnOutsideProgramEditsACopyOfTheFile)
{
    const QTemporaryDir folder;
    // The file is closed when the function ends, so its content is written out before a program
    // starts or reads it. A script needs the right to execute, which all files here are given.
    const auto makeFile = [&folder](const QString &name, const QByteArray &content) {
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(content) == content.size());
        file.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        return file.fileName();
    };
    // An unreadable file gives "missing", which cannot be mistaken for an empty one.
    const auto contentOf = [](const QString &path) {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray("missing");
    };
    // The script appends a line to the file named by its first argument, so it is easy to see
    // which file it was given.
    const QString program = makeFile(u"sharpen"_s, "#!/bin/sh\necho more >> \"$1\"\n");
    const QString settings = makeFile(u"web.xml"_s, "old\n");
    // Defines an element whose Settings field is edited by the script. The outer %1 takes the
    // program, and %2 puts a literal "%1" into the arguments as the place for the file. Both are
    // filled in a single pass, so that inserted "%1" is not replaced again.
    ASSERT_TRUE(ZECore::FlowStaticInfoManager::instance().setStaticPlugin(
        u"<Object Class=\"object\" Id=\"\"><Fields><Type Editor=\"hide\">Sharpen</Type><Name/><Settings Editor=\"external\" "
        "Type=\"path\" ExternalApplication=\"%1\" ExternalArgForEdit=\"&quot;%2&quot;\"/></Fields></Object>"_s.arg(program,
                                                                                                                   u"%1"_s),
        {}));
    FlowBuilder flow(u"Pictures"_s);
    const FlowObject element = flow.add(u"Sharpen"_s, {64, 64}, {{u"Name"_s, u"Web"_s}, {u"Settings"_s, settings}});
    element.getField(u"Settings"_s).setProperty(u"ExternalApplication"_s, u"/bin/false"_s); // what a flow says is not believed

    Pane pane(flow.flow());
    pane.select({u"Web"_s});
    auto *button = pane.cell<QToolButton>(u"Settings"_s);
    ASSERT_TRUE(button);
    button->click();
    settle();
    ASSERT_TRUE(waitFor([&] { return pane.inDialog<QPushButton>({}); }));
    auto *start = pane.inDialog<QPushButton>({});
    ASSERT_TRUE(start);
    EXPECT_TRUE(qobject_cast<QMessageBox *>(start->window())->text().contains(program)) << "asks before the first run";
    start->click();
    // The program runs on its own, so the test waits until the field names another file than the
    // one it began with.
    ASSERT_TRUE(waitFor([&] { return pane.value(u"Web"_s, u"Settings"_s) != settings; }));
    EXPECT_EQ(contentOf(pane.value(u"Web"_s, u"Settings"_s)), "old\nmore\n");
    // The original keeps its old content, because the added line went into the copy that the field
    // now names.
    EXPECT_EQ(contentOf(settings), "old\n");
}

TEST(Properties, ARunningFlowIsOnlyShown)
{
    Pane pane;
    pane.view.setState(ZECore::FlowState::Running);
    pane.select({u"In"_s});
    // A running flow gives no cell at all, so there is nothing to type into.
    EXPECT_FALSE(pane.cell<QLineEdit>(u"JobState"_s));
}

TEST(Properties, AnEditThatComesTooLateIsNotLostInSilence)
{
    // What another designer does while the editor is open.
    const std::function<void(Pane &)> changes[] = {
        [](Pane &pane) { pane.view.setState(ZECore::FlowState::Running); },
        [](Pane &pane) {
            // The shown flow is not changed in place. The other designer's version is a clone
            // without In, frozen before the view takes it over.
            const std::shared_ptr<ZECore::Flow> rest = pane.view.flow()->clone();
            rest->removeFlowObject(pane.find(u"In"_s).getId());
            pane.view.replaceFlow(rest->freeze());
        },
    };
    for (const auto &change : changes) {
        Pane pane;
        pane.select({u"In"_s});
        pane.chooseEditor(u"JobState"_s, u"sltextwithvar"_s);
        pane.inDialog<QPlainTextEdit>(u"text"_s)->setPlainText(u"a long text"_s);
        // The change comes after the text was written and before OK, so the edit has nowhere to go
        // when it arrives.
        change(pane);
        pane.pressOk();
        EXPECT_EQ(pane.value(u"In"_s, u"JobState"_s), "");
        auto *button = pane.inDialog<QPushButton>({});
        ASSERT_TRUE(button);
        // The message has to carry the typed text, so that it can still be copied out.
        EXPECT_TRUE(qobject_cast<QMessageBox *>(button->window())->informativeText().contains("a long text"_L1));
        // The box must be closed, or inDialog() could find it in the next round instead of the
        // editor.
        button->click();
        settle();
    }
}

TEST(Properties, TheToolTipOfAPdfPresetNamesItAsItsApplicationDoes)
{
    struct Owner : IPropertyParent
    {
        // The angle brackets are part of the name. A tooltip can be read as rich text, where they
        // would pass for a tag and vanish, so the test expects them escaped.
        QString presetDisplayName() const override { return u"[Press <Quality>]"_s; }
    };
    const GuiLib::IProperty preset({.tag = u"AdobePDFPreset"_s, .editors = u"askplugin"_s, .value = u"any"_s},
                                   std::make_shared<Owner>());
    EXPECT_TRUE(preset.toolTip().contains("([Press &lt;Quality&gt;])"_L1)) << preset.toolTip();
}

TEST(Properties, ValuesAreShownAsPeopleReadThem)
{
    using GuiLib::propertyDisplayText;
    EXPECT_EQ(propertyDisplayText(u"path"_s, {}, u"#automanaged#"_s, u"automanaged;choosefolder"_s), "Auto-managed");
    // The value must not appear in the row, so "abc" gives only stars.
    EXPECT_EQ(propertyDisplayText(u"password"_s, u"inline"_s, u"abc"_s, u"inline"_s), "***");
    // An empty line and the breaks around it shrink to one blank, since a row has a single line.
    EXPECT_EQ(propertyDisplayText(u"string"_s, u"description"_s, u"a\n\nb"_s, u"description"_s), "a b");
    const QString passwords = ZECore::XMLValueProcessor::generateXMLValue(u"passwdef"_s, QStringList{u"secret"_s});
    EXPECT_EQ(propertyDisplayText(u"stringlist"_s, u"passwdef"_s, passwords, u"passwdef"_s), "Passwords defined");
    // The longer summary must keep the password to itself as well, not only the short text in the
    // row.
    EXPECT_FALSE(GuiLib::propertyValueSummary(u"Passwords"_s, u"stringlist"_s, u"passwdef"_s, passwords, u"passwdef"_s)
                     .contains("secret"_L1));

    using Op = ZECore::VariableOperation;
    const ZECore::Condition condition{
        .terms =
            {{.variable = {u"Job.Size"_s, {}}, .operation = Op::Greater, .value = u"100"_s, .valueType = VariableType::Integer},
             {.variable = {u"Metadata.Text"_s, {{u"Path"_s, u"/order"_s}}}, .operation = Op::Equal, .value = u"A 1"_s}},
        .combinations = {ZECore::Combination::And}};
    // A number stands bare, while a text gets quotes that show where it begins and ends. A
    // variable with parameters is put in brackets, and one without stands by its name alone.
    EXPECT_EQ(GuiLib::enteredExpression(u"conditionwithvar"_s, ZECore::VariableManager::getXMLfromCondition(condition)),
              "Job.Size greater than 100 AND [Metadata.Text:Path=\"/order\"] equal to 'A 1'");
}
