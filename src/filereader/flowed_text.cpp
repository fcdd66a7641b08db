#include "filereader/flowed_text.h"

#include <QStringList>

#include <algorithm>

using namespace Qt::StringLiterals;

QString joinFlowedLines(const QString &text, bool dropsBlanks)
{
    QStringList lines;
    qsizetype formerDepth = 0;
    bool goesOn = false;
    for (QString line : text.split(u'\n')) {
        if (line.endsWith(u'\r'))
            line.chop(1);
        // Each piece of a quoted line has the marks of the quotation.
        const qsizetype depth = std::ranges::find_if(line, [](QChar sign) { return sign != u'>'; }) - line.begin();
        // One more blank keeps a line from looking like a quoted one.
        const QString content = line.sliced(depth + line.sliced(depth).startsWith(u' '));
        const bool beginsSignature = content == "-- "_L1;
        // Some writers type a blank also at the end of a paragraph.
        if (goesOn && depth == formerDepth && !beginsSignature && !content.isEmpty())
            lines.last() += content;
        else
            lines << (depth > 0 ? line.first(depth) + u' ' : QString()) + content;
        goesOn = content.endsWith(u' ') && !beginsSignature;
        if (goesOn && dropsBlanks)
            lines.last().chop(1);
        formerDepth = depth;
    }
    return lines.join(text.contains("\r\n"_L1) ? u"\r\n"_s : u"\n"_s);
}
