#pragma once

#include "vbscript/value.h"

namespace vbs {

enum class Operator {
    Imp,
    Eqv,
    Xor,
    Or,
    And,
    Equal,
    Unequal,
    Less,
    Greater,
    LessEqual,
    GreaterEqual,
    Is,
    Join,
    Plus,
    Minus,
    Mod,
    IntDivide,
    Times,
    Divide,
    Power,
    Not,
    Negate
};

Value operate(Operator sign, const Value &left, const Value &right);
Value operate(Operator sign, const Value &operand);

// The numeric type in which a value takes part in arithmetic.
Type arithmeticType(const Value &value);

} // namespace vbs
