#include "designer/monitoring/folder_watch.h"

#include "corekit/files/file_handler.h"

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

bool FolderWatch::watch(const QString &path)
{
    if (ZECore::FileHandler::isReachable(path))
        return directories().contains(path) || addPath(path);
    removePath(path); // when it comes back it is another folder
    return false;
}

void FolderWatch::lookAgain(const QString &path)
{
    m_changed.insert(path);
    if (!m_rest->isActive())
        m_rest->start();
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
