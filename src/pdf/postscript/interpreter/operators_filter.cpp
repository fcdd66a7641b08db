/*
 * Opens decoding and encoding filters over a source or target and lets a program read and rewire
 * the chains they form. Both filter and eexec end in openFilter, which opens the far end, builds
 * the filter on it and records that end as the filter's link. The two pipeline operators follow
 * and rewrite these same links. Parameters come either from a dictionary or from operands below
 * the filter's name, so opFilter has to work out how deep the source or target lies.
 */
#include "pdf/postscript/interpreter/filters.h"
#include "pdf/postscript/interpreter/operators.h"

static const PSFilterKind &findFilter(std::string_view name)
{
    // The decoding filters are searched before the encoding ones, and names must match exactly.
    // The result refers into these tables, so they must outlive the call.
    for (const auto kinds : {GetDecodeFilters(), GetEncodeFilters()})
        if (const auto kind = std::ranges::find(kinds, name, &PSFilterKind::name); kind != kinds.end())
            return *kind;
    Raise(PSError::Undefined);
}

static PSObject openFilter(PSMachine &machine, const PSFilterKind &kind, const PSObject &end,
                           const PSFilterParameters &parameters)
{
    // The same operand is a source for a decoding filter and a target for an encoding one, and the
    // filter's access tells which. It is opened first, so an operand that cannot be opened fails
    // before a filter is made.
    const PSObject link = kind.access == kReadAccess ? OpenSource(machine, end) : OpenTarget(machine, end);
    PSFile &filter = kind.make(machine, parameters);
    filter.link = link;
    return PSObject::Of(PSType::File, filter, kind.access);
}

// Unlike the other filters, this one takes no procedure as its source.
static PSObject openEexec(PSMachine &machine, PSObject source)
{
    Require(source.Is(PSType::String) || source.Is(PSType::File), PSError::TypeCheck);
    // Changes only this copy, so eexec can read a source whose own access would not allow it while
    // the object on the stack keeps its access.
    source.access = kReadAccess;
    return openFilter(machine, findFilter("EExecDecode"), source, {});
}

static void opEexec(PSMachine &machine)
{
    const PSObject file = openEexec(machine, machine.At(0));
    // The decrypted program starts with systemDict as the current dictionary. Nothing here takes
    // it off again when that program ends.
    machine.BeginDict(machine.systemDict);
    // The operand has to go before the file is run, since the program would otherwise find it on
    // the stack.
    machine.Pop();
    machine.Execute(file.AsExecutable());
}

static PSObject requiredEntry(PSMachine &machine, const PSDict &dict, std::string_view key, PSType type)
{
    const PSObject *value = dict.Find(machine.memory.Name(key));
    // A missing entry, one of the wrong type and a negative integer all give the same error.
    Require(value && value->Is(type) && (type != PSType::Integer || value->integer >= 0), PSError::TypeCheck);
    return *value;
}

// Only two filters take anything from the dictionary here; for the others the parameters keep
// their defaults.
static PSFilterParameters parametersInDict(PSMachine &machine, std::string_view filter, const PSDict &dict)
{
    PSFilterParameters parameters;
    if (filter == "SubFileDecode") {
        parameters.endCount = requiredEntry(machine, dict, "EODCount", PSType::Integer).integer;
        parameters.endText = requiredEntry(machine, dict, "EODString", PSType::String);
    } else if (filter == "RunLengthEncode") {
        parameters.recordSize = requiredEntry(machine, dict, "RecordSize", PSType::Integer).integer;
    }
    return parameters;
}

