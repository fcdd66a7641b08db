#include "env/env_manager.h"
#include "platform/service.h"
#include "platform/settings_store.h"
#include "platform/single_instance.h"
#include "server/lifecycle/ostrel_server.h"

#include <QCoreApplication>

#include <cstdio>
#include <cstdlib>
#include <sys/stat.h>

using ZECore::EnvManager;

int main(int argc, char **argv)
{
    ::umask(0002);
    if (!qEnvironmentVariableIsSet("TZ")) // else each look at the clock asks the disk whether the zone is still the same
        qputenv("TZ", ":/etc/localtime");
    QCoreApplication application(argc, argv);
    EnvManager::initialize(QStringLiteral("Customization.xml"));
    const QString machineFolder = platform::specialFolderPath(platform::SpecialFolder::MachineData);
    platform::SingleInstance instance(EnvManager::getServiceName(), machineFolder + u'/' + EnvManager::company(3, 1));
    if (instance.isRunning())
        return 0;

    const QStringList arguments = application.arguments();

    const bool logsToTerminal = arguments.contains(QStringLiteral("-e")) || arguments.contains(QStringLiteral("-v"));
    OstrelServer server(arguments.contains(QStringLiteral("-csv")), logsToTerminal);
    server.setStopped([&] { QMetaObject::invokeMethod(&application, &QCoreApplication::quit, Qt::QueuedConnection); });
    platform::ShutdownSignals endSignals;
    QObject::connect(&endSignals, &platform::ShutdownSignals::requested, [&] { server.shutdownServer(); });
    int status = 0;
    if (server.startWork()) {
        application.exec();
    } else {
        std::fprintf(stderr, "%s\n", qPrintable(server.errorText()));
        status = 1;
    }
    std::fflush(nullptr);
    std::_Exit(status); // all is stored and closed; a thread that hangs in foreign code may still use the server
}
