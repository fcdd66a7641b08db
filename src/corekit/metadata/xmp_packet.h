#pragma once

#include "corekit/xml/sdocument.h"

#include <QByteArray>
#include <QString>
#include <QStringList>

#include <memory>
#include <optional>

struct _Xmp;

namespace ZECore {

// XMP metadata in memory; the only user of the XMP library in this process, whose global state one lock guards. One object serves
// one thread at a time.
//
// A path begins with a prefix: "dc:title", "dc:creator[1]", "xmpMM:History[1]/stEvt:action". The prefixes of the map, which may
// be null, take precedence over those that the packet declares, and these over the well-known ones.
class XmpPacket
{
public:
    enum class Shape { Missing, Leaf, Struct, Array, AltText };
    enum class Container { Struct, Unordered, Ordered, Alternate };

    // Parses a packet. No bytes give an empty packet; bytes that are no XMP, or are nested absurdly deep, give one in which
    // nothing is found or set.
    explicit XmpPacket(const QByteArray &packet = {});

    // The packet that the library finds in a picture or similar file; empty when there is none. Returns nothing when
    // the file has crashed the library, or could not be read in time.
    static std::optional<QByteArray> bytesInFile(const QString &file);

    // Replaces the packet inside the file. False, and the file is left as it was, when its format cannot hold the packet, when
    // writing fails, or when the file would lose metadata of another kind that nobody has removed from the packet.
    [[nodiscard]] bool writeInto(const QString &file) const;

    // Empty when this is no XMP.
    QByteArray toXml() const;

    Shape shape(const QString &path, const SMap *map = nullptr) const;
    int itemCount(const QString &path, const SMap *map = nullptr) const;

    // The text of a leaf, the default of a text in several languages, or all items of an array.
    QStringList texts(const QString &path, const SMap *map = nullptr) const;

    // The text in the specific language, else in the generic one, else the default text.
    QString localizedText(const QString &path, const SMap *map, const QString &generic, const QString &specific) const;

    // The functions that change the packet return false when the path is not valid in it.
    [[nodiscard]] bool setText(const QString &path, const SMap *map, const QString &value);
    [[nodiscard]] bool setLocalizedText(const QString &path, const SMap *map, const QString &generic, const QString &specific,
                                        const QString &value);
    [[nodiscard]] bool setContainer(const QString &path, const SMap *map, Container kind);
    [[nodiscard]] bool remove(const QString &path, const SMap *map);

private:
    [[nodiscard]] bool replacePacketOf(const QString &file) const;

    // The packet to be changed. Others may read the one that was parsed.
    _Xmp *ownPacket();

    SMap m_prefixes;
    bool m_hasLostProperties = false;
    std::shared_ptr<_Xmp> m_xmp;
};

} // namespace ZECore
