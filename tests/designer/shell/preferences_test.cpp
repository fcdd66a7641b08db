/*
 * Checks the preferences dialog at two levels. Some tests build it directly from an XML document
 * and look at what it would send back, at its error and notice lines and at whether OK closes it.
 * The others open it from a whole Designer that talks to a StandIn server, where PreferencesForm
 * finds the dialog by its visibility. For that reason a form can be created only after the dialog
 * was shown or its action chosen.
 */
#include "designer/properties/properties_explorer.h"
#include "designer/shell/designer.h"
#include "designer/shell/preferences_dialog.h"
#include "designer/shell/preferences_form.h"
#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"
#include "env/xml_values.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QCheckBox>
#include <QListWidget>
#include <QMessageBox>
#include <QTcpServer>
#include <QTest>

using namespace Qt::StringLiterals;
using namespace Pictora;
using ZECore::XmlNode, ZECore::XMLValues;

namespace {

// Two preferences in one group, the second depending on the first. With two of them a test can
// tell whether the untouched one is left out of the answer. The doubled backslash puts a backslash
// and an n into the password, not a line break.
const QString serverDocument =
    u"<UserPreferences><Group Name=\"Mail send\" Affects=\"Ostrel\" Icon=\"mail-send\">"
    "<UserPreference QSettingsKey=\"MailSend/SMTPAuth\" Name=\"SMTP server requires authentication\" Type=\"bool\" "
    "Editor=\"inline\" "
    "RequiresOstrelRestart=\"No\">Yes</UserPreference>"
    "<UserPreference QSettingsKey=\"MailSend/SMTPPassword\" Name=\"Password\" Type=\"password\" Editor=\"inline\" "
    "RequiresOstrelRestart=\"No\" Dependency=\"MailSend/SMTPAuth\" Dependencyvalue=\"Yes\">a\\nb</UserPreference>"
    "</Group></UserPreferences>"_s;

const QString cleanUpKey = u"ApplicationData/RunCleanupStartingAt"_s;

QString shippedDocument()
{
    return QString::fromUtf8(contentOf(QStringLiteral(SOURCES "/resources/preferences/server.xml")));
}

} // namespace

TEST(Preferences, OnlyWhatWasChangedGoesBack)
{
    PreferencesDialog dialog(serverDocument);
    dialog.show();
    // Loading and showing the document must not count as a change by itself.
    EXPECT_FALSE(dialog.preferences().changesServer());
    auto *groups = dialog.findChild<QListWidget *>(u"groups"_s);
    groups->setCurrentItem(groups->findItems(u"Mail send"_s, Qt::MatchExactly).value(0));
    auto *explorer = dialog.findChild<GuiLib::PropertiesExplorer *>();
    explorer->select(u"MailSend/SMTPAuth"_s);
    ASSERT_TRUE(waitFor([&] { return explorer->findChild<QCheckBox *>(); }));
    explorer->findChild<QCheckBox *>()->click();
    EXPECT_TRUE(dialog.preferences().changesServer());
    // The clicked preference carries RequiresOstrelRestart="No", so a change of it alone asks for
    // no restart.
    EXPECT_FALSE(dialog.preferences().needsServerRestart());

    const XmlNode sent = XmlNode::parse(dialog.preferences().serverXml().toUtf8()).value();
    const XmlNode came = XmlNode::parse(serverDocument.toUtf8()).value();
    const XmlNode &group = sent.children.at(0);
    ASSERT_EQ(group.children.size(), 1); // another designer may have changed the rest
    EXPECT_EQ(group.children.at(0).text, "No");
    // Only the text goes from Yes to No. The attributes have to come back exactly as they were
    // received.
    EXPECT_EQ(group.children.at(0).attributes, came.children.at(0).children.at(0).attributes);
}

