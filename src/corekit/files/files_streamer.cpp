/*
 * Turns a file or a folder tree into one stream of bytes and back. FilesStreamer lists all entries
 * when it is made, which fixes the full length in advance; getData() then hands out headers and
 * contents in pieces of whatever size the caller asks for. FilesStreamerW is the counterpart:
 * addData() takes pieces cut anywhere and steps through the parts of each entry, writing below its
 * folder. On both sides the first error is kept and stops all further work, so callers check
 * isOk() after each step and call endWork() when done.
 */
#include "corekit/files/files_streamer.h"

#include "corekit/text/encode.h"
#include "corekit/text/name_text.h"

#include <QDir>
#include <QFileInfo>
#include <QtEndian>

#include <fcntl.h>
#include <filesystem>

namespace ZECore {

namespace {

// The terminating null is not sent: eight bytes travel, which is why neededBytes() takes one off
// sizeof.
constexpr char streamMark[] = "ZEFILES1";
constexpr char folderKind = 1, fileKind = 2, endKind = 0;

template<typename Number>
QByteArray bigEndian(Number number)
{
    QByteArray bytes(sizeof number, Qt::Uninitialized);
    qToBigEndian(number, bytes.data());
    return bytes;
}

// Takes 11 bytes plus the name: 1 for the kind, 2 for the name's length, 8 for the size. "a.pdf"
// makes 16.
QByteArray entryHeader(char kind, const QByteArray &name, quint64 size)
{
    return kind + bigEndian(quint16(name.size())) + name + bigEndian(size);
}

} // namespace

FilesStreamer::FilesStreamer(const QString &path) : header(streamMark)
{
    const QString top = QFileInfo(path).fileName();
    addEntries(QFile::encodeName(path), top.toUtf8());
    // A link or device at the top adds no entry and sets no error by itself, so it is reported
    // here.
    if (entries.empty() && error.isEmpty())
        fail(QStringLiteral("Can't read '%1'").arg(path));
    // The mark and the closing zero byte make 9. A single "a.pdf" of 100 bytes adds 16 and 100,
    // which gives 125. The kind passed below does not matter, as all headers of one name are
    // equally long.
    fullSize = header.size() + 1;
    for (const Entry &entry : entries)
        fullSize += entryHeader(fileKind, entry.name, 0).size() + std::max<qint64>(entry.size, 0);
}

// Walks the tree depth first and enters a folder before its content, because the receiver makes
// each folder with mkdir() and needs the parent to exist. The path keeps the bytes from the disk,
// for opening; the name is decoded and sent as UTF-8. Links and devices inside a folder fit
// neither branch and are left out.
void FilesStreamer::addEntries(const QByteArray &path, const QByteArray &name)
{
    namespace fs = std::filesystem;
    const fs::path place(path.toStdString());
    std::error_code problem;
    const fs::file_status status = fs::symlink_status(place, problem);
    // The header has 16 bits for the length of the name.
    if (name.size() > 0xFFFF) {
        fail(QStringLiteral("The name '%1' is too long").arg(QString::fromUtf8(name)));
    } else if (fs::is_regular_file(status)) {
        entries.push_back({path, name, qint64(fs::file_size(place, problem))});
    } else if (fs::is_directory(status)) {
        entries.push_back({path, name, -1});
        for (auto item = fs::directory_iterator(place, problem); !problem && item != fs::directory_iterator();
             item.increment(problem)) {
            const QByteArray child = QByteArray::fromStdString(item->path().filename().string());
            addEntries(path + '/' + child, name + '/' + Helmfern::Encode::decode(child).toUtf8());
        }
    }
    // Covers the type, the size and the listing alike: a failed increment also ends the loop
    // above.
    if (problem)
        fail(QStringLiteral("Can't read '%1'").arg(QFile::decodeName(path)));
}

bool FilesStreamer::isOk() const
{
    return error.isEmpty();
}

QString FilesStreamer::getError() const
{
    return error;
}

qint64 FilesStreamer::getFullSize() const
{
    return fullSize;
}

// Fills the buffer from three sources in turn: the waiting header, the rest of the open file, then
// openNext(), which supplies a new header. One call may therefore span many small files. If an
// error occurs midway, 0 is returned, even when some bytes have already been copied.
qint64 FilesStreamer::getData(char *buffer, qint64 length)
{
    qint64 given = 0;
    while (given < length && isOk()) {
        if (!header.isEmpty()) {
            const qint64 size = std::min<qint64>(header.size(), length - given);
            std::copy_n(header.constData(), size, buffer + given);
            header.remove(0, size);
            given += size;
        } else if (bytesLeft > 0) {
            // Never reads past the size that was announced, so a file that has grown since cannot
            // shift the entries behind it.
            const qint64 size = file.read(buffer + given, std::min(bytesLeft, length - given));
            // openNext() has already moved on, so the open file is the entry at next - 1.
            if (size <= 0)
                fail(QStringLiteral("File '%1' became shorter, or can't be read any more")
                         .arg(QFile::decodeName(entries[next - 1].path)));
            bytesLeft -= std::max<qint64>(size, 0);
            given += std::max<qint64>(size, 0);
        } else if (!openNext()) {
            break;
        }
    }
    return isOk() ? given : 0;
}

// The position next runs one step beyond the entries: at entries.size() the closing zero byte is
// due, and above that the stream is finished. False means either the end or an error.
bool FilesStreamer::openNext()
{
    if (next > entries.size())
        return false;
    if (next == entries.size()) {
        ++next;
        header = QByteArray(1, endKind);
        return true;
    }
    const Entry &entry = entries[next++];
    file.close();
    if (entry.size < 0) {
        header = entryHeader(folderKind, entry.name, 0);
        return true;
    }
    // By its bytes: a name that is no valid UTF-8 can't be spelt as a text.
    const int handle = ::open(entry.path, O_RDONLY | O_CLOEXEC | O_NOFOLLOW);
    // The size must still be the one counted in fullSize and about to be sent in the header.
    // O_NOFOLLOW refuses a link that has taken the file's place since the listing.
    if (handle < 0 || !file.open(handle, QIODevice::ReadOnly, QFileDevice::AutoCloseHandle) || file.size() != entry.size) {
        fail(QStringLiteral("File '%1' can't be read, or has changed").arg(QFile::decodeName(entry.path)));
        return false;
    }
    header = entryHeader(fileKind, entry.name, quint64(entry.size));
    bytesLeft = entry.size;
    return true;
}

void FilesStreamer::endWork()
{
    file.close();
    // One past the closing byte, so that getData() gives nothing more.
    next = entries.size() + 1;
    header.clear();
    bytesLeft = 0;
}

void FilesStreamer::fail(const QString &reason)
{
    if (error.isEmpty())
        error = reason;
}

FilesStreamerW::FilesStreamerW(const QString &intoFolder) : folder(intoFolder)
{
    if (!QFileInfo(folder).isDir())
        fail(QStringLiteral("Folder '%1' does not exist").arg(folder));
}

bool FilesStreamerW::isOk() const
{
    return error.isEmpty();
}

QString FilesStreamerW::getError() const
{
    return error;
}

QString FilesStreamerW::getDir() const
{
    return folder;
}

QString FilesStreamerW::getMainFile() const
{
    return mainFile;
}

QStringList FilesStreamerW::getWarnings() const
{
    return warnings;
}

qint64 FilesStreamerW::getReceived() const
{
    return received;
}

// Each round takes no more than the awaited part still lacks. If the first piece has 10 bytes, 8
// complete the mark, 1 is the kind, and the last waits in part as the first half of the name's
// length.
void FilesStreamerW::addData(const char *data, qint64 length)
{
    // Counts all that arrives, also what is ignored after an error.
    received += length;
    while (length > 0 && isOk()) {
        const qint64 size = std::min(length, neededBytes());
        if (awaited == Awaited::Nothing) {
            fail(QStringLiteral("The stream goes on after its end"));
        } else if (awaited == Awaited::Content) {
            if (file.write(data, size) != size)
                fail(QStringLiteral("Can't write file '%1': %2").arg(file.fileName(), file.errorString()));
            bytesLeft -= size;
        } else {
            part.append(data, size);
        }
        data += size;
        length -= size;
        if (isOk() && neededBytes() == 0)
            takeHeaderPart();
    }
}

// How much is still missing of what is awaited.
qint64 FilesStreamerW::neededBytes() const
{
    switch (awaited) {
    case Awaited::Mark:
        return qint64(sizeof streamMark) - 1 - part.size();
    case Awaited::Kind:
        return 1 - part.size();
    case Awaited::NameLength:
        return 2 - part.size();
    case Awaited::Name:
        return nameLength - part.size();
    case Awaited::Size:
        return 8 - part.size();
    case Awaited::Content:
        return bytesLeft;
    case Awaited::Nothing:
        break;
    }
    // Not 0, so that a byte after the end enters the loop's first branch and is reported.
    return 1;
}

// What was awaited has come whole; what comes next?
void FilesStreamerW::takeHeaderPart()
{
    // Emptied before the next state begins, because neededBytes() subtracts the size of part.
    const QByteArray value = std::exchange(part, {});
    switch (awaited) {
    case Awaited::Mark:
        awaited = Awaited::Kind;
        if (value != streamMark)
            fail(QStringLiteral("This is no stream of files"));
        break;
    case Awaited::Kind:
        isFile = value[0] == fileKind;
        awaited = value[0] == endKind ? Awaited::Nothing : Awaited::NameLength;
        if (value[0] < endKind || value[0] > fileKind)
            fail(QStringLiteral("The stream holds an unknown kind of entry"));
        break;
    case Awaited::NameLength:
        nameLength = qFromBigEndian<quint16>(value.constData());
        awaited = Awaited::Name;
        if (nameLength == 0)
            fail(QStringLiteral("The stream holds an entry without name"));
        break;
    case Awaited::Name:
        name = QString::fromUtf8(value);
        awaited = Awaited::Size;
        break;
    case Awaited::Size:
        beginEntry(qFromBigEndian<quint64>(value.constData()));
        break;
    case Awaited::Content:
        // Writes are buffered, so a full disk may show only now; flush() reports it.
        if (!file.flush())
            fail(QStringLiteral("Can't write file '%1': %2").arg(file.fileName(), file.errorString()));
        file.close();
        awaited = Awaited::Kind;
        break;
    case Awaited::Nothing:
        break;
    }
}

// Acts on a complete header. When localPath() returns nothing it has already set the error, which
// keeps addData() from going on.
void FilesStreamerW::beginEntry(quint64 size)
{
    const QString path = localPath(name);
    if (path.isEmpty())
        return;
    awaited = Awaited::Kind;
    if (!isFile) {
        // mkdir() makes one level only and fails for a folder that exists, so a folder must come
        // once and before its content.
        if (size != 0 || !QDir().mkdir(path))
            fail(QStringLiteral("Can't make folder '%1'").arg(path));
        return;
    }
    file.setFileName(path);
    // The size is checked before it is cast to a signed number. NewOnly fails if the file exists,
    // also when two sent names become the same one here.
    if (size > quint64(std::numeric_limits<qint64>::max()) || !file.open(QIODevice::NewOnly | QIODevice::WriteOnly)) {
        fail(QStringLiteral("Can't make file '%1'").arg(path));
        return;
    }
    bytesLeft = qint64(size);
    awaited = Awaited::Content;
    // An empty file brings no content bytes, so it is closed at once.
    if (size == 0)
        takeHeaderPart();
}

// Names that no file may have here are changed; those that lead elsewhere end the work.
QString FilesStreamerW::localPath(const QString &sent)
{
    QStringList parts = sent.split(u'/');
    // An empty part comes from a slash in front, at the end or doubled, as in "/a" or "a//b".
    if (parts.contains(QString()) || parts.contains(QStringLiteral(".")) || parts.contains(QStringLiteral(".."))) {
        fail(QStringLiteral("The name '%1' leads out of its folder").arg(sent));
        return {};
    }
    for (QString &component : parts)
        component = sanitizeNameKeepTail(component);
    const QString path = parts.join(u'/');
    // Compared with the composed form, so that joining a letter with its accent alone gives no
    // warning.
    if (path != sent.normalized(QString::NormalizationForm_C))
        warnings.append(QStringLiteral("'%1' is stored as '%2'").arg(sent, path));
    // The first entry sets the top name; each later one must begin with it.
    if (mainFile.isEmpty())
        mainFile = parts.front();
    if (parts.front() == mainFile)
        return folder + u'/' + path;
    fail(QStringLiteral("The stream holds more than one file or folder"));
    return {};
}

void FilesStreamerW::endWork()
{
    file.close();
    if (awaited != Awaited::Nothing)
        fail(QStringLiteral("The stream ended too early"));
}

void FilesStreamerW::fail(const QString &reason)
{
    if (error.isEmpty())
        error = reason;
}

} // namespace ZECore
