/*
 * Strips the slashes of a JavaScript literal and anchors the pattern, so that exactMatch takes
 * only whole values.
 */
#include "env/js_reg_exp.h"

JSRegExp::JSRegExp(const QString &text)
{
    QString pattern = text;
    if (text.startsWith('/') && text.endsWith("/i")) {
        pattern = text.chopped(2).mid(1);
        setPatternOptions(CaseInsensitiveOption);
    } else if (text.size() > 1 && text.startsWith('/') && text.endsWith('/')) {
        pattern = text.chopped(1).mid(1);
    }
    setPattern(anchoredPattern(pattern));
}

bool JSRegExp::exactMatch(const QString &value) const
{
    // A broken pattern matches nothing.
    return isValid() && match(value).hasMatch();
}
