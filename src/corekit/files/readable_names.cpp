/*
 * Renames files and folders whose names on disk differ from their decoded form, going down the
 * tree. A failure does not stop the walk; it only makes the final answer false.
 */
#include "corekit/files/readable_names.h"

#include "corekit/files/folder_listing.h"
#include "corekit/text/name_text.h"

#include <cerrno>
#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>

namespace ZECore {

namespace {

// Never takes the name of another file.
bool giveReadableName(const FolderEntry &entry)
{
    constexpr int mostTries = 1000;
    const QString wanted = sanitizeNameKeepTail(entry.name);
    // The first try takes the wanted name itself, later ones add a number from 2 on. Only a taken
    // name leads to another try.
    for (int number = 1; number <= mostTries; ++number) {
        const QString name = number == 1 ? wanted : numberedName(wanted, number);
        const auto target = entry.path.parent_path() / name.toStdString();
        if (renameToFree(AT_FDCWD, entry.path.c_str(), AT_FDCWD, target.c_str()))
            return true;
        if (errno != EEXIST)
            return false;
    }
    return false;
}

bool makeNamesReadableBelow(const std::filesystem::path &folder)
{
    const auto entries = listFolder(folder);
    if (!entries)
        return false;
    bool areReadable = true;
    for (const FolderEntry &entry : *entries) {
        // What is in a folder comes before the folder itself, as the paths below it still contain
        // its old name. The call stands before && so that it runs even after a failure.
        if (entry.isFolder())
            areReadable = makeNamesReadableBelow(entry.path) && areReadable;
        if (entry.name.toStdString() != entry.path.filename().string())
            areReadable = giveReadableName(entry) && areReadable;
    }
    return areReadable;
}

} // namespace

bool renameToFree(int fromFolder, const char *from, int toFolder, const char *to)
{
    if (::renameat2(fromFolder, from, toFolder, to, RENAME_NOREPLACE) == 0)
        return true;
    // These two errors mean that the system or file system doesn't know the flag; others are
    // final.
    if (errno != EINVAL && errno != ENOSYS)
        return false;
    struct stat taken;
    if (::fstatat(toFolder, to, &taken, AT_SYMLINK_NOFOLLOW) == 0)
        errno = EEXIST;
    // ENOENT from the look means that the name is free. Any other error stays in errno for the
    // caller.
    return errno == ENOENT && ::renameat(fromFolder, from, toFolder, to) == 0;
}

bool makeNamesReadable(const QString &folder)
{
    return makeNamesReadableBelow(diskPath(folder));
}

} // namespace ZECore
