/*
 * Rearranges, copies, counts and removes operands directly on the machine's operand stack, where
 * depth 0 is the top.
 */
#include "pdf/postscript/interpreter/operators.h"

static void opMark(PSMachine &machine)
{
    machine.Push(PSObject::Mark());
}

static void opExch(PSMachine &machine)
{
    machine.Need(2);
    std::iter_swap(machine.operands.end() - 2, machine.operands.end() - 1);
}

static void opPop(PSMachine &machine)
{
    machine.Need(1);
    machine.Pop();
}

static void opRoll(PSMachine &machine)
{
    machine.Need(2);
    const std::int64_t places = machine.IntegerAt(0);
    const std::span<PSObject> rolled = machine.Operands(machine.CountAt(1), 2);
    // An empty group is skipped, as the remainder by 0 is undefined. The double remainder makes
    // negative places positive: for a b c with count 3 and places -1 it gives 2, so the last two
    // move to the front and b c a results.
    if (const std::int64_t count = std::ssize(rolled); count > 0)
        std::ranges::rotate(rolled, rolled.end() - (places % count + count) % count);
    machine.Pop(2);
}

static void pushCount(PSMachine &machine, std::size_t count)
{
    machine.Push(PSObject::Integer(static_cast<std::int32_t>(count)));
}

PSOperators GetStackOperators()
{
    // index adds 1 to step over its own operand, so an index of 0 copies the object right beneath
    // it. cleartomark adds 1 to remove the mark too.
    static constexpr PSOperator kOperators[] = {
        {"mark", opMark},
        {"[", opMark},
        {"<<", opMark},
        {"exch", opExch},
        {"dup", [](PSMachine &machine) { machine.Push(machine.At(0)); }},
        {"pop", opPop},
        {"index", [](PSMachine &machine) { machine.Replace(1, machine.At(machine.CountAt(0) + 1)); }},
        {"roll", opRoll},
        {"clear", [](PSMachine &machine) { machine.operands.clear(); }},
        {"cleartomark", [](PSMachine &machine) { machine.Pop(machine.CountToMark() + 1); }},
        {"count", [](PSMachine &machine) { pushCount(machine, machine.operands.size()); }},
        {"counttomark", [](PSMachine &machine) { pushCount(machine, machine.CountToMark()); }},
    };
    return kOperators;
}
