// The way of a new user, with the real watchdog and server: from an empty installation to a file that has moved through a
// flow that was drawn by hand.
#include "corekit/flow/script_package.h"
#include "designer/canvas/backing_folders.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/flow_lock.h"
#include "designer/shell/designer.h"
#include "designer/shell/preferences_form.h"
#include "designer/shell/road.h"
#include "designer/stand_in/example_flows.h"
#include "designer/wizard/flow_package.h"
#include "env/env_manager.h"
#include "env/ports.h"
#include "env/xml_values.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QDir>
#include <QMessageBox>
#include <QTcpServer>
#include <QTemporaryDir>
#include <QTest>

using namespace Qt::StringLiterals;
using namespace Pictora;

TEST_F(Road, LeadsFromAnEmptyInstallationToAFileThatHasMoved)
{
    Designer designer;
    ASSERT_TRUE(designer.start());

    designer.createFlow(u"Jobs"_s);
    ASSERT_TRUE(designer.flow());

    designer.dropElement(u"Folder"_s, {150, 150});
    designer.dropElement(u"Folder"_s, {350, 150});
    designer.rename(u"Folder 1"_s, u"In"_s);
    designer.rename(u"Folder 2"_s, u"Out"_s);
    designer.connect(u"In"_s, u"Out"_s);
    designer.choose(u"activateFlowsAction"_s);
    ASSERT_TRUE(waitFor([&] { return designer.flow()->state() == ZECore::FlowState::Running; }));

    QMap<QString, QString> folders;
    for (const BackingFolderInfo &folder : designer.flow()->backingFolders())
        folders.insert(folder.elementName, folder.folderPath);
    // Makes sure that both names have a folder. Otherwise the lookups below would insert an empty
    // path and the file would land elsewhere.
    ASSERT_EQ(folders.size(), 2);
    QFile page(folders[u"In"_s] + u"/page.txt"_s);
    ASSERT_TRUE(page.open(QIODevice::WriteOnly) && page.write("hello") == 5);
    // Closing writes the buffered bytes out before the test waits for the file to move.
    page.close();
    EXPECT_TRUE(waitFor([&] { return QFile::exists(folders[u"Out"_s] + u"/page.txt"_s); }));
    // The file must also leave the first folder, as a mere copy would satisfy the check before.
    EXPECT_TRUE(waitFor([&] { return !page.exists(); }));

    // Noted while the server runs, because the ended process can no longer be looked up
    // afterwards.
    const ProcessRef server = runningServer();
    ASSERT_GT(server.pid, 0);
    designer.window().close();
    designer.answer(u"Keep processing?"_s, u"No"_s);
    EXPECT_TRUE(waitFor([&] { return !designer.window().isVisible(); }));
    // Checked without waiting: by the time the window disappears, the server must already have
    // ended.
    EXPECT_FALSE(SystemProcess::isAlive(server));
}

namespace {

using ZECore::EnvManager, ZECore::FlowState, ZECore::XMLValues;

const QString restartQuestion = u"Restart Nevaro Server process?"_s;

// A designer with the idle flow "Idle" and the running flow "Jobs".
struct AtWork : Designer
{
    // Each flow is waited for before the next one is added, so "Jobs" comes last and is the one
    // that the activation is expected to reach. The checks are EXPECT because ASSERT returns from
    // the function, which a constructor does not allow.
    AtWork()
    {
        EXPECT_TRUE(start());
        createFlow(u"Empty"_s);
        for (const QString &name : {u"Idle"_s, u"Jobs"_s})
            finish(QFuture<void>(workspace().flows.addFlow(twoFolders(name))));
        choose(u"activateFlowsAction"_s);
        EXPECT_TRUE(comesToRun());
    }

    Workspace &workspace() { return core().workspace(); }

    // Returns void since ASSERT_TRUE needs that. If the work never finishes, only this function is
    // left, and the caller goes on with a recorded failure.
    static void finish(const QFuture<void> &work)
    {
        ASSERT_TRUE(waitFor([&] { return work.isFinished(); }));
    }

    // A running flow is not enough: the progress dialog must also be released, or the next command
    // would meet an operation that is still going on.
    bool comesToRun()
    {
        return waitFor([&] { return !workspace().dialog.isHeld() && flow(u"Jobs"_s)->state() == FlowState::Running; });
    }

