// The machine's start-up and its stacks. The loop is in execution.cpp.

#include "pdf/postscript/interpreter/machine.h"

#include "foundation/text/glyph_names.h"
#include "pdf/postscript/interpreter/operators.h"
#include "pdf/postscript/rounding.h"

#include <cmath>

PSMachine::Nesting::Nesting(PSMachine &machine) : machine_(machine)
{
    static constexpr int kDeepest = 100;
    // Checked before counting, because an object whose constructor throws is never destroyed and
    // could not take its count back.
    Require(machine.nesting_ < kDeepest, PSError::LimitCheck);
    ++machine.nesting_;
}

PSMachine::PSMachine(std::string_view program, GOutStream *output, PSSystemParameters &system) : system(system), output_(output)
{
    // Comes first, since Define and FontDirectory below need the system dictionary and the global
    // fonts.
    FillSystemDict();
    standardError = PSObject::Of(PSType::File, NewStandardFile(*this, "%stderr", {}, output), kWriteAccess);

    // From here to the end of the constructor, objects are made in local memory.
    const PSAllocationMode local(memory, false);
    standardStream = &NewStandardFile(*this, "%stdin", program, output);
    errorDict_ = memory.NewDict(32);
    errorState_ = memory.NewDict(10);
    localFonts = memory.NewDict(8);
    Define(systemDict, "errordict", errorDict_);
    Define(systemDict, "$error", errorState_);
    Define(systemDict, "statusdict", memory.NewDict(10));
    // SetGlobal switches this entry between the global and the local fonts whenever the allocation
    // mode changes.
    Define(systemDict, "FontDirectory", globalFonts);
    InitUserDict();
}

// Fonts may take ISOLatin1Encoding for their own. It has accents where the character set has control codes.
static std::string_view latin1GlyphName(int code)
{
    static constexpr int kFirstLatin1Code = 0xa0;
    static constexpr std::pair<int, std::string_view> kOwnNames[] = {
        {'-', "minus"},  {0x90, "dotlessi"}, {0x91, "grave"},        {0x92, "acute"},     {0x93, "circumflex"},
        {0x94, "tilde"}, {0x95, "macron"},   {0x96, "breve"},        {0x97, "dotaccent"}, {0x98, "dieresis"},
        {0x9a, "ring"},  {0x9b, "cedilla"},  {0x9d, "hungarumlaut"}, {0x9e, "ogonek"},    {0x9f, "caron"},
        {0xa0, "space"}, {0xad, "hyphen"},
    };
    // The exceptions are tried first. The hyphen code gives "minus" and 0xa0 gives "space", while
    // 0xe9 is not listed and takes "eacute" from WinAnsi.
    for (const auto &[ownCode, name] : kOwnNames)
        if (ownCode == code)
            return name;
    return CodeToGlyphName(code < kFirstLatin1Code ? GEncoding::Standard : GEncoding::WinAnsi, code);
}

void PSMachine::FillSystemDict()
{
    systemDict = memory.NewDict(1024);
    globalFonts = memory.NewDict(32);
    memory.Restrict(globalFonts.Dict(), kReadAccess);
    // Bottom to top: system, global and user dictionary. The last is a null placeholder until
    // InitUserDict fills it, and Lookup must not run before that, since it follows every body.
    dicts = {systemDict, memory.NewDict(64), {}};

    const auto encodingArray = [this](auto nameOfCode) {
        PSObject array = memory.NewArray(256);
        array.access = kReadAccess;
        for (std::uint32_t code = 0; code < array.length; ++code) {
            const std::string_view glyph = nameOfCode(static_cast<int>(code));
            // Codes without a glyph get ".notdef", so that every element is a name.
            array.Elements()[code] = memory.Name(glyph.empty() ? ".notdef" : glyph);
        }
        return array;
    };
    // Kept as a member too, because the interpreter later compares a font's encoding with this
    // very array.
    standardEncoding = encodingArray([](int code) { return CodeToGlyphName(GEncoding::Standard, code); });
    Define(systemDict, "ISOLatin1Encoding", encodingArray(latin1GlyphName));

    const auto constantText = [this](std::string_view text) {
        PSObject string = memory.NewString(text);
        string.access = kReadAccess;
        return string;
    };
    const std::pair<std::string_view, PSObject> values[] = {
        {"systemdict", systemDict},           {"globaldict", dicts[1]},
        {"GlobalFontDirectory", globalFonts}, {"StandardEncoding", standardEncoding},
        {"false", PSObject::Boolean(false)},  {"null", PSObject()},
        {"true", PSObject::Boolean(true)},    {"languagelevel", PSObject::Integer(3)},
        {"revision", PSObject::Integer(1)},   {"OperatingSystem", constantText("Windows")},
        {"product", constantText("Corvane")}, {"version", constantText("3000.0")},
    };
    for (const auto &[key, value] : values)
        Define(systemDict, key, value);
    // The operator objects refer to these definitions, so the tables of the families must outlive
    // the machine.
    for (const auto family : kOperatorFamilies)
        for (const PSOperator &definition : family())
            Define(systemDict, definition.name, PSObject::Operator(definition));
}

void PSMachine::InitUserDict()
{
    const PSAllocationMode local(memory, false);
    // The slot on the dictionary stack and the userdict entry must name the same dictionary, so
    // both are set together.
    dicts[kPermanentDicts - 1] = memory.NewDict(128);
    Define(systemDict, "userdict", dicts[kPermanentDicts - 1]);
}

void PSMachine::SetGlobal(bool global)
{
    memory.global = global;
    Define(systemDict, "FontDirectory", global ? globalFonts : localFonts);
}

