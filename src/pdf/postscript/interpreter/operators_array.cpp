// Arrays and strings, and the operators that take any collection.

#include "pdf/postscript/interpreter/operators.h"

#include <cstring>

static void opPackedArray(PSMachine &machine)
{
    machine.At(0, PSType::Integer);
    // The count lies on top, so the elements start one below it. For 7 8 2 the span holds 7 and 8,
    // and the final Replace takes three operands away.
    const std::span<PSObject> elements = machine.Operands(machine.CountAt(0), 1);
    // The new array will lie in the memory that is current now, and a global array may not hold a
    // local composite object.
    RequireStorable(machine.memory.global, elements);
    PSObject array = machine.memory.NewArray(elements);
    // The packed mark sits on the body, so each interval of the array shares it, while the access
    // rights belong to this one object.
    static_cast<PSArrayBody *>(array.body)->packed = true;
    array.access = kReadAccess;
    machine.Replace(elements.size() + 1, array);
}

static void opCloseArray(PSMachine &machine)
{
    // Takes what lies above the mark. With a mark, 1 and 2 on the stack the array gets two
    // elements, and the Replace below removes three operands, the mark included.
    const std::span<PSObject> elements = machine.Operands(machine.CountToMark());
    RequireStorable(machine.memory.global, elements);
    machine.Replace(elements.size() + 1, machine.memory.NewArray(elements));
}

// Returns an operand that is an array, a string or, if allowed, a dictionary.
static PSObject collectionAt(const PSMachine &machine, std::size_t depth, PSAccess access, bool allowsDict = true)
{
    const PSObject object = machine.At(depth);
    Require(object.Is(PSType::Array) || object.Is(PSType::String) || (allowsDict && object.Is(PSType::Dict)), PSError::TypeCheck);
    // For a dictionary the rights come from its body, for arrays and strings from the operand
    // itself.
    Require(access == kReadAccess ? object.CanRead() : object.CanWrite(), PSError::InvalidAccess);
    return object;
}

static std::uint32_t indexAt(const PSMachine &machine, std::size_t depth, const PSObject &collection)
{
    // As unsigned, a negative index becomes huge, so the single comparison catches both ends: -1
    // turns into 4294967295.
    const auto index = static_cast<std::uint32_t>(machine.IntegerAt(depth));
    Require(index < collection.length, PSError::RangeCheck);
    return index;
}

static void opLength(PSMachine &machine)
{
    std::size_t length = 0;
    // Names are handled first because collectionAt would refuse them. For strings and arrays the
    // answer is the length of the window, not of the body it shares.
    if (machine.At(0).Is(PSType::Name))
        length = machine.At(0).Text().size();
    else if (const PSObject collection = collectionAt(machine, 0, kReadAccess); collection.Is(PSType::Dict))
        length = collection.Dict().GetCount();
    else
        length = collection.length;
    machine.Replace(1, PSObject::Integer(static_cast<std::int32_t>(length)));
}

static void opGet(PSMachine &machine)
{
    const PSObject collection = collectionAt(machine, 1, kReadAccess);
    if (collection.Is(PSType::Array))
        return machine.Replace(2, collection.Elements()[indexAt(machine, 0, collection)]);
    // Without the unsigned cast, bytes above 127 could come out as negative integers.
    if (collection.Is(PSType::String))
        return machine.Replace(2,
                               PSObject::Integer(static_cast<std::uint8_t>(collection.Bytes()[indexAt(machine, 0, collection)])));
    // Both here and in opPut the key goes through KeyOf before it reaches the dictionary, so the
    // two must stay in step.
    const PSObject *value = collection.Dict().Find(machine.memory.KeyOf(machine.At(0)));
    Require(value, PSError::Undefined);
    machine.Replace(2, *value);
}

