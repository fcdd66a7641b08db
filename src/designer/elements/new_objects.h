#pragma once

#include "corekit/flow/flow.h"

#include <QPoint>

namespace Pictora {

// New objects of a flow that is being edited, made from their definitions. Null: no such type.
ZECore::FlowObject newElement(ZECore::Flow &flow, const QString &type, QPoint position);
ZECore::FlowObject newConnection(ZECore::Flow &flow, const ZECore::FlowObject &from, const ZECore::FlowObject &to);

// While nobody has set it by hand, a folder strips the unique names when nothing leaves it. To be called when that may change.
void settleFolder(ZECore::Flow &flow, const QString &id);

// What a new object of the same kind begins with; null: no such type. Read from the definitions, never from the flow.
ZECore::FlowObject definitionOf(const ZECore::FlowObject &object);

// False for a connection.
bool isElement(const ZECore::FlowObject &object);

// The type of the connections that leave this element: "Filter" for a folder.
QString connectionTypeFrom(const ZECore::FlowObject &source);

} // namespace Pictora
