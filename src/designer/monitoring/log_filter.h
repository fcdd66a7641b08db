#pragma once

#include "designer/monitoring/log_line.h"

#include <QStringList>

namespace GuiLib {

// What stands in the fields above the columns. A column wants one of its words, in whatever case, and all columns have to
// agree. A bare number N above the time stamps wants the last N hours, counted from when the filter was made.
class LogFilter
{
public:
    using Texts = std::array<QString, logColumns>;

    LogFilter() = default;
    explicit LogFilter(const Texts &texts);

    bool isEmpty() const;
    bool hasHours() const { return m_hours > 0; }
    bool looksAt(LogColumn column) const;

    // Makes only those texts of the record that it needs.
    bool matches(const LogRecord &record) const;

    bool matches(const LogLine &line) const;

    // True when the wider filter accepts every message that this one accepts.
    bool isWithin(const LogFilter &wider) const;

    bool isSameAs(const LogFilter &other) const { return isWithin(other) && other.isWithin(*this); }

private:
    template<class TextOf>
    bool agrees(const LogRecord &record, TextOf textOf) const;

    std::array<QStringList, logColumns> m_words;
    int m_hours = 0;
    QString m_since;
};

} // namespace GuiLib
