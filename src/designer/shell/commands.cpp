#include "designer/shell/commands.h"

#include "designer/canvas/canvas_commands.h"
#include "designer/canvas/flow_clipboard.h"
#include "designer/canvas/flow_design_area.h"
#include "designer/canvas/flow_picture.h"
#include "designer/canvas/flow_scene.h"
#include "designer/elements/elements_pane.h"
#include "designer/elements/new_objects.h"
#include "designer/flows/flow_pane.h"
#include "designer/monitoring/dashboard_pane.h"
#include "designer/monitoring/message_pane.h"
#include "designer/monitoring/statistics_pane.h"
#include "designer/shell/preferences_dialog.h"
#include "designer/users/users_pane.h"
#include "designer/widgets/dialogs.h"
#include "designer/wizard/flow_wizard.h"
#include "env/env_manager.h"
#include "env/xml_values.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <QPageSetupDialog>
#include <QPrintDialog>
#include <QPrinter>

using namespace Qt::StringLiterals;

namespace Pictora {

Commands::Commands(Workspace &workspace, WorkspaceWindow &window) : m_workspace(workspace), m_window(window) {}

Commands::~Commands() = default;

QStringList Commands::selectedFlows() const
{
    return m_window.flowPane().selectedFlowIds();
}

QPrinter &Commands::printer()
{
    if (!m_printer) {
        m_printer = std::make_unique<QPrinter>(QPrinter::ScreenResolution);
        m_printer->setPageSize(QPageSize(QPageSize::A4));
    }
    return *m_printer;
}

void Commands::setUpPage()
{
    auto *dialog = new QPageSetupDialog(&printer(), &m_window);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->open();
}

void Commands::print()
{
    auto *dialog = new QPrintDialog(&printer(), &m_window);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    connect(dialog, &QDialog::accepted, this, [this] {
        if (FlowView *view = flow(); view && !printFlow(*view, printer()))
            GuiLib::tell(tr("Printing failed"), tr("'%1' could not be printed.").arg(view->flowName()),
                         QStringList(printer().outputFileName()));
    });
    dialog->open();
}

QFuture<void> Commands::cleanUp()
{
    const ZECore::Lease hold = m_workspace.dialog.hold(tr("cleaning up application data"));
    if (const auto done = co_await m_workspace.connection.cleanUpNow(); done != true)
        GuiLib::tell(tr("Cleanup failed"), tr("Cleanup failed due to communication problem."));
}

void Commands::exportLogs()
{
    m_window.messagesInHand().exportLogs();
}

QFuture<void> Commands::clearLogs()
{
    GuiLib::Question question;
    question.title = tr("Clear log messages?");
    question.text = tr("Are you sure you want to permanently clear all log messages?");
    question.buttons << tr("Ok") << tr("Cancel");
    if (const auto answer = co_await GuiLib::ask(question); answer != 0)
        co_return;
    const ZECore::Lease hold = m_workspace.dialog.hold(tr("clearing logs"));
    if (const auto done = co_await m_workspace.connection.clearLogs(); done != true)
        GuiLib::tell(question.title, tr("The log messages could not be cleared."));
}

void Commands::refreshStatistics()
{
    for (StatisticsPane *pane : m_window.statisticsPanes())
        if (pane->isVisible())
            pane->refresh();
}

QFuture<void> Commands::resetStatistics()
{
    const ZECore::Lease hold = m_workspace.dialog.hold(tr("resetting statistics"));
    if (const auto done = co_await m_workspace.connection.resetStatistics(); done != true)
        GuiLib::tell(tr("Reset statistics"), tr("The statistics could not be reset."));
    refreshStatistics();
}

// Elements into the flow, files into the selected folders.
void Commands::paste()
{
    FlowView *view = flow();
    if (!view)
        return;
    if (FlowClipboard::hasElements())
        FlowClipboard::pasteElements(*view);
    if (!QGuiApplication::clipboard()->mimeData()->hasUrls())
        return;
    for (const BackingFolderInfo &folder : view->selectedBackingFolders())
        if (!folder.folderPath.isEmpty())
            view->scene().commands().pasteFiles(folder.elementId);
}

void Commands::selectAll()
{
    QStringList ids;
    for (const ZECore::FlowObject &object : flow()->flow()->getFlowObjects())
        if (isElement(object))
            ids << object.getId();
    flow()->select(ids);
}

void Commands::holdOrRelease()
{
    flow()->holdRelease(flow()->selectedIds().first());
}

void Commands::retry()
{
    if (m_window.inHand() == &m_window.dashboard() && m_window.dashboard().canRetrySelection())
        return m_window.dashboard().retryCurrentSelection();
    flow()->scene().commands().retryJobs(flow()->selectedIds().first());
}

QFuture<void> Commands::showPreferences()
{
    auto hold = std::make_optional(m_workspace.dialog.hold(tr("loading preferences")));
    const auto server = co_await m_workspace.connection.getServerSettings();
    hold.reset();
    if (!server || server->isEmpty()) {
        GuiLib::tell(tr("User preferences"), tr("The server does not answer with its preferences."));
        co_return;
    }
    GuiLib::Shown<PreferencesDialog> dialog(*server);
    for (bool isSaved = false; !isSaved;) { // a refusal leaves the dialog open
        const auto isAccepted = co_await dialog.accepted();
        if (isAccepted != true || !dialog)
            co_return;
        isSaved = true;
        if (!dialog->changesServer())
            continue;
        const ZECore::Lease saving = m_workspace.dialog.hold(tr("saving preferences"));
        const auto submitted = co_await m_workspace.connection.submitSettings(dialog->serverXml());
        isSaved = submitted == true;
        if (!isSaved)
            GuiLib::tell(tr("User preferences"), tr("The server has not taken the preferences."));
    }
    const quint16 watchdogPort = ZECore::EnvManager::port(ZECore::XMLValues::UP_IC_WATCHDOGPORT);
    dialog->store();
    if (const quint16 port = ZECore::EnvManager::port(ZECore::XMLValues::UP_IC_WATCHDOGPORT); port != watchdogPort)
        m_workspace.watchdog.setPort(port); // the watchdog moves there by itself
    m_window.elementsPane().refresh();
    const QString product = ZECore::EnvManager::displayName();
    if (dialog->needsOurRestart())
        GuiLib::tell(tr("%1 restart required").arg(product),
                     tr("You must restart %1 before the new settings will take effect.").arg(product));
    else if (dialog->movesData() || dialog->needsServerRestart())
        restartServer(dialog->movesData());
}

QFuture<void> Commands::restartServer(bool movesData)
{
    const QString server = ZECore::EnvManager::displayServerName();
    GuiLib::Question question;
    question.title = movesData ? tr("Proceed with moving the application data?") : tr("Restart %1 process?").arg(server);
    question.text = movesData
                        ? tr("The application data root can be moved only while all processing has been halted. If you proceed, "
                             "processing will be stopped and restarted to perform this operation, and all application data files "
                             "will be moved from the previous location to the new location.")
                        : tr("It is necessary to restart %1 process.").arg(server);
    question.buttons << tr("Proceed") << tr("Cancel");
    const auto answer = co_await GuiLib::ask(question);
    if (answer != 0)
        co_return;
    const ZECore::Lease hold = m_workspace.dialog.hold(tr("restarting processing"));
    const bool wasProcessing = FlowManager::isProcessing();
    co_await m_workspace.flows.stopProcessing(false);
    while (m_workspace.flows.isAnyFlowStopping() && m_workspace.watch.isConnected() && !m_workspace.dialog.wasCancelled())
        co_await GuiLib::pause(200);
    std::optional<bool> restarted;
    if (!m_workspace.dialog.wasCancelled()) {
        m_workspace.watch.pause();
        restarted = co_await m_workspace.serverStop.restartServer(tr("restarting processing"));
        m_workspace.watch.start();
    }
    if (restarted != true)
        GuiLib::tell(question.title, tr("%1 has not been restarted. The new settings wait for its next start.").arg(server));
    const auto flows = co_await m_workspace.connection.getAllFlows(); // their paths may have changed
    if (flows) {
        co_await m_workspace.flows.loadFlows(*flows);
        m_window.flowPane().load();
    }
    if (m_window.usersPane().isVisible())
        co_await m_window.usersPane().load();
    if (wasProcessing)
        co_await m_workspace.flows.startProcessing();
}

QFuture<void> Commands::createFlow()
{
    GuiLib::Shown<FlowWizard> wizard(&m_window);
    const auto finished = co_await wizard.accepted();
    if (finished != true)
        co_return;
    const std::shared_ptr<ZECore::Flow> flow = wizard->flow();
    if (!flow)
        co_return void(m_workspace.exchange.importFlows(wizard->sampleFiles()));
    const bool isNamed = !flow->getFlowName().isEmpty();
    const auto made = co_await m_workspace.flows.addFlow(flow);
    if (made && *made && !isNamed)
        m_window.flowPane().editName((*made)->flowId());
}

void Commands::exportAllFlows()
{
    QStringList ids;
    for (const FlowView *view : m_workspace.flows.flows())
        ids << view->flowId();
    m_workspace.exchange.chooseAndExport(ids);
}

void Commands::showFullSize()
{
    if (FlowView *tile = m_window.canvas().selectedTile())
        m_workspace.shown.show({tile});
    m_window.canvas().scaleToFit(false);
}

} // namespace Pictora
