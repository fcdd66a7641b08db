#include "corekit/metadata/xmp_packet.h"

#include "corekit/files/file_handler.h"
#include "corekit/metadata/embedded_xmp.h"
#include "corekit/metadata/job_measures.h"
#include "corekit/metadata/packet_languages.h"
#include "corekit/metadata/packet_prefixes.h"
#include "corekit/metadata/picture_tags.h"
#include "corekit/metadata/png_packet.h"
#include "foundation/metadata/xmp_limits.h"
#include "platform/process.h"

#include <QFile>
#include <QFileInfo>
#include <QRegularExpression>
#include <QXmlStreamReader>

#include <exempi/xmp.h>

#include <algorithm>
#include <mutex>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// The library recurses as deeply as a packet is nested. These limits keep that within the stack of a thread.
constexpr int deepestPacket = 200;
constexpr qsizetype longestPath = 2000;
constexpr qint64 largestHarmlessInput = 32 * 1024;

constexpr std::chrono::seconds timeToReadFile{60};

// The library may have to write a large film anew.
constexpr std::chrono::minutes timeToWriteFile{20};

// Held during every call into the library, which keeps its namespaces and file handlers in global state.
[[nodiscard]] std::unique_lock<std::recursive_mutex> lockLibrary()
{
    static auto &mutex = *new std::recursive_mutex;
    return std::unique_lock(mutex);
}

bool isLibraryReady()
{
    static const bool ready = xmp_init();
    return ready;
}

class XmpText
{
public:
    XmpText() : m_text(xmp_string_new()) {}
    ~XmpText() { xmp_string_free(m_text); }
    Q_DISABLE_COPY(XmpText)
    operator XmpStringPtr() const { return m_text; }
    QByteArray bytes() const { return xmp_string_cstr(m_text); }

private:
    const XmpStringPtr m_text;
};

// The library knows each namespace by one prefix, which need not be that of the caller or the packet.
QByteArray knownPrefix(const QString &prefix, const SMap *map, const SMap &ofPacket)
{
    const SMap &names = map && map->contains(prefix) ? *map : ofPacket;
    if (!names.contains(prefix))
        return prefix.toUtf8();
    const XmpText registered;
    xmp_register_namespace(names.get(prefix).toUtf8(), prefix.toUtf8(), registered);
    QByteArray known = registered.bytes();
    if (known.endsWith(':'))
        known.chop(1);
    return known;
}

struct XmpPath
{
    QByteArray schema;
    QByteArray name;

    XmpPath(const QString &path, const SMap *map, const SMap &ofPacket)
    {
        static const QRegularExpression prefixes(u"(?<![\\w.\\-\"])([A-Za-z_][\\w.\\-]*):"_s);
        if (path.size() > longestPath)
            return;
        qsizetype done = 0;
        for (auto found = prefixes.globalMatch(path); found.hasNext();) {
            const QRegularExpressionMatch match = found.next();
            const QByteArray prefix = knownPrefix(match.captured(1), map, ofPacket);
            name += path.mid(done, match.capturedStart() - done).toUtf8() + prefix + ':';
            done = match.capturedEnd();
            if (schema.isEmpty()) {
                const XmpText uri;
                xmp_prefix_namespace_uri(prefix, uri);
                schema = uri.bytes();
            }
        }
        name += path.mid(done).toUtf8();
    }
};

// As the library does it: this is how old packets write the namespace of "dc".
QString currentNamespace(const QString &uri)
{
    return uri == "http://purl.org/dc/1.1/"_L1 ? u"http://purl.org/dc/elements/1.1/"_s : uri;
}

void addDeclarations(const QXmlStreamReader &reader, SMap &prefixes)
{
    for (const QXmlStreamNamespaceDeclaration &declaration : reader.namespaceDeclarations())
        if (const QString prefix = declaration.prefix().toString(); !prefix.isEmpty() && !prefixes.contains(prefix))
            prefixes.put(prefix, currentNamespace(declaration.namespaceUri().toString()));
}

