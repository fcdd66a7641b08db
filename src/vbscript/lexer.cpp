#include "vbscript/lexer.h"

#include <QRegularExpression>

namespace vbs {

namespace {

const QRegularExpression decimalForm(R"(\d*\.?\d*([eE][+-]?\d+)?)");
const QRegularExpression bitsForm(R"(&([hH][0-9a-fA-F]+|[oO][0-7]+)\b&?)"); // "&house" joins a variable

class Lexer
{
public:
    explicit Lexer(const QString &text) : m_lines(QString(text).replace("\r\n", "\n").replace('\r', '\n').split('\n')) {}

    std::vector<Token> read()
    {
        for (m_lineIndex = 0; m_lineIndex < m_lines.size(); ++m_lineIndex) {
            m_line = m_lines[m_lineIndex];
            m_position = 0;
            readLine();
            if (!m_continued)
                add(Token::LineEnd);
        }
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

    bool readToken() // false: a comment takes the rest of the line
    {
        const QChar sign = m_line[m_position];
        if (sign == '_' && m_line.mid(m_position + 1).trimmed().isEmpty())
            m_continued = true;
        else if (sign.isLetter() || sign == '_')
            return readName();
        else if (sign == '"')
            readText();
        else if (sign == '#')
            readDateLiteral();
        else if (sign.isDigit() || (sign == '.' && at(m_position + 1).isDigit()))
            readNumberLiteral(decimalForm);
        else if (sign != '&' || !readNumberLiteral(bitsForm))
            readSymbol();
        return true;
    }

    bool readName()
    {
        while (at(m_position).isLetterOrNumber() || at(m_position) == '_')
            ++m_position;
        const QString name = m_line.mid(m_start, m_position - m_start).toLower();
        const bool startsStatement = m_tokens.empty() || m_tokens.back().kind == Token::LineEnd || m_tokens.back().text == ":";
        if (name == "rem" && startsStatement)
            return false;
        add(Token::Name, name);
        return true;
    }

    void readText()
    {
        QString text;
        for (++m_position; at(m_position) != '"' || at(m_position + 1) == '"'; ++m_position) {
            if (m_position >= m_line.size())
                throw syntaxProblem(m_lines, int(m_lineIndex) + 1, int(m_start) + 1, "Unterminated string constant");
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
        const auto date = end < 0 ? std::nullopt : readDate(m_line.mid(m_start + 1, end - m_start - 1));
        if (!date)
            throw syntaxProblem(m_lines, int(m_lineIndex) + 1, int(m_start) + 1);
        m_position = end + 1;
        add(Token::Literal, {}, *date);
    }

    bool readNumberLiteral(const QRegularExpression &form)
    {
        const auto match =
            form.match(m_line, m_start, QRegularExpression::NormalMatch, QRegularExpression::AnchorAtOffsetMatchOption);
        if (!match.hasMatch())
            return false;
        m_position = match.capturedEnd();
        QString digits = match.captured();
        if (digits.size() > 1 && digits.endsWith('&'))
            digits.chop(1);
        const auto number = readNumber(digits);
        if (!number || at(m_position).isLetterOrNumber())
            throw syntaxProblem(m_lines, int(m_lineIndex) + 1, int(m_start) + 1);
        add(Token::Literal, {}, digits.contains('.') ? Value(*number) : wholeOr(*number));
        return true;
    }

    void readSymbol()
    {
        static const QStringList pairs{"<>", "<=", ">="};
        const QString pair = m_line.mid(m_position, 2);
        const QString symbol = pairs.contains(pair) ? pair : pair.left(1);
        if (symbol.size() == 1 && !QString("=<>+-*/\\^&(),.:").contains(symbol))
            throw syntaxProblem(m_lines, int(m_lineIndex) + 1, int(m_start) + 1, "Invalid character");
        m_position += symbol.size();
        add(Token::Symbol, symbol);
    }

    QChar at(qsizetype position) const { return position < m_line.size() ? m_line[position] : QChar(); }

    void add(Token::Kind kind, const QString &text = {}, const Value &value = {})
    {
        const qsizetype place = kind == Token::LineEnd || kind == Token::End ? m_line.size() : m_start;
        const bool isFirstOrSpaced = place == 0 || m_line[place - 1].isSpace();
        m_tokens.push_back({kind, text, value, int(qMin(m_lineIndex + 1, m_lines.size())), int(place) + 1, isFirstOrSpaced});
    }

    const QStringList m_lines;
    std::vector<Token> m_tokens;
    QString m_line;
    qsizetype m_lineIndex = 0, m_position = 0, m_start = 0;
    bool m_continued = false;
};

} // namespace

std::vector<Token> readTokens(const QString &text)
{
    return Lexer(text).read();
}

Problem syntaxProblem(const QStringList &lines, int line, int column, const QString &description)
{
    return {1002, description, lines.value(line - 1), line, column};
}

} // namespace vbs
