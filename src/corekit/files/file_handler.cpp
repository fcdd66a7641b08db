#include "corekit/files/file_handler.h"

#include "corekit/base/in_parallel.h"
#include "corekit/files/apple_double.h"
#include "corekit/files/extent.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/job_name.h"
#include "corekit/files/leftovers.h"
#include "corekit/files/path_text.h"
#include "corekit/files/tree_copy.h"
#include "corekit/log/log_interface.h"
#include "corekit/text/name_text.h"
#include "platform/files.h"
#include "platform/folder_handle.h"
#include "platform/paths.h"
#include "platform/regular_file.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QLocale>
#include <QStandardPaths>
#include <QUuid>

#include <atomic>
#include <cerrno>
#include <climits>
#include <fcntl.h>
#include <filesystem>
#include <mutex>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

namespace fs = std::filesystem;

std::mutex tempMutex;
QString tempFolder;

QString textOf(const fs::path &path)
{
    return QFile::decodeName(QByteArray::fromStdString(path.string()));
}

// Also true for a link that leads nowhere.
bool existsItself(const QString &path)
{
    struct stat status;
    return ::lstat(QFile::encodeName(path), &status) == 0;
}

// rename() does nothing when the two names are links to one file, and reports success.
bool replaceFile(const platform::ItemPlace &from, const platform::ItemPlace &to)
{
    const int source = from.folder.number();
    const int target = to.folder.number();
    struct stat old;
    struct stat replaced;
    const bool isOneFile = ::fstatat(source, from.name, &old, AT_SYMLINK_NOFOLLOW) == 0 &&
                           ::fstatat(target, to.name, &replaced, AT_SYMLINK_NOFOLLOW) == 0 && old.st_dev == replaced.st_dev &&
                           old.st_ino == replaced.st_ino && old.st_nlink > 1;
    return isOneFile ? ::unlinkat(source, from.name, 0) == 0 : ::renameat(source, from.name, target, to.name) == 0;
}

QString hiddenBeside(const QString &path)
{
    return QFileInfo(path).path() + u"/."_s + QUuid::createUuid().toString(QUuid::Id128) + u".part"_s;
}

// Logs the reason in the job's log, or as a debug message when there is none. Always returns false.
bool explain(ILogInterface *log, const QString &text, const QString &reason)
{
    if (log)
        log->log(LogType::Warning, text, reason);
    else
        log_debug(QString(text).replace(u"%1"_s, reason), "FileHandler");
    return false;
}

// Copies under a hidden name, and renames the copy when it is complete. One that has such a name itself is written directly.
bool copyThenShow(const QString &from, const QString &to, ILogInterface *log)
{
    const QString failed = u"Failed to copy %1"_s;
    if (to.isEmpty()) // What lies beside it would lie in "/".
        return explain(log, failed, u"'%1': the copy has no name"_s.arg(from));
    const QString hidden = isUnfinishedCopy(to) ? to : hiddenBeside(to);
    Leftovers::instance().settle(to);
    if (existsItself(to))
        return explain(log, failed, u"'%1': '%2' exists already"_s.arg(from, to));
    const Lease note = Leftovers::instance().noteTarget(hidden);
    TreeCopy copy;
    if (!copy.copy(QFile::encodeName(from), hidden))
        return explain(log, failed, copy.problem());
    if (hidden == to || moveOverLeftover(hidden, to) == platform::MoveResult::Moved)
        return true;
    Leftovers::instance().removeSoon(hidden);
    return explain(log, failed, u"'%1': '%2' can't be made"_s.arg(from, to));
}

