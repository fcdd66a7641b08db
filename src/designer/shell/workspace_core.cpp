#include "designer/shell/workspace_core.h"

#include "corekit/files/file_handler.h"
#include "designer/canvas/flow_design_area.h"
#include "designer/flows/flow_pane.h"
#include "designer/shell/preferences.h"
#include "designer/users/users_pane.h"
#include "designer/widgets/dialogs.h"
#include "env/env_manager.h"
#include "env/xml_values.h"
#include "platform/installation.h"
#include "platform/settings_store.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using ZECore::EnvManager;
using ZECore::XMLValues;

namespace Pictora {

namespace {

constexpr int pauseBetweenTries = 300;

const QString sequenceStart = u"message.startimportsequence"_s;
const QString sequenceEnd = u"message.endimportsequence"_s;
const QString separator = u"|/:\\::/:\\|"_s;

QStringList packagesIn(const QStringList &paths)
{
    QStringList packages;
    for (const QString &path : paths)
        if (const auto file = ZECore::FileHandler::infoOf(path); file && file->isFile() && file->suffix() == "sflow"_L1)
            packages << file->absoluteFilePath();
    return packages;
}

QString whyUnreachable()
{
    if (!platform::isOurInstallation())
        return WorkspaceCore::tr(
            "The %1 service is stopped, or it is not open to you. You can't start it, because it belongs to another user of this "
            "machine.\n\nAsk an administrator. Who has just been added to the service's group has to log in again.");
    if (!platform::canHoldSockets())
        return WorkspaceCore::tr("%1 can't start, because its data folder lies on a file system without Unix sockets, as some "
                                 "shares are.\n\nMove the folder to a local disk, or set NEVARO_ROOT to a folder there.");
    return WorkspaceCore::tr("Failed to start %1 service. %1 cannot continue.");
}

// Also known without a server: it will start these flows when it is back.
bool isAnyFlowToStart()
{
    const auto server = platform::openSettings(platform::SettingsScope::User, EnvManager::serverId());
    return !server->value("FlowsToReactivate").toString().isEmpty();
}

} // namespace

WorkspaceCore::WorkspaceCore(const QStringList &files)
    : m_window(m_workspace), m_actions(m_workspace, m_window), m_pendingImports(packagesIn(files))
{
    GuiLib::setMainWindow(&m_window);
    m_window.restorePlacement();
    m_workspace.dialog.setParent(&m_window, m_workspace.dialog.windowFlags());
    // Queued, because a window that is just refusing to close can't be closed, and all answers may come at once.
    connect(&m_window, &WorkspaceWindow::closeWanted, this, &WorkspaceCore::close, Qt::QueuedConnection);
    connect(&m_workspace.watch, &ServerWatch::answersAgain, this, &WorkspaceCore::renewElements);
    connect(&m_workspace.watch, &ServerWatch::answersAgain, this, [&users = m_window.usersPane()] {
        const bool couldNotBeRead = users.isVisible() && !users.isEnabled();
        if (couldNotBeRead)
            users.load();
    });
    connect(&m_workspace.watch, &ServerWatch::connectedChanged, this, [this](bool connected) {
        for (FlowView *flow : m_workspace.flows.flows())
            flow->setInDoubt(!connected);
        if (connected)
            m_workspace.flows.resynchronize();
    });
}

WorkspaceCore::~WorkspaceCore()
{
    // The workspace owns the dialog, so the window must not delete it.
    m_workspace.dialog.setParent(nullptr);
}

QFuture<bool> WorkspaceCore::startUp()
{
    const auto reached = co_await reachServer();
    if (reached != Reply::Yes) {
        const QString trouble = whyUnreachable();
        co_await explain(trouble);
        co_return false;
    }
    m_window.setViewMode(ViewMode::current());
    m_window.show();
    const auto loaded = co_await load();
    if (loaded != Reply::Yes) {
        co_await explain(tr("Cannot establish connection with %1 service. %1 cannot continue."));
        co_return false;
    }
    m_workspace.watch.start();
    const auto upToDate = co_await m_workspace.renewal.backupFlowsAfterVersionChange();
    if (upToDate != Reply::Yes)
        co_return false;
    m_isStarting = false;
    if (m_pendingImports.isEmpty() && m_workspace.flows.flows().isEmpty())
        m_actions.commands().createFlow();
    importPending();
    co_return true;
}

QFuture<void> WorkspaceCore::explain(QString trouble)
{
    const QString name = EnvManager::displayName();
    GuiLib::Question message;
    message.title = tr("Error Running %1").arg(name);
    message.text = trouble.replace(u"%1"_s, name);
    message.buttons << tr("OK");
    co_await GuiLib::ask(message);
}

// Waits as long as the user likes.
QFuture<bool> WorkspaceCore::reachServer()
{
    const ZECore::Lease hold = m_workspace.dialog.hold(tr("waiting for server start up"));
    bool watched = co_await m_workspace.watchdog.ensureRunning() == Reply::Yes;
    // A watchdog that has given the server up would never start it again.
    if (watched)
        co_await m_workspace.watchdog.resetRestartCounts();
    while (watched && !m_workspace.dialog.wasCancelled()) {
        const auto status = co_await m_workspace.connection.getServerStatus();
        if (status == XMLValues::SERVERRUNNING)
            co_return true;
        co_await GuiLib::pause(pauseBetweenTries);
        // The watchdog that answered may have been about to end.
        if (!status)
            watched = co_await m_workspace.watchdog.ensureRunning() == Reply::Yes;
    }
    co_return false;
}

// The flow files are not touched before the server has answered all questions.
QFuture<bool> WorkspaceCore::load()
{
    const ZECore::Lease hold = m_workspace.dialog.hold(tr("loading all flows"));
    const auto flows = co_await m_workspace.connection.getAllFlows();
    m_workspace.dialog.setOperation(tr("loading configurators"));
    const auto elements = co_await m_workspace.connection.getUIXml();
    m_workspace.dialog.setOperation(tr("loading preferences"));
    const auto settings = co_await m_workspace.connection.getServerSettings();
    if (!flows || !elements || !settings)
        co_return false;
    m_workspace.catalogue.addServerDeclarations(*elements);
    const auto loaded = co_await m_workspace.flows.loadFlows(*flows);
    if (loaded != Reply::Yes)
        co_return false;
    m_window.flowPane().load();
    m_window.canvas().setFocus();
    takeUpProcessing(*settings);
    // The FTP proxy, which our folder dialog needs, too, may have been chosen in the designer of another user.
    (void)Preferences(*settings).store();
    m_workspace.checks.checkPorts(*settings);
    m_workspace.checks.checkDatabases();
    co_return true;
}

// A new server may bring other elements.
QFuture<void> WorkspaceCore::renewElements()
{
    const auto elements = co_await m_workspace.connection.getUIXml();
    if (elements && !m_isClosing)
        m_workspace.catalogue.addServerDeclarations(*elements);
}

// Processing that was stopped in an earlier session starts again with this one.
void WorkspaceCore::takeUpProcessing(const QString &serverSettings)
{
    if (FlowActivation::isProcessing())
        return;
    const Preferences preferences(serverSettings);
    if (const Preference *reactivates = preferences.find(XMLValues::UP_PR_REACTIVATEFLOWS);
        reactivates && reactivates->before == XMLValues::YES)
        m_workspace.activation.startProcessing();
    else
        m_workspace.activation.setProcessing(true);
}

QStringList WorkspaceCore::messagesFor(const QStringList &files)
{
    QStringList paths;
    for (const QString &file : files)
        paths << QFileInfo(file).absoluteFilePath();
    return paths.isEmpty() ? QStringList(u"act"_s) : QStringList{sequenceStart, paths.join(separator), sequenceEnd};
}

void WorkspaceCore::processMessage(const QString &text)
{
    if (text.isEmpty())
        return;
    m_window.bringToFront();
    if (text == sequenceStart)
        ++m_openSequences;
    else if (text == sequenceEnd)
        --m_openSequences;
    else
        m_pendingImports += packagesIn(text.split(separator, Qt::SkipEmptyParts));
    importPending();
}

// More packages may arrive during an import, so this loops until none is left.
QFuture<void> WorkspaceCore::importPending()
{
    if (m_isStarting || m_isImporting || m_openSequences > 0)
        co_return;
    m_isImporting = true;
    while (!m_pendingImports.isEmpty())
        co_await m_workspace.exchange.importFlows(std::exchange(m_pendingImports, {}));
    m_isImporting = false;
}

// The window cannot be closed during a server operation: the user has to cancel that first.
QFuture<bool> WorkspaceCore::close()
{
    if (m_workspace.dialog.isHeld() || std::exchange(m_isClosing, true))
        co_return false;
    m_workspace.watch.pause();
    auto leaves = co_await leaveUnsaved();
    if (leaves == Reply::Yes)
        leaves = co_await leaveServer();
    if (leaves != Reply::Yes) {
        m_workspace.watch.start();
        m_isClosing = false;
        co_return false;
    }
    m_window.savePlacement();
    // At the end Qt closes all windows, and closing this one would cancel what the server is doing.
    m_workspace.dialog.hide();
    m_window.closeForGood();
    emit closed();
    co_return true;
}

QFuture<bool> WorkspaceCore::leaveUnsaved()
{
    const QStringList unsaved = m_workspace.flows.unsavedFlows();
    if (unsaved.isEmpty())
        co_return true;
    GuiLib::Question question;
    question.title = tr("Flow not saved");
    question.text = tr("The disk does not take the changes to these flows; they are lost when you quit now.") + u"\n\n"_s +
                    unsaved.join(u'\n');
    question.buttons << tr("Quit") << tr("Cancel");
    question.standard = 1;
    const auto answer = co_await GuiLib::ask(question);
    co_return answer == 0;
}

// Without an active or a waiting flow the server is stopped, unless it still works for us. Otherwise the user or the stored
// choice decides. A service that she could not start again is only stopped when she says so now.
QFuture<bool> WorkspaceCore::leaveServer()
{
    if (m_isStarting)
        // The states of the flows are not known yet, so the server keeps running.
        co_return true;
    enum { Keep, Stop, Stay };
    const bool canStartAgain = platform::isOurInstallation();
    const bool isImporting = m_workspace.dialog.hasRequests();
    int choice = canStartAgain && !isImporting ? Stop : Keep;
    const auto isActive = co_await m_workspace.activation.isAnyFlowActiveNow();
    if (isActive == Reply::Yes || (canStartAgain && isAnyFlowToStart())) {
        const bool isRunning = m_workspace.watch.isConnected();
        GuiLib::Question question;
        question.title = isRunning ? tr("Keep processing?") : tr("Start processing?");
        question.text = (isRunning ? tr("Do you want %1 to keep processing flows after %2 exits?")
                                   : tr("Do you want %1 to start processing flows after %2 exits?"))
                            .arg(EnvManager::displayServerName(), EnvManager::displayName());
        question.buttons << tr("&Yes") << tr("&No") << tr("&Cancel");
        if (!canStartAgain)
            question.text += u"\n\n"_s + tr("Only an administrator can start it again.");
        question.dontAskKey = canStartAgain ? XMLValues::UP_UI_WHENEXIT : QString();
        question.dontAskValues << u"Ensure processing is started"_s << u"Ensure processing is stopped"_s << QString();
        choice = (co_await GuiLib::ask(question)).value_or(Stay);
    }
    if (choice == Stop)
        co_return co_await m_workspace.serverStop.stopServer(tr("exiting the application")) == Reply::Yes;
    if (choice != Keep)
        co_return false;
    const auto watched = co_await m_workspace.watchdog.ensureRunning();
    if (watched == Reply::Yes)
        co_await m_workspace.watchdog.resetRestartCounts();
    else if (canStartAgain && !m_workspace.watch.isConnected())
        co_await explain(tr("Failed to start %1 service."));
    co_return true;
}

} // namespace Pictora
