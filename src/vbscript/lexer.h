#pragma once

#include "vbscript/program.h"
#include "vbscript/value.h"

#include <vector>

namespace vbs {

struct Token
{
    enum Kind { Name, Literal, Symbol, LineEnd, End } kind = End;
    QString text; // names in small letters, symbols as written; ":" is a symbol, it ends a statement but not a line
    Value value;  // of a literal
    int line = 0, column = 0;
    bool isFirstOrSpaced = false; // nothing stands directly in front of it
};

// The words and signs of a script, without its comments and continued lines; the last one is an End. Throws a Problem.
std::vector<Token> readTokens(const QString &text);

Problem syntaxProblem(const QStringList &lines, int line, int column, const QString &description = "Syntax error");

} // namespace vbs
