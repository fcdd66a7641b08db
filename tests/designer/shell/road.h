#pragma once

#include "designer/widgets/designer_settings.h"
#include "env/env_manager.h"
#include "platform/single_instance.h"

#include <gtest/gtest.h>

#include <QProcess>
#include <QTcpServer>
#include <QTest>

using namespace Qt::StringLiterals;

inline QString companyFolder()
{
    return platform::specialFolderPath(platform::SpecialFolder::MachineData) + u'/' + ZECore::EnvManager::storageCompany();
}

inline ProcessRef runningServer()
{
    return platform::SingleInstance::owner(ZECore::EnvManager::getServiceName(), companyFolder());
}

// A designer that is started in such a test starts the real watchdog and server, on free ports.
class Road : public ::testing::Test
{
protected:
    void SetUp() override
    {
        QTcpServer ports[4];
        const QString keys[] = {u"PortForListeningToPictora"_s, u"PortForListeningToQuillon"_s, u"PortForListeningByWatchdog"_s,
                                u"PortForWatchdogServer"_s};
        for (int i = 0; i < 4; ++i) {
            ASSERT_TRUE(ports[i].listen(QHostAddress::LocalHost));
            GuiLib::writeDesignerSetting(u"InternalCommunication/"_s + keys[i], ports[i].serverPort());
        }
    }

    void TearDown() override
    {
        const ProcessRef server = runningServer();
        if (server.pid < 0)
            return;
        QProcess::execute(QCoreApplication::applicationDirPath() + u"/NevaroWatchdog"_s, {u"quit"_s});
        if (!QTest::qWaitFor([&] { return !SystemProcess::isAlive(server); }, 10000))
            SystemProcess::kill(server);
    }
};
