/*
 * Implements the operators that build, search and change dictionaries, move dictionaries on and
 * off the dictionary stack, bind procedures and register fonts. A handler reads and checks its
 * operands while they are still on the operand stack and replaces or pops them last, so a failed
 * check leaves them in place. Keys that come as operands pass through KeyOf before they are stored
 * or looked up. def and store differ only in how they choose the dictionary and share one helper
 * for the checks and the write. The dictionary stack has a permanent bottom part that end and
 * cleardictstack do not go below.
 */
#include "pdf/postscript/interpreter/operators.h"

#include <functional>
#include <set>

// Of two equal keys the one nearer to the mark wins.
static void opCloseDict(PSMachine &machine)
{
    // For a mark followed by /a 1 /b 2 this views 4 operands, the dictionary gets room for 2
    // entries, and the final Replace takes away 5 objects because it includes the mark.
    const std::span<PSObject> pairs = machine.Operands(machine.CountToMark());
    // The new dictionary is made in the current allocation mode, so the pairs are checked against
    // that mode before anything is allocated.
    RequireStorable(machine.memory.global, pairs);
    Require(pairs.size() % 2 == 0, PSError::RangeCheck);
    const PSObject dict = machine.memory.NewDict(pairs.size() / 2);
    // The walk starts at the mark and the Find test skips a key that is already stored, so /a 1 /a
    // 2 leaves /a with the value 1.
    for (std::size_t index = 0; index < pairs.size(); index += 2)
        if (const PSObject key = machine.memory.KeyOf(pairs[index]); !dict.Dict().Find(key))
            machine.memory.Put(dict.Dict(), key, pairs[index + 1]);
    machine.Replace(pairs.size() + 1, dict);
}

static void opMaxLength(PSMachine &machine)
{
    const std::uint32_t capacity = machine.At(0, PSType::Dict).Dict().GetCapacity();
    machine.Replace(1, PSObject::Integer(static_cast<std::int32_t>(capacity)));
}

static void opBegin(PSMachine &machine)
{
    const PSObject dict = machine.At(0, PSType::Dict);
    Require(dict.CanRead() || dict.IsExecutable(), PSError::InvalidAccess);
    // The operand is popped only after this, so it is still on the stack if BeginDict raises an
    // error.
    machine.BeginDict(dict);
    machine.Pop();
}

static void opEnd(PSMachine &machine)
{
    // When only the permanent dictionaries are left this fails instead of removing one, so opDef
    // and currentdict can count on them being there.
    Require(machine.dicts.size() > PSMachine::kPermanentDicts, PSError::DictStackUnderflow);
    machine.dicts.pop_back();
}

static void opCountDictStack(PSMachine &machine)
{
    machine.Push(PSObject::Integer(static_cast<std::int32_t>(machine.dicts.size())));
}

static void opDictStack(PSMachine &machine)
{
    const PSObject array = machine.WritableAt(0, PSType::Array);
    // The dictionary stack can hold local dictionaries, so a global array is refused outright,
    // without looking at what would be stored in it.
    Require(!array.body->global, PSError::InvalidAccess);
    // A longer array is fine. With 10 elements and 4 dictionaries on the stack, the first 4
    // elements are overwritten, bottom dictionary first, and the result is the interval of those
    // 4.
    Require(array.length >= machine.dicts.size(), PSError::RangeCheck);
    machine.memory.Spend(machine.dicts.size());
    std::ranges::copy(machine.dicts, machine.memory.ElementsToChange(array).begin());
    machine.Replace(1, array.Interval(0, machine.dicts.size()));
}

// Expects the value on top of the stack and the key below it, and pops both. The caller passes the
// key separately because it has already been converted by KeyOf.
static void storeTopOperand(PSMachine &machine, const PSObject &dict, const PSObject &key)
{
    Require(dict.CanWrite(), PSError::InvalidAccess);
    // What counts here is whether the target dictionary is global, not the current allocation
    // mode, since the dictionary may have been made in the other mode.
    RequireStorable(dict.body->global, std::array{key, machine.At(0)});
    machine.memory.Put(dict.Dict(), key, machine.At(0));
    machine.Pop(2);
}

static void opDef(PSMachine &machine)
{
    storeTopOperand(machine, machine.dicts.back(), machine.memory.KeyOf(machine.At(1)));
}

static void opStore(PSMachine &machine)
{
    const PSObject key = machine.memory.KeyOf(machine.At(1));
    PSObject dict;
    // A key that is already defined is changed in the dictionary where Lookup found it. If that
    // one is read-only, storeTopOperand fails and no other dictionary is tried.
    if (!machine.Lookup(key, &dict)) {
        // An undefined key goes to the writable dictionary nearest to the top. When the current
        // dictionary is read-only and the one below it is not, the one below receives the entry.
        const auto writable = std::find_if(machine.dicts.rbegin(), machine.dicts.rend(), std::mem_fn(&PSObject::CanWrite));
        Require(writable != machine.dicts.rend(), PSError::InvalidAccess);
        dict = *writable;
    }
    storeTopOperand(machine, dict, key);
}

static void opLoad(PSMachine &machine)
{
    const PSObject *value = machine.Lookup(machine.memory.KeyOf(machine.At(0)));
    Require(value, PSError::Undefined);
    machine.Replace(1, *value);
}

// Leaves two results when the key is found, the dictionary and true above it, but only false when
// it is not.
static void opWhere(PSMachine &machine)
{
    PSObject dict;
    if (!machine.Lookup(machine.memory.KeyOf(machine.At(0)), &dict))
        return machine.Replace(1, PSObject::Boolean(false));
    machine.Replace(1, dict);
    machine.Push(PSObject::Boolean(true));
}