// Collects the prefixes that the packet declares, and tells whether the library can take it. The library forgives some mistakes
// that end the reading here; what follows them must be too short to do harm.
bool readOutline(const QByteArray &packet, SMap &prefixes)
{
    QXmlStreamReader reader(packet);
    int depth = 0;
    bool hasEntities = false;
    while (!reader.atEnd() && !hasEntities && depth <= deepestPacket) {
        const QXmlStreamReader::TokenType token = reader.readNext();
        hasEntities = token == QXmlStreamReader::EntityReference || token == QXmlStreamReader::DTD;
        if (token == QXmlStreamReader::StartElement) {
            addDeclarations(reader, prefixes);
            ++depth;
        } else if (token == QXmlStreamReader::EndElement) {
            --depth;
        }
    }
    if (packet.size() <= largestHarmlessInput)
        return true;
    if (hasEntities)
        return false;
    constexpr int shortestTag = 3;
    const bool isRestHarmless =
        packet.sliced(qMin(reader.characterOffset(), packet.size())).count('<') <= largestHarmlessInput / shortestTag;
    return depth <= deepestPacket && (!reader.hasError() || isRestHarmless);
}

void freePacket(_Xmp *packet)
{
    const auto lock = lockLibrary();
    xmp_free(packet);
}

std::shared_ptr<_Xmp> parse(const QByteArray &packet, SMap &prefixes)
{
    const std::string_view bytes(packet.constData(), size_t(packet.size()));
    const bool isHarmless = !HasTooManyProperties(bytes) && readOutline(packet, prefixes);
    const auto lock = lockLibrary();
    // The library must be ready for a packet that is refused, too: each question to it looks its names up there.
    if (!isLibraryReady() || !isHarmless)
        return nullptr;
    return {packet.isEmpty() ? xmp_new_empty() : parsePacket(bytes).release(), freePacket};
}

// A job asks for each variable by itself, and some photos have megabytes of history. So the latest large packet is kept. Any
// thread.
std::shared_ptr<_Xmp> parseOnce(const QByteArray &packet, SMap &prefixes)
{
    struct Parsed
    {
        QByteArray bytes;
        SMap prefixes;
        std::shared_ptr<_Xmp> packet;
    };
    constexpr qsizetype largePacket = 50'000;
    static auto &latest = *new Parsed;
    if (packet.size() < largePacket)
        return parse(packet, prefixes);
    const auto lock = lockLibrary();
    if (latest.bytes != packet) {
        latest = {packet, {}, nullptr};
        latest.packet = parse(packet, latest.prefixes);
    }
    prefixes = latest.prefixes;
    return latest.packet;
}

QByteArray serialize(_Xmp *packet)
{
    const XmpText text;
    if (!packet || !xmp_serialize(packet, text, XMP_SERIAL_OMITPACKETWRAPPER, 0))
        return {};
    return QByteArray::fromStdString(withOriginalPrefixes(text.bytes().toStdString()));
}

// A few bytes are enough to crash the library or to make it fill the memory, such as a length in a film that is wrong. So another
// program calls it for files.
std::optional<QByteArray> callLibrary(const QStringList &arguments, const platform::RunOptions &options)
{
    const platform::RunResult result = platform::runOwnProgram(u"NevaroXmpReader"_s, arguments, options);
    if (result.end != platform::RunResult::Finished || result.exitCode != 0)
        return std::nullopt;
    return result.output;
}

uint32_t bitsOf(XmpPacket::Container kind)
{
    switch (kind) {
    case XmpPacket::Container::Struct:
        return XMP_PROP_VALUE_IS_STRUCT;
    case XmpPacket::Container::Unordered:
        return XMP_PROP_VALUE_IS_ARRAY;
    case XmpPacket::Container::Ordered:
        return XMP_PROP_VALUE_IS_ARRAY | XMP_PROP_ARRAY_IS_ORDERED;
    case XmpPacket::Container::Alternate:
        break;
    }
    return XMP_PROP_VALUE_IS_ARRAY | XMP_PROP_ARRAY_IS_ORDERED | XMP_PROP_ARRAY_IS_ALT;
}

XmpPacket::Shape shapeOf(uint32_t bits)
{
    if (XMP_IS_ARRAY_ALTTEXT(bits))
        return XmpPacket::Shape::AltText;
    if (XMP_IS_PROP_ARRAY(bits))
        return XmpPacket::Shape::Array;
    return XMP_IS_PROP_STRUCT(bits) ? XmpPacket::Shape::Struct : XmpPacket::Shape::Leaf;
}

