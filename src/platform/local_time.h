#pragma once

#include <QDateTime>

namespace platform {

// The local time that a text from elsewhere tells, or that a script has worked out. It may be one that daylight saving skips
// here; then it is the one an hour later. Invalid when there is no such day or time.
QDateTime localTime(QDate, QTime);

} // namespace platform
