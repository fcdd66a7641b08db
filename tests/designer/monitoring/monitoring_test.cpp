// Problems, files and users, as people look at them.
#include "corekit/files/job_name.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/monitoring/dashboard_pane.h"
#include "designer/monitoring/files_view.h"
#include "designer/monitoring/folders_explorer.h"
#include "designer/monitoring/statistics_pane.h"
#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"
#include "designer/users/users_file.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QElapsedTimer>
#include <QLabel>
#include <QMimeData>
#include <QTemporaryDir>
#include <QTest>

using namespace Qt::StringLiterals;
using namespace Pictora;

namespace {

struct Server
{
    StandIn standIn{{twoFolders(u"Jobs"_s)}};
    OstrelConnection connection{u"Nevaro"_s, {}, standIn.port()};
};

} // namespace

TEST(Dashboard, KeepsItsRowsAndRetriesThem)
{
    Server server;
    const QString job = u"<Job ID='J1' Flow='1' FlowName='Jobs' Element='2' ElementName='Zip' TimeStamp='02.05.2024 "
                        "10:15:30.123' Module='Compress' Job='_0000A3Q_a.pdf' JobStatus='2' Message='Broken'/>"_s,
                  process = u"<Process ID='Process_1_3' Flow='1' FlowName='Jobs' Element='3' ElementName='App' "
                            "TimeStamp='02.05.2024 10:15:30.123' Module='App' Message='No licence'/>"_s;
    server.standIn.setAnswer(u"GetDashboardData"_s, u"<DashboardData>"_s + job + process + u"</DashboardData>"_s);
    GuiLib::DashboardPane pane(server.connection);
    pane.show();
    ASSERT_TRUE(waitFor([&] { return pane.topLevelItem(0)->childCount() == 1; }));
    EXPECT_EQ(pane.processProblems().value({u"1"_s, u"3"_s}), "No licence");
    pane.setCurrentItem(pane.topLevelItem(0)->child(0));
    EXPECT_TRUE(pane.canRetrySelection());
    pane.retryCurrentSelection();
    EXPECT_EQ(pane.topLevelItem(0)->childCount(), 0);
    EXPECT_TRUE(waitFor([&] { return server.standIn.timesAsked(u"RetryDashboardItems"_s) == 1; }));
    QString failedAgain = job;
    failedAgain.replace(u"10:15"_s, u"10:16"_s);
    server.standIn.setAnswer(u"GetDashboardData"_s, u"<DashboardData>"_s + failedAgain + u"</DashboardData>"_s);
    EXPECT_TRUE(waitFor([&] { return pane.topLevelItem(0)->childCount() == 1; }));
}

TEST(Files, JobsAppearInTheFoldersOfTheElements)
{
    Server server;
    ServerOperationDialog dialog(server.connection);
    RequestCollector requests(server.connection, dialog);
    FilesView files(requests, server.connection);
    files.show();
    QTemporaryDir folder;
    const auto write = [&folder](const QString &name) {
        QFile file(folder.filePath(name));
        return file.open(QIODevice::WriteOnly) && file.write("job") == 3;
    };
    ASSERT_TRUE(write(u"b.pdf"_s));
    files.showBackingFolders({{.folderPath = folder.path(), .flowId = u"1"_s, .elementId = u"2"_s, .elementName = u"In"_s}});
    const auto *tree = files.findChild<QTreeWidget *>(u"files"_s);
    ASSERT_TRUE(waitFor([&] { return tree->topLevelItem(0)->childCount() == 1; }));
    ASSERT_TRUE(write(u"a.pdf"_s));
    ASSERT_TRUE(waitFor([&] { return tree->topLevelItem(0)->childCount() == 2; }));
    const QTreeWidgetItem *first = tree->topLevelItem(0)->child(0);
    EXPECT_EQ(first->text(0), "a.pdf");
    QFile growing(folder.filePath(u"a.pdf"_s));
    ASSERT_TRUE(growing.open(QIODevice::Append) && growing.write(QByteArray(2000, ' ')) == 2000 && growing.flush());
    EXPECT_TRUE(waitFor([&] { return first->text(1) == QLocale().formattedDataSize(2003); }));

    ASSERT_TRUE(QDir(folder.path()).removeRecursively()); // as a share that is gone
    ASSERT_TRUE(waitFor([&] { return tree->topLevelItem(0)->childCount() == 0; }));
    ASSERT_TRUE(QDir().mkpath(folder.path()) && write(u"a.pdf"_s) && write(u"b.pdf"_s));
    EXPECT_TRUE(waitFor([&] { return tree->topLevelItem(0)->childCount() == 2; }));

    for (int i = 0; i < 5000; ++i)
        write(u"_0000A%1_job.pdf"_s.arg(i, 2, 10, QChar(u'0')));
    QElapsedTimer time;
    time.start();
    EXPECT_TRUE(waitFor([&] { return tree->topLevelItem(0)->childCount() > 5000; }));
    EXPECT_LT(time.elapsed(), 4000);
}

