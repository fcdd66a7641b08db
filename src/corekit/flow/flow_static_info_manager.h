#pragma once

#include "corekit/flow/flow_object.h"
#include "corekit/xml/xml_node.h"

#include <QHash>
#include <QString>
#include <QStringList>

#include <shared_mutex>

namespace ZECore {

// The definitions of all elements and connections: built-in ones from ":/elements/<type>.xml", those of plug-ins when they
// load. Any thread; names compare without case. What is handed out is a private copy.
class FlowStaticInfoManager
{
public:
    static FlowStaticInfoManager &instance();

    // The built-in types only.
    QStringList getTypes() const;

    // The whole definition file, for tool box and canvas. The node has no name when the type is unknown.
    XmlNode getDefinition(const QString &type) const;

    // Registers a plug-in's element and the fields that its connections get. Pass either both definitions, or a declaration with
    // ElementFields and ConnectionFields and an empty second text.
    [[nodiscard]] bool setStaticPlugin(const QString &declaration, const QString &injected);

    // Null when the type is unknown.
    FlowObject getStaticObject(const QString &elementType) const;

    // The connection includes the fields that its source adds.
    FlowObject getStaticConnection(const QString &sourceType, const QString &connectionType) const;

    FlowObject getScriptStaticObject(const QString &package) const;

private:
    struct Entry
    {
        FlowObject object;
        FlowObject injected;
    };
    FlowStaticInfoManager();
    Entry find(const QString &type) const;

    mutable std::shared_mutex m_mutex;

    // The keys are the types in lower case.
    QHash<QString, Entry> m_entries;

    // Of the built-in types.
    QHash<QString, XmlNode> m_definitions;

    QStringList m_types;
};

} // namespace ZECore
