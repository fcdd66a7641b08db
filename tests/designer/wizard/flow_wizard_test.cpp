/*
 * Takes the flow wizard through its pages by its own buttons and fields, then examines the flow
 * that it built. The helper finds widgets by object name or button text and acts only on visible
 * ones, because several pages use the same names, such as "Server". flow() stays null until Finish
 * has been accepted, so the tests also use it to see whether the wizard refused.
 */
#include "designer/wizard/flow_wizard.h"

#include "corekit/tickets/ijt.h"
#include "corekit/values/value_document.h"

#include "designer/user_input.h"

#include <gtest/gtest.h>

#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTest>
#include <QTreeWidget>

using namespace Qt::StringLiterals;
using namespace Pictora;
using ZECore::FlowObject;

namespace {

struct Wizard : FlowWizard
{
    // Shown at once, since the helpers pass over whatever is not visible.
    Wizard() : FlowWizard(nullptr) { show(); }

    // A disabled button ignores the click and an unknown text finds no button. Neither is reported
    // here, so the checks that follow have to notice it.
    void press(const QString &text)
    {
        for (auto *button : findChildren<QPushButton *>())
            if (button->text() == text && button->isVisible())
                QTest::mouseClick(button, Qt::LeftButton);
    }
    void choose(const QString &start)
    {
        auto *starts = findChild<QListWidget *>(u"starts"_s);
        starts->setCurrentItem(starts->findItems(start, Qt::MatchStartsWith).value(0));
    }
    void type(const QString &field, const QString &text) // of the page in sight
    {
        // The text is typed key by key after clearing, so the page sees the changes as it would
        // see a user's.
        for (auto *line : findChildren<QLineEdit *>(field))
            if (line->isVisible()) {
                line->clear();
                QTest::keyClicks(line, text);
            }
    }
    // The choice may stand anywhere in the entry's text, but an entry must match: value(0) is null
    // otherwise and is used without a check.
    void tick(const QString &field, const QString &choice)
    {
        for (auto *list : findChildren<QListWidget *>(field))
            if (list->isVisible())
                list->findItems(choice, Qt::MatchContains).value(0)->setCheckState(Qt::Checked);
    }
    // A missing name fails the test but does not end it; the caller goes on with an empty object.
    FlowObject element(const QString &name) const
    {
        for (const FlowObject &object : flow()->getFlowObjects())
            if (object.getName() == name)
                return object;
        ADD_FAILURE() << "no " << name;
        return {};
    }
    // Asks every connection that leaves the input folder whether it would let the file pass,
    // handing it all its siblings as well, and returns the names of the objects at the other end.
    QStringList goals(const QString &file) const // of a job in the input folder
    {
        QStringList names;
        const QList<FlowObject> ways = flow()->getOutgoingConnections(element(u"Input folder"_s).getId());
        for (const FlowObject &way : ways)
            if (way.canTransmitFile(QFileInfo(file), ZECore::IJT(), ways, nullptr))
                names << flow()->getFlowObject(way.getFieldAsString(u"Destobject"_s)).getName();
        return names;
    }
};

} // namespace

TEST(FlowWizard, MakesAnEmptyFlowWithNameAndDescription)
{
    Wizard wizard;
    wizard.press(u"Next >"_s);
    // The summary repeats the name with its spaces, as typed, whereas the finished flow is called
    // "Jobs" without them.
    wizard.type(u"flowName"_s, u" Jobs "_s);
    wizard.findChild<QPlainTextEdit *>(u"flowDescription"_s)->setPlainText(u"What it does"_s);
    wizard.press(u"Next >"_s);
    EXPECT_EQ(wizard.findChild<QPlainTextEdit *>(u"summary"_s)->toPlainText(),
              u"- Flow name: \" Jobs \"\n- Flow description: \"What it does\"\n"_s);
    wizard.press(u"Finish"_s);
    ASSERT_TRUE(wizard.flow());
    EXPECT_EQ(wizard.flow()->getFlowName(), u"Jobs"_s);
    EXPECT_EQ(wizard.flow()->getHeader().getFieldAsString(u"Description"_s), u"What it does"_s);
    EXPECT_TRUE(wizard.flow()->getFlowObjects().isEmpty());
}

