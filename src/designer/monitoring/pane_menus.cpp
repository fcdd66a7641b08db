/*
 * Builds context menus for panes and lets their shortcuts work while no menu is open. A pane gives
 * takeMenuKeys() a function that makes its menu; on one of the named keys the event filter makes
 * such a menu, triggers the enabled entries with that key and discards the menu unseen. So a
 * command and its conditions are written once, in the menu. askForText() stands apart: it opens a
 * dialog and gives the entered text through a future.
 */
#include "designer/monitoring/pane_menus.h"

#include "designer/widgets/dialogs.h"
#include "designer/widgets/fitted_columns.h"
#include "designer/widgets/icons.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLineEdit>
#include <QTreeView>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

QString selectedRowsText(const QTreeView &view)
{
    QStringList lines;
    for (const QModelIndex &row : view.selectionModel()->selectedRows()) {
        // A spanned row has one text across all columns and is copied without a comma. Any other
        // row gets a comma after each visible column, also the last: "a", a hidden "b" and "c"
        // give "a,c,".
        if (view.isFirstColumnSpanned(row.row(), row.parent())) {
            lines << row.data().toString();
            continue;
        }
        QString line;
        for (int column = 0; column < view.header()->count(); ++column)
            if (!view.isColumnHidden(column))
                line += row.siblingAtColumn(column).data().toString() + u',';
        lines << line;
    }
    return lines.join(u'\n');
}

class MenuKeys : public QObject
{
public:
    MenuKeys(QWidget &view, const QList<QKeySequence> &keys, const std::function<PaneMenu *()> &makeMenu)
        : QObject(&view), m_keys(keys), m_makeMenu(makeMenu)
    {
    }

protected:
    bool eventFilter(QObject *, QEvent *event) override
    {
        // Qt first asks with ShortcutOverride whether the widget wants the key. Accepting that
        // keeps a window shortcut on the same key from taking it, and the key then arrives as
        // KeyPress, where the command runs.
        if (event->type() != QEvent::ShortcutOverride && event->type() != QEvent::KeyPress)
            return false;
        const auto *press = static_cast<QKeyEvent *>(event);
        // Keys of the number pad carry a modifier of their own, without which Delete there equals
        // the plain Delete in the list.
        const QKeySequence key(QKeyCombination(press->modifiers() & ~Qt::KeypadModifier, Qt::Key(press->key())));
        // An entry's key works only if it is in this list as well. A listed key whose entry is
        // disabled is still consumed and does nothing.
        if (!m_keys.contains(key))
            return false;
        event->accept();
        if (event->type() == QEvent::KeyPress) {
            // This menu is never shown and so never closes, which means that WA_DeleteOnClose
            // would not free it.
            const std::unique_ptr<PaneMenu> menu(m_makeMenu());
            for (QAction *entry : menu->actions())
                if (entry->isEnabled() && entry->shortcuts().contains(key))
                    entry->trigger();
        }
        return true;
    }

private:
    const QList<QKeySequence> m_keys;
    const std::function<PaneMenu *()> m_makeMenu;
};

} // namespace

PaneMenu::PaneMenu(QWidget *pane) : QMenu(pane)
{
    setAttribute(Qt::WA_DeleteOnClose);
}

QAction *PaneMenu::add(const char *iconName, const QString &text, bool isEnabled, const std::function<void()> &command,
                       const QList<QKeySequence> &keys)
{
    // The pane is the context of the connection, so the command cannot run once the pane is gone.
    QAction *entry = addAction(GuiLib::icon(QLatin1String(iconName)), text, parent(), command);
    entry->setEnabled(isEnabled);
    entry->setShortcuts(keys);
    entry->setShortcutVisibleInContextMenu(true);
    return entry;
}

QAction *PaneMenu::addOption(const QString &text, bool isOn, const std::function<void(bool)> &change)
{
    // This connects triggered(), which only the user's choice sends, so setting the check mark
    // below does not call the change.
    QAction *entry = addAction(text, parent(), change);
    entry->setCheckable(true);
    entry->setChecked(isOn);
    return entry;
}

void PaneMenu::addCopyCommands(QTreeView &view)
{
    const bool hasRow = view.selectionModel()->hasSelection();
    add("", tr("Copy text"), hasRow, [&view] { QGuiApplication::clipboard()->setText(selectedRowsText(view)); });
    // The field is read while the menu is made, but the rows only when their command is chosen.
    const QString field = view.currentIndex().data().toString();
    add("", tr("Copy this field"), hasRow, [field] { QGuiApplication::clipboard()->setText(field); });
}

void PaneMenu::addResetColumns(FittedColumns &columns)
{
    add("columns", tr("Reset column ordering"), true, [&columns] { columns.reset(); });
}

void takeMenuKeys(QWidget &view, const QList<QKeySequence> &keys, const std::function<PaneMenu *()> &makeMenu)
{
    // The filter is a child of the view and keeps its own copies of the keys and the function, so
    // the caller has nothing to hold.
    view.installEventFilter(new MenuKeys(view, keys, makeMenu));
}

QFuture<QString> askForText(QWidget &parent, const QString &title, const QString &label, const QString &initial)
{
    auto *dialog = new DialogFrame(title, label, parent.window());
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    auto *line = new QLineEdit(initial);
    line->setObjectName(u"name"_s);
    line->setAccessibleName(label);
    line->selectAll();
    dialog->content()->addWidget(line);
    // The function returns while the dialog is still open. The handler holds a copy of the answer
    // for that reason, and gives it the text only when the dialog is accepted.
    const Answer<QString> answer;
    QObject::connect(dialog, &QDialog::accepted, dialog, [line, answer] { answer(line->text()); });
    dialog->open();
    return answer.future();
}

} // namespace GuiLib
