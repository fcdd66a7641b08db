#pragma once

#include "corekit/xml/xml_node.h"

#include <QMap>
#include <QString>

namespace ZECore {

// A file that belongs to a flow because a field names it.
struct PropertySet
{
    QString path, kind = QStringLiteral("file"), elementType, value;
};

// The manifest.xml of a flow package: which release wrote it, and the property sets that it carries.
class Manifest
{
public:
    Manifest();
    void setField(const QString &key, const QString &value);
    void setOperatingSystemName();
    void addPropertySet(const PropertySet &, const QString &pathInPackage);
    [[nodiscard]] bool save(const QString &path) const;
    static Manifest read(const QString &path);          // missing or broken: empty
    QMap<QString, PropertySet> getPropertySets() const; // by value; path = path in the package, as it stands: check it
    QString getReleaseVersionNumber() const;
    QString getUpdateVersionNumber() const;

private:
    QString field(const QString &) const;
    XmlNode root;
};

} // namespace ZECore
