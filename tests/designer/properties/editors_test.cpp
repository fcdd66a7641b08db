// The dialogs that edit one value.
#include "corekit/test_server.h"
#include "corekit/values/value_document.h"
#include "corekit/variables/variable_manager.h"
#include "designer/editors/property_editor.h"
#include "designer/widgets/dialogs.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QDialogButtonBox>
#include <QDir>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTest>
#include <QTreeWidget>

using namespace Qt::StringLiterals;
using namespace GuiLib;
using ZECore::XMLValueProcessor;

namespace {

// Gives the first visible dialog, or null if there is none. With two open at once it is not
// settled which one comes, so a test has to finish one dialog before it looks for the next.
DialogFrame *openDialog()
{
    for (QWidget *window : QApplication::topLevelWidgets())
        if (auto *dialog = qobject_cast<DialogFrame *>(window); dialog && dialog->isVisible())
            return dialog;
    return nullptr;
}

// The same term stands twice, because two terms are the least that need a combination between
// them. Its value has an ampersand, angle brackets and blanks, which must survive the way into XML
// and back.
QString conditionOn(const QString &variable)
{
    const ZECore::ConditionTerm term{
        .variable = {variable, {}}, .operation = ZECore::VariableOperation::Contains, .value = u"a & <b>"_s};
    return ZECore::VariableManager::getXMLfromCondition({.terms = {term, term}, .combinations = {1}, .precedence = 1});
}

} // namespace

