#pragma once

#include "corekit/xml/xml_node.h"

#include <QMap>
#include <QString>

namespace ZECore {

// A file that belongs to a flow because a field names it.
struct PropertySet
{
    QString path;
    QString kind = QStringLiteral("file");
    QString elementType;
    QString value;
};

// The manifest.xml of a flow package: which release wrote it, and the property sets that it carries.
class Manifest
{
public:
    Manifest();

    // Without it an import takes the flow for one of an old release, and changes it.
    static Manifest ofThisRelease();

    void setField(const QString &key, const QString &value);
    void setOperatingSystemName();
    void addPropertySet(const PropertySet &, const QString &pathInPackage);
    [[nodiscard]] bool save(const QString &path) const;

    // A missing or broken file gives an empty manifest.
    static Manifest read(const QString &path);

    // The keys are the field values. Each path is the one in the package, exactly as the file states it: the caller must check
    // it.
    QMap<QString, PropertySet> getPropertySets() const;

    QString getReleaseVersionNumber() const;
    QString getUpdateVersionNumber() const;

private:
    QString field(const QString &name) const;
    XmlNode m_root;
};

} // namespace ZECore
