/*
 * Copies and moves real files between temporary folders and compares what is on the disk
 * afterwards. carryOut() returns a future at once, whose result names the items that could not be
 * moved. Meanwhile the tests answer its questions by clicking buttons, close its progress dialog,
 * or complete the work without waiting for events.
 */
#include "corekit/files/file_handler.h"
#include "corekit/files/tree_copy.h"
#include "designer/widgets/background.h"
#include "designer/widgets/dialogs.h"
#include "designer/widgets/file_copier.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QApplication>
#include <QFile>
#include <QMessageBox>
#include <QProgressDialog>
#include <QTemporaryDir>

using namespace Qt::StringLiterals;

namespace {

// Looks again and again until the active modal widget is a message box with a button of exactly
// this text, and clicks it. Another modal window, such as a progress dialog, counts as no question
// yet.
bool answer(const QString &button)
{
    return waitFor([&] {
        const auto *question = qobject_cast<QMessageBox *>(QApplication::activeModalWidget());
        for (QAbstractButton *each : question ? question->buttons() : QList<QAbstractButton *>())
            if (each->text() == button)
                return each->click(), true;
        return false;
    });
}

} // namespace

TEST(FileCopier, TakenNamesAreReplacedOnlyWhenTheUserSaysSo)
{
    const QTemporaryDir from;
    const QTemporaryDir to;
    const QStringList files{from.filePath(u"a.pdf"_s), from.filePath(u"b.pdf"_s)};
    writeFile(to.filePath(u".a.pdf.new"_s), "not ours");
    // Each row holds the button and what a.pdf and b.pdf contain afterwards. Only a.pdf is taken,
    // yet Cancel also keeps b.pdf from being copied, while Skip leaves out a.pdf alone.
    for (const auto &[button, a, b] :
         {std::tuple("Cancel", "old", "missing"), {"Skip", "old", "new"}, {"Replace", "new", "new"}}) {
        // Every round starts from the same state: new sources, an old a.pdf and no b.pdf in the
        // target.
        for (const QString &file : files)
            writeFile(file, "new");
        writeFile(to.filePath(u"a.pdf"_s), "old");
        QFile::remove(to.filePath(u"b.pdf"_s));
        const QFuture<QStringList> done = GuiLib::carryOut(GuiLib::FileOrder::Copy, files, to.path());
        ASSERT_TRUE(answer(QString::fromLatin1(button)));
        ASSERT_TRUE(waitFor([&] { return done.isFinished(); }));
        EXPECT_EQ(contentOf(to.filePath(u"a.pdf"_s)), a) << button;
        EXPECT_EQ(contentOf(to.filePath(u"b.pdf"_s)), b) << button;
    }
    EXPECT_EQ(contentOf(to.filePath(u".a.pdf.new"_s)), "not ours");
}

TEST(FileCopier, ACopyCanBeStoppedWithinOneFileAndLeavesNothing)
{
    const QTemporaryDir folder;
    writeFile(folder.filePath(u"large"_s), QByteArray(20'000'000, 'x'));
    qint64 written = 0;
    // The observer is not handed to copy(); it works by existing, so it must live until the copy
    // has ended. Returning false stops the copy.
    const ZECore::CopyObserver observer([&written](qint64 bytes) {
        written += bytes;
        return false;
    });
    EXPECT_FALSE(ZECore::FileHandler::copy(folder.filePath(u"large"_s), folder.filePath(u"copy"_s)));
    EXPECT_LT(written, 20'000'000);
    // Hidden files are listed too, so that a partial copy under a name with a leading dot would be
    // noticed.
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files | QDir::Hidden), QStringList(u"large"_s));
}

