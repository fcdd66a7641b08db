/*
 * Mounts file systems for tests by way of the mount program and controls them with calls on their
 * root folder. The three factories only prepare the arguments and the folder; nothing is mounted
 * before mount() succeeds. The destructor unmounts, and what else a test does to the volume needs
 * it to be mounted.
 */
#include "server/support/scratch_volume.h"

#include "support/files.h"

#include <QDir>
#include <QProcess>

#include <fcntl.h>
#include <linux/fs.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

bool enterMountNamespace()
{
    // A new namespace starts with the propagation of the old one, so without MS_PRIVATE later
    // mounts could still show up outside.
    return ::unshare(CLONE_NEWNS) == 0 && ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
}

ScratchVolume ScratchVolume::disk(const QString &mountPoint)
{
    const QString image = mountPoint + u".img"_s;
    writeFile(image, {});
    // The file is empty until mkfs.ext4 gives it its 4 GB, which take up little of the disk until
    // they are written.
    QProcess::execute(u"/sbin/mkfs.ext4"_s, {u"-q"_s, u"-N"_s, u"60000"_s, u"-O"_s, u"^filetype"_s, image, u"4G"_s});
    return ScratchVolume(mountPoint, {u"-o"_s, u"loop"_s, image});
}

ScratchVolume ScratchVolume::share(const QString &mountPoint)
{
    const QString content = mountPoint + u".content"_s;
    QDir().mkpath(content);
    return ScratchVolume(mountPoint, {u"--bind"_s, content});
}

ScratchVolume ScratchVolume::memory(const QString &mountPoint, const QString &options)
{
    return ScratchVolume(mountPoint, {u"-t"_s, u"tmpfs"_s, u"-o"_s, options, u"tmpfs"_s});
}

ScratchVolume::ScratchVolume(const QString &mountPoint, const QStringList &mountArguments)
    : m_point(mountPoint), m_arguments(mountArguments)
{
    QDir().mkpath(m_point);
}

ScratchVolume::~ScratchVolume()
{
    unmount();
}

QString ScratchVolume::path(const QString &name) const
{
    return name.isEmpty() ? m_point : m_point + u'/' + name;
}

bool ScratchVolume::mount()
{
    // A second call while it is mounted does nothing and gives true, so that no mount is stacked
    // on the first.
    m_isMounted = m_isMounted || QProcess::execute(u"mount"_s, m_arguments + QStringList{m_point}) == 0;
    return m_isMounted;
}

void ScratchVolume::unmount()
{
    // The flag is cleared first, so the destructor may follow an explicit unmount(). MNT_DETACH
    // lets go of the mount point even while files on it are open.
    if (std::exchange(m_isMounted, false))
        ::umount2(QFile::encodeName(m_point), MNT_DETACH);
}

void ScratchVolume::cutPower()
{
    constexpr unsigned long shutDown = _IOR('X', 125, quint32);
    quint32 withoutFlushingTheLog = 2;
    const int root = ::open(QFile::encodeName(m_point), O_RDONLY | O_CLOEXEC);
    // Ending the program is meant: a test that went on without the cut would pass without having
    // tested anything.
    if (::ioctl(root, shutDown, &withoutFlushingTheLog) != 0)
        qFatal("The power of %s can't be cut", qPrintable(m_point));
    ::close(root);
}

void ScratchVolume::setFrozen(bool frozen)
{
    const int root = ::open(QFile::encodeName(m_point), O_RDONLY | O_CLOEXEC);
    if (::ioctl(root, frozen ? FIFREEZE : FITHAW, 0) != 0)
        qFatal("%s can't be frozen or thawed", qPrintable(m_point));
    ::close(root);
}

void ScratchVolume::flush()
{
    const int root = ::open(QFile::encodeName(m_point), O_RDONLY | O_CLOEXEC);
    ::syncfs(root);
    ::close(root);
}