TEST(Files, AsksForJobsWhenSeenAndBringsFoldersOnce)
{
    Server server;
    ServerOperationDialog dialog(server.connection);
    RequestCollector requests(server.connection, dialog);
    FilesView files(requests, server.connection);
    QTemporaryDir folder;
    const QString job = ZECore::JobName::make(ZECore::JobName::prefixFor(7), u"book"_s);
    ASSERT_TRUE(QDir(folder.path()).mkpath(job + u"/pages"_s));
    files.showFolder(folder.path());
    auto *tree = files.findChild<QTreeWidget *>(u"files"_s);
    ASSERT_TRUE(waitFor([&] { return tree->topLevelItem(0)->childCount() == 1; }));
    QTest::qWait(700); // it would ask by now
    files.show();
    EXPECT_TRUE(waitFor([&] { return server.standIn.timesAsked(u"SendDesignerRequest"_s) > 0; }));

    QTreeWidgetItem *book = tree->topLevelItem(0)->child(0);
    book->setExpanded(true);
    ASSERT_TRUE(waitFor([&] { return book->childCount() == 1; }));
    book->setSelected(true);
    book->child(0)->setSelected(true);
    const std::unique_ptr<QMimeData> dragged(tree->model()->mimeData(tree->selectionModel()->selectedRows()));
    EXPECT_EQ(dragged->urls(), QList{QUrl::fromLocalFile(folder.filePath(job))});
}

TEST(Statistics, SayWhenThereIsNoServerToAsk)
{
    Server server;
    server.standIn.stopListening();
    StatisticsPane pane(1, server.connection);
    pane.show();
    const auto *notice = pane.findChild<QLabel *>(u"emptyText"_s);
    EXPECT_TRUE(waitFor([&] { return notice->text() == u"The statistics cannot be read."_s; }));
}

TEST(Folders, ComeAndGoAsOnTheDisk)
{
    QTemporaryDir place;
    const QDir disk(place.path());
    ASSERT_TRUE(disk.mkdir(u"b"_s) && disk.mkdir(u".hidden"_s));
    FoldersExplorer folders;
    folders.show();
    folders.selectPath(place.path());
    const auto names = [&] {
        QStringList names;
        for (int i = 0; i < folders.currentItem()->childCount(); ++i)
            names << folders.currentItem()->child(i)->text(0);
        return names;
    };
    EXPECT_TRUE(waitFor([&] { return names() == QStringList(u"b"_s); }));
    ASSERT_TRUE(disk.mkdir(u"c"_s) && disk.mkdir(u"a"_s) && disk.rmdir(u"b"_s));
    EXPECT_TRUE(waitFor([&] { return names() == QStringList{u"a"_s, u"c"_s}; }));
}

TEST(Users, AreWrittenAndReadWithTheirPasswords)
{
    QTemporaryDir folder;
    const QList<UserEntry> users{{u"anna"_s, u"Anna Ä"_s, u"a@x.example"_s, u"Operator"_s, u"Ads"_s, u"geheim;ü"_s}};
    for (const QString &name : {u"users.xml"_s, u"users.txt"_s}) {
        ASSERT_TRUE(writeUsers(folder.filePath(name), users));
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
    const QString lines = u"\ufeffanna;\t;\t;\t;\tAds;\tgeheim\r\nben;\t;\t;\t;\tAds;\tgeheim\r\n"_s;
    ASSERT_TRUE(byHand.open(QIODevice::WriteOnly) &&
                byHand.write(reinterpret_cast<const char *>(lines.utf16()), lines.size() * 2));
    byHand.close();
    const auto read = readUsers(byHand.fileName());
    ASSERT_TRUE(read && read->size() == 2);
    EXPECT_EQ(read->first().password, "geheim");
}
