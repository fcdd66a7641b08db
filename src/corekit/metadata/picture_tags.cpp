/*
 * Gathers texts, tags, the XMP packet and the resolution from a picture by walking its raw
 * structure. The first bytes of the file choose the reader, and readers hand blocks on to one
 * another: a JPEG segment may hold a TIFF structure, and that may hold Photoshop resources with
 * IPTC inside. They fill the same PictureTags, so a later find can replace an earlier one or add
 * to it. Damaged or short input ends a walk early, and what was found until then stays.
 */
#include "corekit/metadata/picture_tags.h"

#include <QBuffer>
#include <QDataStream>
#include <QFile>

#include <algorithm>
#include <iterator>
#include <unordered_set>

namespace ZECore {

namespace {

constexpr double centimetersPerInch = 2.54;
constexpr double metersPerInch = 0.0254;

// A field of a file that claims more is damaged.
constexpr quint32 largestBlock = 16 << 20;

// Bytes behind the end count as zero, so callers can read a field of a cut block without checking
// its size first. The place must not be negative.
quint8 byteAt(const QByteArray &bytes, qsizetype at)
{
    return at < bytes.size() ? quint8(bytes[at]) : 0;
}

// The first byte ends up highest: 01 2C gives 1 * 256 + 44 = 300. Up to four bytes fit.
quint32 bigEndianAt(const QByteArray &bytes, qsizetype at, int size)
{
    quint32 value = 0;
    for (int i = 0; i < size; ++i)
        value = value << 8 | byteAt(bytes, at + i);
    return value;
}

// IPTC: a marker, the record, the number, two bytes of length and the text.
void readIptc(const QByteArray &block, PictureTags &tags)
{
    constexpr quint8 marker = 0x1C;
    constexpr int headerSize = 5;
    constexpr int aboutTheRecords = 1;
    constexpr int texts = 2;
    constexpr int characterSet = 90;
    constexpr int time = 60;
    constexpr char midnight[] = "000000"; // The library leaves it to the date.
    // The bytes 1C 02 5A 00 05 and "Paris" are record 2, number 90, with five bytes of text, and
    // the next field begins 10 bytes on. A length beyond the block gives a shortened text and ends
    // the loop.
    for (qsizetype at = 0; at + headerSize <= block.size() && byteAt(block, at) == marker;) {
        const quint32 size = bigEndianAt(block, at + 3, 2);
        const QByteArray text = block.mid(at + headerSize, size);
        const int record = byteAt(block, at + 1);
        const int number = byteAt(block, at + 2);
        // Number 90 is the character set in record 1 but the city in record 2, so the record has
        // to be compared too. The value is the escape sequence that announces UTF-8.
        if (record == aboutTheRecords && number == characterSet)
            tags.isIptcMarkedAsUtf8 = text == "\x1b%G";
        if (record == texts && !text.trimmed().isEmpty() && !(number == time && text.startsWith(midnight)))
            tags.iptc[number] << text;
        at += headerSize + qsizetype(size);
    }
}

// Photoshop's resources: "8BIM", the number, a name, four bytes of length and the content. Name and content have even lengths.
void readResources(const QByteArray &block, PictureTags &tags)
{
    constexpr int iptc = 0x0404;
    constexpr int xmp = 0x0424;
    constexpr int startOfName = 6;
    const auto even = [](qsizetype size) { return size + size % 2; };
    for (qsizetype at = 0; block.mid(at, 4) == "8BIM";) {
        const quint32 number = bigEndianAt(block, at + 4, 2);
        // The length byte of the name counts toward the even size. Without a name this is even(1)
        // = 2, which puts the length at 8 and the content at 12; content of 5 bytes then takes 6,
        // and the next resource begins at 18.
        const qsizetype sizeField = at + startOfName + even(1 + byteAt(block, at + startOfName));
        const qsizetype size = bigEndianAt(block, sizeField, 4);
        const QByteArray content = block.mid(sizeField + 4, size);
        if (number == iptc)
            readIptc(content, tags);
        if (number == xmp)
            tags.xmp = content;
        at = sizeField + 4 + even(size);
    }
}

// The directories of a TIFF file. EXIF is such a file within another.
class TiffDirectories
{
public:
    TiffDirectories(QIODevice &file, PictureTags &tags) : m_stream(&file), m_tags(tags) {}