// The source leaves its place in one step or not at all; only then is it deleted piece by piece. When its line breaks over that,
// nobody knows whether it has left, so the copy is the file from then on.
bool moveAcrossVolumes(const QString &from, const QString &to, ILogInterface *log)
{
    const std::optional<Extent> copied = Extent::of(QFile::encodeName(from));
    if (!copyThenShow(from, to, log))
        return false;
    if (!platform::flushFolder(QFileInfo(to).path())) {
        Leftovers::instance().removeSoon(to, copied);
        return explain(log, u"Failed to move %1"_s, u"'%1': '%2' can't be written"_s.arg(from, to));
    }
    if (hasGrown(from, copied)) {
        Leftovers::instance().removeSoon(to, copied);
        return explain(log, u"Failed to move %1"_s, u"'%1': it was changed while it was being copied"_s.arg(from));
    }
    const QString leaving = hiddenBeside(from);
    const Lease note = Leftovers::instance().noteTarget(leaving);
    const platform::MoveResult result = platform::moveWithoutReplacing(from, leaving);
    if (result != platform::MoveResult::Moved) {
        const Presence source = FileHandler::presenceOf(from);
        if (source == Presence::There && result != platform::MoveResult::FailedHalfway) {
            Leftovers::instance().removeSoon(to, copied);
            return explain(log, u"Failed to move %1"_s, u"'%1': it can't be taken from its folder"_s.arg(from));
        }
        if (source != Presence::Gone)
            Leftovers::instance().add(from, copied);
    }
    Leftovers::instance().removeSoon(leaving);
    return true;
}

// The old file keeps its name until the new one lies beside it. Under a hidden name it would be removed after a kill.
bool replaceFromOtherVolume(const QString &from, const QString &to)
{
    const QString fresh = hiddenBeside(to);
    const FileAutoCleaner cleaner(fresh);
    const bool canLeave = ::access(QFile::encodeName(QFileInfo(from).path()), W_OK) == 0;
    const std::optional<Extent> copied = Extent::of(QFile::encodeName(from));
    if (!canLeave || !copyThenShow(from, fresh, nullptr) || hasGrown(from, copied) ||
        !replaceFile(platform::ItemPlace(fresh), platform::ItemPlace(to)))
        return false;
    Leftovers::instance().forget(to);
    return platform::flushFolder(QFileInfo(to).path()) && FileHandler::remove(from);
}

// Removes what lies in an open folder, but nothing that is mounted there. Each level needs a handle, and a tree may have more
// levels than a process may have handles. Folders that lie too deep are therefore moved to the top first.
class FolderClearance
{
public:
    explicit FolderClearance(const platform::FolderHandle &top) : m_top(top) {}

    // False when something is left, or the folder isn't open.
    bool run()
    {
        bool isEmpty = false;
        do {
            m_hasMoved = false;
            isEmpty = clear(m_top, 0);
        } while (m_hasMoved);
        return isEmpty;
    }

private:
    bool clear(const platform::FolderHandle &folder, int level)
    {
        allowChanges(folder);
        const auto content = folder.content();
        if (!content)
            return false;
        bool isEmpty = true;
        for (const platform::FolderHandle::Entry &entry : *content)
            isEmpty = remove(folder, entry.name, level) && isEmpty;
        return isEmpty;
    }

    bool remove(const platform::FolderHandle &folder, const QByteArray &name, int level)
    {
        constexpr int mostLevels = 100;
        if (::unlinkat(folder.number(), name, 0) == 0 || errno == ENOENT)
            return true;
        const platform::FolderHandle inner = folder.inner(name);
        if (inner.isMountPoint())
            return false;
        if (level == mostLevels)
            return moveToTop(folder, name, inner);
        return clear(inner, level + 1) && (::unlinkat(folder.number(), name, AT_REMOVEDIR) == 0 || errno == ENOENT);
    }

    bool moveToTop(const platform::FolderHandle &folder, const QByteArray &name, const platform::FolderHandle &inner)
    {
        allowChanges(inner);
        const QByteArray newName = QUuid::createUuid().toByteArray(QUuid::Id128);
        if (::renameat(folder.number(), name, m_top.number(), newName) != 0)
            return false;
        m_hasMoved = true;
        return true;
    }

    // Folders out of archives may be closed even to their owner.
    static void allowChanges(const platform::FolderHandle &folder)
    {
        const auto rights = folder.rights();
        if (rights && (*rights & S_IRWXU) != S_IRWXU)
            (void)folder.setRights(*rights | S_IRWXU);
    }

    const platform::FolderHandle &m_top;
    bool m_hasMoved = false;
};

// Calls for each item below a folder until it answers false; links are not followed. QDir would skip names that are not UTF-8,
// and a job would lose those files.
template<typename Visit>
void forEachBelow(const QString &folder, const Visit &visit)
{
    std::error_code error;
    auto entry = fs::recursive_directory_iterator(diskPath(folder), error);
    for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) {
        if (!visit(*entry))
            return;
        if (entry.depth() == deepestLevel)
            entry.disable_recursion_pending();
    }
}

