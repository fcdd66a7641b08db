#pragma once

#include "corekit/xml/sdocument.h"
#include "supportkit/base/framework_object.h"

// Which prefix stands for which namespace in an XPath or XMP path; also the named values of a SOAP call.
class Map : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("put", "Lets a prefix stand for a namespace.")
    Q_CLASSINFO("get", "The namespace of a prefix; empty when it has none.")
    Q_CLASSINFO("contains", "Whether the prefix stands for a namespace.")
public:
    explicit Map(std::shared_ptr<BaseFrameworkEnvironment> environment, const ZECore::SMap &map = {});

    Q_INVOKABLE void put(const QString &prefix, const QString &uri);
    Q_INVOKABLE QString get(const QString &prefix) const { return m_map.get(prefix); }
    Q_INVOKABLE bool contains(const QString &prefix) const { return m_map.contains(prefix); }

    const ZECore::SMap &prefixes() const { return m_map; }

    // The pairs in the order in which the script has put them.
    const QList<std::pair<QString, QString>> &entries() const { return m_entries; }

private:
    ZECore::SMap m_map;
    QList<std::pair<QString, QString>> m_entries;
};
