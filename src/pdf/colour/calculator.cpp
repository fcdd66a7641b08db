/*
 * Compiles a calculator program into a flat list of instructions and runs it on a stack of
 * operands. The constructor reads tokens and compiles blocks recursively; nested braces become
 * forward jumps, and operator names become rows of a sorted table. Run walks the list with a stack
 * of its own, so runs share nothing but the compiled code. Operators check their operands through
 * the stack's methods, and failures in compiling and running end in the same exception.
 */
#include "pdf/colour/calculator.h"

#include "pdf/document/errors.h"
#include "pdf/objects/parser.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <numbers>

[[noreturn]] static void failCalculation()
{
    throw GOSimpleException(GError::InvalidPostScriptFunction);
}

namespace {
// A double holds any 32-bit integer exactly, so one field serves the three types. Booleans are
// stored as 1 and 0.
struct Operand
{
    enum Type { Integer, Real, Boolean } type;
    double value;
};

class OperandStack
{
public:
    void Push(Operand operand)
    {
        constexpr std::size_t deepest = 100;
        // The test for finite values catches bad arithmetic in one place: a division by zero or
        // the root of a negative number fails here, when the operator pushes its result.
        if (operands_.size() == deepest || !std::isfinite(operand.value))
            failCalculation();
        // An integer result that leaves the 32-bit range goes on as a real: 2147483647 plus 1 is
        // pushed as the real 2147483648.
        if (operand.type == Operand::Integer && (operand.value < INT32_MIN || operand.value > INT32_MAX))
            operand.type = Operand::Real;
        operands_.push_back(operand);
    }
    void PushReal(double value) { Push({Operand::Real, value}); }
    void PushInteger(double value) { Push({Operand::Integer, value}); }
    void PushBoolean(bool value) { Push({Operand::Boolean, value ? 1.0 : 0.0}); }

    Operand Pop()
    {
        // Top refers to the vector's own storage, so the operand is copied before it is removed.
        const Operand top = Top(1)[0];
        operands_.pop_back();
        return top;
    }
    double PopNumber()
    {
        // Arithmetic on a boolean fails, although it is stored as a number. Operators that accept
        // booleans call Pop instead.
        if (Top(1)[0].type == Operand::Boolean)
            failCalculation();
        return Pop().value;
    }

    // Producers write reals where integers belong, so a real is truncated.
    std::int64_t PopInteger() { return ToInteger(PopNumber()); }
    static std::int64_t ToInteger(double value)
    {
        // The clamp comes first because converting a double that is out of the target's range is
        // undefined. The cast then cuts the fraction: -2.7 becomes -2.
        return static_cast<std::int64_t>(std::clamp<double>(value, INT32_MIN, INT32_MAX));
    }

