#pragma once

#include "corekit/flow/flow.h"

namespace Pictora {

// The flow of an .sflow file. Null when it cannot be read.
std::shared_ptr<ZECore::Flow> flowInPackage(const QString &path);

[[nodiscard]] bool writePackage(const ZECore::Flow &flow, const QString &path);

} // namespace Pictora
