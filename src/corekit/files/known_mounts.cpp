#include "corekit/files/known_mounts.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/path_text.h"
#include "corekit/log/log_interface.h"
#include "corekit/xml/xml_node.h"
#include "platform/files.h"
#include "platform/folder_handle.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QHash>
#include <QSet>

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <mutex>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr auto notAShare = "Not a share"_L1;

// They may lead to links, perhaps in a ring. The kernel gives up after as many.
constexpr int mostLinks = 40;

struct KnownMount
{
    // The mount point itself, or a folder that leads onto the mount through a link.
    QString folder;
    QString point;

    bool isLink() const { return folder != point; }
    bool operator==(const KnownMount &) const = default;
};

class KnownMountList
{
public:
    void open(const QString &file)
    {
        const std::optional<XmlNode> list = file.isEmpty() ? std::nullopt : XmlNode::load(file);
        const std::lock_guard lock(m_mutex);
        m_file = file;
        m_mounts.clear();
        m_reported.clear();
        for (const XmlNode &entry : list.value_or(XmlNode()).children)
            m_mounts << KnownMount{entry.attribute(u"Folder"_s), entry.attribute(u"Point"_s)};
    }

    QString file() const
    {
        const std::lock_guard lock(m_mutex);
        return m_file;
    }

    QList<KnownMount> holding(const QString &folder) const
    {
        const std::lock_guard lock(m_mutex);
        QList<KnownMount> found;
        for (const KnownMount &mount : m_mounts) {
            if (platform::isWithin(folder, mount.folder))
                found << mount;
        }
        return found;
    }

    bool add(const KnownMount &mount)
    {
        const std::lock_guard lock(m_mutex);
        m_reported.remove(mount.point);
        if (m_mounts.contains(mount))
            return true;
        m_mounts.removeIf([&](const KnownMount &old) { return old.folder == mount.folder; });
        m_mounts << mount;
        return save();
    }

    bool remove(const KnownMount &mount)
    {
        const std::lock_guard lock(m_mutex);
        return !m_mounts.removeOne(mount) || save();
    }

    // True once for each time that the mount goes missing.
    bool takeReport(const QString &point)
    {
        const std::lock_guard lock(m_mutex);
        if (m_reported.contains(point))
            return false;
        m_reported.insert(point);
        return true;
    }

private:
    bool save() const
    {
        XmlNode list{u"Mounts"_s};
        for (const KnownMount &mount : m_mounts)
            list.add(u"Mount"_s).setAttribute(u"Folder"_s, mount.folder).setAttribute(u"Point"_s, mount.point);
        return list.save(m_file) && platform::flushFolder(folderOf(m_file));
    }

    mutable std::mutex m_mutex;
    QString m_file;
    QList<KnownMount> m_mounts;
    QSet<QString> m_reported;
};

KnownMountList &knownMountList()
{
    // Never destroyed: a thread that hangs in a share may outlive main().
    static KnownMountList *const list = new KnownMountList;
    return *list;
}

void reportUnsavedMounts()
{
    Logging::instance().log(LogType::Error, u"Failed save file: %1"_s, knownMountList().file());
}

// Looks for the operator's marker in the folder and in those above it up to the mount point, and removes it.
bool takeMarker(const QString &folder, const KnownMount &mount)
{
    for (QString place = folder; platform::isWithin(place, mount.folder); place = folderOf(place)) {
        const QString marker = place + u'/' + notAShare;
        if (QFileInfo::exists(marker)) {
            std::remove(QFile::encodeName(marker));
            return true;
        }
    }
    return false;
}

// The same place by a path without its first link.
QString behindFirstLink(const QString &path)
{
    for (qsizetype end = path.indexOf(u'/', 1);; end = path.indexOf(u'/', end + 1)) {
        std::error_code error;
        const QString link = path.left(end);
        const std::filesystem::path target = std::filesystem::read_symlink(diskPath(link), error);
        if (!error)
            return QDir::cleanPath(QDir(folderOf(link)).filePath(QFile::decodeName(target.c_str())) + path.mid(link.size()));
        if (end < 0)
            return path;
    }
}

bool linkLeadsElsewhere(const KnownMount &mount)
{
    const QString target = mount.isLink() ? QFileInfo(mount.folder).canonicalFilePath() : QString();
    return !target.isEmpty() && !platform::isWithin(target, mount.point);
}

// Passes over mounts without which the same folder would lie there.
platform::Mount shareOf(const QString &folder)
{
    platform::Mount mount = platform::mountOf(folder, platform::MountsAsOf::Now);
    while (mount.showsOwnPlace)
        mount = platform::mountOf(folderOf(mount.point), platform::MountsAsOf::Now);
    return mount;
}

