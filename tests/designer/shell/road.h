#pragma once

#include "designer/widgets/designer_settings.h"
#include "env/env_manager.h"
#include "env/ports.h"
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

// The next free port after the given one, or the first of this process's own block. The ports lie above those that the system
// hands out, since any outgoing connection could take one of those before the server opens it.
inline quint16 unusedPort(quint16 after = 0)
{
    constexpr int firstPort = 61000;
    constexpr int blocks = 500;
    constexpr int blockSize = 8;
    quint16 port = after ? after + 1 : quint16(firstPort + QCoreApplication::applicationPid() % blocks * blockSize);
    while (!ZECore::ports::isFree(port))
        ++port;
    return port;
}

// A designer that is started in such a test starts the real watchdog and server, on free ports.
class Road : public ::testing::Test
{
protected:
    void SetUp() override
    {
        quint16 port = 0;
        for (const QString &key : ZECore::ports::keys()) {
            port = unusedPort(port);
            GuiLib::writeDesignerSetting(key, port);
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
