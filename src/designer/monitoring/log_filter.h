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
    bool matches(const LogRecord &record) const; // makes only the texts that it needs
    bool matches(const LogLine &line) const;
    bool isWithin(const LogFilter &wider) const; // what this one wants, the wider one wants too
    bool isSameAs(const LogFilter &other) const { return isWithin(other) && other.isWithin(*this); }

private:
    template<class TextOf>
    bool agrees(const LogRecord &record, TextOf textOf) const;

    std::array<QStringList, logColumns> m_words;
    int m_hours = 0;
    QString m_since;
};

} // namespace GuiLib
