#include "corekit/files/extent.h"

#include <algorithm>
#include <dirent.h>
#include <memory>
#include <sys/stat.h>

namespace ZECore {

namespace {

qint64 nanosecondsOf(const timespec &time)
{
    return qint64(time.tv_sec) * 1'000'000'000 + time.tv_nsec;
}

void addToExtent(Extent &extent, const QByteArray &path, const struct stat &status)
{
    ++extent.entries;
    extent.changed = std::max({extent.changed, nanosecondsOf(status.st_mtim), nanosecondsOf(status.st_ctim)});
    if (S_ISREG(status.st_mode)) {
        extent.bytes += status.st_size;
        extent.written = std::max(extent.written, nanosecondsOf(status.st_mtim));
    }
    if (!S_ISDIR(status.st_mode))
        return;
    const std::unique_ptr<DIR, int (*)(DIR *)> folder(::opendir(path), ::closedir);
    while (const dirent *entry = folder ? ::readdir(folder.get()) : nullptr) {
        const QByteArray name(entry->d_name);
        const QByteArray inner = path + '/' + name;
        struct stat innerStatus;
        if (name != "." && name != ".." && ::lstat(inner, &innerStatus) == 0)
            addToExtent(extent, inner, innerStatus);
    }
}

} // namespace

std::optional<Extent> Extent::of(const QByteArray &path)
{
    struct stat status;
    if (::stat(path, &status) != 0)
        return std::nullopt;
    Extent extent{.modified = nanosecondsOf(status.st_mtim), .isFolder = S_ISDIR(status.st_mode)};
    addToExtent(extent, path, status);
    return extent;
}

bool Extent::hasGrownSince(const Extent &earlier) const
{
    return bytes > earlier.bytes || entries > earlier.entries || written > earlier.written;
}

} // namespace ZECore
