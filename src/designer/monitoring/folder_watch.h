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

signals:
    void folderChanged(const QString &path);

private:
    void tell();

    QTimer *m_rest;
    QSet<QString> m_changed;
};

} // namespace GuiLib
