// Writing to files. A file may run a procedure to get rid of its data, so the operands leave the stack before the writing.

#include "pdf/postscript/interpreter/binary_encoding.h"
#include "pdf/postscript/interpreter/filters.h"
#include "pdf/postscript/interpreter/operators.h"

// The closed check comes first, so a closed file raises IOError before WritableAt looks at its
// access.
static PSFile &outputFileAt(const PSMachine &machine, std::size_t depth)
{
    Require(!machine.At(depth, PSType::File).File().IsClosed(), PSError::IOError);
    return machine.WritableAt(depth, PSType::File).File();
}

// The operators that take no file operand write to the machine's standardError. If it is closed,
// IOError is raised while the operands are still on the stack.
static PSFile &currentOutput(const PSMachine &machine)
{
    Require(!machine.standardError.File().IsClosed(), PSError::IOError);
    return machine.standardError.File();
}

// The bytes are read after the operands have been popped, so they must not depend on the stack
// entries themselves.
static void popAndWrite(PSMachine &machine, std::size_t operandCount, PSFile &file, std::string_view bytes)
{
    machine.Pop(operandCount);
    machine.Transfer([&] { file.Write(bytes); });
}

static void opWrite(PSMachine &machine)
{
    machine.Need(2);
    // The cast keeps the low eight bits: 321 is 0x141 and writes 0x41, "A", while -1 writes 0xFF.
    const auto byte = static_cast<char>(machine.IntegerAt(0));
    PSFile &file = outputFileAt(machine, 1);
    machine.Pop(2);
    file.Write({&byte, 1});
}

static void opWriteString(PSMachine &machine)
{
    machine.Need(2);
    const std::string_view bytes = machine.At(0, PSType::String).Text();
    popAndWrite(machine, 2, outputFileAt(machine, 1), bytes);
}

static void opWriteHexString(PSMachine &machine)
{
    machine.Need(2);
    const std::string_view bytes = machine.At(0, PSType::String).Text();
    PSFile &file = outputFileAt(machine, 1);
    // The work is charged before the digits are built. A byte takes two digits, so 3 bytes reserve
    // 6 characters.
    machine.memory.Spend(bytes.size());
    std::string digits;
    digits.reserve(bytes.size() * 2);
    for (const char byte : bytes)
        AppendHexDigits(byte, digits);
    popAndWrite(machine, 2, file, digits);
}

static void opPrint(PSMachine &machine)
{
    const std::string_view bytes = machine.At(0, PSType::String).Text();
    popAndWrite(machine, 1, currentOutput(machine), bytes);
}

static void opPrintLine(PSMachine &machine)
{
    // A copy, because popAndWrite removes the stack entry before the text is written.
    const PSObject object = machine.At(0);
    PSFile &file = currentOutput(machine);
    // Strings and names give their bare characters. The text form of other objects is a temporary
    // that lives until popAndWrite returns, so the view of it holds during the write.
    if (object.Is(PSType::String) || object.Is(PSType::Name))
        popAndWrite(machine, 1, file, object.Text());
    else
        popAndWrite(machine, 1, file, GetTextForm(object));
    file.Write("\n");
}

// The encoded sequence is a string of its own, complete before the caller pops the operands that
// the span refers to.
static std::string encodeOperands(PSMachine &machine, std::span<const PSObject> objects, int tag)
{
    static constexpr std::uint64_t kStepsPerSequence = 1000;
    machine.memory.Spend(kStepsPerSequence);
    return WriteBinarySequence(machine, machine.memory.NewArray(objects), tag);
}

// The two topmost operands are the object and its tag.
static void writeTaggedObject(PSMachine &machine, std::size_t operandCount, PSFile &file)
{
    machine.Need(2);
    Require(machine.objectFormat != 0, PSError::Undefined);
    const std::int32_t tag = machine.At(0, PSType::Integer).integer;
    // The tag must fit into one unsigned byte, 0 to 255.
    Require(tag >= 0 && tag <= UINT8_MAX, PSError::RangeCheck);
    // Operands(1, 1) is the single operand beneath the tag. operandCount also covers the file when
    // that was an operand.
    popAndWrite(machine, operandCount, file, encodeOperands(machine, machine.Operands(1, 1), tag));
}

static void opPrintErrorObject(PSMachine &machine)
{
    static constexpr int kErrorTag = 250;
    const std::span<PSObject> objects = machine.Operands(4);
    PSFile &file = currentOutput(machine);
    Require(machine.objectFormat != 0, PSError::Undefined);
    popAndWrite(machine, objects.size(), file, encodeOperands(machine, objects, kErrorTag));
}

PSOperators GetOutputOperators()
{
    // For writeobject the file lies at depth 2, under the object and the tag, and is checked
    // before both.
    static constexpr PSOperator kOperators[] = {
        {"write", opWrite},
        {"writestring", opWriteString},
        {"writehexstring", opWriteHexString},
        {"print", opPrint},
        {"=", opPrintLine},
        {"printobject", [](PSMachine &machine) { writeTaggedObject(machine, 2, currentOutput(machine)); }},
        {"writeobject", [](PSMachine &machine) { writeTaggedObject(machine, 3, outputFileAt(machine, 2)); }},
        {"printerrorobject", opPrintErrorObject},
    };
    return kOperators;
}
