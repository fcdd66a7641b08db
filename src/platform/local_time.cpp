/*
 * For a time that the clocks skip, starts a day earlier, as addDays() steps over the gap.
 */
#include "platform/local_time.h"

namespace platform {

QDateTime localTime(QDate day, QTime time)
{
    const QDateTime moment(day, time);
    const bool isSkipped = !moment.isValid() && day.isValid() && time.isValid();
    return isSkipped ? QDateTime(day.addDays(-1), time).addDays(1) : moment;
}

} // namespace platform