    // Returns the top operands with the deepest first, so Top(2)[0] lies under the top one. The
    // check here is what makes a stack underflow fail. The span is a view into the vector, and a
    // later Push may leave it dangling.
    std::span<Operand> Top(std::int64_t count)
    {
        if (count < 0 || count > std::ssize(operands_))
            failCalculation();
        return std::span(operands_).last(count);
    }

private:
    std::vector<Operand> operands_;
};

struct CalculatorOperator
{
    std::string_view name;
    void (*run)(OperandStack &stack);
};

constexpr double radiansPerDegree = std::numbers::pi / 180;

// The result has the type of the operand.
template<auto compute>
void keepType(OperandStack &stack)
{
    // The type is read before PopNumber removes the operand. Push may still change it: the
    // negation of -2147483648 becomes a real.
    const Operand::Type type = stack.Top(1)[0].type;
    stack.Push({type, compute(stack.PopNumber())});
}

template<auto compute>
void giveReal(OperandStack &stack)
{
    stack.PushReal(compute(stack.PopNumber()));
}

// The result is an integer when both operands are.
template<class Compute>
void combine(OperandStack &stack)
{
    // Types are counted while both operands are still on the stack. The right operand is popped
    // first, as it was pushed last: "7 3 sub" takes 3, then 7, and pushes 4.
    const bool areIntegers = std::ranges::count(stack.Top(2), Operand::Integer, &Operand::type) == 2;
    const double b = stack.PopNumber();
    stack.Push({areIntegers ? Operand::Integer : Operand::Real, Compute()(stack.PopNumber(), b)});
}

template<auto compute>
void combineToReal(OperandStack &stack)
{
    const double b = stack.PopNumber();
    stack.PushReal(compute(stack.PopNumber(), b));
}

template<class Compute>
void divideIntegers(OperandStack &stack)
{
    const std::int64_t divisor = stack.PopInteger();
    if (divisor == 0)
        failCalculation();
    // The 64-bit division cannot overflow for 32-bit operands: -2147483648 divided by -1 gives
    // 2147483648, which Push stores as a real. Quotients are cut towards zero and a remainder has
    // the sign of the dividend, so "-7 2 mod" gives -1.
    stack.PushInteger(static_cast<double>(Compute()(stack.PopInteger(), divisor)));
}

template<class Compare>
void compare(OperandStack &stack)
{
    // Pop lets booleans through, which PopNumber would refuse. Just the values are compared, so
    // the integer 2 equals the real 2.0.
    const double b = stack.Pop().value;
    stack.PushBoolean(Compare()(stack.Pop().value, b));
}

template<class Compute>
void combineBits(OperandStack &stack)
{
    const Operand b = stack.Pop();
    // Booleans need no case of their own, since bit operations on 0 and 1 give 0 or 1. The type of
    // the result follows the operand that was on top.
    const auto bits = Compute()(OperandStack::ToInteger(stack.Pop().value), OperandStack::ToInteger(b.value));
    stack.Push({b.type == Operand::Boolean ? Operand::Boolean : Operand::Integer, static_cast<double>(bits)});
}

void invert(OperandStack &stack)
{
    // A boolean cannot share the bitwise path: the complement of 1 is -2, which is not zero and
    // would still count as true.
    if (stack.Top(1)[0].type == Operand::Boolean)
        stack.PushBoolean(stack.Pop().value == 0);
    else
        stack.PushInteger(static_cast<double>(~stack.PopInteger()));
}

void shiftBits(OperandStack &stack)
{
    // A shift of 32 already moves out the whole 32-bit value, and the clamp keeps the count below
    // the 64 bits at which a shift is undefined.
    const std::int64_t shift = std::clamp<std::int64_t>(stack.PopInteger(), -32, 32);
    // Going through an unsigned 32-bit value makes a right shift fill with zeros: "-1 -28
    // bitshift" gives 15. A left shift keeps the low 32 bits, so "1 31 bitshift" gives
    // -2147483648.
    const std::uint64_t bits = static_cast<std::uint32_t>(stack.PopInteger());
    stack.PushInteger(static_cast<std::int32_t>(shift >= 0 ? bits << shift : bits >> -shift));
}

void copyOperands(OperandStack &stack)
{
    const std::int64_t count = stack.PopInteger();
    // The window of count operands moves up by one with each push, so its first entry is the next
    // to copy: a b becomes a b a, then a b a b. Top is called anew because Push may move the
    // storage.
    for (std::size_t left = stack.Top(count).size(); left > 0; --left)
        stack.Push(stack.Top(count)[0]);
}

void indexOperand(OperandStack &stack)
{
    const std::int64_t index = stack.PopInteger();
    // An index of -1 would pass the check in Top as a count of 0 and then read from an empty span.
    // Index 0 copies the top operand.
    if (index < 0)
        failCalculation();
    stack.Push(stack.Top(index + 1)[0]);
}

void rollOperands(OperandStack &stack)
{
    const std::int64_t steps = stack.PopInteger();
    const std::int64_t count = stack.PopInteger();
    // Top rejects a negative or too large count, and the test for 0 avoids a division by zero. The
    // double remainder brings negative steps into range: for a b c, 1 step gives c a b, and -1
    // becomes 2 and gives b c a.
    if (const std::span<Operand> rolled = stack.Top(count); count > 0)
        std::ranges::rotate(rolled, rolled.end() - (steps % count + count) % count);
}

double findAngle(double y, double x)
{
    // Moves the range of atan2, -180 to 180 degrees, to 0 up to but not including 360: y = -1 and
    // x = 0 give -90, then 270.
    return std::fmod(std::atan2(y, x) / radiansPerDegree + 360, 360);
}

// Rows must stay sorted by name, because CompileWord searches them by halves. Compiled
// instructions hold the row's position.
const CalculatorOperator calculatorOperators[] = {
    {"abs", keepType<[](double x) { return std::abs(x); }>},
    {"add", combine<std::plus<>>},
    {"and", combineBits<std::bit_and<>>},
    {"atan", combineToReal<findAngle>},
    {"bitshift", shiftBits},
    {"ceiling", keepType<[](double x) { return std::ceil(x); }>},
    {"copy", copyOperands},
    {"cos", giveReal<[](double x) { return std::cos(x * radiansPerDegree); }>},
    {"cvi", [](OperandStack &stack) { stack.PushInteger(std::trunc(stack.PopNumber())); }},
    {"cvr", giveReal<[](double x) { return x; }>},
    {"div", combineToReal<[](double a, double b) { return a / b; }>},
    {"dup", [](OperandStack &stack) { stack.Push(stack.Top(1)[0]); }},
    {"eq", compare<std::equal_to<>>},
    {"exch", [](OperandStack &stack) { std::ranges::reverse(stack.Top(2)); }},
    {"exp", combineToReal<[](double a, double b) { return std::pow(a, b); }>},
    {"false", [](OperandStack &stack) { stack.PushBoolean(false); }},
    {"floor", keepType<[](double x) { return std::floor(x); }>},
    {"ge", compare<std::greater_equal<>>},
    {"gt", compare<std::greater<>>},
    {"idiv", divideIntegers<std::divides<>>},
    {"index", indexOperand},
    {"le", compare<std::less_equal<>>},
    {"ln", giveReal<[](double x) { return std::log(x); }>},
    {"log", giveReal<[](double x) { return std::log10(x); }>},
    {"lt", compare<std::less<>>},
    {"mod", divideIntegers<std::modulus<>>},
    {"mul", combine<std::multiplies<>>},
    {"ne", compare<std::not_equal_to<>>},
    {"neg", keepType<[](double x) { return -x; }>},
    {"not", invert},
    {"or", combineBits<std::bit_or<>>},
    {"pop", [](OperandStack &stack) { stack.Pop(); }},
    {"roll", rollOperands},
    {"round", keepType<[](double x) { return std::floor(x + 0.5); }>},
    {"sin", giveReal<[](double x) { return std::sin(x * radiansPerDegree); }>},
    {"sqrt", giveReal<[](double x) { return std::sqrt(x); }>},
    {"sub", combine<std::minus<>>},
    {"true", [](OperandStack &stack) { stack.PushBoolean(true); }},
    {"truncate", keepType<[](double x) { return std::trunc(x); }>},
    {"xor", combineBits<std::bit_xor<>>},
};
} // namespace

