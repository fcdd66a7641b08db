/*
 * Parses VBScript expressions by recursive descent. The constructor splits the text into lines and
 * tokens, and the reading methods then share one cursor, m_position, which they leave behind the
 * last token they used. readExpression descends from the weakest operators to the strongest, then
 * hands over to readPower, readSignedOperand, readOperand and readCallee; brackets, arguments and
 * Not lead back up to readExpression. Errors are thrown at the token under the cursor, so a method
 * must reject before it moves on.
 */
#include "vbscript/expression_parser.h"

#include <QSet>

using namespace Qt::StringLiterals;

namespace vbs {

namespace {

// Limits both the depth counted by Nesting and, separately, the number of links in one chain of
// members and brackets.
constexpr int maxNesting = 200;

// These words cannot be plain names, but they can be written in square brackets or stand after a
// point. Matching is exact, so the entries must stay in lower case like the operators below.
const QSet<QString> reservedWords{u"and"_s,     u"byref"_s,   u"byval"_s, u"call"_s,   u"case"_s,     u"class"_s, u"const"_s,
                                  u"dim"_s,     u"do"_s,      u"each"_s,  u"else"_s,   u"elseif"_s,   u"empty"_s, u"end"_s,
                                  u"eqv"_s,     u"exit"_s,    u"false"_s, u"for"_s,    u"function"_s, u"if"_s,    u"imp"_s,
                                  u"in"_s,      u"is"_s,      u"loop"_s,  u"me"_s,     u"mod"_s,      u"new"_s,   u"next"_s,
                                  u"not"_s,     u"nothing"_s, u"null"_s,  u"on"_s,     u"option"_s,   u"or"_s,    u"preserve"_s,
                                  u"private"_s, u"public"_s,  u"redim"_s, u"select"_s, u"set"_s,      u"sub"_s,   u"then"_s,
                                  u"to"_s,      u"true"_s,    u"until"_s, u"wend"_s,   u"while"_s,    u"with"_s,  u"xor"_s};

// The weakest rank comes first. Not takes a whole comparison as its operand.
const std::vector<QHash<QString, Operator>> operatorRanks{
    {{u"imp"_s, Operator::Imp}},
    {{u"eqv"_s, Operator::Eqv}},
    {{u"xor"_s, Operator::Xor}},
    {{u"or"_s, Operator::Or}},
    {{u"and"_s, Operator::And}},
    {{u"="_s, Operator::Equal},
     {u"<>"_s, Operator::Unequal},
     {u"><"_s, Operator::Unequal},
     {u"<"_s, Operator::Less},
     {u">"_s, Operator::Greater},
     {u"<="_s, Operator::LessEqual},
     {u"=<"_s, Operator::LessEqual},
     {u">="_s, Operator::GreaterEqual},
     {u"=>"_s, Operator::GreaterEqual},
     {u"is"_s, Operator::Is}},
    {{u"&"_s, Operator::Join}},
    {{u"+"_s, Operator::Plus}, {u"-"_s, Operator::Minus}},
    {{u"mod"_s, Operator::Mod}},
    {{u"\\"_s, Operator::IntDivide}},
    {{u"*"_s, Operator::Times}, {u"/"_s, Operator::Divide}},
};
// The index of the row with "=" and "is" in operatorRanks. It must move along when a row is added
// or removed before it.
constexpr size_t comparisonRank = 5;

} // namespace

ExpressionParser::Nesting::Nesting(ExpressionParser &parser) : m_parser(parser)
{
    // The 200th level still passes and the 201st is rejected.
    if (++parser.m_depth > maxNesting)
        parser.reject(Error::OutOfStack);
}

// "\r\n" is replaced before the single '\r', otherwise it would count as two line breaks:
// "a\r\nb\rc" gives three lines. m_tokens is built from m_lines, so m_lines must stay declared
// first.
ExpressionParser::ExpressionParser(const QString &text)
    : m_lines(QString(text).replace(u"\r\n"_s, u"\n"_s).replace('\r', '\n').split('\n')), m_tokens(readTokens(m_lines))
{
}

ExpressionPtr ExpressionParser::readWholeExpression()
{
    ExpressionPtr expression = readExpression();
    // Line ends are tolerated only behind the expression; in front of it, readOperand rejects
    // them.
    while (token().kind == Token::LineEnd)
        ++m_position;
    if (token().kind != Token::End)
        reject(Error::Syntax);
    return expression;
}

// Each rank reads its operands from the next stronger one. In "1 + 2 * 3", rank 7 reads 1, sees
// "+" and asks rank 8 for the rest, which comes back from rank 10 as the finished product 2 * 3.
ExpressionPtr ExpressionParser::readExpression(size_t rank)
{
    if (rank == operatorRanks.size())
        return readPower();
    ExpressionPtr first = readExpression(rank + 1);
    const QHash<QString, Operator> &operators = operatorRanks[rank];
    // Without an operator of this rank the operand is passed up as it is, so a lone name adds no
    // node for the ranks it went through.
    if (!operators.contains(word()))
        return first;
    auto chain = std::make_unique<Operations>();
    chain->first = std::move(first);
    while (operators.contains(word())) {
        const Operator sign = operators.value(word());
        ++m_position;
        // Reading at rank + 1 leaves an operator of the same rank to this loop. So "a - b - c"
        // becomes a with the rest (-, b), (-, c), and not a - (b - c).
        chain->rest.emplace_back(sign, readExpression(rank + 1));
    }
    return chain;
}

// Power stands outside operatorRanks because its operands carry their own signs, as in "2 ^ -1".
// It also groups from the left: "2 ^ 3 ^ 2" is 64.
ExpressionPtr ExpressionParser::readPower()
{
    ExpressionPtr first = readSignedOperand();
    if (word() != u"^"_s)
        return first;
    auto chain = std::make_unique<Operations>();
    chain->first = std::move(first);
    while (accept(u"^"_s))
        chain->rest.emplace_back(Operator::Power, readSignedOperand());
    return chain;
}

// A sign binds more strongly than any operator: "-3 ^ 2" is 9.
ExpressionPtr ExpressionParser::readSignedOperand()
{
    // Signs, Not and bracketed expressions all recurse through here, so this one counter bounds
    // the depth of the recursion.
    const Nesting nesting(*this);
    if (accept(u"+"_s))
        return readSignedOperand();
    if (accept(u"-"_s))
        return std::make_unique<Unary>(Operator::Negate, readSignedOperand());
    // The operand ends before "and" and weaker operators: "not a = b and c" is (not (a = b)) and
    // c.
    if (accept(u"not"_s))
        return std::make_unique<Unary>(Operator::Not, readExpression(comparisonRank));
    return readOperand();
}

ExpressionPtr ExpressionParser::readOperand()
{
    static const QHash<QString, Value> literals{{u"true"_s, true},
                                                {u"false"_s, false},
                                                {u"empty"_s, Empty{}},
                                                {u"null"_s, Null{}},
                                                {u"nothing"_s, platform::DispatchPtr()}};
    if (token().kind == Token::Literal || literals.contains(word())) {
        // A literal token has an empty word(), which is not in the table, so its own value is
        // taken as the fallback.
        auto literal = std::make_unique<Literal>(literals.value(word(), token().value));
        ++m_position;
        return literal;
    }
    if (accept(u"new"_s))
        return std::make_unique<NewObject>(readName());
    // Caught here so that a missing operand is reported as such; readName would report a missing
    // identifier.
    if (token().kind == Token::LineEnd || token().kind == Token::End)
        reject(Error::ExpectedExpression);
    return readCallee();
}

// Wraps the chain from left to right: "a.b(1)" becomes an Application around a Member around the
// Name a. `end` is checked only between links, so brackets opened before it are read to their
// close.
CalleePtr ExpressionParser::readCallee(size_t end)
{
    const size_t start = m_position;
    CalleePtr chain = readChainStart();
    for (int length = 0; m_position < end; ++length) {
        // The links are read in a loop that Nesting does not count, but each node owns the one
        // before it, so evaluating a very long chain would still recurse too deeply.
        if (length > maxNesting)
            reject(Error::OutOfStack);
        // Inside With, "show .name" passes a member to show, while "show.name" is a member of show. After a continued line
        // the point belongs to the chain.
        const bool startsArgument =
            m_isInsideWith && m_position > start && token().isFirstOrSpaced && token().line == m_tokens[m_position - 1].line;
        const size_t position = m_position;
        if (!startsArgument && accept(u"."_s)) {
            // Only the kind is checked, so reserved words are valid member names, as in "x.end".
            if (token().kind != Token::Name && token().kind != Token::BracketedName)
                reject(Error::ExpectedIdentifier);
            chain = std::make_unique<Member>(std::move(chain), token().text);
            ++m_position;
        } else if (accept(u"("_s)) {
            Arguments arguments = readArgumentsInBrackets();
            // Set after the arguments are read, because chains inside them set it too: "f(g(1),
            // 2)" ends with the brackets of f and a count of 2. A chain without brackets leaves
            // the old value, so compare the position before relying on it.
            m_lastBrackets = {position, arguments.size()};
            chain = std::make_unique<Application>(std::move(chain), std::move(arguments));
        } else {
            break;
        }
    }
    return chain;
}

CalleePtr ExpressionParser::readChainStart()
{
    // The point is not consumed here; readCallee reads it as the first link.
    if (word() == u"."_s)
        return std::make_unique<WithObject>();
    if (accept(u"me"_s))
        return std::make_unique<Me>();
    if (accept(u"("_s)) {
        auto group = std::make_unique<Group>(readExpression());
        expect(u")"_s);
        return group;
    }
    // Gives a plain syntax error here, where readName would ask for an identifier.
    if (token().kind == Token::Symbol || reservedWords.contains(word()))
        reject(Error::Syntax);
    return std::make_unique<Name>(readName());
}

Arguments ExpressionParser::readArguments()
{
    const Nesting nesting(*this);
    Arguments arguments;
    do {
        // An argument may be missing at either end too: "(, 2)" and "(1,)" both yield two. The
        // Omitted subtype tells a gap from a written Empty.
        if (word() == u","_s || word() == u")"_s)
            arguments.push_back(std::make_unique<Literal>(Value(Empty{}, Subtype::Omitted)));
        else
            arguments.push_back(readExpression());
    } while (accept(u","_s));
    return arguments;
}

Arguments ExpressionParser::readArgumentsInBrackets()
{
    // Must come before readArguments, which would turn "()" into one omitted argument.
    if (accept(u")"_s))
        return {};
    Arguments arguments = readArguments();
    expect(u")"_s);
    return arguments;
}

// Tokens

QString ExpressionParser::readName()
{
    const bool isName = token().kind == Token::BracketedName || (token().kind == Token::Name && !reservedWords.contains(word()));
    if (!isName)
        reject(Error::ExpectedIdentifier);
    return m_tokens[m_position++].text;
}

QString ExpressionParser::word(size_t ahead) const
{
    // Looking ahead past the end yields the last token. Bracketed names give an empty word, so
    // "[and]" is not taken for an operator.
    const Token &wanted = m_tokens[qMin(m_position + ahead, m_tokens.size() - 1)];
    return wanted.kind == Token::Name || wanted.kind == Token::Symbol ? wanted.text : QString();
}

bool ExpressionParser::accept(const QString &text)
{
    if (word() != text)
        return false;
    ++m_position;
    return true;
}

void ExpressionParser::expect(const QString &text)
{
    static const QHash<QString, Error> errors{{u"("_s, Error::ExpectedOpeningBracket},
                                              {u")"_s, Error::ExpectedClosingBracket},
                                              {u"="_s, Error::ExpectedEqualSign},
                                              {u"if"_s, Error::ExpectedIf},
                                              {u"to"_s, Error::ExpectedTo},
                                              {u"end"_s, Error::ExpectedEnd},
                                              {u"function"_s, Error::ExpectedFunction},
                                              {u"sub"_s, Error::ExpectedSub},
                                              {u"then"_s, Error::ExpectedThen},
                                              {u"wend"_s, Error::ExpectedWend},
                                              {u"loop"_s, Error::ExpectedLoop},
                                              {u"next"_s, Error::ExpectedNext},
                                              {u"case"_s, Error::ExpectedCase},
                                              {u"select"_s, Error::ExpectedSelect},
                                              {u"with"_s, Error::ExpectedWith},
                                              {u"in"_s, Error::ExpectedIn},
                                              {u"class"_s, Error::ExpectedClass},
                                              {u"property"_s, Error::ExpectedProperty}};
    // Nothing has been consumed when this fails, so the error points at the token found instead.
    if (!accept(text))
        reject(errors.value(text, Error::Syntax));
}

void ExpressionParser::reject(Error error) const
{
    throw syntaxProblem(m_lines, token().line, token().column, error);
}

} // namespace vbs
