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
    static FlowStaticInfoManager &instance(); // never dies
    static void finalize();                   // closes it; every later call is harmless and answers empty

    QStringList getTypes() const;                     // the built-in ones
    XmlNode getDefinition(const QString &type) const; // the whole file, for tool box and canvas; without name when unknown
    // The object of a plug-in and the fields that its connections get: both null texts, or a declaration with ElementFields
    // and ConnectionFields and no second text.
    [[nodiscard]] bool setStaticPlugin(const QString &declaration, const QString &injected);
    FlowObject getStaticObject(const QString &elementType) const; // null when unknown
    FlowObject getStaticConnection(const QString &sourceType,
                                   const QString &connectionType) const; // with the fields that the source adds
    FlowObject getScriptStaticObject(const QString &package) const;

private:
    struct Entry
    {
        XmlNode definition; // empty for plug-ins
        FlowObject object, injected;
    };
    FlowStaticInfoManager();
    Entry find(const QString &type) const;

    mutable std::shared_mutex mutex;
    QHash<QString, Entry> entries; // by type in lower case
    QStringList types;
};

} // namespace ZECore
