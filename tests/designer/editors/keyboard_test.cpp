// Every dialog fits a small screen and can be worked with the keyboard alone.
#include "designer/editors/editing.h"
#include "designer/editors/example_requests.h"
#include "designer/editors/location_path_dialog.h"
#include "designer/monitoring/pane_menus.h"
#include "designer/properties/properties_explorer.h"
#include "designer/properties/property_cell.h"
#include "designer/shell/designer.h"
#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"
#include "designer/users/users_pane.h"
#include "designer/widgets/access_keys.h"
#include "designer/widgets/new_password_dialog.h"
#include "designer/wizard/flow_wizard.h"

#include <QAbstractScrollArea>
#include <QAccessible>
#include <QButtonGroup>
#include <QDockWidget>
#include <QHeaderView>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QRadioButton>
#include <QShortcut>

using namespace Qt::StringLiterals;
using namespace user;

namespace {

// expectWorkable fails for a dialog that is larger than this in either direction.
constexpr QSize smallScreen(1366, 768);

// More than any window has controls.
constexpr int mostTabs = 50;

// Must come before pressKey, which sends its keys to the widget that has the focus. A failed
// ASSERT leaves this function but not the test that called it, so the caller goes on after a
// failure here.
void activate(QWidget &window)
{
    window.activateWindow();
    ASSERT_TRUE(waitFor([&] { return window.isActiveWindow(); }));
    ASSERT_TRUE(QApplication::focusWidget());
}

// The target is looked up anew for each press, so a run of presses follows the focus wherever the
// last one moved it. Pending events are handled before returning, because a press may open, close
// or switch off something by way of the event loop.
void pressKey(Qt::Key key)
{
    QTest::keyClick(QApplication::focusWidget(), key);
    QCoreApplication::processEvents();
}

// A part of another control, such as the line of a combo box, counts as that control.
bool isControl(const QWidget &widget)
{
    // Asked of the widget and of its parent. The line of an editable combo box is of a listed
    // kind, but so is the combo box around it, so just the combo box counts. The same goes for the
    // header inside a table view.
    const auto isOfKind = [](const QObject *object) {
        return qobject_cast<const QAbstractButton *>(object) || qobject_cast<const QLineEdit *>(object) ||
               qobject_cast<const QComboBox *>(object) || qobject_cast<const QAbstractItemView *>(object) ||
               qobject_cast<const QPlainTextEdit *>(object);
    };
    // Cells of the properties explorer are left out one by one. isReached judges the explorer as a
    // whole instead.
    const bool isInCell = qobject_cast<GuiLib::PropertyCell *>(widget.parent());
    return isOfKind(&widget) && !isInCell && !isOfKind(widget.parent()) && widget.isVisible() && widget.isEnabled();
}

// The widgets that the key keeps coming back to. After a trap they would be all the same.
QList<QPointer<QWidget>> roundOf(Qt::Key key)
{
    // The pointers are guarded, since a control may be deleted while the focus moves on. The first
    // 50 presses merely lead into the cycle and the next 50 are recorded. If the focus gets lost
    // on the way, the loop ends early and the short or empty list makes the caller's checks fail.
    QList<QPointer<QWidget>> visited;
    for (int count = 0; count < 2 * mostTabs && QApplication::focusWidget(); ++count) {
        pressKey(key);
        if (count >= mostTabs)
            visited << QApplication::focusWidget();
    }
    return visited;
}

// Arrow keys lead from one radio button to the others of its group.
bool isReached(QWidget *control, const QList<QPointer<QWidget>> &round)
{
    // There are three cases. The properties explorer counts as reached when the focus was on
    // anything inside it. A radio button in a group counts when one button of that group was
    // visited. Anything else, including a radio button without a group, must have been visited
    // itself.
    const auto *radio = qobject_cast<QRadioButton *>(control);
    if (qobject_cast<GuiLib::PropertiesExplorer *>(control))
        return std::any_of(round.begin(), round.end(), [control](const QWidget *each) { return control->isAncestorOf(each); });
    if (!radio || !radio->group())
        return round.contains(control);
    const QList<QAbstractButton *> group = radio->group()->buttons();
    return std::find_first_of(group.begin(), group.end(), round.begin(), round.end()) != group.end();
}

// Needs at least one area, and the areas must share a window, because just the window of the first
// is activated and Tab does not leave it.
void expectTabReachesAllIn(const QList<QWidget *> &areas)
{
    activate(*areas.first()->window());
    for (const Qt::Key key : {Qt::Key_Tab, Qt::Key_Backtab}) {
        const QList<QPointer<QWidget>> round = roundOf(key);
        // The areas are checked too, as findChildren leaves out the widget it is called on and a
        // pane may be a single control.
        QList<QWidget *> all = areas;
        for (const QWidget *area : areas)
            all += area->findChildren<QWidget *>();
        for (QWidget *control : std::as_const(all))
            EXPECT_TRUE(!isControl(*control) || isReached(control, round))
                << (key == Qt::Key_Tab ? "Tab" : "Shift+Tab") << " misses the " << control->metaObject()->className() << ' '
                << control->objectName() << ' ' << control->property("text").toString();
    }
}

// The letters that Alt offers, by the text that they are in. No two may be equal.
QMap<QString, QString> lettersIn(QDialog &dialog)
{
    // Has to live until the end of the function, so that it sees Alt go down and up again.
    const GuiLib::AccessKeys accessKeys(qApp);
    QMap<QString, QString> letters;
    // Alt stays down while the texts are read, since that is when they carry their letters. "&Add"
    // would give the letter Alt+A and be kept under "Add".
    QTest::keyPress(QApplication::focusWidget(), Qt::Key_Alt);
    for (const QWidget *widget : dialog.findChildren<QWidget *>()) {
        const QString text = widget->property("text").toString();
        const QString letter = QKeySequence::mnemonic(text).toString();
        // Hidden widgets are passed over: a page that is not on show may use the same letter as
        // the one that is.
        if (letter.isEmpty() || !widget->isVisible())
            continue;
        EXPECT_FALSE(letters.values().contains(letter)) << text;
        letters.insert(QString(text).remove(u'&'), letter);
    }
    QTest::keyRelease(QApplication::focusWidget(), Qt::Key_Alt);
    return letters;
}

// The window must be active already, because lettersIn sends Alt to the focused widget. Alt is up
// again when the texts are read here, so they are looked up without the '&', just as lettersIn has
// stored them.
void expectNamesAndLetters(QDialog &dialog)
{
    const QMap<QString, QString> letters = lettersIn(dialog);
    for (QWidget *control : dialog.findChildren<QWidget *>()) {
        if (!isControl(*control))
            continue;
        const QString name = QAccessible::queryAccessibleInterface(control)->text(QAccessible::Name);
        EXPECT_FALSE(name.isEmpty()) << "A screen reader has no name for " << control->metaObject()->className() << ' '
                                     << control->objectName();
        const QString text = control->property("text").toString();
        // OK and Cancel are exempt, as are buttons that show no text. Return and Escape have
        // checks of their own in expectReturnAccepts and expectEscapeCloses.
        const bool needsLetter =
            qobject_cast<QPushButton *>(control) && !text.isEmpty() && text != "OK"_L1 && text != "Cancel"_L1;
        EXPECT_TRUE(!needsLetter || letters.contains(text)) << "No letter for " << text;
    }
}

// The order matters: the Tab check activates the dialog, and the check of the letters relies on
// that. For the size, a dialog of 1400 by 700 would be cut to 1366 by 700 and so differ from
// itself.
void expectWorkable(QDialog &dialog)
{
    expectTabReachesAllIn({&dialog});
    expectNamesAndLetters(dialog);
    EXPECT_EQ(dialog.size(), dialog.size().boundedTo(smallScreen));
}

// Tabs to the first control in which Return has no meaning of its own.
void expectReturnAccepts(QDialog &dialog)
{
    activate(dialog);
    const QAbstractButton *ok = dialog.findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok);
    // Compares the exact class, so a line edit of a derived class does not count, nor does one
    // with a shortcut inside, as either may use Return for itself. The OK button is the other
    // place to stop.
    const auto isPlace = [ok](const QWidget *widget) {
        return widget == ok || (widget->metaObject() == &QLineEdit::staticMetaObject && !widget->findChild<QShortcut *>());
    };
    for (int count = 0; count < mostTabs && !isPlace(QApplication::focusWidget()); ++count)
        pressKey(Qt::Key_Tab);
    bool isAccepted = false;
    // The lambda refers to a local variable, so the connection is cut before this function
    // returns. The dialog lives on and may be accepted again.
    const auto watch = QObject::connect(&dialog, &QDialog::accepted, [&isAccepted] { isAccepted = true; });
    pressKey(Qt::Key_Return);
    QObject::disconnect(watch);
    EXPECT_TRUE(isAccepted);
}

