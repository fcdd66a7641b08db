#pragma once

#include <QString>
#include <QStringList>

#include <filesystem>
#include <optional>
#include <vector>

// Lists the content of jobs. QDir is not fit for that: it skips names that are not UTF-8, and it reports a folder that cannot be
// read as empty.
namespace ZECore {

// What lies in more folders than this can't be reached by its path, which is at most 4,096 bytes long. Whoever walks through a
// tree stops there: each further level would take 50 KB, and anybody may upload 20,000.
constexpr int deepestLevel = 2'000;

struct FolderEntry
{
    // The name's bytes as they are on disk.
    std::filesystem::path path;

    // The name as text, decoded from whichever encoding its bytes suggest.
    QString name;

    // The type of the entry itself: a link is not followed.
    std::filesystem::file_type type = std::filesystem::file_type::none;

    bool isFolder() const { return type == std::filesystem::file_type::directory; }
    bool isFile() const { return type == std::filesystem::file_type::regular; }
};

std::filesystem::path diskPath(const QString &path);

// The file or folder at this path.
FolderEntry entryAt(const QString &path);

// All entries, hidden ones too, sorted by name. No list is returned when the folder cannot be read completely.
std::optional<std::vector<FolderEntry>> listFolder(const std::filesystem::path &folder);

// The names of all files and folders in this one, and of links that lead to such, sorted. A name that is not UTF-8 is left out,
// because no QString leads to it. For the QDir of Qt 6.8 it hides all that come behind it.
QStringList namesIn(const QString &folder);

// Explains why the file or tree cannot be packed or sent completely, and names the first entry at fault: a link, a device or
// pipe, something unreadable, or a lone Mac file whose data are all in its companion. Empty when there is no such entry.
QString findUnreadableEntry(const QString &path);

} // namespace ZECore
