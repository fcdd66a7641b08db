#include "designer/shell/commands.h"

#include "designer/canvas/canvas_commands.h"
#include "designer/canvas/flow_clipboard.h"
#include "designer/canvas/flow_picture.h"
#include "designer/canvas/flow_scene.h"
#include "designer/flows/flow_pane.h"
#include "designer/widgets/dialogs.h"
#include "designer/wizard/flow_builder.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <QPageSetupDialog>
#include <QPrintDialog>
#include <QPrinter>

using namespace Qt::StringLiterals;

namespace Pictora {

Commands::Commands(Workspace &workspace, WorkspaceWindow &window) : workspace(workspace), window(window) {}

Commands::~Commands() = default;

QStringList Commands::selected() const
{
    return window.flowPane().selectedFlowIds();
}

QFuture<void> Commands::createFlow()
{
    co_await workspace.flows.addFlow(FlowBuilder(workspace.flows.uniqueFlowName({})).flow());
}

QPrinter &Commands::printer()
{
    if (!m_printer) {
        m_printer = std::make_unique<QPrinter>(QPrinter::HighResolution);
        m_printer->setPageSize(QPageSize(QPageSize::A4));
    }
    return *m_printer;
}

void Commands::print()
{
    auto *dialog = new QPrintDialog(&printer(), &window);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    connect(dialog, &QDialog::accepted, this, [this] {
        if (FlowView *flow = view())
            printFlow(*flow, printer());
    });
    dialog->open();
}

void Commands::setUpPage()
{
    auto *dialog = new QPageSetupDialog(&printer(), &window);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->open();
}

QFuture<void> Commands::cleanUp()
{
    const ZECore::Lease hold = workspace.dialog.hold(tr("cleaning up"));
    const auto done = co_await workspace.connection.cleanUpNow();
    if (done != true)
        GuiLib::tell(tr("Cleanup failed"), tr("The application data could not be cleaned up. See the log messages for details."));
}

QFuture<void> Commands::clearLogs()
{
    const GuiLib::Question question{tr("Clear log messages?"),
                                    tr("Are you sure you want to permanently clear all log messages?"),
                                    {tr("Ok"), tr("Cancel")},
                                    {}};
    if (const auto answer = co_await GuiLib::ask(question); answer != 0)
        co_return;
    const ZECore::Lease hold = workspace.dialog.hold(tr("clearing logs"));
    co_await workspace.connection.clearLogs();
}

void Commands::paste()
{
    FlowView *flow = view();
    if (!flow)
        return;
    if (FlowClipboard::hasElements() && flow->isEditable())
        FlowClipboard::pasteElements(*flow);
    const QMimeData *content = QGuiApplication::clipboard()->mimeData();
    if (content && content->hasUrls())
        for (const BackingFolderInfo &folder : flow->selectedBackingFolders())
            flow->scene().commands().pasteFiles(folder.elementId);
}

void Commands::retry()
{
    if (FlowView *flow = view(); flow && flow->selectedIds().size() == 1)
        flow->scene().commands().retryJobs(flow->selectedIds().first());
}

} // namespace Pictora