void expectEscapeCloses(QDialog &dialog)
{
    // Closing may delete the dialog, after which the reference must not be used. The guarded
    // pointer turns null in that case, and the check accepts that as closed.
    const QPointer<QDialog> open(&dialog);
    activate(dialog);
    pressKey(Qt::Key_Escape);
    EXPECT_TRUE(!open || !open->isVisible());
}

} // namespace

TEST(Keyboard, WorksEveryEditor)
{
    for (const GuiLib::EditorRequest &request : exampleRequests()) {
        SCOPED_TRACE(qPrintable(request.editorId));
        {
            // Escape uses this dialog up, so Return gets a fresh one for the same request below.
            Editing editing(request);
            expectWorkable(*editing);
            expectEscapeCloses(*editing);
        }
        Editing editing(request);
        ASSERT_TRUE(waitFor([&] { return canPressOk(*editing); }));
        expectReturnAccepts(*editing);
    }
}

TEST(Keyboard, ReturnOnCancelChangesNothing)
{
    for (const GuiLib::EditorRequest &request : exampleRequests()) {
        SCOPED_TRACE(qPrintable(request.editorId));
        Editing editing(request);
        ASSERT_TRUE(waitFor([&] { return canPressOk(*editing); }));
        activate(*editing);
        bool isAccepted = false;
        QObject::connect(&*editing, &QDialog::accepted, [&isAccepted] { isAccepted = true; });
        // With the focus here, Return has to press Cancel and not the default button.
        button(*editing, u"Cancel"_s).setFocus();
        pressKey(Qt::Key_Return);
        // No modal widget may be left: the dialog has closed, and no question has opened in its
        // place.
        EXPECT_FALSE(isAccepted || QApplication::activeModalWidget());
    }
}

