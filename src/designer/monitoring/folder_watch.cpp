#include "designer/monitoring/folder_watch.h"

#include <QTimer>

namespace GuiLib {

FolderWatch::FolderWatch() : m_rest(new QTimer(this))
{
    m_rest->setSingleShot(true);
    m_rest->setInterval(1000);
    connect(m_rest, &QTimer::timeout, this, &FolderWatch::tell);
    connect(this, &QFileSystemWatcher::directoryChanged, this, [this](const QString &path) {
        m_changed.insert(path);
        if (!m_rest->isActive())
            tell();
    });
}

void FolderWatch::tell()
{
    if (m_changed.isEmpty())
        return;
    m_rest->start();
    for (const QString &path : std::exchange(m_changed, {}))
        emit folderChanged(path);
}

} // namespace GuiLib
