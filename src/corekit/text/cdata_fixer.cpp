/*
 * Escapes text with backslashes for a CDATA section and reverses that in a single pass over the
 * characters.
 */
#include "corekit/text/cdata_fixer.h"

#include "corekit/text/name_text.h"
#include "corekit/text/xml_characters.h"

using namespace Qt::StringLiterals;

namespace ZECore {

QString CDATAFixer::encodeCDATASection(const QString &text)
{
    QString safe;
    safe.reserve(text.size() + text.size() / 16);
    for (qsizetype i = 0; i < text.size(); ++i) {
        const QChar c = text[i];
        // Doubling the backslash keeps a literal one from being read as an escape. CR is escaped
        // because XML parsers turn it into a line feed.
        if (c == u'\\')
            safe += u"\\\\";
        else if (c == u'\r')
            safe += u"\\r";
        else if (c == u'>' && safe.endsWith(u"]]"))
            safe += u"\\>";
        else if (!isXmlCharacter(text, i))
            safe += u"\\x%1"_s.arg(c.unicode(), 4, 16, QLatin1Char('0')).toUpper().replace(u'X', u'x');
        else
            safe += c;
    }
    return safe;
}

QString CDATAFixer::decodeCDATASection(const QString &safe)
{
    QString text;
    text.reserve(safe.size());
    for (qsizetype i = 0; i < safe.size(); ++i) {
        // A backslash at the very end has no next character and is kept as it is.
        const QChar next = safe[i] == u'\\' && i + 1 < safe.size() ? safe[i + 1] : QChar();
        if (next == u'\\' || next == u'>' || next == u'r') {
            text += next == u'r' ? QChar(u'\r') : next;
            ++i;
            continue;
        }
        bool isHex = false;
        const ushort code = next == u'x' ? QStringView(safe).mid(i + 2, 4).toUShort(&isHex, 16) : 0;
        // For \x001F the code is 0x1F; i moves on by 5 and the loop by 1, which covers all six
        // characters.
        text += isHex ? QChar(code) : safe[i];
        i += isHex ? 5 : 0;
    }
    return text;
}

bool CDATAFixer::isNeededFor(const QString &text)
{
    // A backslash or ]]> alone does not make this true.
    return toSanitizedUtf8(text) != text;
}

} // namespace ZECore
