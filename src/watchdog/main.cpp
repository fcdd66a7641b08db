#include "env/env_manager.h"
#include "platform/service.h"
#include "platform/single_instance.h"
#include "watchdog/command_line.h"
#include "watchdog/commands.h"
#include "watchdog/dump.h"
#include "watchdog/string_files.h"
#include "watchdog/watchdog.h"

#include <QCoreApplication>

#include <csignal>
#include <cstdio>
#include <sys/stat.h>

namespace {

int watch()
{
    const bool asService = platform::startedAsService();
    // The port does not tell: it may be another program's for now, or another installation's.
    const QString machineFolder = platform::specialFolderPath(platform::SpecialFolder::MachineData);
    const platform::SingleInstance instance(KRDPreferences::serviceName(),
                                            machineFolder + '/' + ZECore::EnvManager::storageCompany());
    if (instance.isRunning()) {
        std::fputs("Another watchdog of this installation is running\n", stderr);
        return EXIT_FAILURE;
    }
    OpenLogFile(KRDPreferences::filePath("log.txt"));
    KRDPreferences preferences;
    platform::ShutdownSignals shutdown;
    Watchdog watchdog(preferences);
    QObject::connect(&shutdown, &platform::ShutdownSignals::requested, &watchdog, &Watchdog::quit);
    QObject::connect(&watchdog, &Watchdog::finished, qApp, &QCoreApplication::quit, Qt::QueuedConnection);
    if (!watchdog.start()) {
        std::fprintf(stderr, "Port %d is taken by another program or installation\n", KRDPreferences::getWatchdogPort());
        return EXIT_FAILURE;
    }
    if (asService)
        platform::notifyServiceManager("READY=1");
    const int code = QCoreApplication::exec();
    if (asService)
        platform::notifyServiceManager("STOPPING=1");
    exportStringFiles(KRDPreferences::serviceName());
    return code;
}

} // namespace

int main(int argc, char **argv)
{
    ::umask(S_IWOTH);
    // Whoever reads the trace lines may close the pipe.
    std::signal(SIGPIPE, SIG_IGN);
    QCoreApplication application(argc, argv);
    ZECore::EnvManager::initialize();
    const QStringList arguments = application.arguments().mid(1);
    const QString command = arguments.value(0);
    if (command == u"status")
        return int(printStatus());
    if (command == u"startservice")
        return startInstalledWatchdog(arguments.mid(1));
    if (!applyOptions(arguments))
        return EXIT_SUCCESS;
    if (command == u"install")
        return installWatchdog();
    if (command == u"uninstall")
        return uninstallWatchdog();
    if (command == u"quit")
        return quitWatchdog();
    return watch();
}
