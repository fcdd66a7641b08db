#include "corekit/files/file_handler.h"

#include "corekit/log/log_interface.h"
#include "corekit/text/name_text.h"
#include "platform/files.h"
#include "platform/paths.h"

#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QFileInfo>
#include <QLocale>
#include <QSet>
#include <QUuid>

#include <condition_variable>
#include <fcntl.h>
#include <filesystem>
#include <mutex>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace ZECore {

namespace {

namespace fs = std::filesystem;

constexpr auto answersWithin = std::chrono::seconds(10);

std::mutex tempMutex;
QString tempFolder;

fs::path nativePath(const QString &path)
{
    return fs::path(QFile::encodeName(path).toStdString());
}

QString hiddenBeside(const QString &path)
{
    return QFileInfo(path).path() + QStringLiteral("/.") + QUuid::createUuid().toString(QUuid::Id128) + QStringLiteral(".part");
}

struct Descriptor
{
    explicit Descriptor(int value) : number(value) {}
    ~Descriptor()
    {
        if (number >= 0)
            ::close(number);
    }
    Descriptor(const Descriptor &) = delete;
    Descriptor &operator=(const Descriptor &) = delete;
    int number;
};

bool copyFile(const fs::path &from, const fs::path &to, bool flush)
{
    const Descriptor in(::open(from.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
    struct stat info;
    if (in.number < 0 || ::fstat(in.number, &info) != 0)
        return false;
    const Descriptor out(::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC | O_NOFOLLOW, info.st_mode & 0777));
    if (out.number < 0)
        return false;
    while (true) {
        ssize_t copied = ::copy_file_range(in.number, nullptr, out.number, nullptr, 1 << 30, 0);
        if (copied < 0 && (errno == EXDEV || errno == EINVAL || errno == ENOSYS || errno == EOPNOTSUPP))
            copied = ::sendfile(out.number, in.number, nullptr, 1 << 30);
        if (copied < 0 && errno != EINTR)
            return false;
        if (copied == 0)
            break;
    }
    const timespec times[2] = {info.st_atim, info.st_mtim};
    ::futimens(out.number, times);
    return !flush || ::fsync(out.number) == 0;
}

bool copyTree(const fs::path &from, const fs::path &to, bool flush)
{
    struct stat info;
    std::error_code error;
    if (::lstat(from.c_str(), &info) != 0)
        return false;
    if (S_ISLNK(info.st_mode)) {
        fs::copy_symlink(from, to, error);
        return !error;
    }
    if (!S_ISDIR(info.st_mode))
        return S_ISREG(info.st_mode) && copyFile(from, to, flush);
    if (::mkdir(to.c_str(), (info.st_mode & 0777) | 0700) != 0)
        return false;
    fs::directory_iterator entry(from, error);
    for (; !error && entry != fs::directory_iterator(); entry.increment(error)) {
        if (!copyTree(entry->path(), to / entry->path().filename(), flush))
            return false;
    }
    const timespec times[2] = {info.st_atim, info.st_mtim};
    ::utimensat(AT_FDCWD, to.c_str(), times, 0);
    return !error;
}

// Copied under a hidden name and shown when complete. A name that is hidden itself needs no other.
bool copyThenShow(const QString &from, const QString &to, bool flush)
{
    const bool isHidden = QFileInfo(to).fileName().startsWith(u'.');
    const QString hidden = isHidden ? to : hiddenBeside(to);
    if (copyTree(nativePath(from), nativePath(hidden), flush) &&
        (isHidden || platform::moveWithoutReplacing(hidden, to) == platform::MoveResult::Moved))
        return true;
    FileHandler::remove(hidden);
    return false;
}

// Questions to a share that no longer answers hang; while one does, all others about the same folder's root are answered with no.
struct Question
{
    std::mutex mutex;
    std::condition_variable changed;
    bool answered = false, exists = false;
};

QString mountOf(const QString &folder)
{
    const QStringList parts = folder.split(u'/', Qt::SkipEmptyParts);
    return parts.mid(0, 2).join(u'/');
}

std::mutex hangingMutex;
QSet<QString> hanging;

} // namespace

bool FileHandler::rename(const QString &from, const QString &to, ILogInterface *log)
{
    switch (platform::moveWithoutReplacing(from, to)) {
    case platform::MoveResult::Moved:
        return true;
    case platform::MoveResult::OtherFileSystem:
        if (copyThenShow(from, to, true)) {
            if (!remove(from) && log)
                log->log(LogType::Warning, QStringLiteral("Failed to remove file '%1'"), from);
            return true;
        }
        return false;
    default:
        return false;
    }
}

bool FileHandler::replace(const QString &from, const QString &to)
{
    if (!QFileInfo::exists(to) && !QFileInfo(to).isSymLink())
        return rename(from, to);
    const bool folders = QFileInfo(from).isDir() || QFileInfo(to).isDir();
    if (!folders && ::rename(QFile::encodeName(from), QFile::encodeName(to)) == 0)
        return true;
    const QString old = hiddenBeside(to);
    if (platform::moveWithoutReplacing(to, old) != platform::MoveResult::Moved)
        return false;
    if (rename(from, to)) {
        remove(old);
        return true;
    }
    (void)platform::moveWithoutReplacing(old, to);
    return false;
}

bool FileHandler::copy(const QString &from, const QString &to, ILogInterface *)
{
    return !QFileInfo::exists(to) && copyThenShow(from, to, false);
}

// Only a path that names its target step by step, below a top-level folder: "/..", "/a/.." and "/etc" all lead to too much.
bool FileHandler::isRemovable(const QString &path)
{
    const QStringList steps = path.split(u'/', Qt::SkipEmptyParts);
    const bool isPlain = !steps.contains(QStringLiteral("..")) && !steps.contains(QStringLiteral("."));
    return path.startsWith(u'/') && isPlain && !path.contains(QChar(0)) && steps.size() >= 2;
}

bool FileHandler::remove(const QString &path)
{
    if (!isRemovable(path))
        return false;
    std::error_code error;
    fs::remove_all(nativePath(path), error); // a link goes, not what it leads to
    return !error;
}

bool FileHandler::removeFolder(const QString &path)
{
    return QFileInfo(path).isDir() && remove(path);
}

bool FileHandler::cleanupFolder(const QString &path)
{
    if (!isRemovable(path))
        return false;
    bool all = true;
    std::error_code error;
    for (fs::directory_iterator entry(nativePath(path), error); !error && entry != fs::directory_iterator();
         entry.increment(error)) {
        std::error_code failed;
        fs::remove_all(entry->path(), failed);
        all = all && !failed;
    }
    return all && !error;
}

bool FileHandler::moveToRecycleBin(const QString &path)
{
    return isRemovable(path) && QFile::moveToTrash(path);
}

qint64 FileHandler::getByteCount(const QString &path)
{
    const QFileInfo info(path);
    if (!info.isDir() || info.isSymLink())
        return info.size();
    qint64 bytes = 0;
    std::error_code error;
    for (fs::recursive_directory_iterator entry(nativePath(path), error); !error && entry != fs::recursive_directory_iterator();
         entry.increment(error)) {
        std::error_code unknown;
        if (entry->is_regular_file(unknown) && !entry->is_symlink(unknown))
            bytes += qint64(entry->file_size(unknown));
    }
    return bytes;
}

int FileHandler::getFileCount(const QString &path)
{
    return QFileInfo(path).isDir() ? int(getFileList(path).size()) : QFileInfo::exists(path);
}

QStringList FileHandler::getFileList(const QString &path)
{
    QStringList files;
    QDirIterator entry(path, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
    while (entry.hasNext())
        files << entry.next().mid(path.size() + 1);
    files.sort();
    return files;
}

std::optional<quint64> FileHandler::getFreeSpace(const QString &path)
{
    return platform::freeDiskSpace(path);
}

std::optional<QByteArray> FileHandler::readFile(const QString &path)
{
    QFile file(path);
    return !path.isEmpty() && file.open(QIODevice::ReadOnly) ? std::optional(file.readAll()) : std::nullopt;
}

bool FileHandler::checkAccess(const QString &path)
{
    if (!QFileInfo(path).isDir())
        return !platform::isOpenForWriting(path);
    const QStringList files = getFileList(path);
    return std::none_of(files.begin(), files.end(),
                        [&](const QString &file) { return platform::isOpenForWriting(path + u'/' + file); });
}

bool FileHandler::isReachable(const QString &folder)
{
    const QString mount = mountOf(folder);
    {
        const std::lock_guard lock(hangingMutex);
        if (hanging.contains(mount))
            return false;
    }
    const auto question = std::make_shared<Question>();
    std::thread([question, folder, mount] {
        const bool exists = QFileInfo::exists(folder);
        {
            const std::lock_guard lock(question->mutex);
            question->exists = exists;
            question->answered = true;
        }
        question->changed.notify_all();
        const std::lock_guard lock(hangingMutex);
        hanging.remove(mount);
    }).detach();
    std::unique_lock lock(question->mutex);
    if (question->changed.wait_for(lock, answersWithin, [&] { return question->answered; }))
        return question->exists;
    const std::lock_guard hangs(hangingMutex);
    hanging.insert(mount);
    return false;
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
    return parent + u'/' + QUuid::createUuid().toString(QUuid::Id128).left(12) + u'_' + sanitizeNameKeepTail(name).left(80);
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
    qsizetype from = 0, to = path.size();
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
    for (const QString &path : std::as_const(paths_))
        FileHandler::remove(path);
}

void FileAutoCleaner::add(const QString &path)
{
    if (!path.isEmpty())
        paths_ << path;
}

void FileAutoCleaner::removeFromList(const QString &path)
{
    paths_.removeAll(path);
}

} // namespace ZECore