TEST(FlowWizard, FinishedAtOnceReceivesAndSorts)
{
    Wizard wizard;
    wizard.choose(u"Receive and sort files"_s);
    // Finish on the first page uses the defaults of all later pages: one FTP and one mail source,
    // both leading to the input folder, hence the two incoming connections.
    wizard.press(u"Finish"_s);
    ASSERT_TRUE(wizard.flow());
    EXPECT_EQ(wizard.flow()->getFlowObjects(u"FTPReceive"_s).size(), 1);
    EXPECT_EQ(wizard.flow()->getFlowObjects(u"MailReceive"_s).size(), 1);
    EXPECT_EQ(wizard.flow()->getIncomingConnections(wizard.element(u"Input folder"_s).getId()).size(), 2);
    EXPECT_EQ(wizard.goals(u"a.pdf"_s), QStringList(u"PDF Files"_s));
    EXPECT_EQ(wizard.goals(u"a.txt"_s), QStringList(u"All other files"_s));
}

TEST(FlowWizard, BuildsWhatWasEntered)
{
    Wizard wizard;
    wizard.choose(u"Receive and sort files"_s);
    wizard.press(u"Next >"_s);
    wizard.press(u"Next >"_s); // FTP
    wizard.press(u"Add"_s);
    wizard.type(u"Server"_s, u"ftp://files.example\\in/"_s);
    wizard.type(u"Client"_s, u"anna@example.com"_s);
    wizard.press(u"Next >"_s); // mail: none
    wizard.press(u"Next >"_s); // sorting
    wizard.press(u"Add"_s);
    wizard.type(u"Name"_s, u"Pictures"_s);
    wizard.tick(u"types"_s, u"*.jpg"_s);
    wizard.press(u"Next >"_s); // notifications
    wizard.press(u"Add"_s);
    wizard.tick(u"Folders"_s, u"Pictures"_s);
    wizard.tick(u"Folders"_s, u"All other files"_s);
    wizard.press(u"< Previous"_s);
    // The folder for all other files was ticked for the notification under its old name. Renaming
    // it to "Rest" drops that tick, so the summary ends with "Pictures" alone and the notification
    // has one incoming connection.
    wizard.type(u"others"_s, u"Rest"_s);
    wizard.press(u"Next >"_s);
    wizard.press(u"Next >"_s);
    EXPECT_TRUE(wizard.findChild<QPlainTextEdit *>(u"summary"_s)->toPlainText().endsWith(u"Notification 1: Pictures\n"_s));
    wizard.press(u"Finish"_s);
    ASSERT_TRUE(wizard.flow());

    const FlowObject ftp = wizard.element(u"Receive from FTP"_s);
    EXPECT_EQ(ftp.getFieldAsString(u"FTPServer"_s), u"files.example"_s);
    EXPECT_EQ(ftp.getFieldAsString(u"FTPDirectory"_s), u"/in"_s);
    const auto client = ZECore::XMLValueProcessor(ftp.getField(u"EmailInfo"_s).getValue()).emailInfos();
    ASSERT_EQ(client.size(), 1);
    // A client entered without a name of its own is stored under this key.
    EXPECT_EQ(client.first().key, u"<all>"_s);
    EXPECT_TRUE(wizard.flow()->getFlowObjects(u"MailReceive"_s).isEmpty());
    // For a folder with a notification, the files go to an object called "To Pictures" rather than
    // straight to the folder.
    EXPECT_EQ(wizard.goals(u"a.jpg"_s), QStringList(u"To Pictures"_s));
    EXPECT_TRUE(wizard.flow()->getOutgoingConnections(wizard.element(u"Pictures"_s).getId()).isEmpty()) << "files stay there";
    EXPECT_EQ(wizard.goals(u"a.pdf"_s), QStringList(u"Rest"_s));
    EXPECT_EQ(wizard.flow()->getIncomingConnections(wizard.element(u"Notification 1"_s).getId()).size(), 1);
}

