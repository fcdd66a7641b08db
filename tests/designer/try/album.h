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

    // Its context menu there.
    void takeMenu(QWidget &widget, QPoint at, const QString &name);

    // What it says to a resting pointer.
    void takeToolTip(QWidget &widget, QPoint at, const QString &name);

    // And closes it.
    void takeOpenMenu(const QString &name);

    // All that are open; dismisses them.
    void takeDialogs(const QString &name);

private:
    const QString m_folder;
    QString m_suffix;
};
