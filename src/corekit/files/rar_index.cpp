/*
 * Walks through the headers of a RAR archive, old format or new, without unpacking anything.
 * read() tells the format by the mark at the start, then calls the matching block reader until one
 * reports the last block or a broken one. Each reader takes one header, adds what it finds to the
 * shared RarIndex and skips the packed data, so the file must stand at the start of a block
 * whenever a reader is called. A broken block discards all that was gathered.
 */
#include "corekit/files/rar_index.h"

#include <QFile>

namespace ZECore {

namespace {

// In both formats, a block tells the size of its header within this many bytes.
constexpr int blockStartSize = 7;

// Reads the numbers of a header. Behind its end it reads zeros.
class Numbers
{
public:
    explicit Numbers(const QByteArray &bytes) : m_bytes(bytes) {}

    // The lowest byte comes first: 0x34 0x12 gives 0x1234.
    quint64 fixed(int size)
    {
        quint64 value = 0;
        for (int i = 0; i < size; ++i)
            value |= next() << 8 * i;
        return value;
    }
    // Reads a number of variable length, which has seven bits in each byte.
    quint64 variable()
    {
        // The high bit says that another byte follows, and the lowest bits come first: 0x96 0x01
        // gives 0x16 + (1 << 7) = 150. It ends after ten bytes at most, and at the end of the
        // header, where next() gives 0.
        quint64 value = 0;
        quint64 byte = 0x80;
        for (int shift = 0; byte & 0x80 && shift < 64; shift += 7) {
            byte = next();
            value |= (byte & 0x7f) << shift;
        }
        return value;
    }
    // Cut to what is left, so that a huge size from the file can't carry the place beyond the end.
    void skip(quint64 size) { m_place += qsizetype(std::min<quint64>(size, left())); }
    qsizetype place() const { return m_place; }
    qsizetype left() const { return m_bytes.size() - m_place; }

private:
    // Without uchar, a byte from 0x80 on could become negative and set all the higher bits of the
    // number.
    quint64 next() { return left() > 0 ? uchar(m_bytes[m_place++]) : 0; }

