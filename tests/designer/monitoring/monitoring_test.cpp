// Problems, files and users, as people look at them.
#include "corekit/log/log_database.h"
#include "corekit/log/running_jobs.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/fake_desktop.h"
#include "designer/monitoring/dashboard_pane.h"
#include "designer/monitoring/file_commands.h"
#include "designer/monitoring/files_model.h"
#include "designer/monitoring/files_view.h"
#include "designer/monitoring/folder_lister.h"
#include "designer/monitoring/folders_explorer.h"
#include "designer/monitoring/progress_pane.h"
#include "designer/monitoring/statistics_pane.h"
#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"
#include "designer/user_input.h"
#include "designer/users/users_file.h"
#include "support/files.h"
#include "support/time_zone.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QAbstractItemModelTester>
#include <QClipboard>
#include <QDir>
#include <QHeaderView>
#include <QLabel>
#include <QMessageBox>
#include <QMimeData>
#include <QScrollBar>
#include <QTemporaryDir>
#include <QTest>

#include <cstdio>
#include <fcntl.h>
#include <thread>

using namespace Qt::StringLiterals;
using namespace Pictora;

namespace {

struct Server
{
    StandIn standIn{{twoFolders(u"Jobs"_s)}};
    OstrelConnection connection;
};

// Joins the rows directly below the parent with single spaces, so "book a #1.pdf" stands for two
// rows, and no rows at all give an empty text. The parent has to be a valid index, because the
// model is taken from it.
QString textsBelow(const QModelIndex &parent, int column = 0)
{
    QStringList texts;
    for (int row = 0; row < parent.model()->rowCount(parent); ++row)
        texts << parent.model()->index(row, column, parent).data().toString();
    return texts.join(u' ');
}

// The files pane on the folder of one element.
struct Files
{
    // The order of the members matters: the view needs the requests and the connection, and the
    // tree is looked up inside the view. The folder comes last and is therefore removed first,
    // while the view still exists.
    Server server;
    ServerOperationDialog dialog{server.connection};
    RequestCollector requests{server.connection, dialog};
    FilesView view{requests, server.connection};
    QTreeView &tree = *view.findChild<QTreeView *>(u"files"_s);
    QTemporaryDir folder;

    Files()
    {
        view.show();
        // Flow, element and name end up in the heading of the top row, which reads "In [2]"
        // followed by the path in brackets.
        view.showBackingFolders({{.folderPath = folder.path(), .flowId = u"1"_s, .elementId = u"2"_s, .elementName = u"In"_s}});
    }
    // Asked for anew on each call, because a plain index must not be kept while the model changes.
    QModelIndex top() const { return tree.model()->index(0, 0); }
    void select(int row) { tree.setCurrentIndex(tree.model()->index(row, 0, top())); }
    // A point in viewport coordinates, one row height to the right of the cell's left edge and
    // halfway down the row. Taking the height as the distance lets it follow the font size.
    QPoint placeOf(int row, int column = 0) const
    {
        const QRect cell = tree.visualRect(tree.model()->index(row, column, top()));
        return {cell.left() + cell.height(), cell.center().y()};
    }
    QStringList selectedNames() const
    {
        QStringList names;
        for (const QModelIndex &row : tree.selectionModel()->selectedRows())
            names << row.data().toString();
        return names;
    }
    // Waits until the rows read exactly like this, in this order, since the model learns of
    // changes on the disk only some time later.
    bool shows(const char *names) const
    {
        return waitFor([&] { return textsBelow(top()) == QLatin1String(names); });
    }
};

// Drags the files onto the place and lets go. False when they are refused there.
bool drop(QWidget &target, const QStringList &paths, QPoint place, Qt::KeyboardModifiers keys = {})
{
    // The events hold only a pointer to the content, so it has to outlive both of them.
    const std::unique_ptr<QMimeData> content(mimeDataOf(paths));
    // Copying is the only action offered, even with Shift held down, so the view can learn from
    // the keys alone that a move is wanted. No move event follows, so the view has only the enter
    // and the drop to decide by.
    QDragEnterEvent enter(place, Qt::CopyAction, content.get(), Qt::LeftButton, keys);
    QApplication::sendEvent(&target, &enter);
    QDropEvent drop(place, Qt::CopyAction, content.get(), Qt::LeftButton, keys);
    QApplication::sendEvent(&target, &drop);
    // A drop event starts out as ignored, so this is true only if the target has accepted it.
    return drop.isAccepted();
}

} // namespace

TEST(Dashboard, KeepsItsRowsAndRetriesThem)
{
    Server server;
    const QString job = u"<Job ID='J1' Flow='1' FlowName='Jobs' Element='2' ElementName='Zip' TimeStamp='02.05.2024 "
                        "10:15:30.123' Module='Compress' Job='_0000A3Q_a.pdf' JobStatus='2' Message='Broken'/>"_s;
    const QString process = u"<Process ID='Process_1_3' Flow='1' FlowName='Jobs' Element='3' ElementName='App' "
                            "TimeStamp='02.05.2024 10:15:30.123' Module='App' Message='No licence'/>"_s;
    // One answer carries both kinds of problems. The job becomes a row below the first heading,
    // while the process has to stay out of it, so one child is expected there and not two.
    server.standIn.setAnswer(u"GetDashboardData"_s, u"<DashboardData>"_s + job + process + u"</DashboardData>"_s);
    GuiLib::DashboardPane pane(server.connection);
    pane.show();
    ASSERT_TRUE(waitFor([&] { return pane.topLevelItem(0)->childCount() == 1; }));
    // Problems of processes are looked up by the pair of flow and element.
    EXPECT_EQ(pane.processProblems().value({u"1"_s, u"3"_s}), "No licence");
    pane.setCurrentItem(pane.topLevelItem(0)->child(0));
    EXPECT_TRUE(pane.canRetrySelection());
    pane.retryCurrentSelection();
    // Checked without waiting: the row has to go within the call, before the server has replied.
    EXPECT_EQ(pane.topLevelItem(0)->childCount(), 0);
    EXPECT_TRUE(waitFor([&] { return server.standIn.timesAsked(u"RetryDashboardItems"_s) == 1; }));
    EXPECT_TRUE(waitFor([&] { return pane.topLevelItem(0)->childCount() == 1; })) << "the server still names the job";
}