static void opKnown(PSMachine &machine)
{
    // Searches this one dictionary and not the dictionary stack, so a key that load would find can
    // still give false here.
    const PSDict &dict = machine.ReadableAt(1, PSType::Dict).Dict();
    machine.Replace(2, PSObject::Boolean(dict.Find(machine.memory.KeyOf(machine.At(0))) != nullptr));
}

static void opUndef(PSMachine &machine)
{
    PSDict &dict = machine.WritableAt(1, PSType::Dict).Dict();
    machine.memory.Remove(dict, machine.memory.KeyOf(machine.At(0)));
    machine.Pop(2);
}

static bool isBeingExecuted(PSMachine &machine, const PSObject &array)
{
    // The whole execution stack is searched, not just its top frame, so a procedure that calls
    // bind on itself through other procedures is found too. The charge grows with the depth of
    // that stack.
    machine.memory.Spend(machine.frames.size());
    return std::ranges::any_of(machine.frames, [&](const PSFrame &frame) {
        return frame.kind == PSFrameKind::Procedure && frame.object.body == array.body && frame.object.length == array.length;
    });
}

// A work list and a set of visited procedures keep this finite for procedures that are deep or hold themselves.
static void opBind(PSMachine &machine)
{
    static constexpr std::uint64_t kStepsPerProcedure = 20;
    std::vector<PSObject> waiting{machine.At(0, PSType::Array)};
    // A running procedure is returned as it is, with its names unbound. Only the operand is tested
    // for this, not the procedures nested in it.
    if (isBeingExecuted(machine, waiting[0]))
        return;
    // Start address and length together identify a procedure, because two intervals of one array
    // can begin at the same element. The operand itself is not entered, so a procedure that holds
    // itself is walked a second time, finds itself in the set and stops there.
    std::set<std::pair<const PSObject *, std::uint32_t>> visited;
    while (!waiting.empty()) {
        // The span points into the array and not into the work list, so it stays valid through the
        // pop below and the additions in the loop.
        const std::span<PSObject> elements = machine.memory.ElementsToChange(waiting.back());
        waiting.pop_back();
        machine.memory.Spend(elements.size() * 2);
        for (PSObject &element : elements) {
            if (element.Is(PSType::Name) && element.executable) {
                // Only names that stand for operators are replaced. An undefined name, or one that
                // stands for a procedure, stays a name and is looked up when the procedure runs.
                if (const PSObject *value = machine.Lookup(element); value && value->Is(PSType::Operator))
                    element = *value;
            } else if (element.IsProcedure() && (element.CanWrite() || static_cast<PSArrayBody *>(element.body)->packed)) {
                // Nested procedures get here when they are writable or packed; other read-only
                // ones keep their names. The charge comes before the set is asked, so a procedure
                // met repeatedly is paid for each time.
                machine.memory.Spend(kStepsPerProcedure);
                if (visited.emplace(element.Elements().data(), element.length).second)
                    waiting.push_back(element);
            }
        }
    }
}

static void opInternalDict(PSMachine &machine)
{
    static constexpr std::int32_t kPassword = 1183615869;
    // An operand of the wrong type gives the same error as a wrong number.
    Require(machine.At(0).Is(PSType::Integer) && machine.At(0).integer == kPassword, PSError::InvalidAccess);
    // The dictionary is made on first use, with null meaning that there is none yet. It is made
    // global whatever the current mode is, and the mode holds until the end of this block.
    // opRestore sets it back to null when the outermost save is restored.
    if (machine.internalDict.Is(PSType::Null)) {
        const PSAllocationMode global(machine.memory, true);
        machine.internalDict = machine.memory.NewDict(32);
        machine.Define(machine.internalDict, "FlxProc", {});
    }
    machine.Replace(1, machine.internalDict);
}

static void opDefineFont(PSMachine &machine)
{
    // Asks for both operands first, so a missing key is noticed before the type of the font is
    // checked.
    machine.Need(2);
    const PSObject font = machine.At(0, PSType::Dict);
    const PSObject key = machine.memory.KeyOf(machine.At(1));
    machine.lastFont = font;
    // Global fonts are entered in both directories and local ones only here, which is why
    // opFindFont needs to search only localFonts.
    machine.memory.Put(machine.localFonts.Dict(), key, font);
    if (font.body->global)
        machine.memory.Put(machine.globalFonts.Dict(), key, font);
    machine.Replace(2, font);
}

// Finds only what the program has defined itself. Synthetic fonts take the glyphs of their base font by this.
static void opFindFont(PSMachine &machine)
{
    const PSObject key = machine.memory.KeyOf(machine.At(0));
    const PSObject *font = machine.localFonts.Dict().Find(key);
    Require(font, PSError::InvalidFont);
    machine.Replace(1, *font);
}

PSOperators GetDictionaryOperators()
{
    static constexpr PSOperator kOperators[] = {
        {"dict", [](PSMachine &machine) { machine.Replace(1, machine.memory.NewDict(machine.CountAt(0))); }},
        {">>", opCloseDict},
        {"maxlength", opMaxLength},
        {"begin", opBegin},
        {"end", opEnd},
        {"cleardictstack", [](PSMachine &machine) { machine.dicts.resize(PSMachine::kPermanentDicts); }},
        {"countdictstack", opCountDictStack},
        {"currentdict", [](PSMachine &machine) { machine.Push(machine.dicts.back()); }},
        {"dictstack", opDictStack},
        {"def", opDef},
        {"store", opStore},
        {"load", opLoad},
        {"where", opWhere},
        {"known", opKnown},
        {"undef", opUndef},
        {"bind", opBind},
        {"inituserdict", [](PSMachine &machine) { machine.InitUserDict(); }},
        {"internaldict", opInternalDict},
        {"definefont", opDefineFont},
        {"findfont", opFindFont},
    };
    return kOperators;
}
