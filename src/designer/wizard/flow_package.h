#pragma once

#include "corekit/flow/flow.h"

namespace Pictora {

std::shared_ptr<ZECore::Flow> flowInPackage(const QString &path); // of an .sflow file; null when it cannot be read
[[nodiscard]] bool writePackage(const ZECore::Flow &flow, const QString &path);

} // namespace Pictora
