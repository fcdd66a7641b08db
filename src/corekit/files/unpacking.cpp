#include "corekit/files/unpacking.h"

#include "corekit/files/disk_room.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/job_name.h"
#include "corekit/files/rar_index.h"
#include "corekit/files/utf8_locale.h"
#include "corekit/files/zip_index.h"
#include "corekit/text/encode.h"
#include "platform/files.h"
#include "platform/regular_file.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QSet>
#include <QStringEncoder>
#include <QTemporaryDir>

#include <archive.h>
#include <archive_entry.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <memory>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr size_t readBlockSize = 1 << 20;

// What the archive library answers about content that it can't make out: it is damaged, or packed by a method that the library
// lacks.
constexpr int unknownFormat = EILSEQ;

// The index at the end of a ZIP archive lists all entries. One that is cut off has none.
enum class ArchiveFormat { Zip, ZipIndex, ZipWithoutIndex, Rar };

// The CRC-32 of each entry, in order, as far as it is known.
using Checksums = QList<std::optional<quint32>>;

// What became of an archive whose content this machine could not write. People would ask for a damaged one again.
ArchiveResult notWritten(int error)
{
    if (platform::meansNoSpace(error))
        return {.lacksSpace = true};
    return {.refusal = u"The archive can't be unpacked: %1"_s, .refusedEntry = platform::textOfError(error)};
}

// Relative, without "..": empty for a name that could lead elsewhere.
QString safeName(archive_entry *entry)
{
    const char *bytes = archive_entry_pathname(entry);
    const bool isTooLong = bytes && std::strlen(bytes) > PATH_MAX;
    const QString name = bytes && !isTooLong ? nameOfEntry(QByteArray(bytes)).replace(u'\\', u'/') : QString();
    const bool leadsElsewhere = name.startsWith(u'/') || name.split(u'/').contains(u".."_s);
    return leadsElsewhere || name.contains(QChar(0)) ? QString() : QDir::cleanPath(name);
}

QString withFittingNames(const QString &path)
{
    QStringList names = path.split(u'/');
    std::ranges::transform(names, names.begin(), JobName::fitting);
    return names.join(u'/');
}

bool isPlain(archive_entry *entry)
{
    return !safeName(entry).isEmpty() && !archive_entry_symlink(entry) && !archive_entry_hardlink(entry);
}

class Unpacking
{
public:
    Unpacking(::archive *reader, const QString &folder, const ArchiveLimits &limits, const Checksums *checksums,
              QHash<QString, QStringList> spellings)
        : m_reader(reader), m_folder(folder), m_limits(limits), m_checksums(checksums), m_spellings(std::move(spellings)),
          m_room(folder)
    {
    }

    // The archive tells how many bytes it holds, which may be wrong.
    ArchiveResult takeAll(quint64 toldBytes)
    {
        const qint64 bytes = toldBytes <= quint64(m_limits.bytes) ? qint64(toldBytes) : 0;
        m_result.isDone = m_room.reserve(bytes) ? takeEntries() : failToWrite(ENOSPC);
        return m_result;
    }

    // True when another program may still be able to read the archive.
    bool lacksMethod() const { return m_lacksMethod; }

private:
    bool takeEntries()
    {
        archive_entry *entry = nullptr;
        for (int count = 0;; ++count) {
            const int result = archive_read_next_header(m_reader, &entry);
            if (result == ARCHIVE_EOF)
                return count > 0 && (!m_checksums || count == m_checksums->size());
            m_checksum = 0;
            if (result < ARCHIVE_WARN)
                return failToRead();
            if (count >= m_limits.entries || !take(entry) ||
                (m_checksums && m_checksums->value(count).value_or(m_checksum) != m_checksum))
                return false;
        }
    }

