/*
 * Checks how date texts are read: a foreign text with a time and a zone is compared as a moment in
 * UTC, while a bare day spans local midnight to the next local midnight.
 */
#include "supportkit/base/typed_text.h"

#include <gtest/gtest.h>

using namespace Qt::StringLiterals;

TEST(TypedText, DatesOfOtherProgramsKeepTheirTimeZone)
{
    for (const auto &[text, inUtc] : {std::pair(u"2026-12-27T23:30:00.000Z"_s, u"2026-12-27T23:30:00Z"_s),
                                      {u"2026-12-27T23:30:00+01:00"_s, u"2026-12-27T22:30:00Z"_s},
                                      {u"Mon, 28 Dec 2026 10:00:00 +0100"_s, u"2026-12-28T09:00:00Z"_s},
                                      {u"28 Dec 2026 10:00:00 GMT (Greenwich)"_s, u"2026-12-28T10:00:00Z"_s}})
        EXPECT_EQ(readForeignDate(text).time.toUTC().toString(Qt::ISODate), inUtc) << text;
    // A zone behind a day without a time changes nothing.
    for (const QString &text : {u"2026-12-28"_s, u"2026-12-28Z"_s, u"2026-12-28+01:00"_s}) {
        EXPECT_EQ(readForeignDate(text).time, QDate(2026, 12, 28).startOfDay()) << text;
        EXPECT_EQ(readForeignDate(text).end, QDate(2026, 12, 29).startOfDay()) << text;
    }
    // readDate keeps the digits of the clock and drops the Z, so 23:30Z comes out as 23:30 local
    // time.
    EXPECT_EQ(readDate(u"2026-12-27T23:30:00.000Z"_s).time, QDateTime(QDate(2026, 12, 27), QTime(23, 30)))
        << "variables show local time so";
    EXPECT_FALSE(readForeignDate(u"soon"_s).time.isValid());
}
