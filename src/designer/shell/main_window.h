#pragma once

#include "designer/shell/view_modes.h"

#include <QMainWindow>
#include <QPointer>

class QLabel;

namespace GuiLib {
class DashboardPane;
class MessagePane;
} // namespace GuiLib

namespace Pictora {

class ElementsPane;
class FlowDesignArea;
class FlowPane;
class StatisticsPane;
class UsersPane;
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

    GuiLib::DashboardPane &dashboard() const { return *m_dashboard; }
    UsersPane &usersPane() const { return *m_users; }
    QList<GuiLib::MessagePane *> messagePanes() const { return m_messages; }
    QList<StatisticsPane *> statisticsPanes() const { return m_statistics; }

    bool isOpen(const QString &pane) const;      // "Messages" stands for all three
    QWidget *inHand() const { return m_inHand; } // where the keyboard is, or was before a menu or a dialog took it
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
    QHash<QString, QWidget *> makePanes();
    void addPane(const char *name, QWidget *pane);
    void showMiddle(Middle middle);
    void showTitle();

    Workspace &m_workspace;
    FlowDesignArea *m_canvas;
    ElementsPane *m_elements;
    FlowPane *m_flows;
    GuiLib::DashboardPane *m_dashboard;
    UsersPane *m_users;
    QList<GuiLib::MessagePane *> m_messages;
    QList<StatisticsPane *> m_statistics;
    std::unique_ptr<QObject> m_shownFolders; // connections to the flow shown
    QList<QAction *> m_paneActions;          // by title
    const QMenu *m_paneMenu = nullptr;
    QLabel *m_server;
    QPointer<QWidget> m_inHand;
    bool m_isArranging = false, m_mayClose = false;
    QObject m_whileWhole; // panes close once more while the window is taken apart: nobody may hear that
};

} // namespace Pictora
