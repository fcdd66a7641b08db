#include "corekit/files/extent.h"

#include "corekit/files/folder_listing.h"

#include <algorithm>
#include <dirent.h>
#include <fcntl.h>
#include <memory>
#include <string_view>
#include <sys/stat.h>

namespace ZECore {

namespace {

qint64 nanosecondsOf(const timespec &time)
{
    return qint64(time.tv_sec) * 1'000'000'000 + time.tv_nsec;
}

// Asks by name in an open folder: by its path, a folder below a thousand others would be looked up through all of them.
void addToExtent(Extent &extent, int parent, const char *name, const struct stat &status, int level = 0)
{
    ++extent.entries;
    extent.changed = std::max({extent.changed, nanosecondsOf(status.st_mtim), nanosecondsOf(status.st_ctim)});
    if (S_ISREG(status.st_mode)) {
        extent.bytes += status.st_size;
        extent.written = std::max(extent.written, nanosecondsOf(status.st_mtim));
    }
    if (!S_ISDIR(status.st_mode) || level == deepestLevel)
        return;
    const int number = ::openat(parent, name, O_RDONLY | O_DIRECTORY | O_CLOEXEC | (level > 0 ? O_NOFOLLOW : 0));
    if (number < 0)
        return;
    const std::unique_ptr<DIR, int (*)(DIR *)> folder(::fdopendir(number), ::closedir);
    while (const dirent *entry = folder ? ::readdir(folder.get()) : nullptr) {
        const std::string_view inner(entry->d_name);
        struct stat innerStatus;
        if (inner != "." && inner != ".." && ::fstatat(number, entry->d_name, &innerStatus, AT_SYMLINK_NOFOLLOW) == 0)
            addToExtent(extent, number, entry->d_name, innerStatus, level + 1);
    }
}

} // namespace

std::optional<Extent> Extent::of(const QByteArray &path)
{
    struct stat status;
    if (::stat(path, &status) != 0)
        return std::nullopt;
    Extent extent{.modified = nanosecondsOf(status.st_mtim), .isFolder = S_ISDIR(status.st_mode)};
    addToExtent(extent, AT_FDCWD, path, status);
    return extent;
}

bool Extent::hasGrownSince(const Extent &earlier) const
{
    return bytes > earlier.bytes || entries > earlier.entries || written > earlier.written;
}

} // namespace ZECore
