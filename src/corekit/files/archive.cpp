#include "corekit/files/archive.h"

#include "corekit/files/file_handler.h"
#include "corekit/text/encode.h"
#include "platform/process.h"

#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QFileInfo>

#include <archive.h>
#include <archive_entry.h>

#include <memory>
#include <sys/stat.h>

namespace ZECore {

namespace {

using Reader = std::unique_ptr<::archive, decltype(&archive_read_free)>;
using Writer = std::unique_ptr<::archive, decltype(&archive_write_free)>;
using Entry = std::unique_ptr<archive_entry, decltype(&archive_entry_free)>;

constexpr size_t pieceSize = 1 << 20;
const QString macFolder = QStringLiteral("__MACOSX");

// Every component is a plain name, so nothing can be written outside.
bool isPlainPath(const QString &path)
{
    const QStringList parts = path.split(u'/', Qt::SkipEmptyParts);
    return !path.isEmpty() && !path.startsWith(u'/') && !path.contains(QChar(0)) && !parts.isEmpty() &&
           !parts.contains(QStringLiteral(".."));
}

QString nameOf(archive_entry *entry)
{
    const char *name = archive_entry_pathname(entry);
    QString path = name ? Helmfern::Encode::decode(QByteArray(name)) : QString();
    return path.replace(u'\\', u'/');
}

bool copyData(::archive *reader, QFile &file, qint64 &bytesLeft)
{
    const void *data;
    size_t size;
    la_int64_t offset;
    while (true) {
        const int result = archive_read_data_block(reader, &data, &size, &offset);
        if (result == ARCHIVE_EOF)
            return true;
        bytesLeft -= qint64(size);
        if (result != ARCHIVE_OK || bytesLeft < 0 || !file.seek(offset) ||
            file.write(static_cast<const char *>(data), qint64(size)) != qint64(size))
            return false;
    }
}

bool extractEntry(::archive *reader, archive_entry *entry, const QString &folder, qint64 &bytesLeft)
{
    const QString name = nameOf(entry);
    const auto type = archive_entry_filetype(entry);
    if (!isPlainPath(name) || archive_entry_symlink(entry) || archive_entry_hardlink(entry) ||
        (type != AE_IFREG && type != AE_IFDIR))
        return false;
    const QString path = folder + u'/' + QDir::cleanPath(name);
    if (type == AE_IFDIR)
        return QDir().mkpath(path);
    if (!QDir().mkpath(QFileInfo(path).path()) || QFileInfo::exists(path))
        return false;
    QFile file(path);
    if (!file.open(QIODevice::WriteOnly) || !copyData(reader, file, bytesLeft) || !file.flush())
        return false;
    if (archive_entry_mtime_is_set(entry))
        file.setFileTime(QDateTime::fromSecsSinceEpoch(archive_entry_mtime(entry)), QFileDevice::FileModificationTime);
    return true;
}

bool extractAll(::archive *reader, const QString &folder, ArchiveLimits limits)
{
    archive_entry *entry;
    int entries = 0;
    while (true) {
        const int result = archive_read_next_header(reader, &entry);
        if (result == ARCHIVE_EOF)
            return entries > 0;
        if (result < ARCHIVE_WARN || ++entries > limits.entries || !extractEntry(reader, entry, folder, limits.bytes))
            return false;
    }
}

// Into a folder beside the wanted one first: what fails half-way is never seen.
template<class Extract>
bool extractBeside(const QString &folder, const Extract &extract)
{
    const QString fresh = FileHandler::createTempFolderForFile(QStringLiteral("unpacked"), folder);
    if (fresh.isEmpty())
        return false;
    FileAutoCleaner cleaner(fresh);
    if (!extract(fresh))
        return false;
    for (const QFileInfo &item : QDir(fresh).entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot))
        if (!FileHandler::rename(item.absoluteFilePath(), folder + u'/' + item.fileName()))
            return false;
    return true;
}

bool extractArchive(const QString &path, const QString &folder, const QString &password, ArchiveLimits limits,
                    int (*format)(::archive *), int (*otherFormat)(::archive *) = nullptr)
{
    return extractBeside(folder, [&](const QString &fresh) {
        const Reader reader(archive_read_new(), archive_read_free);
        format(reader.get());
        if (otherFormat)
            otherFormat(reader.get());
        if (!password.isEmpty())
            archive_read_add_passphrase(reader.get(), password.toUtf8());
        return archive_read_open_filename(reader.get(), QFile::encodeName(path), pieceSize) == ARCHIVE_OK &&
               extractAll(reader.get(), fresh, limits);
    });
}

bool addFile(::archive *writer, const QString &path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return false;
    while (true) {
        const QByteArray piece = file.read(pieceSize);
        if (piece.isEmpty())
            return file.error() == QFile::NoError;
        if (archive_write_data(writer, piece.constData(), size_t(piece.size())) != piece.size())
            return false;
    }
}

bool addEntry(::archive *writer, const QString &path, const QString &name)
{
    struct stat info;
    if (::lstat(QFile::encodeName(path), &info) != 0 || S_ISLNK(info.st_mode))
        return true; // links are never followed
    const Entry entry(archive_entry_new(), archive_entry_free);
    archive_entry_copy_stat(entry.get(), &info);
    archive_entry_set_pathname_utf8(entry.get(), (S_ISDIR(info.st_mode) ? name + u'/' : name).toUtf8());
    if (archive_write_header(writer, entry.get()) < ARCHIVE_WARN)
        return false;
    if (S_ISREG(info.st_mode))
        return addFile(writer, path);
    for (const QFileInfo &item :
         QDir(path).entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot | QDir::System, QDir::Name))
        if (!addEntry(writer, item.absoluteFilePath(), name + u'/' + item.fileName()))
            return false;
    return true;
}

