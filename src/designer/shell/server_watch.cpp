#include "designer/shell/server_watch.h"

#include "designer/connection/server_operation_dialog.h"
#include "designer/shell/force_quit_dialog.h"
#include "env/env_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QCoreApplication>
#include <QTimer>

using namespace Qt::StringLiterals;
using ZECore::EnvManager, ZECore::XMLKey, ZECore::XMLValues;

namespace Pictora {

namespace {

constexpr int secondsUntilLost = 10;

QList<ProcessRef> serverProcesses() // of this installation
{
    return SystemProcess::find(u"Nevaro_Service"_s, QCoreApplication::applicationDirPath());
}

} // namespace

ServerWatch::ServerWatch(OstrelConnection &connection, RequestCollector &requests)
    : m_connection(connection), m_requests(requests), m_timer(new QTimer(this))
{
    m_timer->setInterval(1000);
    connect(m_timer, &QTimer::timeout, this, &ServerWatch::look);
}

void ServerWatch::start()
{
    m_lost = {};
    m_timer->start();
}

void ServerWatch::pause()
{
    m_timer->stop();
}

QFuture<void> ServerWatch::look()
{
    if (m_isAsking || m_connection.isRequestPending()) // busy is not lost
        co_return;
    m_isAsking = true;
    const auto status = co_await m_connection.getServerStatus();
    m_isAsking = false;
    if (!m_timer->isActive())
        co_return;
    if (status == XMLValues::SERVERRUNNING) {
        if (!m_connected) {
            const QString format = u"yyyy-MM-dd hh:mm:ss"_s;
            m_requests.saveMessage(u"Designer lost connection to Server at %1"_s, {m_lost.toString(format)});
            m_requests.saveMessage(u"Designer restored connection to Server at %1"_s,
                                   {QDateTime::currentDateTime().toString(format)});
        }
        m_lost = {};
        setConnected(true);
        co_return;
    }
    if (m_lost.isNull())
        m_lost = QDateTime::currentDateTime();
    if (m_lost.secsTo(QDateTime::currentDateTime()) >= secondsUntilLost)
        setConnected(false);
}

void ServerWatch::setConnected(bool connected)
{
    if (m_connected == connected)
        return;
    m_connected = connected;
    emit connectedChanged(connected);
}

ServerStop::ServerStop(OstrelConnection &connection, WatchdogConnection &watchdog, ServerOperationDialog &dialog)
    : m_connection(connection), m_watchdog(watchdog), m_dialog(dialog)
{
}

QFuture<bool> ServerStop::stopServer(QString why)
{
    const ZECore::Lease hold = m_dialog.hold(why);
    co_await m_watchdog.stopMonitoringProcess();
    co_await m_watchdog.quit();
    co_await m_connection.shutdownServer();
    const auto ended = co_await wait({}, false);
    co_return ended == true;
}

QFuture<bool> ServerStop::restartServer(QString why)
{
    const ZECore::Lease hold = m_dialog.hold(why);
    const ProcessRef before = serverProcesses().value(0);
    const auto asked = co_await m_watchdog.restartWatchedProcesses();
    if (asked != true)
        co_return false;
    const auto up = co_await wait(before, true);
    co_return up == true;
}

// Until the server has gone, or another one runs. Cancel ends the waiting, not the server.
QFuture<bool> ServerStop::wait(ProcessRef before, bool restart)
{
    bool cancelled = false;
    const auto listening = connect(&m_dialog, &ServerOperationDialog::abortRequest, this, [&cancelled] { cancelled = true; });
    GuiLib::Shown<ForceQuitDialog> busy(GuiLib::mainWindow());
    connect(busy.operator->(), &ForceQuitDialog::forceQuit, this, [] {
        for (const ProcessRef &server : serverProcesses())
            SystemProcess::kill(server);
    });
    bool done = false;
    while (!done && !cancelled) {
        co_await GuiLib::pause(400);
        const QString status = (co_await m_connection.getServerStatus()).value_or(QString());
        const QList<ProcessRef> running = serverProcesses();
        done = restart ? status == XMLValues::SERVERRUNNING && !running.contains(before)
                       : running.isEmpty() && status != XMLValues::SERVERRUNNING && status != XMLValues::SERVERSTOPPING;
        const bool isStuck = status.startsWith(XMLKey::FORCEQUIT, Qt::CaseInsensitive);
        if (!busy)
            continue;
        if (isStuck)
            busy->setXml(status.mid(XMLKey::FORCEQUIT.size() + 1));
        busy->setVisible(isStuck);
    }
    disconnect(listening);
    co_return done;
}

} // namespace Pictora
