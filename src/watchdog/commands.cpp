#include "watchdog/commands.h"

#include "env/env_manager.h"
#include "env/ports.h"
#include "platform/installation.h"
#include "platform/paths.h"
#include "platform/service.h"
#include "services/krdH.h"
#include "watchdog/preferences.h"
#include "watchdog/program_call.h"

#include <QThread>

#include <csignal>
#include <cstdio>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

namespace {

constexpr auto commandTimeout = 10s;
constexpr auto statusTimeout = 3s;
constexpr int secondsBeforeTerminating = 2;

constexpr char notOpen[] = "The service is open to the members of its group only, and a new member has to log in again first. "
                           "Or use sudo.";

int exitCodeFor(bool done, const QString &error)
{
    if (!done)
        std::fprintf(stderr, "%s\n", qUtf8Printable(error));
    return done ? EXIT_SUCCESS : EXIT_FAILURE;
}

// One from before an update may not understand the call.
bool askWatchdogToQuit()
{
    if (callWatchdog(krd::soap_call_KRD__Quit, "Sending quit to watchdog", commandTimeout))
        return true;
    const ProcessRef old = runningWatchdog();
    return old.pid > 0 && ::kill(pid_t(old.pid), SIGTERM) == 0;
}

// The server may run without a watchdog. The next one repeats the jobs that it had in work. A member of the service's group who
// has forgotten `sudo` ends nothing.
bool endProcesses()
{
    if (!platform::isOurInstallation())
        return false;
    const ProcessRef server = runningServer();
    if (!askWatchdogToQuit() && server.pid > 0)
        ::kill(pid_t(server.pid), SIGTERM);
    if (server.pid <= 0)
        return true;
    QThread::sleep(secondsBeforeTerminating);
    return !SystemProcess::isAlive(server) || SystemProcess::kill(server);
}

InstallationStatus printed(InstallationStatus status, const char *sentence)
{
    std::puts(sentence);
    return status;
}

} // namespace

int installWatchdog()
{
    QList<quint16> ports{ZECore::ports::discovery};
    for (const QString &key : ZECore::ports::keys())
        ports << ZECore::EnvManager::port(key);
    QString error;
    const bool done = platform::installService({KRDPreferences::serviceName(), platform::applicationFilePath(), ports}, error);
    return exitCodeFor(done, error);
}

int uninstallWatchdog()
{
    platform::doInInstallation(endProcesses);
    QString error;
    const bool done = platform::removeService(KRDPreferences::serviceName(), error);
    return exitCodeFor(done, error);
}

int startInstalledWatchdog(const QStringList &arguments)
{
    QString error;
    const bool done = platform::startService(KRDPreferences::serviceName(), arguments, error);
    return exitCodeFor(done, error);
}

int quitWatchdog()
{
    const char *const error = platform::isKeptOutOfService() ? notOpen : "No watchdog of this installation is running";
    return exitCodeFor(askWatchdogToQuit(), QString::fromLatin1(error));
}

InstallationStatus printStatus()
{
    if (platform::isKeptOutOfService())
        return printed(InstallationStatus::NoWatchdog, notOpen);
    const ProcessRef server = runningServer();
    if (!callWatchdog(krd::soap_call_KRD__Ping, "Sending ping to watchdog", statusTimeout))
        return printed(InstallationStatus::NoWatchdog,
                       server.pid < 0
                           ? "The watchdog is not running."
                           : "The server is running without a watchdog. Start the watchdog; it takes the server over.");
    // Where /proc hides the processes of other users, only the server's answer tells that it runs.
    const std::optional<bool> stops = isStopping(statusTimeout);
    if (server.pid < 0 && !stops)
        return printed(InstallationStatus::NoServer, "The watchdog is running, but the server is not.");
    if (!SystemProcess::runsProgram(server, SystemProcess::programPath(server)))
        return printed(InstallationStatus::NoServer,
                       "The server from before the update is still finishing its jobs. Then the new one starts.");
    if (!stops)
        return printed(InstallationStatus::NoServer, "The server has been started, but does not answer.");
    if (*stops)
        return printed(InstallationStatus::NoServer, "The server is stopping.");
    return printed(InstallationStatus::Running, "The watchdog and the server are running.");
}
