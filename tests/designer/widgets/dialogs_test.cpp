/*
 * Drives the file chooser and the dialog frame as a user does. choose() opens its dialog and
 * returns a future at once; the test then finds the dialog as the active modal widget, clicks or
 * sends keys, and reads the answer from the future. A test sets the starting folder by writing the
 * setting whose name it also hands to choose().
 */
#include "designer/widgets/dialogs.h"

#include "designer/widgets/designer_settings.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QContextMenuEvent>
#include <QDialogButtonBox>
#include <QFile>
#include <QFileDialog>
#include <QHeaderView>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScreen>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QTreeView>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using namespace GuiLib;

TEST(Choose, AFileIsSavedWithItsSuffix)
{
    const QTemporaryDir folder;
    // A dot within the name does not count as a suffix: "Jobs v1.2" becomes "Jobs v1.2.xml".
    // "Jobs.txt" stays as it is, because *.txt is among the offered filters.
    for (const auto &[name, saved] : {std::pair("Jobs", "Jobs.xml"),
                                      {"Jobs v1.2", "Jobs v1.2.xml"},
                                      {"Meier & Co.", "Meier & Co..xml"},
                                      {"Jobs 5.x", "Jobs 5.x.xml"},
                                      {"Jobs.txt", "Jobs.txt"}}) {
        writeDesignerSetting(u"Test/Save"_s, folder.path());
        const auto chosen =
            choose(Choose::SaveFile, u"Save"_s, u"Lists (*.xml);;Texts (*.txt)"_s, u"Test/Save"_s, QLatin1String(name));
        auto *dialog = QApplication::activeModalWidget();
        ASSERT_TRUE(dialog);
        dialog->findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Save)->click();
        ASSERT_TRUE(waitFor([&] { return chosen.isFinished(); }));
        EXPECT_EQ(chosen.result(), QStringList(folder.filePath(QLatin1String(saved)))) << name;
    }
}

// It looks for the name as it was typed, and would replace another file without a question.
TEST(Choose, ADesktopsOwnDialogOpensAgainForAFileThatItHasNotSeen)
{
    const QTemporaryDir folder;
    const QString file = folder.filePath(u"Jobs.xml"_s);
    ASSERT_TRUE(QFile(file).open(QIODevice::WriteOnly));
    writeDesignerSetting(u"Test/Save"_s, folder.path());
    const auto chosen = choose(Choose::SaveFile, u"Save"_s, u"Lists (*.xml)"_s, u"Test/Save"_s, u"Jobs"_s);
    // done() goes past the checks that QFileDialog makes in accept(). The cast is to QDialog
    // because QFileDialog makes done() protected.
    const auto endLikeADesktopsOwn = [] { qobject_cast<QDialog *>(QApplication::activeModalWidget())->done(QDialog::Accepted); };
    endLikeADesktopsOwn();
    // "Jobs" was accepted, but "Jobs.xml" exists. The first end must therefore lead to a second
    // dialog that shows the full name, and only accepting that one answers the future.
    ASSERT_FALSE(chosen.isFinished());
    EXPECT_EQ(QApplication::activeModalWidget()->findChild<QLineEdit *>()->text(), u"Jobs.xml"_s);
    endLikeADesktopsOwn();
    EXPECT_EQ(chosen.result(), QStringList(file));
}

// KDE's dialog would also return what only KDE's programs can open, such as "smb://server/jobs/First steps.sflow".
TEST(Choose, ADesktopsOwnDialogOffersOnlyFilesWithAPath)
{
    const auto chosen = choose(Choose::OpenFile, u"Open"_s, u"All (*)"_s, u"Test/Place"_s);
    auto *dialog = qobject_cast<QFileDialog *>(QApplication::activeModalWidget());
    ASSERT_TRUE(dialog);
    EXPECT_EQ(dialog->supportedSchemes(), QStringList(u"file"_s));
    // Ends the modal dialog, so that the next test does not find it.
    dialog->reject();
}