// The last useful press switches the button off, and the next one goes to whatever has the keyboard then.
TEST(Keyboard, OnePressTooManyOnAListsButtonChangesNothingElse)
{
    // Space presses the button that has the focus. The second one goes through pressKey again and
    // so lands on whatever the first has left focused.
    const auto pressTwice = [](QAbstractButton &button) {
        button.setFocus();
        pressKey(Qt::Key_Space);
        pressKey(Qt::Key_Space);
    };
    Editing fields("metadatafieldsedit", exampleValue(u"metadatafieldsedit"_s));
    activate(*fields);
    const QList<QPushButton *> buttons = (*fields).findChildren<QPushButton *>();
    // Found by its tool tip instead of by a text.
    const auto down = std::ranges::find(buttons, u"Move Down"_s, &QPushButton::toolTip);
    ASSERT_NE(down, buttons.end());
    // There are two fields, so one press takes "Order number" to the end and switches the button
    // off. The second Space must neither select the other field nor type into the label.
    pressTwice(**down);
    EXPECT_EQ(shown<QLineEdit>(*fields, "Label").text(), "Order number");

    Editing types("types");
    activate(*types);
    for (const QString &type : {u"PDF"_s, u"JPEG"_s}) {
        clickRow(*types, "offered", type);
        pressTwice(button(*types, u"Add >"_s));
    }
    // One row for each type, although each button was pressed twice.
    EXPECT_EQ(shown<QListWidget>(*types, "chosen").count(), 2);
}

