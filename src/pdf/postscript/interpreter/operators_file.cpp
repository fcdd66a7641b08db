// Opening, closing and describing files. No file on disk is ever opened.

#include "pdf/postscript/interpreter/operators.h"

// Replaces the name and the mode with a file. The order of the checks decides the error: (foo) (x)
// is an invalid access because of the mode, (foo) (r) an I/O error because of the name, and
// (%stdin) (w) an invalid access because the two do not fit together. Modes such as r+ pass the
// first check but fit no name.
static void opFile(PSMachine &machine)
{
    static constexpr std::string_view kModes[] = {"r", "w", "a", "r+", "w+", "a+"};
    static constexpr std::size_t kLongestName = 4096;
    const std::string_view name = machine.ReadableAt(1, PSType::String).Text();
    const std::string_view mode = machine.ReadableAt(0, PSType::String).Text();
    Require(std::ranges::count(kModes, mode) > 0, PSError::InvalidFileAccess);
    Require(name.size() <= kLongestName, PSError::UndefinedFileName);
    const bool isEdited = name == "%lineedit" || name == "%statementedit";
    const bool isInput = isEdited || name == "%stdin";
    Require(isInput || name == "%stdout" || name == "%stderr", PSError::IOError);
    Require(mode == (isInput ? "r" : "w"), PSError::InvalidFileAccess);

    // Standard input and output are the same stream object and differ only in the access given
    // here. The two edited files are instead made from a string that holds the text just read.
    PSObject file = PSObject::Of(PSType::File, *machine.standardStream, isInput ? kReadAccess : kWriteAccess);
    if (name == "%stderr")
        file = machine.standardError;
    else if (isEdited)
        file = OpenSource(machine, machine.memory.NewString(ReadEditedLine(machine, name == "%statementedit")));
    // The name and the mode are views of the operand strings, so the operands stay on the stack
    // until neither is needed any more.
    machine.Replace(2, file);
}

static void opCurrentFile(PSMachine &machine)
{
    // Searches from the innermost frame outwards, so the file whose text is being run most
    // directly wins. The copy pushed is literal, and null is pushed when no file is running.
    for (auto frame = machine.frames.rbegin(); frame != machine.frames.rend(); ++frame) {
        machine.memory.Spend(1);
        if (frame->kind == PSFrameKind::File)
            return machine.Push(frame->object.AsExecutable(false));
    }
    machine.Push({});
}

// Takes the file off the stack before it is used, because using it may run a procedure.
static PSObject popFile(PSMachine &machine)
{
    const PSObject file = machine.At(0, PSType::File);
    machine.Pop();
    return file;
}

static void opStatus(PSMachine &machine)
{
    PSFile &file = popFile(machine).File();
    bool hasData = false;
    try {
        // Peek leaves the byte in the file, so asking for the status loses no data. The answer is
        // about data and not about being open: an open file at its end gives false.
        hasData = file.Peek() != PSFile::kEnd;
    } catch (const PSFailure &failure) {
        // A file that has failed has no data.
        if (failure.error != PSError::IOError)
            throw;
        // A caught failure is charged like an error, so that a loop asking for the status of a
        // failed file still uses up steps.
        machine.memory.Spend(PSMachine::kStepsPerError);
    }
    machine.Push(PSObject::Boolean(hasData));
}

static void discardBuffer(PSFile &file)
{
    // Drops only what is already in the buffer and reads nothing new, which is all that resetfile
    // needs.
    file.Skip(std::ssize(file.GetBuffered()));
}

static void opFlushFile(PSMachine &machine)
{
    const PSObject file = popFile(machine);
    if (file.CanWrite())
        file.File().Flush();
    // Peek fills an empty buffer and discardBuffer then throws it away, so the file is read to its
    // end one buffer at a time.
    while (file.CanRead() && file.File().Peek() != PSFile::kEnd)
        discardBuffer(file.File());
}

static void opFilePosition(PSMachine &machine)
{
    const PSFile &file = machine.At(0, PSType::File).File();
    // Only the standard stream has a position to report. Filters and files over strings give an
    // I/O error, as does the standard stream once it is closed.
    Require(&file == machine.standardStream && !file.IsClosed(), PSError::IOError);
    machine.Replace(1, PSObject::Integer(static_cast<std::int32_t>(file.GetPosition())));
}

// None of the files that a program can open can be positioned.
static void opSetFilePosition(PSMachine &machine)
{
    // Called only for its type check. The operands are checked before the error that always
    // follows, so a wrong type or a negative position is reported as such.
    machine.At(1, PSType::File);
    Require(machine.At(0, PSType::Integer).integer >= 0, PSError::RangeCheck);
    Raise(PSError::IOError);
}

static void opFileInfo(PSMachine &machine)
{
    const PSFile &file = machine.At(0, PSType::File).File();
    const PSFileInfo info = file.GetInfo();
    const PSObject dict = machine.memory.NewDict(4);
    machine.Define(dict, "FileType", machine.memory.Name(info.fileType));
    // The dictionary gets one more entry besides FileType: the link under the key that the file
    // names, else the filter's name, else the name of a standard file as a string.
    if (!info.linkKey.empty())
        machine.Define(dict, info.linkKey, file.link);
    else if (!info.filterName.empty())
        machine.Define(dict, "Name", machine.memory.Name(info.filterName));
    else
        machine.Define(dict, "Name", machine.memory.NewString(file.GetStandardName()));
    machine.Replace(1, dict);
}

PSOperators GetFileOperators()
{
    static constexpr PSOperator kOperators[] = {
        {"file", opFile},
        {"currentfile", opCurrentFile},
        {"closefile", [](PSMachine &machine) { popFile(machine).File().Close(); }},
        {"status", opStatus},
        {"flush", [](PSMachine &machine) { machine.standardError.File().Flush(); }},
        {"flushfile", opFlushFile},
        {"resetfile", [](PSMachine &machine) { discardBuffer(popFile(machine).File()); }},
        {"fileposition", opFilePosition},
        {"setfileposition", opSetFilePosition},
        {"fileinfo", opFileInfo},
    };
    return kOperators;
}