static void opPut(PSMachine &machine)
{
    // In each branch the checks come before the write, so a bad index, byte or value leaves the
    // collection unchanged.
    const PSObject collection = collectionAt(machine, 2, kWriteAccess);
    const PSObject value = machine.At(0);
    if (collection.Is(PSType::String)) {
        const std::uint32_t index = indexAt(machine, 1, collection);
        const std::int32_t byte = machine.At(0, PSType::Integer).integer;
        Require(byte >= 0 && byte <= UINT8_MAX, PSError::RangeCheck);
        collection.Bytes()[index] = static_cast<char>(byte);
    } else if (collection.Is(PSType::Array)) {
        // What counts is where the collection lives, not the current allocation mode. Strings skip
        // this test, since they hold bytes only.
        RequireStorable(collection.body->global, {&value, 1});
        const std::uint32_t index = indexAt(machine, 1, collection);
        machine.memory.ElementsToChange(collection)[index] = value;
    } else {
        const PSObject key = machine.memory.KeyOf(machine.At(1));
        // The key is tested as well as the value, because a key may itself be a local composite
        // object.
        RequireStorable(collection.body->global, std::array{key, value});
        machine.memory.Put(collection.Dict(), key, value);
    }
    machine.Pop(3);
}

static void opAload(PSMachine &machine)
{
    // A copy is taken since the array leaves the stack before its elements are pushed, and it
    // comes back on top of them: [1 2] becomes 1 2 [1 2].
    const PSObject array = machine.ReadableAt(0, PSType::Array);
    machine.memory.Spend(array.length);
    machine.Pop();
    for (const PSObject &element : array.Elements())
        machine.Push(element);
    machine.Push(array);
}

static void opAstore(PSMachine &machine)
{
    // An empty array is already its own result, so it needs neither write access nor further
    // operands.
    if (machine.At(0, PSType::Array).length == 0)
        return;
    const PSObject array = machine.WritableAt(0, PSType::Array);
    // The array on top is skipped, and the elements below it keep their order: 1 2 and an array of
    // length 2 give [1 2].
    const std::span<PSObject> elements = machine.Operands(array.length, 1);
    RequireStorable(array.body->global, elements);
    std::ranges::copy(elements, machine.memory.ElementsToChange(array).begin());
    machine.Replace(elements.size() + 1, array);
}

static void opGetInterval(PSMachine &machine)
{
    const PSObject whole = collectionAt(machine, 2, kReadAccess, false);
    // In 64 bits the sum of start and count can't overflow. An empty interval right at the end is
    // allowed. The result shares the body, so a write through it shows in the whole.
    const std::int64_t start = machine.IntegerAt(1);
    const std::int64_t count = machine.IntegerAt(0);
    Require(start >= 0 && count >= 0 && start + count <= whole.length, PSError::RangeCheck);
    machine.Replace(3, whole.Interval(start, count));
}

// Copies an array or string into another of its type, which may overlap it. Returns the part that was written.
static PSObject copyInterval(PSMachine &machine, const PSObject &source, const PSObject &target, std::size_t start)
{
    Require(start + source.length <= target.length, PSError::RangeCheck);
    const PSObject part = target.Interval(start, source.length);
    // Nothing would be written, so an empty source is not charged or tested for storage.
    if (source.length == 0)
        return part;
    if (source.Is(PSType::String)) {
        machine.memory.SpendOnBytes(source.length);
        // memmove, because both may be windows of one body, as when a string is shifted within
        // itself. The same holds for the elements below.
        std::memmove(part.Bytes().data(), source.Bytes().data(), source.length);
    } else {
        machine.memory.Spend(source.length);
        RequireStorable(target.body->global, source.Elements());
        std::memmove(machine.memory.ElementsToChange(part).data(), source.Elements().data(), source.Elements().size_bytes());
    }
    return part;
}

static void opPutInterval(PSMachine &machine)
{
    const PSObject target = collectionAt(machine, 2, kWriteAccess, false);
    // The source must have the type of the target, so copyInterval only has to look at one of
    // them.
    const PSObject source = machine.ReadableAt(0, target.type);
    copyInterval(machine, source, target, machine.CountAt(1));
    machine.Pop(3);
}