TEST(Dashboard, ShowsEachMessageWholeThatFitsIntoThePane)
{
    Server server;
    const QString message =
        u"The file can't be sent to the plate setter, because its folder 'Monday' is full; it holds 512 other jobs"_s;
    const QString answer = u"<DashboardData><Job ID='a' Job='a.pdf' Message=\"%1\"/></DashboardData>"_s;
    server.standIn.setAnswer(u"GetDashboardData"_s, answer.arg(message));
    GuiLib::DashboardPane pane(server.connection);
    pane.show();
    const QModelIndex jobs = pane.model()->index(0, 0);
    ASSERT_TRUE(waitFor([&] { return pane.model()->rowCount(jobs) == 1; }));
    constexpr int messageColumn = 6;
    // Measured afresh on each call, because both a new width and a new answer change the height of
    // the row.
    const auto cell = [&] { return pane.visualRect(pane.model()->index(0, messageColumn, jobs)); };
    // The narrower width comes second, so the text needs more lines than before and the row has to
    // grow by the resize alone.
    for (const int width : {1366, 1050}) {
        pane.resize(width, 250);
        EXPECT_LE(pane.fontMetrics().boundingRect(cell(), Qt::TextWordWrap, message).height(), cell().height()) << width;
        EXPECT_LE(cell().right(), pane.viewport()->width()) << width;
    }
    // Fifty times the message is more than the pane can show, so the row stops growing at the
    // height of the viewport.
    server.standIn.setAnswer(u"GetDashboardData"_s, answer.arg(message.repeated(50)));
    EXPECT_TRUE(waitFor([&] { return cell().height() == pane.viewport()->height(); }));
    // The limit follows the pane at once: when it grows from 250 to 350, the row has to fill the
    // new viewport without another answer from the server.
    pane.resize(1050, 350);
    EXPECT_EQ(cell().height(), pane.viewport()->height());
}

TEST(Dashboard, ASecondClickOnRetryTakesNoOtherJob)
{
    Server server;
    server.standIn.setAnswer(u"GetDashboardData"_s, u"<DashboardData><Job ID='a' Job='a.pdf'/><Job ID='b' Job='b.pdf'/>"
                                                    "<Job ID='c' Job='c.pdf'/></DashboardData>"_s);
    GuiLib::DashboardPane pane(server.connection);
    pane.show();
    const QTreeWidgetItem *jobs = pane.topLevelItem(0);
    ASSERT_TRUE(waitFor([&] { return jobs->childCount() == 3; }));
    pane.setCurrentItem(jobs->child(1));
    pane.retryCurrentSelection();
    // With b gone nothing is selected, so the second call has nothing to act on. Had the selection
    // slipped on to a neighbour, that job would be retried too and only one row would remain.
    EXPECT_FALSE(pane.canRetrySelection());
    pane.retryCurrentSelection();
    EXPECT_EQ(jobs->childCount(), 2);
    // The keyboard goes on from where b was: the row now at that place is c, the second child.
    QTest::keyClick(&pane, Qt::Key_Down);
    EXPECT_EQ(pane.selectedItems(), QList{jobs->child(1)}) << "the heading stands for all jobs";
}

TEST(Dashboard, ARetryOnTheCanvasReachesTheElementsJobsBesideItsTimer)
{
    Server server;
    // Element 3 has two entries, one of them for its timer, and element 4 has one. Problems are
    // counted by element, so three entries make two problems.
    server.standIn.setAnswer(u"GetDashboardData"_s,
                             u"<DashboardData><Process ID='Process_1_3_timerFired' Flow='1' Element='3'/>"
                             "<Process ID='Process_1_3' Flow='1' Element='3'/><Process ID='Process_1_4' Flow='1' Element='4'/>"
                             "</DashboardData>"_s);
    GuiLib::DashboardPane pane(server.connection);
    pane.show();
    ASSERT_TRUE(waitFor([&] { return pane.processProblems().size() == 2; }));
    pane.retryProcess(u"1"_s, u"3"_s);
    // One request names both entries of element 3 and leaves out the one of element 4.
    EXPECT_TRUE(waitFor([&] { return server.standIn.wasAsked(u"RetryDashboardItems Process_1_3_timerFired Process_1_3"_s); }));
}

TEST(Dashboard, RowsStayUnderTheMouseWhenOthersComeAboveThem)
{
    Server server;
    const auto fail = [&server](int count) {
        QString jobs;
        // The number serves as ID, name and second of the time stamp. Starting at 10 keeps it at
        // two digits, and the highest one, 54, is still a valid second.
        for (int job = 10; job < 10 + count; ++job)
            jobs += u"<Job ID='%1' Job='%1.pdf' TimeStamp='02.05.2024 10:15:%1.000'/>"_s.arg(job);
        server.standIn.setAnswer(u"GetDashboardData"_s, u"<DashboardData>"_s + jobs + u"</DashboardData>"_s);
    };
    fail(40);
    GuiLib::DashboardPane pane(server.connection);
    pane.resize(400, 200);
    pane.show();
    const QTreeWidgetItem *jobs = pane.topLevelItem(0);
    ASSERT_TRUE(waitFor([&] { return jobs->childCount() == 40; }));
    // The newest job is at the top, so with 40 jobs row 0 is job 49 and row 20 is job 29.
    pane.scrollToItem(jobs->child(20), QAbstractItemView::PositionAtTop);
    pane.horizontalScrollBar()->setValue(50);
    const QTreeWidgetItem *pointed = pane.itemAt({5, 5});
    // Jobs 50 to 54 are newer than all the others and come in above them, which pushes job 29 from
    // row 20 to row 25.
    fail(45);
    ASSERT_TRUE(waitFor([&] { return jobs->childCount() == 45; }));
    // This compares the item itself and not its text, so an update has to keep the existing items
    // instead of building the list anew.
    EXPECT_EQ(pane.itemAt({5, 5}), pointed);
    EXPECT_EQ(pane.horizontalScrollBar()->value(), 50);
}

