#pragma once

#include <QByteArray>
#include <QDateTime>

#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace ZECore {

// True for what file managers leave in a folder that they show.
bool isLeftByFileManager(std::string_view name);

// Also true for the "._" companion that a Mac writes beside what it shows or labels. That of an empty file counts: it may hold
// all data of an old font. `hasData` answers for the item beside it: true for a folder, and for a file that isn't empty.
bool isLeftByFileManager(std::string_view name, const std::function<bool(const std::string &)> &hasData);

// The size and age of a file, or of a folder with all that is in it: enough to tell that somebody has written to it.
// Times are nanoseconds since 1970.
struct Extent
{
    // Measures the item with this name on disk. A link to a file counts as the file. Links to folders, and those inside of a
    // folder, are not followed: they may lead to the whole disk. Empty when there is no such item, or a part of it can't be
    // measured now.
    static std::optional<Extent> of(const QByteArray &path);

    // True when something was added or written since the earlier measurement. Removing a part of it does not count, nor does what
    // file managers leave in a folder that they show.
    bool hasGrownSince(const Extent &earlier) const;

    // What a copy takes of its disk.
    qint64 space() const;

    QDateTime modifiedAt() const { return QDateTime::fromMSecsSinceEpoch(modified / 1'000'000); }
    QDateTime changedAt() const { return QDateTime::fromMSecsSinceEpoch(changed / 1'000'000); }

    // Empty for a file, whose size and time tell more exactly whether it is the same, and for a folder in which nothing was seen:
    // it may be behind a link.
    QString fingerprintOfFolder() const { return isFolder && fingerprint != 0 ? QString::number(fingerprint) : QString(); }

    bool operator==(const Extent &) const = default;

    // The sum over all files.
    qint64 bytes = 0;

    // The same without what file managers leave, which doesn't count in `entries` and `written` either.
    qint64 content = 0;

    // Files, folders and links, the item itself included.
    qint64 entries = 0;

    // When the content of any file was last written.
    qint64 written = 0;

    // When anything in it was last written, renamed or given other rights.
    qint64 changed = 0;

    // The modification time of the item itself.
    qint64 modified = 0;

    // The same as long as the same files lie in the same places, with their sizes and times. What file managers leave in a folder
    // that they show doesn't count.
    quint64 fingerprint = 0;

    bool isFolder = false;
};

// True when somebody has written to the source since it was measured. He would lose that if it were removed now.
bool hasGrown(const QString &source, const std::optional<Extent> &measured);

} // namespace ZECore