    bool take(archive_entry *entry)
    {
        if (safeName(entry).isEmpty())
            return refuseEntry(u"The archive holds a name that leads out of it: '%1'"_s, entry);
        if (!isPlain(entry))
            return refuseEntry(u"The archive holds a link: '%1'"_s, entry);
        if (safeName(entry).count(u'/') >= m_limits.depth)
            return refuseEntry(u"The archive holds too many folders in each other: '%1'"_s, entry);
        if (!m_room.take(bytesOfEntry))
            return failToWrite(ENOSPC);
        const auto type = archive_entry_filetype(entry);
        const QString path = m_folder + u'/' + withFittingNames(spelledName(entry));
        if (type == AE_IFDIR)
            return QDir().mkpath(path) || failToWrite(errno);
        return type == AE_IFREG && (QDir().mkpath(QFileInfo(path).path()) || failToWrite(errno)) && takeFile(path, entry);
    }

    // Differs from the safe name only where the archive has several spellings of it.
    QString spelledName(archive_entry *entry)
    {
        const QString name = safeName(entry);
        const auto spellings = m_spellings.find(name.normalized(QString::NormalizationForm_C));
        return spellings == m_spellings.end() || spellings->isEmpty() ? name : spellings->takeFirst();
    }

    bool takeFile(const QString &path, archive_entry *entry)
    {
        QFile file(path);
        if (file.exists())
            return refuseEntry(u"The archive holds two files of the same name: '%1'"_s, entry);
        if (!file.open(QIODevice::NewOnly | QIODevice::WriteOnly | QIODevice::Unbuffered))
            return failToWrite(errno);
        if (!takeContent(file))
            return false;
        if (archive_entry_mtime_is_set(entry))
            file.setFileTime(QDateTime::fromSecsSinceEpoch(archive_entry_mtime(entry)), QFileDevice::FileModificationTime);
        // Some shares tell only now that they could not write it.
        file.close();
        return file.error() == QFileDevice::NoError || failToWrite(errno);
    }

    bool takeContent(QFile &file)
    {
        while (!m_limits.stop.stop_requested()) {
            const void *data = nullptr;
            size_t size = 0;
            la_int64_t offset = 0;
            const int result = archive_read_data_block(m_reader, &data, &size, &offset);
            if (result == ARCHIVE_EOF)
                return true;
            m_limits.bytes -= qint64(size);
            if (result != ARCHIVE_OK && !(result == ARCHIVE_WARN && hasCutSizes()))
                return failToRead();
            if (m_limits.bytes < 0)
                return false;
            if (!m_room.take(qint64(size)))
                return failToWrite(ENOSPC);
            if (!file.seek(offset) || file.write(static_cast<const char *>(data), qint64(size)) != qint64(size))
                return failToWrite(errno);
            if (m_checksums && size > 0)
                m_checksum = quint32(crc32_z(m_checksum, static_cast<const Bytef *>(data), size));
        }
        return false;
    }

    // The library then warns that a large entry has another size. Its checksum decides.
    bool hasCutSizes() const
    {
        return m_checksums && (archive_format(m_reader) & ARCHIVE_FORMAT_BASE_MASK) == ARCHIVE_FORMAT_ZIP;
    }

    bool failToRead()
    {
        m_lacksMethod = archive_errno(m_reader) == unknownFormat;
        return false;
    }

    bool failToWrite(int error)
    {
        m_result = notWritten(error);
        return false;
    }

    bool refuseEntry(const QString &why, archive_entry *entry)
    {
        const char *name = archive_entry_pathname(entry);
        m_result.refusal = why;
        m_result.refusedEntry = name ? nameOfEntry(QByteArray(name)) : QString();
        return false;
    }

    ::archive *const m_reader;
    const QString m_folder;

    // What is left of the limits.
    ArchiveLimits m_limits;

    // Null when the library compares the checksums itself.
    const Checksums *const m_checksums;

    // What is left of findSpellings().
    QHash<QString, QStringList> m_spellings;

    DiskRoom m_room;

    // The checksum of the current entry so far.
    quint32 m_checksum = 0;

