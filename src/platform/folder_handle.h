#pragma once

#include <QByteArray>
#include <QList>
#include <QString>

#include <optional>
#include <sys/types.h>

namespace platform {

// An open folder. The way to it leads only through links for which isOurLink() holds. So nobody else decides where it lies, and
// it stays the same folder whatever happens to its path. Its content is reached with openat(), renameat() and their like, and
// single names. Any thread.
class FolderHandle
{
public:
    FolderHandle() = default;

    // On failure isOpen() is false and errno says why: ELOOP when somebody else's link was in the way.
    explicit FolderHandle(const QByteArray &path);

    // A folder directly in this one. No link is followed.
    FolderHandle inner(const QByteArray &name) const;

    // As inner(), but a missing folder is made. A new one gets these rights; without any, those that the umask leaves.
    FolderHandle makeInner(const QByteArray &name, std::optional<mode_t> rights = std::nullopt) const;

    // These work on the open folder, whatever has its name by now.
    std::optional<mode_t> rights() const;
    [[nodiscard]] bool setRights(mode_t) const;

    // True when it is the top of what somebody has mounted there.
    bool isMountPoint() const;

    FolderHandle(FolderHandle &&other) noexcept;
    FolderHandle &operator=(FolderHandle &&other) noexcept;
    ~FolderHandle();

    bool isOpen() const { return m_number >= 0; }

    struct Entry
    {
        QByteArray name;

        // As readdir() tells it, so it may be DT_UNKNOWN.
        unsigned char type = 0;
    };

    // No list is returned when the folder can't be read to its end. Then errno says why.
    std::optional<QList<Entry>> content() const;

    // Opened with O_PATH: it also works for a drop box, which may be entered but not read. To flush the folder, open "." in it.
    int number() const { return m_number; }

private:
    int m_number = -1;
};

// The folder that holds a file, folder or link, and its name there. Whether it exists is not asked.
struct ItemPlace
{
    explicit ItemPlace(const QByteArray &path);
    explicit ItemPlace(const QString &path);

    // Where the item itself lies when its name is a link for which isOurLink() holds. Any other link is the item.
    static ItemPlace behindOurLinks(QByteArray path);

    FolderHandle folder;
    QByteArray name;
};

// Opens a file or folder that is only to be read, with O_PATH. Links for which isOurLink() holds are followed. So are others that
// lead down in their folder, such as "Versions/Current", as long as all who may write in that folder may also read what is there;
// where an access list has a say in that, everybody. By any other link, its maker could learn what he may not read. On failure
// returns -1, and errno says why: ELOOP when such a link was in the way.
[[nodiscard]] int openToRead(const QByteArray &path);

// The path of an open file or folder, which leads to that very item, whatever has its name by now.
QByteArray pathOfOpen(int item);

// True when the path is a link or leads over one. Nobody is asked what lies behind it.
bool hasLink(const QByteArray &path);

// Opens the folder, and makes those that are missing on the way to it. QDir::mkpath() would make them wherever somebody else's
// link leads.
FolderHandle makeFolder(const QString &path);

// True when root or this process's user has put the open link into that folder. Wherever others can rename something, they could
// have brought a link of ours from elsewhere, and on a share everything may seem to be ours.
bool isOurLink(int folder, int link);

// What others can rename in a folder, its own name and those above it included, so that a path leads elsewhere. Others are all
// but root, this process's user and its group.
enum class Renaming {
    // Also where followsNoLinks() holds: no name there can lead elsewhere.
    Nothing,

    // The folder is sticky, as /tmp is.
    TheirOwn,

    // Also for a share, because it does not tell reliably what belongs to whom, and for a folder that can't be reached.
    Everything
};

Renaming whatOthersRenameIn(const QString &folder);

// The same for the names in an open folder alone.
Renaming whatOthersRenameIn(const FolderHandle &);

// True on a mount with the option "nosymfollow", where the kernel follows no link for any program.
bool followsNoLinks(const FolderHandle &);

// What users read for an error number of this header's functions.
QString textOfError(int error);

} // namespace platform
