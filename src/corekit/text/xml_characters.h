#pragma once

#include <QStringView>

namespace ZECore {

// Whether XML 1.0 can hold the character at this place: no control characters, no half surrogate pair.
inline bool isXmlCharacter(QStringView text, qsizetype at)
{
    const QChar c = text[at];
    if (c.isHighSurrogate())
        return at + 1 < text.size() && text[at + 1].isLowSurrogate();
    if (c.isLowSurrogate())
        return at > 0 && text[at - 1].isHighSurrogate();
    return c.unicode() >= 0x20 ? c.unicode() < 0xFFFE : c == u'\t' || c == u'\n' || c == u'\r';
}

} // namespace ZECore
