/*
 * Implements conditions, loops, stop contexts, the view of the execution stack, and the procedures
 * kept as fake operators or user objects. The loop operators run nothing themselves: they push a
 * frame with the procedure and its state, and the machine carries on from it. The conditions, exec
 * and the loops hand over their work before they pop their operands, so a failure in that step
 * leaves the operands in place. This order needs Execute to return before the object touches the
 * operand stack. Leaving a loop is done by opExit, which unwinds the frames that the others
 * pushed.
 */
#include "pdf/postscript/interpreter/operators.h"

static void opExec(PSMachine &machine)
{
    machine.Execute(machine.At(0));
    machine.Pop();
}

static void opIf(PSMachine &machine)
{
    if (machine.At(1, PSType::Boolean).IsTrue())
        machine.Execute(machine.At(0));
    machine.Pop(2);
}

static void opIfElse(PSMachine &machine)
{
    // The boolean lies deepest, the procedure for true at depth 1 and the one for false on top.
    // Only the chosen one is handed to Execute.
    machine.Execute(machine.At(machine.At(2, PSType::Boolean).IsTrue() ? 1 : 0));
    machine.Pop(3);
}

static void opLoop(PSMachine &machine)
{
    machine.PushFrame({PSFrameKind::Loop, machine.ProcedureAt(0)});
    machine.Pop();
}

static void opRepeat(PSMachine &machine)
{
    // The frame counts in a double, which it shares with the real loops and which holds any 32-bit
    // count exactly.
    const auto rounds = static_cast<double>(machine.CountAt(1));
    machine.PushFrame({PSFrameKind::Repeat, machine.ProcedureAt(0), {}, rounds});
    machine.Pop(2);
}

static void opFor(PSMachine &machine)
{
    PSFrame frame{PSFrameKind::RealFor, {}, {}, machine.NumberAt(3), machine.NumberAt(2), machine.NumberAt(1)};
    frame.object = machine.ProcedureAt(0);
    // One real among start, increment and limit makes it a real loop: 1 1 10 counts in integers, 0
    // 0.1 1 in reals. For integers the values are taken again from the operands themselves.
    if (machine.At(3).Is(PSType::Integer) && machine.At(2).Is(PSType::Integer) && machine.At(1).Is(PSType::Integer)) {
        frame.kind = PSFrameKind::IntegerFor;
        frame.counter = machine.At(3).integer;
        frame.increment = machine.At(2).integer;
        frame.limit = machine.At(1).integer;
    }
    machine.PushFrame(frame);
    machine.Pop(4);
}

static void opForAll(PSMachine &machine)
{
    const PSObject collection = machine.At(1);
    // Leaves strings, arrays and dictionaries, as files are the only other composite type.
    Require(collection.IsComposite() && !collection.Is(PSType::File), PSError::TypeCheck);
    machine.PushFrame({PSFrameKind::ForAll, machine.ProcedureAt(0), collection});
    machine.Pop(2);
}

static void opStopped(PSMachine &machine)
{
    // The frame must go in before the object is executed, so that it lies beneath whatever the
    // object pushes and opExit meets it there.
    machine.PushFrame({PSFrameKind::Stopped, machine.At(0)});
    opExec(machine);
}

static void opExit(PSMachine &machine)
{
    while (!machine.frames.empty()) {
        const PSFrameKind kind = machine.frames.back().kind;
        // Tested before the frame is popped, so the barrier itself stays. The frames above it are
        // already gone when invalidexit is raised.
        Require(kind != PSFrameKind::Stopped && kind != PSFrameKind::ProcedureRead && kind != PSFrameKind::ProcedureWrite,
                PSError::InvalidExit);
        machine.PopFrame();
        // Needs the kinds of loops to stand at the end of PSFrameKind, from Loop on. Other frames
        // are dropped on the way, and if no loop is found the program ends.
        if (kind >= PSFrameKind::Loop)
            return;
    }
    machine.Terminate();
}

static PSObject describeFrame(const PSFrame &frame)
{
    if (frame.kind == PSFrameKind::Procedure || frame.kind == PSFrameKind::File)
        return frame.object;
    if (frame.kind != PSFrameKind::String)
        return GetFrameOperator(frame.kind);
    // A string being run is read through a file whose link is that string. Only the rest is shown:
    // at position 4 of 10 bytes, an interval of 6 bytes from 4.
    const PSFile &file = frame.object.File();
    return file.link.Interval(file.GetPosition(), file.link.length - file.GetPosition());
}

