#pragma once

#include "corekit/flow/flow.h"

#include <QPoint>

namespace Pictora {

// New objects of a flow that is being edited, made from their definitions. Null: no such type.
ZECore::FlowObject newElement(ZECore::Flow &flow, const QString &type, QPoint position);
ZECore::FlowObject newConnection(ZECore::Flow &flow, const ZECore::FlowObject &from, const ZECore::FlowObject &to);

QString connectionTypeFrom(const ZECore::FlowObject &source); // a folder is left by "Filter"

} // namespace Pictora
