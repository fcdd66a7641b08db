/*
 * Packs a file, a folder or just a folder's contents into a ZIP archive with libarchive. Both
 * public functions give writeZip() a callback that fills a ZipWriter; add() and
 * addFolderContents() call each other to walk down the tree, and finish() closes the archive and
 * tells the outcome. The first failure clears m_isGood, which nothing sets again, so the remaining
 * steps write no more entries. All bytes go into a ".part" file that takes the archive's name only
 * at the very end.
 */
#include "corekit/files/archive.h"

#include "corekit/files/disk_room.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/path_text.h"
#include "corekit/files/unpacking.h"
#include "corekit/files/utf8_locale.h"
#include "corekit/text/name_text.h"
#include "platform/files.h"

#include <QFile>
#include <QFileInfo>
#include <QSet>
#include <QUuid>

#include <archive.h>
#include <archive_entry.h>

#include <fcntl.h>
#include <filesystem>
#include <memory>
#include <optional>
#include <sys/stat.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

namespace fs = std::filesystem;

constexpr qint64 packedPieceSize = 1 << 20;

// Packs what is on disk by the bytes of its names. A link, a device or a pipe fails the archive.
class ZipWriter
{
public:
    ZipWriter(const QString &path, const PackOptions &options)
        : m_writer(archive_write_new(), archive_write_free), m_stop(options.stop)
    {
        // The format comes first because the "zip:" options are addressed to it. Options and
        // password must be set before the archive is opened.
        archive_write_set_format_zip(m_writer.get());
        // Anything but ARCHIVE_OK fails the archive, so a refused option, such as the encryption,
        // is not silently left out.
        m_isGood = archive_write_set_options(m_writer.get(), optionsFor(options)) == ARCHIVE_OK;
        if (!options.password.isEmpty())
            archive_write_set_passphrase(m_writer.get(), options.password.toUtf8());
        m_isGood = m_isGood && archive_write_open_filename(m_writer.get(), QFile::encodeName(path)) == ARCHIVE_OK;
    }

    // For jobs: a large one would otherwise stop all flows. Nobody knows before how small it gets.
    void leaveRoomForFlows(const QString &folder, qint64 bytesToPack)
    {
        // The folder must be the one that the archive is written to. Without this call m_room
        // stays empty and addContent() doesn't ask for room.
        m_room.emplace(folder);
        m_room->reserveUpTo(bytesToPack);
    }

    void add(const fs::path &item, const QString &name)
    {
        // lstat() doesn't follow links, so a link ends in the last branch instead of being packed
        // as its target.
        struct stat status;
        if (::lstat(item.c_str(), &status) != 0) {
            m_isGood = false;
        } else if (S_ISREG(status.st_mode)) {
            addEntry(name, status);
            addContent(item, status.st_size);
        } else if (S_ISDIR(status.st_mode)) {
            // The slash marks a folder in a ZIP file. As the folder has an entry of its own, an
            // empty one isn't lost.
            addEntry(name + u'/', status);
            addFolderContents(item, name + u'/');
        } else {
            m_isGood = false;
        }
    }

    void addFolderContents(const fs::path &folder, const QString &before)
    {
        const auto entries = listFolder(folder);
        // A folder that can't be listed fails the archive. The loop below touches the entries only
        // while m_isGood holds, and so only when there are some.
        m_isGood = m_isGood && entries;
        // Two names in different encodings may read alike.
        QSet<QString> names;
        for (size_t i = 0; m_isGood && i < entries->size(); ++i) {
            QString name = entries->at(i).name;
            // Each try starts from the original name: a second "a" gets number 2, a third one
            // finds that taken and gets 3.
            for (int number = 2; names.contains(name); ++number)
                name = numberedName(entries->at(i).name, number);
            names.insert(name);
            add(entries->at(i).path, before + name);
        }
    }

    ArchiveResult finish()
    {
        const auto lacksSpace = [&] { return !m_hasRoom || platform::meansNoSpace(archive_errno(m_writer.get())); };
        ArchiveResult result{.isDone = m_isGood, .lacksSpace = !m_isGood && lacksSpace()};
        // Closing still writes the end of the archive, so it can fail, also for lack of space,
        // after every entry went well. A lack noticed before is kept.
        if (archive_write_close(m_writer.get()) != ARCHIVE_OK)
            result = {.isDone = false, .lacksSpace = result.lacksSpace || lacksSpace()};
        return result;
    }

private:
    static QByteArray optionsFor(const PackOptions &options)
    {
        // With compression and a password this gives
        // "zip:hdrcharset=UTF-8,zip:compression=deflate,zip:encryption=aes256".
        QByteArray text = "zip:hdrcharset=UTF-8";
        text += options.compresses ? ",zip:compression=deflate" : ",zip:compression=store";
        if (!options.password.isEmpty())
            text += ",zip:encryption=aes256";
        return text;
    }

