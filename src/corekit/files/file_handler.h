#pragma once

#include "corekit/files/known_mounts.h"
#include "corekit/log/log_interface.h"

#include <QByteArray>
#include <QFileInfo>
#include <QString>
#include <QStringList>

#include <chrono>
#include <functional>
#include <memory>
#include <optional>

namespace platform {
class FolderHandle;
class RegularFile;
} // namespace platform

namespace ZECore {

// Unknown: the folder is missing, not mounted or does not answer, so the file may come back with it.
enum class Presence { There, Gone, Unknown };

// Operations on files and folder trees. One that answers true was done completely; one that fails leaves source and target as
// they were. Links are never followed. Any thread.
struct FileHandler
{
    // Moves the item, also to another volume. Fails when `to` exists, and when somebody writes to the item while it is copied
    // there.
    static bool rename(const QString &from, const QString &to, ILogInterface * = nullptr);

    // As rename(), but what has the name `to` is replaced. Within one volume, errno says why it has failed.
    static bool replace(const QString &from, const QString &to);

    // Copies the item with its times. The copy gets its name when it is complete. What a killed server has copied so far, the
    // next one removes.
    static bool copy(const QString &from, const QString &to, ILogInterface * = nullptr);

    // True when the item holds what the original does, with its times. False for the original itself, by whatever path.
    static bool isCopyOf(const QString &copy, const QString &original);

    // False for relative and top-level paths, and those with "." or "..": a missing or wrong setting must never empty the disk.
    // Everything that removes asks this first.
    static bool isRemovable(const QString &path);

    // Removes a file, or a folder with its content.
    static bool remove(const QString &path);

    // As remove(), for what has this name in an open folder.
    static bool remove(const platform::FolderHandle &folder, const QByteArray &name);

    // As remove(), but refuses what is no folder.
    static bool removeFolder(const QString &path);

    // Removes what copies and moves of a killed program have left below the folder. All of it exists elsewhere.
    static void removeUnfinished(const QString &folder);

    // Empties the folder and keeps it.
    static bool cleanupFolder(const QString &path);

    static bool moveToRecycleBin(const QString &path);

    // Returns when the file or tree has reached the disk, so that what it was made from may be removed.
    static bool flush(const QString &path);

    // The size of a file, or the sum over all files of a folder.
    static qint64 getByteCount(const QString &path);

    static int getFileCount(const QString &path);

    // The files below the folder, as sorted relative paths.
    static QStringList getFileList(const QString &path);

    // Empty when the volume can't be asked; that is no reason to stop anything.
    static std::optional<quint64> getFreeSpace(const QString &path);

    // Opens a file to read it. When something is there and can't be read, the log tells why.
    static bool openToRead(platform::RegularFile &, ILogInterface &);

    // Reads what RegularFile opens. With a log, it tells as openToRead() does.
    static std::optional<QByteArray> readFile(const QString &path, ILogInterface * = nullptr);

    // Copies a file that may lie on a share. False when that falls silent for ten seconds, when the file can't be read to its
    // end, and when there is no room for the copy.
    static bool fetch(const QString &path, const QString &copy);

    // Asks about a path that may lie on a share. Empty when that does not answer within ten seconds. The question goes on then,
    // so it may use nothing but the path.
    template<typename Answer>
    static std::optional<Answer> ask(Answer (*question)(const QString &), const QString &path)
    {
        return askOn(KnownMounts::mountOf(path), question, path);
    }

    // The same for a question about the item itself: where its name is a link, nobody is asked what lies behind that.
    template<typename Answer>
    static std::optional<Answer> askOfItem(Answer (*question)(const QString &), const QString &path)
    {
        return askOn(KnownMounts::mountOfItem(path), question, path);
    }

    // Empty when the path's share is not mounted, or does not answer.
    static std::optional<bool> exists(const QString &path);

    // Without links. Empty when the path does not exist, and when its share does not answer.
    static QString canonicalPath(const QString &path);

    // What the system knows of the item: its kind, size, owner, our rights to it and its path without links. To read that from
    // the result asks nobody any more. Empty when the path does not exist, and when its share is not mounted or does not answer.
    static std::optional<QFileInfo> infoOf(const QString &path);

    // Replaces the ten seconds for the calling thread: a window can't wait that long.
    static void setPatience(std::chrono::milliseconds);

    // True when exists() says so.
    static bool isReachable(const QString &folder);

    // True when calls on the folder return, whether it exists or not.
    static bool answers(const QString &folder);

    // True when the path's folder is missing, not mounted or does not answer.
    static bool isAway(const QString &path);

    // Whether an item of that name is there; a link that leads nowhere is.
    static Presence presenceOf(const QString &path);

    // Makes a new empty folder that only its owner may enter. The path is empty when that failed.
    static QString createTempFolderForFile(const QString &name, const QString &parent = {});

    // A path that nothing has yet, in `folder` or else in the temporary folder. Empty when that folder can't be made.
    static QString getTempFilePath(const QString &name, const QString &folder = {});

    static void setTempFolder(const QString &);

    static QString findFileDepthFirst(const QString &folder, const QString &name);

    static QString splitOffSlashesFromPath(const QString &, bool leading = true, bool trailing = true);

    // Empty unless `name` is one plain component.
    static QString childPath(const QString &folder, const QString &name);

    static QString formatSize(qint64 bytes);

private:
    // False when the share does not answer the question in time.
    static bool returns(const platform::Mount &, const std::function<void()> &question);

    template<typename Answer>
    static std::optional<Answer> askOn(const platform::Mount &mount, Answer (*question)(const QString &), const QString &path)
    {
        const auto answer = std::make_shared<Answer>();
        return returns(mount, [=] { *answer = question(path); }) ? std::optional(*answer) : std::nullopt;
    }
};

// Removes the files and folders that it holds when it goes out of scope.
class FileAutoCleaner
{
public:
    explicit FileAutoCleaner(const QString &path = {});
    ~FileAutoCleaner();

    void add(const QString &path);
    void removeFromList(const QString &path);

private:
    QStringList m_paths;
};

} // namespace ZECore