    // The device must stand at its start, because places in the file count from there. The
    // resolution goes into the tags last, since its unit may come after the numbers. Without an
    // entry for the unit, inches are assumed.
    void read()
    {
        constexpr quint16 mark = 42;
        constexpr quint16 markOfWideFile = 43;
        const QByteArray order = m_stream.device()->read(2);
        m_stream.setByteOrder(order == "II" ? QDataStream::LittleEndian : QDataStream::BigEndian);
        quint16 found = 0;
        quint32 first = 0;
        // In a wide file the last four of these bytes are no place. Reading them still leaves the
        // stream at byte 8, where readWideDirectory() expects the place of the directory.
        m_stream >> found >> first;
        if ((order != "II" && order != "MM") || (found != mark && found != markOfWideFile))
            return;
        if (found == mark)
            readDirectory(first, MainDirectory);
        else
            readWideDirectory();
        if (m_resolutionUnit == NoUnit) // The numbers only tell the shape of a pixel.
            return;
        const bool isMetric = m_resolutionUnit == Centimeter;
        m_tags.xResolution = m_xResolution * (isMetric ? centimetersPerInch : 1);
        m_tags.yResolution = m_yResolution * (isMetric ? centimetersPerInch : 1);
    }

private:
    enum Tag {
        Description = PictureTags::Description,
        Artist = PictureTags::Artist,
        Copyright = PictureTags::Copyright,
        XResolution = 282,
        YResolution = 283,
        ResolutionUnit = 296,
        Xmp = 700,
        Iptc = 33723,
        Resources = 34377,
        ExifDirectory = 34665,
        GpsDirectory = 34853,
        Comment = 37510,
        FirstFraction = 37520,
        LastFraction = 37522,
        Padding = 59932
    };
    static constexpr quint32 MainDirectory = 0;
    static constexpr quint16 NoUnit = 1;
    static constexpr quint16 Centimeter = 3;
    static constexpr int bitsOfTag = 16;

    struct Entry
    {
        quint16 tag;
        quint16 type;
        quint32 count;

        // A number, or the place of what has more than four bytes.
        quint32 value;

        // Where the entry has its value.
        qint64 place;
    };

    // Reads one directory and does not follow the link to a next one behind its entries. The
    // directory is part of the key in m_known, so the same tag may occur once in each directory.
    void readDirectory(quint32 place, quint32 directory)
    {
        constexpr int entrySize = 12;
        quint16 count = 0;
        if (!m_stream.device()->seek(place))
            return;
        m_stream >> count;
        for (int i = 0; i < count && m_stream.status() == QDataStream::Ok; ++i) {
            // take() moves the stream to wherever a value lies, so the place of the next entry is
            // computed anew: two bytes of count, then 12 for each entry before it.
            if (!m_stream.device()->seek(qint64(place) + sizeof count + i * entrySize))
                return;
            Entry entry{};
            m_stream >> entry.tag >> entry.type >> entry.count;
            // A file that is made to harm repeats a tag thousands of times, each time with all that it leads to.
            if (!m_known.insert(directory << bitsOfTag | entry.tag).second)
                continue;
            // Noted before valueOf() moves the stream, because blockOf() needs it for values that
            // stand in the entry itself.
            entry.place = m_stream.device()->pos();
            entry.value = valueOf(entry);
            take(entry, directory);
        }
    }

