/*
 * Reads and changes XMP metadata in memory through the Exempi library, and puts a packet into an
 * existing file. A call first turns its path into a namespace URI and a property name with the
 * library's own prefixes, then hands both to an Exempi function, which fills an XmpText with the
 * result. Content that can't be parsed leaves m_xmp null, and the members then answer missing,
 * empty or false. Namespaces are registered with the library and not with one packet, so packets
 * share them; constructing a packet comes first, as that initializes the library.
 */
#include "supportkit/datasets/xmp_packet.h"

#include <QFile>
#include <QRegularExpression>

#include <exempi/xmp.h>

#include <algorithm>

namespace {

class XmpText
{
public:
    XmpText() : m_text(xmp_string_new()) {}
    ~XmpText() { xmp_string_free(m_text); }
    // A copy would free the same string a second time.
    Q_DISABLE_COPY(XmpText)
    operator XmpStringPtr() const { return m_text; }
    // Copies the characters, so the result outlives the library's string.
    QByteArray bytes() const { return xmp_string_cstr(m_text); }

private:
    const XmpStringPtr m_text;
};

// The library knows each namespace by one prefix, which need not be the caller's.
QByteArray knownPrefix(const QString &prefix, const ZECore::SMap *map)
{
    if (!map || !map->contains(prefix))
        return prefix.toUtf8();
    const XmpText registered;
    // The last argument receives the prefix really in use. If a map binds "d" to the Dublin Core
    // namespace, which the library knows as "dc", the path "d:title" becomes "dc:title".
    xmp_register_namespace(map->get(prefix).toUtf8(), prefix.toUtf8(), registered);
    QByteArray known = registered.bytes();
    // XmpPath adds a colon itself; with this one kept, the name would read "dc::title".
    if (known.endsWith(':'))
        known.chop(1);
    return known;
}

// A path in the form that Exempi takes. The schema stays empty when no prefix in the path has a
// known namespace, which callers treat as failure.
struct XmpPath
{
    QByteArray schema, name;

    XmpPath(const QString &path, const ZECore::SMap *map)
    {
        // The lookbehind lets a prefix start neither in the middle of a name nor right behind a
        // quotation mark, so the quoted value "x:y" in a selector is left as it is.
        static const QRegularExpression prefixes(QStringLiteral("(?<![\\w.\\-\"])([A-Za-z_][\\w.\\-]*):"));
        qsizetype done = 0;
        for (auto found = prefixes.globalMatch(path); found.hasNext();) {
            const QRegularExpressionMatch match = found.next();
            const QByteArray prefix = knownPrefix(match.captured(1), map);
            // Copies the text between two prefixes unchanged. For "xmpMM:History[1]/stEvt:action"
            // the second round starts with done = 6, adds the 11 characters "History[1]/" and then
            // "stEvt:"; the rest, "action", follows after the loop.
            name += path.mid(done, match.capturedStart() - done).toUtf8() + prefix + ':';
            done = match.capturedEnd();
            // The schema belongs to the top-level property, so later prefixes don't replace it
            // once it is found.
            if (schema.isEmpty()) {
                const XmpText uri;
                xmp_prefix_namespace_uri(prefix, uri);
                schema = uri.bytes();
            }
        }
        name += path.mid(done).toUtf8();
    }
};

_Xmp *parse(const QByteArray &packet)
{
    // Runs once for the whole program; if it fails, each later packet is invalid, too.
    static const bool ready = xmp_init();
    if (!ready)
        return nullptr;
    // No bytes make a valid packet without properties, whereas bytes that can't be parsed make
    // null.
    return packet.isEmpty() ? xmp_new_empty() : xmp_new(packet.constData(), size_t(packet.size()));
}

XmpPacket::Shape shapeOf(uint32_t bits)
{
    // Has to come before the test for arrays, because a text in several languages carries the
    // array bit as well.
    if (XMP_IS_ARRAY_ALTTEXT(bits))
        return XmpPacket::Shape::AltText;
    if (XMP_IS_PROP_ARRAY(bits))
        return XmpPacket::Shape::Array;
    return XMP_IS_PROP_STRUCT(bits) ? XmpPacket::Shape::Struct : XmpPacket::Shape::Leaf;
}

} // namespace

XmpPacket::XmpPacket(const QByteArray &packet) : m_xmp(parse(packet), &xmp_free) {}

QByteArray XmpPacket::toBytes() const
{
    const XmpText text;
    // Leaves out the xpacket wrapper. An empty result stands for an invalid packet or a failed
    // serialization, and writeXmpPacket relies on that.
    return m_xmp && xmp_serialize(m_xmp.get(), text, XMP_SERIAL_OMITPACKETWRAPPER, 0) ? text.bytes() : QByteArray();
}

// Reading

XmpPacket::Shape XmpPacket::shape(const QString &text, const ZECore::SMap *map) const
{
    const XmpPath path(text, map);
    const XmpText value;
    uint32_t bits = 0;
    return m_xmp && !path.schema.isEmpty() && xmp_get_property(m_xmp.get(), path.schema, path.name, value, &bits)
               ? shapeOf(bits)
               : Shape::Missing;
}

