#pragma once

#include "designer/shell/workspace.h"

#include <QMainWindow>

class QFrame;
class QLabel;
class QMenuBar;
class QToolBar;

namespace Pictora {

class ElementsPane;
class FlowDesignArea;
class FlowPane;

// The window: panes as docks around the canvas, in six arrangements (view modes), each kept as the user left it.
class WorkspaceWindow : public QMainWindow
{
    Q_OBJECT

public:
    enum Mode { Design = 1, Test, Run, Messages, Statistics, Users };
    enum Middle { Nothing, Canvas, UsersPane };

    explicit WorkspaceWindow(Workspace &workspace);
    ~WorkspaceWindow() override;

    void setCommands(QMenuBar *menus, QToolBar *tools);
    void restorePlacement();
    void savePlacement() const;
    void applyMode(int mode, bool reset = false); // 0: the one last used
    static int mode();
    static Middle middle();
    void toggleMiddle(Middle middle);
    void bringToFront();

    FlowDesignArea &canvas() { return *m_canvas; }
    FlowPane &flowPane() { return *m_flowPane; }
    bool isPaneVisible(const QString &name) const;
    QList<QAction *> paneSwitches() const; // one a dock, checkable
    void showState(const QString &text, bool isGood);

signals:
    void panesChanged();
    void closeAsked();

protected:
    void closeEvent(QCloseEvent *event) override;

private:
    QDockWidget *addPane(const QString &name, const QString &title, QWidget *pane);
    QDockWidget *dock(const QString &name) const;
    void setMiddle(Middle middle);
    void arrange(int mode);
    void showTitle();
    void showConnection(bool connected);

    Workspace &m_workspace;
    FlowDesignArea *m_canvas;
    FlowPane *m_flowPane;
    QList<QDockWidget *> m_docks;
    QFrame *m_notice;
    QLabel *m_noticeText, *m_state;
    bool m_isArranging = false;
};

} // namespace Pictora
