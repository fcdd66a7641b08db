/*
 * Checks that the two text forms of a local time survive a round trip, refuse bad input, and
 * settle the hours at clock changes in one way.
 */
#include "corekit/base/time_text.h"
#include "platform/local_time.h"

#include <gtest/gtest.h>

using namespace ZECore;

TEST(TimeText, BothFormsHoldLocalTimeToTheMillisecond)
{
    const QDateTime moment(QDate(2024, 5, 2), QTime(10, 15, 30, 7));
    EXPECT_EQ(ticketTime(moment), "02.05.2024 10:15:30.007");
    EXPECT_EQ(stampTime(moment), "2024-05-02T10:15:30.007Z");
    EXPECT_EQ(fromTicketTime(ticketTime(moment)), moment);
    EXPECT_EQ(fromStampTime(stampTime(moment)), moment);
    EXPECT_TRUE(ticketTime({}).isEmpty());
    for (const char *bad : {"", "yesterday", "31.02.2024 10:15:30.000", "02.05.2024 25:15:30.000", "2024-05-02"}) {
        EXPECT_FALSE(fromTicketTime(bad).isValid()) << bad;
        EXPECT_FALSE(fromStampTime(bad).isValid()) << bad;
    }
}

TEST(TimeText, AnHourThatComesTwiceMakesNothingOlderAndOneThatIsSkippedExists)
{
    const QByteArray usual = qgetenv("TZ");
    qputenv("TZ", "Europe/Berlin");
    // 01:30 UTC, the later of that night's two 02:30s; the summer one lies 3600 seconds earlier.
    constexpr qint64 halfPastTwoInWinterTime = 1'761'442'200;
    EXPECT_EQ(fromTicketTime("26.10.2025 02:30:00.000").toSecsSinceEpoch(), halfPastTwoInWinterTime);
    // Clocks jump from 02:00 to 03:00, so 02:30 becomes 03:30.
    EXPECT_EQ(platform::localTime(QDate(2026, 3, 29), QTime(2, 30)).time(), QTime(3, 30));
    EXPECT_FALSE(platform::localTime(QDate(2026, 2, 29), QTime(2, 30)).isValid());
    // Null means that TZ was unset, not empty.
    usual.isNull() ? qunsetenv("TZ") : qputenv("TZ", usual);
}
