/*
 * Takes the user through one round of editing the preferences: fetch the server's settings, show
 * them, submit the changes, store them here, and restart the server when they need it. run()
 * repeats the submit until the server takes it or the user gives up, then hands a copy of the
 * preferences to putInForce(). From there restartServer() asks first, stops the flows when that is
 * not left to the server, has the server replaced and reloads what may have changed. The steps are
 * coroutines on shared workspace objects, and leases on the wait dialog cover the waits for the
 * server.
 */
#include "designer/shell/preferences_command.h"

#include "designer/canvas/backing_folders.h"
#include "designer/elements/elements_pane.h"
#include "designer/flows/flow_pane.h"
#include "designer/shell/preferences_dialog.h"
#include "designer/shell/server_checks.h"
#include "designer/users/users_pane.h"
#include "designer/widgets/background.h"
#include "designer/widgets/designer_settings.h"
#include "env/env_manager.h"
#include "env/xml_values.h"

using ZECore::EnvManager, ZECore::XMLValues;

namespace Pictora {

namespace {

constexpr int stoppingPollMilliseconds = 200;

} // namespace

PreferencesCommand::PreferencesCommand(Workspace &workspace, WorkspaceWindow &window) : m_workspace(workspace), m_window(window)
{
}

QFuture<void> PreferencesCommand::run()
{
    // Released by hand before the preferences open, or the wait dialog would stay held for as long
    // as the user edits.
    ZECore::Lease loading = m_workspace.dialog.hold(tr("loading preferences"));
    const auto server = co_await m_workspace.connection.getServerSettings();
    loading.release();
    if (!server || server->isEmpty()) {
        GuiLib::tell(tr("User preferences"), tr("The server does not answer with its preferences."));
        co_return;
    }
    GuiLib::Shown<PreferencesDialog> dialog(*server);
    // One turn is one press of OK. A refusal or a missing answer puts its text in the dialog and
    // waits for the next press, so the edits are kept.
    while (true) {
        const auto isAccepted = co_await dialog.accepted();
        // The dialog may be gone after the wait, so it is tested before anything is read from it.
        if (isAccepted != Reply::Yes || !dialog)
            co_return;
        // Without a change for the server there is nothing to submit, and putInForce() follows at
        // once.
        if (!dialog->preferences().changesServer())
            break;
        const ZECore::Lease saving = m_workspace.dialog.hold(tr("saving preferences"));
        const auto isTaken = co_await m_workspace.connection.submitSettings(dialog->preferences().serverXml());
        if (isTaken == Reply::Yes)
            break;
        if (isTaken == Reply::No)
            dialog->showRefusal(dialog->preferences().refusal());
        else
            dialog->showRefusal(tr("%1 does not answer.").arg(EnvManager::displayServerName()));
    }
    // This is not awaited, so run() may end first and take the dialog with it. That works because
    // the parameter is passed by value: the coroutine keeps its own copy.
    putInForce(dialog->preferences());
}

QFuture<void> PreferencesCommand::putInForce(Preferences preferences)
{
    if (!preferences.store())
        GuiLib::tell(tr("User preferences"), tr("The password of the FTP proxy can't be stored safely, so it is not stored."));
    m_window.elementsPane().refresh();
    // The server reads its ports there when it starts.
    co_await GuiLib::inBackground(GuiLib::storeDesignerSettings);
    if (preferences.movesData() || preferences.needsServerRestart())
        co_await restartServer(preferences);
    const QString product = EnvManager::displayName();
    if (preferences.needsOurRestart())
        GuiLib::tell(tr("%1 restart required").arg(product),
                     tr("You must restart %1 before the new settings will take effect.").arg(product));
}

QFuture<void> PreferencesCommand::restartServer(Preferences preferences)
{
    // The answer is the index of a button, and 0 is Proceed. Any other answer leaves the server
    // running.
    const auto answer = co_await askAboutRestart(preferences.movesData());
    // Cancel has to undo the new data folder, which the server was given in run(). Other settings
    // just wait for its next start.
    if (answer != 0 && preferences.movesData())
        co_await keepDataRoot();
    if (answer != 0)
        co_return;
    ZECore::Lease hold = m_workspace.dialog.hold(tr("restarting processing"));
    // The server itself stops its flows and starts them again, also when this program ends meanwhile. Only where the preferences
    // keep it from that, we do it.
    const Preference *reactivates = preferences.find(XMLValues::UP_PR_REACTIVATEFLOWS);
    // When the preference is missing or not YES, the flows are stopped and started from here.
    const bool isLeftToServer = reactivates && reactivates->definition.value == XMLValues::YES;
    const bool wasProcessing = !isLeftToServer && FlowActivation::isProcessing();
    if (wasProcessing)
        co_await m_workspace.activation.stopProcessing(false);
    const auto isReplaced = co_await replaceServer();
    if (isReplaced != Reply::Yes)
        GuiLib::tell(
            tr("User preferences"),
            tr("%1 has not been restarted. The new settings wait for its next start.").arg(EnvManager::displayServerName()));
    else if (!m_workspace.dialog.wasCancelled())
        co_await reloadFromServer();
    hold.release(); // also after Cancel the flows start again
    if (wasProcessing)
        co_await m_workspace.activation.startProcessing();
}

// The server has taken the new folder already, and would move its data there at its next start, whenever that is.
QFuture<void> PreferencesCommand::keepDataRoot()
{
    const ZECore::Lease hold = m_workspace.dialog.hold(tr("saving preferences"));
    if (const auto isTaken = co_await putBack(XMLValues::UP_AD_APPDATAROOT, serverDataRoot()); isTaken != Reply::Yes)
        GuiLib::tell(tr("User preferences"), tr("%1 does not answer. It will still move its data when it starts the next time, "
                                                "unless you choose the old folder again.")
                                                 .arg(EnvManager::displayServerName()));
}

QFuture<bool> PreferencesCommand::putBack(QString key, QString value)
{
    // Fetched anew, because the server's settings have changed since run() read them. One key is
    // put back before they are submitted again.
    const auto settings = co_await m_workspace.connection.getServerSettings();
    Preferences present(settings.value_or(QString()));
    present.setValue(key, {value, {}});
    const auto isTaken = co_await m_workspace.connection.submitSettings(present.serverXml());
    co_return isTaken == Reply::Yes;
}

QFuture<int> PreferencesCommand::askAboutRestart(bool movesData)
{
    const QString server = EnvManager::displayServerName();
    GuiLib::Question question;
    // The order matters: restartServer() takes index 0 for consent.
    question.buttons << tr("Proceed") << tr("Cancel");
    question.title = tr("Restart %1 process?").arg(server);
    question.text = tr("It is necessary to restart %1 process.").arg(server);
    if (movesData) {
        question.title = tr("Proceed with moving the application data?");
        question.text = tr("The application data root can be moved only while all processing has been halted. If you proceed, "
                           "processing will be stopped and restarted to perform this operation, and all application data files "
                           "will be moved from the previous location to the new location.");
    }
    return GuiLib::ask(question);
}

QFuture<bool> PreferencesCommand::replaceServer()
{
    // Flows that are still stopping get time to end. A lost connection ends this wait but still
    // leads to the restart, while Cancel gives the restart up.
    while (m_workspace.activation.isAnyFlowStopping() && m_workspace.watch.isConnected() && !m_workspace.dialog.wasCancelled())
        co_await GuiLib::pause(stoppingPollMilliseconds);
    if (m_workspace.dialog.wasCancelled())
        co_return false;
    // Without the pause, the watch would take a restart of ten seconds or more for a lost
    // connection and show its notice. It starts again whether or not the restart worked.
    m_workspace.watch.pause();
    const auto isReplaced = co_await m_workspace.serverStop.restartServer(tr("restarting processing"));
    m_workspace.watch.start();
    co_return isReplaced == Reply::Yes;
}

// Ports, elements, the paths in the flows and the places of the databases may all have changed.
QFuture<void> PreferencesCommand::reloadFromServer()
{
    // A reply that does not come leaves its part as it was, and the next ones are still asked for.
    const auto elements = co_await m_workspace.connection.getUIXml();
    if (elements)
        m_workspace.catalogue.addServerDeclarations(*elements);
    const auto settings = co_await m_workspace.connection.getServerSettings();
    if (settings) {
        m_workspace.checks.checkPorts(*settings);
        ServerChecks::checkDataRoot(*settings);
    }
    const auto flows = co_await m_workspace.connection.getAllFlows();
    if (flows) {
        co_await m_workspace.flows.loadFlows(*flows);
        m_window.flowPane().load();
    }
    if (m_window.usersPane().isVisible())
        co_await m_window.usersPane().load();
    // Not awaited: the check tells its result by itself, and the reload counts as done without it.
    m_workspace.checks.checkDatabases();
}

} // namespace Pictora
