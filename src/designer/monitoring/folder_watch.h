#pragma once

#include <QFileSystemWatcher>
#include <QSet>

class QTimer;

namespace GuiLib {

// Tells which of its folders have changed: at once, then at most once a second, however busy they are.
class FolderWatch : public QFileSystemWatcher
{
    Q_OBJECT

public:
    FolderWatch();
    bool watch(const QString &path);     // false: it isn't there, or its share is silent
    void lookAgain(const QString &path); // tells it in a second: files that grow don't change their folder

signals:
    void folderChanged(const QString &path);

private:
    void tell();

    QTimer *m_rest;
    QSet<QString> m_changed;
};

} // namespace GuiLib
