#pragma once

#include "corekit/xml/sdocument.h"

#include <QByteArray>
#include <QString>
#include <QStringList>

#include <memory>

struct _Xmp;

// XMP metadata in memory. A path begins with a prefix: "dc:title", "dc:creator[1]", "xmpMM:History[1]/stEvt:action". Prefixes of
// the map count before those that everybody knows. One thread at a time.
class XmpPacket
{
public:
    enum class Shape { Missing, Leaf, Struct, Array, AltText };
    enum class Container { Struct, Unordered, Ordered, Alternate };

    explicit XmpPacket(const QByteArray &packet = {});
    bool isValid() const { return m_xmp != nullptr; }
    QByteArray toBytes() const;

    Shape shape(const QString &path, const ZECore::SMap *map = nullptr) const;
    int itemCount(const QString &path, const ZECore::SMap *map = nullptr) const;
    QStringList texts(const QString &path, const ZECore::SMap *map = nullptr) const; // of a leaf, or of all items of an array
    QString localizedText(const QString &path, const ZECore::SMap *map, const QString &generic, const QString &specific) const;

    [[nodiscard]] bool setText(const QString &path, const ZECore::SMap *map, const QString &value);
    [[nodiscard]] bool setLocalizedText(const QString &path, const ZECore::SMap *map, const QString &generic,
                                        const QString &specific, const QString &value);
    [[nodiscard]] bool setContainer(const QString &path, const ZECore::SMap *map, Container kind);
    [[nodiscard]] bool remove(const QString &path, const ZECore::SMap *map);

private:
    std::unique_ptr<_Xmp, bool (*)(_Xmp *)> m_xmp;
};

[[nodiscard]] bool writeXmpPacket(const QString &file,
                                  const XmpPacket &packet); // into the file; false when its format can't hold it
