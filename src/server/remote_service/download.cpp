/*
 * Prepares a file or folder as the attachment of an answer, and then hands out its bytes piece by
 * piece. The set methods reserve disk space where they need a copy or an archive, make it in
 * m_folder, and end in setFile() or setStream(), which open the source and fix m_size. After that,
 * read() draws from m_stream if there is one and from m_file otherwise, so a set method must have
 * succeeded first.
 */
#include "server/remote_service/download.h"

#include "corekit/files/apple_double.h"
#include "corekit/files/archive.h"
#include "corekit/files/extent.h"
#include "corekit/files/file_handler.h"

#include <limits>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

// The size of an attachment is a signed 32-bit number.
constexpr qint64 largestDownload = std::numeric_limits<int>::max();

const QString downloadArchiveName = u"DownloadingFile.dwl.tmp"_s;

} // namespace

Download::Download(const SettingsValues &settings, const QString &user) : m_user(user), m_folder(settings) {}

// The file is opened now, so the job may move on while it is sent.
bool Download::setFile(const QString &path)
{
    if (wouldArriveEmpty(path))
        return false;
    m_path = path;
    m_file.setFileName(path);
    if (!m_file.open(QIODevice::ReadOnly)) {
        reportFailure(u"Can't open %1 file for read"_s.arg(path));
        return false;
    }
    m_size = m_file.size();
    return fits(path);
}

bool Download::setArchiveOfContents(const QString &folder)
{
    DiskRoom room = m_folder.room();
    const QString archive = m_folder.filePath(downloadArchiveName);
    // The order matters: space is reserved before packing, and the archive is opened only after
    // packing has succeeded. An empty archive path counts as failed packing, so it is logged like
    // one.
    return reserve(room, folder) && isPacked(!archive.isEmpty() && ZipHelper::compressFolderContents(folder, archive), folder) &&
           setFile(archive);
}

bool Download::setArchive(const QString &path)
{
    DiskRoom room = m_folder.room();
    if (!reserve(room, path))
        return false;
    // Without a companion the item is packed as it lies. With one, both are first laid out in a
    // folder of their own, whose contents are then packed.
    if (AppleDouble::getDotUnderScore(path).isEmpty()) {
        const QString archive = m_folder.filePath(downloadArchiveName);
        room.giveBack(); // Packing reserves it for itself.
        return isPacked(!archive.isEmpty() && ZipHelper::compressItem(path, archive), path) && setFile(archive);
    }
    const QString assembly = m_folder.makeFolder(u"quidownlfld"_s);
    if (!isPacked(!assembly.isEmpty() && AppleDouble::assemble__MACOSXFolder(path, assembly), path))
        return false;
    room.giveBack(); // The copy has taken its space, and the archive reserves its own.
    return setArchiveOfContents(assembly);
}

bool Download::setStream(const QString &path)
{
    if (wouldArriveEmpty(path))
        return false;
    m_stream.emplace(path);
    if (!m_stream->isOk())
        reportFailure(m_stream->getError());
    m_size = m_stream->getFullSize();
    // A broken stream has logged its own error above, so its size is not judged any more.
    return m_stream->isOk() && fits(path);
}

bool Download::setStreamOfCopy(const QString &path, const QString &name)
{
    if (wouldArriveEmpty(path))
        return false;
    DiskRoom room = m_folder.room();
    const QString copy = m_folder.filePath(name);
    return reserve(room, path) && !copy.isEmpty() && FileHandler::copy(path, copy) && setStream(copy);
}

// The companion of a lone file stays behind.
bool Download::wouldArriveEmpty(const QString &path) const
{
    if (!AppleDouble::holdsAllData(path))
        return false;
    reportFailure(u"all data of '%1' are in its resource fork, which goes along only in a folder"_s.arg(path));
    return true;
}

bool Download::fits(const QString &path) const
{
    // The limit itself still passes: 2147483647 bytes fit, 2147483648 do not. This keeps the cast
    // to int in size() free of loss.
    if (m_size > largestDownload)
        reportFailure(u"'%1' has 2 GiB or more"_s.arg(path));
    return m_size <= largestDownload;
}

bool Download::isPacked(bool isDone, const QString &path) const
{
    if (!isDone)
        reportFailure(u"'%1' can't be packed: the disk is full, it holds a link, or somebody is changing it"_s.arg(path));
    return isDone;
}

bool Download::reserve(DiskRoom &room, const QString &path) const
{
    const Extent extent = Extent::of(QFile::encodeName(path)).value_or(Extent());
    // The limit applies to the data before packing, so a folder of 3 GiB is refused even if its
    // archive would be small.
    if (extent.bytes <= largestDownload && room.reserve(extent.space()))
        return true;
    reportFailure(u"'%1' is too large, or there is not enough free disk space for a copy"_s.arg(path));
    return false;
}

void Download::reportFailure(const QString &reason) const
{
    reportTransfer(m_user, LogType::Error, u"Download of a client failed: %1"_s, reason);
}

qint64 Download::read(char *buffer, qint64 size)
{
    const qint64 bytes = m_stream ? m_stream->getData(buffer, size) : m_file.read(buffer, size);
    // The end of the data is logged as a failure, too, so the caller must not ask for more than
    // the size() bytes that were announced. A negative result becomes 0.
    if (bytes > 0)
        return bytes;
    reportFailure(m_stream ? m_stream->getError() : u"Can't read from file %1"_s.arg(m_path));
    return 0;
}
