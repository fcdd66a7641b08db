// Types, attributes and conversions.

#include "foundation/filters/white_space.h"
#include "pdf/postscript/interpreter/number_syntax.h"
#include "pdf/postscript/interpreter/operators.h"

#include <charconv>
#include <cmath>

static void opType(PSMachine &machine)
{
    // In the order of PSType.
    static constexpr std::string_view kNames[] = {"nulltype", "integertype",  "realtype",   "booleantype", "marktype",
                                                  "nametype", "operatortype", "stringtype", "arraytype",   "dicttype",
                                                  "filetype", "savetype",     "gstatetype"};
    const PSObject object = machine.At(0);
    // The type is tested first because the body shares a union with numbers and names, and only an
    // array has the packed mark.
    const bool isPacked = object.Is(PSType::Array) && static_cast<PSArrayBody *>(object.body)->packed;
    machine.Replace(1, machine.memory.Name(isPacked ? "packedarraytype" : kNames[static_cast<int>(object.type)]).AsExecutable());
}

// One body serves rcheck and wcheck, which differ just in the question they put to the object.
// Simple values such as numbers have no access rights and raise typecheck.
template<bool (PSObject::*isAllowed)() const>
static void opCheckAccess(PSMachine &machine)
{
    const PSObject object = machine.At(0);
    Require(object.IsComposite(), PSError::TypeCheck);
    machine.Replace(1, PSObject::Boolean((object.*isAllowed)()));
}

template<bool executable>
static void opSetExecutable(PSMachine &machine)
{
    const PSObject object = machine.At(0);
    // A dictionary keeps this attribute in its body, so the change shows through every reference
    // to it. For other types only the operand on the stack changes, and numbers are left as they
    // are.
    if (object.Is(PSType::Dict))
        object.Dict().executable = executable;
    else if (!object.IsNumber())
        machine.Replace(1, object.AsExecutable(executable));
}

template<PSAccess allowed>
static void opRestrict(PSMachine &machine)
{
    const PSObject object = machine.At(0);
    if (object.Is(PSType::Dict))
        machine.memory.Restrict(object.Dict(), allowed);
    else if (object.IsComposite())
        machine.operands.back().access &= allowed;
}

// A procedure stays one, because fonts define theirs with "noaccess def".
static void opNoAccess(PSMachine &machine)
{
    opRestrict<kNoAccess>(machine);
    // Clearing the executable attribute is what sets this apart from executeonly, which removes
    // the same access bits.
    if (machine.At(0).IsComposite() && !machine.At(0).Is(PSType::Array))
        opSetExecutable<false>(machine);
}

// White space may surround the number. One gap inside it is closed, unless white space also stands in front or behind.
static PSObject numberInString(std::string_view text)
{
    static constexpr std::size_t kLongest = 255;
    static constexpr int kMostChanges = 3;
    Require(text.size() <= kLongest, PSError::SyntaxError);
    std::string kept;
    int changes = 0;
    for (const char byte : text) {
        const bool isBlank = isWhiteSpace(byte);
        // The count is even inside the number and odd inside white space, starting as if inside
        // the number. " 12 " makes 3 changes and passes, while " 1 2" makes 4 and fails.
        if (isBlank == (changes % 2 == 0))
            ++changes;
        if (!isBlank)
            kept += byte;
    }
    const std::optional<PSObject> number = ParseNumber(kept);
    // Comes first so that the optional is known to hold a value when it is read below. Text that
    // parses to something other than an integer or real raises limitcheck.
    Require(changes <= kMostChanges && number, PSError::SyntaxError);
    Require(number->IsNumber(), PSError::LimitCheck);
    return *number;
}

// Shared by cvi and cvr. It leaves the stack alone, so the operand is still there if the text is
// refused.
static PSObject convertedOperand(PSMachine &machine)
{
    if (machine.At(0).IsNumber())
        return machine.At(0);
    const PSObject number = numberInString(machine.ReadableAt(0, PSType::String).Text());
    machine.memory.Spend(machine.At(0).length);
    return number;
}

