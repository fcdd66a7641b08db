/*
 * Reads and changes XMP metadata through a packet held in memory. The constructor loads it at
 * once, from inside the job's file or from a file of its own, and all queries use that copy. The
 * getters for single values convert the first text of valuesAt(). The setters of
 * DatasetEmbeddedXMP change only the packet, so nothing reaches the file until finishWriting() is
 * called.
 */
#include "supportkit/datasets/dataset_xmp.h"

#include "corekit/metadata/embedded_xmp.h"
#include "supportkit/base/typed_text.h"
#include "supportkit/base/whole_file.h"
#include "supportkit/environment/framework_environment.h"

#include <QDateTime>

using namespace Qt::StringLiterals;
using Shape = ZECore::XmpPacket::Shape;

namespace {

// Null leaves the choice of prefixes to the packet. Otherwise the pointer leads into the Map, so
// it may be used only while that exists.
const ZECore::SMap *prefixesOf(const Map *map)
{
    return map ? &map->prefixes() : nullptr;
}

// A file of its own that can't be read gives the same empty content as an empty file.
QByteArray packetAt(const QString &path, DatasetXMP::Place place, BaseFrameworkEnvironment &environment)
{
    return place == DatasetXMP::Place::Embedded ? ZECore::readXmpPacket(path)
                                                : readWholeFile(path, environment).value_or(QByteArray());
}

} // namespace

// The environment is copied and not moved, because packetAt() needs it in the same argument list
// and the order in which arguments are evaluated isn't fixed.
DatasetXMP::DatasetXMP(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path, Place place)
    : DatasetXMP(environment, path, place, packetAt(path, place, *environment))
{
}

// m_hasPacket says only that there were bytes, not that they could be parsed.
DatasetXMP::DatasetXMP(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path, Place place,
                       const QByteArray &content)
    : Dataset(std::move(environment), path, u"XMP"_s), m_place(place), m_hasPacket(!content.isEmpty()), m_packet(content)
{
}

bool DatasetXMP::hasLeaf(const QString &path, Map *map) const
{
    return m_packet.shape(path, prefixesOf(map)) == Shape::Leaf;
}

bool DatasetXMP::hasStruct(const QString &path, Map *map) const
{
    return m_packet.shape(path, prefixesOf(map)) == Shape::Struct;
}

bool DatasetXMP::hasArray(const QString &path, Map *map) const
{
    // The packet reports alternative texts as a shape of their own. Such an array passes both this
    // test and hasAltTextArray(), so code that treats the two differently has to ask for the
    // special case first.
    return m_packet.shape(path, prefixesOf(map)) == Shape::Array || hasAltTextArray(path, map);
}

int DatasetXMP::getArrayItemCount(const QString &path, Map *map) const
{
    return m_packet.itemCount(path, prefixesOf(map));
}

bool DatasetXMP::hasAltTextArray(const QString &path, Map *map) const
{
    return m_packet.shape(path, prefixesOf(map)) == Shape::AltText;
}

QString DatasetXMP::getString(const QString &path, Map *map) const
{
    // Of several texts the first counts. Without one the result is empty, from which the getters
    // below make 0, false and null.
    return valuesAt(path, map).value(0);
}

double DatasetXMP::getNumber(const QString &path, Map *map) const
{
    return readNumber(getString(path, map)).value_or(0);
}

bool DatasetXMP::getBoolean(const QString &path, Map *map) const
{
    return readTruth(getString(path, map));
}

QVariant DatasetXMP::getDate(const QString &path, Map *map) const
{
    // A Z means UTC here, and a shortened date becomes its first moment: "2024" gives 1 January at
    // midnight.
    return dateOrNull(readForeignDate(getString(path, map)).time);
}

QString DatasetXMP::getLocalizedText(const QString &path, Map *map, const QString &generic, const QString &specific) const
{
    return m_packet.localizedText(path, prefixesOf(map), generic, specific);
}

QStringList DatasetXMP::valuesAt(const QString &path, const Map *map) const
{
    return m_packet.texts(path, prefixesOf(map));
}

