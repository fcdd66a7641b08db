#include "server/processing/strangers_files.h"

#include "platform/files.h"

#include <algorithm>
#include <cerrno>
#include <dirent.h>
#include <sys/stat.h>
#include <unistd.h>

using platform::FolderHandle;

namespace {

// Other jobs need file handles, too. Of a job with more files, it is enough that nobody has the others open: where it lies now,
// its owner can't open them again.
constexpr size_t mostOpen = 32;

constexpr int mostFolderLevels = 200;

} // namespace

StrangersFiles::~StrangersFiles()
{
    for (const int file : m_files)
        ::close(file);
}

bool StrangersFiles::open(const QString &job)
{
    const platform::ItemPlace place(job);
    return openItem(place.folder, place.name, 0);
}

// What can't be opened for another reason is left to the element, which tells it better.
bool StrangersFiles::openItem(const FolderHandle &folder, const QByteArray &name, int level)
{
    struct stat status;
    if (::fstatat(folder.number(), name, &status, AT_SYMLINK_NOFOLLOW) != 0)
        return true;
    if (S_ISDIR(status.st_mode)) {
        const FolderHandle inner = folder.inner(name);
        const auto content = level < mostFolderLevels ? inner.content() : std::nullopt;
        return !content || std::ranges::all_of(*content, [&](const FolderHandle::Entry &entry) {
            return openItem(inner, entry.name, level + 1);
        });
    }
    if (!S_ISREG(status.st_mode) || status.st_uid == ::geteuid() || status.st_uid == 0)
        return true;
    const int file = platform::openDespiteLease(folder.number(), name);
    if (file < 0)
        return errno != EWOULDBLOCK;
    if (m_files.size() < mostOpen) {
        m_files.push_back(file);
        return true;
    }
    const bool isAlone = platform::isAloneWithFile(file);
    ::close(file);
    return isAlone;
}
