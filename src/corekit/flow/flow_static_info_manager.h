#pragma once

#include "corekit/flow/flow_object.h"
#include "corekit/xml/xml_node.h"

#include <QString>
#include <QStringList>

namespace ZECore {

// Built-in definitions (":/elements/<type>.xml") at first use, those of plug-ins when they load
class FlowStaticInfoManager {
public:
    static FlowStaticInfoManager &instance();  // never dies
    static void finalize();  // closes it; every later call is harmless and answers empty
    QStringList getTypes() const;  // the built-in ones
    XmlNode getDefinition(const QString &type) const;  // the whole file, for tool box and canvas; without name when unknown
    bool setStaticPlugin(const QString &declaration, const QString &injected);
    FlowObject getStaticObject(const QString &elementType) const;  // private copies; null when unknown
    FlowObject getStaticConnection(const QString &sourceType, const QString &connectionType) const;  // with injected fields
    FlowObject getScriptStaticObject(const QString &package) const;
};

} // namespace ZECore