TEST(Dashboard, AsksAsSoonAsTheConnectionIsFree)
{
    Server server;
    server.standIn.setAnswer(u"GetDashboardData"_s, u"<DashboardData><Job ID='a' Job='a.pdf'/></DashboardData>"_s);
    server.standIn.delay(u"GetProgressInfo"_s, 300);
    GuiLib::DashboardPane pane(server.connection);
    // Keeps the connection busy for 300 ms, so the pane's first question cannot go out at the
    // moment when it is shown.
    const QFuture<QString> progress = server.connection.getProgressInfo();
    pane.show();
    pane.hide(); // so that it does not poll
    // With polling ruled out, the row can only come from the question that was put off until the
    // progress request was done.
    EXPECT_TRUE(waitFor([&] { return pane.topLevelItem(0)->childCount() == 1; }));
}

TEST(Dashboard, SortsGroupsAndLeavesQueuedJobsAlone)
{
    Server server;
    // The four places are the name, the flow, the day and the status. All of them are filled by
    // one call of arg, so a value that was put in is not searched for places again.
    const QString job =
        u"<Job ID='%1' Flow='%2' FlowName='Flow %2' TimeStamp='%3.05.2024 10:15:30.123' Job='%1' JobStatus='%4'/>"_s;
    server.standIn.setAnswer(u"GetDashboardData"_s, u"<DashboardData>"_s + job.arg("b"_L1, "1"_L1, "09"_L1, "2"_L1) +
                                                        job.arg("c"_L1, "2"_L1, "11"_L1, "2"_L1) +
                                                        job.arg("a"_L1, "1"_L1, "10"_L1, "1"_L1) + u"</DashboardData>"_s);
    GuiLib::DashboardPane pane(server.connection);
    pane.show();
    constexpr int jobColumn = 5;
    const QModelIndex jobs = pane.model()->index(0, 0);
    // The days are 11 for c, 10 for a and 09 for b.
    ASSERT_TRUE(waitFor([&] { return textsBelow(jobs, jobColumn) == "c a b"_L1; })) << "newest first";
    pane.header()->setSortIndicator(jobColumn, Qt::AscendingOrder);
    EXPECT_EQ(textsBelow(jobs, jobColumn), "a b c");
    pane.setCurrentItem(pane.topLevelItem(0)->child(0));
    // Sorting has put a first. Its status is 1 where the others have 2, and such a job cannot be
    // retried.
    EXPECT_FALSE(pane.canRetrySelection());
    ASSERT_TRUE(user::chooseFromMenu(*pane.viewport(), u"Retry group"_s));
    // The group is the flow of the selected job, here a and b. The request names b alone, because
    // a is still queued and c belongs to the other flow.
    EXPECT_TRUE(waitFor([&] { return server.standIn.wasAsked(u"RetryDashboardItems b"_s); }));
    ASSERT_TRUE(user::chooseFromMenu(*pane.viewport(), u"Grouping on"_s));
    // The retried b has left the list and returns with the next answer, so the count of three may
    // take a moment.
    EXPECT_TRUE(waitFor([&] { return jobs.data() == "Jobs - 3"_L1; }));
    // With grouping on, the children of the heading are the flows, each with its number of jobs,
    // and no longer the jobs themselves.
    EXPECT_TRUE(textsBelow(jobs).contains("Flow 2 - 1"_L1));
    pane.setCurrentItem(pane.topLevelItem(0));
    ASSERT_TRUE(user::chooseFromMenu(*pane.viewport(), u"Copy text"_s));
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "Jobs - 3");
    const QString renamed = u"<DashboardData><Job ID='c' Flow='2' FlowName='Ads'/></DashboardData>"_s;
    server.standIn.setAnswer(u"GetDashboardData"_s, renamed);
    // Flow 2 has kept its ID but changed its name, and flow 1 has no jobs left. One group under
    // the new name has to remain.
    EXPECT_TRUE(waitFor([&] { return textsBelow(jobs) == "Ads - 1"_L1; })) << textsBelow(jobs);
    pane.topLevelItem(1)->setExpanded(false);
    // A pane made afresh starts with the second heading collapsed, so that choice outlives the
    // pane in which it was made.
    EXPECT_FALSE(GuiLib::DashboardPane(server.connection).topLevelItem(1)->isExpanded());
}

TEST(Progress, CountsTheTimeWhateverTheServersTimeZone)
{
    ZECore::RunningJobs running;
    // The start is given in milliseconds since the epoch, which do not depend on a time zone.
    running.note({.type = ZECore::LogType::Started}, QDateTime::currentDateTime().addSecs(-3600).toMSecsSinceEpoch());
    Server server;
    {
        // Only the writing of the answer happens in this zone. The block ends before the pane
        // reads it, so writer and reader may disagree about local time as two computers would.
        const InTimeZone zone("America/New_York");
        server.standIn.setAnswer(u"GetProgressInfo"_s, running.toXml());
    }
    ProgressPane pane(server.connection);
    pane.show();
    const auto *jobs = pane.findChild<QTreeWidget *>();
    ASSERT_TRUE(waitFor([&] { return jobs->topLevelItemCount() == 1; }));
    // Leaving out the last digit of the minutes accepts 01:00 to 01:09, so a slow run does no
    // harm, while a mistaken zone would shift the time by hours.
    EXPECT_EQ(jobs->topLevelItem(0)->text(5).left(4), "01:0");
}