    // Files above four gigabytes have wider numbers. The XMP library can't read them, so only their resolution matters.
    void readWideDirectory()
    {
        constexpr quint64 mostEntries = 0xFFFF;
        quint64 place = 0;
        quint64 count = 0;
        m_stream >> place;
        if (!m_stream.device()->seek(qint64(place)))
            return;
        m_stream >> count;
        for (quint64 i = 0; i < std::min(count, mostEntries) && m_stream.status() == QDataStream::Ok; ++i) {
            quint16 tag = 0;
            quint16 type = 0;
            quint64 values = 0;
            m_stream >> tag >> type >> values;
            const qint64 value = m_stream.device()->pos();
            if (tag == XResolution)
                m_xResolution = fractionAt(value);
            else if (tag == YResolution)
                m_yResolution = fractionAt(value);
            else if (tag == ResolutionUnit)
                m_stream >> m_resolutionUnit;
            // The value field has eight bytes, so a fraction stands in the entry itself. Whatever
            // was read of it, the next entry begins behind these eight bytes.
            m_stream.device()->seek(value + qint64(sizeof(quint64)));
        }
    }

    quint32 valueOf(const Entry &entry)
    {
        constexpr quint16 shortInteger = 3;
        quint16 shortValue = 0;
        quint32 value = 0;
        // A single short number fills the first two of the four bytes. In big-endian order, 00 03
        // 00 00 read as one number would be 196608 and not 3.
        if (entry.type == shortInteger && entry.count == 1) {
            m_stream >> shortValue;
            return shortValue;
        }
        m_stream >> value;
        return value;
    }

    void take(const Entry &entry, quint32 directory)
    {
        // This comes before the check of the directory, so that entries of the EXIF and GPS
        // directories are recorded too. Tag 37510 in directory 34665 gets the key 0x87699286; in
        // the main directory the key is the tag itself.
        if (saysSomething(entry))
            m_tags.exif.insert(directory << bitsOfTag | entry.tag);
        // Pointers are followed from the main directory alone. This keeps the recursion to two
        // levels, even when a directory points back to the main one.
        if (directory != MainDirectory)
            return;
        if (entry.tag == ExifDirectory || entry.tag == GpsDirectory)
            readDirectory(entry.value, entry.tag);
        else if (entry.tag == Iptc)
            readIptc(blockOf(entry), m_tags);
        else if (entry.tag == Resources)
            readResources(blockOf(entry), m_tags);
        else if (entry.tag == Xmp)
            m_tags.xmp = blockOf(entry);
        else if (entry.tag == Description || entry.tag == Artist || entry.tag == Copyright)
            m_tags.exifTexts.insert(entry.tag, textOf(entry));
        else if (entry.tag == XResolution)
            m_xResolution = fractionAt(entry.value);
        else if (entry.tag == YResolution)
            m_yResolution = fractionAt(entry.value);
        else if (entry.tag == ResolutionUnit)
            m_resolutionUnit = quint16(entry.value);
    }

    // Many cameras write blanks or zeros where they have nothing to say.
    bool saysSomething(const Entry &entry)
    {
        constexpr qsizetype codeOfCharacterSet = 8;
        constexpr quint64 enough = 4096;
        QByteArray value = blockOf(entry, enough);
        // The comment begins with eight bytes that name its character set. Left in, they would
        // make an empty comment look filled.
        if (entry.tag == Comment)
            value.remove(0, codeOfCharacterSet);
        // The library takes fractions of a second into the dates of XMP.
        const bool isForPrograms = entry.tag == Padding || (entry.tag >= FirstFraction && entry.tag <= LastFraction);
        return !isForPrograms && std::any_of(value.begin(), value.end(), [](char c) { return c != '\0' && c != ' '; });
    }

    QByteArray blockOf(const Entry &entry, quint64 most = largestBlock)
    {
        constexpr quint64 sizes[] = {1, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8}; // By the type.
        // The table has 64-bit numbers, so the product can't overflow. Three short numbers take 6
        // bytes and lie at the place that the entry names; two take 4 and stand in the entry. An
        // unknown type counts as single bytes.
        const quint64 size = entry.count * (entry.type < std::size(sizes) ? sizes[entry.type] : 1);
        const qint64 place = size <= sizeof entry.value ? entry.place : entry.value;
        return place <= m_stream.device()->size() && m_stream.device()->seek(place)
                   ? m_stream.device()->read(qint64(std::min(size, most)))
                   : QByteArray();
    }