    const QByteArray m_bytes;
    qsizetype m_place = 0;
};

// Reading a block leaves the file at the next one.
enum class Block { More, Last, Broken };

Block skipData(QFile &file, quint64 size)
{
    // Compared while still unsigned: a size beyond the end of the file means that the archive was
    // cut off.
    return size <= quint64(file.size() - file.pos()) && file.seek(file.pos() + qint64(size)) ? Block::More : Block::Broken;
}

Block readOldBlock(QFile &file, RarIndex &index)
{
    enum Type { Main = 0x73, Entry = 0x74, Service = 0x7a, End = 0x7b };
    enum Flag { Continued = 0x03, Encrypted = 0x04, HeadersEncrypted = 0x80, Folder = 0xe0, Large = 0x100, HasData = 0x8000 };
    // Archives of the old format need not end with an end block.
    if (file.atEnd())
        return Block::Last;
    constexpr int checksumSize = 2;
    Numbers start(file.peek(blockStartSize));
    start.skip(checksumSize);
    const quint64 type = start.fixed(1);
    const quint64 flags = start.fixed(2);
    const quint64 size = start.fixed(2);
    // The start was only peeked at, so this reads the header from its first byte, and the size
    // counts these seven bytes, too.
    Numbers header(file.read(qint64(size)));
    if (size < blockStartSize || quint64(header.left()) != size || (type == Entry && flags & Continued))
        return Block::Broken;
    index.isProtected |= (type == Main && flags & HeadersEncrypted) || (type == Entry && flags & Encrypted);
    // Behind a main block with encrypted headers nothing can be read, yet the archive counts as
    // whole. When only entries are encrypted, reading goes on.
    if (type == End || (type == Main && index.isProtected))
        return Block::Last;
    header.skip(blockStartSize);
    quint64 dataSize = flags & HasData ? header.fixed(4) : 0;
    quint64 unpackedSize = header.fixed(4);
    // Skips the operating system.
    header.skip(1);
    const auto checksum = quint32(header.fixed(4));
    // Skips the time, the version, the method, the length of the name and the attributes.
    header.skip(12);
    // Large sizes have their upper halves here: a lower half of 16 and an upper half of 1 make
    // 4294967312 bytes.
    if ((type == Entry || type == Service) && flags & Large) {
        dataSize |= header.fixed(4) << 32;
        unpackedSize |= header.fixed(4) << 32;
    }
    if (type == Entry) {
        // All three bits must be set for a folder; with 0x60 alone it is a file. A folder still
        // gets an empty place, so that the list keeps step with the entries.
        index.checksums << ((flags & Folder) == Folder ? std::nullopt : std::optional(checksum));
        index.bytes += unpackedSize;
    }
    return skipData(file, dataSize);
}

void readNewEntry(Numbers &header, RarIndex &index)
{
    enum Flag { Folder = 1, HasTime = 2, HasChecksum = 4, HasNoSize = 8 };
    constexpr quint64 encryption = 1;
    const quint64 flags = header.variable();
    const quint64 unpackedSize = header.variable();
    index.bytes += flags & HasNoSize ? 0 : unpackedSize;
    [[maybe_unused]] const quint64 attributes = header.variable();
    header.skip(flags & HasTime ? 4 : 0);
    const auto checksum = quint32(header.fixed(flags & HasChecksum ? 4 : 0));
    index.checksums << (flags & HasChecksum && !(flags & Folder) ? std::optional(checksum) : std::nullopt);
    [[maybe_unused]] const quint64 method = header.variable();
    [[maybe_unused]] const quint64 system = header.variable();
    const quint64 nameLength = header.variable();
    header.skip(nameLength);
    // Further records follow, each made of its size, its type and its content.
    while (header.left() > 0) {
        const quint64 size = header.variable();
        // The size of a record includes its type, so a copy reads the type and leaves the header
        // where skip() has to start.
        index.isProtected |= Numbers(header).variable() == encryption;
        header.skip(size);
    }
}

Block readNewBlock(QFile &file, RarIndex &index)
{
    enum Type { Entry = 2, HeadersEncrypted = 4, End = 5 };
    enum Flag { HasRecords = 1, HasData = 2, Continued = 0x18 };
    constexpr int checksumSize = 4;
    // Seven bytes leave three for the size, so a header has at most 2097151 bytes. At the end of
    // the file the size is 0, which is broken: this format needs its end block.
    Numbers start(file.peek(blockStartSize));
    start.skip(checksumSize);
    const quint64 size = start.variable();
    file.skip(start.place());
    Numbers header(file.read(qint64(size)));
    // Must be asked before the type is read, because left() shrinks with each number.
    const bool isWhole = size > 0 && quint64(header.left()) == size;
    const quint64 type = header.variable();
    const quint64 flags = header.variable();
    if (!isWhole || flags & Continued)
        return Block::Broken;
    index.isProtected |= type == HeadersEncrypted;
    if (type == End || type == HeadersEncrypted)
        return Block::Last;
    if (flags & HasRecords)
        header.variable();
    const quint64 dataSize = flags & HasData ? header.variable() : 0;
    if (type == Entry)
        readNewEntry(header, index);
    return skipData(file, dataSize);
}

} // namespace

std::optional<RarIndex> RarIndex::read(const QString &archive)
{
    // The lengths are given because the marks contain a zero byte, at which the text would end
    // otherwise.
    const QByteArray oldMark("Rar!\x1a\x07\x00", 7);
    const QByteArray newMark("Rar!\x1a\x07\x01\x00", 8);
    QFile file(archive);
    if (!file.open(QIODevice::ReadOnly))
        return std::nullopt;
    const bool isOld = file.peek(oldMark.size()) == oldMark;
    const QByteArray &mark = isOld ? oldMark : newMark;
    RarIndex index;
    Block block = file.read(mark.size()) == mark ? Block::More : Block::Broken;
    const auto readBlock = isOld ? readOldBlock : readNewBlock;
    while (block == Block::More)
        block = readBlock(file, index);
    return block == Block::Last ? std::optional(index) : std::nullopt;
}

} // namespace ZECore
