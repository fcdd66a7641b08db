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

    // False when the folder is not there, or its share does not answer.
    bool watch(const QString &path);

    // Reports the folder again in a second, since files that grow do not change their folder.
    void lookAgain(const QString &path);

signals:
    void folderChanged(const QString &path);

private:
    void reportChanges();

    QTimer *m_throttle;
    QSet<QString> m_changed;
};

} // namespace GuiLib
