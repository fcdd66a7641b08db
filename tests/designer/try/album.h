#pragma once

#include <QPixmap>
#include <QPoint>
#include <QString>

class QWidget;

// The folder for the pictures.
class Album
{
public:
    explicit Album(const QString &folder) : m_folder(folder) {}

    void setSuffix(const QString &suffix) { m_suffix = suffix; }
    void save(const QPixmap &picture, const QString &name);
    void take(QWidget &widget, const QString &name);

    // Photographs the widget's context menu at that point.
    void takeMenu(QWidget &widget, QPoint at, const QString &name);

    // Photographs the widget's tool tip at that point.
    void takeToolTip(QWidget &widget, QPoint at, const QString &name);

    // Photographs the open menu and closes it.
    void takeOpenMenu(const QString &name);

    // Photographs all open dialogs and dismisses them.
    void takeDialogs(const QString &name);

private:
    const QString m_folder;
    QString m_suffix;
};
