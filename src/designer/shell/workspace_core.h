#pragma once

#include "designer/shell/workspace_actions.h"

namespace Pictora {

// Owns everything but the application: the rooms, the window and its commands. Starts with the server and ends with or
// without it.
class WorkspaceCore : public QObject
{
    Q_OBJECT

public:
    // Tests make one just as main() does. Packages among the files are imported.
    explicit WorkspaceCore(const QStringList &files = {});

    ~WorkspaceCore() override;

    // False when the program cannot go on. The user has then been told why.
    QFuture<bool> startUp();

    // False when the user has chosen to stay.
    QFuture<bool> close();

    Workspace &workspace() { return m_workspace; }
    WorkspaceWindow &window() { return m_window; }
    WorkspaceActions &actions() { return m_actions; }

    // The messages that a later start of the program sends to the running one.
    static QStringList messagesFor(const QStringList &files);

    void processMessage(const QString &text);

signals:
    void closed();

private:
    QFuture<bool> reachServer();
    QFuture<bool> load();
    QFuture<void> renewElements();
    void takeUpProcessing(const QString &serverSettings);
    QFuture<bool> leaveUnsaved();

    // Stops the server or leaves it running. False when the user has chosen to stay.
    QFuture<bool> leaveServer();

    QFuture<void> importPending();
    QFuture<void> explain(QString trouble);

    Workspace m_workspace;
    WorkspaceWindow m_window;
    WorkspaceActions m_actions;
    QStringList m_pendingImports;

    int m_openSequences = 0;
    bool m_isStarting = true;
    bool m_isImporting = false;
    bool m_isClosing = false;
};

} // namespace Pictora
