#pragma once

#include "vbscript/program.h"
#include "vbscript/syntax.h"

namespace vbs {

// What Execute and Eval parse is Dynamic: its statements have no places of their own, and it may use Me anywhere.
enum class Origin { File, Dynamic };

// Both functions throw a Problem for a syntax error.
std::unique_ptr<const Script> parseScript(const QString &text, Origin origin);
ExpressionPtr parseExpression(const QString &text);

} // namespace vbs