// These are the same eight prefixes for every packet, whatever it contains, unlike DatasetXML,
// which asks its document.
Map *DatasetXMP::createDefaultMap() const
{
    ZECore::SMap names;
    names.put(u"dc"_s, u"http://purl.org/dc/elements/1.1/"_s);
    names.put(u"xmp"_s, u"http://ns.adobe.com/xap/1.0/"_s);
    names.put(u"xmpMM"_s, u"http://ns.adobe.com/xap/1.0/mm/"_s);
    names.put(u"xmpRights"_s, u"http://ns.adobe.com/xap/1.0/rights/"_s);
    names.put(u"photoshop"_s, u"http://ns.adobe.com/photoshop/1.0/"_s);
    names.put(u"pdf"_s, u"http://ns.adobe.com/pdf/1.3/"_s);
    names.put(u"tiff"_s, u"http://ns.adobe.com/tiff/1.0/"_s);
    names.put(u"exif"_s, u"http://ns.adobe.com/exif/1.0/"_s);
    return new Map(environment(), names);
}

// Writing

DatasetEmbeddedXMP::DatasetEmbeddedXMP(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &path)
    : DatasetXMP(std::move(environment), path, Place::Embedded)
{
}

// Takes the result of a change that has already been tried, and turns a failure into a script
// error that names the path.
void DatasetEmbeddedXMP::require(bool done, const QString &path) const
{
    if (!done)
        environment()->throwException(u"The metadata has no place '%1'"_s.arg(path));
}

void DatasetEmbeddedXMP::setString(const QString &path, Map *map, const QString &value)
{
    // Numbers, truth values and dates are stored through this method too, so they fail with the
    // same error.
    require(packet().setText(path, prefixesOf(map), value), path);
}

void DatasetEmbeddedXMP::setNumber(const QString &path, Map *map, double value, int precision)
{
    // A negative precision means up to 15 significant digits, which hides rounding noise:
    // 0.30000000000000004 is written as 0.3. With a precision of 2, the number 2 becomes "2.00".
    setString(path, map, precision < 0 ? QString::number(value, 'g', 15) : QString::number(value, 'f', precision));
}

void DatasetEmbeddedXMP::setBoolean(const QString &path, Map *map, bool value)
{
    // getBoolean() reads both words back correctly, as readTruth() ignores case.
    setString(path, map, value ? u"True"_s : u"False"_s);
}

void DatasetEmbeddedXMP::setDate(const QString &path, Map *map, const QDateTime &value)
{
    // Qt writes a local time without its offset. Fixing the offset first gives a text such as
    // "2024-05-02T10:00:00+02:00", which stays the same moment on a computer in another zone.
    // Milliseconds are dropped.
    setString(path, map, value.toOffsetFromUtc(value.offsetFromUtc()).toString(Qt::ISODate));
}

void DatasetEmbeddedXMP::setLocalizedText(const QString &path, Map *map, const QString &value, const QString &generic,
                                          const QString &specific)
{
    // The packet takes the value last, whereas this method takes it before generic and specific.
    // All three are strings, so the compiler wouldn't notice a mix-up.
    require(packet().setLocalizedText(path, prefixesOf(map), generic, specific, value), path);
}

void DatasetEmbeddedXMP::setStruct(const QString &path, Map *map)
{
    require(packet().setContainer(path, prefixesOf(map), ZECore::XmpPacket::Container::Struct), path);
}

void DatasetEmbeddedXMP::setUnorderedArray(const QString &path, Map *map)
{
    require(packet().setContainer(path, prefixesOf(map), ZECore::XmpPacket::Container::Unordered), path);
}

void DatasetEmbeddedXMP::setOrderedArray(const QString &path, Map *map)
{
    require(packet().setContainer(path, prefixesOf(map), ZECore::XmpPacket::Container::Ordered), path);
}

void DatasetEmbeddedXMP::setAlternateArray(const QString &path, Map *map)
{
    require(packet().setContainer(path, prefixesOf(map), ZECore::XmpPacket::Container::Alternate), path);
}

void DatasetEmbeddedXMP::removeProperty(const QString &path, Map *map)
{
    // A removal that the packet turns down is an error for the script as well.
    require(packet().remove(path, prefixesOf(map)), path);
}

// A packet that could not be read at first may be in the file all the same. The changes alone would take its place.
bool DatasetEmbeddedXMP::finishWriting()
{
    // After one successful write the packet in the file is the one from here, so later calls may
    // replace it even if none was found at first.
    const bool isKnown = hasValidData() || m_isWritten;
    // With no known packet, writing goes on only if the file gives exactly an empty array. Any
    // other answer returns false and leaves the file as it is.
    if (!isKnown && ZECore::XmpPacket::bytesInFile(getPath()) != QByteArray())
        return false;
    const bool isDone = packet().writeInto(getPath());
    // Once set, this stays true even if a later write fails.
    m_isWritten = m_isWritten || isDone;
    return isDone;
}
