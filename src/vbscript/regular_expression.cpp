/*
 * Implements the regular expressions of scripts on top of QRegularExpression. Setting a property
 * only stores it and drops the compiled form; the next search translates the pattern into Qt's
 * dialect and compiles it. Test, Execute and Replace all search through one function, which also
 * reports searches that were given up. Execute wraps each match in an object of its own and
 * returns them as a list, while Replace builds the new text from the same matches.
 */
#include "vbscript/builtins.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

namespace vbs {

namespace {

using platform::DispatchPtr;

// The matches of a search, or the groups of one match.
class FoundList : public Object
{
public:
    FoundList(QString typeName, std::vector<Value> items) : m_typeName(std::move(typeName)), m_items(std::move(items)) {}

    QString typeName() const override { return m_typeName; }
    // For Each walks this copy of the items.
    std::vector<Value> items() const override { return m_items; }

    Value use(const QString &member, Use how, const Cells &arguments) override
    {
        if (member == u"count"_s && how == Use::Get)
            return numberAs(Type::Long, double(m_items.size()));
        // An empty name stands for the default member, so "found(0)" and "found.Item(0)" do the
        // same.
        if ((!member.isEmpty() && member != u"item"_s) || how != Use::Get)
            fail(Error::NoSuchMember, member);
        requireArguments(arguments, 1);
        const int index = toInteger(*arguments[0]);
        // Indexes count from 0: with three items, 0 to 2 are valid.
        if (index < 0 || size_t(index) >= m_items.size())
            fail(Error::InvalidArgument);
        return m_items[size_t(index)];
    }

private:
    const QString m_typeName;
    const std::vector<Value> m_items;
};

class FoundText : public Object
{
public:
    // Holds the match itself, so later changes to the expression do not affect it.
    explicit FoundText(QRegularExpressionMatch match) : m_match(std::move(match)) {}

    QString typeName() const override { return u"IMatch2"_s; }

