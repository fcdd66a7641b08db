#include "corekit/files/extent.h"

#include "corekit/files/folder_listing.h"

#include <algorithm>
#include <dirent.h>
#include <fcntl.h>
#include <memory>
#include <string_view>
#include <sys/stat.h>

#include <zlib.h>

namespace ZECore {

namespace {

qint64 nanosecondsOf(const timespec &time)
{
    return qint64(time.tv_sec) * 1'000'000'000 + time.tv_nsec;
}

uLong addToChecksum(uLong checksum, const void *bytes, size_t count)
{
    return ::crc32(checksum, static_cast<const Bytef *>(bytes), uInt(count));
}

// Times count in steps of two seconds, as on a USB stick. `place` is the checksum of the item's path in the tree.
quint64 fingerprintOf(uLong place, const struct stat &status)
{
    if (!S_ISREG(status.st_mode))
        return place;
    const qint64 values[] = {status.st_size, status.st_mtim.tv_sec / 2};
    return addToChecksum(place, values, sizeof(values));
}

bool isLeftByFileManager(std::string_view name)
{
    return name == ".DS_Store" || name == "._.DS_Store" || name == "Thumbs.db";
}

// Asks by name in an open folder: by its path, a folder below a thousand others would be looked up through all of them.
void addToExtent(Extent &extent, int parent, const char *name, const struct stat &status, uLong place = 0, int level = 0)
{
    ++extent.entries;
    if (!isLeftByFileManager(name))
        extent.fingerprint += fingerprintOf(place, status);
    extent.changed = std::max({extent.changed, nanosecondsOf(status.st_mtim), nanosecondsOf(status.st_ctim)});
    if (S_ISREG(status.st_mode)) {
        extent.bytes += status.st_size;
        extent.written = std::max(extent.written, nanosecondsOf(status.st_mtim));
    }
    if (!S_ISDIR(status.st_mode) || level == deepestLevel)
        return;
    const int number = ::openat(parent, name, O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW);
    if (number < 0)
        return;
    const std::unique_ptr<DIR, int (*)(DIR *)> folder(::fdopendir(number), ::closedir);
    while (const dirent *entry = folder ? ::readdir(folder.get()) : nullptr) {
        const std::string_view inner(entry->d_name);
        struct stat innerStatus;
        if (inner == "." || inner == ".." || ::fstatat(number, entry->d_name, &innerStatus, AT_SYMLINK_NOFOLLOW) != 0)
            continue;
        // The zero behind a name separates it from the next one.
        const uLong innerPlace = addToChecksum(place, entry->d_name, inner.size() + 1);
        addToExtent(extent, number, entry->d_name, innerStatus, innerPlace, level + 1);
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
