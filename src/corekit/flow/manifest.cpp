#include "corekit/flow/manifest.h"

#include <QSysInfo>

#include <algorithm>

using namespace Qt::StringLiterals;

namespace ZECore {

Manifest::Manifest() : m_root{.name = u"Manifest"_s} {}

static XmlNode &childOf(XmlNode &node, const QString &name)
{
    const auto it = std::ranges::find(node.children, name, &XmlNode::name);
    return it == node.children.end() ? node.add(name) : *it;
}

void Manifest::setField(const QString &key, const QString &value)
{
    childOf(m_root, key).text = value;
}

Manifest Manifest::ofThisRelease()
{
    static const std::pair<QString, QString> fields[] = {
        {"ProductInfo", "NEVARO Version 9"}, {"ExportFormatVersion", "1.0"},        {"FlowFile", "flow.xml"},
        {"TidewellFlavour", "Nevaro"},       {"TidewellReleaseVersionNumber", "9"}, {"TidewellReleaseType", ""},
        {"TidewellReleaseTypeNumber", "1"},  {"TidewellUpdateVersionNumber", "0"}};
    Manifest manifest;
    for (const auto &[key, value] : fields)
        manifest.setField(key, value);
    manifest.setOperatingSystemName();
    return manifest;
}

void Manifest::setOperatingSystemName()
{
    setField(u"OperatingSystem"_s, QSysInfo::kernelType() == "linux"_L1 ? u"Linux"_s : QSysInfo::kernelType());
}

void Manifest::addPropertySet(const PropertySet &set, const QString &pathInPackage)
{
    XmlNode &node = childOf(m_root, u"PropertySets"_s).add(u"PropertySet"_s);
    node.setAttribute(u"PropertyType"_s, set.kind);
    node.setAttribute(u"Plugin"_s, set.elementType);
    node.setAttribute(u"InternalPath"_s, pathInPackage);
    node.add(u"Path"_s, set.value);
}

bool Manifest::save(const QString &path) const
{
    return m_root.save(path);
}

Manifest Manifest::read(const QString &path)
{
    Manifest result;
    std::optional<XmlNode> root = XmlNode::load(path);
    if (root && root->name == "Manifest"_L1)
        result.m_root = std::move(*root);
    return result;
}

QMap<QString, PropertySet> Manifest::getPropertySets() const
{
    QMap<QString, PropertySet> result;
    if (const XmlNode *sets = m_root.child(u"PropertySets"_s)) {
        for (const XmlNode &node : sets->children) {
            const XmlNode *value = node.child(u"Path"_s);
            const PropertySet set{node.attribute(u"InternalPath"_s), node.attribute(u"PropertyType"_s),
                                  node.attribute(u"Plugin"_s), value ? value->text : QString()};
            result.insert(set.value, set);
        }
    }
    return result;
}

QString Manifest::getReleaseVersionNumber() const
{
    return field(u"TidewellReleaseVersionNumber"_s);
}

QString Manifest::getUpdateVersionNumber() const
{
    return field(u"TidewellUpdateVersionNumber"_s);
}

QString Manifest::field(const QString &name) const
{
    const XmlNode *node = m_root.child(name);
    return node ? node->text : QString();
}

} // namespace ZECore
