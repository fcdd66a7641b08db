// Reading from files. A file may run a procedure to get its data, so the operands leave the stack before the reading.

#include "foundation/filters/hex.h"
#include "pdf/postscript/interpreter/operators.h"
#include "pdf/postscript/interpreter/scanner.h"

// Type, access and earlier failure are checked while the operands are still on the stack. A file
// that has failed once is refused here before anything is read from it.
static PSFile &inputFileAt(const PSMachine &machine, std::size_t depth)
{
    PSFile &file = machine.ReadableAt(depth, PSType::File).File();
    Require(!file.HasFailed(), PSError::IOError);
    return file;
}

static void opRead(PSMachine &machine)
{
    PSFile &file = inputFileAt(machine, 0);
    machine.Pop();
    const int byte = file.Read();
    // At the end of the data only false is pushed, with no byte below it.
    if (byte != PSFile::kEnd)
        machine.Push(PSObject::Integer(byte));
    machine.Push(PSObject::Boolean(byte != PSFile::kEnd));
}

namespace {

enum class ReadOutcome { Complete, DataEnded, NoRoom };

struct ReadResult
{
    // Counts the bytes that are really stored, also when the outcome is not Complete.
    std::size_t length;
    ReadOutcome outcome;
};

ReadResult readBytes(PSFile &file, std::span<char> out)
{
    const std::size_t length = file.Read(out);
    // A full string is not enough: if the file closed itself while giving the last bytes, the
    // outcome is DataEnded although the length is that of the whole string.
    return {length, length == out.size() && !file.IsClosed() ? ReadOutcome::Complete : ReadOutcome::DataEnded};
}

// Skips everything that is no hexadecimal digit.
ReadResult readHexDigits(PSFile &file, std::span<char> out)
{
    // Counts digits and not bytes, two for each byte of the string.
    for (std::size_t digits = 0; digits < out.size() * 2;) {
        const int byte = file.Read();
        // A lone last digit is dropped by the division: 4A7 followed by the end gives a length of
        // 1.
        if (byte == PSFile::kEnd)
            return {digits / 2, ReadOutcome::DataEnded};
        if (const int value = HexDigitValue(byte); value >= 0) {
            // The first digit overwrites the byte and the second is joined to it, so 4 gives 0x40
            // and A then makes it 0x4A. Old contents of the string do not show through.
            out[digits / 2] = static_cast<char>(digits % 2 == 0 ? value << 4 : out[digits / 2] | value);
            ++digits;
        }
    }
    return {out.size(), ReadOutcome::Complete};
}

ReadResult readLine(PSFile &file, std::span<char> out)
{
    for (std::size_t length = 0;; ++length) {
        const int byte = file.Read();
        if (byte == PSFile::kEnd)
            return {length, ReadOutcome::DataEnded};
        // A carriage return with a line feed behind it is one line ending, so the line feed is
        // taken as well. Left behind, it would look like an empty line to the next call.
        if (byte == '\r' && file.Peek() == '\n')
            file.Read();
        if (byte == '\r' || byte == '\n')
            return {length, ReadOutcome::Complete};
        // Tested only after the line endings, so a line exactly as long as the string still fits.
        // With room for 3, abc and its line ending are complete, while the d of abcd raises the
        // error.
        if (length == out.size())
            return {length, ReadOutcome::NoRoom};
        out[length] = static_cast<char>(byte);
    }
}

template<ReadResult (*read)(PSFile &, std::span<char>)>
void opReadInto(PSMachine &machine)
{
    // Kept so that the file can be put back if the line does not fit.
    const PSObject fileObject = machine.At(1);
    const PSObject string = machine.WritableAt(0, PSType::String);
    PSFile &file = inputFileAt(machine, 1);
    machine.Pop(2);
    ReadResult result{};
    machine.Transfer([&] { result = read(file, string.Bytes()); });
    // The operands were popped before reading, so they are pushed again in their old order for the
    // error to find them.
    if (result.outcome == ReadOutcome::NoRoom) {
        machine.Push(fileObject);
        machine.Push(string);
        Raise(PSError::RangeCheck);
    }
    // The result is an interval of the operand string, so it covers just the part that was filled.
    machine.Push(string.Interval(0, result.length));
    machine.Push(PSObject::Boolean(result.outcome == ReadOutcome::Complete));
}

} // namespace

static void opToken(PSMachine &machine)
{
    const PSObject source = machine.At(0);
    const bool isString = source.Is(PSType::String);
    // A string is scanned through a file opened over it and stays on the stack until the scan has
    // succeeded. A real file is popped first, because reading it may run a procedure.
    PSFile &file = isString ? OpenSource(machine, source).File() : inputFileAt(machine, 0);
    if (!isString)
        machine.Pop();
    const PSToken token = PSScanner(machine, file).Next();
    const bool found = token.kind != PSToken::Kind::End;
    if (isString)
        machine.Pop();
    // The position is how far the scanner has read. At position 3 in a string of 8 characters, the
    // last 5 are returned below the token.
    if (found && isString)
        machine.Push(source.Interval(file.GetPosition(), source.length - file.GetPosition()));
    if (found)
        machine.Push(token.object);
    machine.Push(PSObject::Boolean(found));
}

PSOperators GetInputOperators()
{
    static constexpr PSOperator kOperators[] = {
        {"read", opRead},
        {"readstring", opReadInto<readBytes>},
        {"readhexstring", opReadInto<readHexDigits>},
        {"readline", opReadInto<readLine>},
        {"token", opToken},
    };
    return kOperators;
}
