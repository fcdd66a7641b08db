#include "corekit/files/extent.h"

#include "corekit/files/disk_room.h"
#include "corekit/files/folder_listing.h"

#include <QFile>

#include <algorithm>
#include <cerrno>
#include <dirent.h>
#include <fcntl.h>
#include <memory>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>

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

// False for a folder that is closed to us, or has just been removed or exchanged. Otherwise the next try may succeed.
bool mayBeOpenedLater(int error)
{
    return error != EACCES && error != ENOENT && error != ENOTDIR && error != ELOOP;
}

// Adds the file or folder itself.
void addItem(Extent &extent, int parent, const char *name, const struct stat &status, uLong place)
{
    const auto hasData = [&](const std::string &other) {
        struct stat otherStatus;
        return ::fstatat(parent, other.c_str(), &otherStatus, AT_SYMLINK_NOFOLLOW) == 0 &&
               (S_ISDIR(otherStatus.st_mode) || (S_ISREG(otherStatus.st_mode) && otherStatus.st_size > 0));
    };
    if (!isLeftByFileManager(name, hasData))
        extent.fingerprint += fingerprintOf(place, status);
    extent.changed = std::max({extent.changed, nanosecondsOf(status.st_mtim), nanosecondsOf(status.st_ctim)});
    const qint64 bytes = S_ISREG(status.st_mode) ? status.st_size : 0;
    extent.bytes += bytes;
    // A companion counts: it may come late, and hold more than a label.
    if (isLeftByFileManager(name))
        return;
    ++extent.entries;
    extent.content += bytes;
    if (S_ISREG(status.st_mode))
        extent.written = std::max(extent.written, nanosecondsOf(status.st_mtim));
}

// Asks by name in an open folder: by its path, a folder below a thousand others would be looked up through all of them. False
// when something can't be measured now.
[[nodiscard]] bool addToExtent(Extent &extent, int parent, const char *name, const struct stat &status, uLong place = 0,
                               int level = 0)
{
    addItem(extent, parent, name, status, place);
    if (!S_ISDIR(status.st_mode) || level == deepestLevel)
        return true;
    const int number = ::openat(parent, name, O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW);
    if (number < 0)
        return !mayBeOpenedLater(errno);
    const std::unique_ptr<DIR, int (*)(DIR *)> folder(::fdopendir(number), ::closedir);
    if (!folder) {
        ::close(number);
        return false;
    }
    const auto nextEntry = [&] {
        errno = 0;
        return ::readdir(folder.get());
    };
    while (const dirent *entry = nextEntry()) {
        const std::string_view inner(entry->d_name);
        struct stat innerStatus;
        if (inner == "." || inner == "..")
            continue;
        if (::fstatat(number, entry->d_name, &innerStatus, AT_SYMLINK_NOFOLLOW) != 0) {
            if (mayBeOpenedLater(errno))
                return false;
            continue;
        }
        // The zero behind a name separates it from the next one.
        const uLong innerPlace = addToChecksum(place, entry->d_name, inner.size() + 1);
        if (!addToExtent(extent, number, entry->d_name, innerStatus, innerPlace, level + 1))
            return false;
    }
    return errno == 0;
}

} // namespace

bool isLeftByFileManager(std::string_view name)
{
    return name == ".DS_Store" || name == "._.DS_Store" || name == "Thumbs.db" || name == "desktop.ini";
}

bool isLeftByFileManager(std::string_view name, const std::function<bool(const std::string &)> &hasData)
{
    constexpr std::string_view mark = "._";
    const bool isCompanion = name.starts_with(mark) && name.size() > mark.size();
    return isLeftByFileManager(name) || (isCompanion && hasData(std::string(name.substr(mark.size()))));
}

std::optional<Extent> Extent::of(const QByteArray &path)
{
    struct stat status;
    if (::stat(path, &status) != 0)
        return std::nullopt;
    Extent extent{.modified = nanosecondsOf(status.st_mtim), .isFolder = S_ISDIR(status.st_mode)};
    return addToExtent(extent, AT_FDCWD, path, status) ? std::optional(extent) : std::nullopt;
}

qint64 Extent::space() const
{
    return bytes + entries * bytesOfEntry;
}

bool Extent::hasGrownSince(const Extent &earlier) const
{
    return content > earlier.content || entries > earlier.entries || written > earlier.written;
}

bool hasGrown(const QString &source, const std::optional<Extent> &measured)
{
    const std::optional<Extent> present = Extent::of(QFile::encodeName(source));
    return measured && present && present->hasGrownSince(*measured);
}

} // namespace ZECore
