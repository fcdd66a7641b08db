#pragma once

#include "designer/shell/main_window.h"
#include "designer/shell/workspace.h"

namespace Pictora {

class Preferences;

// Shows the preferences, hands them to the server, and restarts it when they need that.
class PreferencesCommand : public QObject
{
    Q_OBJECT

public:
    PreferencesCommand(Workspace &workspace, WorkspaceWindow &window);

    QFuture<void> run();

private:
    QFuture<void> putInForce(Preferences preferences);
    QFuture<void> restartServer(Preferences preferences);
    QFuture<void> keepDataRoot();
    QFuture<bool> putBack(QString key, QString value);
    QFuture<int> askAboutRestart(bool movesData);
    QFuture<bool> replaceServer();
    QFuture<void> reloadFromServer();

    Workspace &m_workspace;
    WorkspaceWindow &m_window;
};

} // namespace Pictora
