/*
 * Turns a file or folder tree into one stream of bytes and back. The reader lists all entries with
 * their sizes first, so the full length is known before the first byte goes out; getData() then
 * alternates between m_header and the open file, and openNext() moves on. The writer is a state
 * machine: addData() gathers bytes until neededBytes() is 0, and takeHeaderPart() acts on the
 * complete part and picks the next. Its caller ends with endWork(). Both sides keep their first
 * error and stop working after it.
 */
#include "server/remote_service/files_streamer.h"

#include "corekit/files/archive.h"
#include "corekit/files/job_name.h"
#include "corekit/text/encode.h"
#include "corekit/text/name_text.h"

#include <QDir>
#include <QFileInfo>
#include <QtEndian>

#include <climits>
#include <fcntl.h>
#include <filesystem>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

constexpr char streamMark[] = "ZEFILES1";
constexpr char endKind = 0;
constexpr char folderKind = 1;
constexpr char fileKind = 2;

// A hostile stream may bring any number of long names that have to be changed.
constexpr qsizetype mostWarnings = 20;

template<typename Number>
QByteArray bigEndian(Number number)
{
    QByteArray bytes(sizeof number, Qt::Uninitialized);
    qToBigEndian(number, bytes.data());
    return bytes;
}

QByteArray entryHeader(char kind, const QByteArray &name, quint64 size)
{
    // Folders and files share this layout. A name of 5 bytes gives 1 + 2 + 5 + 8 = 16 bytes. The
    // cast to 16 bits loses nothing, because addEntries() refuses longer names.
    return kind + bigEndian(quint16(name.size())) + name + bigEndian(size);
}

} // namespace

FilesStreamer::FilesStreamer(const QString &path) : m_header(streamMark)
{
    const QString top = QFileInfo(path).fileName();
    addEntries(QFile::encodeName(path), top.toUtf8());
    // A link or a device at the top adds no entry and sets no error, so it is caught here.
    if (m_entries.empty() && m_error.isEmpty())
        fail(u"Can't read '%1'"_s.arg(path));
    // A file "a.txt" of 10 bytes gives 8 for the mark, 1 for the end, 16 for its header and 10 for
    // its content, 35 in all. Folders have size -1, which max() turns into 0.
    m_fullSize = m_header.size() + qint64(sizeof endKind);
    for (const Entry &entry : m_entries)
        m_fullSize += entryHeader(fileKind, entry.name, 0).size() + std::max<qint64>(entry.size, 0);
}

void FilesStreamer::addEntries(const QByteArray &path, const QByteArray &name)
{
    namespace fs = std::filesystem;
    const fs::path place(path.toStdString());
    std::error_code problem;
    // Links are not followed, so they match neither branch below, and a link to a parent folder
    // can't make the recursion run in circles.
    const fs::file_status status = fs::symlink_status(place, problem);
    if (name.size() > std::numeric_limits<quint16>::max()) {
        fail(u"The name '%1' is too long"_s.arg(QString::fromUtf8(name)));
    } else if (fs::is_regular_file(status)) {
        m_entries.push_back({path, name, qint64(fs::file_size(place, problem))});
    } else if (fs::is_directory(status)) {
        // A folder is listed before what it holds. The writer relies on this order, since it makes
        // one level at a time.
        m_entries.push_back({path, name, Entry::folderSize});
        for (auto item = fs::directory_iterator(place, problem); !problem && item != fs::directory_iterator();
             item.increment(problem)) {
            const QByteArray child = QByteArray::fromStdString(item->path().filename().string());
            // The path keeps the raw bytes of the name for opening the file, while the stream gets
            // the decoded name.
            addEntries(path + '/' + child, name + '/' + Helmfern::Encode::decodeName(child).toUtf8());
        }
    }
    if (problem)
        fail(u"Can't read '%1'"_s.arg(QFile::decodeName(path)));
}

bool FilesStreamer::isOk() const
{
    return m_error.isEmpty();
}

QString FilesStreamer::getError() const
{
    return m_error;
}

qint64 FilesStreamer::getFullSize() const
{
    return m_fullSize;
}