static void copyEntries(PSMachine &machine, const PSDict &source, PSDict &target)
{
    machine.memory.Spend(source.GetEntries().size() * 2);
    // The whole source is tested before the first Put, so a refused entry leaves the target
    // unchanged. An entry that is not live is passed as if for local memory, which may hold local
    // and global values.
    for (const PSDict::Entry &entry : source.GetEntries())
        RequireStorable(target.global && entry.live, std::array{entry.key, entry.value});
    // A copy onto itself changes nothing, and leaving here avoids walking the entries while Put
    // works on the same dictionary.
    if (&source == &target)
        return;
    for (const PSDict::Entry &entry : source.GetEntries())
        if (entry.live)
            machine.memory.Put(target, entry.key, entry.value);
}

static void opCopy(PSMachine &machine)
{
    // A top operand that is not composite is a count. The depth stays fixed while the stack grows,
    // so each push brings the next operand to it: with 5 6 and a count of 2, At(1) is first 5 and
    // then 6. A count of 0 never reaches the subtraction.
    if (!machine.At(0).IsComposite()) {
        const std::size_t count = machine.Operands(machine.CountAt(0), 1).size();
        machine.Pop();
        for (std::size_t copied = 0; copied < count; ++copied)
            machine.Push(machine.At(count - 1));
        return;
    }
    const PSObject source = machine.ReadableAt(1, machine.At(0).type);
    const PSObject target = collectionAt(machine, 0, kWriteAccess);
    // The answer is only the part that was written, while a dictionary comes back whole. A file
    // also counts as composite and is refused by collectionAt above.
    if (!target.Is(PSType::Dict))
        return machine.Replace(2, copyInterval(machine, source, target, 0));
    copyEntries(machine, source.Dict(), target.Dict());
    machine.Replace(2, target);
}

template<bool anchored>
static void opSearch(PSMachine &machine)
{
    machine.Need(2);
    // The type of the sought string is tested before the access rights of the string below it,
    // which settles the error raised when both are wrong.
    machine.At(0, PSType::String);
    const PSObject string = machine.ReadableAt(1, PSType::String);
    const std::string_view sought = machine.ReadableAt(0, PSType::String).Text();
    // The anchored form cuts the text to the length of the sought string, so a match can only be
    // at the start.
    const std::string_view searched = anchored ? string.Text().substr(0, sought.size()) : string.Text();
    // Unlike find, memmem takes linear time whatever the two strings are.
    const auto *found = static_cast<const char *>(memmem(searched.data(), searched.size(), sought.data(), sought.size()));
    const std::size_t start = found ? found - searched.data() : searched.size();
    machine.memory.Spend(start + sought.size());
    // The searched string stays on the stack below the false.
    if (!found)
        return machine.Replace(1, PSObject::Boolean(false));
    // Pushes what follows the match, the match and, unless anchored, what comes before it.
    // Searching (abbc) for (b) finds start 1 and leaves (bc) (b) (a) true. All three are windows
    // of the searched string, not copies.
    machine.Replace(2, string.Interval(start + sought.size(), string.length - start - sought.size()));
    machine.Push(string.Interval(start, sought.size()));
    if (!anchored)
        machine.Push(string.Interval(0, start));
    machine.Push(PSObject::Boolean(true));
}

PSOperators GetArrayOperators()
{
    static constexpr PSOperator kOperators[] = {
        {"array", [](PSMachine &machine) { machine.Replace(1, machine.memory.NewArray(machine.CountAt(0))); }},
        {"string", [](PSMachine &machine) { machine.Replace(1, machine.memory.NewString(machine.CountAt(0))); }},
        {"packedarray", opPackedArray},
        {"]", opCloseArray},
        {"length", opLength},
        {"get", opGet},
        {"put", opPut},
        {"aload", opAload},
        {"astore", opAstore},
        {"getinterval", opGetInterval},
        {"putinterval", opPutInterval},
        {"copy", opCopy},
        {"anchorsearch", opSearch<true>},
        {"search", opSearch<false>},
    };
    return kOperators;
}
