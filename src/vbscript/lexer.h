#pragma once

#include "vbscript/program.h"
#include "vbscript/value.h"

#include <vector>

namespace vbs {

struct Token
{
    // A name in square brackets is never a keyword. A colon is a Symbol: it ends a statement but not a line.
    enum Kind { Name, BracketedName, Literal, Symbol, LineEnd, End };

    Kind kind = End;
    // A name in small letters, or a symbol.
    QString text;
    // The value of a literal, or a name as it was written.
    Value value;
    int line = 0;
    int column = 0;
    // True when nothing stands directly in front of the token.
    bool isFirstOrSpaced = false;
};

// The words and signs of a script, without its comments and continued lines; the last one is an End. Throws a Problem.
std::vector<Token> readTokens(const QStringList &lines);

Problem syntaxProblem(const QStringList &lines, int line, int column, Error error);

} // namespace vbs
