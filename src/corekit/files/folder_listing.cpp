/*
 * Reads folders through std::filesystem and keeps names as bytes until they are needed as text.
 * listFolder() returns whole entries, while namesIn() and allNamesIn() share readNames() and
 * differ in what they make of an error. findUnreadableEntry() walks a tree by means of
 * listFolder() and stops at the first obstacle.
 */
#include "corekit/files/folder_listing.h"

#include "corekit/files/apple_double.h"
#include "corekit/text/encode.h"

#include <QFile>

#include <unistd.h>

using namespace Qt::StringLiterals;

namespace ZECore {

// Bytes that are not valid UTF-8 do not survive the way to a QString and back, and only then is
// another encoding tried. A failed look at the type raises nothing but shows in the type itself.
static FolderEntry describeEntry(const std::filesystem::path &path)
{
    const QByteArray bytes = QByteArray::fromStdString(path.filename().string());
    const QString asUtf8 = QString::fromUtf8(bytes);
    std::error_code unknownType;
    return {.path = path,
            .name = asUtf8.toUtf8() == bytes ? asUtf8 : Helmfern::Encode::decodeName(bytes),
            .type = std::filesystem::symlink_status(path, unknownType).type()};
}

std::filesystem::path diskPath(const QString &path)
{
    return QFile::encodeName(path).toStdString();
}

FolderEntry entryAt(const QString &path)
{
    return describeEntry(diskPath(path));
}

std::optional<std::vector<FolderEntry>> listFolder(const std::filesystem::path &folder)
{
    std::vector<FolderEntry> entries;
    std::error_code error;
    for (std::filesystem::directory_iterator next(folder, error), end; !error && next != end; next.increment(error)) {
        FolderEntry entry = describeEntry(next->path());
        // An entry of unknown type makes the list incomplete, so none is returned.
        if (entry.type == std::filesystem::file_type::none)
            return std::nullopt;
        entries.push_back(std::move(entry));
    }
    // A failed increment also ends the loop, hence the test before the list counts as whole.
    if (error)
        return std::nullopt;
    // Plain comparison of characters: "Z" comes before "a".
    std::ranges::sort(entries, {}, &FolderEntry::name);
    return entries;
}

// After an error, the names that have been read up to there.
static std::error_code readNames(const QString &folder, Names wanted, QStringList &names)
{
    const bool areFoldersWanted = wanted == Names::OfFolders || wanted == Names::OfVisibleFolders;
    const bool areHiddenWanted = wanted != Names::OfVisible && wanted != Names::OfVisibleFolders;
    std::error_code error;
    for (std::filesystem::directory_iterator next(diskPath(folder), error), end; !error && next != end; next.increment(error)) {
        const QByteArray bytes = QByteArray::fromStdString(next->path().filename().string());
        const QString name = QFile::decodeName(bytes);
        std::error_code unknownType;
        // is_directory() and is_regular_file() follow links, so a link counts as what it leads to.
        // Only OfAll also lets through broken links and devices.
        const bool isWanted = wanted == Names::OfAll || next->is_directory(unknownType) ||
                              (!areFoldersWanted && next->is_regular_file(unknownType));
        const bool isHidden = !areHiddenWanted && name.startsWith(u'.');
        // Encoding the name again must give the same bytes, or the text would not lead back to the
        // file.
        if (isWanted && !isHidden && QFile::encodeName(name) == bytes)
            names << name;
    }
    names.sort();
    return error;
}

// Drops the error: callers can't tell an unreadable folder from an empty one, and need
// allNamesIn() for that.
QStringList namesIn(const QString &folder, Names wanted)
{
    QStringList names;
    (void)readNames(folder, wanted, names);
    return names;
}

std::optional<QStringList> allNamesIn(const QString &folder, Names wanted)
{
    QStringList names;
    const std::error_code error = readNames(folder, wanted, names);
    const bool isMissing = error == std::errc::no_such_file_or_directory || error == std::errc::not_a_directory;
    return !error || isMissing ? std::optional(names) : std::nullopt;
}

// Goes depth first and returns the first fault; place is the readable path shown in the message,
// such as "Flyer/Links/a.tif".
static QString findUnreadableBelow(const FolderEntry &entry, const QString &place)
{
    // Comes before access(), which would follow the link and judge its target.
    if (entry.type == std::filesystem::file_type::symlink)
        return u"'%1' is a link"_s.arg(place);
    const QString unreadable = u"'%1' can't be read"_s;
    if (::access(entry.path.c_str(), R_OK) != 0)
        return unreadable.arg(place);
    if (entry.isFile())
        return {};
    if (!entry.isFolder())
        return u"'%1' is neither a file nor a folder"_s.arg(place);
    const auto children = listFolder(entry.path);
    if (!children)
        return unreadable.arg(place);
    for (const FolderEntry &child : *children) {
        if (const QString fault = findUnreadableBelow(child, place + u'/' + child.name); !fault.isEmpty())
            return fault;
    }
    return {};
}

QString findUnreadableEntry(const QString &path)
{
    const FolderEntry top = entryAt(path);
    // In a job folder the companion is another file.
    if (AppleDouble::holdsAllData(path))
        return u"all data of '%1' are in its resource fork, which goes along only in a folder"_s.arg(top.name);
    return findUnreadableBelow(top, top.name);
}

} // namespace ZECore
