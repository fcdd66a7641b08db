#pragma once

#include "designer/shell/commands.h"

#include <QActionGroup>
#include <QHash>

#include <span>

class QToolBar;

namespace Pictora {

struct ActionRow;

// What decides whether commands are enabled. It is computed once for all of them.
struct Situation
{
    bool connected = false;
    bool processing = false;
    bool canvasOpen = false;
    bool canvasFocused = false;
    bool flowsOpen = false;
    bool messagesOpen = false;
    bool statisticsOpen = false;
    bool usersOpen = false;
    bool dashboardOpen = false;

    // The state of the flows pane. A group counts as a row.
    bool placeForNew = false;
    bool flowRowSelected = false;
    bool searchesFlows = false;

    bool anyFlow = false;
    bool anyRunning = false;

    // The flow when exactly one is shown.
    const FlowView *view = nullptr;

    // The number of selected elements or connections.
    qsizetype selected = 0;

    bool areElements = false;
    bool canHold = false;
    bool canRetry = false;
    bool canPaste = false;
    bool scrolls = false;
    bool isTile = false;

    // The flows that are selected in the flows pane.
    QList<const FlowView *> flows;

    bool isEditable() const { return canvasOpen && view && view->isEditable(); }
};

// The commands of the main window, in menus, tool bars and the panes' context menus: one table says what there is, where it
// stands, when it can be chosen and what it does. Every change in the workspace brings them up to date.
class WorkspaceActions : public QObject
{
    Q_OBJECT

public:
    WorkspaceActions(Workspace &workspace, WorkspaceWindow &window);

    Commands &commands() { return m_commands; }
    QAction *action(const QString &name) const { return m_actions.value(name); }

    // Schedules one update for the end of this turn of the event loop.
    void updateActions();

private:
    // The table of all commands, in the order of the menus.
    static std::span<const ActionRow> rows();

    void makeActions();
    void makeToolBar();
    void showTools(const Situation &now);
    QMenu *makeSubmenu(const QString &name);
    QMenu *makeTilesMenu(const char *title, const QString &key, int standard, const QList<int> &numbers);
    QMenu *makePaneMenu();
    void giveToPanes();
    void watch();
    void watchFlow();

    Situation situation() const;
    void update();
    void explainSearch(const Situation &now);
    void updateUndoTexts(const Situation &now);
    void updateViewActions();

    Workspace &m_workspace;
    WorkspaceWindow &m_window;
    Commands m_commands;
    QHash<QString, QAction *> m_actions;
    QToolBar *m_toolBar = nullptr;

    // The names of the tool groups that the tool bar shows.
    QStringList m_tools;

    QActionGroup m_viewModes;
    QPointer<FlowView> m_watched;
    bool m_isWaiting = false;
};

} // namespace Pictora
