#include "designer/shell/server_stop.h"

#include "designer/connection/ostrel_connection.h"
#include "designer/shell/force_quit_dialog.h"
#include "designer/widgets/dialogs.h"
#include "env/env_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/process.h"
#include "platform/single_instance.h"

using namespace Qt::StringLiterals;
using ZECore::EnvManager;

namespace Pictora {

namespace {

constexpr int statusPause = 400;

// The one of this installation: it holds a lock beside its settings.
ProcessRef serverProcess()
{
    const QString folder = platform::specialFolderPath(platform::SpecialFolder::MachineData) + u'/' + EnvManager::company(3, 1);
    return platform::SingleInstance::owner(EnvManager::getServiceName(), folder);
}

} // namespace

ServerStop::ServerStop(OstrelConnection &connection, WatchdogConnection &watchdog, ServerOperationDialog &dialog)
    : m_connection(connection), m_watchdog(watchdog), m_dialog(dialog)
{
    connect(&dialog, &ServerOperationDialog::abortRequest, this, [this] { m_isCancelled = true; });
}

ServerStop::~ServerStop() = default;

// Without the watchdog, or it would start the server anew.
QFuture<bool> ServerStop::stopServer(QString why)
{
    const ZECore::Lease hold = m_dialog.hold(why);
    const ProcessRef server = serverProcess();
    m_isCancelled = false;
    co_await m_watchdog.stopMonitoringProcess();
    co_await m_watchdog.quit();
    co_await m_connection.shutdownServer();
    while (!m_isCancelled && SystemProcess::isAlive(server)) {
        showStatus((co_await m_connection.getServerStatus()).value_or(QString()));
        co_await GuiLib::pause(statusPause);
    }
    m_forceQuit.reset();
    if (m_isCancelled)
        co_await m_watchdog.ensureRunning(); // as it was: the server comes back
    co_return !m_isCancelled;
}

QFuture<bool> ServerStop::restartServer(QString why)
{
    const ZECore::Lease hold = m_dialog.hold(why);
    const ProcessRef before = serverProcess();
    m_isCancelled = false;
    const auto watched = co_await m_watchdog.ensureRunning();
    const auto asked = co_await m_watchdog.restartWatchedProcesses();
    if (watched != true || asked != true)
        co_return false;
    QString status;
    while (!m_isCancelled && (serverProcess() == before || status != ZECore::XMLValues::SERVERRUNNING)) {
        m_connection.setServerPort(EnvManager::port(ZECore::XMLValues::UP_IC_PICTORAPORT));
        status = (co_await m_connection.getServerStatus()).value_or(QString());
        showStatus(status);
        co_await GuiLib::pause(statusPause);
    }
    m_forceQuit.reset();
    co_return !m_isCancelled;
}

void ServerStop::showStatus(const QString &status)
{
    const QString mark = ZECore::XMLKey::FORCEQUIT + u':';
    if (!status.startsWith(mark, Qt::CaseInsensitive))
        return m_forceQuit.reset();
    if (!m_forceQuit) {
        m_forceQuit = std::make_unique<ForceQuitDialog>();
        connect(m_forceQuit.get(), &ForceQuitDialog::forceQuit, this, &ServerStop::killServer);
    }
    m_forceQuit->setXml(status.mid(mark.size()));
    m_forceQuit->show();
}

void ServerStop::killServer()
{
    if (const ProcessRef server = serverProcess(); server.pid > 0)
        SystemProcess::kill(server);
}

} // namespace Pictora