// A real beyond 32 bits becomes the lowest integer.
static std::int32_t truncatedNumber(const PSObject &number)
{
    if (number.Is(PSType::Integer))
        return number.integer;
    // The test precedes the cast because converting a float outside the range of the integer is
    // undefined. A NaN fails it too. Within the range the fraction is dropped, so -3.7 gives -3.
    return std::abs(number.real) < 0x1p31f ? static_cast<std::int32_t>(number.real) : INT32_MIN;
}

static void opCvn(PSMachine &machine)
{
    const PSObject string = machine.At(0, PSType::String);
    // The name takes over whether the string was executable.
    machine.Replace(1, machine.memory.Name(string.Text()).AsExecutable(string.executable));
}

// Puts the text into the string on top of the stack, and replaces that many operands by the filled part.
static void answerWithText(PSMachine &machine, std::size_t operandCount, std::string_view text)
{
    static constexpr std::uint64_t kStepsPerConversion = 5;
    machine.memory.Spend(kStepsPerConversion + text.size());
    const PSObject string = machine.WritableAt(0, PSType::String);
    // Tested before the first byte is written, so text that is too long leaves the string
    // unchanged.
    Require(text.size() <= string.length, PSError::RangeCheck);
    std::ranges::copy(text, string.Bytes().begin());
    // The answer is a window of the caller's string: "42" in a string of 10 bytes gives one of
    // length 2, and the other 8 bytes keep their contents.
    machine.Replace(operandCount, string.Interval(0, text.size()));
}

static void opCvs(PSMachine &machine)
{
    // Charged by the source's length before GetTextForm builds the text, because answerWithText
    // charges only afterwards.
    machine.memory.Spend(machine.At(1).length);
    answerWithText(machine, 2, GetTextForm(machine.At(1)));
}

static void opCvrs(PSMachine &machine)
{
    static constexpr int kHighestRadix = 36;
    // The value is dropped. The read tests the number before the radix is looked at.
    machine.NumberAt(2);
    const int radix = machine.IntegerAt(1);
    Require(radix >= 2 && radix <= kHighestRadix, PSError::RangeCheck);
    // Radix 10 gives the same text as cvs, with sign and fraction. Other radices show the
    // truncated value as 32 unsigned bits, so -1 in radix 16 gives FFFFFFFF.
    if (radix == 10)
        return answerWithText(machine, 3, GetTextForm(machine.At(2)));
    // Enough for the longest case, 32 digits in radix 2, so to_chars can't run out of room.
    char buffer[32];
    const auto value = static_cast<std::uint32_t>(truncatedNumber(machine.At(2)));
    std::string digits(buffer, std::to_chars(std::begin(buffer), std::end(buffer), value, radix).ptr);
    // to_chars writes small letters for digits above 9, and these are turned into capitals.
    for (char &digit : digits)
        if (digit >= 'a')
            digit -= 'a' - 'A';
    answerWithText(machine, 3, digits);
}

PSOperators GetConversionOperators()
{
    static constexpr PSOperator kOperators[] = {
        {"type", opType},
        {"xcheck", [](PSMachine &machine) { machine.Replace(1, PSObject::Boolean(machine.At(0).IsExecutable())); }},
        {"rcheck", opCheckAccess<&PSObject::CanRead>},
        {"wcheck", opCheckAccess<&PSObject::CanWrite>},
        {"cvlit", opSetExecutable<false>},
        {"cvx", opSetExecutable<true>},
        {"readonly", opRestrict<kReadAccess>},
        {"executeonly", opRestrict<kNoAccess>},
        {"noaccess", opNoAccess},
        {"cvi", [](PSMachine &machine) { machine.Replace(1, PSObject::Integer(truncatedNumber(convertedOperand(machine)))); }},
        {"cvr", [](PSMachine &machine) { machine.Replace(1, PSObject::Real(convertedOperand(machine).Number())); }},
        {"cvn", opCvn},
        {"cvs", opCvs},
        {"cvrs", opCvrs},
    };
    return kOperators;
}
