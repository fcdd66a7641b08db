/*
 * Splits the lines of a script into tokens in one pass. read walks the lines, readLine skips
 * spaces, and readToken picks a reader by the first character. The readers share m_start, where
 * the current token begins, and m_position, which each must move past what it has read. Each token
 * goes through add, and each syntax error through reject, which throws a Problem that points at
 * m_start. The token list is moved out at the end, so a Lexer reads only once.
 */
#include "vbscript/lexer.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

namespace vbs {

namespace {

constexpr qsizetype longestName = 255;
// The longest piece of a line that take hands to an expression.
constexpr qsizetype longestNumber = 400;

// More than any script has that was written by hand. Scripts can also make code while they run.
constexpr size_t mostTokens = 500'000;

// Each part is optional, so this also matches an empty text; readToken must first make sure that a
// digit, or a point with a digit, stands there. In "1e" only the "1" matches, because an exponent
// needs a digit.
const QRegularExpression decimalForm(uR"(\d*\.?\d*([eE][+-]?\d+)?)"_s);
// "&house" joins a variable, so the digits end a word, or an operator or keyword follows: "&h01or&h02".
const QRegularExpression bitsForm(uR"((&(?:h[0-9a-f]+|o[0-7]+))(?=\b|(?:or|xor|mod|imp|is|then|to|step)\b)(&?))"_s,
                                  QRegularExpression::CaseInsensitiveOption);

class Lexer
{
public:
    explicit Lexer(const QStringList &lines) : m_lines(lines) {}

    std::vector<Token> read()
    {
        for (m_lineIndex = 0; m_lineIndex < m_lines.size(); ++m_lineIndex) {
            m_line = m_lines[m_lineIndex];
            m_position = 0;
            readLine();
            // A continued line gets no LineEnd, so the parser sees its tokens and those of the
            // next line as one line.
            if (!m_continued)
                add(Token::LineEnd);
        }
        // m_line still holds the last line here, so the End is placed behind its last character.
        add(Token::End);
        return std::move(m_tokens);
    }

private:
    void readLine()
    {
        m_continued = false;
        while (!m_continued) {
            while (m_position < m_line.size() && m_line[m_position].isSpace())
                ++m_position;
            if (m_position >= m_line.size() || m_line[m_position] == '\'')
                return;
            m_start = m_position;
            if (!readToken())
                return;
        }
    }

    // Returns false when a comment takes the rest of the line.
    bool readToken()
    {
        const QChar sign = m_line[m_position];
        // Only blanks may follow the underscore. One directly behind a name never gets here,
        // because readName takes it as part of the name.
        if (sign == '_' && m_line.mid(m_position + 1).trimmed().isEmpty())
            m_continued = true;
        else if (sign.isLetter())
            return readName();
        else if (sign == '[')
            readBracketedName();
        else if (sign == '"')
            readText();
        else if (sign == '#')
            readDateLiteral();
        else if (sign.isDigit() || (sign == '.' && at(m_position + 1).isDigit()))
            readDecimalLiteral();
        else if (sign != '&' || !readBitsLiteral())
            readSymbol();
        return true;
    }

    bool readName()
    {
        while (at(m_position).isLetterOrNumber() || at(m_position) == '_')
            ++m_position;
        const QString name = m_line.mid(m_start, m_position - m_start);
        if (name.size() > longestName)
            reject(Error::IdentifierTooLong);
        // Behind a point, "rem" is the name of a member and not a comment. A literal "." does not
        // count as a point, since the text of a literal token is empty.
        const bool isMember = !m_tokens.empty() && m_tokens.back().text == u"."_s;
        if (name.toLower() == u"rem"_s && !isMember)
            return false;
        // The small letters serve for comparing; the value keeps the spelling of the script.
        add(Token::Name, name.toLower(), name);
        return true;
    }

    void readBracketedName()
    {
        const qsizetype end = m_line.indexOf(']', m_start);
        if (end < 0)
            reject(Error::ExpectedSquareBracket);
        const QString name = m_line.mid(m_start + 1, end - m_start - 1);
        m_position = end + 1;
        add(Token::BracketedName, name.toLower(), name);
    }

    void readText()
    {
        QString text;
        // A doubled quote stands for one quote and does not end the text: the source "a""b" gives
        // a"b. The loop adds the first quote of the pair and skips the second. Past the end of the
        // line, at() gives a null character, which keeps the loop going until the size check
        // rejects the text.
        for (++m_position; at(m_position) != '"' || at(m_position + 1) == '"'; ++m_position) {
            if (m_position >= m_line.size())
                reject(Error::UnterminatedString);
            text += m_line[m_position];
            if (m_line[m_position] == '"')
                ++m_position;
        }
        ++m_position;
        add(Token::Literal, {}, text);
    }