    // Changes a preference that needs it, and waits until the old server has ended.
    void restartServer()
    {
        // Identifies the old process, so that the wait below cannot mistake the new server for it.
        // On return the new server need not be up yet, and callers wait for what they need.
        const ProcessRef before = runningServer();
        choose(u"preferencesAction"_s);
        PreferencesForm form;
        form.type(XMLValues::UP_IC_QUILLONPORT, QString::number(unusedPort()));
        form.accept();
        answer(restartQuestion, u"Proceed"_s);
        ASSERT_TRUE(waitFor([&] { return !SystemProcess::isAlive(before); }));
    }
};

} // namespace

TEST_F(Road, APortThatIsTakenDuringARestartLocksNobodyOut)
{
    AtWork designer;
    const QString key = XMLValues::UP_IC_PICTORAPORT;
    const quint16 worked = EnvManager::port(key);
    // The port is free while the dialog checks it, and is occupied only once the restart question
    // stands. So the conflict arises between the check and the restart, and the designer has to go
    // back to the port that worked.
    const quint16 wanted = unusedPort();
    designer.choose(u"preferencesAction"_s);
    PreferencesForm form;
    form.type(key, QString::number(wanted));
    form.accept();
    ASSERT_TRUE(designer.message(restartQuestion));
    QTcpServer stranger;
    ASSERT_TRUE(stranger.listen(QHostAddress::LocalHost, wanted));
    designer.answer(restartQuestion, u"Proceed"_s);

    designer.answer(u"Port not changed"_s, u"OK"_s);
    EXPECT_EQ(EnvManager::port(key), worked);
    // With the old port in force again, the designer must reach the server and find its flow
    // running.
    EXPECT_TRUE(designer.comesToRun());
}

TEST_F(Road, CancelEndsOnlyTheWaitForARestart)
{
    AtWork designer;
    designer.restartServer();
    QDialog &wait = designer.workspace().dialog;
    // Dismisses the progress dialog while the server is away. Only the waiting may end: the dialog
    // is released, no error appears, and the new server still comes up.
    wait.reject();

    ASSERT_TRUE(waitFor([&] { return !designer.workspace().dialog.isHeld(); }));
    for (const QWidget *window : QApplication::topLevelWidgets())
        EXPECT_FALSE(window->isVisible() && window->windowTitle() == "User preferences"); // "has not been restarted"
    EXPECT_TRUE(waitFor([&] { return runningServer().pid > 0; }));
}

TEST_F(Road, FlowsRunAgainAlsoWhenTheDesignerEndsDuringARestart)
{
    // The paths are collected beforehand, because the designer is destroyed at the end of the
    // inner block while the restart is under way. The file that then moves from the first folder
    // to the last shows that the flow was activated without any designer.
    QStringList folders;
    {
        AtWork designer;
        for (const BackingFolderInfo &folder : designer.flow(u"Jobs"_s)->backingFolders())
            folders << folder.folderPath;
        designer.restartServer();
    }
    writeFile(folders.first() + u"/page.txt"_s);
    EXPECT_TRUE(waitFor([&] { return QFile::exists(folders.last() + u"/page.txt"_s); }));
}

TEST_F(Road, ARestartBringsTheElementsOfNewPackages)
{
    AtWork designer;
    // The package is written after the designer has started, so the catalogue can get to know
    // "Stamp" only through the restart.
    const QDir folder(serverDataRoot() + u"/third-party-plugins/Stamp"_s);
    ASSERT_TRUE(folder.mkpath(u"."_s));
    ASSERT_TRUE(ZECore::ScriptPackageManager::create(folder.filePath(u"Stamp.sscript"_s),
                                                     u"<Object><ElementFields><Name>Stamp</Name></ElementFields></Object>"_s,
                                                     u"function jobArrived(s, job) {}"_s, true, {}));
    designer.restartServer();
    EXPECT_TRUE(waitFor([&] { return designer.workspace().catalogue.find(u"Stamp"_s); }));
}

TEST_F(Road, CancelLeavesTheDataWhereTheyAre)
{
    const QTemporaryDir place;
    AtWork designer;
    designer.choose(u"preferencesAction"_s);
    PreferencesForm form;
    form.enter(XMLValues::UP_AD_APPDATAROOT, place.path(), u"choosefolder"_s);
    form.accept();
    designer.answer(u"Proceed with moving the application data?"_s, u"Cancel"_s);
    // A planned move shows in settingsNew.xml as the path of the target. After Cancel that path
    // must not stay there, as a later start could otherwise still find it.
    const auto isMoveAhead = [&] {
        return contentOf(serverDataRoot() + u"/settings/settingsNew.xml"_s).contains(place.path().toUtf8());
    };
    EXPECT_TRUE(waitFor([&] { return !isMoveAhead(); }));
}

