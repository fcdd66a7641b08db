/*
 * Sends commands to the watchdog over SOAP and reduces each reply to a bool. The single commands
 * go through one template and a shared SoapCaller; ensureRunning() is a coroutine that builds on
 * ping() and starts the program if need be.
 */
#include "designer/connection/watchdog_connection.h"

#include "env/env_manager.h"
#include "platform/installation.h"
#include "platform/process.h"
#include "services/krdH.h"
#include "services/namespaces.h"

#include <QCoreApplication>
#include <QDeadlineTimer>

using namespace Qt::StringLiterals;

using ZECore::EnvManager;

namespace {

template<class Operation, class... Texts>
QFuture<bool> ask(SoapCaller &caller, Operation operation, Texts... texts)
{
    // The texts are captured by value, so the call does not depend on the caller's strings still
    // existing when it runs. The output parameter goes into a local that is thrown away; only the
    // status counts.
    return caller.call<bool>(Patience::Poll, [=](soap *context, const char *address) -> std::optional<bool> {
        int nothing = 0;
        return operation(context, address, nullptr, texts..., nothing) == SOAP_OK;
    });
}

std::string serverAsPeopleSeeIt()
{
    return (EnvManager::displayCompany() + QLatin1Char(' ') + EnvManager::displayServerName()).toStdString();
}

} // namespace

WatchdogConnection::WatchdogConnection() : m_caller({.namespaces = krd::namespaces, .service = "krd", .unicode = false}) {}

QFuture<bool> WatchdogConnection::ping()
{
    return ask(m_caller, krd::soap_call_KRD__Ping);
}

QFuture<bool> WatchdogConnection::stopMonitoringProcess()
{
    return ask(m_caller, krd::soap_call_KRD__StopMonitoringProcess, serverAsPeopleSeeIt(), std::string());
}

QFuture<bool> WatchdogConnection::quit()
{
    return ask(m_caller, krd::soap_call_KRD__Quit);
}

QFuture<bool> WatchdogConnection::restartWatchedProcesses()
{
    return ask(m_caller, krd::soap_call_KRD__RestartWatchedProcesses);
}

QFuture<bool> WatchdogConnection::resetRestartCounts()
{
    return ask(m_caller, krd::soap_call_KRD__ResetRestartCounts);
}

QFuture<bool> WatchdogConnection::ensureRunning()
{
    constexpr std::chrono::seconds startLimit(15);
    constexpr int pauseBetweenPings = 250;
    if (const auto answer = co_await ping(); answer == Reply::Yes)
        co_return true;
    const QString program = QCoreApplication::applicationDirPath() + u"/NevaroWatchdog"_s;
    // The installation is tested first, so that in a foreign one startDetached() is not even
    // reached.
    if (!platform::isOurInstallation() || !SystemProcess::startDetached(program, {u"standalone"_s}))
        co_return false;
    // The deadline is tested before a round, not within it: with pauses of 250 ms at most about 60
    // rounds fit into 15 s, and the last ping may end later than that.
    for (const QDeadlineTimer deadline(startLimit); !deadline.hasExpired();) {
        co_await GuiLib::pause(pauseBetweenPings);
        if (const auto answer = co_await ping(); answer == Reply::Yes)
            co_return true;
    }
    co_return false;
}
