#pragma once

#include "designer/shell/view_modes.h"

#include <QMainWindow>

class QLabel;

namespace Pictora {

class ElementsPane;
class FlowDesignArea;
class FlowPane;
struct Workspace;

// The canvas, the users or nothing in the middle, and panes around it. What is in the middle lives as long as the window.
class WorkspaceWindow : public QMainWindow
{
    Q_OBJECT

public:
    explicit WorkspaceWindow(Workspace &workspace);

    FlowDesignArea &canvas() const { return *m_canvas; }
    FlowPane &flowPane() const { return *m_flows; }
    ElementsPane &elementsPane() const { return *m_elements; }

    bool isOpen(const QString &pane) const; // "Messages" stands for all three; false for one that is still to be built
    bool hasPanesFor(int mode) const;       // else there would be an empty window
    QList<QAction *> paneActions() const { return m_paneActions; }

    void setViewMode(int mode); // as the user left it
    void resetView();
    void toggleMiddle(Middle middle);

    void restorePlacement();
    void savePlacement() const; // and the arrangement of the panes
    void bringToFront();
    void closeForGood();
    void showServer(const QString &state, bool isWell); // beside the menus
    void setPaneMenu(const QMenu *menu) { m_paneMenu = menu; }
    QMenu *createPopupMenu() override; // on tool bars and titles of panes

signals:
    void closeWanted();  // by the user; closeForGood follows, or nothing
    void panesChanged(); // opened, closed, or another view mode

protected:
    void closeEvent(QCloseEvent *event) override;

private:
    void addPane(const char *name, QWidget *pane);
    void showMiddle(Middle middle);
    void showTitle();

    Workspace &m_workspace;
    FlowDesignArea *m_canvas;
    ElementsPane *m_elements;
    FlowPane *m_flows;
    QList<QAction *> m_paneActions; // by title
    const QMenu *m_paneMenu = nullptr;
    QLabel *m_server;
    bool m_isArranging = false, m_mayClose = false;
};

} // namespace Pictora
