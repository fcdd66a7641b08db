#include "platform/folder_handle.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <dirent.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <linux/openat2.h>
#include <memory>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>
#include <utility>
#include <vector>

using namespace Qt::StringLiterals;

namespace platform {

namespace {

// Links may lead to links, perhaps in a ring. The kernel gives up after as many.
constexpr int mostLinks = 40;

// ST_NOSYMFOLLOW, which the C library doesn't declare yet.
constexpr unsigned long followsNoLinksFlag = 0x2000;

// Folders that a virtual machine shares with its host. The kernel's headers don't tell these two.
constexpr quint32 virtualBoxShare = 0x786f4256;
constexpr quint32 vmwareShare = 0xbacbacbc;

bool isShare(const struct statfs &system)
{
    static constexpr quint32 shares[] = {NFS_SUPER_MAGIC,  CIFS_SUPER_MAGIC, SMB2_SUPER_MAGIC, SMB_SUPER_MAGIC,
                                         FUSE_SUPER_MAGIC, CEPH_SUPER_MAGIC, AFS_SUPER_MAGIC,  AFS_FS_MAGIC,
                                         CODA_SUPER_MAGIC, V9FS_MAGIC,       virtualBoxShare,  vmwareShare};
    return std::ranges::find(shares, quint32(system.f_type)) != std::end(shares);
}

bool followsNoLinksIn(int folder)
{
    struct statfs system;
    return ::fstatfs(folder, &system) == 0 && (system.f_flags & followsNoLinksFlag);
}

bool isOurs(const struct stat &item)
{
    return item.st_uid == 0 || item.st_uid == ::geteuid();
}

// An access list can let further people write, and then the group's rights are the most that any of them has.
bool hasAccessList(int folder)
{
    return ::getxattr(pathOfOpen(folder), "system.posix_acl_access", nullptr, 0) >= 0 || (errno != ENODATA && errno != ENOTSUP);
}

// The kernel knows openat2() since Linux 5.6, and a container may forbid it.
int openWithRules(int folder, const QByteArray &path, int flags, quint64 rules)
{
    open_how how = {};
    how.flags = quint64(flags | O_PATH | O_CLOEXEC);
    how.resolve = rules;
    return int(::syscall(SYS_openat2, folder, path.constData(), &how, sizeof how));
}

// The target of a link as a path that leads down from the link's folder. It may have been made by a full path. Empty when it
// leads elsewhere.
QByteArray wayDown(int folder, const QByteArray &target)
{
    char text[PATH_MAX];
    const ssize_t length = ::readlink(pathOfOpen(folder), text, sizeof text);
    const QByteArray above = QByteArray(text, std::max<ssize_t>(length, 0)) + '/';
    const QByteArray way = target.startsWith(above) ? target.mid(above.size()) : target;
    return way.startsWith('/') || way.split('/').contains("..") ? QByteArray() : way;
}

// True when all who may write in the folder may read the item, or enter it.
bool isAsOpenAs(const struct stat &folder, const struct stat &item)
{
    const mode_t forAll = S_ISDIR(item.st_mode) ? S_IXOTH : S_IROTH;
    const mode_t forGroup = S_ISDIR(item.st_mode) ? S_IXGRP : S_IRGRP;
    if ((item.st_mode & forAll) || (folder.st_mode & S_IWOTH))
        return item.st_mode & forAll;
    if (item.st_gid == folder.st_gid && (item.st_mode & forGroup))
        return true;
    return item.st_uid == folder.st_uid && !(folder.st_mode & S_IWGRP);
}

Renaming whatOthersRenameDirectlyIn(int folder)
{
    struct stat status;
    struct statfs system;
    if (::fstat(folder, &status) != 0 || ::fstatfs(folder, &system) != 0)
        return Renaming::Everything;
    if (system.f_flags & followsNoLinksFlag)
        return Renaming::Nothing;
    if (!isOurs(status) || isShare(system))
        return Renaming::Everything;
    const bool isOpenToGroup = (status.st_mode & S_IWGRP) && (status.st_gid != ::getegid() || hasAccessList(folder));
    if (!isOpenToGroup && !(status.st_mode & S_IWOTH))
        return Renaming::Nothing;
    return status.st_mode & S_ISVTX ? Renaming::TheirOwn : Renaming::Everything;
}

// Goes to an item name by name, because the kernel follows either all links or none.
class Walk
{
public:
    enum class Goal { Folder, FolderToJudge, ItemToRead };