bool isFile(const fs::directory_entry &entry)
{
    std::error_code unknown;
    return fs::is_regular_file(entry.symlink_status(unknown));
}

bool flushFile(const fs::path &path)
{
    const platform::ItemPlace item(QByteArray::fromStdString(path.string()));
    const int file = platform::openDespiteLease(item.folder.number(), item.name);
    const bool isSafe = file >= 0 && platform::flushFile(file);
    if (file >= 0)
        ::close(file);
    return isSafe;
}

// The disk takes flushes that come at the same time together. One after the other, those of a folder with thousands of files
// would take so long that a remote client gives up and sends the job again. After a failure errno says why.
bool flushFiles(const std::vector<fs::path> &files)
{
    constexpr size_t filesPerThread = 50;
    constexpr size_t mostThreads = 8;
    std::atomic<int> error = 0;
    inParallel(files.size(), std::min(mostThreads, 1 + files.size() / filesPerThread), [&](size_t i) {
        if (error == 0 && !flushFile(files[i]))
            error = errno == 0 ? EIO : errno;
    });
    errno = error;
    return error == 0;
}

bool haveSameBytes(const QString &one, const QString &other)
{
    constexpr qint64 block = 1 << 20;
    platform::RegularFile first(one);
    platform::RegularFile second(other);
    if (!first.open(QIODevice::ReadOnly) || !second.open(QIODevice::ReadOnly))
        return false;
    while (true) {
        const QByteArray bytes = first.read(block);
        if (bytes != second.read(block) || first.error() != QFile::NoError || second.error() != QFile::NoError)
            return false;
        if (bytes.isEmpty())
            return true;
    }
}

} // namespace

bool FileHandler::rename(const QString &from, const QString &to, ILogInterface *log)
{
    platform::inheritRights(from, to);
    const auto result = moveOverLeftover(from, to);
    if (result == platform::MoveResult::OtherFileSystem)
        return moveAcrossVolumes(from, to, log);
    if (result != platform::MoveResult::Moved && log)
        explain(log, u"Failed to move %1"_s, u"'%1' to '%2'"_s.arg(from, to));
    return result == platform::MoveResult::Moved;
}

bool FileHandler::replace(const QString &from, const QString &to)
{
    Leftovers::instance().settle(to);
    const bool isFree = !existsItself(to) && errno == ENOENT; // Otherwise its share has just not answered.
    if (isFree)
        return rename(from, to);
    const bool folders = QFileInfo(from).isDir() || QFileInfo(to).isDir();
    const QString identity = platform::identityOf(from);
    if (!folders && (replaceFile(platform::ItemPlace(from), platform::ItemPlace(to)) || wasRenamed(from, to, identity))) {
        Leftovers::instance().forget(to);
        return true;
    }
    if (!folders && errno == EXDEV)
        return replaceFromOtherVolume(from, to);
    // When its share doesn't answer, the file may have the name by now, and must not be moved away.
    if (!existsItself(from))
        return wasRenamed(from, to, identity);
    const QString old = hiddenBeside(to);
    // The name may be free, though the first look at it got no answer.
    const bool givesWay = platform::moveWithoutReplacing(to, old) == platform::MoveResult::Moved || errno == ENOENT;
    if (givesWay && rename(from, to)) {
        (void)remove(old);
        return true;
    }
    const int error = errno;
    (void)platform::moveWithoutReplacing(old, to);
    errno = error;
    return false;
}

bool FileHandler::copy(const QString &from, const QString &to, ILogInterface *log)
{
    return copyThenShow(from, to, log);
}

bool FileHandler::isCopyOf(const QString &copy, const QString &original)
{
    const auto one = Extent::of(QFile::encodeName(copy));
    const auto other = one ? Extent::of(QFile::encodeName(original)) : std::nullopt;
    if (!other || one->fingerprint != other->fingerprint || platform::isSameItem(copy, platform::identityOf(original)))
        return false;
    // An old font is empty, and looks like any other: all its data lie in the companion. Those of other files a Mac may rewrite.
    const QString companion = AppleDouble::getDotUnderScore(copy);
    if (one->bytes == 0 && !companion.isEmpty() && !haveSameBytes(companion, AppleDouble::companionOf(original)))
        return false;
    const auto isFileCopied = [&](const QString &file) {
        const QString path = original + u'/' + file;
        const auto hasData = [&](const std::string &other) {
            const QFileInfo item(folderOf(path) + u'/' + QString::fromStdString(other));
            // A copy without the companion is not whole.
            return QFileInfo::exists(copy + u'/' + file) && (item.isDir() || item.size() > 0);
        };
        return isLeftByFileManager(fileNameOf(file).toStdString(), hasData) || haveSameBytes(copy + u'/' + file, path);
    };
    return one->isFolder ? std::ranges::all_of(getFileList(original), isFileCopied) : haveSameBytes(copy, original);
}