    void readDateLiteral()
    {
        const qsizetype end = m_line.indexOf('#', m_start + 1);
        // A missing second "#" and a text that is no date end in the same error.
        const auto date = end < 0 ? std::nullopt : readDate(m_line.mid(m_start + 1, end - m_start - 1));
        if (!date)
            reject(Error::Syntax);
        m_position = end + 1;
        add(Token::Literal, {}, *date);
    }

    void readDecimalLiteral()
    {
        const QString digits = take(decimalForm).captured();
        const auto number = readNumber(digits);
        if (!number)
            reject(Error::InvalidNumber);
        // Only digits make a whole number, so 10 starts from Integer, while 10.0 and 1e1 are
        // Doubles.
        const bool isWhole = std::ranges::all_of(digits, [](QChar digit) { return digit.isDigit(); });
        add(Token::Literal, {}, numberAtLeast(isWhole ? Type::Integer : Type::Double, *number));
    }

    // Up to 16 bits make an Integer, so &hFFFF is -1, unless a final "&" asks for a Long.
    bool readBitsLiteral()
    {
        // Without a match take moves nothing, so readToken can go on and read the "&" as an
        // operator.
        const QRegularExpressionMatch match = take(bitsForm);
        if (!match.hasMatch())
            return false;
        const auto bits = readNumber(match.captured(1));
        if (!bits)
            reject(Error::InvalidNumber);
        // The cast to 16 bits sets the sign: &h8000 gives -32768, but &h8000& gives 32768 as a
        // Long. &h10000 no longer fits and becomes a Long without the final sign.
        const bool isInteger = *bits >= 0 && *bits <= 0xFFFF && match.captured(2).isEmpty();
        add(Token::Literal, {}, isInteger ? Value(qint32(qint16(qint32(*bits)))) : numberAs(Type::Long, *bits));
        return true;
    }

    void readSymbol()
    {
        static const QStringList pairs{u"<>"_s, u"><"_s, u"<="_s, u"=<"_s, u">="_s, u"=>"_s};
        const QString pair = m_line.mid(m_position, 2);
        // Pairs go first, or "<=" would become two symbols. The token keeps the order as written,
        // so whoever reads it must know both "<=" and "=<".
        const QString symbol = pairs.contains(pair) ? pair : pair.left(1);
        if (symbol.size() == 1 && !u"=<>+-*/\\^&(),.:"_s.contains(symbol))
            reject(Error::InvalidCharacter);
        m_position += symbol.size();
        add(Token::Symbol, symbol);
    }

    QRegularExpressionMatch take(const QRegularExpression &form)
    {
        // Each search checks the encoding of its whole subject, so it gets only a piece of the line.
        const auto match = form.match(m_line.mid(m_start, longestNumber), 0, QRegularExpression::NormalMatch,
                                      QRegularExpression::AnchorAtOffsetMatchOption);
        // The match is anchored at m_start, where m_position still stands, so its length leads
        // right behind the token; without a match the length is 0.
        m_position += match.capturedLength();
        return match;
    }

    [[noreturn]] void reject(Error error) const { throw syntaxProblem(m_lines, int(m_lineIndex) + 1, int(m_start) + 1, error); }

    QChar at(qsizetype position) const { return position < m_line.size() ? m_line[position] : QChar(); }

    void add(Token::Kind kind, const QString &text = {}, const Value &value = {})
    {
        if (m_tokens.size() == mostTokens)
            reject(Error::ScriptTooLong);
        // The two end tokens have no text of their own, so they are placed behind the last
        // character of the line, even if a comment ends it.
        const qsizetype place = kind == Token::LineEnd || kind == Token::End ? m_line.size() : m_start;
        const bool isFirstOrSpaced = place == 0 || m_line[place - 1].isSpace();
        // Lines and columns count from 1. For the End the index has already run past the last
        // line, so the number is held at the last one.
        m_tokens.push_back({kind, text, value, int(qMin(m_lineIndex + 1, m_lines.size())), int(place) + 1, isFirstOrSpaced});
    }

    const QStringList m_lines;
    std::vector<Token> m_tokens;
    QString m_line;
    qsizetype m_lineIndex = 0;
    qsizetype m_position = 0;
    qsizetype m_start = 0;
    bool m_continued = false;
};

} // namespace

std::vector<Token> readTokens(const QStringList &lines)
{
    return Lexer(lines).read();
}

Problem syntaxProblem(const QStringList &lines, int line, int column, Error error)
{
    return {int(error), errorText(int(error)), lines.value(line - 1), line, column};
}

} // namespace vbs
