#pragma once

#include <QString>

// Gives the calling thread, and the programs that it starts, mounts of their own that the machine never sees.
// False for a user who may not mount; the test is then skipped.
[[nodiscard]] bool enterMountNamespace();

// A file system of a test's own. It needs enterMountNamespace(), and is unmounted when it goes.
class ScratchVolume
{
public:
    // An ext4 file system on a loop device, whose image lies beside the mount point. As on some shares, a listing tells only
    // names.
    static ScratchVolume disk(const QString &mountPoint);

    // A folder that is mounted somewhere else, as a share is: its content outlives the mount.
    static ScratchVolume share(const QString &mountPoint);

    // A memory disk with these mount options, such as "size=1m".
    static ScratchVolume memory(const QString &mountPoint, const QString &options);

    ~ScratchVolume();
    ScratchVolume(const ScratchVolume &) = delete;

    QString path(const QString &name = {}) const;

    // False when this machine can't do it, such as one without loop devices.
    [[nodiscard]] bool mount();
    void unmount();

    // From now on nothing reaches the image: what the file system had only in memory is lost.
    void cutPower();

    // Makes it write all that it has in memory.
    void flush();

    // While it is frozen, whoever writes there waits.
    void setFrozen(bool frozen);

private:
    ScratchVolume(const QString &mountPoint, const QStringList &mountArguments);

    const QString m_point;
    const QStringList m_arguments;
    bool m_isMounted = false;
};