TEST_F(Road, SaysWhenTheDataStayWhereTheyWere)
{
    const QTemporaryDir place;
    AtWork designer;
    designer.choose(u"preferencesAction"_s);
    PreferencesForm form;
    form.enter(XMLValues::UP_AD_APPDATAROOT, place.path(), u"choosefolder"_s);
    form.accept();
    ASSERT_TRUE(designer.message(u"Proceed with moving the application data?"_s));
    // Written only once the question stands, so the folder was empty when it was chosen and is not
    // when the move is confirmed.
    writeFile(place.path() + u"/logs/letter.txt"_s); // somebody else uses the folder by now
    designer.answer(u"Proceed with moving the application data?"_s, u"Proceed"_s);
    const QMessageBox *message = designer.message(u"Application data not moved"_s);
    ASSERT_TRUE(message);
    // The user needs both paths: where the data should have gone and where they still are.
    EXPECT_TRUE(message->text().contains(place.path()) && message->text().contains(companyFolder())) << message->text();
    designer.answer(u"Application data not moved"_s, u"OK"_s);
    // The refused move must not leave the flows stopped.
    EXPECT_TRUE(designer.comesToRun());
}

TEST_F(Road, ALockAndUnsentEditsOutliveAnExportAndAMoveOfTheData)
{
    AtWork designer;
    const QTemporaryDir elsewhere;
    const QString package = elsewhere.filePath(u"Jobs.sflow"_s);
    designer.flow(u"Jobs"_s)->lock(u"secret"_s);
    // The export must keep the password: the header of the flow read back from the package is
    // checked for it.
    AtWork::finish(designer.workspace().exchange.exportFlows({designer.flow(u"Jobs"_s)->flowId()}, package));
    const auto packed = flowInPackage(package);
    ASSERT_TRUE(packed);
    EXPECT_TRUE(FlowLock::hasPassword(packed->getHeader()));

    // A function rather than a value, because the folder's path changes with the move and is asked
    // for before and after it.
    const auto inFolder = [&] { return designer.flow(u"Idle"_s)->backingFolders().first().folderPath; };
    writeFile(inFolder() + u"/waiting.txt"_s);
    // This edit and the next folder are never submitted, so they exist only in the designer and
    // would be lost if the move reloaded the flow from the server.
    edits::addElement(*designer.flow(u"Idle"_s), u"Compress"_s, {400, 100});
    const QString hot = serverDataRoot() + u"/hot"_s; // The server moves only folders of its own.
    ASSERT_TRUE(QDir().mkdir(hot));
    const QString hotElement = edits::addElement(*designer.flow(u"Idle"_s), u"Folder"_s, {400, 200}, {{u"Path"_s, hot}});
    const QString root = qEnvironmentVariable("NEVARO_ROOT") + u"/moved"_s;
    ASSERT_TRUE(QDir().mkpath(root));
    designer.choose(u"preferencesAction"_s);
    PreferencesForm form;
    form.enter(XMLValues::UP_AD_APPDATAROOT, root, u"choosefolder"_s);
    form.accept();
    designer.answer(u"Proceed with moving the application data?"_s, u"Proceed"_s);

    // The folder now lies below the new root. The file in it must have come along, while the
    // folder with a path chosen by the user keeps its old one.
    ASSERT_TRUE(waitFor([&] { return inFolder().startsWith(root); })) << inFolder();
    EXPECT_EQ(contentOf(inFolder() + u"/waiting.txt"_s), "content");
    EXPECT_EQ(designer.flow(u"Idle"_s)->flow()->getFlowObjects(ZECore::ElementType::Compress).size(), 1);
    EXPECT_EQ(designer.flow(u"Idle"_s)->flow()->getFlowObject(hotElement).getFieldAsString(u"Path"_s), hot);
    EXPECT_TRUE(designer.comesToRun());
    // The lock was set in the designer before the move and has to hold after the flow runs again.
    EXPECT_TRUE(designer.flow(u"Jobs"_s)->isLockedWithPassword());
}