    Value use(const QString &member, Use how, const Cells &arguments) override
    {
        if (how != Use::Get)
            fail(Error::NoSuchMember, member);
        if (member.isEmpty() || member == u"value"_s)
            return m_match.captured();
        // Counts from 0: for "b" found in "abc" it is 1.
        if (member == u"firstindex"_s)
            return numberAs(Type::Long, double(m_match.capturedStart()));
        if (member == u"length"_s)
            return numberAs(Type::Long, double(m_match.capturedLength()));
        if (member != u"submatches"_s)
            fail(Error::NoSuchMember, member);
        std::vector<Value> groups;
        // Group 0 is the whole match and is left out. A group that took no part still keeps its
        // position: "(a)|(b)" on "b" gives an empty value and then "b".
        for (int i = 1; i <= m_match.regularExpression().captureCount(); ++i)
            groups.push_back(m_match.hasCaptured(i) ? Value(m_match.captured(i)) : Value());
        const DispatchPtr list = std::make_shared<FoundList>(u"ISubMatches"_s, std::move(groups));
        // With arguments, as in "SubMatches(0)", the item is fetched from the list at once.
        return arguments.empty() ? Value(list) : useItem(list, how, arguments);
    }

private:
    const QRegularExpressionMatch m_match;
};

// Left and Mid can cut an emoji in two. Qt refuses to search a text with such a half, so that becomes U+FFFD.
QString withWholeCharacters(const QString &text)
{
    // A lone half and U+FFFD both take one UTF-16 unit, so the length stays the same. Positions
    // found in the repaired text therefore also fit the original, on which replaced relies.
    return text.isValidUtf16() ? text : QString::fromStdU32String(text.toStdU32String());
}

// Qt's dialect writes \u20AC as \x{20AC}, and its "$" also matches in front of a final line break.
QString translatedPattern(const QString &pattern, bool isMultiline)
{
    static const QRegularExpression pieces(uR"(\\u([0-9a-fA-F]{4})|\\.|.)"_s, QRegularExpression::DotMatchesEverythingOption);
    // Makes CR, LF and CRLF all count as line breaks. PCRE accepts this setting only at the very
    // start of a pattern.
    QString result = u"(*ANYCRLF)"_s;
    bool isInSet = false;
    for (const QRegularExpressionMatch &match : pieces.globalMatch(withWholeCharacters(pattern))) {
        const QString piece = match.captured();
        // Inside a set "$" is an ordinary character, so "[$]" has to keep it.
        if (piece == u"["_s || piece == u"]"_s)
            isInSet = piece == u"["_s;
        if (match.hasCaptured(1))
            result += u"\\x{%1}"_s.arg(match.captured(1));
        else if (piece == u"$"_s && !isInSet && !isMultiline)
            result += u"\\z"_s;
        else
            result += piece;
    }
    return result;
}

[[noreturn]] void failForPattern(const QRegularExpression &form)
{
    static const std::pair<QString, Error> reasons[] = {{u"quantifier"_s, Error::PatternQuantifier},
                                                        {u"terminating ]"_s, Error::PatternSquareBracket},
                                                        {u"missing closing parenthesis"_s, Error::PatternBracket},
                                                        {u"range out of order"_s, Error::PatternRange}};
    // The reason is recognized by words in Qt's message. A message with none of them ends in the
    // general error, which carries the message along.
    for (const auto &[words, error] : reasons)
        if (form.errorString().contains(words))
            fail(error);
    fail(Error::PatternSyntax, form.errorString());
}

struct Substitution
{
    QString text;
    // The number of characters that it stands for in the replacement.
    qsizetype length = 2;
};

// What the "$…" at the start of `mark` stands for. One that means nothing stays as it is.
Substitution substitutionFor(QStringView mark, const QRegularExpressionMatch &match, const QString &subject)
{
    // A "$" at the very end has no sign after it, matches none of the cases and stays.
    const QChar sign = mark.size() > 1 ? mark[1] : QChar();
    if (sign == '$')
        return {u"$"_s};
    if (sign == '&')
        return {match.captured()};
    if (sign == '`')
        return {subject.left(match.capturedStart())};
    if (sign == '\'')
        return {subject.mid(match.capturedEnd())};
    // Two digits are tried before one. With 12 groups "$12" is group 12; with 3 groups it is group
    // 1, and the "2" is then copied as plain text. "$0" names no group and stays.
    for (const qsizetype digits : {2, 1}) {
        const bool isNumber = sign.isDigit() && mark.size() > digits && mark[digits].isDigit();
        const int group = isNumber ? mark.mid(1, digits).toInt() : 0;
        if (group >= 1 && group <= match.regularExpression().captureCount())
            return {match.captured(group), digits + 1};
    }
    // Only the "$" itself is used up, so the characters after it are copied as usual.
    return {u"$"_s, 1};
}

// "VBScript.RegExp", which scripts also make with "New RegExp".
class RegularExpression : public Object
{
public:
    QString typeName() const override { return u"IRegExp2"_s; }
    Value use(const QString &member, Use how, const Cells &arguments) override;

private:
    const QRegularExpression &compiled();
    QList<QRegularExpressionMatch> matches(const QString &text, bool wantsAll);
    QString replaced(const QString &text, const QString &replacement);

