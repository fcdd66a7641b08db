#pragma once

#include <QMap>
#include <QString>

namespace ZECore {

struct PropertySet
{
    QString path, kind = QStringLiteral("file"), elementType, value;
};
class Manifest
{
public:
    void setField(const QString &key, const QString &value), setOperatingSystemName(),
        addPropertySet(const PropertySet &, const QString &pathInPackage);
    bool save(const QString &path) const;
    static Manifest read(const QString &path);          // missing or broken: empty
    QMap<QString, PropertySet> getPropertySets() const; // by value; path = path in the package
    QString getReleaseVersionNumber() const, getUpdateVersionNumber() const;
};

} // namespace ZECore