bool isMissingFor(const QString &folder, const KnownMount &mount)
{
    if (platform::isMountPoint(mount.point))
        return false;
    // An automounter mounts a share when it is first touched.
    if (!FileHandler::answers(folder))
        return true;
    if (platform::isMountPoint(mount.point))
        return false;
    if (!takeMarker(folder, mount) && !linkLeadsElsewhere(mount))
        return true;
    if (!knownMountList().remove(mount))
        reportUnsavedMounts();
    Logging::instance().log(LogType::Info, u"Folder '%1' no longer counts as a share"_s, mount.folder);
    return false;
}

// Empty when the folder is on no mount, or that is there.
QString unmountedShareOf(const QString &folder)
{
    for (const KnownMount &mount : knownMountList().holding(folder)) {
        if (!isMissingFor(folder, mount))
            continue;
        if (knownMountList().takeReport(mount.point)) {
            Logging::instance().log({.type = LogType::Warning,
                                     .text =
                                         u"The share at '%1' is not mounted; its jobs wait until it is back. If its folders now "
                                         "lie on this machine for good, create a folder named 'Not a share' in one of them"_s,
                                     .argument = mount.point,
                                     .folder = folder});
        }
        return mount.point;
    }
    return {};
}

// The target is the same folder without links.
void noteMountOf(const QString &folder, const QString &target)
{
    const QString file = knownMountList().file();
    if (file.isEmpty())
        return;
    // The server does not run without the mount that holds its own data, nor without those above it.
    const QString point = shareOf(target).point;
    // Earlier versions have noted the others, too.
    for (const KnownMount &known : knownMountList().holding(folder)) {
        const platform::Mount mount = platform::mountOf(known.point, platform::MountsAsOf::Now);
        if (mount.point == known.point && mount.showsOwnPlace && !knownMountList().remove(known))
            reportUnsavedMounts();
    }
    if (platform::isWithin(QFileInfo(folderOf(file)).canonicalFilePath(), point))
        return;
    if (!knownMountList().add({platform::isWithin(folder, point) ? point : folder, point}))
        reportUnsavedMounts();
}

// Where a path leads, up to the first share.
struct Place
{
    QString path;
    platform::Mount mount;
};

// The same few paths are asked for again and again on the way of a job, and each look for links is a system call.
Place followLinks(const QString &path)
{
    using Clock = std::chrono::steady_clock;
    constexpr auto recentFor = std::chrono::milliseconds(100);
    thread_local QHash<QString, Place> recent;
    thread_local Clock::time_point since;
    if (Clock::now() - since > recentFor) {
        recent.clear();
        since = Clock::now();
    }
    if (const auto known = recent.constFind(path); known != recent.constEnd())
        return *known;
    Place place{path, platform::mountOf(path, platform::MountsAsOf::Recent)};
    for (int links = 0; links < mostLinks && place.mount.isLocal && platform::hasLink(QFile::encodeName(place.path)); ++links) {
        place.path = behindFirstLink(place.path);
        place.mount = platform::mountOf(place.path, platform::MountsAsOf::Recent);
    }
    recent.insert(path, place);
    return place;
}

} // namespace

void KnownMounts::open(const QString &file)
{
    knownMountList().open(file);
}

void KnownMounts::note(const QString &folder)
{
    if (const QString target = FileHandler::canonicalPath(folder); !target.isEmpty())
        noteMountOf(folder, target);
}

// The mounts below are in the system's table. Nobody asks them: each that hangs would cost its time.
void KnownMounts::noteAllIn(const QString &folder)
{
    const QString target = FileHandler::canonicalPath(folder);
    if (target.isEmpty())
        return;
    noteMountOf(folder, target);
    for (const QString &point : platform::mountPointsBelow(target))
        noteMountOf(folder + point.mid(target.size()), point);
}

bool KnownMounts::isUnmounted(const QString &folder)
{
    return !unmountedShareOf(folder).isEmpty();
}

bool KnownMounts::canReceive(const QString &path)
{
    const QString folder = folderOf(path);
    note(folder);
    return !isUnmounted(folder);
}

QString KnownMounts::awayShareOf(const QString &folder)
{
    const QString unmounted = unmountedShareOf(folder);
    const bool isSilent = unmounted.isEmpty() && FileHandler::exists(folder) == std::nullopt;
    return isSilent ? mountOf(folder).point : unmounted;
}

platform::Mount KnownMounts::mountOf(const QString &path)
{
    return followLinks(path).mount;
}

// Each job has a path of its own, but few folders hold them all.
platform::Mount KnownMounts::mountOfItem(const QString &path)
{
    const QString folder = folderOf(path);
    const Place place = followLinks(folder);
    if (!place.mount.isLocal)
        return place.mount;
    const QString item = place.path == folder ? path : place.path + u'/' + fileNameOf(path);
    return platform::mountOf(item, platform::MountsAsOf::Recent);
}

} // namespace ZECore
