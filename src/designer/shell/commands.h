#pragma once

#include "designer/shell/main_window.h"
#include "designer/shell/preferences_command.h"
#include "designer/shell/workspace.h"

class QPrinter;

namespace Pictora {

// What the commands of the main window do, beyond a call of one of the rooms.
class Commands : public QObject
{
    Q_OBJECT

public:
    Commands(Workspace &workspace, WorkspaceWindow &window);
    ~Commands() override;

    Workspace &workspace() const { return m_workspace; }
    WorkspaceWindow &window() const { return m_window; }
    FlowView *flow() const { return m_workspace.shown.current(); }
    QStringList selectedFlows() const;

    void setUpPage();
    void print();
    QFuture<void> cleanUp();
    void exportLogs();
    QFuture<void> clearLogs();
    void refreshStatistics();
    QFuture<void> resetStatistics();

    void paste();
    void selectAll();
    void holdOrRelease();
    void retry();

    void showPreferences() { m_preferences.run(); }

    QFuture<void> createFlow();
    void showFullSize();

private:
    QPrinter &printer();

    Workspace &m_workspace;
    WorkspaceWindow &m_window;
    PreferencesCommand m_preferences;

    // Made on first use, because asking the print system is slow.
    std::unique_ptr<QPrinter> m_printer;
};

} // namespace Pictora
