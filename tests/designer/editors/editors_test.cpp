// The dialogs that edit one value.
#include "corekit/test_server.h"
#include "corekit/values/value_document.h"
#include "corekit/variables/variable_manager.h"
#include "designer/editors/editing.h"
#include "designer/widgets/designer_settings.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QDialogButtonBox>
#include <QDir>
#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTreeWidget>

using namespace Qt::StringLiterals;
using namespace GuiLib;
using ZECore::XMLValueProcessor;

namespace {

// The same term twice, joined by Or, so that the combination matters too. The value holds an
// ampersand and angle brackets, which the XML has to escape.
QString conditionOn(const QString &variable)
{
    const ZECore::ConditionTerm term{
        .variable = {variable, {}}, .operation = ZECore::VariableOperation::Contains, .value = u"a & <b>"_s};
    return ZECore::VariableManager::getXMLfromCondition(
        {.terms = {term, term}, .combinations = {ZECore::Combination::Or}, .precedence = ZECore::Combination::Or});
}

} // namespace

TEST(Editors, LookingAtAValueAndPressingOkChangesNothing)
{
    const auto document = [](const char *type, const auto &content) {
        return XMLValueProcessor::generateXMLValue(QLatin1String(type), content);
    };
    // Each line suffers from a different mistake: trimming takes the outer blanks, reading as rich
    // text takes the tags, unescaping once too often turns "&amp;" into "&", and a narrow encoding
    // loses the last two characters.
    const QStringList lines{u" blanks at both ends "_s, u"<b>tags</b> &amp; more"_s, u"L\u00f6wen \u4e2d"_s};
    const QList<ZECore::EmailInfo> mails{
        {.addresses = {u"a@x.de"_s, u"b@x.de"_s}, .bodyText = u"Dear <you>,\n\nbye\n"_s, .useHtml = true}};
    const QList<ZECore::UniversalData> data{{u"Tag"_s, u"Scope"_s, u"two\nlines"_s}, {u"Other"_s, {}, u"\"quoted\""_s}};
    // Properties are compared along with the values, so an entry such as FromTomorrow must come
    // back even if the dialog makes no use of it. The enum type has a line break within it.
    const QList<ZECore::MetadataField> fields{
        {{{u"Label"_s, u"Client"_s}, {u"DataType"_s, u"enum:a\nb"_s}, {u"FromTomorrow"_s, u"kept"_s}}, u"a"_s},
        {{{u"Label"_s, u"Why"_s}, {u"DataType"_s, u"string"_s}, {u"ValueIsRequired"_s, u"Yes"_s}}, u"<i>so</i>"_s}};
    const struct
    {
        const char *editor;
        const char *tag;
        QString value;
    } cases[] = {
        {"description", "BodyText", u"Three\n\nlines; with / signs\n"_s},
        {"description", "HierarchyInfo", u"Customers/Ads"_s},
        {"description", "AttachEmailAddresses", u"a@x.de;b@x.de"_s},
        {"passwdef", "Passwords", document("passwdef", lines)},
        {"stringlist", "Passwords", document("stringlist", lines)},
        {"filepatterns", "IncludeMask", document("patterns", QStringList{u"*.pdf"_s, u"??Job.*"_s})},
        {"regexp", "IncludeMask", document("regexp", QStringList{u"a|b \\d+;<"_s})},
        {"scriptexp", "JobState", document("scriptexp", QStringList{u"var a = 1;\nif (a < 2 && a > 0)\n  'x';\n"_s})},
        {"types", "IncludeMask", document("types", QStringList{u"PDF document (*.pdf)"_s, u"Own type (*.own)"_s})},
        {"askplugin2", "Lists", document("askplugin2", QStringList{u"One"_s, u"One"_s, u"Two"_s})},
        {"accountsdef", "POP3Accounts", document("accountsdef", QStringList{u"anna;pass;word "_s, u"bert;"_s})},
        {"einfoedit", "EmailInfo", document("einfoedit", mails)},
        {"mapeinfoedit", "EmailInfo", document("mapeinfoedit", QList<ZECore::EmailInfo>{{{u"a@x.de"_s}, {}, false, u"<ALL>"_s}})},
        {"scriptermetadatafieldsedit", "Data", document("scriptermetadatafieldsedit", data)},
        {"userdatafieldsedit", "Data", document("userdatafieldsedit", data)},
        {"globaldatafieldsedit", "Data", document("globaldatafieldsedit", data)},
        {"metadatafieldsedit", "MetadataFields", document("metadatafieldsedit", fields)},
        {"metadatafieldsread", "MetadataFields", document("metadatafieldsread", fields)},
        {"sltextwithvar", "JobState", u"[Job.Name] and [Job.Size] <b>"_s},
        {"mltextwithvar", "BodyText", u"[Job.Name]\n\n  bye\n"_s},
        {"conditionwithvar", "IncludeMask", conditionOn(u"Job.Name"_s)},
        {"conditionwithvar", "IncludeMask", conditionOn(u"Unheard.Of"_s)},
        {"choosedir", "FTPDirectory", u"//srv/caf\u00c3\u00a9 "_s},
        {"choosedir", "FTPDirectory", u"/caf\u00e9"_s},
    };
    for (const auto &[editor, tag, value] : cases) {
        // currentEditor equals editorId here, so the value is in the editor's own form and nothing
        // needs to be taken over from another one.
        Editing editing({.editorId = QLatin1String(editor),
                         .value = value,
                         .currentEditor = QLatin1String(editor),
                         .tag = QLatin1String(tag)});
        EXPECT_EQ(editing.pressOk().value, value) << editor;
    }
}

