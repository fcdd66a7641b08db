#pragma once

#include "designer/shell/main_window.h"

class QPrinter;

namespace Pictora {

// What the commands of the window do when that is more than one call.
class Commands : public QObject
{
    Q_OBJECT

public:
    Commands(Workspace &workspace, WorkspaceWindow &window);
    ~Commands() override;

    Workspace &workspace;
    WorkspaceWindow &window;

    FlowView *view() const { return workspace.shown.current(); }
    QStringList selected() const; // flows

    QFuture<void> createFlow();
    void print();
    void setUpPage();
    QFuture<void> cleanUp();
    QFuture<void> clearLogs();
    void paste();
    void retry();

private:
    QPrinter &printer();

    std::unique_ptr<QPrinter> m_printer; // made at its first use: systems with many printers take a while
};

} // namespace Pictora
