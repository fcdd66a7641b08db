#include "vbscript/builtins.h"

#include <QLocale>

#include <algorithm>

namespace vbs {

namespace {

Qt::CaseSensitivity caseRule(const BuiltinCall &call, size_t argument)
{
    return call.integer(argument) == 1 ? Qt::CaseInsensitive : Qt::CaseSensitive;
}

int lengthArgument(const BuiltinCall &call, size_t argument)
{
    const int length = call.integer(argument);
    if (length < 0)
        fail(5);
    return length;
}

int startArgument(const BuiltinCall &call, size_t argument)
{
    const int start = call.integer(argument, 1);
    if (start < 1)
        fail(5);
    return start;
}

QString repeated(int count, QChar sign)
{
    requireTextLength(count);
    return QString(count, sign);
}

Value characterCode(const BuiltinCall &call)
{
    const QString text = call.text(0);
    if (text.isEmpty())
        fail(5);
    return qint32(text[0].unicode());
}

Value characterOfCode(const BuiltinCall &call)
{
    const int code = call.integer(0);
    if (code < -32768 || code > 65535)
        fail(5);
    return QString(QChar(char16_t(code)));
}

Value filterTexts(const BuiltinCall &call)
{
    const QString wanted = call.text(1);
    const bool keepMatches = !call.has(2) || toBool(call.arguments[2]);
    std::vector<Value> kept;
    for (const Value &item : call.array(0).items)
        if (toText(item).contains(wanted, caseRule(call, 3)) == keepMatches)
            kept.push_back(toText(item));
    return ArrayData::fromValues(std::move(kept));
}

Value formatNumber(const BuiltinCall &call)
{
    QLocale locale = QLocale::c();
    const bool grouped = !call.has(4) || call.integer(4) != 0;
    locale.setNumberOptions(grouped ? QLocale::DefaultNumberOptions : QLocale::OmitGroupSeparator);
    return locale.toString(call.number(0), 'f', qBound(0, call.integer(1, 2), 15));
}

Value findText(const BuiltinCall &call) // [start,] text, wanted[, compare]
{
    const size_t first = call.arguments.size() > 2 ? 1 : 0;
    const int start = first ? startArgument(call, 0) : 1;
    const QString text = call.text(first), wanted = call.text(first + 1);
    return qint32(start > text.size() ? 0 : text.indexOf(wanted, start - 1, caseRule(call, first + 2)) + 1);
}

Value findLastText(const BuiltinCall &call) // text, wanted[, start[, compare]]
{
    const QString text = call.text(0), wanted = call.text(1);
    const int end = call.integer(2, -1);
    const QString searched = end < 0 ? text : text.left(end);
    return qint32(searched.isEmpty() ? 0 : searched.lastIndexOf(wanted, -1, caseRule(call, 3)) + 1);
}

Value joinTexts(const BuiltinCall &call)
{
    const QString separator = call.text(1, " ");
    QStringList texts;
    qint64 length = 0;
    for (const Value &item : call.array(0).items) {
        texts.append(toText(item));
        length += texts.last().size() + separator.size();
        requireTextLength(length);
    }
    return texts.join(separator);
}

Value middle(const BuiltinCall &call)
{
    const int start = startArgument(call, 1);
    return call.text(0).mid(start - 1, call.has(2) ? lengthArgument(call, 2) : -1);
}

Value replaceText(const BuiltinCall &call) // text, wanted, new[, start[, count[, compare]]]
{
    const QString text = call.text(0).mid(startArgument(call, 3) - 1), wanted = call.text(1), by = call.text(2);
    const int most = call.integer(4, -1);
    if (wanted.isEmpty())
        return text;
    QString result;
    qsizetype done = 0;
    for (int count = 0; most < 0 || count < most; ++count) {
        const qsizetype found = text.indexOf(wanted, done, caseRule(call, 5));
        if (found < 0)
            break;
        result += text.mid(done, found - done) + by;
        requireTextLength(result.size());
        done = found + wanted.size();
    }
    return result + text.mid(done);
}

Value splitText(const BuiltinCall &call) // text[, separator[, count[, compare]]]
{
    const QString text = call.text(0), separator = call.text(1, " ");
    const int most = call.integer(2, -1);
    std::vector<Value> parts;
    qsizetype done = 0;
    while (!separator.isEmpty() && (most < 0 || int(parts.size()) < most - 1)) {
        const qsizetype found = text.indexOf(separator, done, caseRule(call, 3));
        if (found < 0)
            break;
        parts.push_back(text.mid(done, found - done));
        done = found + separator.size();
    }
    if (!text.isEmpty() && most != 0)
        parts.push_back(text.mid(done));
    return ArrayData::fromValues(std::move(parts));
}

Value stringOf(const BuiltinCall &call) // count, a character or its code
{
    const Value &sign = call.arguments[1];
    const QString text = sign.is<QString>() ? sign.as<QString>() : QString(QChar(char16_t(toInteger(sign))));
    if (text.isEmpty())
        fail(5);
    return repeated(lengthArgument(call, 0), text[0]);
}

QString trimmedSpaces(const QString &text, bool left, bool right)
{
    qsizetype first = 0, end = text.size();
    while (left && first < end && text[first] == ' ')
        ++first;
    while (right && end > first && text[end - 1] == ' ')
        --end;
    return text.mid(first, end - first);
}

Value reversed(const BuiltinCall &call)
{
    QString text = call.text(0);
    std::reverse(text.begin(), text.end());
    return text;
}

Value compareTexts(const BuiltinCall &call)
{
    const int order = call.text(0).compare(call.text(1), caseRule(call, 2));
    return (order > 0) - (order < 0);
}

} // namespace

const BuiltinTable &textFunctions()
{
    using Call = const BuiltinCall &;
    static const BuiltinTable table{
        {"asc", {1, 1, characterCode}},
        {"ascw", {1, 1, characterCode}},
        {"chr", {1, 1, characterOfCode}},
        {"chrw", {1, 1, characterOfCode}},
        {"filter", {2, 4, filterTexts}},
        {"formatnumber", {1, 5, formatNumber}},
        {"instr", {2, 4, findText}},
        {"instrrev", {2, 4, findLastText}},
        {"join", {1, 2, joinTexts}},
        {"lcase", {1, 1, [](Call call) { return Value(call.text(0).toLower()); }}},
        {"left", {2, 2, [](Call call) { return Value(call.text(0).left(lengthArgument(call, 1))); }}},
        {"len", {1, 1, [](Call call) { return Value(qint32(call.text(0).size())); }}},
        {"ltrim", {1, 1, [](Call call) { return Value(trimmedSpaces(call.text(0), true, false)); }}},
        {"mid", {2, 3, middle}},
        {"replace", {3, 6, replaceText}},
        {"right", {2, 2, [](Call call) { return Value(call.text(0).right(lengthArgument(call, 1))); }}},
        {"rtrim", {1, 1, [](Call call) { return Value(trimmedSpaces(call.text(0), false, true)); }}},
        {"space", {1, 1, [](Call call) { return Value(repeated(lengthArgument(call, 0), ' ')); }}},
        {"split", {1, 4, splitText}},
        {"strcomp", {2, 3, compareTexts}},
        {"string", {2, 2, stringOf}},
        {"strreverse", {1, 1, reversed}},
        {"trim", {1, 1, [](Call call) { return Value(trimmedSpaces(call.text(0), true, true)); }}},
        {"ucase", {1, 1, [](Call call) { return Value(call.text(0).toUpper()); }}},
    };
    return table;
}

} // namespace vbs