// The window may have been busy, so that both keys come at once.
TEST(Choose, TwoKeysCloseAMenuAndTheDialog)
{
    // The three rounds open the context menu of the file list, of its header and of the line for
    // the name.
    for (int place = 0; place < 3; ++place) {
        const auto chosen = choose(Choose::OpenFile, u"Open"_s, u"All (*)"_s, u"Test/Place"_s);
        const QPointer<QWidget> dialog = QApplication::activeModalWidget();
        ASSERT_TRUE(dialog);
        // The timer is set before the event is sent. A menu that runs its own event loop keeps
        // sendEvent() from returning until it is closed, so the keys have to come from within that
        // loop.
        QTimer::singleShot(0, dialog, [&] {
            QWidget *menu = QApplication::activePopupWidget();
            ASSERT_TRUE(menu) << place;
            QTest::keyClick(menu, Qt::Key_Escape);
            QTest::keyClick(dialog, Qt::Key_Escape);
            // Handles what both keys have caused while the menu's own call may still be running.
            QCoreApplication::processEvents();
        });
        const auto *files = dialog->findChild<QTreeView *>(u"treeView"_s);
        QWidget *const places[] = {files->viewport(), files->header()->viewport(), dialog->findChild<QLineEdit *>()};
        QContextMenuEvent click(QContextMenuEvent::Mouse, {});
        QApplication::sendEvent(places[place], &click);
        EXPECT_TRUE(waitFor([&] { return chosen.isFinished() && !dialog; })) << place;
    }
}

TEST(DialogFrame, KeepsItsButtonsOnASmallScreen)
{
    DialogFrame dialog(u"Large"_s, {}, nullptr);
    dialog.resize(dialog.screen()->size() * 2);
    auto *field = new QPlainTextEdit;
    field->setMinimumHeight(dialog.height());
    auto *otherField = new QLineEdit;
    dialog.content()->addWidget(field);
    dialog.content()->addWidget(otherField);
    otherField->setFocus();
    dialog.show();
    // Equal to its own bounded size means that the dialog is no larger than the free area of the
    // screen, though twice the screen was asked for.
    EXPECT_EQ(dialog.size(), dialog.size().boundedTo(dialog.screen()->availableSize()));
    EXPECT_TRUE(dialog.rect().contains(dialog.buttons()->geometry()));
    EXPECT_FALSE(field->geometry().intersects(otherField->geometry())) << "they scroll, and don't cover each other";
    EXPECT_EQ(dialog.focusWidget(), otherField);
}

TEST(DialogFrame, IsAsWideAsItsContentNeeds)
{
    DialogFrame dialog(u"Wide"_s, {}, nullptr);
    dialog.resize(400, 300);
    auto *field = new QLineEdit;
    field->setMinimumWidth(500);
    dialog.content()->addWidget(field);
    dialog.show();
    // The field alone needs 500 pixels, so the 400 asked for must give way, and the margins come
    // on top.
    EXPECT_GT(dialog.width(), field->minimumWidth());
}

TEST(DialogFrame, AnErrorDoesNotMoveTheButtons)
{
    DialogFrame dialog(u"Expression"_s, {}, nullptr);
    dialog.content()->addWidget(new QPlainTextEdit);
    dialog.show();
    const QPoint before = dialog.buttons()->pos();
    dialog.setError(u"Syntax error"_s);
    // The layout is worked out now. Otherwise the buttons would still have their old position
    // here, whatever the error did to them.
    dialog.layout()->activate();
    EXPECT_EQ(dialog.buttons()->pos(), before);
}

TEST(DialogFrame, ReturnDoesNotCancelAfterOkWasRefused)
{
    DialogFrame dialog(u"Preferences"_s, {}, nullptr);
    auto *field = new QLineEdit;
    dialog.content()->addWidget(field);
    dialog.show();
    dialog.activateWindow();
    // QApplication::focusWidget() is null until the window is active, and the keys below are sent
    // to it.
    ASSERT_TRUE(waitFor([&] { return dialog.isActiveWindow(); }));
    dialog.buttons()->button(QDialogButtonBox::Ok)->setFocus();
    dialog.setError(u"A port must be a number."_s);
    // The error stands while Ok had the focus. Return must not reach Cancel, which would close the
    // dialog.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    ASSERT_TRUE(dialog.isVisible());
    dialog.showRefusal(u"The server does not answer."_s);
    // After a refusal by showRefusal(), a second Return has to accept the dialog.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    EXPECT_EQ(dialog.result(), QDialog::Accepted);
    dialog.show();
    EXPECT_EQ(dialog.focusWidget(), field);
}
