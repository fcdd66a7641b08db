#pragma once

#include "corekit/flow/flow_object.h"

#include <QStringList>

namespace Pictora {

// The fields that mean nothing for the object as it is connected now, so that nobody sees, copies or chooses their values.
QStringList hiddenFields(const ZECore::FlowObject &object);

} // namespace Pictora