TEST(Preferences, AWrongValueIsNamedAndHoldsBackOk)
{
    // Occupies a port for the last case. The search starts at 61000, within the permitted 49152 to
    // 65535, and goes up until listen() succeeds, so "is in use" is the only objection left to
    // that number.
    QTcpServer stranger;
    for (quint16 port = 61000; !stranger.listen(QHostAddress::LocalHost, port);)
        ++port;
    // Each error is a fragment that the error line must contain. The ports fail for different
    // reasons: 99999 is above 65535, 51053 already belongs to another preference of the shipped
    // document, 80 lies below the private range, and the last one is taken by the listener above.
    const struct
    {
        QString key;
        QString value;
        QString error;
    } cases[] = {
        {cleanUpKey, u"99:99"_s, u"Run cleanup starting at (hh:mm): Enter a time"_s},
        {u"Processing/ConcurrentFileTransfers"_s, u"many"_s, u"Concurrent file transfers: Enter a whole number"_s},
        {XMLValues::UP_MS_SMTPPORT, u"99999"_s, u"SMTP port: Enter a whole number from 1 to 65535"_s},
        {XMLValues::UP_IC_PICTORAPORT, u"51053"_s,
         u"Port for Nevaro Designer: Port 51053 is the value of 'Port for Nevaro Watchdog'"_s},
        {XMLValues::UP_IC_WATCHDOGPORT, u"80"_s, u"from 49152 through 65535"_s},
        {XMLValues::UP_IC_QUILLONPORT, QString::number(stranger.serverPort()), u"is in use"_s},
    };
    PreferencesDialog dialog(shippedDocument());
    dialog.show();
    PreferencesForm form;
    // Each round first shows that OK is held back by the wrong value, then types the `before`
    // value and presses OK without Return. Since that closes the dialog, it is shown again for the
    // next case, which thus starts from valid values.
    for (const auto &[key, value, error] : cases) {
        form.type(key, value);
        EXPECT_TRUE(form.line("error").contains(error)) << form.line("error");
        form.accept();
        EXPECT_TRUE(dialog.isVisible()) << key;
        QWidget *field = form.open(key);
        QTest::keyClick(field, Qt::Key_A, Qt::ControlModifier);
        QTest::keyClicks(field, dialog.preferences().find(key)->before);
        form.accept(); // The corrected value has not been entered yet.
        EXPECT_FALSE(dialog.isVisible()) << key;
        dialog.show();
    }
}

TEST(Preferences, EscapeLeavesAChoiceAndARestartIsAnnouncedAtOnce)
{
    PreferencesDialog dialog(shippedDocument());
    dialog.show();
    PreferencesForm form;
    QWidget *choice = form.open(u"Processing/LanguageEnvironment"_s);
    EXPECT_EQ(form.line("notice"), "");
    // The notice must appear with the key itself, before Return or OK.
    QTest::keyClick(choice, Qt::Key_J);
    EXPECT_EQ(form.line("notice"), "Nevaro Server restart is required");
    // Escape has to end at the choice: the dialog stays open, and the value picked with J still
    // counts as a change that needs a restart.
    QTest::keyClick(choice, Qt::Key_Escape);
    EXPECT_TRUE(dialog.isVisible());
    EXPECT_TRUE(dialog.preferences().needsServerRestart());
}

TEST(Preferences, ARefusalOfTheServerShowsInTheDialog)
{
    StandIn server({twoFolders(u"Jobs"_s)});
    server.setAnswer(u"GetServerSettings"_s, shippedDocument());
    Designer designer;
    ASSERT_TRUE(designer.start());
    // Refused only after the start, so the designer has loaded its settings normally and just the
    // submission fails.
    server.refuse(u"SubmitSettings"_s);
    designer.choose(u"preferencesAction"_s);
    PreferencesForm form;
    form.type(cleanUpKey, u"03:30"_s);
    form.accept();
    // The refused submission has to leave the user with the dialog, with the preference named in
    // its error line.
    ASSERT_TRUE(waitFor([&] { return form.dialog().isVisible(); }));
    EXPECT_TRUE(form.line("error").contains("Run cleanup starting at"_L1)) << form.line("error");
    EXPECT_EQ(QApplication::activeModalWidget(), &form.dialog());

    GuiLib::tell(u"Meanwhile"_s, u"A message stands on the dialog, and outlives it."_s);
    // Qt deletes children with their parent, and the message is a child of the dialog here. The
    // QPointer becomes null if the message goes down with the dialog, which the last line checks.
    const QPointer<QMessageBox> message = designer.message(u"Meanwhile"_s);
    EXPECT_EQ(message->parentWidget(), &form.dialog());
    server.heal();
    form.dialog().accept();
    EXPECT_TRUE(waitFor([&] { return !designer.window().findChild<PreferencesDialog *>(); }));
    // The settings that the server now hands out contain the new time, so the second submission
    // has arrived.
    EXPECT_TRUE(server.answer(u"GetServerSettings"_s).contains(">03:30<"_L1));
    EXPECT_TRUE(message && message->isVisible());
}

TEST(Preferences, ANewLanguageDoesNotKeepTheServerFromItsRestart)
{
    StandIn server({twoFolders(u"Jobs"_s)});
    server.setAnswer(u"GetServerSettings"_s, shippedDocument());
    Designer designer;
    ASSERT_TRUE(designer.start());
    designer.choose(u"preferencesAction"_s);
    PreferencesForm form;
    // The two changes lead to two separate messages. The question about the server has to come
    // although the language calls for a restart of its own, and answering it with Cancel must not
    // suppress the other message.
    form.enter(u"UserInterface/Language"_s, u"Deutsch"_s, u"inline"_s);
    form.enter(u"InternalCommunication/SecureCommunication"_s, u"Yes"_s, u"inline"_s);
    form.accept();
    designer.answer(u"Restart Nevaro Server process?"_s, u"Cancel"_s);
    EXPECT_TRUE(designer.message(u"Nevaro restart required"_s));
}
