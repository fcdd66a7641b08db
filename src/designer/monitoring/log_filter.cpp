/*
 * Turns the texts above the columns into lists of words and an optional number of hours, and
 * checks messages against them. Both ways of matching go through agrees() and differ only in where
 * a column's text comes from. isWithin() compares two filters without looking at messages, which
 * tells whether earlier results can be used again.
 */
#include "designer/monitoring/log_filter.h"

#include "corekit/base/time_text.h"
#include "designer/widgets/search_field.h"

#include <algorithm>

namespace GuiLib {

namespace {

// Checking stops at the first column that disagrees. Each column has to be listed, or its words
// would be ignored.
constexpr LogColumn cheapestFirst[] = {LogColumn::Element, LogColumn::Flow,   LogColumn::Type,    LogColumn::Prefix,
                                       LogColumn::Job,     LogColumn::Module, LogColumn::Message, LogColumn::Time};

bool hasAnyOf(const QString &text, const QStringList &words)
{
    return std::any_of(words.begin(), words.end(),
                       [&text](const QString &word) { return text.contains(word, Qt::CaseInsensitive); });
}

// Each word of the one has a word of the other in it.
bool areWithin(const QStringList &words, const QStringList &wider)
{
    // No words accept everything. Otherwise "errors" is within "error", since a text with the
    // first also has the second; the reverse does not hold.
    return wider.isEmpty() || (!words.isEmpty() && std::all_of(words.begin(), words.end(),
                                                               [&wider](const QString &word) { return hasAnyOf(word, wider); }));
}

} // namespace

LogFilter::LogFilter(const Texts &texts)
{
    for (size_t column = 0; column < texts.size(); ++column)
        m_words[column] = SearchWidgetBase::splitSearchString(texts[column]);
    QStringList &times = m_words[size_t(LogColumn::Time)];
    constexpr int mostHours = 24 * 366 * 100;
    // A word that is no whole number gives 0 and stays a word to search for, as do numbers beyond
    // 878400.
    const int hours = times.size() == 1 ? times.first().toInt() : 0;
    if (hours <= 0 || hours > mostHours)
        return;
    m_hours = hours;
    m_since = ZECore::stampTime(QDateTime::currentDateTime().addSecs(-std::chrono::seconds(std::chrono::hours(hours)).count()));
    // The number must not also be looked for in the time stamps. So isEmpty() and looksAt() have
    // to ask for m_hours as well.
    times.clear();
}

bool LogFilter::isEmpty() const
{
    return !m_hours && std::all_of(m_words.begin(), m_words.end(), [](const QStringList &words) { return words.isEmpty(); });
}

bool LogFilter::looksAt(LogColumn column) const
{
    return !m_words[size_t(column)].isEmpty() || (column == LogColumn::Time && m_hours);
}

template<class TextOf>
bool LogFilter::agrees(const LogRecord &record, TextOf textOf) const
{
    // Without hours m_since stays empty, and no time stamp sorts before that. A text is fetched
    // only for a column that has words.
    return record.itemtime >= m_since && std::all_of(std::begin(cheapestFirst), std::end(cheapestFirst), [&](LogColumn column) {
               const QStringList &words = m_words[size_t(column)];
               return words.isEmpty() || hasAnyOf(textOf(column), words);
           });
}

bool LogFilter::matches(const LogRecord &record) const
{
    return agrees(record, [&record](LogColumn column) { return logText(record, column); });
}

bool LogFilter::matches(const LogLine &line) const
{
    return agrees(line.record, [&line](LogColumn column) -> const QString & { return line.text(column); });
}

bool LogFilter::isWithin(const LogFilter &wider) const
{
    // Within the last 24 hours are the last 5, but not the last 48, nor a filter without hours.
    if (wider.m_hours && (!m_hours || m_hours > wider.m_hours))
        return false;
    return std::equal(m_words.begin(), m_words.end(), wider.m_words.begin(), areWithin);
}

} // namespace GuiLib
