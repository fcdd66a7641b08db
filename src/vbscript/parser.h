#pragma once

#include "vbscript/program.h"
#include "vbscript/syntax.h"

namespace vbs {

std::unique_ptr<const Script> parseScript(const QString &text); // throws a Problem

} // namespace vbs
