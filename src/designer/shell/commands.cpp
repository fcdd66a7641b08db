/*
 * Carries out the main window commands that take more than a single call. Some act at once on the
 * shown flow, the panes or the printer; those that wait for a question or a reply are coroutines.
 * Clearing logs and resetting statistics ask first, then hold a lease on the workspace's dialog
 * while the server works, and tell the user when the reply is not Reply::Yes. Page setup and
 * printing share one printer.
 */
#include "designer/shell/commands.h"

#include "designer/canvas/canvas_commands.h"
#include "designer/canvas/flow_clipboard.h"
#include "designer/canvas/flow_design_area.h"
#include "designer/canvas/flow_picture.h"
#include "designer/canvas/flow_scene.h"
#include "designer/elements/new_objects.h"
#include "designer/flows/flow_pane.h"
#include "designer/monitoring/dashboard_pane.h"
#include "designer/monitoring/message_pane.h"
#include "designer/monitoring/statistics_pane.h"
#include "designer/widgets/dialogs.h"
#include "designer/wizard/flow_wizard.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <QPageSetupDialog>
#include <QPrintDialog>
#include <QPrinter>

using namespace Qt::StringLiterals;

namespace Pictora {

Commands::Commands(Workspace &workspace, WorkspaceWindow &window)
    : m_workspace(workspace), m_window(window), m_preferences(workspace, window)
{
}

// Defined here because the header only declares QPrinter, and the unique_ptr needs the whole class
// to delete it.
Commands::~Commands() = default;

QStringList Commands::selectedFlows() const
{
    return m_window.flowPane().selectedFlowIds();
}

QPrinter &Commands::printer()
{
    // Later calls get the same object, so what setUpPage() changes still holds when print() runs.
    if (!m_printer) {
        m_printer = std::make_unique<QPrinter>(QPrinter::ScreenResolution);
        m_printer->setPageSize(QPageSize(QPageSize::A4));
    }
    return *m_printer;
}

void Commands::setUpPage()
{
    // After open(), Qt would not hand the choice over to the printer.
    QPageSetupDialog(&printer(), &m_window).exec();
}

void Commands::print()
{
    // On the heap, because open() returns at once and a local dialog would be gone before the user
    // could answer.
    auto *dialog = new QPrintDialog(&printer(), &m_window);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    // The flow is looked up when the user accepts, not when the dialog opens. Without a flow,
    // nothing is printed and no message comes.
    connect(dialog, &QDialog::accepted, this, [this] {
        if (FlowView *view = flow(); view && !printFlow(*view, printer()))
            GuiLib::tell(tr("Printing failed"), tr("'%1' could not be printed.").arg(view->flowName()),
                         QStringList(printer().outputFileName()));
    });
    dialog->open();
}

QFuture<void> Commands::cleanUp()
{
    // A local of the coroutine, so the lease lasts through the wait and ends with the coroutine,
    // whatever the reply.
    const ZECore::Lease hold = m_workspace.dialog.hold(tr("cleaning up application data"));
    if (const auto done = co_await m_workspace.connection.cleanUpNow(); done != Reply::Yes)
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
    question.buttons << tr("OK") << tr("Cancel");
    // Only 0, the place of OK in the button list, goes on. The lease is taken after this, so it is
    // not held while the question is open.
    if (const auto answer = co_await GuiLib::ask(question); answer != 0)
        co_return;
    const ZECore::Lease hold = m_workspace.dialog.hold(tr("clearing logs"));
    if (const auto done = co_await m_workspace.connection.clearLogs(); done != Reply::Yes)
        GuiLib::tell(question.title, tr("The log messages could not be cleared."));
}

void Commands::refreshStatistics()
{
    for (StatisticsPane *pane : m_window.statisticsPanes())
        if (pane->isVisible())
            pane->refresh();
}

// The button stands beside "Refresh".
QFuture<void> Commands::resetStatistics()
{
    GuiLib::Question question;
    question.title = tr("Reset statistics?");
    question.text = tr("Are you sure you want to permanently delete the statistics of all flows?");
    question.buttons << tr("OK") << tr("Cancel");
    if (const auto answer = co_await GuiLib::ask(question); answer != 0)
        co_return;
    const ZECore::Lease hold = m_workspace.dialog.hold(tr("resetting statistics"));
    if (const auto done = co_await m_workspace.connection.resetStatistics(); done != Reply::Yes)
        GuiLib::tell(question.title, tr("The statistics could not be reset."));
    // Reached after a failed reset too. Hidden panes are passed over.
    refreshStatistics();
}

// Pastes elements into the flow, and files into the selected folders.
void Commands::paste()
{
    FlowView *view = flow();
    if (!view)
        return;
    // Not a choice between the two: a clipboard that holds both elements and files has both
    // pasted.
    if (FlowClipboard::hasElements())
        FlowClipboard::pasteElements(*view);
    if (!QGuiApplication::clipboard()->mimeData()->hasUrls())
        return;
    // The files go into each selected folder that has a path. With three selected and one path
    // empty, pasteFiles() runs twice.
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
    // Needs a shown flow and at least one selected element, as first() must not be called on an
    // empty list. Of several, only the first counts.
    flow()->holdRelease(flow()->selectedIds().first());
}

void Commands::retry()
{
    // The dashboard comes first, but only while it is in hand and its selection can be retried.
    // Otherwise the selection in the flow decides.
    if (m_window.inHand() == &m_window.dashboard() && m_window.dashboard().canRetrySelection())
        return m_window.dashboard().retryCurrentSelection();
    // What could be retried may have gone since the command was enabled.
    const QStringList selected = flow() ? flow()->selectedIds() : QStringList();
    // None or several selected elements do nothing.
    if (selected.size() == 1)
        flow()->scene().retry(selected.first());
}

QFuture<void> Commands::createFlow()
{
    GuiLib::Shown<FlowWizard> wizard(&m_window);
    const auto finished = co_await wizard.accepted();
    if (finished != Reply::Yes)
        co_return;
    const std::shared_ptr<ZECore::Flow> flow = wizard->flow();
    // No flow means that samples are to be imported instead. The cast drops what importFlows()
    // returns, so nothing here waits for it.
    if (!flow)
        co_return void(m_workspace.exchange.importFlows(wizard->sampleFiles()));
    // Read before the flow is handed over, so it tells whether the name was empty when the wizard
    // finished.
    const bool isNamed = !flow->getFlowName().isEmpty();
    const auto made = co_await m_workspace.flows.addFlow(flow);
    if (made && *made && !isNamed)
        m_window.flowPane().editName((*made)->flowId());
}

void Commands::showFullSize()
{
    // A selected tile first becomes the only flow that is passed to show(); scaling is switched
    // off in either case.
    if (FlowView *tile = m_window.canvas().selectedTile())
        m_workspace.shown.show({tile});
    m_window.canvas().scaleToFit(false);
}

} // namespace Pictora
