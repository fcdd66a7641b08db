/*
 * Builds the script's view of one job event and converts its ticket time to a QDateTime.
 */
#include "supportkit/objects/occurrence.h"

#include "corekit/base/time_text.h"

Occurrence::Occurrence(std::shared_ptr<BaseFrameworkEnvironment> environment, const ZECore::OccurrenceFullInfo &info)
    : FrameworkObject(std::move(environment)), m_info(info)
{
}

QDateTime Occurrence::getTimeStamp() const
{
    return ZECore::fromTicketTime(m_info.time);
}