    explicit Walk(Goal goal) : m_goal(goal) {}

    // Returns the item's handle, which the caller closes, or -1 with errno.
    int to(const QByteArray &path)
    {
        add(path);
        while (m_folder >= 0 && !m_names.isEmpty())
            enter(m_names.takeLast());
        return m_folder;
    }

    // True when others can put another folder or link in place of one on the way.
    bool isOpenToOthers() const { return m_isOpenToOthers; }

private:
    void add(const QByteArray &path)
    {
        const QList<QByteArray> names = path.split('/');
        std::copy(names.rbegin(), names.rend(), std::back_inserter(m_names));
        m_names.removeAll(QByteArray());
        if (path.startsWith('/'))
            moveTo(::open("/", O_PATH | O_DIRECTORY | O_CLOEXEC));
        else if (m_folder < 0)
            moveTo(::open(".", O_PATH | O_DIRECTORY | O_CLOEXEC));
    }

    void enter(const QByteArray &name)
    {
        // In a sticky folder others can't touch our names, and a folder of theirs counts as soon as it has been entered.
        if (m_goal == Goal::FolderToJudge && whatOthersRenameDirectlyIn(m_folder) == Renaming::Everything)
            m_isOpenToOthers = true;
        const int folder = ::openat(m_folder, name, O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
        if (folder < 0 && errno == ENOTDIR)
            enterLinkOrFile(name);
        else
            moveTo(folder);
    }

    // It is open, so that nobody can exchange it between the question whose link it is and the reading.
    void enterLinkOrFile(const QByteArray &name)
    {
        const int item = ::openat(m_folder, name, O_PATH | O_NOFOLLOW | O_CLOEXEC);
        char target[PATH_MAX];
        const ssize_t length = item < 0 ? -1 : ::readlinkat(item, "", target, sizeof target);
        if (item < 0 || (length < 0 && m_goal == Goal::ItemToRead)) {
            moveTo(item);
            return;
        }
        const bool isLink = length > 0;
        const QByteArray way = isLink && ++m_links <= mostLinks ? wayBehind(item, QByteArray(target, length)) : QByteArray();
        ::close(item);
        if (way.isEmpty())
            stop(isLink ? ELOOP : ENOTDIR);
        else
            add(way);
    }

    // Empty for a link that is not followed.
    QByteArray wayBehind(int link, const QByteArray &target)
    {
        if (isOurLink(m_folder, link))
            return target;
        struct stat folder;
        if (m_goal != Goal::ItemToRead || followsNoLinksIn(m_folder) || ::fstat(m_folder, &folder) != 0)
            return {};
        if ((folder.st_mode & S_IWGRP) && hasAccessList(m_folder)) // It may let anybody write there.
            folder.st_mode |= S_IWOTH;
        m_foldersOfStrangersLinks.push_back(folder);
        return wayDown(m_folder, target);
    }

    void moveTo(int folder)
    {
        const int error = errno;
        if (m_folder >= 0)
            ::close(m_folder);
        m_folder = folder;
        errno = error;
        if (folder >= 0 && !m_foldersOfStrangersLinks.empty() && isClosedToStrangers())
            stop(ELOOP);
    }

    // True when somebody who may have chosen the way to this item can't read or enter it himself.
    bool isClosedToStrangers() const
    {
        struct stat item;
        if (::fstat(m_folder, &item) != 0)
            return true;
        if (hasAccessList(m_folder)) // Then the mode doesn't tell what the group may do.
            item.st_mode &= ~mode_t(S_IRWXG);
        return !std::ranges::all_of(m_foldersOfStrangersLinks, [&](const auto &folder) { return isAsOpenAs(folder, item); });
    }

    void stop(int error)
    {
        moveTo(-1);
        errno = error;
    }

    const Goal m_goal;

    // In the end it may be a file.
    int m_folder = -1;

    int m_links = 0;
    bool m_isOpenToOthers = false;

    // Whoever may write there has chosen the way from then on. So it must not lead to what he can't read himself.
    std::vector<struct stat> m_foldersOfStrangersLinks;

    // The names still to be entered, the next one last.
    QList<QByteArray> m_names;
};

QByteArray withoutLastSlashes(QByteArray path)
{
    while (path.size() > 1 && path.endsWith('/'))
        path.chop(1);
    return path;
}

QByteArray folderOf(const QByteArray &path)
{
    const qsizetype slash = path.lastIndexOf('/');
    return slash < 0 ? QByteArray() : path.left(slash + 1);
}

} // namespace

// Most paths have no link, which the kernel tells in one call.
FolderHandle::FolderHandle(const QByteArray &path)
    : m_number(openWithRules(AT_FDCWD, path.isEmpty() ? "." : path, O_DIRECTORY, RESOLVE_NO_SYMLINKS))
{
    if (m_number < 0)
        m_number = Walk(Walk::Goal::Folder).to(path);
}

int openToRead(const QByteArray &path)
{
    const int item = openWithRules(AT_FDCWD, path, 0, RESOLVE_NO_SYMLINKS);
    return item < 0 ? Walk(Walk::Goal::ItemToRead).to(path) : item;
}

QByteArray pathOfOpen(int item)
{
    return "/proc/thread-self/fd/" + QByteArray::number(item);
}

bool hasLink(const QByteArray &path)
{
    const int item = openWithRules(AT_FDCWD, path, 0, RESOLVE_NO_SYMLINKS);
    const bool isRefused = item < 0 && errno == ELOOP;
    if (item >= 0)
        ::close(item);
    return isRefused;
}

FolderHandle FolderHandle::inner(const QByteArray &name) const
{
    FolderHandle folder;
    folder.m_number = ::openat(m_number, name, O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    return folder;
}

bool FolderHandle::isMountPoint() const
{
    struct statx status = {};
    return ::statx(m_number, "", AT_EMPTY_PATH, 0, &status) == 0 && (status.stx_attributes & STATX_ATTR_MOUNT_ROOT);
}

// Whoever may write in this folder can put another folder of ours in the place of the new one. What is not empty is not new.
FolderHandle FolderHandle::makeInner(const QByteArray &name, std::optional<mode_t> rights) const
{
    const bool isNew = ::mkdirat(m_number, name, rights.value_or(ACCESSPERMS) & ACCESSPERMS) == 0;
    if (!isNew && errno != EEXIST)
        return {};
    FolderHandle folder = inner(name);
    if (!isNew || !rights || folder.rights() == rights)
        return folder;
    if (const auto content = folder.content(); content && content->isEmpty())
        (void)folder.setRights(*rights);
    return folder;
}

std::optional<mode_t> FolderHandle::rights() const
{
    struct stat status;
    return ::fstat(m_number, &status) == 0 ? std::optional<mode_t>(status.st_mode & ALLPERMS) : std::nullopt;
}

bool FolderHandle::setRights(mode_t rights) const
{
    return ::chmod(pathOfOpen(m_number), rights) == 0;
}

std::optional<QList<FolderHandle::Entry>> FolderHandle::content() const
{
    const int number = ::openat(m_number, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (number < 0)
        return std::nullopt;
    const std::unique_ptr<DIR, int (*)(DIR *)> listing(::fdopendir(number), ::closedir);
    if (!listing) {
        ::close(number);
        return std::nullopt;
    }
    QList<Entry> entries;
    for (errno = 0; const dirent *entry = ::readdir(listing.get()); errno = 0) {
        const QByteArray name(entry->d_name);
        if (name != "." && name != "..")
            entries << Entry{name, entry->d_type};
    }
    return errno == 0 ? std::optional(entries) : std::nullopt;
}

FolderHandle::FolderHandle(FolderHandle &&other) noexcept : m_number(std::exchange(other.m_number, -1)) {}

FolderHandle &FolderHandle::operator=(FolderHandle &&other) noexcept
{
    std::swap(m_number, other.m_number);
    return *this;
}

FolderHandle::~FolderHandle()
{
    if (m_number >= 0)
        ::close(m_number);
}

ItemPlace::ItemPlace(const QByteArray &path)
    : folder(folderOf(withoutLastSlashes(path))), name(withoutLastSlashes(path).mid(folderOf(withoutLastSlashes(path)).size()))
{
}

ItemPlace::ItemPlace(const QString &path) : ItemPlace(QFile::encodeName(path)) {}

// Where one of our links leads. Empty when the name is no link, or somebody else's.
static QByteArray targetOfOurLink(const ItemPlace &place)
{
    char target[PATH_MAX];
    const int link = ::openat(place.folder.number(), place.name, O_PATH | O_NOFOLLOW | O_CLOEXEC);
    const ssize_t length = ::readlinkat(link, "", target, sizeof target);
    const bool isOurs = length > 0 && isOurLink(place.folder.number(), link);
    if (link >= 0)
        ::close(link);
    return isOurs ? QByteArray(target, length) : QByteArray();
}

ItemPlace ItemPlace::behindOurLinks(QByteArray path)
{
    ItemPlace place(path);
    for (int links = 0; links < mostLinks && place.folder.isOpen(); ++links) {
        const QByteArray target = targetOfOurLink(place);
        if (target.isEmpty())
            break;
        path = target.startsWith('/') ? target : path.left(path.lastIndexOf('/') + 1) + target;
        place = ItemPlace(path);
    }
    return place;
}

FolderHandle makeFolder(const QString &path)
{
    if (path.isEmpty()) { // As of an empty property. It must not become the working folder.
        errno = ENOENT;
        return {};
    }
    const QFileInfo item(QDir::cleanPath(QFileInfo(path).absoluteFilePath()));
    FolderHandle folder(QFile::encodeName(item.filePath()));
    if (folder.isOpen() || errno != ENOENT)
        return folder;
    FolderHandle above = makeFolder(item.path());
    if (!above.isOpen())
        return above;
    return above.makeInner(QFile::encodeName(item.fileName()));
}

bool isOurLink(int folder, int link)
{
    struct stat status;
    return ::fstat(link, &status) == 0 && isOurs(status) && !followsNoLinksIn(folder) &&
           whatOthersRenameDirectlyIn(folder) == Renaming::Nothing;
}

Renaming whatOthersRenameIn(const QString &folder)
{
    Walk walk(Walk::Goal::FolderToJudge);
    const int end = walk.to(QFile::encodeName(folder));
    if (end < 0)
        return Renaming::Everything;
    const Renaming inside = whatOthersRenameDirectlyIn(end);
    ::close(end);
    return walk.isOpenToOthers() ? Renaming::Everything : inside;
}

Renaming whatOthersRenameIn(const FolderHandle &folder)
{
    return whatOthersRenameDirectlyIn(folder.number());
}

bool followsNoLinks(const FolderHandle &folder)
{
    return followsNoLinksIn(folder.number());
}

QString textOfError(int error)
{
    return error == ELOOP ? u"a link that may be another user's is not followed"_s : qt_error_string(error);
}

} // namespace platform
