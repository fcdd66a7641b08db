#pragma once

#include "corekit/base/capacity.h"

namespace ZECore {

// One of the connections that a server gets from us at once, to take from Capacity. Any thread.
Need ftpConnectionTo(const QString &server);

// 0 means no limit.
void setMostFtpConnections(int limit);

} // namespace ZECore
