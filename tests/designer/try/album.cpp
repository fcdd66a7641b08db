/*
 * Takes pictures of widgets, menus, tool tips and dialogs and stores them as PNG files. The
 * functions let events run for a moment, grab the window and end in save(); menus, tips and
 * dialogs are also dismissed, so that the next picture starts without them. A picture that cannot
 * be saved, or a menu or tip that does not appear, gives a line of output and the run goes on.
 */
#include "designer/try/album.h"

#include <QApplication>
#include <QContextMenuEvent>
#include <QDialog>
#include <QHelpEvent>
#include <QTest>
#include <QToolTip>

using namespace Qt::StringLiterals;

void Album::save(const QPixmap &picture, const QString &name)
{
    // Folder "out", name "menu" and suffix "-dark" give out/menu-dark.png. The folder has to
    // exist, as QPixmap::save() makes none.
    const QString path = u"%1/%2%3.png"_s.arg(m_folder, name, m_suffix);
    if (picture.isNull() || !picture.save(path))
        std::printf("No picture: %s\n", qPrintable(path));
}

void Album::take(QWidget &widget, const QString &name)
{
    QTest::qWait(60);
    save(widget.grab(), name);
}

void Album::takeOpenMenu(const QString &name)
{
    QTest::qWait(60);
    QWidget *menu = QApplication::activePopupWidget();
    if (!menu)
        return void(std::printf("No menu: %s\n", qPrintable(name)));
    take(*menu, name);
    menu->close();
    QTest::qWait(5);
}

void Album::takeMenu(QWidget &widget, QPoint at, const QString &name)
{
    QTest::mouseClick(&widget, Qt::LeftButton, {}, at);
    QContextMenuEvent event(QContextMenuEvent::Mouse, at, widget.mapToGlobal(at));
    // sendEvent() returns when the handler does, so the menu has to be opened with popup(): exec()
    // would hold this call until the menu closed.
    QApplication::sendEvent(&widget, &event);
    takeOpenMenu(name);
}

void Album::takeToolTip(QWidget &widget, QPoint at, const QString &name)
{
    QHelpEvent event(QEvent::ToolTip, at, widget.mapToGlobal(at));
    QApplication::sendEvent(&widget, &event);
    QTest::qWait(60);
    for (QWidget *window : QApplication::topLevelWidgets())
        if (window->inherits("QTipLabel") && window->isVisible()) {
            take(*window, name);
            QToolTip::hideText();
            // It stays for a moment, and must not be taken for the next one.
            return void(QTest::qWaitFor([] { return !QToolTip::isVisible(); }));
        }
    std::printf("No tool tip: %s\n", qPrintable(name));
}

void Album::takeDialogs(const QString &name)
{
    QTest::qWait(60);
    for (QWidget *window : QApplication::topLevelWidgets())
        if (auto *dialog = qobject_cast<QDialog *>(window); dialog && dialog->isVisible()) {
            take(*dialog, name);
            dialog->reject();
        }
    QTest::qWait(5);
}
