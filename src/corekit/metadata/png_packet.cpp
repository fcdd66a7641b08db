#include "corekit/metadata/png_packet.h"

#include "platform/regular_file.h"

#include <QtEndian>

#include <algorithm>

#include <zlib.h>

namespace ZECore {

// A PNG file is its signature, and chunks of a length, a type, the content and a checksum of the last two.
constexpr int signatureSize = 8;
constexpr int fieldSize = 4;
constexpr char typeOfTexts[] = "iTXt";

// What the text with the packet begins with. The zeros say that it is not compressed, and has no language.
constexpr QByteArrayView nameOfPacket("XML:com.adobe.xmp\0\0\0\0\0", 22);

// A file that claims more is damaged.
constexpr qint64 largestPacket = 16 << 20;

constexpr char trailer[] = "<?xpacket end=";

static bool isPng(QFile &file)
{
    return file.read(signatureSize).startsWith("\x89PNG");
}

// The content of the chunk with the packet; the file then stands behind it. Empty when there is none.
static QByteArray readPacketChunk(QFile &file)
{
    const qint64 size = file.size();
    for (QByteArray head = file.read(2 * fieldSize); head.size() == 2 * fieldSize; head = file.read(2 * fieldSize)) {
        const qint64 length = qFromBigEndian<quint32>(head.constData());
        const qint64 next = file.pos() + length + fieldSize;
        if (next > size)
            break;
        if (head.endsWith(typeOfTexts) && file.peek(nameOfPacket.size()) == nameOfPacket)
            return file.read(std::min(length, largestPacket));
        file.seek(next);
    }
    return {};
}

static qsizetype endOfPacket(const QByteArray &chunk)
{
    const qsizetype start = chunk.indexOf(trailer);
    const qsizetype end = start < 0 ? -1 : chunk.indexOf("?>", start);
    return end < 0 ? chunk.size() : end + 2;
}

std::optional<QByteArray> packetInPng(const QString &path)
{
    platform::RegularFile file(path);
    if (!file.open(QIODevice::ReadOnly) || !isPng(file))
        return std::nullopt;
    const QByteArray chunk = readPacketChunk(file);
    return chunk.first(endOfPacket(chunk)).mid(nameOfPacket.size());
}

bool clearRestOfPacketInPng(const QString &path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadWrite))
        return false;
    QByteArray chunk = isPng(file) ? readPacketChunk(file) : QByteArray();
    const qsizetype rest = chunk.size() - endOfPacket(chunk);
    if (rest == 0)
        return true;
    const qint64 place = file.pos() - chunk.size();
    chunk.chop(rest);
    chunk.insert(chunk.indexOf(trailer), QByteArray(rest, ' '));
    const QByteArray counted = typeOfTexts + chunk;
    const auto sum = quint32(::crc32_z(0, reinterpret_cast<const Bytef *>(counted.constData()), size_t(counted.size())));
    QByteArray checksum(fieldSize, '\0');
    qToBigEndian(sum, checksum.data());
    return file.seek(place) && file.write(chunk + checksum) == chunk.size() + fieldSize && file.flush();
}

} // namespace ZECore
