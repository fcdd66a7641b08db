/*
 * Implements the script's text functions, each of which takes a BuiltinCall and returns a Value.
 * textFunctions gives out the table that ties a name in small letters to the least and greatest
 * number of arguments and to the function. The helpers at the top read optional arguments within
 * their ranges. Positions count from 1 in scripts and from 0 in QString, so the functions shift
 * them on the way in and out, and functions that can make a text grow check its length as they go.
 */
#include "vbscript/builtins.h"

#include <algorithm>

using namespace Qt::StringLiterals;

namespace vbs {

namespace {

// A compare argument of 1 ignores letter case, and 0 heeds it; the range allows no other number.
Qt::CaseSensitivity caseRule(const BuiltinCall &call, size_t argument)
{
    return call.integerIn(argument, 0, 1) == 1 ? Qt::CaseInsensitive : Qt::CaseSensitive;
}

int lengthArgument(const BuiltinCall &call, size_t argument)
{
    return call.integerIn(argument, 0, INT_MAX);
}

int startArgument(const BuiltinCall &call, size_t argument)
{
    return call.integerIn(argument, 1, INT_MAX, 1);
}

// Returns -1 for no limit.
int countArgument(const BuiltinCall &call, size_t argument)
{
    return call.integerIn(argument, -1, INT_MAX, -1);
}

// Marks counts and positions as Long even when they are small. A plain whole number that fits into
// 16 bits would be reported as Integer.
Value asLong(qsizetype number)
{
    return numberAs(Type::Long, double(number));
}

// Each character is changed by itself, so the text keeps its length.
Value inLetterCase(QString text, QChar (*change)(QChar))
{
    std::ranges::transform(text, text.begin(), change);
    return text;
}

QString repeated(int count, QChar sign)
{
    // Checked before the text is made, so that a huge count fails without taking the memory.
    requireTextLength(count);
    return QString(count, sign);
}

Value filterTexts(const BuiltinCall &call)
{
    const QString wanted = call.text(1);
    // With False as the third argument, the items without a match are kept: filtering "abc" and
    // "xy" for "ab" then leaves "xy".
    const bool keepMatches = !call.has(2) || toBool(call.arguments[2]);
    std::vector<Value> kept;
    for (const Value &item : call.array(0).items)
        if (toText(item).contains(wanted, caseRule(call, 3)) == keepMatches)
            kept.push_back(toText(item));
    return ArrayData::fromValues(std::move(kept));
}

// The arguments are [start,] text, wanted[, compare].
Value findText(const BuiltinCall &call)
{
    // Two arguments can only be text and wanted. From three on, the first is the start, so a
    // compare argument can't be given without one.
    const bool hasStart = call.arguments.size() > 2;
    const size_t first = hasStart ? 1 : 0;
    const int start = hasStart ? startArgument(call, 0) : 1;
    if (call.arguments[first].is<Null>() || call.arguments[first + 1].is<Null>())
        return Null{};
    const QString text = call.text(first);
    // An empty text ends here too, as start is at least 1; the result is then 0 even when the
    // wanted text is empty.
    if (start > text.size())
        return asLong(0);
    // For start 3, "banana" and "an", the search begins at index 2 and finds index 3, which gives
    // 4. A failed search gives -1, and so 0.
    return asLong(text.indexOf(call.text(first + 1), start - 1, caseRule(call, first + 2)) + 1);
}

// The arguments are text, wanted[, start[, compare]].
Value findLastText(const BuiltinCall &call)
{
    // The range has to include -1, which means the end of the text, so the 0 that lies between is
    // refused separately.
    const int start = call.integerIn(2, -1, INT_MAX, -1);
    if (start == 0)
        fail(Error::InvalidArgument);
    if (call.arguments[0].is<Null>() || call.arguments[1].is<Null>())
        return Null{};
    const QString text = call.text(0);
    const QString wanted = call.text(1);
    const qsizetype end = start < 0 ? text.size() : start;
    if (end > text.size())
        return asLong(0);
    if (wanted.isEmpty())
        return asLong(end);
    // The whole match has to lie within the first end characters. With "banana", "an" and start 4,
    // only "bana" is searched, and the result is 2.
    return asLong(text.left(end).lastIndexOf(wanted, caseRule(call, 3)) + 1);
}

Value joinTexts(const BuiltinCall &call)
{
    // Only a list can be joined. An array that has no dimensions yet passes, and gives an empty
    // text.
    if (call.array(0).sizes.size() > 1)
        fail(Error::TypeMismatch);
    const QString separator = call.text(1, u" "_s);
    QStringList texts;
    qint64 length = 0;
    for (const Value &item : call.array(0).items) {
        texts.append(toText(item));
        // Counts a separator after the last item as well, so the sum is never below the real
        // length. Checking it at each item stops the loop before the joined text is built.
        length += texts.last().size() + separator.size();
        requireTextLength(length);
    }
    return texts.join(separator);
}

Value middle(const BuiltinCall &call)
{
    const int start = startArgument(call, 1);
    // A length of -1 takes the rest of the text. A start behind the end gives an empty text.
    return call.text(0).mid(start - 1, call.has(2) ? lengthArgument(call, 2) : -1);
}

// The arguments are text, wanted, new[, start[, count[, compare]]].
Value replaceText(const BuiltinCall &call)
{
    // What stands before the start is dropped from the result: replacing "X" by "-" in "aXbXc"
    // from 3 on gives "b-c".
    const QString text = call.text(0).mid(startArgument(call, 3) - 1);
    const QString wanted = call.text(1);
    const QString by = call.text(2);
    const int most = countArgument(call, 4);
    // An empty wanted text would be found at each position without moving done forward, so it is
    // dealt with before the loop.
    if (wanted.isEmpty())
        return text;
    QString result;
    qsizetype done = 0;
    for (int count = 0; most < 0 || count < most; ++count) {
        const qsizetype found = text.indexOf(wanted, done, caseRule(call, 5));
        if (found < 0)
            break;
        // The search goes on in the source and not in the result, so a replacement that contains
        // the wanted text isn't replaced again.
        result += text.mid(done, found - done) + by;
        requireTextLength(result.size());
        done = found + wanted.size();
    }
    return result + text.mid(done);
}

// The arguments are text[, separator[, count[, compare]]].
Value splitText(const BuiltinCall &call)
{
    const QString text = call.text(0);
    const QString separator = call.text(1, u" "_s);
    const int most = countArgument(call, 2);
    std::vector<Value> parts;
    qsizetype done = 0;
    // Leaves room for one last part, which takes the rest unsplit: "a,b,c" with a count of 2 gives
    // "a" and "b,c". An empty separator leaves the whole text as one part.
    while (!separator.isEmpty() && (most < 0 || int(parts.size()) < most - 1)) {
        const qsizetype found = text.indexOf(separator, done, caseRule(call, 3));
        if (found < 0)
            break;
        parts.push_back(text.mid(done, found - done));
        requireItemCount(qint64(parts.size()));
        done = found + separator.size();
    }
    // An empty text gives an array without items, and so does a count of 0. A separator at the
    // very end gives an empty last part.
    if (!text.isEmpty() && most != 0)
        parts.push_back(text.mid(done));
    return ArrayData::fromValues(std::move(parts));
}

// The arguments are a count, and a character or its code.
Value stringOf(const BuiltinCall &call)
{
    const Value &sign = call.arguments[1];
    // Of a number only the lowest 8 bits count, so 321 gives the same character as 65, "A".
    const QString text = sign.is<QString>() ? sign.as<QString>() : QString(QChar(quint8(toInteger(sign))));
    if (text.isEmpty())
        fail(Error::InvalidArgument);
    return repeated(lengthArgument(call, 0), text[0]);
}

// Removes the space character alone; tabs and line ends stay, unlike with QString::trimmed.
QString trimmedSpaces(const QString &text, bool left, bool right)
{
    qsizetype first = 0;
    qsizetype end = text.size();
    while (left && first < end && text[first] == ' ')
        ++first;
    // Stopping at first keeps the length from going below 0 when the text is all spaces.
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
    // QString::compare promises only a sign, which is reduced here to -1, 0 or 1.
    return (order > 0) - (order < 0);
}

} // namespace

const BuiltinTable &textFunctions()
{
    using Call = const BuiltinCall &;
    // Built at the first call and then shared, so the returned reference stays valid until the
    // program ends.
    static const BuiltinTable table{
        {u"filter"_s, {2, 4, filterTexts}},
        {u"instr"_s, {2, 4, findText}},
        {u"instrrev"_s, {2, 4, findLastText}},
        {u"join"_s, {1, 2, joinTexts}},
        {u"lcase"_s,
         {1, 1, [](Call call) { return inLetterCase(call.text(0), [](QChar sign) { return sign.toLower(); }); },
          Builtin::PassesFirst}},
        {u"left"_s, {2, 2, [](Call call) { return Value(call.text(0).left(lengthArgument(call, 1))); }, Builtin::PassesFirst}},
        {u"len"_s, {1, 1, [](Call call) { return asLong(call.text(0).size()); }, Builtin::PassesFirst}},
        {u"ltrim"_s, {1, 1, [](Call call) { return Value(trimmedSpaces(call.text(0), true, false)); }, Builtin::PassesFirst}},
        {u"mid"_s, {2, 3, middle, Builtin::PassesFirst}},
        {u"replace"_s, {3, 6, replaceText}},
        {u"right"_s, {2, 2, [](Call call) { return Value(call.text(0).right(lengthArgument(call, 1))); }, Builtin::PassesFirst}},
        {u"rtrim"_s, {1, 1, [](Call call) { return Value(trimmedSpaces(call.text(0), false, true)); }, Builtin::PassesFirst}},
        {u"space"_s, {1, 1, [](Call call) { return Value(repeated(lengthArgument(call, 0), ' ')); }}},
        {u"split"_s, {1, 4, splitText}},
        {u"strcomp"_s, {2, 3, compareTexts, Builtin::PassesAny}},
        {u"string"_s, {2, 2, stringOf, Builtin::PassesAny}},
        {u"strreverse"_s, {1, 1, reversed}},
        {u"trim"_s, {1, 1, [](Call call) { return Value(trimmedSpaces(call.text(0), true, true)); }, Builtin::PassesFirst}},
        {u"ucase"_s,
         {1, 1, [](Call call) { return inLetterCase(call.text(0), [](QChar sign) { return sign.toUpper(); }); },
          Builtin::PassesFirst}},
    };
    return table;
}

} // namespace vbs
