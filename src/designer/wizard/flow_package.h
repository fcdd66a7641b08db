#pragma once

#include "corekit/flow/flow.h"

namespace Pictora {

// The flow of an .sflow file. Null when it cannot be read.
std::shared_ptr<ZECore::Flow> flowInPackage(const QString &path);

// The name of a flow's package, without ".sflow". It leaves room for a number. Flows from elsewhere may have any name.
QString packageNameOf(const QString &flowName);

[[nodiscard]] bool writePackage(const ZECore::Flow &flow, const QString &path);

} // namespace Pictora
