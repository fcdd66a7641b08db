// The editing of %lineedit and %statementedit, as on a terminal.

#include "pdf/postscript/interpreter/operators.h"

namespace {

enum EditingKey { kInterrupt = 3, kBackspace = 8, kReprint = 18, kEraseLine = 21, kDeleteKey = 127 };

// True when no string, procedure or hexadecimal string is left open.
bool isCompleteStatement(std::string_view text)
{
    // A count never falls below 0, so a stray closing sign doesn't cancel a later opening one:
    // ")(" is still open.
    int strings = 0;
    int procedures = 0;
    int brackets = 0;
    for (std::size_t index = 0; index < text.size(); ++index) {
        const auto count = [byte = text[index]](int &depth, char opening, char closing) {
            depth = std::max(depth + (byte == opening) - (byte == closing), 0);
        };
        count(strings, '(', ')');
        // Braces and angle brackets inside a string are plain text, so "({)" is complete.
        if (strings == 0) {
            count(procedures, '{', '}');
            count(brackets, '<', '>');
        }
        // Skips the escaped byte, so the first closing parenthesis in "(\))" does not end the
        // string.
        if (text[index] == '\\')
            ++index;
    }
    return strings + procedures + brackets == 0;
}

// Collects one line or statement from standard input. Read fetches bytes and Take applies each to
// line_ until it reports that the line is complete.
class LineEditor
{
public:
    LineEditor(PSMachine &machine, bool wholeStatement) : machine_(machine), wholeStatement_(wholeStatement) {}

    std::string Read()
    {
        PSFile &input = *machine_.standardStream;
        for (;;) {
            int byte = input.Read();
            // The end of the input raises an error even when part of a line has been typed.
            Require(byte != PSFile::kEnd, PSError::UndefinedFileName);
            // A carriage return with a line feed counts as one line end, so the line feed is not
            // left over as an empty line.
            if (byte == '\r' && input.Peek() == '\n')
                byte = input.Read();
            if (Take(byte))
                return line_;
        }
    }

private:
    // Returns true when the line is complete.
    bool Take(int byte)
    {
        // Remembers this byte for the next call and yields whether the one before it was a
        // backslash.
        const bool wasEscaped = std::exchange(escaped_, byte == '\\');
        switch (byte) {
        case kInterrupt:
            // An interrupt completes the line at once, and the caller gets an empty one.
            line_.clear();
            Echo("^C\r\n");
            return true;
        case kBackspace:
        case kDeleteKey:
            Erase(1);
            return false;
        case kEraseLine:
            Erase(line_.size());
            return false;
        case kReprint:
            Echo("^R\r\n");
            Echo(line_);
            return false;
        case '\r':
        case '\n':
            Echo("\n");
            // After a backslash the line goes on. The backslash stays and no line feed is added,
            // so "ab\" followed by "cd" gives "ab\cd".
            return !wasEscaped && EndLine();
        default:
            machine_.memory.MakeRoom(line_);
            line_ += static_cast<char>(byte);
            Echo({&line_.back(), 1});
            return false;
        }
    }

    bool EndLine()
    {
        // The whole text is scanned again at every line end, so each scan is paid for by its
        // length.
        machine_.memory.Spend(line_.size());
        if (!wholeStatement_ || isCompleteStatement(line_))
            return true;
        // Added only when more must follow: "{ 1" and "}" become two lines joined by a line feed,
        // with none at the end.
        line_ += '\n';
        return false;
    }

    void Erase(std::size_t count)
    {
        for (; count > 0 && !line_.empty(); --count) {
            line_.pop_back();
            // Steps back, overwrites the character with a blank and steps back again.
            Echo("\b \b");
        }
    }

    void Echo(std::string_view text)
    {
        if (machine_.echo)
            machine_.standardStream->Write(text);
    }

    PSMachine &machine_;
    bool wholeStatement_;
    bool escaped_ = false;
    std::string line_;
};

} // namespace

std::string ReadEditedLine(PSMachine &machine, bool wholeStatement)
{
    return LineEditor(machine, wholeStatement).Read();
}
