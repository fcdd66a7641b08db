#include "server/settings/folder_mirror.h"

#include "corekit/files/folder_listing.h"
#include "corekit/files/tree_copy.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <optional>
#include <sys/stat.h>

using ZECore::FolderEntry;
using ZECore::listFolder;

namespace fs = std::filesystem;

namespace {

std::optional<struct stat> statusOf(const fs::path &path)
{
    struct stat status;
    return ::lstat(path.c_str(), &status) == 0 ? std::optional(status) : std::nullopt;
}

// What can't be asked may still be there.
bool isGone(const fs::path &path)
{
    return !statusOf(path) && errno == ENOENT;
}

// Not every file system keeps the time as exactly as that of the original does.
bool haveSameTime(const timespec &original, const timespec &copy)
{
    constexpr long nanosecondsPerMicrosecond = 1000;
    constexpr long coarsestSeconds = 2;
    const bool isRounded = copy.tv_nsec % nanosecondsPerMicrosecond == 0;
    return (original.tv_sec == copy.tv_sec && original.tv_nsec == copy.tv_nsec) ||
           (isRounded && std::abs(original.tv_sec - copy.tv_sec) < coarsestSeconds);
}

// A copy gets the time of its original last, so the time tells a complete one. A link is made in one step.
bool isEqual(const struct stat &original, const struct stat &copy)
{
    if (S_ISLNK(original.st_mode) && S_ISLNK(copy.st_mode))
        return true;
    const bool areFiles = S_ISREG(original.st_mode) && S_ISREG(copy.st_mode);
    return areFiles && original.st_size == copy.st_size && haveSameTime(original.st_mtim, copy.st_mtim);
}

bool removeTree(const fs::path &path)
{
    std::error_code error;
    fs::remove_all(path, error);
    return !error;
}

} // namespace

bool FolderMirror::update(const fs::path &from, const fs::path &to)
{
    const auto original = statusOf(from);
    if (!original)
        return isGone(from);
    const auto copy = statusOf(to);
    if (copy && isEqual(*original, *copy))
        return true;
    if (copy && S_ISDIR(original->st_mode) && S_ISDIR(copy->st_mode))
        return updateContent(from, to);
    return replace(from, to);
}

bool FolderMirror::updateContent(const fs::path &from, const fs::path &to)
{
    const auto originals = listFolder(from);
    const auto copies = listFolder(to);
    if (!originals || !copies)
        return false;
    // A relative link keeps its meaning only when it is copied together with its folder.
    const auto isMissingLink = [&](const FolderEntry &entry) {
        return entry.type == fs::file_type::symlink && isGone(to / entry.path.filename());
    };
    if (m_others == Others::Remove && std::ranges::any_of(*originals, isMissingLink))
        return replace(from, to);
    for (const FolderEntry &copy : *copies) {
        if (m_others == Others::Keep || !isGone(from / copy.path.filename()))
            continue;
        ++m_changes;
        if (!removeTree(copy.path))
            return false;
    }
    return std::ranges::all_of(*originals,
                               [&](const FolderEntry &entry) { return update(entry.path, to / entry.path.filename()); });
}

bool FolderMirror::replace(const fs::path &from, const fs::path &to)
{
    ++m_changes;
    if (!removeTree(to))
        return false;
    ZECore::TreeCopy copy;
    if (copy.copy(QByteArray::fromStdString(from), QByteArray::fromStdString(to)) || isGone(from))
        return true;
    m_problem = copy.problem();
    return false;
}
