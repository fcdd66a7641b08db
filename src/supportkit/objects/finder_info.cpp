/*
 * Reads the type and creator codes of a file from the binary companion beside it, by checking the
 * companion's first number and then walking a table of entries of fixed length until the wanted
 * one turns up.
 */
#include "supportkit/objects/finder_info.h"

#include <QFile>
#include <QFileInfo>
#include <QtEndian>

using namespace Qt::StringLiterals;

namespace {

constexpr quint32 magicNumber = 0x00051607;
constexpr quint32 finderEntry = 9;
constexpr int headerLength = 26;
constexpr int entryLength = 12;

// A number that would reach past the end of the data reads as 0, so an absent, empty or very short
// companion fails the check of the magic number.
quint32 numberAt(const QByteArray &data, qsizetype offset)
{
    return offset + 4 <= data.size() ? qFromBigEndian<quint32>(data.constData() + offset) : 0;
}

} // namespace

FinderInfo FinderInfo::of(const QString &path)
{
    const QFileInfo info(path);
    // For /work/a.pdf this is /work/._a.pdf.
    QFile companion(info.path() + u"/._"_s + info.fileName());
    const QByteArray data = companion.open(QIODevice::ReadOnly) ? companion.read(64 * 1024) : QByteArray();
    if (numberAt(data, 0) != magicNumber)
        return {};
    // Entries are tried at the offsets 26, 38, 50 and so on; one that the end of the data cuts off
    // isn't read.
    for (qsizetype entry = headerLength; entry + entryLength <= data.size(); entry += entryLength)
        if (numberAt(data, entry) == finderEntry) {
            // The second number of an entry is the offset of its data. Of the eight bytes there,
            // the first four are the type and the rest the creator; mid() gives fewer, or none,
            // when the data ends earlier.
            const QByteArray codes = data.mid(numberAt(data, entry + 4), 8);
            return {QString::fromLatin1(codes.left(4)), QString::fromLatin1(codes.mid(4))};
        }
    return {};
}