TEST(Files, JobsAppearInTheFoldersOfTheElements)
{
    Files files;
    // Checks the model's signals and indexes with each change from here on, and ends the run at
    // the first contradiction.
    const QAbstractItemModelTester tester(files.tree.model(), QAbstractItemModelTester::FailureReportingMode::Fatal);
    writeFile(files.folder.filePath(u"b.pdf"_s), "job");
    ASSERT_TRUE(files.shows("b.pdf"));
    files.select(0);
    writeFile(files.folder.filePath(u"a.pdf"_s), "job");
    ASSERT_TRUE(files.shows("a.pdf b.pdf"));
    // The new file was inserted above the selected one, and the selection has to move along with
    // its file instead of staying at row 0.
    EXPECT_EQ(files.tree.selectionModel()->selectedRows().value(0).data().toString(), "b.pdf");
    EXPECT_EQ(files.top().data().toString(), u"In [2] (%1)"_s.arg(files.folder.path()));
    files.tree.sortByColumn(1, Qt::AscendingOrder);
    QFile growing(files.folder.filePath(u"a.pdf"_s));
    // Both files had 3 bytes; now a.pdf has 2003 and sorts behind b.pdf. Without the flush the
    // bytes could stay in the buffer. Appending does not change the folder itself, so the growth
    // has to be noticed on the file.
    ASSERT_TRUE(growing.open(QIODevice::Append) && growing.write(QByteArray(2000, ' ')) == 2000 && growing.flush());
    EXPECT_TRUE(files.shows("b.pdf a.pdf"));

    // A share goes away and comes back.
    ASSERT_TRUE(QDir(files.folder.path()).removeRecursively());
    ASSERT_TRUE(files.shows(""));
    // Writing the file also creates its folder again.
    writeFile(files.folder.filePath(u"c.pdf"_s));
    EXPECT_TRUE(files.shows("c.pdf"));

    // Somebody renames the folder, and another one takes its place.
    const QTemporaryDir elsewhere;
    // The path stays the same but now leads to another directory. Whoever keeps watching the old
    // one would still see c.pdf, under its new place "yesterday".
    ASSERT_TRUE(QDir().rename(files.folder.path(), elsewhere.filePath(u"yesterday"_s)) && QDir().mkdir(files.folder.path()));
    EXPECT_TRUE(files.shows(""));
    writeFile(files.folder.filePath(u"c.pdf"_s));
    EXPECT_TRUE(files.shows("c.pdf"));

    files.tree.collapse(files.top());
    writeFile(files.folder.filePath(u"d.pdf"_s));
    EXPECT_TRUE(waitFor([&] { return files.top().data().toString().startsWith("In [2]"_L1); }));
}

TEST(Files, StayWhileTheirFolderCannotBeRead)
{
    const QTemporaryDir folder;
    writeFile(folder.filePath(u"a.pdf"_s));
    // Compared with an empty listing everything is new, so the result holds the whole folder.
    const GuiLib::FolderListing known = GuiLib::changesIn(folder.path(), {}).result().listing;
    ASSERT_EQ(known.keys(), QStringList(u"a.pdf"_s));
    // What is no folder cannot be listed by root either.
    QFuture<GuiLib::FolderChanges> changes = GuiLib::changesIn(folder.filePath(u"a.pdf"_s), known);
    changes.waitForFinished();
    // A failed reading gives no result at all, which differs from a result with an empty listing.
    // That difference lets the known files stay.
    EXPECT_EQ(changes.resultCount(), 0);
}

// The server renames each job that it takes in.
TEST(Files, AFileThatIsRenamedMeanwhileIsNotListedAsAnEmptyOne)
{
    const QTemporaryDir folder;
    constexpr int files = 1000;
    for (int i = 0; i < files; ++i)
        writeFile(folder.filePath(QString::number(i)));
    // The thread joins when it goes out of scope, also when an assertion leaves the test early.
    // The folder is declared before it and so is still there until the last rename.
    const std::jthread server([&] {
        for (int i = 0; i < files; ++i)
            QFile::rename(folder.filePath(QString::number(i)), folder.filePath(u"_%1"_s.arg(i)));
    });
    // Lists from scratch again and again until the last file has its new name. A file renamed
    // between the reading of its name and of its size must be left out or listed under the new
    // name, and not appear with size 0.
    while (!QFile::exists(folder.filePath(u"_%1"_s.arg(files - 1))))
        for (const GuiLib::FileState &file : GuiLib::changesIn(folder.path(), {}).result().listing)
            ASSERT_GT(file.size, 0);
}

TEST(Files, KeysActOnTheFilesAndNotOnTheWindow)
{
    Files files;
    bool hasWindowActed = false;
    // Stands for a shortcut of the window on the same keys. It would act if the tree did not claim
    // Ctrl+A for itself.
    files.view.addAction({}, QKeySequence::SelectAll, [&] { hasWindowActed = true; });
    writeFile(files.folder.filePath(u"book/page.pdf"_s));
    writeFile(files.folder.filePath(u"a #1.pdf"_s));
    ASSERT_TRUE(files.shows("book a #1.pdf"));
    files.view.showJob(files.folder.filePath(u"book/page.pdf"_s));
    ASSERT_TRUE(waitFor([&] { return files.tree.currentIndex().data() == "page.pdf"_L1; }));
    files.tree.setFocus();
    QTest::keyClick(&files.tree, Qt::Key_A, Qt::ControlModifier);
    QTest::keyClick(&files.tree, Qt::Key_C, Qt::ControlModifier);
    EXPECT_FALSE(hasWindowActed);
    // Select all also takes page.pdf inside the open book, but a folder brings its contents along,
    // so only book is copied and not the page a second time. The # has to survive the way through
    // the clipboard, where it could be taken for the start of a URL fragment.
    EXPECT_EQ(pathsOnClipboard(), QStringList({files.folder.filePath(u"book"_s), files.folder.filePath(u"a #1.pdf"_s)}));

    const QTemporaryDir elsewhere;
    writeFile(elsewhere.filePath(u"b.pdf"_s));
    copyToClipboard({elsewhere.filePath(u"b.pdf"_s)});
    // With nothing selected, the files are pasted into the element's folder itself.
    files.tree.clearSelection();
    QTest::keyClick(&files.tree, Qt::Key_V, Qt::ControlModifier);
    ASSERT_TRUE(files.shows("book a #1.pdf b.pdf"));
    // New files in an element's folder make the view ask the server to scan, once for the whole
    // paste.
    EXPECT_TRUE(waitFor([&] { return files.server.standIn.timesAsked(u"ScanNow"_s) == 1; }));

    // Folders are listed before files, so row 0 is book and the question has to speak of a
    // directory and its contents.
    files.select(0);
    QTest::keyClick(&files.tree, Qt::Key_Delete);
    EXPECT_EQ(qobject_cast<QMessageBox *>(user::frontDialog())->text(),
              "Are you sure you want to delete the book directory and all of its contents?");
    user::press(*user::frontDialog(), u"No"_s);
}