TEST(Keyboard, ReachesTheArgumentsOfEachRowOfACondition)
{
    Editing editing("conditionwithvar", exampleValue(u"conditionwithvar"_s));
    activate(*editing);
    // Goes backwards until the list of rows has the focus, so that Down can select the second
    // term, Job.Size. The title checked at the end shows that the Tab round has not changed the
    // row.
    for (int count = 0; count < mostTabs && QApplication::focusWidget()->objectName() != "selector"_L1; ++count)
        pressKey(Qt::Key_Backtab);
    pressKey(Qt::Key_Down);
    expectTabReachesAllIn({&*editing});
    EXPECT_EQ(textOf(*editing, "variableTitle"), "Job.Size (Integer)");
}

TEST(Keyboard, WorksTheLocationPathInEachView)
{
    for (const QString &path : {u"/order/items"_s, u"count(//*)"_s}) {
        SCOPED_TRACE(qPrintable(path));
        // A plain path and a computed expression lead to different views, and each needs a type
        // that suits it: count yields a number.
        const QString type = path.startsWith(u'/') ? u"TextIndexed"_s : u"Integer"_s;
        GuiLib::LocationPathDialog dialog(std::make_shared<SampleOwner>(), {u"Order"_s, u"XML"_s, path, type}, nullptr);
        dialog.open();
        ASSERT_TRUE(waitFor([&] { return canPressOk(dialog); })) << textOf(dialog, "error");
        expectWorkable(dialog);
        expectReturnAccepts(dialog);
        // Accepting has merely hidden the dialog, which lives on the stack, so the same one can be
        // opened again for Escape.
        dialog.open();
        expectEscapeCloses(dialog);
    }
}

TEST(Keyboard, WorksTheSmallQuestions)
{
    QWidget pane;
    const QFuture<QString> name = GuiLib::askForText(pane, u"Name"_s, u"Enter it"_s, u"Proofs"_s);
    expectWorkable(*frontDialog());
    expectReturnAccepts(*frontDialog());
    // The offered text comes back unchanged. The future has to be finished by now, since result
    // would otherwise block.
    EXPECT_EQ(name.result(), "Proofs");

    Editing editing("choosedir");
    press(*editing, u"Anonymous"_s);
    QDialog &anonymous = *frontDialog(&*editing);
    expectWorkable(anonymous);
    expectEscapeCloses(anonymous);
    // Escape must close just the question and leave the editor beneath it open.
    EXPECT_TRUE((*editing).isVisible());
}

