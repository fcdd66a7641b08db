#pragma once

#include "designer/widgets/designer_settings.h"
#include "env/env_manager.h"
#include "env/ports.h"
#include "platform/single_instance.h"
#include "support/reserved_port.h"

#include <gtest/gtest.h>

#include <QProcess>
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

// A port that users may choose, and that nobody else gets.
inline quint16 unusedPort()
{
    quint16 port = reservePort();
    while (!ZECore::ports::isPrivate(port))
        port = reservePort();
    return port;
}

// A designer that is started in such a test starts the real watchdog and server, on free ports.
class Road : public ::testing::Test
{
protected:
    void SetUp() override
    {
        for (const QString &key : ZECore::ports::keys())
            GuiLib::writeDesignerSetting(key, unusedPort());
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