    QString m_pattern;
    bool m_ignoresCase = false;
    bool m_isGlobal = false;
    bool m_isMultiline = false;
    // Empty before the first search and after a property was set.
    std::optional<QRegularExpression> m_compiled;
};

Value RegularExpression::use(const QString &member, Use how, const Cells &arguments)
{
    static const QHash<QString, bool RegularExpression::*> flags{{u"ignorecase"_s, &RegularExpression::m_ignoresCase},
                                                                 {u"global"_s, &RegularExpression::m_isGlobal},
                                                                 {u"multiline"_s, &RegularExpression::m_isMultiline}};
    // The pattern, IgnoreCase and Multiline go into the compiled form, which would be out of date
    // after a change.
    if (how != Use::Get)
        m_compiled.reset();
    // A name that is not in the table gives a null member pointer, and the search for the member
    // goes on below.
    if (const auto flag = flags.value(member)) {
        // The value to assign is the last argument, so a write needs at least one.
        if (how != Use::Get)
            this->*flag = toBool(*arguments.back());
        return this->*flag;
    }
    if (member == u"pattern"_s) {
        if (how != Use::Get)
            m_pattern = toText(*arguments.back());
        return m_pattern;
    }
    if (member != u"test"_s && member != u"execute"_s && member != u"replace"_s)
        fail(Error::NoSuchMember, member);
    requireArguments(arguments, member == u"replace"_s ? 2 : 1);
    const QString text = toText(*arguments[0]);
    if (member == u"test"_s)
        return !matches(text, false).isEmpty();
    if (member == u"replace"_s)
        return replaced(text, toText(*arguments[1]));
    std::vector<Value> found;
    // Unless Global is set, the list holds one match at most.
    for (const QRegularExpressionMatch &match : matches(text, m_isGlobal))
        found.push_back(DispatchPtr(std::make_shared<FoundText>(match)));
    return DispatchPtr(std::make_shared<FoundList>(u"IMatchCollection2"_s, std::move(found)));
}

const QRegularExpression &RegularExpression::compiled()
{
    if (!m_compiled) {
        QRegularExpression::PatternOptions options;
        options.setFlag(QRegularExpression::CaseInsensitiveOption, m_ignoresCase);
        options.setFlag(QRegularExpression::MultilineOption, m_isMultiline);
        m_compiled.emplace(translatedPattern(m_pattern, m_isMultiline), options);
    }
    // Tested outside the block above, so that a wrong pattern fails at each search and not only at
    // the one that compiled it. Setting such a pattern raises no error.
    if (!m_compiled->isValid())
        failForPattern(*m_compiled);
    return *m_compiled;
}

QList<QRegularExpressionMatch> RegularExpression::matches(const QString &text, bool wantsAll)
{
    QList<QRegularExpressionMatch> found;
    QRegularExpressionMatchIterator next = compiled().globalMatch(withWholeCharacters(text));
    // Unless all are wanted, the loop stops after the first match.
    while (next.hasNext() && (wantsAll || found.isEmpty())) {
        found.append(next.next());
        requireItemCount(found.size());
    }
    // A search that backtracks too much is given up; that must not look like "no match". At the end of the text there is nothing
    // left to search.
    const bool isAtEnd = !found.isEmpty() && found.last().capturedEnd() == text.size();
    // The iterator turns invalid when its search for the next match has failed. That does not
    // matter if one match was wanted and has been found.
    if (!next.isValid() && !isAtEnd && (wantsAll || found.isEmpty()))
        fail(Error::OutOfMemory);
    return found;
}

QString RegularExpression::replaced(const QString &text, const QString &replacement)
{
    QString result;
    // The end of the last match in the original text. With the pattern "\d" and the replacement
    // "<$&>", "a1b2" becomes "a<1>b<2>" with Global and "a<1>b2" without.
    qsizetype done = 0;
    for (const QRegularExpressionMatch &match : matches(text, m_isGlobal)) {
        result += text.mid(done, match.capturedStart() - done);
        for (qsizetype i = 0; i < replacement.size();) {
            const QStringView rest = QStringView(replacement).mid(i);
            const Substitution piece = rest.front() == '$' ? substitutionFor(rest, match, text) : Substitution{rest.front(), 1};
            // Inserted text goes straight into the result and is not searched for "$" again.
            result += piece.text;
            // Checked after each piece, since a few signs in the replacement can insert most of
            // the text again for each match.
            requireTextLength(result.size());
            i += piece.length;
        }
        done = match.capturedEnd();
    }
    // Without a match nothing has been copied yet, so this returns the whole text unchanged.
    return result + text.mid(done);
}

} // namespace

DispatchPtr makeRegularExpression()
{
    return std::make_shared<RegularExpression>();
}

} // namespace vbs
