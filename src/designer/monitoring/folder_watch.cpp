#include "designer/monitoring/folder_watch.h"

#include "corekit/files/file_handler.h"

#include <QTimer>

namespace GuiLib {

FolderWatch::FolderWatch() : m_throttle(new QTimer(this))
{
    m_throttle->setSingleShot(true);
    m_throttle->setInterval(std::chrono::seconds(1));
    connect(m_throttle, &QTimer::timeout, this, &FolderWatch::reportChanges);
    connect(this, &QFileSystemWatcher::directoryChanged, this, [this](const QString &path) {
        m_changed.insert(path);
        if (!m_throttle->isActive())
            reportChanges();
    });
}

bool FolderWatch::watch(const QString &path)
{
    if (ZECore::FileHandler::isReachable(path))
        return directories().contains(path) || addPath(path);
    // A folder that comes back has another inode, and needs a new watch.
    removePath(path);
    return false;
}

void FolderWatch::lookAgain(const QString &path)
{
    m_changed.insert(path);
    if (!m_throttle->isActive())
        m_throttle->start();
}

void FolderWatch::reportChanges()
{
    if (m_changed.isEmpty())
        return;
    m_throttle->start();
    for (const QString &path : std::exchange(m_changed, {}))
        emit folderChanged(path);
}

} // namespace GuiLib
