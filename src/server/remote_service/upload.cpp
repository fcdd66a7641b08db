/*
 * Receives a client's attachment in a temporary folder, checks it against the free disk space, and
 * finds the item that is to become the job. The calls run in the order begin(), write() for each
 * piece, finish(), then unpacked(). A stream is turned into files while it arrives, whereas an
 * archive is stored first and extracted in unpacked(). Both end in the same content folder, and
 * m_hasFailed stops all later steps.
 */
#include "server/remote_service/upload.h"

#include "corekit/files/apple_double.h"
#include "corekit/files/archive.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/job_name.h"
#include "corekit/text/name_text.h"

#include <QDir>
#include <QFileInfo>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

const QString noRoomText = u"There is not enough free disk space"_s;

} // namespace

Upload::Upload(AttachmentKind kind, const SettingsValues &settings, const QString &user)
    : m_kind(kind), m_user(user), m_folder(settings), m_room(m_folder.room())
{
}

bool Upload::begin(qint64 announcedBytes)
{
    if (!m_room.reserve(announcedBytes))
        return fail(noRoomText);
    m_room.giveBack(); // Who announces much and sends nothing would keep it from others.
    m_content = m_folder.makeFolder(u"content"_s);
    if (m_content.isEmpty())
        return fail(u"Can't create a temporary folder"_s);
    if (m_kind == AttachmentKind::Stream) {
        m_stream.emplace(m_content);
        return true;
    }
    m_archive.setFileName(m_folder.filePath(u"DownloadingFile.dwl.tmp"_s));
    // Without a buffer, a full disk shows in the result of write(). With one, the error could come
    // as late as close(), whose outcome finish() doesn't look at.
    return m_archive.open(QIODevice::WriteOnly | QIODevice::Unbuffered) ||
           fail(u"Can't open %1 file for write"_s.arg(m_archive.fileName()));
}

bool Upload::write(const char *data, qint64 size)
{
    if (m_hasFailed)
        return false;
    // The announced size was only a test, so the room is taken here for the bytes that really
    // come.
    if (!m_room.take(size))
        return fail(noRoomText);
    if (!m_stream)
        return m_archive.write(data, size) == size || fail(u"Can't write to file %1"_s.arg(m_archive.fileName()));
    m_stream->addData(data, size);
    return m_stream->isOk() || fail(m_stream->getError());
}

void Upload::finish()
{
    // The archive must be closed before extractArchive() opens it by name. For a stream it was
    // never opened, and this does nothing.
    m_archive.close();
    if (!m_stream)
        return;
    m_stream->endWork();
    if (const QStringList warnings = m_stream->getWarnings(); !warnings.isEmpty())
        reportTransfer(m_user, LogType::Warning, u"Upload of a client: %1"_s, warnings.join(u"; "_s));
    if (!m_stream->isOk())
        fail(m_stream->getError());
}

bool Upload::isComplete(qint64 fullSize) const
{
    // mainFile() is empty when there is no stream, so this test also guards the access to m_stream
    // after it.
    return !m_hasFailed && !mainFile().isEmpty() && m_stream->getReceived() == fullSize;
}

QString Upload::mainFile() const
{
    return m_stream ? m_stream->getMainFile() : QString();
}

QString Upload::unpacked(const QString &name)
{
    // extractArchive() deletes the archive when it succeeds, so call this once for a file upload.
    if (m_hasFailed || (!m_stream && !extractArchive()))
        return {};
    const QString wanted = sanitizeNameKeepTail(JobName::fitting(name));
    const QString path = FileHandler::childPath(m_content, wanted);
    if (!path.isEmpty() && QFileInfo::exists(path))
        return path;
    // Archives keep the names of the client's system, with characters or forms of accents that ours don't have.
    const QStringList items = QDir(m_content).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot);
    // Each item is sanitized for the comparison only. The path returned below has the name as it
    // stands on the disk.
    const auto item = std::ranges::find(items, wanted, sanitizeNameKeepTail);
    if (item != items.end())
        return m_content + u'/' + *item;
    fail(u"It holds no file or folder named '%1'"_s.arg(name));
    return {};
}

bool Upload::extractArchive()
{
    const ArchiveResult result =
        ZipHelper::extractFiles(m_archive.fileName(), m_content, {}, {.entries = FilesStreamerW::mostEntries});
    // Lack of space is tested first, or it would be reported as a damaged archive.
    if (result.lacksSpace)
        return fail(noRoomText);
    if (!result)
        return fail(u"The archive is damaged, too large or too deep, or holds links or names that lead out of it"_s);
    // Removing the archive frees its space as soon as the content is out.
    m_archive.remove();
    return AppleDouble::dismantle__MACOSXFolder(m_content) || fail(u"The folder '__MACOSX' of the archive can't be read"_s);
}

bool Upload::fail(const QString &reason)
{
    // Only the first failure is reported, as later ones mostly follow from it. The result is
    // always false, so callers can write "|| fail(...)".
    if (!std::exchange(m_hasFailed, true))
        reportTransfer(m_user, LogType::Error, u"Upload of a client was refused: %1"_s, reason);
    return false;
}
