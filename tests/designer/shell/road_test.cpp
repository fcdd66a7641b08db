// The way of a new user, with the real watchdog and server: from an empty installation to a file that has moved through a
// flow that was drawn by hand.
#include "designer/shell/designer.h"
#include "designer/shell/preferences_form.h"
#include "designer/shell/road.h"
#include "designer/stand_in/example_flows.h"
#include "env/env_manager.h"
#include "env/ports.h"
#include "env/xml_values.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTcpServer>
#include <QTest>

using namespace Qt::StringLiterals;
using namespace Pictora;

TEST_F(Road, LeadsFromAnEmptyInstallationToAFileThatHasMoved)
{
    Designer designer;
    ASSERT_TRUE(designer.start(60000));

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
    QFile page(folders[u"In"_s] + u"/page.txt"_s);
    ASSERT_TRUE(page.open(QIODevice::WriteOnly) && page.write("hello") == 5);
    page.close();
    EXPECT_TRUE(waitFor([&] { return QFile::exists(folders[u"Out"_s] + u"/page.txt"_s); }));
    EXPECT_FALSE(page.exists());

    const ProcessRef server = runningServer();
    ASSERT_GT(server.pid, 0);
    designer.window().close();
    designer.answer(u"Keep processing?"_s, u"No"_s);
    EXPECT_TRUE(waitFor([&] { return !designer.window().isVisible(); }));
    EXPECT_FALSE(SystemProcess::isAlive(server));
}

TEST_F(Road, APortThatIsTakenDuringARestartLocksNobodyOut)
{
    Designer designer;
    ASSERT_TRUE(designer.start(60000));
    designer.createFlow(u"Empty"_s);
    const auto added = designer.core().workspace().flows.addFlow(twoFolders(u"Jobs"_s));
    ASSERT_TRUE(waitFor([&] { return added.isFinished(); }));
    const auto runs = [&] { return designer.flow(u"Jobs"_s)->state() == ZECore::FlowState::Running; };
    designer.choose(u"activateFlowsAction"_s);
    ASSERT_TRUE(waitFor(runs));

    const QString key = ZECore::XMLValues::UP_IC_PICTORAPORT;
    const quint16 worked = ZECore::EnvManager::port(key);
    quint16 wanted = quint16(61000 + QCoreApplication::applicationPid() % 4000); // above what the system hands out
    while (!ZECore::ports::isFree(wanted))
        ++wanted;
    designer.choose(u"preferencesAction"_s);
    PreferencesForm form;
    form.type(key, QString::number(wanted));
    form.accept();
    ASSERT_TRUE(designer.message(u"Restart Nevaro Server process?"_s));
    QTcpServer stranger;
    ASSERT_TRUE(stranger.listen(QHostAddress::LocalHost, wanted));
    designer.answer(u"Restart Nevaro Server process?"_s, u"Proceed"_s);

    designer.answer(u"Port not changed"_s, u"OK"_s);
    EXPECT_EQ(ZECore::EnvManager::port(key), worked);
    EXPECT_TRUE(waitFor(runs));
}