TEST(FlowWizard, GoesOnOnlyWhenTheRequiredFieldsAreFilled)
{
    Wizard wizard;
    // Either button will do, because a page may be left by going on or by finishing.
    const auto canGoOn = [&wizard] {
        return user::button(wizard, u"Next >"_s).isEnabled() || user::button(wizard, u"Finish"_s).isEnabled();
    };
    wizard.choose(u"Receive and sort files"_s);
    wizard.press(u"Next >"_s);
    wizard.press(u"Next >"_s);
    wizard.press(u"Add"_s);
    EXPECT_FALSE(canGoOn());
    // A port within the server's name is refused, as it has a field of its own, which in turn
    // refuses "abc" and takes "2121".
    wizard.type(u"Server"_s, u"files.example:2121"_s);
    EXPECT_FALSE(canGoOn());
    wizard.type(u"Server"_s, u"files.example"_s);
    wizard.type(u"Port"_s, u"abc"_s);
    EXPECT_FALSE(canGoOn());
    wizard.type(u"Port"_s, u"2121"_s);
    wizard.press(u"Next >"_s);
    wizard.press(u"Add"_s);
    wizard.type(u"Server"_s, u"pop.example"_s);
    // Unlike the FTP entry, a mail entry needs a user besides its server.
    EXPECT_FALSE(canGoOn());
    wizard.type(u"User"_s, u"anna"_s);
    wizard.press(u"Next >"_s);
    wizard.press(u"Next >"_s);
    wizard.press(u"Add"_s);
    // A notification needs at least one folder.
    EXPECT_FALSE(canGoOn());
    wizard.tick(u"Folders"_s, u"All other files"_s);
    EXPECT_TRUE(canGoOn());
}

TEST(FlowWizard, TellsAccountsOfOneServerApart)
{
    Wizard wizard;
    wizard.choose(u"Receive and sort files"_s);
    // Three steps lead past the start, the name and the FTP page to the mail page.
    for (int i = 0; i < 3; ++i)
        wizard.press(u"Next >"_s);
    QStringList rows;
    for (const QString &user : {u"anna"_s, u"bert"_s}) {
        wizard.press(u"Add"_s);
        // Typed into whatever has the focus, which also shows that Add puts the cursor into the
        // server's field.
        QTest::keyClicks(wizard.focusWidget(), u"pop.example"_s);
        wizard.type(u"User"_s, user);
        for (const auto *list : wizard.findChildren<QTreeWidget *>(u"entries"_s))
            if (list->isVisible())
                rows << list->currentItem()->text(0);
    }
    // The server alone would give two equal rows, so the user's name is added to each.
    EXPECT_EQ(rows, QStringList({u"pop.example anna"_s, u"pop.example bert"_s}));
}

TEST(FlowWizard, RefusesFoldersOfOneNameAndFoldersForNothing)
{
    Wizard wizard;
    wizard.choose(u"Receive and sort files"_s);
    for (int i = 0; i < 4; ++i)
        wizard.press(u"Next >"_s);
    wizard.type(u"others"_s, u"Rest"_s);
    wizard.press(u"Add"_s);
    // This name is already taken by the folder for all other files.
    wizard.type(u"Name"_s, u"Rest"_s);
    wizard.press(u"Finish"_s);
    wizard.press(u"< Previous"_s);
    // Finish must be refused from the page before as well, not only from the page with the
    // mistake.
    wizard.press(u"Finish"_s);
    EXPECT_FALSE(wizard.flow());
    wizard.press(u"Next >"_s);
    // The name is now unique, but without a file type no file would be sorted into the folder, so
    // Finish is refused until *.jpg is ticked.
    wizard.type(u"Name"_s, u"Pictures"_s);
    wizard.press(u"Finish"_s);
    EXPECT_FALSE(wizard.flow()) << "nothing would ever go into the folder";
    wizard.tick(u"types"_s, u"*.jpg"_s);
    wizard.press(u"Finish"_s);
    EXPECT_TRUE(wizard.flow());
}
