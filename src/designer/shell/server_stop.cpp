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
using ZECore::XMLValues;

namespace Pictora {

namespace {

constexpr int statusPause = 400;
constexpr int longestSilence = 10000;

// The server holds its lock beside its settings.
QString lockFolder()
{
    return platform::specialFolderPath(platform::SpecialFolder::MachineData) + u'/' + EnvManager::storageCompany();
}

ProcessRef lastServerProcess()
{
    return platform::SingleInstance::lastOwner(EnvManager::getServiceName(), lockFolder());
}

} // namespace

ProcessRef serverProcess()
{
    return platform::SingleInstance::owner(EnvManager::getServiceName(), lockFolder());
}

ServerStop::ServerStop(OstrelConnection &connection, WatchdogConnection &watchdog, ServerOperationDialog &dialog)
    : m_connection(connection), m_watchdog(watchdog), m_dialog(dialog)
{
}

ServerStop::~ServerStop()
{
    delete m_forceQuit;
}

// The watchdog must not start the server again. It ends last, because a member of the service's group could not start it when she
// cancels.
QFuture<bool> ServerStop::stopServer(QString why)
{
    const ZECore::Lease hold = m_dialog.hold(why);
    const ProcessRef server = serverProcess();
    co_await m_watchdog.stopMonitoringProcess();
    m_silence.start();
    co_await m_connection.shutdownServer();
    while (!m_dialog.wasCancelled() && SystemProcess::isAlive(server)) {
        const auto status = co_await m_connection.getServerStatus();
        heard(status, server);
        // The request was lost, so it is sent again.
        if (status == XMLValues::SERVERRUNNING)
            co_await m_connection.shutdownServer();
        co_await GuiLib::pause(statusPause);
    }
    delete m_forceQuit;
    if (!m_dialog.wasCancelled()) {
        co_await m_watchdog.quit();
        co_return true;
    }
    // Now the server is watched again, and started when it has ended.
    if (const auto watched = co_await m_watchdog.ensureRunning(); watched == Reply::Yes)
        co_await m_watchdog.resetRestartCounts();
    co_return false;
}

QFuture<bool> ServerStop::restartServer(QString why)
{
    const ZECore::Lease hold = m_dialog.hold(why);
    const ProcessRef before = lastServerProcess();
    const auto watched = co_await m_watchdog.ensureRunning();
    const auto asked = co_await m_watchdog.restartWatchedProcesses();
    if (watched != Reply::Yes || asked != Reply::Yes)
        co_return false;
    m_silence.start();
    for (bool isBack = false; !isBack && !m_dialog.wasCancelled();) {
        co_await GuiLib::pause(statusPause);
        // This is read before the status, because the old server answers until it exits.
        const bool isReplaced = lastServerProcess() != before;
        const auto status = co_await m_connection.getServerStatus();
        heard(status, before);
        isBack = isReplaced && status == XMLValues::SERVERRUNNING;
    }
    delete m_forceQuit;
    co_return true;
}

void ServerStop::heard(const std::optional<QString> &status, const ProcessRef &server)
{
    const QString busy = ZECore::XMLKey::FORCEQUIT + u':';
    if (status)
        m_silence.start();
    if (status && status->startsWith(busy, Qt::CaseInsensitive))
        offerForce(status->mid(busy.size()));
    else if (m_silence.hasExpired(longestSilence) && SystemProcess::isAlive(server))
        offerForce({});
    else if (m_forceQuit) {
        delete m_forceQuit;
        m_dialog.show();
    }
}

void ServerStop::offerForce(const QString &busyElements)
{
    if (!m_forceQuit) {
        m_forceQuit = new ForceQuitDialog(GuiLib::mainWindow());
        connect(m_forceQuit, &ForceQuitDialog::forceQuit, this, &ServerStop::killServer);
        connect(m_forceQuit, &QDialog::rejected, &m_dialog, &QDialog::reject);
    }
    m_forceQuit->setXml(busyElements);
    m_forceQuit->show();
    // The wait dialog would stand behind this one.
    m_dialog.hide();
}

void ServerStop::killServer()
{
    const ProcessRef server = serverProcess();
    if (server.pid > 0 && !SystemProcess::kill(server))
        GuiLib::tell(tr("Force Quit..."), tr("%1 cannot be ended.").arg(EnvManager::displayServerName()));
}

} // namespace Pictora