TEST(Files, OfSeveralSelectedFilesTheOneUnderTheMouseOpens)
{
    // Notes what would be opened, so no real program starts.
    const FakeDesktop desktop;
    Files files;
    for (const QString &name : {u"a.pdf"_s, u"b.pdf"_s, u"c.pdf"_s})
        writeFile(files.folder.filePath(name));
    ASSERT_TRUE(files.shows("a.pdf b.pdf c.pdf"));
    files.tree.selectAll();
    QTest::mouseClick(files.tree.viewport(), Qt::RightButton, {}, files.placeOf(1));
    ASSERT_TRUE(user::chooseFromMenu(*files.tree.viewport(), u"Open"_s, files.placeOf(1)));
    // All three files are selected, yet only the one in row 1 is opened.
    EXPECT_EQ(desktop.opened(), files.folder.filePath(u"b.pdf"_s));
}

TEST(Files, RowsStayUnderTheMouseWhenJobsComeAndGoAboveThem)
{
    const Files files;
    const auto hasRows = [&files](int count) {
        return waitFor([&] { return files.tree.model()->rowCount(files.top()) == count; });
    };
    for (int i = 100; i < 200; ++i)
        writeFile(files.folder.filePath(QString::number(i)));
    ASSERT_TRUE(hasRows(100));
    // Row 10 is file 110, far above the visible part, which begins with 160. It is made current so
    // that its removal further down is tested as well.
    files.tree.setCurrentIndex(files.tree.model()->index(10, 0, files.top()));
    files.tree.scrollTo(files.tree.model()->index(60, 0, files.top()), QAbstractItemView::PositionAtTop);
    const QString pointed = files.tree.indexAt({5, 5}).data().toString();
    // The name "1" sorts before "100", so the new row pushes down all the others.
    writeFile(files.folder.filePath(u"1"_s));
    ASSERT_TRUE(hasRows(101));
    EXPECT_EQ(files.tree.indexAt({5, 5}).data().toString(), pointed);
    // One of these is the current row. When it goes, another may become current, but the view must
    // not scroll there. 101 rows less three make 98.
    for (const QString &job : {u"109"_s, u"110"_s, u"111"_s})
        ASSERT_TRUE(QFile::remove(files.folder.filePath(job)));
    ASSERT_TRUE(hasRows(98));
    EXPECT_EQ(files.tree.indexAt({5, 5}).data().toString(), pointed);
}

TEST(Files, TheArrowKeysGoOnWhereAJobHasGone)
{
    Files files;
    for (const QString &name : {u"a"_s, u"b"_s, u"c"_s, u"d"_s, u"e"_s, u"f"_s})
        writeFile(files.folder.filePath(name));
    ASSERT_TRUE(files.shows("a b c d e f"));
    files.select(1);
    // Extends the selection from b to c, so both selected files go away together.
    QTest::keyClick(&files.tree, Qt::Key_Down, Qt::ShiftModifier);
    for (const QString &name : {u"b"_s, u"c"_s})
        ASSERT_TRUE(QFile::remove(files.folder.filePath(name)));
    ASSERT_TRUE(files.shows("a d e f"));
    // The selection must not pass to a neighbour, or the next command would act on a file that
    // nobody chose.
    EXPECT_EQ(files.selectedNames(), QStringList());
    QTest::keyClick(&files.tree, Qt::Key_Down);
    // The rows are now a, d, e and f. Down lands on d, which took the place of b, and does not
    // skip it.
    EXPECT_EQ(files.selectedNames(), QStringList(u"d"_s));

    auto *model = qobject_cast<FilesModel *>(files.tree.model());
    bool isListed = false;
    QObject::connect(model, &FilesModel::listed, model, [&isListed] { isListed = true; });
    // A listing without changes must not reset the place in the tree, so the next key has to lead
    // from d to e.
    model->refresh();
    ASSERT_TRUE(waitFor([&] { return isListed; }));
    QTest::keyClick(&files.tree, Qt::Key_Down);
    EXPECT_EQ(files.selectedNames(), QStringList(u"e"_s)) << "the place is kept while nothing changes";
}

TEST(Files, AJobThatHasMovedOnDoesNotKeepItsFolderOpen)
{
    Files files;
    writeFile(files.folder.filePath(u"book/page.pdf"_s));
    ASSERT_TRUE(files.shows("book"));
    // A persistent index, because it is used again after another file has come in.
    const QPersistentModelIndex book = files.tree.model()->index(0, 0, files.top());
    // The job is not there. The folder is opened to look for it, and once it has been read the
    // search has to end.
    files.view.showJob(files.folder.filePath(u"book/gone.pdf"_s));
    ASSERT_TRUE(waitFor([&] { return files.tree.isExpanded(book) && book.model()->rowCount(book) == 1; }));
    files.tree.collapse(book);
    // Brings about a new listing. If the view were still looking for gone.pdf, it would now open
    // the folder again, against the user's choice.
    writeFile(files.folder.filePath(u"b.pdf"_s));
    ASSERT_TRUE(files.shows("book b.pdf"));
    EXPECT_FALSE(files.tree.isExpanded(book));
}

