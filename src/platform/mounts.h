// The kernel's table of mounts. No file system is asked, so nothing here waits for a share that hangs. Any thread.
#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>

namespace platform {

struct Mount
{
    QString point;

    // True for a disk of this machine, where every call returns and time stamps follow our clock.
    bool isLocal = false;

    // True when the same folder lies there without the mount. The service manager mounts folders so to confine a service.
    bool showsOwnPlace = false;

    // The kernel's number. Whatever is mounted on the same point later has another one.
    QByteArray id;

    // For what is counted by mount: calls to a file server that is gone for good may never end, and must not count for the share
    // that is mounted in its place.
    QString name() const;
};

// Recent: the table may be a tenth of a second old, which saves a system call under a lock.
enum class MountsAsOf { Now, Recent };

// The mount that holds the absolute path, going by its text: links are not followed.
Mount mountOf(const QString &path, MountsAsOf);

// True when something is mounted exactly there now.
bool isMountPoint(const QString &path);

// Where something is mounted below the folder now.
QStringList mountPointsBelow(const QString &folder);

// True when the path is the folder itself or lies below it. Nothing lies in an empty path.
bool isWithin(const QString &path, const QString &folder);

} // namespace platform
