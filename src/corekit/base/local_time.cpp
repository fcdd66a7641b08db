#include "corekit/base/local_time.h"

namespace ZECore {

QDateTime localTime(QDate day, QTime time)
{
    const QDateTime moment(day, time);
    return moment.isValid() ? moment : QDateTime(day.addDays(-1), time).addDays(1);
}

} // namespace ZECore
