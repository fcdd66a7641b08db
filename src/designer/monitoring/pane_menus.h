#pragma once

#include <QFuture>
#include <QKeySequence>
#include <QMenu>

#include <functional>

class QTreeView;

// What the context menus and keys of several panes share.
namespace GuiLib {

class FittedColumns;

// A context menu that deletes itself when it closes.
class PaneMenu : public QMenu
{
    Q_OBJECT

public:
    explicit PaneMenu(QWidget *pane);

    // The command runs only while the pane lives. The icon's name may be empty.
    QAction *add(const char *icon, const QString &text, bool isEnabled, const std::function<void()> &command,
                 const QList<QKeySequence> &keys = {});

    QAction *addOption(const QString &text, bool isOn, const std::function<void(bool)> &change);

    // "Copy text" gives a line for each selected row, each shown field followed by a comma; a heading gives its title.
    // "Copy this field" gives the current cell.
    void addCopyCommands(QTreeView &view);

    // "Reset column ordering", which also brings back the usual widths.
    void addResetColumns(FittedColumns &columns);
};

// While the view has the keyboard, these keys run the entries of its menu that show them, and never the window's commands.
void takeMenuKeys(QWidget &view, const QList<QKeySequence> &keys, const std::function<PaneMenu *()> &makeMenu);

// Asks for one line of text. The future is cancelled when the user dismisses the dialog.
QFuture<QString> askForText(QWidget &parent, const QString &title, const QString &label, const QString &initial = {});

} // namespace GuiLib