// Runs each editor on a value that it could easily tidy up, accepts the dialog untouched and
// expects the very same text. An editor that trims, sorts, escapes twice or drops duplicates fails
// here.
TEST(Editors, LookingAtAValueAndPressingOkChangesNothing)
{
    const auto document = [](const char *type, const auto &content) {
        return XMLValueProcessor::generateXMLValue(QLatin1String(type), content);
    };
    // Each line has its own trap: blanks at the ends, markup next to an entity that is already
    // escaped, and letters outside ASCII.
    const QStringList lines{u" blanks at both ends "_s, u"<b>tags</b> &amp; more"_s, u"L\u00f6wen \u4e2d"_s};
    const QList<ZECore::EmailInfo> mails{
        {.addresses = {u"a@x.de"_s, u"b@x.de"_s}, .bodyText = u"Dear <you>,\n\nbye\n"_s, .useHtml = true}};
    // A line break within a value, an empty scope and quotation marks all have to come back as
    // they were.
    const QList<ZECore::UniversalData> data{{u"Tag"_s, u"Scope"_s, u"two\nlines"_s}, {u"Other"_s, {}, u"\"quoted\""_s}};
    // The editor must return the attributes together with the values, "FromTomorrow" among them,
    // and keep the line break inside "enum:a\nb".
    const QList<ZECore::MetadataField> fields{
        {{{u"Label"_s, u"Client"_s}, {u"DataType"_s, u"enum:a\nb"_s}, {u"FromTomorrow"_s, u"kept"_s}}, u"a"_s},
        {{{u"Label"_s, u"Why"_s}, {u"DataType"_s, u"string"_s}, {u"ValueIsRequired"_s, u"Yes"_s}}, u"<i>so</i>"_s}};
    const struct
    {
        const char *editor, *tag;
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
    QWidget parent;
    for (const auto &[editor, tag, value] : cases) {
        const QFuture<EditedValue> edited = runPropertyEditor(parent, {.editorId = QLatin1String(editor),
                                                                       .value = value,
                                                                       .currentEditor = QLatin1String(editor),
                                                                       .tag = QLatin1String(tag)});
        // There is no wait before this, so runPropertyEditor has to show its dialog before it
        // returns.
        DialogFrame *dialog = openDialog();
        ASSERT_TRUE(dialog) << editor;
        // OK is open from the start, without any change to the value.
        EXPECT_TRUE(dialog->buttons()->button(QDialogButtonBox::Ok)->isEnabled()) << editor;
        dialog->accept();
        ASSERT_TRUE(waitFor([&] { return edited.isFinished(); })) << editor;
        // Compares the whole text, so one lost blank or a different order in the XML is enough to
        // fail.
        EXPECT_EQ(edited.result().value.toStdString(), value.toStdString()) << editor;
    }
}

TEST(Editors, ReturnTakesAVariableAndLeavesTheDialogOpen)
{
    QWidget parent;
    const QFuture<EditedValue> edited = runPropertyEditor(parent, {.editorId = u"mltextwithvar"_s, .tag = u"BodyText"_s});
    DialogFrame *dialog = openDialog();
    ASSERT_TRUE(dialog);
    // An unusual size, which the second dialog at the end must take over.
    dialog->resize(700, 600);
    QTest::keyClicks(dialog->findChild<QLineEdit *>(), u"Job.Name"_s);
    // Return in the search line must not press the dialog's OK button, or the steps that follow
    // would have no dialog.
    QTest::keyClick(dialog->findChild<QLineEdit *>(), Qt::Key_Return);
    auto *variables = dialog->findChild<QTreeWidget *>(u"variables"_s);
    // The search has finished when a single group is left. The variable itself is the child of
    // that group.
    const auto isFound = [variables] { return variables->topLevelItemCount() == 1; };
    ASSERT_TRUE(waitFor(isFound));
    variables->setCurrentItem(variables->topLevelItem(0)->child(0));
    QTest::keyClick(variables, Qt::Key_Return);
    EXPECT_TRUE(dialog->isVisible());
    EXPECT_EQ(dialog->findChild<QPlainTextEdit *>(u"text"_s)->toPlainText(), "[Job.Name]");
    dialog->accept();
    // The first dialog must be through before the next one opens, since openDialog could otherwise
    // find either.
    ASSERT_TRUE(waitFor([&] { return edited.isFinished(); }));

    const auto again = runPropertyEditor(parent, {.editorId = u"mltextwithvar"_s, .tag = u"BodyText"_s});
    ASSERT_TRUE(openDialog());
    EXPECT_EQ(openDialog()->size(), QSize(700, 600)) << "as it was left";
}

TEST(Editors, ShowWhatATextGivesForAWaitingJob)
{
    // Stands in for the flow: it offers one waiting job and answers at once with ready futures.
    // For "Got [Job.Name]" and the job "a.pdf" it gives "Got a.pdf".
    struct Owner : IPropertyParent
    {
        QFuture<QList<SampleJob>> sampleJobs() const override
        {
            return QtFuture::makeReadyFuture(QList<SampleJob>{{u"a.pdf"_s, u"_00001_"_s, u"1"_s}});
        }
        QFuture<QStringList> sampleValues(QStringList texts, SampleJob job, QString, bool) override
        {
            return QtFuture::makeReadyFuture(texts.replaceInStrings(u"[Job.Name]"_s, job.name));
        }
    };
    QWidget parent;
    const auto edited = runPropertyEditor(
        parent, {.editorId = u"sltextwithvar"_s, .value = u"Got [Job.Name]"_s, .owner = std::make_shared<Owner>()});
    const auto *sample = openDialog()->findChild<QLabel *>(u"sampleValue"_s);
    EXPECT_TRUE(waitFor([sample] { return sample->isVisible() && sample->text() == "Got a.pdf"_L1; }));
}

TEST(Editors, AFolderOnAnFtpServerIsFoundWithTheKeyboard)
{
    const QTemporaryDir disk;
    ASSERT_TRUE(QDir(disk.path()).mkpath(u"home/anna/Auftr\u00e4ge/neu"_s));
    const TestServer server(u"ftp/ftp_server.py"_s, {disk.path()});
    QWidget parent;
    const QFuture<EditedValue> edited = runPropertyEditor(parent, {.editorId = u"choosedir"_s,
                                                                   .value = u"/old"_s,
                                                                   .tag = u"FTPDirectory"_s,
                                                                   .otherFields = {{u"FTPServer"_s, u"127.0.0.1"_s},
                                                                                   {u"FTPPort"_s, QString::number(server.port)},
                                                                                   {u"FTPLogin"_s, u"anna"_s},
                                                                                   {u"FTPPassword"_s, u"secret"_s},
                                                                                   {u"FTPPassive"_s, u"Yes"_s}}});
    DialogFrame *dialog = openDialog();
    ASSERT_TRUE(dialog);
    auto *folders = dialog->findChild<QTreeWidget *>(u"folders"_s);
    const auto *path = dialog->findChild<QLineEdit *>(u"path"_s);
    // Waits for a folder at any depth of the tree, since the names have to come from the server
    // first.
    const auto shows = [folders](const QString &name) {
        return waitFor([&] { return !folders->findItems(name, Qt::MatchRecursive | Qt::MatchExactly).isEmpty(); });
    };
    ASSERT_TRUE(shows(u"Auftr\u00e4ge"_s));
    folders->setFocus();
    EXPECT_EQ(path->text(), u"/old"_s) << "until one chooses";
    // Home goes to the first row, Down to the folder below it, and Right opens that folder, after
    // which "neu" can appear.
    for (const Qt::Key key : {Qt::Key_Home, Qt::Key_Down, Qt::Key_Right})
        QTest::keyClick(folders, key);
    ASSERT_TRUE(shows(u"neu"_s));
    QTest::keyClick(folders, Qt::Key_Down);
    EXPECT_EQ(path->text(), u"/Auftr\u00e4ge/neu"_s);
    dialog->accept();
    ASSERT_TRUE(waitFor([&] { return edited.isFinished(); }));
    EXPECT_EQ(edited.result().value, u"/Auftr\u00c3\u00a4ge/neu"_s);
}
