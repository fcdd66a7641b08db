#include "designer/connection/watchdog_connection.h"

#include "env/env_manager.h"
#include "env/ports.h"
#include "env/xml_values.h"
#include "platform/paths.h"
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
    return caller.call<bool>(Patience::Poll, [=](soap *context, const char *address) -> std::optional<bool> {
        int nothing = 0;
        const std::string ownWatchdog = address + platform::installationUrlPath();
        return operation(context, ownWatchdog.c_str(), nullptr, texts..., nothing) == SOAP_OK;
    });
}

std::string serverAsPeopleSeeIt()
{
    return (EnvManager::displayCompany() + QLatin1Char(' ') + EnvManager::displayServerName()).toStdString();
}

} // namespace

WatchdogConnection::WatchdogConnection(quint16 port) : m_caller({krd::namespaces, {}, {}, false}, port) {}

void WatchdogConnection::setPort(quint16 port)
{
    m_caller.setPort(port);
}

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
    if (const auto answer = co_await ping(); answer == true)
        co_return true;
    if (const auto answer = co_await findAtPortInForce(); answer == true)
        co_return true;
    const QString program = QCoreApplication::applicationDirPath() + u"/NevaroWatchdog"_s;
    if (!SystemProcess::startDetached(program, {u"standalone"_s}))
        co_return false;
    const auto answers = co_await awaitAnswer(startLimit);
    co_return answers == true;
}

QFuture<bool> WatchdogConnection::findAtPortInForce()
{
    const quint16 own = m_caller.port();
    const quint16 inForce = ZECore::ports::inForce(ZECore::XMLValues::UP_IC_WATCHDOGPORT);
    if (inForce == 0 || inForce == own)
        co_return false;
    setPort(inForce);
    if (const auto answer = co_await ping(); answer == true)
        co_return true;
    setPort(own);
    co_return false;
}

QFuture<bool> WatchdogConnection::awaitAnswer(std::chrono::seconds limit)
{
    constexpr int pauseBetweenPings = 250;
    for (const QDeadlineTimer deadline(limit); !deadline.hasExpired();) {
        co_await GuiLib::pause(pauseBetweenPings);
        if (const auto answer = co_await ping(); answer == true)
            co_return true;
    }
    co_return false;
}