// ---- Compiling

static std::string_view takeCalculatorToken(std::string_view &text)
{
    while (!text.empty() && (text[0] == '%' || ClassOf(text[0]) == GACharClass::Space))
        text.remove_prefix(text[0] == '%' ? std::min(text.find_first_of("\r\n"), text.size()) : 1);
    // Callers still expect a token, at least a closing brace, so the end of the text is an error.
    // This also ends the loop in CompileBlock when a brace is missing.
    if (text.empty())
        failCalculation();
    std::size_t length = 0;
    while (length < text.size() && ClassOf(text[length]) == GACharClass::Regular)
        ++length;
    // A character that is not regular has a length of 0 here and becomes a token by itself.
    const std::string_view token = text.substr(0, std::max<std::size_t>(length, 1));
    text.remove_prefix(token.size());
    return token;
}

GOCalculator::GOCalculator(std::string_view program)
{
    if (takeCalculatorToken(program) != "{")
        failCalculation();
    CompileBlock(program, 0);
}

// Reads up to and including the closing brace; the caller has taken the opening one. The text is
// shared by reference, so an outer block goes on where the inner one stopped. The depth limit
// bounds the recursion.
void GOCalculator::CompileBlock(std::string_view &text, int depth)
{
    if (depth > GLimits::Get().nesting)
        failCalculation();
    for (std::string_view token = takeCalculatorToken(text); token != "}"; token = takeCalculatorToken(text)) {
        if (token == "{")
            CompileConditional(text, depth + 1);
        else
            code_.push_back(CompileWord(token));
    }
}

