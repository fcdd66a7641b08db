#pragma once

#include "designer/monitoring/file_identity.h"

#include <QFileSystemWatcher>
#include <QHash>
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

    void forget(const QString &path);

    // Reports the folder again in a second, since files that grow do not change their folder.
    void lookAgain(const QString &path);

signals:
    void folderChanged(const QString &path);

private:
    void reportChanges();

    // Looks at all folders, so it waits until all are forgotten that go together.
    void removeUnneeded();

    // The folders as they were found. The system says nothing to a folder that is renamed, and another one may take its place;
    // so the folders above are watched, too.
    QHash<QString, FileIdentity> m_folders;

    QTimer *m_throttle;
    QTimer *m_tidying;
    QSet<QString> m_changed;
};

} // namespace GuiLib
