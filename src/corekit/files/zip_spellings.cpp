/*
 * Finds names in a ZIP archive that become the same once composed, by reading the archive's index
 * from the raw bytes. readIndex looks for the end record in the file's tail, takes the size and
 * place of the index from it and loads at most 64 MB. findSpellings walks the records in one pass,
 * collects the names under their composed form and drops the groups without a second spelling.
 */
#include "corekit/files/zip_spellings.h"

#include "platform/regular_file.h"

#include <QSet>
#include <QtEndian>

namespace ZECore {

namespace {

// Places in the record that ends an archive, and in the index's record of an entry.
constexpr int endSize = 22;
constexpr int indexSizeAt = 12;
constexpr int indexPlaceAt = 16;
constexpr int entrySize = 46;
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

QByteArray readIndex(const QString &archive)
{
    platform::RegularFile file(archive);
    // Without the max, an archive below 65557 bytes would give a negative place to seek to.
    if (!file.open(QIODevice::ReadOnly) || !file.seek(std::max<qint64>(0, file.size() - endSize - longestComment)))
        return {};
    const QByteArray tail = file.readAll();
    const qsizetype end = tail.lastIndexOf("PK\5\6");
    if (end < 0 || tail.size() - end < endSize)
        return {};
    const qint64 size = numberAt<quint32>(tail, end + indexSizeAt);
    return size <= largestIndex && file.seek(numberAt<quint32>(tail, end + indexPlaceAt)) ? file.read(size) : QByteArray();
}

} // namespace

QHash<QString, QStringList> findSpellings(const QString &archive)
{
    QHash<QString, QStringList> names;
    const QByteArray index = readIndex(archive);
    for (qsizetype place = 0; place + entrySize <= index.size() && QByteArrayView(index).sliced(place).startsWith("PK\1\2");) {
        const int length = numberAt<quint16>(index, place + nameLengthAt);
        const QString name = QString::fromUtf8(index.mid(place + entrySize, length));
        names[name.normalized(QString::NormalizationForm_C)] << name;
        // With a name of 8 bytes, extra data of 4 and no comment, the next record starts 46 + 8 +
        // 4 = 58 bytes on.
        place += entrySize + length + numberAt<quint16>(index, place + extraLengthAt) +
                 numberAt<quint16>(index, place + commentLengthAt);
    }
    names.removeIf([](const auto &entry) { return QSet<QString>(entry->begin(), entry->end()).size() < 2; });
    return names;
}

} // namespace ZECore
