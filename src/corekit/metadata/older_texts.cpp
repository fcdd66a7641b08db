/*
 * Fills gaps in an XMP packet with IPTC and EXIF texts that hold bytes beyond ASCII. Such texts
 * are first gathered from both tables, then decoded in one go, so that a short one profits from
 * the evidence of the others, and finally handed back to their fields by count. A property that
 * the packet already has stays, unless it is an array with fewer items than were found. When
 * nothing was gathered or the result can't be written, the packet comes back as it was.
 */
#include "corekit/metadata/older_texts.h"

#include "corekit/metadata/xmp_packet.h"
#include "corekit/text/encode.h"

#include <algorithm>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

struct TextField
{
    // The key under which the texts are looked up, in the IPTC or the EXIF part of the tags.
    int number;
    const char *path;
    XmpPacket::Shape shape = XmpPacket::Shape::Leaf;
};

constexpr TextField iptcFields[] = {{5, "dc:title", XmpPacket::Shape::AltText},
                                    {15, "photoshop:Category"},
                                    {20, "photoshop:SupplementalCategories", XmpPacket::Shape::Array},
                                    {25, "dc:subject", XmpPacket::Shape::Array},
                                    {40, "photoshop:Instructions"},
                                    {80, "dc:creator", XmpPacket::Shape::Array},
                                    {85, "photoshop:AuthorsPosition"},
                                    {90, "photoshop:City"},
                                    {92, "Iptc4xmpCore:Location"},
                                    {95, "photoshop:State"},
                                    {101, "photoshop:Country"},
                                    {103, "photoshop:TransmissionReference"},
                                    {105, "photoshop:Headline"},
                                    {110, "photoshop:Credit"},
                                    {115, "photoshop:Source"},
                                    {116, "dc:rights", XmpPacket::Shape::AltText},
                                    {120, "dc:description", XmpPacket::Shape::AltText},
                                    {122, "photoshop:CaptionWriter"}};

// These three properties are in the IPTC table too. IPTC is added first, so an EXIF text is used
// only where IPTC has left the property missing.
constexpr TextField exifFields[] = {{PictureTags::Description, "dc:description", XmpPacket::Shape::AltText},
                                    {PictureTags::Artist, "dc:creator", XmpPacket::Shape::Array},
                                    {PictureTags::Copyright, "dc:rights", XmpPacket::Shape::AltText}};

bool isAscii(const QByteArray &text)
{
    // Where char is signed, 0xE4 would be negative and pass as smaller than 0x80 without the cast.
    // An empty text counts as ASCII.
    return std::all_of(text.begin(), text.end(), [](char c) { return uchar(c) < 0x80; });
}

// What the library refuses is missing, as it was.
void setTexts(XmpPacket &packet, const TextField &field, const QStringList &texts)
{
    const QString path = QLatin1StringView(field.path);
    // A leaf and a localized text hold one value, so further texts of the field are dropped. The
    // list must not be empty.
    if (field.shape == XmpPacket::Shape::Leaf)
        return void(packet.setText(path, nullptr, texts.first()));
    if (field.shape == XmpPacket::Shape::AltText)
        return void(packet.setLocalizedText(path, nullptr, {}, u"x-default"_s, texts.first()));
    // The order of creators carries meaning in XMP, that of keywords and categories doesn't.
    const bool isOrdered = path == u"dc:creator";
    const auto kind = isOrdered ? XmpPacket::Container::Ordered : XmpPacket::Container::Unordered;
    bool isDone = packet.setContainer(path, nullptr, kind);
    // XMP counts array items from 1, so the first keyword goes to "dc:subject[1]". After a failure
    // the remaining items are skipped.
    for (qsizetype i = 0; i < texts.size(); ++i)
        isDone = isDone && packet.setText(u"%1[%2]"_s.arg(path).arg(i + 1), nullptr, texts[i]);
}

// One program has written them all, so all together tell how they are encoded.
class Texts
{
public:
    void add(const TextField &field, const QList<QByteArray> &texts)
    {
        m_fields << &field;
        m_counts << texts.size();
        // The separator also follows the last text, so the split yields one empty part more than
        // there are texts. No count covers it.
        for (const QByteArray &text : texts)
            m_bytes += text + separator;
    }

    bool isEmpty() const { return m_fields.isEmpty(); }

    void addTo(XmpPacket &packet) const
    {
        const QStringList texts = Helmfern::Encode::decodeName(m_bytes).split(QLatin1Char(separator));
        // With counts of 2 and 1, the first field gets parts 0 and 1 and the second gets part 2.
        qsizetype first = 0;
        for (qsizetype i = 0; i < m_fields.size(); ++i) {
            add(packet, *m_fields[i], texts.mid(first, m_counts[i]));
            first += m_counts[i];
        }
    }

private:
    static constexpr char separator = '\x1E';

    // Of several texts, the library may have taken those without foreign letters.
    static void add(XmpPacket &packet, const TextField &field, const QStringList &texts)
    {
        const QString path = QLatin1StringView(field.path);
        const bool isThere = packet.shape(path) != XmpPacket::Shape::Missing;
        // If the library took one of two keywords, the array has 1 item against 2 and is written
        // anew. With 2 it stays.
        if (isThere && (field.shape != XmpPacket::Shape::Array || packet.itemCount(path) >= texts.size()))
            return;
        // The old array goes first, so its items don't mix with the new ones. If it can't be
        // removed, it stays as it is.
        if (!isThere || packet.remove(path, nullptr))
            setTexts(packet, field, texts);
    }

    // Pointers into the two tables above, which last as long as the program.
    QList<const TextField *> m_fields;
    QList<qsizetype> m_counts;
    QByteArray m_bytes;
};

} // namespace

QByteArray withOlderTexts(const QByteArray &packet, const PictureTags &tags)
{
    Texts texts;
    for (const TextField &field : iptcFields) {
        const QList<QByteArray> found = tags.isIptcMarkedAsUtf8 ? QList<QByteArray>() : tags.iptc.value(field.number);
        // One text with foreign letters brings in the whole list, plain ones too, as an array is
        // replaced as a whole. An empty list passes as ASCII, so add gets at least one text.
        if (!std::ranges::all_of(found, isAscii))
            texts.add(field, found);
    }
    for (const TextField &field : exifFields) {
        const QByteArray found = tags.exifTexts.value(field.number);
        if (!isAscii(found))
            texts.add(field, {found});
    }
    if (texts.isEmpty())
        return packet;
    XmpPacket all(packet);
    texts.addTo(all);
    const QByteArray complete = all.toXml();
    return complete.isEmpty() ? packet : complete;
}

} // namespace ZECore
