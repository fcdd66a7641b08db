#pragma once

#include <QDateTime>

namespace ZECore {

// The local time that a text from elsewhere tells. The clocks there need not change with ours, so it may be a time that daylight
// saving skips here; then it is the one an hour later. Invalid when there is no such day or time.
QDateTime localTime(QDate, QTime);

} // namespace ZECore
