#include "watchdog/commands.h"

#include "env/env_manager.h"
#include "env/xml_values.h"
#include "platform/local_ports.h"
#include "platform/paths.h"
#include "platform/service.h"
#include "services/krdH.h"
#include "watchdog/preferences.h"
#include "watchdog/program_call.h"

#include <QThread>

#include <cstdio>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;
using platform::PortHolder;
using ZECore::EnvManager;

namespace {

constexpr auto commandTimeout = 10s;
constexpr auto statusTimeout = 3s;
constexpr int secondsBeforeTerminating = 2;

int exitCodeFor(bool done, const QString &error)
{
    if (!done)
        std::fprintf(stderr, "%s\n", qUtf8Printable(error));
    return done ? EXIT_SUCCESS : EXIT_FAILURE;
}

bool sendQuit()
{
    return callWatchdog(krd::soap_call_KRD__Quit, "Sending quit to watchdog", commandTimeout);
}

InstallationStatus printed(InstallationStatus status, const QString &sentence)
{
    std::printf("%s\n", qUtf8Printable(sentence));
    return status;
}

InstallationStatus printTakenPort(quint16 port, const QString &purpose)
{
    return printed(InstallationStatus::PortTaken,
                   u"Port %1, %2, is taken by another program or installation."_s.arg(port).arg(purpose));
}

} // namespace

int installWatchdog()
{
    QString error;
    const bool done = platform::installService({KRDPreferences::serviceName(), platform::applicationFilePath()}, error);
    return exitCodeFor(done, error);
}

int uninstallWatchdog()
{
    if (sendQuit()) {
        QThread::sleep(secondsBeforeTerminating);
        callWatchdog(krd::soap_call_KRD__TerminateWatchedProcesses, "Sending terminate watched processes to watchdog",
                     commandTimeout);
    }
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
    return exitCodeFor(sendQuit(), u"No watchdog of this installation is running"_s);
}

InstallationStatus printStatus()
{
    if (!callWatchdog(krd::soap_call_KRD__Ping, "Sending ping to watchdog", statusTimeout)) {
        const quint16 port = KRDPreferences::getWatchdogPort();
        if (platform::portHolder(port, {}) != PortHolder::Nobody)
            return printTakenPort(port, u"the watchdog's"_s);
        return printed(InstallationStatus::NoWatchdog, u"The watchdog is not running."_s);
    }
    const ProcessRef server = runningServer();
    if (server.pid < 0)
        return printed(InstallationStatus::NoServer, u"The watchdog is running, but the server is not."_s);

    const quint16 designerPort = EnvManager::port(ZECore::XMLValues::UP_IC_PICTORAPORT);
    const std::pair<quint16, QString> ports[] = {
        {designerPort, u"on which the server listens to the designer"_s},
        {EnvManager::port(ZECore::XMLValues::UP_IC_QUILLONPORT), u"on which the server listens to remote clients"_s},
        {KRDPreferences::getServerPort(), u"on which the server listens to the watchdog"_s}};
    for (const auto &[port, purpose] : ports)
        if (platform::portHolder(port, server) == PortHolder::AnotherProcess)
            return printTakenPort(port, purpose);
    const std::optional<bool> stops = isStopping(KRDPreferences::getServerPort(), statusTimeout);
    if (platform::portHolder(designerPort, server) == PortHolder::Nobody || !stops)
        return printed(InstallationStatus::NoServer, u"The server has been started, but does not answer."_s);
    if (*stops)
        return printed(InstallationStatus::NoServer, u"The server is stopping."_s);
    return printed(InstallationStatus::Running, u"The watchdog and the server are running."_s);
}