int XmpPacket::itemCount(const QString &text, const ZECore::SMap *map) const
{
    const Shape kind = shape(text, map);
    if (kind != Shape::Array && kind != Shape::AltText)
        return 0;
    const XmpPath path(text, map);
    const XmpText value;
    uint32_t bits = 0;
    int count = 0;
    // Items count from 1. With three items the calls for 1, 2 and 3 succeed, the one for 4 fails,
    // and count is 3. The shape found above guarantees a valid packet and a schema.
    while (xmp_get_array_item(m_xmp.get(), path.schema, path.name, count + 1, value, &bits))
        ++count;
    return count;
}

QStringList XmpPacket::texts(const QString &text, const ZECore::SMap *map) const
{
    const Shape kind = shape(text, map);
    if (kind == Shape::Missing || kind == Shape::Struct)
        return {};
    // Gives one text, asked for in the default language, and not one for each language.
    if (kind == Shape::AltText)
        return {localizedText(text, map, {}, QStringLiteral("x-default"))};
    const XmpPath path(text, map);
    const XmpText value;
    uint32_t bits = 0;
    if (kind == Shape::Leaf) {
        xmp_get_property(m_xmp.get(), path.schema, path.name, value, &bits);
        return {QString::fromUtf8(value.bytes())};
    }
    QStringList items;
    while (xmp_get_array_item(m_xmp.get(), path.schema, path.name, int(items.size()) + 1, value, &bits))
        items.append(QString::fromUtf8(value.bytes()));
    return items;
}

QString XmpPacket::localizedText(const QString &text, const ZECore::SMap *map, const QString &generic,
                                 const QString &specific) const
{
    const XmpPath path(text, map);
    const XmpText language, value;
    uint32_t bits = 0;
    const QByteArray wanted = specific.isEmpty() ? QByteArray("x-default") : specific.toUtf8();
    const bool found =
        m_xmp && xmp_get_localized_text(m_xmp.get(), path.schema, path.name, generic.toUtf8(), wanted, language, value, &bits);
    return found ? QString::fromUtf8(value.bytes()) : QString();
}

// Writing

bool XmpPacket::setText(const QString &text, const ZECore::SMap *map, const QString &value)
{
    const XmpPath path(text, map);
    return m_xmp && !path.schema.isEmpty() && xmp_set_property(m_xmp.get(), path.schema, path.name, value.toUtf8(), 0);
}

bool XmpPacket::setLocalizedText(const QString &text, const ZECore::SMap *map, const QString &generic, const QString &specific,
                                 const QString &value)
{
    const XmpPath path(text, map);
    // The same replacement as in localizedText, so a text set without a language is found when
    // read without one.
    const QByteArray language = specific.isEmpty() ? QByteArray("x-default") : specific.toUtf8();
    return m_xmp && !path.schema.isEmpty() &&
           xmp_set_localized_text(m_xmp.get(), path.schema, path.name, generic.toUtf8(), language, value.toUtf8(), 0);
}

bool XmpPacket::setContainer(const QString &text, const ZECore::SMap *map, Container kind)
{
    const XmpPath path(text, map);
    // The bits build on each other: an alternative array is also marked as ordered, and an ordered
    // one also as an array.
    const uint32_t bits = kind == Container::Struct      ? XMP_PROP_VALUE_IS_STRUCT
                          : kind == Container::Unordered ? XMP_PROP_VALUE_IS_ARRAY
                          : kind == Container::Ordered
                              ? XMP_PROP_VALUE_IS_ARRAY | XMP_PROP_ARRAY_IS_ORDERED
                              : XMP_PROP_VALUE_IS_ARRAY | XMP_PROP_ARRAY_IS_ORDERED | XMP_PROP_ARRAY_IS_ALT;
    return m_xmp && !path.schema.isEmpty() && xmp_set_property(m_xmp.get(), path.schema, path.name, "", bits);
}

bool XmpPacket::remove(const QString &text, const ZECore::SMap *map)
{
    const XmpPath path(text, map);
    return m_xmp && !path.schema.isEmpty() && xmp_delete_property(m_xmp.get(), path.schema, path.name);
}

bool writeXmpPacket(const QString &path, const XmpPacket &packet)
{
    const QByteArray bytes = packet.toBytes();
    const std::unique_ptr<_XmpFile, bool (*)(XmpFilePtr)> file(
        xmp_files_open_new(QFile::encodeName(path).constData(), XMP_OPEN_FORUPDATE), xmp_files_free);
    // The order matters: an empty packet is never put into the file, and the library is asked
    // whether the packet can be stored before it gets it. Putting merely hands it over; the
    // closing writes the file, by way of a temporary one, so its result counts as well.
    return file && !bytes.isEmpty() && xmp_files_can_put_xmp_cstr(file.get(), bytes.constData(), size_t(bytes.size())) &&
           xmp_files_put_xmp_cstr(file.get(), bytes.constData(), size_t(bytes.size())) &&
           xmp_files_close(file.get(), XMP_CLOSE_SAFEUPDATE);
}
