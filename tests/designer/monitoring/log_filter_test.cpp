/*
 * Runs filters with text for a single column against one fixed log record, and compares filters
 * with each other. The expected values show the rules: words are alternatives, quotes make a
 * phrase, case is ignored, and a bare number in the time column means hours.
 */
#include "designer/monitoring/log_filter.h"

#include "corekit/base/time_text.h"
#include "corekit/files/job_name.h"

#include <gtest/gtest.h>

using namespace GuiLib;
using namespace Qt::StringLiterals;

namespace {

const QString prefix = ZECore::JobName::prefixFor(4711);

LogFilter filterOn(LogColumn column, const QString &text)
{
    LogFilter::Texts texts;
    texts[size_t(column)] = text;
    return LogFilter(texts);
}

LogRecord jobMoved()
{
    LogRecord record;
    // An hour and a half old: too old for the filter 1, young enough for 2.
    record.itemtime = ZECore::stampTime(QDateTime::currentDateTime().addSecs(-90 * 60));
    record.type = u"warning"_s;
    record.module = u"Control"_s;
    // For the message column %1 becomes the job, %2 the folder and the line break a space, so the
    // text ends in "final.pdf to Done".
    record.operation = u"Moved %1\nto %2"_s;
    record.flow = u"Spring ads"_s;
    record.element = u"Größen prüfen"_s;
    record.folder = u"Done"_s;
    record.file = u"_%1_cover, final.pdf"_s.arg(prefix);
    return record;
}

} // namespace

TEST(LogFilter, LooksInTheTextsThatTheTableShows)
{
    struct
    {
        LogColumn column;
        QString text;
        bool isWanted;
    } const cases[] = {
        {LogColumn::Flow, u"summer spring"_s, true}, // one word is enough
        {LogColumn::Flow, u"\"spring  ads\""_s, false},
        {LogColumn::Flow, u" , ; "_s, true},
        {LogColumn::Element, u"PRÜF"_s, true},
        {LogColumn::Type, u"warn"_s, true},
        {LogColumn::Type, u"info error"_s, false},
        {LogColumn::Prefix, prefix.toLower(), true},
        {LogColumn::Job, prefix, false}, // its prefix has a column of its own
        {LogColumn::Job, u"\"cover, f\""_s, true},
        {LogColumn::Message, u"\"pdf to done\""_s, true}, // in one line
        {LogColumn::Time, u"1"_s, false},                 // hours
        {LogColumn::Time, u"2"_s, true},
        {LogColumn::Time, u":"_s, true},
        {LogColumn::Time, u"99999999999"_s, false},
    };
    const LogRecord record = jobMoved();
    for (const auto &[column, text, isWanted] : cases) {
        EXPECT_EQ(filterOn(column, text).matches(record), isWanted) << qPrintable(text);
        // The same record in its other form has to give the same answer.
        EXPECT_EQ(filterOn(column, text).matches(LogLine(record)), isWanted) << qPrintable(text);
    }
    // Separators alone leave no word, so such a filter counts as empty and lets everything pass.
    EXPECT_TRUE(filterOn(LogColumn::Job, u" ,"_s).isEmpty());
}

// One filter is within another when whatever passes the first also passes the second. Words are
// alternatives, so each has to contain a word of the other filter: 42 lets through a message that
// lacks err, hence "error 42" is not within "err", but "error terrible" is. Two numbers compare as
// hours, so 2 lies within 24, while "10:" is text and does not compare with 2.
TEST(LogFilter, KnowsWhenAnotherOneWantsEverythingThatItWants)
{
    struct
    {
        LogColumn column;
        QString one;
        QString other;
        bool isWithin;
    } const cases[] = {
        {LogColumn::Message, {}, u"abc"_s, false},
        {LogColumn::Message, u"abc"_s, {}, true},
        {LogColumn::Message, u"error 42"_s, u"err"_s, false},
        {LogColumn::Message, u"error terrible"_s, u"err"_s, true},
        {LogColumn::Message, u"err"_s, u"error"_s, false},
        {LogColumn::Time, u"2"_s, u"24"_s, true},
        {LogColumn::Time, u"24"_s, u"2"_s, false},
        {LogColumn::Time, {}, u"2"_s, false},
        {LogColumn::Time, u"2"_s, {}, true},
        {LogColumn::Time, u"2"_s, u"10:"_s, false},
    };
    for (const auto &[column, one, other, isWithin] : cases)
        EXPECT_EQ(filterOn(column, one).isWithin(filterOn(column, other)), isWithin) << qPrintable(one + u" in "_s + other);
}