void GOCalculator::CompileConditional(std::string_view &text, int depth)
{
    // Jumps are kept as positions and filled in later, as their targets are not yet known and
    // code_ may move while it grows. "{ 1 } { 2 } ifelse" at position 0 gives JumpUnless to 3,
    // push 1, Jump to 4, push 2.
    std::size_t jump = code_.size();
    code_.push_back({Instruction::JumpUnless});
    CompileBlock(text, depth);
    std::string_view token = takeCalculatorToken(text);
    const bool hasElse = token == "{";
    if (hasElse) {
        // The extra 1 skips the Jump that is added next and ends the first block.
        code_[jump].index = code_.size() + 1;
        jump = code_.size();
        code_.push_back({Instruction::Jump});
        CompileBlock(text, depth);
        token = takeCalculatorToken(text);
    }
    if (token != (hasElse ? "ifelse" : "if"))
        failCalculation();
    // The target may be the end of the code, which simply ends the loop in Run.
    code_[jump].index = code_.size();
}

GOCalculator::Instruction GOCalculator::CompileWord(std::string_view word)
{
    const auto *row = std::ranges::lower_bound(calculatorOperators, word, {}, &CalculatorOperator::name);
    if (row != std::end(calculatorOperators) && row->name == word)
        return {Instruction::Call, 0, static_cast<std::size_t>(row - calculatorOperators)};
    // std::from_chars does not accept a leading plus sign.
    word.remove_prefix(word.starts_with('+') ? 1 : 0);
    double number = 0;
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
    if (error != std::errc() || end != word.data() + word.size())
        failCalculation();
    // The spelling decides the type: "3" is an integer, "3.0" and "1e2" are reals.
    return {word.find_first_of(".eE") == word.npos ? Instruction::PushInteger : Instruction::PushReal, number};
}

// ---- Running

std::vector<double> GOCalculator::Run(std::span<const double> inputs, std::size_t outputs) const
{
    OperandStack stack;
    for (const double input : inputs)
        stack.PushReal(input);
    for (std::size_t next = 0; next < code_.size();) {
        // The position advances before the instruction runs, so a jump can overwrite it.
        const Instruction &instruction = code_[next++];
        switch (instruction.kind) {
        case Instruction::PushInteger:
            stack.PushInteger(instruction.number);
            break;
        case Instruction::PushReal:
            stack.PushReal(instruction.number);
            break;
        case Instruction::Call:
            calculatorOperators[instruction.index].run(stack);
            break;
        case Instruction::Jump:
            next = instruction.index;
            break;
        case Instruction::JumpUnless:
            if (stack.Pop().value == 0)
                next = instruction.index;
        }
    }
    std::vector<double> results;
    // Too few operands fail in Top; surplus ones underneath are ignored. Results come deepest
    // first, in the order they were pushed.
    for (const Operand &operand : stack.Top(static_cast<std::int64_t>(outputs)))
        results.push_back(operand.value);
    return results;
}