    bool m_lacksMethod = false;

    ArchiveResult m_result;
};

using Reader = std::unique_ptr<::archive, decltype(&archive_read_free)>;

Reader openArchive(ArchiveFormat format, const QString &path, const QString &password)
{
    Reader reader(archive_read_new(), archive_read_free);
    if (format == ArchiveFormat::Zip) {
        archive_read_support_format_zip(reader.get());
    } else if (format == ArchiveFormat::ZipIndex) {
        archive_read_support_format_zip_seekable(reader.get());
    } else if (format == ArchiveFormat::ZipWithoutIndex) {
        archive_read_support_format_zip_streamable(reader.get());
    } else {
        archive_read_support_format_rar(reader.get());
        archive_read_support_format_rar5(reader.get());
    }
    // Programs on Windows write the letters of a password in one of its two code pages.
    for (const char *codePage : {"UTF-8", "IBM850", "windows-1252"})
        if (!password.isEmpty())
            archive_read_add_passphrase(reader.get(), QByteArray(QStringEncoder(codePage).encode(password)));
    platform::RegularFile file(path);
    if (!file.open(QIODevice::ReadOnly) ||
        archive_read_open_filename(reader.get(), file.pathForLibraries(), readBlockSize) != ARCHIVE_OK)
        reader.reset();
    return reader;
}

// For archives whose content the library can't read. Their entries must pass the same checks as others. Empty when one does not,
// else the bytes that they need.
std::optional<qint64> measureEntries(ArchiveFormat format, const QString &archive, ArchiveLimits limits)
{
    const Reader reader = openArchive(format, archive, {});
    qint64 bytes = 0;
    QSet<QString> files;
    archive_entry *entry = nullptr;
    while (reader) {
        const int result = archive_read_next_header(reader.get(), &entry);
        // A RAR archive may hide its entries, or some of them.
        if (result == ARCHIVE_EOF || (result < ARCHIVE_WARN && format == ArchiveFormat::Rar))
            return bytes;
        if (result < ARCHIVE_WARN)
            break;
        const qint64 size = archive_entry_size(entry);
        const QString name = safeName(entry);
        if (!isPlain(entry) || files.contains(name) || --limits.entries < 0 || size < 0 || size > limits.bytes - bytes)
            break;
        bytes += size + bytesOfEntry;
        if (archive_entry_filetype(entry) == AE_IFREG)
            files.insert(name);
    }
    return {};
}

// Empty when all names of a ZIP archive are in UTF-8, which the program recognises. It would take the "Müller" of a PC for
// Chinese.
QString codePageOfNames(const QString &archive)
{
    const Reader reader = openArchive(ArchiveFormat::ZipIndex, archive, {});
    archive_entry *entry = nullptr;
    while (reader && archive_read_next_header(reader.get(), &entry) >= ARCHIVE_WARN)
        if (const char *name = archive_entry_pathname(entry); name && !QByteArrayView(name).isValidUtf8())
            return EncodeEnvironment::runningInJapaneseEnvironment() ? u"Shift_JIS"_s : u"IBM850"_s;
    return {};
}

ArchiveResult checkAndUnpack(ArchiveFormat format, const QString &archive, const QString &folder, const QString &password,
                             ArchiveLimits limits)
{
    const Utf8Locale locale;
    const std::optional<qint64> bytes = measureEntries(format, archive, limits);
    if (!bytes)
        return {};
    const QString codePage = format == ArchiveFormat::Rar ? QString() : codePageOfNames(archive);
    return unpackByProgram(archive, folder, password, codePage, limits, *bytes);
}