// Reads the parameters that stand as operands below the filter's name, and returns how many there are.
static std::size_t readParameterOperands(const PSMachine &machine, std::string_view filter, PSFilterParameters &parameters)
{
    if (filter == "SubFileDecode") {
        // Counted from the top, the name is at 0, the end text at 1 and the count at 2, so
        // returning 2 puts the source at 3.
        parameters.endText = machine.At(1, PSType::String);
        parameters.endCount = static_cast<std::int32_t>(machine.CountAt(2));
        return 2;
    }
    if (filter == "RunLengthEncode") {
        parameters.recordSize = static_cast<std::int32_t>(machine.CountAt(1));
        return 1;
    }
    return 0;
}

static void opFilter(PSMachine &machine)
{
    // An executable name is refused just like an object that is no name at all.
    Require(machine.At(0).Is(PSType::Name) && !machine.At(0).executable, PSError::Undefined);
    const PSFilterKind &kind = findFilter(machine.At(0).Text());
    // This filter takes only a source and its name, so it leaves before parameters are looked for.
    if (kind.name == "EExecDecode")
        return machine.Replace(2, openEexec(machine, machine.At(1)));

    PSFilterParameters parameters;
    bool closesLink = false;
    // Becomes the depth of the source or target. With a source, a dictionary and a name it goes
    // from 1 to 2 and 3 operands are replaced. With a source, 0, (x) and /SubFileDecode it becomes
    // 3 and 4 are replaced.
    std::size_t depth = 1;
    if (machine.At(1).Is(PSType::Dict)) {
        const PSDict &dict = machine.At(1).Dict();
        parameters = parametersInDict(machine, kind.name, dict);
        const PSObject *closes = dict.Find(machine.memory.Name(kind.access == kReadAccess ? "CloseSource" : "CloseTarget"));
        closesLink = closes && closes->IsTrue();
    } else {
        depth += readParameterOperands(machine, kind.name, parameters);
    }
    // Steps over the dictionary read above, or over one that lies below the parameter operands.
    if (machine.At(depth).Is(PSType::Dict))
        ++depth;
    const PSObject filter = openFilter(machine, kind, machine.At(depth), parameters);
    filter.File().closesLink = closesLink;
    machine.Replace(depth + 1, filter);
}

static void opLoadFilterPipeline(PSMachine &machine)
{
    std::vector<PSObject> files{machine.At(0, PSType::File)};
    while (files.back().File().link.Is(PSType::File)) {
        machine.memory.MakeRoom(files);
        files.push_back(files.back().File().link);
    }
    // Only the file at the far end is checked, and it must be readable or writable but not both.
    Require(files.back().CanRead() != files.back().CanWrite(), PSError::TypeCheck);
    // The links lead from the given file to the far end, while the array starts with the far end.
    // opStoreFilterPipeline expects that same order.
    std::ranges::reverse(files);
    machine.Replace(1, machine.memory.NewArray(files));
}

// Only a filter can be given another source or target.
static void opStoreFilterPipeline(PSMachine &machine)
{
    const std::span<const PSObject> files = machine.At(0, PSType::Array).Elements();
    machine.memory.Spend(files.size());
    Require(!files.empty(), PSError::TypeCheck);
    const PSAccess access = files[0].CanRead() ? kReadAccess : kWriteAccess;
    // The whole array is checked before a link is changed, so a bad element leaves the chain as it
    // was. The first file is the far end and may be something other than a filter.
    for (const PSObject &file : files) {
        Require(file.Is(PSType::File) && file.access == access, PSError::TypeCheck);
        Require(&file == files.data() || file.File().link.Is(PSType::File), PSError::TypeCheck);
    }
    // For files a, b and c this links b to a and c to b and returns c. The link of a is left
    // alone.
    for (std::size_t index = 1; index < files.size(); ++index)
        files[index].File().link = files[index - 1];
    machine.Replace(1, files.back());
}

PSOperators GetFilterOperators()
{
    static constexpr PSOperator kOperators[] = {
        {"filter", opFilter},
        {"eexec", opEexec},
        {"loadfilterpipeline", opLoadFilterPipeline},
        {"storefilterpipeline", opStoreFilterPipeline},
    };
    return kOperators;
}
