#pragma once

#include <QString>
#include <QStringList>

#include <filesystem>
#include <optional>
#include <vector>

// Lists the content of jobs and of customers' folders. QDir is not fit for that: a name that is not UTF-8 is skipped, and in
// Qt 6.8 hides all that come behind it. A folder that cannot be read is reported as empty.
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

enum class Names { OfAll, OfFilesAndFolders, OfVisible, OfFolders, OfVisibleFolders };

// The names in this folder, sorted, but for those that are not UTF-8: no QString leads to these. Links that lead nowhere are no
// files, and visible are the files and folders whose names begin with no dot.
QStringList namesIn(const QString &folder, Names);

// The same, but no list is returned when the folder cannot be read completely. A missing one holds no names.
std::optional<QStringList> allNamesIn(const QString &folder, Names);

// Explains why the file or tree cannot be packed or sent completely, and names the first entry at fault: a link, a device or
// pipe, something unreadable, or a lone Mac file whose data are all in its companion. Empty when there is no such entry.
QString findUnreadableEntry(const QString &path);

} // namespace ZECore