PSObject PSMachine::At(std::size_t depth, PSType type) const
{
    const PSObject object = At(depth);
    Require(object.Is(type), PSError::TypeCheck);
    return object;
}

// The type is checked before the access, so an object of the wrong type raises typecheck even if
// it is unreadable too.
PSObject PSMachine::ReadableAt(std::size_t depth, PSType type) const
{
    const PSObject object = At(depth, type);
    Require(object.CanRead(), PSError::InvalidAccess);
    return object;
}

PSObject PSMachine::WritableAt(std::size_t depth, PSType type) const
{
    const PSObject object = At(depth, type);
    Require(object.CanWrite(), PSError::InvalidAccess);
    return object;
}

PSObject PSMachine::ProcedureAt(std::size_t depth) const
{
    const PSObject object = At(depth);
    Require(object.IsProcedure(), PSError::TypeCheck);
    return object;
}

float PSMachine::NumberAt(std::size_t depth) const
{
    const PSObject object = At(depth);
    Require(object.IsNumber(), PSError::TypeCheck);
    return object.Number();
}

// Accepts a real that lies within 0.001 of a whole number, as the results of arithmetic often do:
// 2.0005 counts as 2, while 2.5 raises typecheck.
std::int32_t PSMachine::IntegerAt(std::size_t depth) const
{
    static constexpr float kTolerance = 0.001f;
    const PSObject object = At(depth);
    if (object.Is(PSType::Integer))
        return object.integer;
    Require(object.Is(PSType::Real), PSError::TypeCheck);
    const std::int32_t whole = IRound(object.real);
    Require(std::abs(object.real - static_cast<float>(whole)) <= kTolerance, PSError::TypeCheck);
    return whole;
}

std::size_t PSMachine::CountAt(std::size_t depth) const
{
    const std::int32_t count = IntegerAt(depth);
    // A negative number would turn into a huge count in the conversion below.
    Require(count >= 0, PSError::RangeCheck);
    return count;
}

// Searches from the top, so the nearest mark counts, and returns the number of objects above it: a
// mark followed by two numbers gives 2.
std::size_t PSMachine::CountToMark()
{
    const auto mark = std::find_if(operands.rbegin(), operands.rend(), [](const PSObject &one) { return one.Is(PSType::Mark); });
    const std::size_t count = mark - operands.rbegin();
    // Charged before the check, so a search that finds no mark is paid for as well.
    memory.Spend(count);
    Require(mark != operands.rend(), PSError::UnmatchedMark);
    return count;
}

std::span<PSObject> PSMachine::Operands(std::size_t count, std::size_t depth)
{
    Need(count + depth);
    memory.Spend(count);
    // With a, b, c and d on the stack, a count of 2 and a depth of 1, the last three are b, c and
    // d, and the first two of these are b and c. The span points into the stack, so it must not be
    // used after a push.
    return std::span(operands).last(count + depth).first(count);
}

void PSMachine::Push(PSObject object)
{
    // A limit of 0 means none. With a limit of 500 the stack holds at most 499 objects through
    // this method.
    Require(user.maxOpStack == 0 || std::ssize(operands) + 1 < user.maxOpStack, PSError::StackOverflow);
    memory.MakeRoom(operands);
    operands.push_back(object);
}

// Puts one result in the place of the top count operands. The count must be at least 1, since 0
// would wrap around. The result is taken by value, so it may be one of the operands that go.
void PSMachine::Replace(std::size_t count, PSObject result)
{
    Pop(count - 1);
    operands.back() = result;
}

void PSMachine::PushFrame(const PSFrame &frame)
{
    static constexpr int kHeadRoom = 8;
    // Eight frames are held back until an overflow has occurred. With a maximum of 250 the stack
    // normally grows to 241 frames, and to 249 while RepairStacks has opened the reserve for an
    // error handler.
    const int limit = usesHeadRoom_ ? user.maxExecStack : user.maxExecStack - kHeadRoom;
    Require(user.maxExecStack == 0 || std::ssize(frames) + 1 < limit, PSError::ExecStackOverflow);
    memory.MakeRoom(frames);
    frames.push_back(frame);
}

void PSMachine::BeginDict(const PSObject &dict)
{
    // The permanent dictionaries count towards this limit too.
    Require(user.maxDictStack == 0 || std::ssize(dicts) < user.maxDictStack, PSError::DictStackOverflow);
    memory.MakeRoom(dicts);
    dicts.push_back(dict);
}

// Searches from the top of the dictionary stack, so a later dictionary hides the entries of those
// below. The result points into the dictionary that holds it, and is null when none has the key.
const PSObject *PSMachine::Lookup(const PSObject &key, PSObject *where)
{
    // Only dictionaries above the permanent ones cost anything: four extra ones are charged as 2.
    if (dicts.size() > kPermanentDicts)
        memory.Spend((dicts.size() - kPermanentDicts) / 2);
    for (std::size_t index = dicts.size(); index-- > 0;) {
        // The cast is unchecked, so nothing but dictionaries may be put on this stack.
        if (const PSObject *value = static_cast<const PSDict *>(dicts[index].body)->Find(key)) {
            if (where)
                *where = dicts[index];
            return value;
        }
    }
    return nullptr;
}

void PSMachine::Define(const PSObject &dict, std::string_view key, const PSObject &value)
{
    memory.Put(dict.Dict(), memory.Name(key), value);
}

PSObject PSMachine::AsProcedure(const PSObject &array) const
{
    PSObject procedure = array.AsExecutable();
    if (packing) {
        // The mark is set on the body, which the given array shares, while the access changes only
        // in the returned object.
        static_cast<PSArrayBody *>(procedure.body)->packed = true;
        procedure.access = kReadAccess;
    }
    return procedure;
}
