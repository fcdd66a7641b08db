#include "corekit/base/time_text.h"
#include "corekit/tickets/ijt.h"

#include <gtest/gtest.h>

#include <QTimeZone>

using namespace ZECore;

// Whoever restores a backup on a machine with another time zone, or corrects that of a machine, must not find proofs overdue.
TEST(IJT, WaitingJobsGetNoOlderWithANewTimeZone)
{
    IJT ticket = IJT::createIJT("/in/a.pdf", "1", "Jobs");
    ticket.setCheckpointEnterTime();
    ticket.setJobState("Proofing");
    const QByteArray ours = "TimeZone=\"" + QTimeZone::systemTimeZoneId() + '"';
    ASSERT_TRUE(ticket.toXml().contains(ours));
    for (const char *zone : {"Pacific/Kiritimati", "America/New_York", "no zone"}) {
        const auto read = IJT::fromXml(ticket.toXml().replace(ours, "TimeZone=\"" + QByteArray(zone) + '"'));
        ASSERT_TRUE(read);
        const QDateTime shown = fromTicketTime(ticket.getCheckpointEnterTime());
        const QTimeZone other(zone);
        const QDateTime expected = other.isValid() ? QDateTime(shown.date(), shown.time(), other).toLocalTime() : shown;
        EXPECT_EQ(fromTicketTime(read->getCheckpointEnterTime()), expected) << zone;
        EXPECT_LE(std::abs(read->getJobStateTime().msecsTo(expected)), 1000) << zone;
    }
}
