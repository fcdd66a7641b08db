// Parameters, passwords, random numbers and the other settings of a job.

#include "pdf/postscript/interpreter/operators.h"
#include "pdf/postscript/rounding.h"

#include <cmath>

namespace {

// A value other than 0 is brought into the range.
struct UserParameter
{
    std::string_view key;
    // The pointer to a member lets one table serve both the reading and the setting of parameters.
    std::int32_t PSUserParameters::*member;
    std::int32_t lowest = 0;
    std::int32_t highest = INT32_MAX;
};

// With these ranges a MaxOpStack of 3 becomes 10, a MaxFormItem of -7 becomes 0, and a VMReclaim
// of -5 becomes -2.
constexpr UserParameter kUserParameters[] = {
    {"MaxFontItem", &PSUserParameters::maxFontItem},       {"MinFontCompress", &PSUserParameters::minFontCompress},
    {"MaxUPathItem", &PSUserParameters::maxUPathItem},     {"MaxFormItem", &PSUserParameters::maxFormItem},
    {"MaxPatternItem", &PSUserParameters::maxPatternItem}, {"MaxScreenItem", &PSUserParameters::maxScreenItem},
    {"MaxOpStack", &PSUserParameters::maxOpStack, 10},     {"MaxDictStack", &PSUserParameters::maxDictStack, 4},
    {"MaxExecStack", &PSUserParameters::maxExecStack, 16}, {"MaxLocalVM", &PSUserParameters::maxLocalVM},
    {"VMReclaim", &PSUserParameters::vmReclaim, -2, 0},    {"VMThreshold", &PSUserParameters::vmThreshold},
};

constexpr std::uint64_t kStepsPerParameterSet = 30;

// Reads the dictionary on top of the stack, so a caller must leave it there until its last lookup.
// A null result means that the key was not given, and the setting then keeps its value.
const PSObject *findParameter(PSMachine &machine, std::string_view key)
{
    return machine.At(0, PSType::Dict).Dict().Find(machine.memory.Name(key));
}

// What is no number counts as 0.
std::int32_t parameterValue(const PSObject &value)
{
    if (value.Is(PSType::Integer))
        return value.integer;
    return value.Is(PSType::Real) ? ITruncate(value.real) : 0;
}

void opCurrentUserParams(PSMachine &machine)
{
    // The dictionary is built anew for the call, so changing an entry in it does not change the
    // setting; that takes setuserparams. The table's 12 entries and IdiomRecognition fit into the
    // 16 places.
    const PSObject dict = machine.memory.NewDict(16);
    for (const UserParameter &parameter : kUserParameters)
        machine.Define(dict, parameter.key, PSObject::Integer(machine.user.*parameter.member));
    machine.Define(dict, "IdiomRecognition", PSObject::Boolean(machine.user.idiomRecognition));
    machine.Push(dict);
}

void opSetUserParams(PSMachine &machine)
{
    machine.memory.Spend(kStepsPerParameterSet);
    // The loop goes by the table and not by the given dictionary, so unknown keys are ignored
    // without an error.
    for (const UserParameter &parameter : kUserParameters) {
        if (const PSObject *given = findParameter(machine, parameter.key)) {
            const std::int32_t value = parameterValue(*given);
            // 0 passes by the clamp because it means no limit for the stacks. Clamped, a
            // MaxOpStack of 0 would turn into a limit of 10.
            machine.user.*parameter.member = value == 0 ? 0 : std::clamp(value, parameter.lowest, parameter.highest);
        }
    }
    // Handled apart from the table, whose members are integers while this one is a bool.
    if (const PSObject *given = findParameter(machine, "IdiomRecognition"))
        machine.user.idiomRecognition = given->IsTrue();
    machine.Pop();
}

void opCurrentSystemParams(PSMachine &machine)
{
    // The two cache maxima come from the current settings and the other entries are fixed, so the
    // current cache sizes read as 0. The passwords are not among the entries.
    const std::pair<std::string_view, PSObject> values[] = {
        {"BuildTime", PSObject::Integer(771503112)},      {"ByteOrder", PSObject::Boolean(false)},
        {"RealFormat", machine.memory.NewString("IEEE")}, {"MaxFormCache", PSObject::Integer(machine.system.maxFormCache)},
        {"CurFormCache", PSObject::Integer(0)},           {"MaxPatternCache", PSObject::Integer(machine.system.maxPatternCache)},
        {"CurPatternCache", PSObject::Integer(0)},        {"RamSize", PSObject::Integer(1048576)},
    };
    const PSObject dict = machine.memory.NewDict(16);
    for (const auto &[key, value] : values)
        machine.Define(dict, key, value);
    machine.Push(dict);
}

// Setting and checking a password both convert through here, so a number is compared by its text
// form. Other types raise TypeCheck.
std::string passwordText(PSMachine &machine, const PSObject &value)
{
    Require(value.IsNumber() || value.Is(PSType::String), PSError::TypeCheck);
    machine.memory.Spend(value.length);
    return GetTextForm(value);
}

void opSetSystemParams(PSMachine &machine)
{
    machine.memory.Spend(kStepsPerParameterSet);
    PSSystemParameters &system = machine.system;
    const PSObject *password = findParameter(machine, "Password");
    // This comes before the first assignment, so a missing or wrong password raises InvalidAccess
    // with the settings unchanged. The comparison uses the old password even when the same
    // dictionary brings a new one.
    if (!system.systemParamsPassword.empty())
        Require(password && passwordText(machine, *password) == system.systemParamsPassword, PSError::InvalidAccess);
    if (const PSObject *given = findParameter(machine, "SystemParamsPassword"))
        system.systemParamsPassword = passwordText(machine, *given);
    if (const PSObject *given = findParameter(machine, "StartJobPassword"))
        system.startJobPassword = passwordText(machine, *given);
    // A negative size is stored as 0, and so is a value that is no number.
    if (const PSObject *given = findParameter(machine, "MaxFormCache"))
        system.maxFormCache = std::max(parameterValue(*given), 0);
    if (const PSObject *given = findParameter(machine, "MaxPatternCache"))
        system.maxPatternCache = std::max(parameterValue(*given), 0);
    machine.Pop();
}

void opCheckJobPassword(PSMachine &machine)
{
    const PSObject given = machine.At(0);
    const std::string &password = machine.system.startJobPassword;
    // Without a start job password the result is true whatever the operand is, since its type is
    // not looked at then. With one, an operand that is neither number nor string raises TypeCheck.
    machine.Replace(1, PSObject::Boolean(password.empty() || passwordText(machine, given) == password));
}

void opRand(PSMachine &machine)
{
    static constexpr std::uint32_t kAddend = 907633129;
    static constexpr std::uint32_t kMultiplier = 1043968403;
    // Unsigned arithmetic wraps modulo 2^32, which signed arithmetic must not do. From seed 1 the
    // new state is 4158632022; rand drops the top bit and pushes 2011148374, which keeps its
    // results from being negative.
    machine.system.randomSeed = kAddend - kMultiplier * machine.system.randomSeed;
    machine.Push(PSObject::Integer(static_cast<std::int32_t>(machine.system.randomSeed & INT32_MAX)));
}

void opSrand(PSMachine &machine)
{
    const PSObject seed = machine.At(0);
    // A real must fit into 32 bits before it is rounded. The upper bound is excluded because 2^31
    // is one too large, and NaN fails both comparisons. A real out of range raises TypeCheck as
    // well.
    Require(seed.Is(PSType::Integer) || (seed.Is(PSType::Real) && seed.real >= -0x1p31f && seed.real < 0x1p31f),
            PSError::TypeCheck);
    // A negative seed keeps its bit pattern: -1 is stored as 4294967295, and rrand gives it back
    // as -1.
    machine.system.randomSeed = static_cast<std::uint32_t>(seed.Is(PSType::Integer) ? seed.integer : IRound(seed.real));
    machine.Pop();
}

void opRrand(PSMachine &machine)
{
    // Pushes the whole state, not the 31 bits that rand shows, so handing the result to srand
    // later resumes the sequence at this point. A state of 4158632022 is pushed as -136335274.
    machine.Push(PSObject::Integer(static_cast<std::int32_t>(machine.system.randomSeed)));
}

// The flag is a template argument, so each instance is a plain function that fits into the
// operator table.
template<bool PSMachine::*flag>
void opSetFlag(PSMachine &machine)
{
    machine.*flag = machine.At(0, PSType::Boolean).IsTrue();
    machine.Pop();
}

void opSetObjectFormat(PSMachine &machine)
{
    static constexpr int kHighestFormat = 4;
    const std::int32_t format = machine.At(0, PSType::Integer).integer;
    // 0 turns binary tokens off: the scanner then reads their first bytes as text, and printobject
    // and writeobject raise Undefined.
    Require(format >= 0 && format <= kHighestFormat, PSError::RangeCheck);
    machine.objectFormat = format;
    machine.Pop();
}

void opDefineSystemNames(PSMachine &machine)
{
    // Makes an empty stack a TypeCheck too, instead of leaving the choice of error to At.
    Require(!machine.operands.empty(), PSError::TypeCheck);
    machine.systemNames = machine.At(0, PSType::Array);
    machine.Pop();
}

void opDefineUserName(PSMachine &machine)
{
    machine.Need(2);
    const PSObject name = machine.At(0, PSType::Name);
    const auto index = static_cast<std::int32_t>(machine.CountAt(1));
    // The entry is paid for before it is made, so that a job cannot fill the map for free.
    machine.memory.Claim(4 * sizeof(PSObject));
    // emplace does not overwrite. Defining an index a second time raises InvalidAccess and leaves
    // the first name in place, even when both names are equal.
    Require(machine.userNames.emplace(index, name).second, PSError::InvalidAccess);
    machine.Pop(2);
}

} // namespace

PSOperators GetParameterOperators()
{
    static constexpr PSOperator kOperators[] = {
        {"currentuserparams", opCurrentUserParams},
        {"setuserparams", opSetUserParams},
        {"currentsystemparams", opCurrentSystemParams},
        {"setsystemparams", opSetSystemParams},
        {"checkjobpassword", opCheckJobPassword},
        {"serialnumber", [](PSMachine &machine) { machine.Push(PSObject::Integer(-1)); }},
        {"rand", opRand},
        {"srand", opSrand},
        {"rrand", opRrand},
        {"currentpacking", [](PSMachine &machine) { machine.Push(PSObject::Boolean(machine.packing)); }},
        {"setpacking", opSetFlag<&PSMachine::packing>},
        {"echo", opSetFlag<&PSMachine::echo>},
        {"currentobjectformat", [](PSMachine &machine) { machine.Push(PSObject::Integer(machine.objectFormat)); }},
        {"setobjectformat", opSetObjectFormat},
        {"definesystemnames", opDefineSystemNames},
        {"defineusername", opDefineUserName},
    };
    return kOperators;
}
