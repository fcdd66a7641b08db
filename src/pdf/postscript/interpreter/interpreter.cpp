/*
 * Runs each PostScript program as a job on a fresh machine and answers questions about what the
 * job left behind. Run repairs certain font programs, builds the machine over the text, registers
 * the captured keys and executes. The machine is kept afterwards, because the queries read its
 * objects directly, so they need a job that has run. Pointers they return belong to that machine
 * and end with the next Run.
 */
#include "pdf/postscript/interpreter/interpreter.h"

#include "pdf/postscript/interpreter/machine.h"

struct PSInterpreter::Imp
{
    GOutStream *output;
    std::vector<std::string> capturedKeys;
    // Declared before the machine, which is handed a reference to it, so that it is destroyed
    // later.
    PSSystemParameters system;
    std::unique_ptr<PSMachine> machine;
    PSError error = PSError::None;
};

// Some font programs define their entries without a dictionary of their own. They are known by a second line that begins
// with " /FontInfo ", and get the missing "dict begin" and "currentdict end".
static std::optional<std::string> withFontDictionary(std::string_view original)
{
    static constexpr std::size_t kSearchedBytes = 4096;
    const std::string_view start = original.substr(0, kSearchedBytes);
    // Without a newline, npos + 1 wraps to 0 and the test applies to the start of the text.
    const std::size_t secondLine = start.find('\n') + 1;
    if (!start.substr(secondLine).starts_with(" /FontInfo "))
        return {};
    std::string program(original);
    // The later insertion is made first, so that secondLine still points to the right place for
    // the other one.
    if (const std::size_t eexec = start.find(" currentfile eexec", secondLine); eexec != start.npos)
        program.insert(eexec, " currentdict end");
    return program.insert(secondLine, "1 dict begin");
}

PSInterpreter::PSInterpreter(GOutStream *output) : imp_(std::make_unique<Imp>())
{
    imp_->output = output;
}

PSInterpreter::~PSInterpreter() = default;

void PSInterpreter::Capture(std::string_view key)
{
    imp_->capturedKeys.emplace_back(key);
}

bool PSInterpreter::Run(std::string_view program)
{
    // Frees the old job first, so that two jobs never hold memory at once.
    imp_->machine.reset();
    // Must live until the job has ended, because %stdin reads from this text without a copy.
    const std::optional<std::string> mended = withFontDictionary(program);
    try {
        imp_->machine = std::make_unique<PSMachine>(mended ? *mended : program, imp_->output, imp_->system);
    } catch (const PSLimitReached &limit) {
        // Setting up the machine can already reach a limit, before its own Run is there to catch
        // it.
        throw GFPostScriptException(limit.error);
    }
    for (const std::string &key : imp_->capturedKeys)
        imp_->machine->capture.Watch(key);
    imp_->error = imp_->machine->Run();
    return imp_->error == PSError::None;
}

GFPostScriptException PSInterpreter::GetFailure() const
{
    if (imp_->error == PSError::VMError)
        return GFPostScriptException(imp_->error, "PostScript interpreter out of memory for objects");
    return GFPostScriptException(imp_->error, imp_->machine->GetOffendingCommand());
}

const PSObject *PSInterpreter::GetLastFont() const
{
    return imp_->machine->lastFont.Is(PSType::Dict) ? &imp_->machine->lastFont : nullptr;
}

std::string PSInterpreter::GetCapturedText(std::string_view key) const
{
    return imp_->machine->capture.GetText(key);
}

const PSObject *PSInterpreter::Find(const PSObject &dict, std::string_view key) const
{
    return dict.Dict().Find(imp_->machine->memory.FindName(key));
}

bool PSInterpreter::IsStandardEncoding(const PSObject &array) const
{
    return AreEqual(array, imp_->machine->standardEncoding);
}
