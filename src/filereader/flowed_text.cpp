#include "filereader/flowed_text.h"

#include <QStringTokenizer>

#include <algorithm>

using namespace Qt::StringLiterals;

QString joinFlowedLines(const QString &text, bool dropsBlanks)
{
    const QLatin1StringView lineEnd = text.contains("\r\n"_L1) ? "\r\n"_L1 : "\n"_L1;
    QString joined;
    joined.reserve(text.size()); // It may be as large as the mail.
    qsizetype formerDepth = 0;
    bool goesOn = false;
    for (QStringView line : qTokenize(text, u'\n')) {
        const bool isFirst = line.begin() == text.begin();
        if (line.endsWith(u'\r'))
            line.chop(1);
        // Each piece of a quoted line has the marks of the quotation.
        const qsizetype depth = std::ranges::find_if(line, [](QChar sign) { return sign != u'>'; }) - line.begin();
        // One more blank keeps a line from looking like a quoted one.
        const QStringView content = line.sliced(depth + line.sliced(depth).startsWith(u' '));
        const bool beginsSignature = content == "-- "_L1;
        // Some writers type a blank also at the end of a paragraph.
        const bool isNewLine = !goesOn || depth != formerDepth || beginsSignature || content.isEmpty();
        if (isNewLine && !isFirst)
            joined += lineEnd;
        if (isNewLine && depth > 0)
            joined += line.chopped(content.size());
        joined += content;
        goesOn = content.endsWith(u' ') && !beginsSignature;
        if (goesOn && dropsBlanks)
            joined.chop(1);
        formerDepth = depth;
    }
    return joined;
}
