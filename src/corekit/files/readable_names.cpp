#include "corekit/files/readable_names.h"

#include "corekit/files/folder_listing.h"
#include "corekit/text/name_text.h"

#include <QFile>

#include <fcntl.h>
#include <stdio.h>

namespace ZECore {

namespace {

// Never takes the name of another file.
bool giveReadableName(const FolderEntry &entry)
{
    constexpr int mostTries = 1000;
    const QString wanted = sanitizeNameKeepTail(entry.name);
    for (int number = 1; number <= mostTries; ++number) {
        const QString name = number == 1 ? wanted : numberedName(wanted, number);
        const auto target = entry.path.parent_path() / name.toStdString();
        if (::renameat2(AT_FDCWD, entry.path.c_str(), AT_FDCWD, target.c_str(), RENAME_NOREPLACE) == 0)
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
        if (entry.isFolder())
            areReadable = makeNamesReadableBelow(entry.path) && areReadable;
        if (entry.name.toStdString() != entry.path.filename().string())
            areReadable = giveReadableName(entry) && areReadable;
    }
    return areReadable;
}

} // namespace

bool makeNamesReadable(const QString &folder)
{
    return makeNamesReadableBelow(diskPath(folder));
}

} // namespace ZECore