    QByteArray textOf(const Entry &entry)
    {
        const QByteArray text = blockOf(entry);
        // The text ends at its first zero, even if the entry claims more. Its encoding is left as
        // it is.
        return text.first(qstrnlen(text, size_t(text.size()))).trimmed();
    }

    double fractionAt(qint64 place)
    {
        quint32 above = 0;
        quint32 below = 0;
        if (m_stream.device()->seek(place))
            m_stream >> above >> below;
        // 3000000 / 10000 gives 300. A denominator of zero, which a failed seek also leaves, gives
        // 0 for unknown.
        return below == 0 ? 0 : double(above) / below;
    }

    QDataStream m_stream;
    PictureTags &m_tags;
    // The directory and tag of entries met so far; the first entry with a key wins.
    std::unordered_set<quint32> m_known;
    double m_xResolution = 0;
    double m_yResolution = 0;
    quint16 m_resolutionUnit = 0;
};

// The resolution of JFIF: its unit, and two numbers.
void readDensity(const QByteArray &segment, PictureTags &tags)
{
    constexpr quint32 perInch = 1;
    constexpr quint32 perCentimeter = 2;
    // Behind "JFIF" and its zero come two bytes of version, so the unit is at 7 and the numbers
    // are at 8 and 10. At 118 per centimeter the result is 118 * 2.54 = 299.72. Without a unit the
    // tags stay as they are.
    const quint32 unit = byteAt(segment, 7);
    if (unit != perInch && unit != perCentimeter)
        return;
    const double factor = unit == perCentimeter ? centimetersPerInch : 1;
    tags.xResolution = bigEndianAt(segment, 8, 2) * factor;
    tags.yResolution = bigEndianAt(segment, 10, 2) * factor;
}

void readExif(QByteArray block, PictureTags &tags)
{
    // TiffDirectories may overwrite the resolution, even with zeros if EXIF has none. Numbers
    // found before, such as those of JFIF, are put back when both are positive.
    const double x = tags.xResolution;
    const double y = tags.yResolution;
    QBuffer buffer(&block);
    if (buffer.open(QIODevice::ReadOnly))
        TiffDirectories(buffer, tags).read();
    if (x > 0 && y > 0) {
        tags.xResolution = x;
        tags.yResolution = y;
    }
}

// A JPEG file is a row of segments; the pixels follow the last one that is read here.
void readJpeg(QIODevice &file, PictureTags &tags)
{
    constexpr quint8 start = 0xFF;
    constexpr quint8 pixels = 0xDA;
    constexpr quint8 density = 0xE0;
    constexpr quint8 exifOrXmp = 0xE1;
    constexpr quint8 photoshop = 0xED;
    const QByteArray exifName("Exif\0\0", 6);
    const QByteArray xmpName("http://ns.adobe.com/xap/1.0/\0", 29);
    const QByteArray photoshopName("Photoshop 3.0\0", 14);
    QByteArray resources; // They may take several segments.
    for (QByteArray head = file.peek(4); head.size() == 4 && byteAt(head, 0) == start; head = file.peek(4)) {
        const quint8 kind = byteAt(head, 1);
        if (kind == start) { // Any number of these may stand before a segment. To seek back would read the file anew each time.
            file.skip(1);
            continue;
        }
        file.skip(head.size());
        // The length counts its own two bytes: 16 stands for 14 bytes of content. A length below 2
        // turns negative and ends the loop, because no segment can match it.
        const qint64 size = qint64(bigEndianAt(head, 2, 2)) - 2;
        const QByteArray segment = kind == pixels || size < 0 ? QByteArray() : file.read(size);
        if (segment.size() != size)
            break;
        if (kind == density && segment.startsWith("JFIF"))
            readDensity(segment, tags);
        else if (kind == exifOrXmp && segment.startsWith(exifName))
            readExif(segment.sliced(exifName.size()), tags);
        else if (kind == exifOrXmp && segment.startsWith(xmpName))
            tags.xmp = segment.sliced(xmpName.size());
        else if (kind == photoshop && segment.startsWith(photoshopName) && resources.size() < largestBlock)
            resources += segment.sliced(photoshopName.size());
    }
    // Done after the loop, because a resource may begin in one segment and end in the next.
    readResources(resources, tags);
}

void readPhotoshopFile(QIODevice &file, PictureTags &tags)
{
    constexpr int headerSize = 26;
    constexpr int sizeField = 4;
    if (!file.seek(headerSize))
        return;
    const quint32 colours = bigEndianAt(file.read(sizeField), 0, sizeField);
    // The section of colours is passed over; that of the resources follows it, again with its
    // length in front.
    if (!file.seek(headerSize + sizeField + qint64(colours)))
        return;
    const quint32 resources = bigEndianAt(file.read(sizeField), 0, sizeField);
    if (resources <= largestBlock)
        readResources(file.read(resources), tags);
}

// A PNG file is its signature, and chunks of a length, a type, the content and a checksum.
void readPng(QIODevice &file, PictureTags &tags)
{
    constexpr int signatureSize = 8;
    constexpr int fieldSize = 4;
    if (!file.seek(signatureSize))
        return;
    for (QByteArray head = file.read(2 * fieldSize); head.size() == 2 * fieldSize; head = file.read(2 * fieldSize)) {
        const quint32 length = bigEndianAt(head, 0, fieldSize);
        const QByteArray type = head.sliced(fieldSize);
        if (type == "pHYs") {
            const QByteArray content = file.read(2 * fieldSize + 1);
            // The ninth byte is the unit, and 1 stands for meters: 11811 * 0.0254 = 299.9994 per
            // inch. With another unit the numbers tell just the shape of a pixel, so the
            // resolution becomes 0.
            const bool isMetric = byteAt(content, 2 * fieldSize) == 1;
            tags.xResolution = isMetric ? bigEndianAt(content, 0, fieldSize) * metersPerInch : 0;
            tags.yResolution = isMetric ? bigEndianAt(content, fieldSize, fieldSize) * metersPerInch : 0;
        }
        // The resolution has to stand before the pixels, so the search ends at either. Otherwise
        // it goes on behind the content and the checksum.
        if (type == "pHYs" || type == "IDAT" || !file.seek(file.pos() + length + fieldSize))
            return;
    }
}

void readBmp(QIODevice &file, PictureTags &tags)
{
    constexpr int placeOfResolution = 38;
    qint32 x = 0;
    qint32 y = 0;
    if (!file.seek(placeOfResolution))
        return;
    QDataStream stream(&file);
    stream.setByteOrder(QDataStream::LittleEndian);
    stream >> x >> y;
    // The file counts dots per meter: 2835 * 0.0254 is about 72 per inch.
    tags.xResolution = x * metersPerInch;
    tags.yResolution = y * metersPerInch;
}

} // namespace

PictureTags PictureTags::of(const QString &path)
{
    constexpr int longestMark = 8;
    PictureTags tags;
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return tags;
    // Peeking leaves the file at its start, where TiffDirectories has to begin. readJpeg() instead
    // expects it behind the two bytes of the mark, hence the seek below.
    const QByteArray mark = file.peek(longestMark);
    if (mark.startsWith("\xFF\xD8") && file.seek(2))
        readJpeg(file, tags);
    else if (mark.startsWith("II*") || mark.startsWith(QByteArray("MM\0*", 4)) || mark.startsWith("II+") ||
             mark.startsWith(QByteArray("MM\0+", 4)))
        TiffDirectories(file, tags).read();
    else if (mark.startsWith("8BPS"))
        readPhotoshopFile(file, tags);
    else if (mark.startsWith("\x89PNG"))
        readPng(file, tags);
    else if (mark.startsWith("BM"))
        readBmp(file, tags);
    return tags;
}

} // namespace ZECore
