#pragma once

#include "support/printers.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QApplication>
#include <QComboBox>
#include <QContextMenuEvent>
#include <QDialog>
#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QTest>

// What a user does in dialogs and panes. Widgets are found by their object names, buttons and rows by their texts.
namespace user {

// The dialog that has the keyboard, once there is one other than `notThis`.
inline QDialog *frontDialog(const QWidget *notThis = nullptr)
{
    const auto front = [] { return qobject_cast<QDialog *>(QApplication::activeModalWidget()); };
    if (!waitFor([&] { return front() && front() != notThis; }))
        throw std::runtime_error("No dialog has opened");
    return front();
}

// The last visible widget of that name.
template<class Widget>
Widget &shown(const QWidget &window, const char *name)
{
    QCoreApplication::processEvents();
    const QList<Widget *> all = window.findChildren<Widget *>(QLatin1String(name));
    const auto found =
        std::find_if(all.rbegin(), all.rend(), [&window](const Widget *each) { return each->isVisibleTo(&window); });
    if (found == all.rend())
        throw std::runtime_error(std::string("Not shown: ") + name);
    return **found;
}

inline QAbstractButton &button(const QWidget &window, const QString &text)
{
    QCoreApplication::processEvents();
    for (auto *each : window.findChildren<QAbstractButton *>())
        if (each->text().remove(u'&') == text && each->isVisibleTo(&window))
            return *each;
    throw std::runtime_error("No button: " + text.toStdString());
}

inline void press(const QWidget &window, const QString &text)
{
    button(window, text).click();
}

inline void type(const QWidget &window, const char *name, const QString &text)
{
    shown<QLineEdit>(window, name).setText(text);
}

inline void pick(const QWidget &window, const char *name, const QString &text)
{
    auto &box = shown<QComboBox>(window, name);
    ASSERT_GE(box.findText(text), 0) << text;
    box.setCurrentText(text);
}

// Clicks the first row, at any depth, whose text begins so.
inline void clickRow(const QWidget &window, const char *name, const QString &text)
{
    auto &view = *window.findChild<QAbstractItemView *>(QLatin1String(name));
    QModelIndexList found;
    ASSERT_TRUE(waitFor([&] {
        if (const QAbstractItemModel *rows = view.model(); rows && view.isVisible())
            found = rows->match(rows->index(0, 0), Qt::DisplayRole, text, 1, Qt::MatchStartsWith | Qt::MatchRecursive);
        return !found.isEmpty();
    })) << text;
    view.scrollTo(found.first());
    const QRect place = view.visualRect(found.first()).intersected(view.viewport()->rect());
    QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, place.center());
}

// The text of the label. Empty while it is hidden.
inline QString textOf(const QWidget &window, const char *name)
{
    const QLabel *label = window.findChild<QLabel *>(QLatin1String(name));
    return label && label->isVisibleTo(&window) ? label->text() : QString();
}

inline bool canPressOk(const QWidget &dialog)
{
    return dialog.findChild<QDialogButtonBox *>({}, Qt::FindDirectChildrenOnly)->button(QDialogButtonBox::Ok)->isEnabled();
}

// Chooses the entry of the menu that is open, also from a submenu. False when there is none or it is disabled.
inline bool chooseEntry(const QString &text)
{
    auto *menu = qobject_cast<QMenu *>(QApplication::activePopupWidget());
    if (!menu)
        return false;
    menu->close();
    for (QAction *entry : menu->findChildren<QAction *>()) {
        if (entry->text().remove(u'&') == text && entry->isEnabled()) {
            entry->trigger();
            return true;
        }
    }
    return false;
}

// The same in the context menu, which is opened for it.
inline bool chooseFromMenu(QWidget &widget, const QString &text, QPoint place = {5, 5})
{
    QContextMenuEvent event(QContextMenuEvent::Mouse, place, widget.mapToGlobal(place));
    QApplication::sendEvent(&widget, &event);
    return chooseEntry(text);
}

} // namespace user
