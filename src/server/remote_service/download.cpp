#include "server/remote_service/download.h"

#include "corekit/files/archive.h"
#include "corekit/files/file_handler.h"

#include <limits>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

// The size of an attachment is a signed 32-bit number.
constexpr qint64 largestDownload = std::numeric_limits<int>::max();

const QString downloadArchiveName = u"DownloadingFile.dwl.tmp"_s;

} // namespace

Download::Download(const SettingsValues &settings) : m_folder(settings) {}

// The file is opened now, so the job may move on while it is sent.
bool Download::setFile(const QString &path)
{
    m_file.setFileName(path);
    if (!m_file.open(QIODevice::ReadOnly))
        return false;
    m_size = m_file.size();
    return m_size <= largestDownload;
}

bool Download::setArchiveOfContents(const QString &folder)
{
    const QString archive = m_folder.filePath(downloadArchiveName);
    return !archive.isEmpty() && hasRoomFor(folder) && ZipHelper::compressFolderContents(folder, archive) && setFile(archive);
}

bool Download::setArchive(const QString &path)
{
    if (!hasRoomFor(path))
        return false;
    if (AppleDouble::getDotUnderScore(path).isEmpty()) {
        const QString archive = m_folder.filePath(downloadArchiveName);
        return !archive.isEmpty() && ZipHelper::compressItem(path, archive) && setFile(archive);
    }
    const QString assembly = m_folder.makeFolder(u"quidownlfld"_s);
    return !assembly.isEmpty() && AppleDouble::assemble__MACOSXFolder(path, assembly) && setArchiveOfContents(assembly);
}

bool Download::setStream(const QString &path)
{
    m_stream.emplace(path);
    if (!m_stream->isOk())
        Logging::instance().log(LogType::Error, u"Download of a client failed: %1"_s, m_stream->getError());
    m_size = m_stream->getFullSize();
    return m_stream->isOk() && m_size <= largestDownload;
}

bool Download::setStreamOfCopy(const QString &path, const QString &name)
{
    const QString copy = m_folder.filePath(name);
    return !copy.isEmpty() && hasRoomFor(path) && FileHandler::copy(path, copy) && setStream(copy);
}

bool Download::hasRoomFor(const QString &path) const
{
    return FileHandler::getByteCount(path) <= std::min(largestDownload, m_folder.room());
}

qint64 Download::read(char *buffer, qint64 size)
{
    return m_stream ? m_stream->getData(buffer, size) : std::max<qint64>(m_file.read(buffer, size), 0);
}
