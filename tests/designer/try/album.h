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
    void takeMenu(QWidget &widget, QPoint at, const QString &name);    // its context menu there
    void takeToolTip(QWidget &widget, QPoint at, const QString &name); // what it says to a resting pointer
    void takeOpenMenu(const QString &name);                            // and closes it
    void takeDialogs(const QString &name);                             // all that are open; dismisses them

private:
    const QString m_folder;
    QString m_suffix;
};