TEST(Keyboard, LeadsThroughTheWizard)
{
    Pictora::FlowWizard wizard(nullptr);
    wizard.show();
    activate(wizard);
    // Moves off the start that is selected at first. The loop then takes five rounds: one for the
    // name of the flow, two for servers and two for named entries. Return leads to the next page,
    // and Add makes an entry on all but the first.
    pressKey(Qt::Key_Down);
    for (const QString &field : {u"flowName"_s, u"Server"_s, u"Server"_s, u"Name"_s, u"Name"_s}) {
        SCOPED_TRACE(qPrintable(field));
        pressKey(Qt::Key_Return);
        if (field != "flowName"_L1) {
            button(wizard, u"Add"_s).setFocus();
            pressKey(Qt::Key_Space);
        }
        // Stops here if the focus is elsewhere, because the letters below would be typed into the
        // wrong control.
        ASSERT_EQ(QApplication::focusWidget()->objectName(), field);
        QTest::keyClicks(QApplication::focusWidget(), u"example"_s);
        if (field == "Server"_L1)
            type(wizard, "User", u"anna"_s);
        if (auto *types = wizard.findChild<QListWidget *>(u"types"_s); types && types->isVisible()) {
            types->setFocus();
            pressKey(Qt::Key_Space);
        }
        if (auto *folders = wizard.findChild<QListWidget *>(u"Folders"_s)) {
            // The list must be the very next stop after the name.
            pressKey(Qt::Key_Tab);
            ASSERT_TRUE(folders->hasFocus());
            pressKey(Qt::Key_Space);
        }
        expectWorkable(wizard);
    }
    // The first Return leaves the last page of the loop, and the second finishes the wizard, after
    // which flow returns the result.
    pressKey(Qt::Key_Return);
    expectWorkable(wizard);
    pressKey(Qt::Key_Return);
    ASSERT_TRUE(wizard.flow());
    EXPECT_EQ(wizard.flow()->getFlowObjects(ZECore::ElementType::MailSend).size(), 1);

    Pictora::FlowWizard samples(nullptr);
    samples.show();
    activate(samples);
    // End selects the last start, which leads to the list of samples instead of the pages above.
    pressKey(Qt::Key_End);
    pressKey(Qt::Key_Return);
    ASSERT_EQ(QApplication::focusWidget()->objectName(), "samples");
    ASSERT_TRUE(waitFor([&] { return button(samples, u"Finish"_s).isEnabled(); }));
    expectWorkable(samples);
    expectEscapeCloses(samples);
}

TEST(Keyboard, ReturnDoesNotCancelTheWizardWhereNextIsOff)
{
    Pictora::FlowWizard wizard(nullptr);
    wizard.show();
    activate(wizard);
    pressKey(Qt::Key_Down);
    pressKey(Qt::Key_Return);
    QTest::keyClicks(QApplication::focusWidget(), u"example"_s);
    pressKey(Qt::Key_Return);
    press(wizard, u"Add"_s);
    press(wizard, u"< Previous"_s);
    // Next works on the page with the flow's name, and the Return after it leads to the server
    // page, where Next is off because the added server is unnamed. The button that had the focus
    // is now disabled, so another Return could fall to Cancel.
    button(wizard, u"Next >"_s).setFocus();
    pressKey(Qt::Key_Return);
    ASSERT_FALSE(button(wizard, u"Next >"_s).isEnabled()) << "the server has no name yet";
    pressKey(Qt::Key_Return);
    EXPECT_TRUE(wizard.isVisible());
}

TEST(Keyboard, ReachesAllOfThePanes)
{
    StandIn server(exampleFlows());
    Designer designer;
    ASSERT_TRUE(designer.start());
    for (const QString &view :
         {u"designViewAction"_s, u"testViewAction"_s, u"runViewAction"_s, u"messagesViewAction"_s, u"statisticsViewAction"_s}) {
        SCOPED_TRACE(qPrintable(view));
        designer.choose(view);
        QList<QWidget *> panes;
        for (const QDockWidget *dock : designer.window().findChildren<QDockWidget *>())
            if (!dock->visibleRegion().isEmpty())
                panes << dock->widget();
        expectTabReachesAllIn(panes);
    }
    designer.choose(u"usersViewAction"_s);
    QWidget &pane = designer.window().usersPane();
    ASSERT_TRUE(waitFor([&] { return pane.isEnabled(); }));
    // activate insists on a focused widget, and switching the view need not leave one.
    pane.findChild<QWidget *>(u"users"_s)->setFocus();
    expectTabReachesAllIn({&pane});
    press(pane, u"Set Password"_s);
    expectWorkable(*frontDialog());
    expectEscapeCloses(*frontDialog());
}
