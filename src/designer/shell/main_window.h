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

    // The messages pane that was used last, else the first one in sight.
    GuiLib::MessagePane &messagesInHand() const;

    GuiLib::DashboardPane &dashboard() const { return *m_dashboard; }
    UsersPane &usersPane() const { return *m_users; }
    QList<GuiLib::MessagePane *> messagePanes() const { return m_messages; }
    QList<StatisticsPane *> statisticsPanes() const { return m_statistics; }

    // "Messages" stands for any of the three message panes.
    bool isOpen(const QString &pane) const;

    // The widget that has the keyboard focus, or had it before a menu or a dialog took it.
    QWidget *inHand() const { return m_inHand; }

    QList<QAction *> paneActions() const { return m_paneActions; }

    // Arranges the panes as the user left them in that mode.
    void setViewMode(int mode);

    void resetView();
    void toggleMiddle(Middle middle);

    void restorePlacement();

    // Stores the window's geometry and the arrangement of the panes.
    void savePlacement() const;

    void bringToFront();
    void closeForGood();

    // Shows the server's state beside the menus.
    void showServer(const QString &state, bool isWell);

    void setPaneMenu(const QMenu *menu) { m_paneMenu = menu; }

    // The context menu of tool bars and of the titles of panes.
    QMenu *createPopupMenu() override;

signals:
    // The user wants to close the window. It stays open until closeForGood() is called.
    void closeWanted();

    // A pane was opened or closed, or the view mode has changed.
    void panesChanged();

protected:
    void showEvent(QShowEvent *event) override;
    void closeEvent(QCloseEvent *event) override;
    bool focusNextPrevChild(bool next) override;

private:
    QHash<QString, QWidget *> makePanes();
    void addPane(const char *name, QWidget *pane);
    void focusFirstField();
    bool canArrange();
    void showMiddle(Middle middle);
    void makeRoomForMiddle();
    void showTitle();

    Workspace &m_workspace;
    FlowDesignArea *m_canvas;
    ElementsPane *m_elements;
    FlowPane *m_flows;
    GuiLib::DashboardPane *m_dashboard;
    UsersPane *m_users;
    QList<GuiLib::MessagePane *> m_messages;
    QList<StatisticsPane *> m_statistics;

    // The context of the signal connections to the flow that is shown.
    std::unique_ptr<QObject> m_shownFolders;

    // Sorted by title.
    QList<QAction *> m_paneActions;

    const QMenu *m_paneMenu = nullptr;
    QLabel *m_server;
    QPointer<QWidget> m_inHand;
    bool m_isArranging = false;
    bool m_mayClose = false;

    // The context of connections that must end before the window's children are destroyed, since panes signal then.
    QObject m_whileWhole;
};

} // namespace Pictora