TEST(Files, CommandsLeaveTheFilesOfAClosedFolderAlone)
{
    Files files;
    writeFile(files.folder.filePath(u"book/page.pdf"_s));
    writeFile(files.folder.filePath(u"b.pdf"_s));
    ASSERT_TRUE(files.shows("book b.pdf"));
    const QModelIndex book = files.tree.model()->index(0, 0, files.top());
    files.view.showJob(files.folder.filePath(u"book/page.pdf"_s));
    ASSERT_TRUE(waitFor([&] { return files.selectedNames() == QStringList(u"page.pdf"_s); }));
    files.tree.collapse(book);
    // Ctrl adds b.pdf to the selection instead of replacing it, so page.pdf, now out of sight, is
    // not deselected by the click.
    QTest::mouseClick(files.tree.viewport(), Qt::LeftButton, Qt::ControlModifier, files.placeOf(1));
    QTest::keyClick(&files.tree, Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(pathsOnClipboard(), QStringList(files.folder.filePath(u"b.pdf"_s)));
}

TEST(Files, WhatCannotGoToTheTrashStaysAndIsNamed)
{
    Files files;
    writeFile(files.folder.filePath(u"a.pdf"_s));
    ASSERT_TRUE(files.shows("a.pdf"));
    const QByteArray userData = qgetenv("XDG_DATA_HOME");
    // The environment belongs to the whole process, so it is put back for the following tests,
    // also when an assertion ends this one early.
    const auto restore = qScopeGuard([&userData] { qputenv("XDG_DATA_HOME", userData); });
    // The trash lies below this directory. Nothing can be created below /dev/null, not even by
    // root, so moving a file there is sure to fail.
    qputenv("XDG_DATA_HOME", "/dev/null/no folder");
    files.select(0);
    QTest::keyClick(&files.tree, Qt::Key_Delete);
    user::press(*user::frontDialog(), u"Yes"_s);
    auto *message = qobject_cast<QMessageBox *>(user::frontDialog());
    EXPECT_EQ(message->windowTitle() + u": "_s + message->informativeText(), "Deleting files: a.pdf");
    message->reject();
    EXPECT_TRUE(QFile::exists(files.folder.filePath(u"a.pdf"_s)));
}

TEST(Files, DroppedFilesAreCopiedOrWithShiftMoved)
{
    Files files;
    const QTemporaryDir elsewhere;
    const QString outside = elsewhere.filePath(u"a.pdf"_s);
    const QString book = files.folder.filePath(u"book"_s);
    writeFile(outside);
    writeFile(book + u"/page.pdf"_s);
    ASSERT_TRUE(files.shows("book"));
    QWidget &rows = *files.tree.viewport();
    // The empty space below the rows stands for the folder that is shown.
    ASSERT_TRUE(drop(rows, {outside}, rows.rect().bottomLeft())) << "below the last row";
    ASSERT_TRUE(files.shows("book a.pdf"));
    EXPECT_TRUE(QFile::exists(outside));
    EXPECT_FALSE(drop(rows, {book}, files.placeOf(0))) << "into itself";
    // Here the source lies in the shown folder and the target is book in row 0. With Shift the
    // file has to vanish from the top and turn up in book.
    ASSERT_TRUE(drop(rows, {files.folder.filePath(u"a.pdf"_s)}, files.placeOf(0), Qt::ShiftModifier));
    EXPECT_TRUE(files.shows("book"));
    EXPECT_EQ(contentOf(book + u"/a.pdf"_s), "content");
}

TEST(Files, ARubberBandSelectsRowsThatComeBackWithTheirFolder)
{
    Files files;
    for (const QString &name : {u"a/page.pdf"_s, u"b.pdf"_s, u"c.pdf"_s, u"d.pdf"_s})
        writeFile(files.folder.filePath(name));
    ASSERT_TRUE(files.shows("a b.pdf c.pdf d.pdf"));
    QWidget *rows = files.tree.viewport();
    // Two row heights below d.pdf, the last row, there is only empty space. A press there starts a
    // rubber band, whereas one on a file could start a drag.
    const QPoint start = files.placeOf(3, 1) + QPoint(0, 2 * files.tree.sizeHintForRow(0));
    QTest::mousePress(rows, Qt::LeftButton, {}, start);
    // The band ends on c.pdf and so touches rows 2 and 3.
    QTest::mouseMove(rows, files.placeOf(2));
    QTest::mouseRelease(rows, Qt::LeftButton, {}, files.placeOf(2));
    const QStringList banded{u"c.pdf"_s, u"d.pdf"_s};
    EXPECT_EQ(files.selectedNames(), banded);

    files.tree.expand(files.tree.model()->index(0, 0, files.top()));
    const QTemporaryDir other;
    // Shows another folder and then the first one again. The element ID is now the path and no
    // longer "2", so selection and open folders have to be found again without the old ID.
    for (const QString &path : {other.path(), files.folder.path()})
        files.view.showBackingFolders({{.folderPath = path, .flowId = u"1"_s, .elementId = path, .elementName = {}}});
    EXPECT_TRUE(waitFor([&] { return files.selectedNames() == banded; }));
    EXPECT_TRUE(files.tree.isExpanded(files.tree.model()->index(0, 0, files.top())));
}

TEST(Files, TheFoldersOfALargeFlowAllOpen)
{
    Files files;
    writeFile(files.folder.filePath(u"a.pdf"_s));
    // The same folder 350 times is enough: each entry has a top row of its own, which must be read
    // and opened by itself, up to row 349.
    files.view.showBackingFolders(QList<BackingFolderInfo>(350, {files.folder.path(), u"1"_s, u"2"_s, u"In"_s}));
    const QModelIndex last = files.tree.model()->index(349, 0);
    EXPECT_TRUE(waitFor([&] { return textsBelow(last) == "a.pdf"_L1; }));
    EXPECT_TRUE(files.tree.isExpanded(last));
}

TEST(Files, ANewFolderNeedsAFreeAndPlainName)
{
    Files files;
    // The order counts: the second round creates the folder that the third one runs into. An empty
    // text means that no trouble is expected.
    for (const auto &[name, trouble] :
         {std::pair("a.b", "Invalid folder name"), {"Proofs", ""}, {"Proofs", "Folder already exists"}}) {
        // Back to the top row, so that each folder is asked for in the same place, whatever the
        // round before has selected.
        files.tree.setCurrentIndex(files.top());
        ASSERT_TRUE(user::chooseFromMenu(*files.tree.viewport(), u"New Folder"_s));
        QDialog *question = user::frontDialog();
        user::type(*question, "name", QLatin1String(name));
        question->accept();
        if (!*trouble) {
            EXPECT_TRUE(files.shows("Proofs"));
            continue;
        }
        EXPECT_EQ(user::frontDialog()->windowTitle(), trouble);
        user::frontDialog()->reject();
    }
}

TEST(Files, PlainFoldersHaveFourColumnsAndTheChoiceOfColumnsIsKept)
{
    const auto shownColumns = [](const Files &files) {
        return files.tree.header()->count() - files.tree.header()->hiddenSectionCount();
    };
    Files files;
    EXPECT_EQ(shownColumns(files), 7);
    // The menu of the header switches the state column on, which makes eight columns instead of
    // seven.
    ASSERT_TRUE(user::chooseFromMenu(*files.tree.header()->viewport(), u"State"_s));
    files.view.showFolder(files.folder.path());
    EXPECT_EQ(shownColumns(files), 4);
    // A new pane shows the eight chosen columns. The four of the plain folder must not have been
    // stored in their place.
    EXPECT_EQ(shownColumns(Files()), 8);
}

TEST(Files, JobsOfOneNameAreToldApart)
{
    Files files;
    const QString job = u"_0009T6T_a.pdf"_s;
    writeFile(files.folder.filePath(job));
    writeFile(files.folder.filePath(u"_0009T72_a.pdf"_s));
    // In an element's folder the names are shown without the prefix, so the two rows look alike.
    ASSERT_TRUE(files.shows("a.pdf a.pdf"));
    files.select(0);
    QTest::keyClick(&files.tree, Qt::Key_Delete);
    // The question gives the full file name, since "a.pdf" would not tell which of the two is
    // meant.
    EXPECT_EQ(qobject_cast<QMessageBox *>(user::frontDialog())->text(), u"Are you sure you want to delete %1?"_s.arg(job));
    user::press(*user::frontDialog(), u"No"_s);
    files.view.showFolder(files.folder.path());
    EXPECT_TRUE(files.shows("_0009T6T_a.pdf _0009T72_a.pdf")) << "there is no column for the prefix";
}

TEST(Statistics, TellShortTimesApart)
{
    const QTemporaryDir folder;
    ZECore::LogDatabase log;
    log.open(folder.path());
    const QDateTime now = QDateTime::currentDateTimeUtc();
    // Stays of 10 ms and 250 ms, which would both read as zero if rounded to whole seconds.
    log.addStay({ZECore::LogDatabase::Stay::Folder, u"Quick"_s, now.addMSecs(-10), now});
    log.addStay({ZECore::LogDatabase::Stay::Folder, u"Slow"_s, now.addMSecs(-250), now});
    Server server;
    // The server answers with the path of the database, and the figures come from there.
    server.standIn.setAnswer(u"GetDatabase"_s, log.path());
    StatisticsPane pane(1, server.connection);
    pane.show();
    ASSERT_TRUE(waitFor([&] { return user::textOf(pane, "summary").startsWith("Number of files: 2"_L1); }));
    // The chart is painted, so its accessible description is what a test can read.
    EXPECT_EQ(pane.findChild<QWidget *>(u"chart"_s)->accessibleDescription(), "Quick: 0.01 s\nSlow: 0.25 s");
}

TEST(Statistics, SayWhenThereIsNoServerToAsk)
{
    Server server;
    // Stopped before the pane is shown, so even its first question gets no answer.
    server.standIn.stopListening();
    StatisticsPane pane(1, server.connection);
    pane.show();
    const auto *notice = pane.findChild<QLabel *>(u"emptyText"_s);
    EXPECT_TRUE(waitFor([&] { return notice->text() == u"The statistics cannot be read."_s; }));
}

TEST(Statistics, FitBesideEachOtherWhateverTheirTextsNeed)
{
    constexpr int halfOfASmallWindow = 400;
    Server server;
    StatisticsPane pane(1, server.connection);
    // An entry a hundred letters wide would by default widen the box and with it the pane.
    for (QComboBox *choice : pane.findChildren<QComboBox *>())
        choice->addItem(QString(100, u'm'));
    EXPECT_LT(pane.minimumSizeHint().width(), halfOfASmallWindow);
}

TEST(Folders, ComeAndGoAsOnTheDisk)
{
    QTemporaryDir place;
    const QDir disk(place.path());
    ASSERT_TRUE(disk.mkdir(u"b"_s) && disk.mkdir(u".hidden"_s));
    FoldersExplorer folders;
    folders.show();
    folders.selectPath(place.path());
    // The names below the current folder, in the order of the rows.
    const auto names = [&] {
        QStringList names;
        for (int i = 0; i < folders.currentItem()->childCount(); ++i)
            names << folders.currentItem()->child(i)->text(0);
        return names;
    };
    EXPECT_TRUE(waitFor([&] { return names() == QStringList{u".hidden"_s, u"b"_s}; }));
    ASSERT_TRUE(disk.mkdir(u"C"_s) && disk.mkdir(u"a"_s) && disk.rmdir(u"b"_s));
    // Case does not count in the order: a comes before C, although capitals come first by
    // character code.
    EXPECT_TRUE(waitFor([&] { return names() == QStringList{u".hidden"_s, u"a"_s, u"C"_s}; }));
    QTest::keyClick(&folders, Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(pathsOnClipboard(), QStringList(place.path()));
    folders.selectPath(disk.filePath(u"not/there"_s));
    // The path does not exist, so the choice rests on the folder that does. A new explorer starts
    // there without being told, so the choice outlives the first one.
    EXPECT_EQ(FoldersExplorer().currentItem()->text(0), disk.dirName());
}

TEST(Folders, RowsStayUnderTheMouseWhenOthersComeAboveThem)
{
    const QTemporaryDir place;
    const QDir disk(place.path());
    for (int i = 10; i < 99; ++i)
        ASSERT_TRUE(disk.mkdir(QString::number(i)));
    FoldersExplorer folders;
    folders.show();
    folders.selectPath(disk.filePath(u"80"_s));
    // The chosen folder is brought into sight anew for each folder on its way that has been read.
    for (const QTreeWidgetItem *row = folders.currentItem(); row; row = row->parent())
        ASSERT_TRUE(waitFor([row] { return row->childIndicatorPolicy() != QTreeWidgetItem::ShowIndicator; }));
    const QTreeWidgetItem *parent = folders.currentItem()->parent();
    const QString pointed = folders.itemAt({5, 5})->text(0);
    // All three changes happen above the visible rows. There were 89 folders, 10 to 98; one more
    // and two fewer make 88.
    ASSERT_TRUE(disk.mkdir(u"1"_s) && disk.rmdir(u"11"_s) && disk.rmdir(u"12"_s));
    ASSERT_TRUE(waitFor([&] { return parent->childCount() == 88; }));
    EXPECT_EQ(folders.itemAt({5, 5})->text(0), pointed);
}

TEST(Folders, DeleteAsksForNoOtherFolderThanTheChosenOne)
{
    const QTemporaryDir place;
    QDir disk(place.path());
    ASSERT_TRUE(disk.mkpath(u"a/old"_s) && disk.mkpath(u"b"_s));
    FoldersExplorer folders;
    folders.show();
    // First a folder whose parent is renamed, then the renamed folder itself.
    for (const QString &chosen : {u"a/old"_s, u"a"_s}) {
        folders.selectPath(disk.filePath(chosen));
        ASSERT_TRUE(disk.rename(u"a"_s, u"c"_s));
        // No folder may be current afterwards. If the choice moved on to b or to the parent,
        // Delete would ask about a folder that nobody chose.
        EXPECT_TRUE(waitFor([&] { return !folders.currentItem(); })) << chosen.toStdString();
        ASSERT_TRUE(disk.rename(u"c"_s, u"a"_s));
    }
}

TEST(Folders, AFolderThatHasTakenThePlaceOfAnotherIsFollowed)
{
    const QTemporaryDir place;
    QDir disk(place.path());
    const QString chosen = disk.filePath(u"a"_s);
    const QString other = disk.filePath(u"b"_s);
    ASSERT_TRUE(disk.mkpath(chosen) && disk.mkpath(other + u"/1"_s));
    FoldersExplorer folders;
    folders.show();
    folders.selectPath(chosen);
    // Swaps both folders in one step, so there is no moment at which the chosen path is missing
    // and nothing in the parent's list of names changes.
    ASSERT_EQ(::renameat2(AT_FDCWD, QFile::encodeName(other), AT_FDCWD, QFile::encodeName(chosen), RENAME_EXCHANGE), 0);
    EXPECT_TRUE(waitFor([&] { return folders.currentItem()->childCount() == 1; }));
    // The first child shows that the new folder was read; this one shows that it is also watched
    // from then on.
    ASSERT_TRUE(disk.mkpath(u"a/2"_s));
    EXPECT_TRUE(waitFor([&] { return folders.currentItem()->childCount() == 2; }));
}

TEST(Folders, TheMenuActsOnTheRowUnderTheMouse)
{
    const QTemporaryDir place;
    writeFile(place.filePath(u"book/page.pdf"_s));
    FoldersExplorer folders;
    QString shownInFilesPane;
    QObject::connect(&folders, &FoldersExplorer::folderSelected, [&](const QString &path) { shownInFilesPane = path; });
    folders.show();
    // Opens the menu in the middle of the current row, wherever that row is by now, and is false
    // when the entry cannot be chosen.
    const auto choose = [&folders](const QString &entry) {
        return user::chooseFromMenu(*folders.viewport(), entry, folders.visualItemRect(folders.currentItem()).center());
    };
    folders.selectPath(place.filePath(u"book"_s));
    ASSERT_TRUE(choose(u"Copy"_s));
    folders.selectPath(place.path());
    ASSERT_TRUE(choose(u"New folder"_s));
    user::type(*user::frontDialog(), "name", u"Proofs"_s);
    user::frontDialog()->accept();
    // The new folder becomes the current one, so the entries chosen next act on Proofs.
    ASSERT_TRUE(waitFor([&] { return folders.currentItem()->text(0) == "Proofs"_L1; }));
    ASSERT_TRUE(choose(u"Paste"_s) && choose(u"Show in files pane"_s));
    EXPECT_EQ(shownInFilesPane, place.filePath(u"Proofs"_s));
    EXPECT_TRUE(waitFor([&] { return folders.currentItem()->childCount() == 1; }));
    // The copied folder can appear before its contents are complete, so the file is waited for
    // separately.
    EXPECT_TRUE(waitFor([&] { return contentOf(place.filePath(u"Proofs/book/page.pdf"_s)) == "content"; }));
    ASSERT_TRUE(choose(u"Delete"_s));
    EXPECT_TRUE(qobject_cast<QMessageBox *>(user::frontDialog())->text().contains("Proofs"_L1));
    user::press(*user::frontDialog(), u"No"_s);
    folders.selectPath(QDir::rootPath());
    // The root of the file system offers no Delete.
    EXPECT_FALSE(choose(u"Delete"_s));
}

TEST(Users, AreWrittenAndReadWithTheirPasswords)
{
    QTemporaryDir folder;
    // The password holds a semicolon, which separates the fields in the text format, and a letter
    // outside ASCII. Both have to survive in either format.
    const QList<UserEntry> users{{u"anna"_s, u"Anna Ä"_s, u"a@x.example"_s, u"Operator"_s, u"Ads"_s, u"geheim;ü"_s}};
    for (const QString &name : {u"users.xml"_s, u"users.txt"_s}) {
        // The ending of the file name chooses the format, and an empty text means that writing
        // succeeded.
        ASSERT_EQ(writeUsers(folder.filePath(name), users), "");
        const auto read = readUsers(folder.filePath(name));
        ASSERT_TRUE(read && read->size() == 1) << qPrintable(name);
        EXPECT_EQ(read->first().password, users.first().password);
        EXPECT_EQ(read->first().fullName, users.first().fullName);
    }
    QFile file(folder.filePath(u"users.xml"_s));
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    EXPECT_FALSE(file.readAll().contains("geheim"));
    EXPECT_FALSE(file.permissions() & (QFile::ReadGroup | QFile::ReadOther));

    QFile byHand(folder.filePath(u"hand.txt"_s));
    // As an editor may save it: UTF-16 with a byte order mark, a tab after each semicolon and CR
    // LF at the end of each line.
    const QString lines = u"\ufeffanna;\t;\t;\t;\tAds;\tgeheim\r\nben;\t;\t;\t;\tAds;\tgeheim\r\n"_s;
    // Each UTF-16 unit takes two bytes, hence twice the size.
    ASSERT_TRUE(byHand.open(QIODevice::WriteOnly) &&
                byHand.write(reinterpret_cast<const char *>(lines.utf16()), lines.size() * 2));
    byHand.close();
    const auto read = readUsers(byHand.fileName());
    // The line break at the end must not make a third user.
    ASSERT_TRUE(read && read->size() == 2);
    // Neither the tab before the password nor the carriage return after it may become part of it.
    EXPECT_EQ(read->first().password, "geheim");
}