static void opExecStack(PSMachine &machine)
{
    const PSObject array = machine.WritableAt(0, PSType::Array);
    // The array may be longer than the stack, and the answer is then just the filled part.
    Require(array.length >= machine.frames.size(), PSError::RangeCheck);
    machine.memory.Spend(machine.frames.size());
    std::ranges::transform(machine.frames, machine.memory.ElementsToChange(array).begin(), describeFrame);
    machine.Replace(1, array.Interval(0, machine.frames.size()));
}

static void opCountExecStack(PSMachine &machine)
{
    machine.Push(PSObject::Integer(static_cast<std::int32_t>(machine.frames.size())));
}

static void opFakeOperator(PSMachine &machine)
{
    const PSObject procedure = machine.At(0, PSType::Array);
    // The object is both a body, which PSMemory owns, and an operator, to which the new value
    // points. Its run stays null, and opUnfakeOperator gets the procedure back.
    PSFakeOperator &fake = machine.memory.New<PSFakeOperator>();
    fake.name = PSFakeOperator::kName;
    fake.procedure = procedure;
    machine.Replace(1, PSObject::Operator(fake));
}

static void opUnfakeOperator(PSMachine &machine)
{
    const PSFakeOperator *fake = PSFakeOperator::Of(machine.At(0, PSType::Operator));
    // An operator that was not made by opFakeOperator gives a null object.
    machine.Replace(1, fake ? fake->procedure : PSObject());
}

// Returns the array of user objects, or a null object. There are none until a program has locked systemdict.
static PSObject findUserObjects(PSMachine &machine)
{
    Require(!machine.systemDict.CanWrite(), PSError::Undefined);
    const PSObject *objects = machine.dicts[PSMachine::kPermanentDicts - 1].Dict().Find(machine.memory.Name("UserObjects"));
    Require(!objects || objects->Is(PSType::Array), PSError::TypeCheck);
    return objects ? *objects : PSObject();
}

static void opDefineUserObject(PSMachine &machine)
{
    PSObject objects = findUserObjects(machine);
    const std::size_t index = machine.CountAt(1);
    // A null object has length 0, so the first definition also comes here. Defining index 3 in an
    // array of 2 makes one of 4.
    if (index >= objects.length) {
        // Local memory is in force until the end of the block. A local array may hold local and
        // global values, so the value stored below needs no test.
        const PSAllocationMode local(machine.memory, false);
        const PSObject larger = machine.memory.NewArray(index + 1);
        if (objects.Is(PSType::Array))
            std::ranges::swap_ranges(machine.memory.ElementsToChange(objects), larger.Elements());
        objects = larger;
        machine.Define(machine.dicts[PSMachine::kPermanentDicts - 1], "UserObjects", objects);
    }
    machine.memory.ElementsToChange(objects)[index] = machine.At(0);
    machine.Pop(2);
}

static void opExecUserObject(PSMachine &machine)
{
    const PSObject objects = findUserObjects(machine);
    // A negative index becomes a large unsigned one and fails the range check below.
    const auto index = static_cast<std::uint32_t>(machine.IntegerAt(0));
    Require(objects.Is(PSType::Array), PSError::Undefined);
    Require(index < objects.length, PSError::RangeCheck);
    // The array and the index are copies, so the operand can go before the object is executed.
    machine.Pop();
    machine.Execute(objects.Elements()[index]);
}

PSOperators GetControlOperators()
{
    static constexpr PSOperator kOperators[] = {
        {"exec", opExec},
        {"if", opIf},
        {"ifelse", opIfElse},
        {"loop", opLoop},
        {"repeat", opRepeat},
        {"for", opFor},
        {"forall", opForAll},
        {"stop", [](PSMachine &machine) { machine.Stop(); }},
        {"stopped", opStopped},
        {"exit", opExit},
        {"execstack", opExecStack},
        {"countexecstack", opCountExecStack},
        {"fakeoperator", opFakeOperator},
        {"unfakeoperator", opUnfakeOperator},
        {"defineuserobject", opDefineUserObject},
        {"execuserobject", opExecUserObject},
    };
    return kOperators;
}
