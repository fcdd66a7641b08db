#pragma once

#include "corekit/flow/flow_data.h"
#include "corekit/xml/xml_node.h"

#include <optional>

// The one reader and writer of flows, element definitions and the declarations of elements made by scripts.
namespace ZECore {

using ObjectList = std::vector<std::shared_ptr<ObjectData>>;

// `fields` is the child that holds them: "Fields", in declarations "ElementFields" or "ConnectionFields".
std::shared_ptr<ObjectData> readObject(const XmlNode &, const QString &fields = QStringLiteral("Fields"));
void writeObject(const ObjectData &, XmlNode &);
void appendFields(const XmlNode &fields, ObjectData &); // those that the object lacks

// The objects of a flow. Elements of one type differ in a few values only, so one that has the same fields as an earlier object
// is written as Like="<id of that object>" with the fields that differ; such a field keeps the other's attributes when it has
// none.
std::optional<ObjectList> readObjects(const XmlNode &flow); // none: an object is like one that isn't there
void writeObjects(const ObjectList &, XmlNode &flow);

} // namespace ZECore