TEST(FileCopier, ACopyIsCompletedAfterTheWindowHasClosed)
{
    const QTemporaryDir folder;
    const QTemporaryDir to;
    for (int i = 0; i < 500; ++i)
        writeFile(folder.filePath(u"job/%1"_s.arg(i)));
    QWidget closedWindow;
    GuiLib::setMainWindow(&closedWindow);
    const QFuture<QStringList> done = GuiLib::carryOut(GuiLib::FileOrder::Copy, {folder.filePath(u"job"_s)}, to.path());
    // Closing the progress dialog must not count as a wish to stop: job/499, the last of the 500
    // files, has to arrive.
    EXPECT_TRUE(waitFor([&] {
        if (auto *progress = closedWindow.findChild<QProgressDialog *>())
            progress->close(); // as Qt does when the program ends
        return done.isFinished();
    }));
    // The window is a local variable, so it must not stay the main window after this test.
    GuiLib::setMainWindow(nullptr);
    EXPECT_TRUE(QFile::exists(to.filePath(u"job/499"_s)));
}

TEST(FileCopier, ACopyThatHasJustBegunIsCompletedWhenTheProgramEnds)
{
    const QTemporaryDir folder;
    const QTemporaryDir to;
    writeFile(folder.filePath(u"a.pdf"_s));
    const QFuture<QStringList> done = GuiLib::carryOut(GuiLib::FileOrder::Copy, {folder.filePath(u"a.pdf"_s)}, to.path());
    // No events are handled between this call and the checks, so it must have completed the copy
    // itself by the time it returns.
    GuiLib::completeBackgroundWork();
    EXPECT_TRUE(done.isFinished());
    EXPECT_TRUE(QFile::exists(to.filePath(u"a.pdf"_s)));
}

TEST(FileCopier, OneOfTwoFilesWithTheSameNameStaysWhereItIs)
{
    const QTemporaryDir one;
    const QTemporaryDir other;
    const QTemporaryDir to;
    const QStringList files{one.filePath(u"a.pdf"_s), other.filePath(u"a.pdf"_s)};
    // Each file contains its own path, which tells later which of the two was moved.
    for (const QString &file : files)
        writeFile(file, file.toUtf8());
    const QFuture<QStringList> done = GuiLib::carryOut(GuiLib::FileOrder::Move, files, to.path());
    ASSERT_TRUE(waitFor([&] { return done.isFinished(); }));
    // The first file takes the name, and the second is reported and stays in its folder with its
    // content.
    EXPECT_EQ(done.result(), QStringList(u"a.pdf"_s));
    EXPECT_EQ(contentOf(to.filePath(u"a.pdf"_s)), files[0].toUtf8());
    EXPECT_EQ(contentOf(files[1]), files[1].toUtf8());
}

TEST(FileCopier, NothingGoesIntoItselfOrReplacesTheFolderThatHoldsIt)
{
    const QTemporaryDir root;
    writeFile(root.filePath(u"job/job/page.txt"_s));
    writeFile(root.filePath(u"job/other.txt"_s));
    ASSERT_TRUE(QFile::link(root.filePath(u"job"_s), root.filePath(u"link"_s)));
    // The first case moves job/job up to where the folder that holds it already has its name. The
    // second moves job through the link into job/job, which lies within job itself.
    const std::pair<QString, QString> cases[] = {{u"job/job"_s, QString()}, {u"job"_s, u"link/job"_s}};
    for (const auto &[item, folder] : cases) {
        const QFuture<QStringList> failed =
            GuiLib::carryOut(GuiLib::FileOrder::Move, {root.filePath(item)}, root.filePath(folder));
        // Agreeing to or declining a question must make no difference, so the first button is
        // clicked, whichever it is.
        ASSERT_TRUE(waitFor([&] {
            if (auto *question = qobject_cast<QMessageBox *>(QApplication::activeModalWidget()))
                question->buttons().first()->click();
            return failed.isFinished();
        }));
        EXPECT_EQ(failed.result(), QStringList(u"job"_s));
        EXPECT_EQ(contentOf(root.filePath(u"job/job/page.txt"_s)), "content");
        EXPECT_EQ(contentOf(root.filePath(u"job/other.txt"_s)), "content");
    }
}
