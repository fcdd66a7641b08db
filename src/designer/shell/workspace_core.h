#pragma once

#include "designer/shell/workspace_actions.h"

namespace Pictora {

// Owns everything but the application: the rooms, the window and its commands. Starts with the server and ends with or
// without it.
class WorkspaceCore : public QObject
{
    Q_OBJECT

public:
    struct Options
    {
        QStringList files;                        // packages to import
        quint16 serverPort = 0, watchdogPort = 0; // 0: from the settings
    };
    explicit WorkspaceCore(const Options &options); // tests make one like main does
    ~WorkspaceCore() override;

    QFuture<bool> startUp(); // false: it cannot go on, and the user knows why
    QFuture<bool> close();   // false: the user stayed

    Workspace &workspace() { return m_workspace; }
    WorkspaceWindow &window() { return m_window; }
    WorkspaceActions &actions() { return m_actions; }

    static QStringList messagesFor(const QStringList &files); // what a later start of the program sends to the first
    void processMessage(const QString &text);

signals:
    void closed();

private:
    QFuture<bool> reachServer();
    QFuture<bool> load();
    QFuture<void> renewElements();
    void takeUpProcessing(const QString &serverSettings);
    QFuture<bool> leaveUnsaved();
    QFuture<bool> leaveServer(); // stopped or kept going; false: the user stays
    QFuture<void> importPending();
    QFuture<void> explain(QString trouble);

    Workspace m_workspace;
    WorkspaceWindow m_window;
    WorkspaceActions m_actions;
    QStringList m_pendingImports;
    int m_openSequences = 0;
    bool m_isStarting = true, m_isImporting = false, m_isClosing = false;
};

} // namespace Pictora
