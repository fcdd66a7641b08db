#pragma once

#include "corekit/flow/flow_data.h"
#include "corekit/xml/xml_node.h"

// The one reader and writer of flows, element definitions and the declarations of elements made by scripts.
namespace ZECore {

using ObjectList = std::vector<std::shared_ptr<ObjectData>>;

// `fields` is the child that holds them: "Fields", in declarations "ElementFields" or "ConnectionFields".
std::shared_ptr<ObjectData> readObject(const XmlNode &, const QString &fields = QStringLiteral("Fields"));

void writeObject(const ObjectData &, XmlNode &);

// Adds only the fields that the object lacks.
void appendFields(const XmlNode &fields, ObjectData &);

ObjectList readObjects(const XmlNode &flow);
void writeObjects(const ObjectList &, XmlNode &flow);

} // namespace ZECore
