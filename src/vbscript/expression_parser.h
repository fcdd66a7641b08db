#pragma once

#include "vbscript/expressions.h"
#include "vbscript/lexer.h"

namespace vbs {

// Steps through the tokens of a text and reads its expressions. The parser of statements builds on it. Errors are thrown as
// Problem.
class ExpressionParser
{
public:
    explicit ExpressionParser(const QString &text);

    // Reads a text that consists of one expression.
    ExpressionPtr readWholeExpression();

protected:
    // Counts one level of blocks or brackets while it lives. Too many levels are a syntax error, since they would overflow the
    // stack.
    class Nesting
    {
    public:
        explicit Nesting(ExpressionParser &parser);
        ~Nesting() { --m_parser.m_depth; }

    private:
        ExpressionParser &m_parser;
    };

    // The last pair of brackets that readCallee has read.
    struct Brackets
    {
        size_t position = 0;
        size_t argumentCount = 0;
    };

    // Reads operators of this rank and all stronger ones.
    ExpressionPtr readExpression(size_t rank = 0);

    // Reads a chain of names, members and brackets, at most up to the token at `end`.
    CalleePtr readCallee(size_t end = SIZE_MAX);

    // Reads one or more arguments. One that is left out between two commas is Empty.
    Arguments readArguments();

    // The same after an opening bracket, up to and including the closing one.
    Arguments readArgumentsInBrackets();

    QString readName();

    const Token &token() const { return m_tokens[m_position]; }

    // The keyword, name or symbol so many tokens ahead; empty for all other tokens.
    QString word(size_t ahead = 0) const;

    bool accept(const QString &text);
    void expect(const QString &text);
    [[noreturn]] void reject(Error error) const;

    const QStringList m_lines;
    const std::vector<Token> m_tokens;
    size_t m_position = 0;
    Brackets m_lastBrackets;
    bool m_isInsideWith = false;

private:
    ExpressionPtr readPower();
    ExpressionPtr readSignedOperand();
    ExpressionPtr readOperand();
    CalleePtr readChainStart();

    int m_depth = 0;
};

} // namespace vbs
