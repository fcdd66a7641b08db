/*
 * Answers questions about mounts from /proc/self/mountinfo, comparing paths as text. One
 * MountTable serves all threads under a lock, and each thread keeps its own copy of the list,
 * which mountsAsOf() renews when it is too old for the question. The public functions search that
 * copy, with isWithin() to tell whether a path belongs to a folder.
 */
#include "platform/mounts.h"

#include <QFile>
#include <QList>

#include <algorithm>
#include <chrono>
#include <fcntl.h>
#include <mutex>
#include <poll.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

namespace platform {

namespace {

// Positions of the blank-separated fields at the start of a line.
enum MountField { MountId, ParentId, Device, RootOnDevice, MountPoint };

struct MountLine
{
    Mount mount;
    QByteArray parent;
    QByteArray device;
    QString root;
};

// The kernel writes blanks, line breaks and backslashes as three octal digits behind a backslash.
QString unescapedPath(QByteArray field)
{
    // The backslash comes last. A folder really named "a\040" is written "a\134040"; with the
    // backslash first, the result would be taken for an escaped blank.
    return QFile::decodeName(field.replace("\\040", " ").replace("\\011", "\t").replace("\\012", "\n").replace("\\134", "\\"));
}

MountLine parseMountLine(const QByteArray &line)
{
    static const QList<QByteArray> localTypes{"ext2",  "ext3",    "ext4", "xfs",   "btrfs", "f2fs",   "zfs",
                                              "tmpfs", "overlay", "vfat", "exfat", "ntfs3", "hfsplus"};
    const QByteArray separator = " - ";
    // The type is looked up behind the separator because the number of optional fields before it
    // varies.
    const QByteArray type = line.mid(line.indexOf(separator) + separator.size()).split(' ').first();
    const QList<QByteArray> fields = line.split(' ');
    return {.mount = {.point = unescapedPath(fields.value(MountPoint)),
                      .isLocal = localTypes.contains(type),
                      .id = fields.value(MountId)},
            .parent = fields.value(ParentId),
            .device = fields.value(Device),
            .root = unescapedPath(fields.value(RootOnDevice))};
}

bool showsOwnPlace(const MountLine &line, const MountLine &parent)
{
    // With the parent's root "/vol" mounted on "/data", a mount on "/data/a" has the way "/a" and
    // shows its own place if its root is "/vol/a". A parent on "/" keeps its slash out of the cut,
    // so the way still begins with one.
    const QString way = line.mount.point.mid(parent.mount.point == u"/"_s ? 0 : parent.mount.point.size());
    return line.device == parent.device && line.root == (parent.root == u"/"_s ? QString() : parent.root) + way;
}

// Read again whenever the kernel signals a change, so an answer is never older than the question.
class MountTable
{
public:
    QList<Mount> mounts()
    {
        const std::lock_guard lock(m_mutex);
        pollfd change{m_file, POLLPRI, 0};
        // Doesn't wait. The poll comes before the reading, so a change that happens meanwhile is
        // signalled at the next call. The first call finds the list empty and reads in any case.
        if (::poll(&change, 1, 0) != 0 || m_mounts.isEmpty())
            read();
        return m_mounts;
    }

private:
    void read()
    {
        QByteArray text;
        char piece[16384];
        ::lseek(m_file, 0, SEEK_SET);
        for (ssize_t size = 0; (size = ::read(m_file, piece, sizeof piece)) > 0;)
            text.append(piece, size);
        QList<MountLine> lines;
        for (const QByteArray &line : text.split('\n')) {
            if (!line.isEmpty())
                lines << parseMountLine(line);
        }
        m_mounts.clear();
        // Parents are found by id, wherever their line stands, so all lines are parsed before this
        // loop. A mount whose parent isn't in the table doesn't count as showing its own place.
        for (MountLine &line : lines) {
            const auto parent = std::ranges::find(lines, line.parent, [](const MountLine &other) { return other.mount.id; });
            line.mount.showsOwnPlace = parent != lines.end() && showsOwnPlace(line, *parent);
            m_mounts << line.mount;
        }
    }

    std::mutex m_mutex;
    // Stays open, since the kernel signals changes relative to what this open file has seen.
    const int m_file = ::open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC);
    QList<Mount> m_mounts;
};

const QList<Mount> &mountsAsOf(MountsAsOf age)
{
    using Clock = std::chrono::steady_clock;
    constexpr auto recentFor = std::chrono::milliseconds(100);
    // Never destroyed: a thread that hangs in a share may outlive main().
    static MountTable *const table = new MountTable;
    // One list for each thread, so the reference returned needs no lock. It holds until the same
    // thread asks again.
    thread_local QList<Mount> mounts;
    thread_local Clock::time_point readAt;
    if (age == MountsAsOf::Now || mounts.isEmpty() || Clock::now() - readAt > recentFor) {
        mounts = table->mounts();
        readAt = Clock::now();
    }
    return mounts;
}

} // namespace

QString Mount::name() const
{
    return u"%1 (mount %2)"_s.arg(point, QString::fromLatin1(id));
}

// For "/srv/data/x" with mounts on "/", "/srv" and "/srv/data", the lengths 1, 4 and 9 make the
// last one win.
Mount mountOf(const QString &path, MountsAsOf age)
{
    const Mount *innermost = nullptr;
    for (const Mount &mount : mountsAsOf(age)) {
        // Of two mounts on one point, the later one hides the earlier.
        if ((!innermost || mount.point.size() >= innermost->point.size()) && isWithin(path, mount.point))
            innermost = &mount;
    }
    // In a chroot the table may lack the root.
    return innermost ? *innermost : Mount{u"/"_s, true};
}

bool isMountPoint(const QString &path)
{
    return std::ranges::any_of(mountsAsOf(MountsAsOf::Now), [&](const Mount &mount) { return mount.point == path; });
}

QStringList mountPointsBelow(const QString &folder)
{
    QStringList points;
    for (const Mount &mount : mountsAsOf(MountsAsOf::Now)) {
        // The folder itself is left out, even if it is a mount point.
        if (mount.point != folder && isWithin(mount.point, folder))
            points << mount.point;
    }
    return points;
}

bool isWithin(const QString &path, const QString &folder)
{
    if (folder.isEmpty() || !path.startsWith(folder))
        return false;
    // The character after the folder's name decides: "/srv/database" begins with "/srv/data", but
    // goes on with "b" instead of a slash. A folder such as "/" brings its slash along.
    return path.size() == folder.size() || folder.endsWith(u'/') || path[folder.size()] == u'/';
}

} // namespace platform
