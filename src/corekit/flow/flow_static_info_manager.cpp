/*
 * Keeps a frozen object for each element and connection type and hands out copies of it. An entry
 * also holds the fields that an element adds to the connections leaving it, which
 * getStaticConnection merges in. Built-in types are loaded once by the constructor, and
 * setStaticPlugin adds others later. Entries are replaced under the exclusive lock and copied out
 * under the shared one.
 */
#include "corekit/flow/flow_static_info_manager.h"

#include "corekit/flow/flow_xml.h"
#include "corekit/flow/script_package.h"
#include "corekit/log/log_message.h"

#include <QDir>

#include <mutex>

using namespace Qt::StringLiterals;

namespace ZECore {

static std::shared_ptr<ObjectData> frozenObject(const XmlNode &node)
{
    std::shared_ptr<ObjectData> object = readObject(node);
    object->frozen = true; // Its copies share the fields until one is written.
    return object;
}

FlowStaticInfoManager &FlowStaticInfoManager::instance()
{
    // Initialization happens once even if several threads come first together. The object is never
    // deleted, so it remains usable while other statics are destroyed at exit.
    static FlowStaticInfoManager *manager = new FlowStaticInfoManager;
    return *manager;
}

FlowStaticInfoManager::FlowStaticInfoManager()
{
    for (const QString &name : QDir(u":/elements"_s).entryList({u"*.xml"_s}, QDir::Files, QDir::Name)) {
        const std::optional<XmlNode> definition = XmlNode::load(u":/elements/"_s + name);
        // One unreadable definition costs only its own type, the others still load.
        if (!definition) {
            log_assert(u"The definition %1 cannot be read"_s.arg(name), "FlowStaticInfoManager::FlowStaticInfoManager");
            continue;
        }
        Entry entry;
        for (const XmlNode &child : definition->children) {
            if (child.name != "Object"_L1)
                continue;
            const FlowObject object(frozenObject(child), nullptr);
            // A file can hold two objects: the element itself and, marked by its class, the fields
            // for its connections.
            if (child.attribute(u"Class"_s) == "injected"_L1)
                entry.injected = object;
            else
                entry.object = object;
        }
        // The list keeps the spelling of the definition, while the keys are lower case, so
        // "Folder" and "FOLDER" find the same entry.
        m_types.append(definition->attribute(u"ObjectID"_s));
        m_entries.insert(m_types.last().toLower(), entry);
        m_definitions.insert(m_types.last().toLower(), *definition);
    }
}

FlowStaticInfoManager::Entry FlowStaticInfoManager::find(const QString &type) const
{
    // The entry is returned by value, so the lock need not outlast the lookup.
    std::shared_lock lock(m_mutex);
    return m_entries.value(type.toLower());
}

QStringList FlowStaticInfoManager::getTypes() const
{
    std::shared_lock lock(m_mutex);
    return m_types;
}

XmlNode FlowStaticInfoManager::getDefinition(const QString &type) const
{
    // This needs no lock, because the map is filled in the constructor and not changed afterwards.
    return m_definitions.value(type.toLower());
}

FlowObject FlowStaticInfoManager::getStaticObject(const QString &elementType) const
{
    return find(elementType).object.copy();
}

FlowObject FlowStaticInfoManager::getStaticConnection(const QString &sourceType, const QString &connectionType) const
{
    FlowObject connection = getStaticObject(connectionType);
    // An unknown type ends here too, as a null object is no connection.
    if (!connection.isConnection())
        return {};
    const FlowObject injected = find(sourceType).injected;
    for (const FlowObjectField &field : injected.getFields()) {
        // The connection's own field wins over an injected one of the same name. For an unknown
        // source there is nothing to add.
        if (!connection.hasField(field.getName()))
            connection.addField(field);
    }
    return connection;
}

FlowObject FlowStaticInfoManager::getScriptStaticObject(const QString &package) const
{
    // The package is read on each call, and nothing is registered.
    return FlowObject::fromXml(ScriptPackageDeclaration::fromPackage(package).getFlowElementDescription());
}

bool FlowStaticInfoManager::setStaticPlugin(const QString &declaration, const QString &injected)
{
    std::optional<XmlNode> object = XmlNode::parse(declaration.toUtf8());
    std::optional<XmlNode> connection = injected.isEmpty() ? std::nullopt : XmlNode::parse(injected.toUtf8());
    // A declaration with "ElementFields" holds both parts, so both definitions are derived from it
    // and replace what was parsed above.
    if (object && object->child(u"ElementFields"_s)) {
        const ScriptPackageDeclaration script = ScriptPackageDeclaration::fromXml(declaration);
        connection = XmlNode::parse(script.getInjectedProperties().toUtf8());
        object = XmlNode::parse(script.getFlowElementDescription().toUtf8());
    }
    // A missing connection definition is an error only if a second text was passed. Otherwise the
    // plug-in simply adds no fields to its connections.
    if (!object || object->name != "Object"_L1 || (!connection && !injected.isEmpty()))
        return false;
    Entry entry;
    entry.object = FlowObject(frozenObject(*object), nullptr);
    if (connection)
        entry.injected = FlowObject(frozenObject(*connection), nullptr);
    const QString type = entry.object.getType();
    if (type.isEmpty())
        return false;
    // All parsing is done by now, so readers wait only for the insertion. A type that is already
    // known, even a built-in one, gets the new entry, but getDefinition still returns the built-in
    // file.
    std::unique_lock lock(m_mutex);
    m_entries.insert(type.toLower(), entry);
    return true;
}

} // namespace ZECore