// All of them or none. After a failure errno says why.
bool moveEntries(const QString &from, const QString &to)
{
    const auto entries = listFolder(diskPath(from));
    if (!entries)
        return false;
    QStringList moved;
    for (const FolderEntry &entry : *entries) {
        const QString place = to + u'/' + entry.name;
        const bool isUtf8 = entry.path.filename() == diskPath(entry.name);
        if (isUtf8 && FileHandler::rename(from + u'/' + entry.name, place)) {
            moved.append(place);
            continue;
        }
        const int error = isUtf8 ? errno : EILSEQ;
        for (const QString &path : moved)
            (void)FileHandler::remove(path);
        errno = error;
        return false;
    }
    return true;
}

struct Attempt
{
    ArchiveResult result;
    bool lacksMethod = false;
};

Attempt tryLibrary(ArchiveFormat format, const QString &archive, const QString &folder, const QString &password,
                   ArchiveLimits limits, const Checksums *checksums = nullptr, quint64 toldBytes = 0)
{
    Attempt attempt;
    attempt.result = unpackBeside(folder, [&](const QString &fresh) {
        const Utf8Locale locale;
        const Reader reader = openArchive(format, archive, password);
        if (!reader)
            return ArchiveResult();
        Unpacking unpacking(reader.get(), fresh, limits, checksums,
                            format == ArchiveFormat::Zip ? findSpellings(archive) : QHash<QString, QStringList>());
        const ArchiveResult taken = unpacking.takeAll(
            format == ArchiveFormat::Zip ? measureEntries(ArchiveFormat::ZipIndex, archive, limits).value_or(0) : toldBytes);
        attempt.lacksMethod = unpacking.lacksMethod();
        return taken;
    });
    return attempt;
}

} // namespace

ArchiveResult ZipHelper::extractFiles(const QString &archive, const QString &folder, const QString &password,
                                      ArchiveLimits limits)
{
    if (const auto checksums = findChecksumsBesideCutPlaces(archive))
        return tryLibrary(ArchiveFormat::ZipWithoutIndex, archive, folder, password, limits, &*checksums).result;
    const Attempt attempt = tryLibrary(ArchiveFormat::Zip, archive, folder, password, limits);
    if (!attempt.lacksMethod)
        return attempt.result;
    // Windows packs files of 2 GB and more with a method of its own.
    const bool lacksPassword = password.isEmpty() && isProtected(archive);
    return lacksPassword ? ArchiveResult() : checkAndUnpack(ArchiveFormat::ZipIndex, archive, folder, password, limits);
}

ArchiveResult unpackRar(const QString &archive, const QString &folder, const RarIndex &index, ArchiveLimits limits)
{
    const Attempt attempt = tryLibrary(ArchiveFormat::Rar, archive, folder, {}, limits, &index.checksums, index.bytes);
    return attempt.lacksMethod ? unpackRarByProgram(archive, folder, {}, limits) : attempt.result;
}

ArchiveResult unpackRarByProgram(const QString &archive, const QString &folder, const QString &password, ArchiveLimits limits)
{
    return checkAndUnpack(ArchiveFormat::Rar, archive, folder, password, limits);
}

bool ZipHelper::isProtected(const QString &archive)
{
    const Utf8Locale locale;
    const Reader reader = openArchive(ArchiveFormat::Zip, archive, {});
    archive_entry *entry = nullptr;
    while (reader && archive_read_next_header(reader.get(), &entry) >= ARCHIVE_WARN) {
        if (archive_entry_is_encrypted(entry))
            return true;
    }
    // An archive with encrypted names lists no entries.
    return reader && archive_read_has_encrypted_entries(reader.get()) > 0;
}

ArchiveResult unpackBeside(const QString &folder, const std::function<ArchiveResult(const QString &)> &unpack)
{
    QTemporaryDir fresh(folder + u"/.unpacking-XXXXXX"_s);
    if (!fresh.isValid())
        return notWritten(errno);
    const ArchiveResult result = unpack(fresh.path());
    // The content must be on disk before the caller removes the archive.
    const bool isLost = result.isDone && !(FileHandler::flush(fresh.path()) && moveEntries(fresh.path(), folder));
    return isLost ? notWritten(errno) : result;
}

} // namespace ZECore