// The library would write its header for such a picture over the beginning of the pixels.
bool isWebpWithoutExtendedHeader(const QString &path)
{
    QFile file(path);
    const QByteArray head = file.open(QIODevice::ReadOnly) ? file.read(16) : QByteArray();
    return head.startsWith("RIFF") && head.mid(8, 4) == "WEBP" && !head.endsWith("VP8X");
}

// Returns nothing for files of other kinds.
std::optional<QByteArray> packetOfDocument(const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) && beginsAsPdf(file) ? std::optional(readXmpPacket(path)) : std::nullopt;
}

bool holdsAllTags(const PictureTags &after, const PictureTags &before)
{
    const auto hasTexts = [&](int number) { return after.iptc[number].size() >= before.iptc[number].size(); };
    const QList<int> numbers = before.iptc.keys();
    return after.exif.contains(before.exif) && std::ranges::all_of(numbers, hasTexts);
}

} // namespace

XmpPacket::XmpPacket(const QByteArray &packet) : m_xmp(parseOnce(packet, m_prefixes)) {}

_Xmp *XmpPacket::ownPacket()
{
    if (m_xmp.use_count() > 1)
        m_xmp = {xmp_copy(m_xmp.get()), freePacket};
    return m_xmp.get();
}

std::optional<QByteArray> XmpPacket::bytesInFile(const QString &path)
{
    if (const std::optional<QByteArray> packet = packetInPng(path))
        return packet->isEmpty() ? packet : XmpPacket(*packet).toXml();
    return callLibrary({platform::standardInput}, {.timeout = timeToReadFile, .inputFile = path});
}

QByteArray XmpPacket::toXml() const
{
    const auto lock = lockLibrary();
    return serialize(m_xmp.get());
}

// The library also rewrites older metadata, and removes what it could not take over from there. So it works on a copy.
bool XmpPacket::writeInto(const QString &path) const
{
    const PictureTags before = PictureTags::of(path);
    const QByteArray oldPacket = packetInPng(path).value_or(before.xmp);
    const bool isOldPacketReadable = oldPacket.isEmpty() || XmpPacket(oldPacket).m_xmp;
    // The library parses the old packet before it writes the new one.
    if (!isOldPacketReadable || isWebpWithoutExtendedHeader(path))
        return false;
    // Where the library crashes, it leaves a file of its own beside the copy.
    const QString folder = FileHandler::createTempFolderForFile(u"metadata"_s);
    const FileAutoCleaner cleaner(folder);
    const QString copy = FileHandler::getTempFilePath(QFileInfo(path).fileName(), folder);
    if (folder.isEmpty() || !FileHandler::copy(path, copy))
        return false;
    // Its sender may have protected it, and it stays so.
    const QFile::Permissions rights = QFile::permissions(copy);
    QFile::setPermissions(copy, rights | QFile::WriteOwner);
    if (!replacePacketOf(copy))
        return false;
    if (!(rights & QFile::WriteOwner))
        QFile::setPermissions(copy, rights & ~QFile::WriteUser);
    // A file may hold two packets, such as a PDF file with an earlier state. The library may then change the one that is not
    // read.
    const auto packetOf = [](const QString &file) {
        const std::optional<QByteArray> packet = packetInPng(file);
        return packet ? packet : packetOfDocument(file);
    };
    const auto isSame = [this](const XmpPacket &other) {
        const auto lock = lockLibrary();
        return holdSameTexts(other.m_xmp.get(), m_xmp.get());
    };
    const std::optional<QByteArray> old = packetOf(path);
    if (old && packetOf(copy) == old && !isSame(XmpPacket(*old)))
        return false;
    const bool isWhole = m_hasLostProperties || holdsAllTags(PictureTags::of(copy), before);
    return isWhole && FileHandler::flush(copy) && FileHandler::replace(copy, path);
}