bool FileHandler::isRemovable(const QString &path)
{
    const QStringList steps = path.split(u'/', Qt::SkipEmptyParts);
    const bool isPlain = !steps.contains(u".."_s) && !steps.contains(u"."_s);
    return path.startsWith(u'/') && isPlain && !path.contains(QChar(0)) && steps.size() >= 2;
}

bool FileHandler::remove(const QString &path)
{
    if (!isRemovable(path))
        return false;
    const platform::ItemPlace item(path);
    if (!item.folder.isOpen())
        return errno == ENOENT || errno == ENOTDIR;
    return remove(item.folder, item.name);
}

// Removes a link itself, not what it leads to.
bool FileHandler::remove(const platform::FolderHandle &folder, const QByteArray &name)
{
    if (::unlinkat(folder.number(), name, 0) == 0 || errno == ENOENT)
        return true;
    return FolderClearance(folder.inner(name)).run() && (::unlinkat(folder.number(), name, AT_REMOVEDIR) == 0 || errno == ENOENT);
}

bool FileHandler::removeFolder(const QString &path)
{
    return isRemovable(path) && (!existsItself(path) || (QFileInfo(path).isDir() && remove(path)));
}

bool FileHandler::cleanupFolder(const QString &path)
{
    if (!isRemovable(path))
        return false;
    return FolderClearance(platform::FolderHandle(QFile::encodeName(path))).run();
}

bool FileHandler::moveToRecycleBin(const QString &path)
{
    // When the folder for the user's trash is missing, Qt makes a trash in the working folder and reports success.
    const QString userData = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation);
    const QString trash = userData + u"/Trash"_s;
    if (!isRemovable(path) || !QDir().mkpath(userData) ||
        (!QFileInfo(trash).isDir() && !QDir().mkdir(trash, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner)))
        return false;
    // For each item, the trash has a file that tells where it came from. Where its name is too long, Qt tries again without end.
    constexpr qsizetype longestName = NAME_MAX - std::string_view("-0000001.trashinfo").size();
    const QFileInfo item(path);
    const QString name = JobName::shortened(item.fileName(), longestName);
    if (name == item.fileName())
        return QFile::moveToTrash(path);
    const QString shortPath = item.path() + u'/' + name;
    if (!rename(path, shortPath))
        return false;
    if (QFile::moveToTrash(shortPath))
        return true;
    if (!rename(shortPath, path))
        log_debug(u"Can't rename file: "_s + shortPath, "FileHandler");
    return false;
}

bool FileHandler::flush(const QString &path)
{
    const QFileInfo item(path);
    if (item.isSymLink())
        return true;
    std::vector<fs::path> files;
    if (item.isDir()) {
        forEachBelow(path, [&](const fs::directory_entry &entry) {
            if (isFile(entry))
                files.push_back(entry.path());
            return true;
        });
    }
    return flushFiles(files) && flushFile(diskPath(path));
}

qint64 FileHandler::getByteCount(const QString &path)
{
    const QFileInfo info(path);
    if (info.isSymLink() || !info.isDir())
        return info.isSymLink() ? 0 : info.size();
    qint64 bytes = 0;
    forEachBelow(path, [&](const fs::directory_entry &entry) {
        std::error_code unknown;
        const auto size = isFile(entry) ? entry.file_size(unknown) : 0;
        bytes += unknown ? 0 : qint64(size);
        return true;
    });
    return bytes;
}

void FileHandler::removeUnfinished(const QString &folder)
{
    QStringList unfinished;
    forEachBelow(folder, [&](const fs::directory_entry &entry) {
        if (const QString path = textOf(entry.path()); isUnfinishedCopy(path))
            unfinished.append(path);
        return true;
    });
    for (const QString &path : std::as_const(unfinished))
        (void)remove(path);
}