qint64 FilesStreamer::getData(char *buffer, qint64 length)
{
    qint64 given = 0;
    while (given < length && isOk()) {
        if (!m_header.isEmpty()) {
            const qint64 size = std::min<qint64>(m_header.size(), length - given);
            std::copy_n(m_header.constData(), size, buffer + given);
            m_header.remove(0, size);
            given += size;
        } else if (m_bytesLeft > 0) {
            // No more is read than was announced, so bytes that are appended after opening are not
            // sent.
            const qint64 size = m_file.read(buffer + given, std::min(m_bytesLeft, length - given));
            // openNext() has already moved m_next on, so the open file belongs to the entry before
            // it.
            if (size <= 0)
                fail(u"File '%1' became shorter, or can't be read any more"_s.arg(QFile::decodeName(m_entries[m_next - 1].path)));
            m_bytesLeft -= std::max<qint64>(size, 0);
            given += std::max<qint64>(size, 0);
        } else if (!openNext()) {
            break;
        }
    }
    // After an error, bytes that were already put into the buffer in this call don't count.
    return isOk() ? given : 0;
}

bool FilesStreamer::openNext()
{
    // With two entries, the first two calls open them, the third sets the end byte and moves
    // m_next to 3, and the fourth stops here.
    if (m_next > m_entries.size())
        return false;
    if (m_next == m_entries.size()) {
        ++m_next;
        m_header = QByteArray(1, endKind);
        return true;
    }
    const Entry &entry = m_entries[m_next++];
    m_file.close();
    if (entry.size == Entry::folderSize) {
        m_header = entryHeader(folderKind, entry.name, 0);
        return true;
    }
    // The file is opened by the bytes of its name, since a QString can't hold a name that is not valid UTF-8.
    const int handle = ::open(entry.path, O_RDONLY | O_CLOEXEC | O_NOFOLLOW);
    // The listed size is already part of the announced length, so a file whose size differs by now
    // can't be sent. A link that has taken the file's place since is refused by O_NOFOLLOW.
    if (handle < 0 || !m_file.open(handle, QIODevice::ReadOnly, QFileDevice::AutoCloseHandle) || m_file.size() != entry.size) {
        fail(u"File '%1' can't be read, or has changed"_s.arg(QFile::decodeName(entry.path)));
        return false;
    }
    m_header = entryHeader(fileKind, entry.name, quint64(entry.size));
    m_bytesLeft = entry.size;
    return true;
}

void FilesStreamer::fail(const QString &reason)
{
    // The first error is kept, since later ones may just follow from it.
    if (m_error.isEmpty())
        m_error = reason;
}

FilesStreamerW::FilesStreamerW(const QString &intoFolder) : m_folder(intoFolder), m_room(intoFolder)
{
    if (!QFileInfo(m_folder).isDir())
        fail(u"Folder '%1' does not exist"_s.arg(m_folder));
}

bool FilesStreamerW::isOk() const
{
    return m_error.isEmpty();
}

QString FilesStreamerW::getError() const
{
    return m_error;
}

QString FilesStreamerW::getMainFile() const
{
    return m_mainFile;
}

QStringList FilesStreamerW::getWarnings() const
{
    return m_warnings;
}

qint64 FilesStreamerW::getReceived() const
{
    return m_received;
}

void FilesStreamerW::addData(const char *data, qint64 length)
{
    m_received += length;
    while (length > 0 && isOk()) {
        // A chunk may end anywhere, even within a number. Each round takes at most what the
        // awaited part still lacks, so bytes of the next part stay in the chunk for the next
        // round.
        const qint64 size = std::min(length, neededBytes());
        if (m_awaited == Awaited::Nothing) {
            fail(u"The stream goes on after its end"_s);
        } else if (m_awaited == Awaited::Content) {
            if (m_file.write(data, size) != size)
                fail(u"Can't write file '%1': %2"_s.arg(m_file.fileName(), m_file.errorString()));
            m_bytesLeft -= size;
        } else {
            m_part.append(data, size);
        }
        data += size;
        length -= size;
        if (isOk() && neededBytes() == 0)
            takeHeaderPart();
    }
}

// The number of bytes that are still missing from the awaited part.
qint64 FilesStreamerW::neededBytes() const
{
    switch (m_awaited) {
    case Awaited::Mark:
        // sizeof counts the closing zero of the text, which is not sent, so 8 bytes are awaited.
        return qint64(sizeof streamMark) - 1 - m_part.size();
    case Awaited::Kind:
        return qint64(sizeof endKind) - m_part.size();
    case Awaited::NameLength:
        return qint64(sizeof(quint16)) - m_part.size();
    case Awaited::Name:
        return m_nameLength - m_part.size();
    case Awaited::Size:
        return qint64(sizeof(quint64)) - m_part.size();
    case Awaited::Content:
        return m_bytesLeft;
    case Awaited::Nothing:
        break;
    }
    // Nothing is awaited, but a need of 0 would make addData() take no byte. With 1, a surplus
    // byte reaches the error there.
    return 1;
}

