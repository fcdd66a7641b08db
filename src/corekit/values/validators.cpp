/*
 * Judges typed text for input fields, mostly by matching the whole text against a pattern.
 * Acceptable means finished, Intermediate means that more typing may complete it, and Invalid
 * refuses the keystroke. MailServerValidator cuts off a port and leaves the host to URLValidator.
 */
#include "corekit/values/validators.h"
#include "corekit/values/value_document.h"

#include <QHostAddress>
#include <QRegularExpression>

#include <algorithm>

using namespace Qt::StringLiterals;

namespace ZECore {

static bool matches(const QString &pattern, const QString &text)
{
    return QRegularExpression(QRegularExpression::anchoredPattern(pattern)).match(text).hasMatch();
}

QValidator::State TimeValidator::validate(QString &text, int &) const
{
    if (text.isEmpty())
        return Acceptable;
    // "9:30" becomes "09:30" in the caller's text.
    if (matches(u"\\d:\\d\\d"_s, text))
        text.prepend(u'0');
    if (matches(u"([01]\\d|2[0-3]):[0-5]\\d"_s, text))
        return Acceptable;
    // The colon is optional here, so "930" can still become "9:30".
    return matches(u"([01]?\\d?|2[0-3]?):?([0-5]\\d?)?"_s, text) ? Intermediate : Invalid;
}

QValidator::State URLValidator::validate(QString &text, int &) const
{
    // Hyphens may stand only inside a label, so "mail-" is unfinished.
    static const QString label = u"[\\p{L}\\p{N}_]([\\p{L}\\p{N}_-]*[\\p{L}\\p{N}_])?"_s;
    if (text.isEmpty() || matches(label + u"(\\."_s + label + u")*\\.?"_s, text) || !QHostAddress(text).isNull())
        return Acceptable;
    return matches(u"[\\p{L}\\p{N}_.:-]*"_s, text) ? Intermediate : Invalid;
}

QValidator::State MailServerValidator::validate(QString &text, int &position) const
{
    const qsizetype colon = text.indexOf(u':');
    // toUShort() gives 0 for anything but a number up to 65535. So "fe80::1" has no port and is
    // checked whole, as an IP address.
    const bool hasPort = colon > 0 && text.mid(colon + 1).toUShort() > 0;
    QString host = hasPort ? text.left(colon) : text;
    return URLValidator::validate(host, position);
}

QValidator::State FilePatternsValidator::validate(QString &text, int &) const
{
    const QStringList lines = text.split(u'\n');
    const auto isPattern = [](const QString &line) { return line == "*/"_L1 || !line.contains(u'/'); };
    return std::ranges::all_of(lines, isPattern) ? Acceptable : Invalid;
}

QValidator::State EmailsValidator::validate(QString &text, int &) const
{
    const QStringList addresses = splitAddresses(text);
    const auto isAddress = [](const QString &each) { return matches(u"[^\\s@<>\"]+@[^\\s@<>\"]+"_s, each); };
    // Empty text gives an empty list, for which all_of is true.
    return std::ranges::all_of(addresses, isAddress) ? Acceptable : Intermediate;
}

} // namespace ZECore
