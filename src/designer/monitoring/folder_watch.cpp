/*
 * Collects the changes that the system reports for folders and passes them on through one throttle
 * timer. A change while the timer rests is reported at once and starts it; those that follow wait
 * until it runs out. A run with nothing to report lets the timer rest again.
 */
#include "designer/monitoring/folder_watch.h"

#include "corekit/files/file_handler.h"

#include <QFileInfo>
#include <QTimer>

using ZECore::FileHandler;

namespace GuiLib {

namespace {

QString folderAbove(const QString &path)
{
    return QFileInfo(path).path();
}

} // namespace

FolderWatch::FolderWatch() : m_throttle(new QTimer(this)), m_tidying(new QTimer(this))
{
    m_tidying->setSingleShot(true);
    connect(m_tidying, &QTimer::timeout, this, &FolderWatch::removeUnneeded);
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
    if (!FileHandler::isReachable(path)) {
        forget(path);
        return false;
    }
    const FileIdentity found = identityOf(path);
    // After a change of identity the old watch belongs to another folder, and addPath() would take
    // the path as watched already.
    if (std::exchange(m_folders[path], found) != found)
        removePath(path);
    // A folder that may not be read can't be watched either, and Qt would write a warning at each try.
    const auto add = [this](const QString &folder) { return QFileInfo(folder).isReadable() && addPath(folder); };
    add(folderAbove(path));
    // addPath() also returns false for a folder that is watched already.
    return add(path) || directories().contains(path);
}

void FolderWatch::forget(const QString &path)
{
    m_folders.remove(path);
    m_tidying->start(0);
}

// A forgotten folder stays watched while it is the parent of one that is still needed.
void FolderWatch::removeUnneeded()
{
    QSet<QString> needed;
    for (const QString &folder : m_folders.keys())
        needed << folder << folderAbove(folder);
    for (const QString &folder : directories())
        if (!needed.contains(folder))
            removePath(folder);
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
    // Started before the signals, so a receiver that calls lookAgain() waits for the next round.
    m_throttle->start();
    QSet<QString> changed = std::exchange(m_changed, {});
    for (const auto &[folder, found] : m_folders.asKeyValueRange())
        if (changed.contains(folderAbove(folder)) && FileHandler::answers(folder) && identityOf(folder) != found)
            changed.insert(folder);
    // watch() changes m_folders, so it has to wait until the loop over them is done. An
    // unreachable folder is not passed to it, as it would be forgotten and its return missed.
    for (const QString &path : std::as_const(changed)) {
        // A folder that has taken the place of another one has no watch yet.
        if (m_folders.contains(path) && FileHandler::isReachable(path))
            watch(path);
        emit folderChanged(path);
    }
}

} // namespace GuiLib
