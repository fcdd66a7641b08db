#pragma once

#include <QString>

#include <fcntl.h>
#include <optional>

namespace platform {

enum class MoveResult {
    Moved,
    TargetExists,
    OtherFileSystem,
    NoSpace,
    Failed,

    // The line to its share broke. The item may have left its place all the same, or an empty one of ours may have the new name.
    FailedHalfway
};

// Renames a file or folder in one step or not at all, and never over something that has the new name. Fails when somebody else's
// link leads to one of the two folders.
[[nodiscard]] MoveResult moveWithoutReplacing(const QString &from, const QString &to);

// For errors after which nothing is known of an item: the line to its share broke, or its disk failed. What the server of the
// share was asked for may have been done.
bool meansNoAnswer(int error);

// Gives a file a second name in its folder. Fails for folders, where the disk has no hard links, and when somebody else's link
// leads there: in a folder of his, he could otherwise get hold of any file of ours.
[[nodiscard]] bool addName(const QString &file, const QString &name);

// Tells a file or folder from every other one that gets its name later. A rename keeps the identity, and writing to the item
// changes it. Empty when there is no such item.
[[nodiscard]] QString identityOf(const QString &path);

// What writing to the item doesn't change of its identity. That is nothing less than all of it where the disk notes no time of
// birth: there the next file may get the number of a removed one.
[[nodiscard]] QString lastingPartOf(const QString &identity);

// True for the very item of which identityOf() said this, also when it was renamed or written to since.
[[nodiscard]] bool isSameItem(const QString &path, const QString &identity);

// The size that a file had when identityOf() said this of it. 0 for a folder, and where an earlier version said it.
[[nodiscard]] qint64 sizeIn(const QString &identity);

// True for the item of which identityOf() said this, wherever it lies now, and also when it was written to since. A copy with its
// size and time counts as well: that is what remains of an item that people move to another volume.
[[nodiscard]] bool hasIdentity(const QString &path, const QString &identity);

// The number of the user to whom the file, folder or link itself belongs. Empty when there is no such item.
[[nodiscard]] QString ownerOf(const QString &path);

// Both of them, by one question to the disk.
struct ItemMarks
{
    QString identity;
    QString owner;
};
[[nodiscard]] ItemMarks marksOf(const QString &path);

// The item's owner, if what was at this path before must have been his, too: in a sticky folder only root and the folder's owner
// can replace what belongs to others. Empty where anybody's may have been there, and when there is no item.
[[nodiscard]] QString onlyOwnerOf(const QString &path);

enum class Writing { Open, Closed, Unknown };

// Whether some program has the file open for writing. The kernel tells that only of files on a local disk, and only to their
// owner or to a process with CAP_LEASE. Of files on shares, only some servers give away that one is being written. The path is
// the name as it is on disk, in any encoding.
[[nodiscard]] Writing writingStateOf(const QByteArray &path);

// Opens a file that may be somebody else's, for reading unless the flags say otherwise. Its owner may hold a lease on it, and the
// kernel lets others wait for 45 seconds then. Honest holders, such as file servers, give it back within milliseconds, so this
// fails with EWOULDBLOCK soon after. Nor does it wait for the other end of a pipe.
[[nodiscard]] int openDespiteLease(int folder, const QByteArray &name, int flags = O_RDONLY | O_NOFOLLOW);

// False when another process has the file open, too. Then its owner can take a lease on it as soon as this one has closed it.
// True where this process can't find out.
[[nodiscard]] bool isAloneWithFile(int file);

// True when this process may ask writingStateOf() about the files of all users.
bool mayAskAboutAllWriters();

// Returns when the names in the folder have reached the disk. Threads that ask for one folder at the same time share one flush.
[[nodiscard]] bool flushFolder(const QString &folder);

// Returns when the content of the open file has reached the disk. On failure errno says why.
[[nodiscard]] bool flushFile(int file);

// A few bytes that the file system keeps with a file or folder, also when that is renamed or copied. An empty note removes it.
// False where there is no place for notes, and when somebody else's link leads there.
[[nodiscard]] bool setNote(const QString &path, const QByteArray &note);
[[nodiscard]] QByteArray noteOf(const QString &path);

// Gives an open file or folder the attributes of users that another one has. Mac file servers keep resource forks and labels in
// them. Not every file system takes them. Both may be open with O_PATH.
void copyAttributes(int from, int to);

// Before an item is moved to another folder, this gives it the group and the access list that it would have if it had been made
// there. What belongs to others stays as it is.
void inheritRights(const QString &from, const QString &to);

// True for the error numbers that mean a full disk, no free inode or a used-up quota.
bool meansNoSpace(int error);

// True when this process lacks the rights to make files in the folder or to remove them, or when its disk is read-only. It makes
// one, since on a share access() may allow what its server then refuses. So ask only after something has failed there.
[[nodiscard]] bool lacksRightsIn(const QString &folder);

// The same without making one, as far as access() tells it. May be asked at any time.
[[nodiscard]] bool isClosed(const QString &folder);

// The bytes that an ordinary user may still write there. The folder need not exist yet. Nothing where the file system doesn't
// tell: some shares don't, nor does a disk in memory without a limit.
[[nodiscard]] std::optional<quint64> freeDiskSpace(const QString &path);

// How many files may still be made there. Nothing where the file system sets no limit.
[[nodiscard]] std::optional<quint64> freeInodes(const QString &folder);

// True when next to no bytes or inodes are left on the folder's volume, or of a quota there, and when the volume is read-only.
[[nodiscard]] bool isDiskFull(const QString &folder);

} // namespace platform
