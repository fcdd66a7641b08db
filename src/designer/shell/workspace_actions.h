#pragma once

#include "designer/shell/commands.h"

#include <QMap>

class QMenu;
class QMenuBar;
class QToolBar;

namespace Pictora {

// All commands of the window: menus, tool bar, and what can be done when. Tables in the source say it all.
class WorkspaceActions : public QObject
{
    Q_OBJECT

public:
    explicit WorkspaceActions(Commands &commands);

    QAction *action(const QString &name) const; // also the submenus: "markerMenu"
    void updateActions();                       // asks for one pass at the end of this turn of the event loop

private:
    QMenuBar *makeMenus();
    QToolBar *makeToolBar();
    void fill(QMenu &menu, const char *names);
    QMenu *makeSubmenu(const QString &name, QWidget *parent);
    QMenu *makeNumbers(const QString &name, const QString &title, const QString &key, int usual, const QList<int> &numbers,
                       QWidget *parent);
    void watchView();
    void refresh();

    Commands &m_commands;
    QMap<QString, QAction *> m_actions;
    std::unique_ptr<QObject> m_view; // connections to the flow shown
    bool m_isDue = false;
};

} // namespace Pictora