TEST(Editors, AnEditLeavesTheNoBreakSpacesOfTheRest)
{
    // QPlainTextEdit::toPlainText() gives no-break spaces back as plain ones, so an editor that
    // relied on it alone would change text the user never touched.
    const QString name = u"Devis\u00a0:\u00a0"_s;
    for (const char *editor : {"description", "sltextwithvar", "mltextwithvar"}) {
        Editing editing(editor, name);
        user::shown<QPlainTextEdit>(*editing, "text").insertPlainText(u"2"_s);
        // The name has no 2 of its own, so taking out the typed one must leave exactly the name,
        // wherever the cursor was.
        EXPECT_EQ(editing.pressOk().value.remove(u'2'), name) << editor;
    }
}

TEST(Editors, ALineEndIsNoPartOfARegularExpression)
{
    Editing editing("regexp");
    auto &text = user::shown<QPlainTextEdit>(*editing, "text");
    text.setPlainText(u"ad.*\nflyer.*"_s);
    // Two lines with text in both can't be one expression, so OK has to be off.
    EXPECT_FALSE(user::canPressOk(*editing));
    text.setPlainText(u"ad.*\n"_s);
    // With nothing after the line end, the text counts as one expression and the line end is
    // dropped: "ad.*\n" is stored as "ad.*".
    EXPECT_EQ(XMLValueProcessor(editing.pressOk().value).values(), QStringList(u"ad.*"_s));
}

TEST(Editors, AChooserOpensOnTheFileThatWasChosenLast)
{
    const QTemporaryDir folder;
    const QString sheet = folder.filePath(u"a.xsl"_s);
    writeFile(sheet, "x");
    // The part behind the bar is the file filter. Both choosers use the same id.
    Editing first("choosefile|Stylesheets (*.xsl)");
    // The cast to a reference throws if the editor opened some other kind of dialog, which ends
    // the test here.
    dynamic_cast<QFileDialog &>(*first).selectFile(sheet);
    (*first).accept();
    // No value is passed, so the selection has to come from what the first chooser stored on
    // accept().
    Editing next("choosefile|Stylesheets (*.xsl)");
    EXPECT_EQ(dynamic_cast<QFileDialog &>(*next).selectedFiles(), QStringList(sheet));
    (*next).reject();
    // Read after the second chooser was rejected, so leaving without a choice must not clear the
    // path either.
    EXPECT_EQ(readDesignerSetting(u"Editors/GenericFilePath_Field_Description_LastPath"_s), sheet) << "where the canvas looks";
}

TEST(Editors, ATextBeginsWithWhatWasTyped)
{
    struct Case
    {
        QString value;
        QString editor;
        // What the text editor has to begin with, given a value that another editor left behind.
        QString text;
    };
    // The XML of a condition and the word of the "none" editor are dropped, while the "0" from
    // "inline" is something a user typed and stays.
    const Case cases[] = {{conditionOn(u"Job.Name"_s), u"conditionwithvar"_s, {}}, // whose XML nobody has seen
                          {u"None"_s, u"none"_s, {}},
                          {u"0"_s, u"inline"_s, u"0"_s}};
    for (const auto &[value, before, text] : cases)
        for (const QString &editor : {u"sltextwithvar"_s, u"description"_s}) {
            Editing editing({.editorId = editor, .value = value, .propertyType = u"number"_s, .currentEditor = before});
            // Nothing is typed before OK, so the result is the text that the editor opened with.
            EXPECT_EQ(editing.pressOk().value, text) << editor << value;
        }
}