int FileHandler::getFileCount(const QString &path)
{
    return QFileInfo(path).isDir() ? int(getFileList(path).size()) : QFileInfo::exists(path);
}

QStringList FileHandler::getFileList(const QString &path)
{
    QStringList files;
    const fs::path folder = diskPath(path);
    forEachBelow(path, [&](const fs::directory_entry &entry) {
        if (isFile(entry))
            files.append(textOf(entry.path().lexically_relative(folder)));
        return true;
    });
    files.sort();
    return files;
}

std::optional<quint64> FileHandler::getFreeSpace(const QString &path)
{
    return platform::freeDiskSpace(path);
}

bool FileHandler::openToRead(platform::RegularFile &file, ILogInterface &log)
{
    return file.open(QIODevice::ReadOnly) ||
           (file.exists() && explain(&log, u"Failed to read %1"_s, u"'%1': %2"_s.arg(file.fileName(), file.errorString())));
}

std::optional<QByteArray> FileHandler::readFile(const QString &path, ILogInterface *log)
{
    platform::RegularFile file(path);
    if (path.isEmpty() || !(log ? openToRead(file, *log) : file.open(QIODevice::ReadOnly)))
        return std::nullopt;
    const QByteArray content = file.readAll();
    return file.error() == QFileDevice::NoError ? std::optional(content) : std::nullopt;
}

QString FileHandler::createTempFolderForFile(const QString &name, const QString &parent)
{
    const QString path = getTempFilePath(name, parent);
    return !path.isEmpty() && ::mkdir(QFile::encodeName(path), 0700) == 0 ? path : QString();
}

QString FileHandler::getTempFilePath(const QString &name, const QString &folder)
{
    QString parent = folder;
    if (parent.isEmpty()) {
        const std::lock_guard lock(tempMutex);
        parent = tempFolder.isEmpty() ? platform::temporaryFolder() : tempFolder;
    }
    if (!QDir().mkpath(parent))
        return {};
    return parent + u'/' + QUuid::createUuid().toString(QUuid::Id128).left(12) + u'_' +
           shortenName(sanitizeNameKeepTail(name), 80);
}

void FileHandler::setTempFolder(const QString &folder)
{
    const std::lock_guard lock(tempMutex);
    tempFolder = folder;
}

QString FileHandler::findFileDepthFirst(const QString &folder, const QString &name)
{
    for (const QFileInfo &entry :
         QDir(folder).entryInfoList(QDir::AllEntries | QDir::NoDotAndDotDot | QDir::Hidden, QDir::DirsFirst | QDir::Name)) {
        if (entry.isDir() && !entry.isSymLink()) {
            const QString found = findFileDepthFirst(entry.absoluteFilePath(), name);
            if (!found.isEmpty())
                return found;
        } else if (entry.fileName() == name) {
            return entry.absoluteFilePath();
        }
    }
    return {};
}

QString FileHandler::splitOffSlashesFromPath(const QString &path, bool leading, bool trailing)
{
    qsizetype from = 0;
    qsizetype to = path.size();
    while (leading && from < to && (path[from] == u'/' || path[from] == u'\\'))
        ++from;
    while (trailing && to > from && (path[to - 1] == u'/' || path[to - 1] == u'\\'))
        --to;
    return path.mid(from, to - from);
}

QString FileHandler::childPath(const QString &folder, const QString &name)
{
    const bool plain = !name.isEmpty() && name != u"." && name != u".." && !name.contains(u'/') && !name.contains(QChar(0));
    return plain ? folder + u'/' + name : QString();
}

QString FileHandler::formatSize(qint64 bytes)
{
    return QLocale::c().formattedDataSize(bytes, 1, QLocale::DataSizeTraditionalFormat);
}

FileAutoCleaner::FileAutoCleaner(const QString &path)
{
    add(path);
}

FileAutoCleaner::~FileAutoCleaner()
{
    for (const QString &path : std::as_const(m_paths))
        FileHandler::remove(path);
}

void FileAutoCleaner::add(const QString &path)
{
    if (!path.isEmpty())
        m_paths << path;
}

void FileAutoCleaner::removeFromList(const QString &path)
{
    m_paths.removeAll(path);
}

} // namespace ZECore
