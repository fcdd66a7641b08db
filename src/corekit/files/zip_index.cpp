/*
 * Reads the index at the end of a ZIP archive from the raw bytes and answers two questions about
 * it. readIndex finds the record that ends the archive, checks its numbers and loads the index;
 * recordsIn then walks the loaded bytes and gives the place of each record in them. findSpellings
 * groups the file names by their composed form, and findChecksumsBesideCutPlaces collects the
 * checksums if the stated place was cut. When readIndex gives up, there are no records and both
 * come back empty.
 */
#include "corekit/files/zip_index.h"

#include "corekit/text/encode.h"
#include "platform/regular_file.h"

#include <QDir>
#include <QSet>
#include <QtEndian>

namespace ZECore {

namespace {

// Places in the record that ends an archive, and in the index's record of an entry.
constexpr int endSize = 22;
constexpr int indexSizeAt = 12;
constexpr int indexPlaceAt = 16;
constexpr int entrySize = 46;
constexpr int checksumAt = 16;
constexpr int nameLengthAt = 28;
constexpr int extraLengthAt = 30;
constexpr int commentLengthAt = 32;

constexpr int longestComment = 0xFFFF;
constexpr qint64 largestIndex = 64 << 20;

template<typename Number>
Number numberAt(const QByteArray &data, qsizetype place)
{
    return qFromLittleEndian<Number>(data.constData() + place);
}

struct Index
{
    // Its records, one behind the other. Empty when they can't be read.
    QByteArray records;

    // The place that the archive states has lost its upper bits.
    bool isPlaceCut = false;
};

Index readIndex(const QString &archive)
{
    platform::RegularFile file(archive);
    // The end record has 22 bytes and a comment of up to 65535, so it starts within the last
    // 65557. A smaller archive is read from its start.
    const qint64 tailPlace = file.open(QIODevice::ReadOnly) ? std::max<qint64>(0, file.size() - endSize - longestComment) : 0;
    if (!file.isOpen() || !file.seek(tailPlace))
        return {};
    const QByteArray tail = file.readAll();
    const qsizetype end = tail.lastIndexOf("PK\5\6");
    if (end < 0 || tail.size() - end < endSize)
        return {};
    const qint64 size = numberAt<quint32>(tail, end + indexSizeAt);
    const qint64 statedPlace = numberAt<quint32>(tail, end + indexPlaceAt);
    // The index ends where the end record begins, which gives its real place without the stated
    // one. An index at 4294967396 is stated as 100: the real place is larger and its lower 32 bits
    // are 100, so it counts as cut.
    const qint64 place = tailPlace + end - size;
    const bool isCut = place > statedPlace && quint32(place) == statedPlace;
    if (size > largestIndex || !file.seek(isCut ? place : statedPlace))
        return {};
    return {file.read(size), isCut};
}

// Returns the places of the records.
QList<qsizetype> recordsIn(const QByteArray &index)
{
    QList<qsizetype> places;
    // A record with a name of 10 bytes and neither extra data nor comment leads 46 + 10 = 56 bytes
    // on. The size is tested first, since sliced needs a place within the data.
    for (qsizetype place = 0; place + entrySize <= index.size() && QByteArrayView(index).sliced(place).startsWith("PK\1\2");) {
        places << place;
        place += entrySize + numberAt<quint16>(index, place + nameLengthAt) + numberAt<quint16>(index, place + extraLengthAt) +
                 numberAt<quint16>(index, place + commentLengthAt);
    }
    return places;
}

} // namespace

QString nameOfEntry(const QByteArray &bytes)
{
    using Helmfern::Encode;
    if (bytes.isValidUtf8())
        return QString::fromUtf8(bytes);
    return EncodeEnvironment::runningInJapaneseEnvironment() ? Encode::decodeLocal(bytes) : Encode::decodeWith("IBM850", bytes);
}

QHash<QString, QStringList> findSpellings(const QString &archive)
{
    QHash<QString, QStringList> names;
    const QByteArray index = readIndex(archive).records;
    for (const qsizetype place : recordsIn(index)) {
        const QByteArray bytes = index.mid(place + entrySize, numberAt<quint16>(index, place + nameLengthAt));
        const QString name = nameOfEntry(bytes).replace(u'\\', u'/');
        const QString path = QDir::cleanPath(name);
        const bool isFolder = name.endsWith(u'/'); // The paths of its files lead to it.
        if (!isFolder)
            names[path.normalized(QString::NormalizationForm_C)] << path;
    }
    // A name packed twice in the same spelling is no pair, so this counts different spellings, not
    // entries.
    names.removeIf([](const auto &entry) { return QSet<QString>(entry->begin(), entry->end()).size() < 2; });
    return names;
}

std::optional<QList<std::optional<quint32>>> findChecksumsBesideCutPlaces(const QString &archive)
{
    const Index index = readIndex(archive);
    if (!index.isPlaceCut)
        return {};
    QList<std::optional<quint32>> checksums;
    for (const qsizetype place : recordsIn(index.records))
        checksums << numberAt<quint32>(index.records, place + checksumAt);
    return checksums;
}

} // namespace ZECore