bool XmpPacket::replacePacketOf(const QString &path) const
{
    const std::optional<QByteArray> packet = packetOfDocument(path);
    const QByteArray bytes = toXml();
    // The library refuses a file in which another program has left the rest of a longer packet.
    if (bytes.isEmpty() || !clearRestOfPacketInPng(path))
        return false;
    const std::optional<QByteArray> replaced = callLibrary({u"write"_s, path}, {.timeout = timeToWriteFile, .input = bytes});
    if (!replaced || !clearRestOfPacketInPng(path))
        return false;
    // The pictures in a PDF file have packets of their own. The library may take one of them for that of the document.
    return !packet || (!replaced->isEmpty() && packet->contains(replaced->trimmed()));
}

// Reading

XmpPacket::Shape XmpPacket::shape(const QString &text, const SMap *map) const
{
    const auto lock = lockLibrary();
    const XmpPath path(text, map, m_prefixes);
    const XmpText value;
    uint32_t bits = 0;
    return m_xmp && !path.schema.isEmpty() && xmp_get_property(m_xmp.get(), path.schema, path.name, value, &bits)
               ? shapeOf(bits)
               : Shape::Missing;
}

int XmpPacket::itemCount(const QString &text, const SMap *map) const
{
    const Shape kind = shape(text, map);
    if (kind != Shape::Array && kind != Shape::AltText)
        return 0;
    const auto lock = lockLibrary();
    const XmpPath path(text, map, m_prefixes);
    const XmpText value;
    uint32_t bits = 0;
    int count = 0;
    while (xmp_get_array_item(m_xmp.get(), path.schema, path.name, count + 1, value, &bits))
        ++count;
    return count;
}

QStringList XmpPacket::texts(const QString &text, const SMap *map) const
{
    const Shape kind = shape(text, map);
    if (kind == Shape::Missing || kind == Shape::Struct)
        return {};
    if (kind == Shape::AltText)
        return {localizedText(text, map, {}, u"x-default"_s)};
    const auto lock = lockLibrary();
    const XmpPath path(text, map, m_prefixes);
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

// A generic language such as "de" can stand alone.
static QByteArray languageFrom(const QString &generic, const QString &specific)
{
    if (!specific.isEmpty())
        return specific.toUtf8();
    return generic.isEmpty() ? QByteArray("x-default") : generic.toUtf8();
}

QString XmpPacket::localizedText(const QString &text, const SMap *map, const QString &generic, const QString &specific) const
{
    const auto lock = lockLibrary();
    const XmpPath path(text, map, m_prefixes);
    const XmpText language;
    const XmpText value;
    uint32_t bits = 0;
    const QByteArray wanted = languageFrom(generic, specific);
    const bool found =
        m_xmp && xmp_get_localized_text(m_xmp.get(), path.schema, path.name, generic.toUtf8(), wanted, language, value, &bits);
    return found ? QString::fromUtf8(value.bytes()) : QString();
}

// Writing

bool XmpPacket::setText(const QString &text, const SMap *map, const QString &value)
{
    const auto lock = lockLibrary();
    const XmpPath path(text, map, m_prefixes);
    return m_xmp && !path.schema.isEmpty() && xmp_set_property(ownPacket(), path.schema, path.name, value.toUtf8(), 0);
}

bool XmpPacket::setLocalizedText(const QString &text, const SMap *map, const QString &generic, const QString &specific,
                                 const QString &value)
{
    const auto lock = lockLibrary();
    const XmpPath path(text, map, m_prefixes);
    const QByteArray language = languageFrom(generic, specific);
    return m_xmp && !path.schema.isEmpty() &&
           setTextInLanguage(ownPacket(), path.schema.toStdString(), path.name.toStdString(), generic.toStdString(),
                             language.toStdString(), value.toStdString());
}

bool XmpPacket::setContainer(const QString &text, const SMap *map, Container kind)
{
    const auto lock = lockLibrary();
    const XmpPath path(text, map, m_prefixes);
    return m_xmp && !path.schema.isEmpty() && xmp_set_property(ownPacket(), path.schema, path.name, "", bitsOf(kind));
}

bool XmpPacket::remove(const QString &text, const SMap *map)
{
    m_hasLostProperties = true;
    const auto lock = lockLibrary();
    const XmpPath path(text, map, m_prefixes);
    return m_xmp && !path.schema.isEmpty() && xmp_delete_property(ownPacket(), path.schema, path.name);
}

} // namespace ZECore
