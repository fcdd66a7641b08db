#pragma once

#include "designer/shell/commands.h"

#include <QActionGroup>
#include <QHash>

class QToolBar;

namespace Pictora {

struct Situation // worked out once for all commands
{
    bool connected = false, processing = false;
    bool canvasOpen = false, canvasFocused = false, flowsOpen = false, messagesOpen = false, statisticsOpen = false,
         usersOpen = false, dashboardOpen = false;
    bool placeForNew = false, flowRowSelected = false, searchesFlows = false; // in the flows pane; a group counts
    bool anyFlow = false, anyRunning = false;

    const FlowView *view = nullptr; // the only flow shown
    qsizetype selected = 0;         // elements or connections
    bool areElements = false, canHold = false, canRetry = false, canPaste = false;
    bool scrolls = false, isTile = false;

    QList<const FlowView *> flows; // selected in the flows pane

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
    void updateActions(); // once, at the end of this turn of the event loop

private:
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
    void updateUndoTexts(const Situation &now);
    void updateViewActions();

    Workspace &m_workspace;
    WorkspaceWindow &m_window;
    Commands m_commands;
    QHash<QString, QAction *> m_actions;
    QToolBar *m_toolBar = nullptr;
    QStringList m_tools; // the groups that it shows
    QActionGroup m_viewModes;
    QPointer<FlowView> m_watched;
    bool m_isWaiting = false;
};

} // namespace Pictora
