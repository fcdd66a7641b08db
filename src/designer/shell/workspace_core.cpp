#include "designer/shell/workspace_core.h"

#include "designer/flows/flow_pane.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/dialogs.h"
#include "env/env_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/settings_store.h"

#include <QApplication>
#include <QFileInfo>

using namespace Qt::StringLiterals;
using GuiLib::readDesignerSetting, GuiLib::writeDesignerSetting;
using ZECore::EnvManager, ZECore::XMLKey, ZECore::XMLValues;

namespace Pictora {

namespace {

const QString separator = u"|/:\\::/:\\|"_s;

QStringList packagesIn(const QStringList &paths)
{
    QStringList packages;
    for (const QString &path : paths)
        if (const QFileInfo file(path); file.isFile() && file.suffix() == "sflow"_L1)
            packages << file.absoluteFilePath();
    return packages;
}

} // namespace

WorkspaceCore::WorkspaceCore(const Options &options)
    : m_options(options), m_waiting(packagesIn(options.files)),
      m_workspace(std::make_unique<Workspace>(options.serverPort, options.watchdogPort)),
      m_window(std::make_unique<WorkspaceWindow>(*m_workspace)), m_commands(std::make_unique<Commands>(*m_workspace, *m_window)),
      m_actions(std::make_unique<WorkspaceActions>(*m_commands))
{
    connect(m_window.get(), &WorkspaceWindow::closeAsked, this, &WorkspaceCore::close);
    m_window->restorePlacement();
}

WorkspaceCore::~WorkspaceCore() = default;

bool WorkspaceCore::fail(const QString &text)
{
    GuiLib::tell(tr("Error Running %1").arg(EnvManager::appName(2, 1)),
                 text.arg(EnvManager::serverName(2, 1)) + u' ' + tr("%1 cannot continue.").arg(EnvManager::appName(2, 1)));
    return false;
}

QFuture<bool> WorkspaceCore::startUp()
{
    if (const auto answer = co_await m_workspace->watchdog.ensureRunning(); answer != true)
        co_return fail(tr("Failed to start %1 service."));
    if (const auto answer = co_await waitForServer(); answer != true)
        co_return fail(tr("Failed to start %1 service."));
    m_window->show();
    m_window->applyMode(0);
    if (const auto answer = co_await load(); answer != true)
        co_return fail(tr("Cannot establish connection with %1 service."));
    m_workspace->watch.start();
    m_isReady = true;
    m_actions->updateActions();
    if (!m_waiting.isEmpty())
        importWaiting();
    else if (m_workspace->flows.flows().isEmpty())
        m_actions->action(u"createFlowAction"_s)->trigger();
    co_return true;
}

// The watchdog starts it. A port changed in the preferences waits for the server's next start, so the one in force is tried
// in turn.
QFuture<bool> WorkspaceCore::waitForServer()
{
    bool cancelled = false;
    const auto listening =
        connect(&m_workspace->dialog, &ServerOperationDialog::abortRequest, this, [&cancelled] { cancelled = true; });
    const ZECore::Lease hold = m_workspace->dialog.hold(tr("starting %1").arg(EnvManager::serverName(2, 1)));
    const quint16 ours = m_workspace->connection.serverPort();
    const quint16 inForce = quint16(platform::openSettings(platform::SettingsScope::Machine, EnvManager::serverId())
                                        ->value(XMLValues::UP_IC_PICTORAPORT, ours)
                                        .toUInt());
    for (int i = 0; !cancelled; ++i) {
        if (!m_options.serverPort)
            m_workspace->connection.setServerPort(i % 2 ? inForce : ours);
        if (const auto answer = co_await m_workspace->connection.getServerStatus(); answer == XMLValues::SERVERRUNNING)
            break;
        co_await GuiLib::pause(300);
    }
    disconnect(listening);
    co_return !cancelled;
}

// All answers are there before anything on the disk is touched.
QFuture<bool> WorkspaceCore::load()
{
    const ZECore::Lease hold = m_workspace->dialog.hold(tr("loading all flows"));
    const auto flows = co_await m_workspace->connection.getAllFlows();
    const auto declarations = co_await m_workspace->connection.getUIXml();
    if (!flows || !declarations)
        co_return false;
    m_workspace->catalogue.addServerDeclarations(*declarations);
    if (const auto answer = co_await m_workspace->flows.loadFlows(*flows); answer != true)
        co_return false;
    m_window->flowPane().load();
    co_return true;
}

QString WorkspaceCore::messageFor(const QStringList &files)
{
    QStringList paths;
    for (const QString &path : files)
        paths << QFileInfo(path).absoluteFilePath();
    return paths.isEmpty() ? u"act"_s : paths.join(separator);
}

void WorkspaceCore::takeOver(const QString &message)
{
    m_window->bringToFront();
    m_waiting += packagesIn(message.split(separator, Qt::SkipEmptyParts));
    if (m_isReady)
        importWaiting();
}

QFuture<void> WorkspaceCore::importWaiting()
{
    const QStringList packages = std::exchange(m_waiting, {});
    if (!packages.isEmpty())
        co_await m_workspace->exchange.importFlows(packages);
}

QFuture<bool> WorkspaceCore::close()
{
    if (std::exchange(m_isClosing, true))
        co_return false;
    const QString choice = readDesignerSetting(XMLValues::UP_UI_WHENEXIT).toString();
    bool stop = !m_workspace->flows.isAnyFlowRunning() || choice.contains("stop"_L1, Qt::CaseInsensitive);
    if (!stop && !choice.contains("start"_L1, Qt::CaseInsensitive)) {
        const QString server = EnvManager::serverName(2, 1);
        const bool isRunning = m_workspace->watch.isConnected() && FlowManager::isProcessing();
        const QString text = isRunning ? tr("Do you want %1 to keep processing flows after %1 exits?")
                                       : tr("Do you want %1 to start processing flows after %1 exits?");
        const GuiLib::Question question{isRunning ? tr("Keep processing?") : tr("Start processing?"),
                                        text.arg(server),
                                        {tr("&Yes"), tr("&No"), tr("&Cancel")},
                                        {}};
        const auto answer = co_await GuiLib::ask(question);
        if (answer != 0 && answer != 1) {
            m_isClosing = false;
            co_return false;
        }
        stop = answer == 1;
    }
    m_workspace->watch.pause();
    if (stop)
        co_await m_workspace->serverStop.stopServer(tr("exiting the application"));
    else if (const auto answer = co_await m_workspace->watchdog.ensureRunning(); answer == true)
        co_await m_workspace->watchdog.resetRestartCounts();
    m_window->savePlacement();
    m_window->hide();
    QCoreApplication::quit();
    co_return true;
}

} // namespace Pictora