QByteArray optionsFor(const QString &password, int level)
{
    QByteArray options = "zip:hdrcharset=UTF-8";
    options += level == 0 ? ",zip:compression=store" : ",zip:compression=deflate";
    if (level > 0)
        options += ",zip:compression-level=" + QByteArray::number(std::min(level, 9));
    if (!password.isEmpty())
        options += ",zip:encryption=aes256";
    return options;
}

template<class Add>
bool writeZip(const QString &archive, const QString &password, int level, const Add &add)
{
    const QString fresh = archive + QStringLiteral(".part");
    FileAutoCleaner cleaner(fresh);
    {
        const Writer writer(archive_write_new(), archive_write_free);
        archive_write_set_format_zip(writer.get());
        if (archive_write_set_options(writer.get(), optionsFor(password, level)) != ARCHIVE_OK)
            return false;
        if (!password.isEmpty())
            archive_write_set_passphrase(writer.get(), password.toUtf8());
        if (archive_write_open_filename(writer.get(), QFile::encodeName(fresh)) != ARCHIVE_OK || !add(writer.get()) ||
            archive_write_close(writer.get()) != ARCHIVE_OK)
            return false;
    }
    return FileHandler::replace(fresh, archive);
}

// What an outside program has unpacked passes the same check.
bool holdsOnlyPlainFiles(const QString &folder)
{
    QDirIterator item(folder, QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot,
                      QDirIterator::Subdirectories);
    while (item.hasNext()) {
        item.next();
        if (item.fileInfo().isSymLink() || !(item.fileInfo().isFile() || item.fileInfo().isDir()))
            return false;
    }
    return true;
}

} // namespace

bool ZipHelper::compressItem(const QString &item, const QString &archive, const QString &password, int level,
                             const QString &innerName)
{
    const QString name = innerName.isEmpty() ? QFileInfo(item).fileName() : innerName;
    return QFileInfo::exists(item) &&
           writeZip(archive, password, level, [&](::archive *writer) { return addEntry(writer, item, name); });
}

bool ZipHelper::compressFolderContents(const QString &folder, const QString &archive, const QString &password, int level)
{
    return QFileInfo(folder).isDir() && writeZip(archive, password, level, [&](::archive *writer) {
               for (const QFileInfo &item :
                    QDir(folder).entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot, QDir::Name))
                   if (!addEntry(writer, item.absoluteFilePath(), item.fileName()))
                       return false;
               return true;
           });
}

bool ZipHelper::extractFiles(const QString &archive, const QString &folder, const QString &password, ArchiveLimits limits)
{
    return extractArchive(archive, folder, password, limits, archive_read_support_format_zip);
}

bool RarHelper::extractFiles(const QString &archive, const QString &folder, const QString &password, ArchiveLimits limits)
{
    if (password.isEmpty())
        return extractArchive(archive, folder, {}, limits, archive_read_support_format_rar, archive_read_support_format_rar5);
    return extractBeside(folder, [&](const QString &fresh) {
        const auto run = platform::runProgram(
            QStringLiteral("unar"), {"-quiet", "-no-directory", "-password", password, "-output-directory", fresh, archive});
        return run.end == platform::RunResult::Finished && run.exitCode == 0 && holdsOnlyPlainFiles(fresh) &&
               FileHandler::getByteCount(fresh) <= limits.bytes;
    });
}

bool AppleDouble::isDotUnderScore(const QString &fileName)
{
    return fileName.startsWith(QStringLiteral("._")) && fileName.size() > 2;
}

QString AppleDouble::getDotUnderScore(const QString &path)
{
    const QFileInfo item(path);
    const QString companion = item.path() + QStringLiteral("/._") + item.fileName();
    return QFileInfo::exists(companion) ? companion : QString();
}

bool AppleDouble::assemble__MACOSXFolder(const QString &job, const QString &folder)
{
    const QString base = QFileInfo(job).path(), target = folder + u'/' + macFolder;
    QStringList companions;
    if (const QString own = getDotUnderScore(job); !own.isEmpty())
        companions << own;
    QDirIterator items(job, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
    while (items.hasNext())
        if (isDotUnderScore(QFileInfo(items.next()).fileName()))
            companions << items.filePath();
    for (const QString &companion : std::as_const(companions)) {
        const QString to = target + companion.mid(base.size());
        if (!QDir().mkpath(QFileInfo(to).path()) || !FileHandler::copy(companion, to))
            return false;
    }
    return true;
}

bool AppleDouble::dismantle__MACOSXFolder(const QString &folder)
{
    const QString source = folder + u'/' + macFolder;
    for (const QString &file : FileHandler::getFileList(source)) {
        const QString to = folder + u'/' + file;
        if (QFileInfo(QFileInfo(to).path()).isDir() && !FileHandler::replace(source + u'/' + file, to))
            return false;
    }
    return !QFileInfo::exists(source) || FileHandler::remove(source);
}

} // namespace ZECore
