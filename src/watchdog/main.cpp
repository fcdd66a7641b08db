#include "env/env_manager.h"
#include "platform/service.h"
#include "services/krdH.h"
#include "services/namespaces.h"
#include "services/soap_context.h"
#include "watchdog/command_line.h"
#include "watchdog/dump.h"
#include "watchdog/string_files.h"
#include "watchdog/watchdog.h"

#include <QCoreApplication>
#include <QThread>

#include <csignal>
#include <cstdio>
#include <sys/stat.h>

namespace {

int report(bool done, const QString &error)
{
    if (!done)
        std::fprintf(stderr, "%s\n", qUtf8Printable(error));
    return done ? 0 : 1;
}

int install()
{
    QString error;
    const bool done = platform::installService({KRDPreferences::serviceName(), platform::applicationFilePath()}, error);
    return report(done, error);
}

int startInstalledService(const QStringList &arguments)
{
    QString error;
    const bool done = platform::startService(KRDPreferences::serviceName(), arguments, error);
    return report(done, error);
}

// False: no watchdog is running, or it belongs to another user.
bool tellRunningWatchdog(int (*request)(soap *, const char *, const char *, krd::KRDNoReturnValue &))
{
    const SoapContext context = newSoapClient(krd::namespaces, 10);
    const std::string address = "http://127.0.0.1:" + std::to_string(KRDPreferences::getWatchdogPort());
    krd::KRDNoReturnValue answer = 0;
    return request(context.get(), address.c_str(), nullptr, answer) == SOAP_OK;
}

// It leaves when the server has finished its jobs; nobody waits for that here.
int quitRunningWatchdog()
{
    return report(tellRunningWatchdog(krd::soap_call_KRD__Quit), "No watchdog of yours is running");
}

int uninstall()
{
    tellRunningWatchdog(krd::soap_call_KRD__Quit);
    QThread::sleep(2);
    tellRunningWatchdog(krd::soap_call_KRD__TerminateWatchedProcesses);
    QString error;
    const bool done = platform::removeService(KRDPreferences::serviceName(), error);
    return report(done, error);
}

int watch(const QStringList &arguments)
{
    const bool asService = platform::startedAsService();
    if (!applyOptions(arguments))
        return 0;
    OpenLogFile(KRDPreferences::filePath("log.txt"));
    KRDPreferences preferences;
    platform::ShutdownSignals shutdown;
    Watchdog watchdog(preferences);
    QObject::connect(&shutdown, &platform::ShutdownSignals::requested, &watchdog, &Watchdog::quit);
    QObject::connect(&watchdog, &Watchdog::finished, qApp, &QCoreApplication::quit, Qt::QueuedConnection);
    if (!watchdog.start())
        return report(false, QString("Port %1 is taken: another watchdog is on duty").arg(KRDPreferences::getWatchdogPort()));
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
    ::umask(0002);
    std::signal(SIGPIPE, SIG_IGN); // a reader of our trace lines may go
    QCoreApplication application(argc, argv);
    ZECore::EnvManager::initialize();
    const QStringList arguments = application.arguments().mid(1);
    const QString command = arguments.value(0);
    if (command == "install")
        return install();
    if (command == "uninstall")
        return uninstall();
    if (command == "quit")
        return quitRunningWatchdog();
    if (command == "startservice")
        return startInstalledService(arguments.mid(1));
    return watch(arguments);
}
