/*
 * Turns Shift+F10 into a context menu event of the keyboard kind for the widget that gets the key
 * press, through an event filter on the object given to the constructor.
 */
#include "designer/widgets/menu_key.h"

#include <QApplication>
#include <QContextMenuEvent>
#include <QKeyEvent>
#include <QWidget>

namespace GuiLib {

MenuKey::MenuKey(QObject *application) : QObject(application)
{
    application->installEventFilter(this);
}

bool MenuKey::eventFilter(QObject *object, QEvent *event)
{
    // The same press passes through the window object before it reaches a widget, and the filter
    // waits for the widget.
    if (event->type() != QEvent::KeyPress || !object->isWidgetType())
        return false;
    const auto *key = static_cast<QKeyEvent *>(event);
    if (key->key() != Qt::Key_F10 || key->modifiers() != Qt::ShiftModifier)
        return false;
    auto &widget = static_cast<QWidget &>(*object);
    // Text widgets report their cursor here, so the menu opens beside it.
    const QPoint place = widget.inputMethodQuery(Qt::ImCursorRectangle).toRect().center();
    QContextMenuEvent menu(QContextMenuEvent::Keyboard, place, widget.mapToGlobal(place));
    QApplication::sendEvent(&widget, &menu);
    return true;
}

} // namespace GuiLib
