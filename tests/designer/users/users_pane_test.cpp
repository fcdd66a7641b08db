/*
 * Drives the users pane through its widgets and checks what it shows and what reaches the user
 * database. The server object answers GetUserDatabase with the path of that database, so a test
 * can open a second connection to it, either to read what was stored or to act as another
 * designer. The server is created before the designer that talks to it and outlives it. Changes
 * from outside reach the pane later, which is why the tests wait for them.
 */
#include "designer/users/users_pane.h"

#include "corekit/base/sqlite_file.h"
#include "designer/shell/designer.h"
#include "designer/shell/view_modes.h"
#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"
#include "designer/users/users_file.h"
#include "designer/widgets/look.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QCheckBox>
#include <QComboBox>
#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QTest>
#include <QTreeWidget>
#include <QWheelEvent>

using namespace Qt::StringLiterals;

// Follows one user through the removal of both groups. After each step the database is asked,
// because the pane could show one thing and store another.
TEST(UsersPane, StoresANewGroupAndGivesNobodyTheRightsOfAnother)
{
    StandIn server{{twoFolders(u"Jobs"_s)}};
    // Opens the database anew at each call, so it reports what is stored for the first user and
    // not what a connection or the pane remembers.
    const auto anna = [&server] {
        ZECore::ClientUserDBManager users;
        EXPECT_TRUE(users.openDatabase(server.answer(u"GetUserDatabase"_s)));
        const std::optional<ZECore::QuillonGroup> group = users.getUsers()->first().getGroup();
        return users.getUsers()->first().fullName + u", "_s + (group ? group->getGroupName() : u"no group"_s);
    };
    GuiLib::applyLook(*qApp);
    Designer designer;
    ASSERT_TRUE(designer.start());
    designer.choose(u"usersViewAction"_s);
    const QWidget &pane = designer.window().usersPane();
    auto *group = pane.findChild<QComboBox *>(u"userGroup"_s);
    ASSERT_TRUE(waitFor([&] { return group->currentText() == "Prepress"_L1; }));
    const QPointF place = group->rect().center();
    // A delta of 120 is one notch upwards, which would normally move a combo box to the entry
    // above. Here the group must stay "Prepress", whereas the Up key below does move it to
    // "Customers" and stores that at once.
    QWheelEvent turn(place, group->mapToGlobal(place), {}, {0, 120}, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(group, &turn); // on the way to a list
    EXPECT_EQ(anna(), "Anna Example, Prepress");
    QTest::keyClick(group, Qt::Key_Up);
    EXPECT_EQ(anna(), "Anna Example, Customers");

    pane.findChild<QPushButton *>(u"removeGroup"_s)->click();
    designer.answer(u"Remove group"_s, u"Remove"_s);
    // An index of -1 means that no entry is chosen. Sliding to the remaining group would give the
    // user its rights.
    ASSERT_TRUE(waitFor([&] { return group->currentIndex() < 0; })); // "Prepress" is still there
    auto *fullName = pane.findChild<QLineEdit *>(u"fullName"_s);
    fullName->setText(u"Anna B"_s);
    // Storing another field must not write a group along with it while none is chosen.
    QTest::keyClick(fullName, Qt::Key_Return);
    EXPECT_EQ(anna(), "Anna B, no group");

    pane.findChild<QPushButton *>(u"removeGroup"_s)->click();
    designer.answer(u"Remove group"_s, u"Remove"_s);
    // With the last group gone there is none to put a new user in, so the button has to be
    // disabled.
    ASSERT_TRUE(waitFor([&] { return !pane.findChild<QPushButton *>(u"newUser"_s)->isEnabled(); }));
    EXPECT_TRUE(fullName->isVisible()) << "she can be changed without any group";
}

TEST(UsersPane, KeepsWhatIsTypedAndShowsOnlyRightsThatAreStored)
{
    StandIn server{{twoFolders(u"Jobs"_s)}};
    Designer designer;
    ASSERT_TRUE(designer.start());
    designer.choose(u"usersViewAction"_s);
    const QWidget &pane = designer.window().usersPane();
    ASSERT_TRUE(waitFor([&] { return pane.isEnabled(); }));
    pane.findChild<QPushButton *>(u"newUser"_s)->click();
    auto *name = pane.findChild<QLineEdit *>(u"userName"_s);
    auto *users = pane.findChild<QTreeWidget *>(u"users"_s);
    ASSERT_EQ(users->currentItem()->text(0), "New User 1");
    // The name is half typed and not yet stored when the signal makes the pane react. "Ber" has to
    // survive with the cursor at its end, so that typing "ta" gives "Berta"; a reload of the
    // stored name would spoil it.
    name->setText(u"Ber"_s);
    emit designer.core().workspace().flows.pointsChanged(); // somebody's flow has come
    QCoreApplication::processEvents();
    QTest::keyClicks(name, u"ta"_s);
    QTest::keyClick(name, Qt::Key_Return);
    EXPECT_EQ(users->currentItem()->text(0), "Berta");
    // Taken while the name is valid, as the measure for the colour that marks a fault.
    const QColor usual = name->palette().base().color();
    name->setText(u"anna"_s);
    EXPECT_NE(name->palette().base().color(), usual);
    EXPECT_EQ(pane.findChild<QLabel *>(u"userNameFault"_s)->text(), "Another user has this name.");
    name->setText(u"Berta: proofs"_s);
    EXPECT_EQ(pane.findChild<QLabel *>(u"userNameFault"_s)->text(), "A name can't hold ':' or ';'.");
    // Return on a faulty name stores nothing: the field goes back to "Berta", the last valid name,
    // and the fault text is cleared.
    QTest::keyClick(name, Qt::Key_Return);
    EXPECT_EQ(name->text(), "Berta");
    EXPECT_EQ(pane.findChild<QLabel *>(u"userNameFault"_s)->text(), "");
    EXPECT_EQ(users->findItems(u"New User 1"_s, Qt::MatchExactly).size(), 0);
    users->selectAll();
    EXPECT_FALSE(name->isEnabled()); // or one of them would get it

    ZECore::SqliteFile file;
    ASSERT_TRUE(file.open(server.answer(u"GetUserDatabase"_s), ZECore::SqliteFile::Mode::ReadWrite));
    // From now on each update of a row in groups fails, while reading still works. The click below
    // therefore changes a right that can't be stored.
    ASSERT_TRUE(file.exec("CREATE TRIGGER full BEFORE UPDATE ON groups BEGIN SELECT RAISE(ABORT,'full'); END"));
    auto *all = pane.findChild<QCheckBox *>();
    // Remembered because the test holds for either state: after the message the box must show the
    // stored right again, not the clicked one.
    const bool wasOn = all->isChecked();
    all->click();
    EXPECT_TRUE(designer.message(u"Groups"_s));
    EXPECT_TRUE(waitFor([&] { return all->isChecked() == wasOn; }));
}

TEST(UsersPane, ShowsWhatAnotherDesignerHasStored)
{
    StandIn server;
    Designer designer;
    ASSERT_TRUE(designer.start());
    designer.choose(u"usersViewAction"_s);
    const QWidget &pane = designer.window().usersPane();
    const auto *groups = pane.findChild<QTreeWidget *>(u"groups"_s);
    ASSERT_TRUE(waitFor([&] { return pane.isEnabled() && groups->topLevelItemCount() > 0; }));
    // A second connection to the same file plays the other designer.
    ZECore::ClientUserDBManager theirs;
    ASSERT_TRUE(theirs.openDatabase(server.answer(u"GetUserDatabase"_s)));
    ASSERT_TRUE(theirs.createGroup(u"Theirs"_s));
    EXPECT_TRUE(waitFor([&] { return !groups->findItems(u"Theirs"_s, Qt::MatchExactly).isEmpty(); }));

    // Both names are stored right before the clicks, without waiting for the pane to show them. As
    // number 1 is taken in the database, the pane has to arrive at 2, which it could not tell from
    // its own lists.
    ASSERT_TRUE(theirs.createUser(u"New User 1"_s, theirs.getGroups().first()) && theirs.createGroup(u"New Group 1"_s));
    pane.findChild<QPushButton *>(u"newUser"_s)->click();
    pane.findChild<QPushButton *>(u"newGroup"_s)->click();
    EXPECT_EQ(pane.findChild<QLabel *>(u"userTitle"_s)->text(), "New User 2") << "although theirs doesn't show yet";
    EXPECT_EQ(groups->currentItem()->text(0), "New Group 2");
}

TEST(UsersPane, SelectsNobodyElseWhenAnotherDesignerChangesUsers)
{
    StandIn server;
    ZECore::ClientUserDBManager theirs;
    ASSERT_TRUE(theirs.openDatabase(server.answer(u"GetUserDatabase"_s)));
    const ZECore::QuillonGroup group = theirs.getGroups().first();
    // Both users exist before the designer starts, so its first load already contains them.
    ZECore::QuillonUser yuri = theirs.createUser(u"yuri"_s, group).value();
    const ZECore::QuillonUser zoe = theirs.createUser(u"zoe"_s, group).value();
    Designer designer;
    ASSERT_TRUE(designer.start());
    designer.choose(u"usersViewAction"_s);
    const QWidget &pane = designer.window().usersPane();
    const auto *users = pane.findChild<QTreeWidget *>(u"users"_s);
    // value(0) gives null when nothing is found, so the result also serves as a condition.
    const auto row = [&](const QString &name) { return users->findItems(name, Qt::MatchExactly).value(0); };
    ASSERT_TRUE(waitFor([&] { return pane.isEnabled() && row(u"zoe"_s); }));
    const auto selected = [&] {
        QStringList names;
        for (const QTreeWidgetItem *each : users->selectedItems())
            names << each->text(0);
        return names;
    };
    // Drops the selection of the first row, so that exactly yuri and zoe are selected.
    users->topLevelItem(0)->setSelected(false);
    row(u"yuri"_s)->setSelected(true);
    row(u"zoe"_s)->setSelected(true);
    // A rename changes the text of the row but not the user, so the selection has to follow the
    // user to "yvonne".
    yuri.userName = u"yvonne"_s;
    ASSERT_TRUE(yuri.submit());
    ASSERT_TRUE(waitFor([&] { return row(u"yvonne"_s); }));
    EXPECT_EQ(selected(), QStringList({u"yvonne"_s, u"zoe"_s}));
    theirs.removeUser(yuri);
    theirs.removeUser(zoe);
    // Waiting for zoe is enough, since she is removed last. The selection must then be empty
    // instead of passing to a neighbour.
    ASSERT_TRUE(waitFor([&] { return !row(u"zoe"_s); }));
    EXPECT_EQ(selected(), QStringList()) << "'Remove' asks no question for a single user";
}

TEST(UsersPane, TheArrowKeysGoOnWhereAUserHasGone)
{
    StandIn server{{twoFolders(u"Jobs"_s)}};
    ZECore::ClientUserDBManager database;
    ASSERT_TRUE(database.openDatabase(server.answer(u"GetUserDatabase"_s)));
    // In order the rows are xaver, yuri, zoe, zola, zora, zula. Without yuri, Down must reach zoe;
    // without zoe and zola, it must reach zora. A row stands behind each target, so a step too far
    // would show.
    for (const QString &name : {u"xaver"_s, u"yuri"_s, u"zoe"_s, u"zola"_s, u"zora"_s, u"zula"_s})
        ASSERT_TRUE(database.createUser(name, database.getGroups().first()));
    Designer designer;
    ASSERT_TRUE(designer.start());
    designer.choose(u"usersViewAction"_s);
    const QWidget &pane = designer.window().usersPane();
    auto *users = pane.findChild<QTreeWidget *>(u"users"_s);
    const auto row = [users](const QString &name) { return users->findItems(name, Qt::MatchExactly).value(0); };
    ASSERT_TRUE(waitFor([&] { return pane.isEnabled() && row(u"yuri"_s); }));
    users->setCurrentItem(row(u"yuri"_s));
    QPushButton &remove = *users->parentWidget()->findChild<QPushButton *>(u"removeUser"_s);
    // The button is focused and pressed by key, as click() would not move the focus, and the test
    // is about where the focus goes afterwards.
    remove.setFocus();
    QTest::keyClick(&remove, Qt::Key_Space);
    ASSERT_FALSE(row(u"yuri"_s));
    // Checked on its own, because keyClick sends the key straight to the list whether or not it
    // has the focus.
    ASSERT_EQ(QApplication::focusWidget(), users);
    QTest::keyClick(users, Qt::Key_Down);
    EXPECT_TRUE(row(u"zoe"_s)->isSelected());

    // Two are removed after a question, which has the keyboard meanwhile.
    QTest::keyClick(users, Qt::Key_Down, Qt::ShiftModifier);
    // Shift and Down have extended the selection from zoe to zola, so this removal concerns two
    // users.
    remove.setFocus();
    QTest::keyClick(&remove, Qt::Key_Space);
    user::press(*user::frontDialog(), u"Remove"_s);
    ASSERT_TRUE(waitFor([&] { return !row(u"zoe"_s); }));
    // Asks the window for its own focus widget, which is known even if the window is not active
    // again after the dialog.
    EXPECT_EQ(designer.window().focusWidget(), users);
    QTest::keyClick(users, Qt::Key_Down);
    EXPECT_TRUE(row(u"zora"_s)->isSelected());
}

TEST(UsersPane, ShowsThePointsOfFlowsThatAreLoadedAfterIt)
{
    const StandIn server{exampleFlows()};
    Designer designer;
    // The mode is set before start-up, so the pane is already chosen while the flows are still to
    // come. Their points have to be added to it later.
    Pictora::ViewMode::setCurrent(Pictora::ViewMode::Users);
    const QFuture<bool> started = designer.core().startUp();
    ASSERT_TRUE(waitFor([&] { return started.isFinished(); }));
    const auto *points = designer.window().usersPane().findChild<QTreeWidget *>(u"submitPoints"_s);
    EXPECT_TRUE(waitFor([&] { return points->topLevelItemCount() > 0; }));
    // setCurrent takes no designer, so the mode is put back before other tests run.
    Pictora::ViewMode::setCurrent(Pictora::ViewMode::Design);
}

TEST(UsersPane, TellsOfADatabaseThatDoesNotOpenAndOpensItWhenTheServerIsBack)
{
    StandIn server{{twoFolders(u"Jobs"_s)}};
    Designer designer;
    ASSERT_TRUE(designer.start());
    // The working path is kept before the answer is replaced, to be given back below.
    const QString path = server.answer(u"GetUserDatabase"_s);
    server.setAnswer(u"GetUserDatabase"_s, u"/no/such/users.db"_s);
    designer.choose(u"usersViewAction"_s);
    EXPECT_TRUE(designer.message(u"Databas Error"_s));

    server.setAnswer(u"GetUserDatabase"_s, path);
    // Emitted by hand in place of a real reconnection. The pane has to ask for the path again, as
    // the one it got before can't be opened.
    emit designer.core().workspace().watch.answersAgain();
    EXPECT_TRUE(waitFor([&] { return designer.window().usersPane().isEnabled(); }));
}

namespace {

// The pane hands out no pointer to its dialog, so it is looked for among the visible top-level
// windows. Null if none appears in time.
QFileDialog *exportDialog(Designer &designer)
{
    designer.window().usersPane().exportUsers();
    QFileDialog *dialog = nullptr;
    waitFor([&] {
        for (QWidget *window : QApplication::topLevelWidgets())
            if (auto *shown = qobject_cast<QFileDialog *>(window); shown && shown->isVisible())
                dialog = shown;
        return dialog;
    });
    return dialog;
}

void exportUsers(Designer &designer, const QString &path)
{
    QFileDialog *dialog = exportDialog(designer);
    // A failed ASSERT leaves just this helper; the calling test goes on.
    ASSERT_TRUE(dialog);
    dialog->findChild<QLineEdit *>()->setText(path);
    // accept() is protected in QFileDialog, so it is called by name through the meta-object.
    QMetaObject::invokeMethod(dialog, "accept");
}

} // namespace

// The users view is never chosen here, so the export itself has to see to it that the users are
// loaded.
TEST(UsersPane, ExportsUsersThatWereNeverShown)
{
    StandIn server{{twoFolders(u"Jobs"_s)}};
    Designer designer;
    ASSERT_TRUE(designer.start());
    QTemporaryDir folder;
    const QString path = folder.filePath(u"users.xml"_s);
    exportUsers(designer, path);
    ASSERT_TRUE(waitFor([&] { return QFile::exists(path); }));
    const auto users = Pictora::readUsers(path);
    EXPECT_TRUE(users && !users->isEmpty());
    // The second export has to propose the path of the first.
    QFileDialog *next = exportDialog(designer);
    ASSERT_TRUE(next);
    EXPECT_EQ(next->selectedFiles(), QStringList(path)) << "to replace it";
    next->reject();
}

TEST(UsersPane, ShowsAndExportsNoPartOfTheUsersWhenTheDatabaseIsDamaged)
{
    StandIn server{{twoFolders(u"Jobs"_s)}};
    Designer designer;
    ASSERT_TRUE(designer.start());
    ZECore::SqliteFile file;
    ASSERT_TRUE(file.open(server.answer(u"GetUserDatabase"_s), ZECore::SqliteFile::Mode::ReadWrite));
    ASSERT_TRUE(file.exec("ALTER TABLE users RENAME TO readable"));
    // The view takes the place of the table and adds a row whose json() call fails, as its text is
    // not JSON. The query can thus deliver good users before the error comes, and a reader that
    // stops there without checking would take a part for the whole.
    ASSERT_TRUE(file.exec("CREATE VIEW users AS SELECT * FROM readable UNION ALL "
                          "SELECT 99, 'zoe', json('damaged'), '', '', 0, NULL"));
    QTemporaryDir folder;
    const QString path = folder.filePath(u"users.xml"_s);
    exportUsers(designer, path);
    EXPECT_TRUE(designer.message(u"Databas Error"_s));
    // Not even a partial file may remain, since it would look like a complete export.
    EXPECT_FALSE(QFile::exists(path));
    EXPECT_FALSE(designer.window().usersPane().isEnabled());
}