// Handles the part that is now complete, and decides which one is awaited next.
void FilesStreamerW::takeHeaderPart()
{
    // m_part must be emptied here, because neededBytes() counts the next part from its size.
    const QByteArray value = std::exchange(m_part, {});
    switch (m_awaited) {
    case Awaited::Mark:
        m_awaited = Awaited::Kind;
        if (value != streamMark)
            fail(u"This is no stream of files"_s);
        break;
    case Awaited::Kind:
        m_isFile = value[0] == fileKind;
        m_awaited = value[0] == endKind ? Awaited::Nothing : Awaited::NameLength;
        if (value[0] < endKind || value[0] > fileKind)
            fail(u"The stream holds an unknown kind of entry"_s);
        break;
    case Awaited::NameLength:
        // The bytes 01 02 mean 258.
        m_nameLength = qFromBigEndian<quint16>(value.constData());
        m_awaited = Awaited::Name;
        if (m_nameLength == 0)
            fail(u"The stream holds an entry without name"_s);
        break;
    case Awaited::Name:
        m_name = QString::fromUtf8(value);
        m_awaited = Awaited::Size;
        break;
    case Awaited::Size:
        beginEntry(qFromBigEndian<quint64>(value.constData()));
        break;
    case Awaited::Content:
        // QFile buffers what is written, so a full disk may show only now.
        if (!m_file.flush())
            fail(u"Can't write file '%1': %2"_s.arg(m_file.fileName(), m_file.errorString()));
        m_file.close();
        m_awaited = Awaited::Kind;
        break;
    case Awaited::Nothing:
        break;
    }
}

void FilesStreamerW::beginEntry(quint64 size)
{
    const QString path = localPath(m_name);
    if (path.isEmpty())
        return;
    // Each entry costs room of its own, so that masses of empty files or folders are limited as
    // well.
    if (!m_room.take(bytesOfEntry)) {
        fail(u"There is not enough free disk space"_s);
        return;
    }
    m_awaited = Awaited::Kind;
    if (!m_isFile) {
        // mkdir() makes one level and fails if the folder exists. So a parent must come before its
        // children, and no folder may come twice.
        if (size != 0 || !QDir().mkdir(path))
            fail(u"Can't make folder '%1'"_s.arg(path));
        return;
    }
    m_file.setFileName(path);
    // NewOnly refuses a file that exists. A size above the signed range would turn negative in
    // m_bytesLeft.
    if (size > quint64(std::numeric_limits<qint64>::max()) || !m_file.open(QIODevice::NewOnly | QIODevice::WriteOnly)) {
        fail(u"Can't make file '%1'"_s.arg(path));
        return;
    }
    m_bytesLeft = qint64(size);
    m_awaited = Awaited::Content;
    // No content will follow, so the empty file is closed at once and the next kind is awaited.
    if (size == 0)
        takeHeaderPart();
}

// Characters that a file name may not hold are replaced. A name that leads out of the folder is an error.
QString FilesStreamerW::localPath(const QString &sent)
{
    QStringList parts = sent.split(u'/');
    if (++m_entries > mostEntries || parts.size() > ArchiveLimits().depth || sent.size() >= PATH_MAX) {
        fail(u"The stream holds too many entries, or a name that is too long or too deep"_s);
        return {};
    }
    // An empty part comes from a slash at either end or from a double one: "/a" splits into "" and
    // "a".
    if (parts.contains(QString()) || parts.contains(u"."_s) || parts.contains(u".."_s)) {
        fail(u"The name '%1' leads out of its folder"_s.arg(sent));
        return {};
    }
    for (QString &component : parts)
        component = sanitizeNameKeepTail(JobName::fitting(component));
    const QString path = parts.join(u'/');
    // The comparison uses the composed form, so a letter sent apart from its accent brings no
    // warning if that is the sole difference.
    if (path != sent.normalized(QString::NormalizationForm_C) && m_warnings.size() < mostWarnings)
        m_warnings.append(u"'%1' is stored as '%2'"_s.arg(sent, path));
    // The first entry sets the top name. It is compared after the replacement, so what lies in a
    // renamed folder still finds it.
    if (m_mainFile.isEmpty())
        m_mainFile = parts.front();
    if (parts.front() == m_mainFile)
        return m_folder + u'/' + path;
    fail(u"The stream holds more than one file or folder"_s);
    return {};
}

void FilesStreamerW::endWork()
{
    m_file.close();
    // Only the zero byte leads to Nothing, so a stream cut between two entries is noticed, too.
    if (m_awaited != Awaited::Nothing)
        fail(u"The stream ended too early"_s);
}

void FilesStreamerW::fail(const QString &reason)
{
    if (m_error.isEmpty())
        m_error = reason;
}