TEST(FtpDirectory, TakesOverTheFolderOfATextWithVariables)
{
    Editing editing(
        {.editorId = u"choosedir"_s, .value = u"/caf\u00e9"_s, .currentEditor = u"sltextwithvar"_s, .tag = u"FTPDirectory"_s});
    EXPECT_EQ(editing.pressOk().value, u"/caf\u00c3\u00a9"_s);
}

TEST(FtpDirectory, OpensAtThePresentValueAndHandsBackWhatWasChanged)
{
    // Declared before the server, which serves this folder and so has to be gone before the folder
    // is deleted.
    const QTemporaryDir disk;
    ASSERT_TRUE(QDir(disk.path()).mkpath(u"home/anna/Auftr\u00e4ge/neu"_s));
    writeFile(disk.filePath(u"home/anna/Auftr\u00e4ge/a.pdf"_s));
    const TestServer server(u"ftp/ftp_server.py"_s, {disk.path()});
    Editing editing({.editorId = u"choosedir"_s,
                     .value = u"/Auftr\u00c3\u00a4ge/neu"_s,
                     .tag = u"FTPDirectory"_s,
                     .otherFields = {{u"FTPServer"_s, u"127.0.0.1"_s},
                                     {u"FTPPort"_s, QString::number(server.port)},
                                     {u"FTPLogin"_s, u"anna"_s},
                                     {u"FTPPassword"_s, u"wrong"_s},
                                     {u"FTPPassive"_s, u"Yes"_s}}});
    auto &folders = user::shown<QListWidget>(*editing, "folders");
    auto &path = user::shown<QLineEdit>(*editing, "path");
    // The failure must be in the log before the password is corrected, or the login that follows
    // could be mistaken for the first.
    ASSERT_TRUE(
        waitFor([&] { return user::shown<QPlainTextEdit>(*editing, "log").toPlainText().contains("Cannot log onto"_L1); }));
    (*editing).activateWindow();
    auto &password = user::shown<QLineEdit>(*editing, "FTPPassword");
    password.setFocus();
    ASSERT_TRUE(waitFor([&] { return password.hasFocus(); }));
    password.setText(u"secret"_s);
    // Return in this field has to log in again and not press OK, since the dialog is still needed
    // below.
    QTest::keyClick(&password, Qt::Key_Return);
    // The lists show the folder above the present value, with the value's last part as the current
    // row.
    ASSERT_TRUE(waitFor([&] { return folders.currentItem() && folders.currentItem()->text() == "neu"_L1; }));
    EXPECT_EQ(path.text(), u"/Auftr\u00e4ge/neu"_s);
    // This is a.pdf, which lies beside "neu" and not in it.
    EXPECT_EQ(user::shown<QTreeWidget>(*editing, "files").topLevelItemCount(), 1);

    folders.setFocus();
    ASSERT_TRUE(waitFor([&] { return folders.hasFocus(); }));
    for (const QString &above : {u"/"_s, u"//home"_s}) {
        QTest::keyClick(&folders, Qt::Key_Home);
        QTest::keyClick(&folders, Qt::Key_Return);
        ASSERT_TRUE(waitFor([&] { return path.text() == above; }));
    }
    const QString typed = u"/typed before the answer"_s;
    user::clickRow(*editing, "folders", u"anna"_s);
    QTest::keyClick(&folders, Qt::Key_Return);
    // Follows the Return key without a wait, so the path is typed while the folder is still being
    // fetched.
    path.setText(typed);
    ASSERT_TRUE(waitFor([&] { return !folders.findItems(u"Auftr\u00e4ge"_s, Qt::MatchExactly).isEmpty(); }));
    // Lets whatever the answer has queued run too, so that a late overwrite of the path would be
    // seen.
    QCoreApplication::processEvents();
    EXPECT_EQ(path.text(), typed);
    QTest::keyClick(&folders, Qt::Key_Home);
    QTest::keyClick(&folders, Qt::Key_Return);
    // A move made after typing does replace the path again; only an answer to an earlier one must
    // not.
    ASSERT_TRUE(waitFor([&] { return path.text() == "//home"_L1; }));

    // Selected but not opened: OK has to take the chosen row, so the result is "//home/anna" and
    // not the folder whose content is listed.
    user::clickRow(*editing, "folders", u"anna"_s);
    const EditedValue edited = editing.pressOk();
    EXPECT_EQ(edited.value, "//home/anna");
    // Only the field that was changed is handed back; server, port, login and passive mode were
    // left alone and don't appear.
    EXPECT_EQ(edited.extra, (QMap<QString, QString>{{u"FTPPassword"_s, u"secret"_s}}));
}