    void addEntry(const QString &name, const struct stat &status)
    {
        const std::unique_ptr<archive_entry, decltype(&archive_entry_free)> entry(archive_entry_new(), archive_entry_free);
        archive_entry_copy_stat(entry.get(), &status);
        // Given as UTF-8, the name would be composed: a Mac's letters of two characters would become others.
        archive_entry_set_pathname(entry.get(), name.toUtf8());
        // The library's codes get lower as they get worse. A warning still leaves a usable entry;
        // anything below it doesn't.
        m_isGood = m_isGood && archive_write_header(m_writer.get(), entry.get()) >= ARCHIVE_WARN;
    }

    // A file that grows or shrinks meanwhile is not packed half.
    void addContent(const fs::path &path, qint64 bytesLeft)
    {
        QFile file;
        // The file may have been replaced since lstat(). O_NOFOLLOW makes opening fail if a link
        // is there now.
        const int handle = m_isGood ? ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW) : -1;
        m_isGood = handle >= 0 && file.open(handle, QIODevice::ReadOnly, QFileDevice::AutoCloseHandle);
        while (m_isGood) {
            // QFile makes room for all that is asked for, which takes longer than to pack a small file.
            const QByteArray piece = file.read(std::min(packedPieceSize, bytesLeft + 1));
            // Asking for one byte more than is left reveals growth. Of 10 bytes, 11 are asked for:
            // 10 leave 0, and the next read finds the end. If 11 come, -1 is left and the loop
            // fails; if only 8 come, 2 are left and the check after the loop fails.
            bytesLeft -= piece.size();
            if (piece.isEmpty())
                break;
            // Room is counted in bytes before compression. A refusal is remembered apart from
            // m_isGood, because the library knows no error then and finish() could not name the
            // cause.
            m_hasRoom = !m_room || m_room->take(piece.size());
            m_isGood = m_hasRoom && !m_stop.stop_requested() && bytesLeft >= 0 &&
                       archive_write_data(m_writer.get(), piece.constData(), size_t(piece.size())) == piece.size();
        }
        m_isGood = m_isGood && bytesLeft == 0;
    }

    const std::unique_ptr<::archive, decltype(&archive_write_free)> m_writer;
    const std::stop_token m_stop;
    // Reserved and not yet taken bytes are given back when the writer is destroyed.
    std::optional<DiskRoom> m_room;
    bool m_hasRoom = true;
    bool m_isGood = false;
};

// The archive shows when it is complete and on disk: what it holds may be removed next.
template<typename Fill>
ArchiveResult writeZip(const QString &archive, const PackOptions &options, const Fill &fill)
{
    // For "x.zip" this is like "x.zip.1a2b3c4d.part". The random part keeps two runs for the same
    // archive from writing into one file.
    const QString fresh = archive + u'.' + QUuid::createUuid().toString(QUuid::Id128).left(8) + u".part"_s;
    const FileAutoCleaner cleaner(fresh);
    // The library interprets the names by the current locale, so this must be in force before the
    // first entry is added and outlive the writer.
    const Utf8Locale locale;
    ZipWriter writer(fresh, options);
    fill(writer);
    ArchiveResult result = writer.finish();
    // The order matters: the content must be on disk before it replaces an older archive, and a
    // failed packing leaves that one as it was.
    result.isDone = result.isDone && FileHandler::flush(fresh) && FileHandler::replace(fresh, archive);
    return result;
}

} // namespace

ArchiveResult ZipHelper::compressItem(const QString &item, const QString &archive, const PackOptions &options)
{
    // "/a/b.pdf" is packed as "b.pdf". A path with a slash at its end would give an empty name.
    const QString name = options.innerName.isEmpty() ? QFileInfo(item).fileName() : options.innerName;
    if (!QFileInfo::exists(item))
        return {};
    return writeZip(archive, options, [&](ZipWriter &writer) {
        // Reserves on the archive's disk, not the item's, since that is where the ".part" file
        // grows.
        writer.leaveRoomForFlows(folderOf(archive), FileHandler::getByteCount(item));
        writer.add(diskPath(item), name);
    });
}

ArchiveResult ZipHelper::compressFolderContents(const QString &folder, const QString &archive)
{
    if (!QFileInfo(folder).isDir())
        return {};
    // The empty prefix puts the contents at the top level, without an entry for the folder itself.
    // The default options mean compression and no password.
    return writeZip(archive, {}, [&](ZipWriter &writer) { writer.addFolderContents(diskPath(folder), {}); });
}

} // namespace ZECore
