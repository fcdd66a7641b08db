#pragma once

#include "designer/shell/workspace_actions.h"

namespace Pictora {

// The running designer: start-up, what later starts hand over, and the end.
class WorkspaceCore : public QObject
{
    Q_OBJECT

public:
    struct Options
    {
        QStringList files;                        // flow packages to import
        quint16 serverPort = 0, watchdogPort = 0; // 0: from the settings
    };
    explicit WorkspaceCore(const Options &options); // tests make one like main does
    ~WorkspaceCore() override;

    QFuture<bool> startUp(); // false: told why, and the program ends
    QFuture<bool> close();   // false: the user stayed
    void takeOver(const QString &message);

    static QString messageFor(const QStringList &files); // what a second start sends to the first

    Workspace &workspace() { return *m_workspace; }
    WorkspaceWindow &window() { return *m_window; }
    WorkspaceActions &actions() { return *m_actions; }

private:
    QFuture<bool> waitForServer();
    QFuture<bool> load();
    QFuture<void> importWaiting();
    bool fail(const QString &text);

    const Options m_options;
    QStringList m_waiting; // packages
    std::unique_ptr<Workspace> m_workspace;
    std::unique_ptr<WorkspaceWindow> m_window;
    std::unique_ptr<Commands> m_commands;
    std::unique_ptr<WorkspaceActions> m_actions;
    bool m_isReady = false, m_isClosing = false;
};

} // namespace Pictora
