#pragma once

#include "pdf/postscript/interpreter/file.h"
#include "pdf/postscript/interpreter/memory.h"
#include "pdf/postscript/interpreter/settings.h"
#include "pdf/postscript/interpreter/source_capture.h"

#include <array>
#include <map>
#include <optional>
#include <utility>

// The kinds from Loop on are the ones that exit leaves.
enum class PSFrameKind {
    Job,
    Procedure,
    String,
    File,
    Stopped,
    ProcedureRead,
    ProcedureWrite,
    Loop,
    Repeat,
    IntegerFor,
    RealFor,
    ForAll
};

// Returns the operator that stands for a frame in error reports and in the result of execstack.
PSObject GetFrameOperator(PSFrameKind kind);

// One level of the execution stack.
struct PSFrame
{
    PSFrameKind kind;

    // The procedure, or the file that is executed.
    PSObject object;

    // What forall walks, or the handler of the last "%%" comment in a file.
    PSObject subject;

    // The index of the next element, the rounds that are left, or the control variable of for.
    double counter = 0;
    double increment = 0;
    double limit = 0;
};

// The transformation matrix is all that a graphics state holds here.
using PSMatrix = std::array<float, 6>;

// One point in hundredths of a millimetre.
inline constexpr PSMatrix kDefaultMatrix = {35.277779f, 0, 0, 35.277779f, 0, 0};

// The state of one job and the loop that runs it. Operators are functions over this state: they check their operands
// before they change anything, and raise PSFailure.
class PSMachine
{
public:
    // The dictionary stack begins with systemdict, globaldict and userdict.
    static constexpr std::size_t kPermanentDicts = 3;

    // Throwing an exception costs as much as many simple operators.
    static constexpr std::uint64_t kStepsPerError = 500;

    // Counts one level of recursion in C++ and raises limitcheck before the program can overflow our stack.
    class Nesting
    {
    public:
        explicit Nesting(PSMachine &machine);
        ~Nesting() { --machine_.nesting_; }
        Nesting(const Nesting &) = delete;
        Nesting &operator=(const Nesting &) = delete;

    private:
        PSMachine &machine_;
    };

    // The program is the job's standard input. All arguments must stay valid until Run has returned.
    PSMachine(std::string_view program, GOutStream *output, PSSystemParameters &system);

    // Runs the job to its end. Returns the error that ended it, if one did.
    PSError Run();

    // Returns the operator or name at which the job ended in an error.
    const std::string &GetOffendingCommand() const { return offendingCommand_; }

    // The operand stack; depth 0 is its top. A missing operand raises stackunderflow, one of another type typecheck.
    void Need(std::size_t count) const { Require(operands.size() >= count, PSError::StackUnderflow); }
    PSObject At(std::size_t depth) const
    {
        Need(depth + 1);
        return operands[operands.size() - 1 - depth];
    }
    PSObject At(std::size_t depth, PSType type) const;
    PSObject ReadableAt(std::size_t depth, PSType type) const;
    PSObject WritableAt(std::size_t depth, PSType type) const;
    PSObject ProcedureAt(std::size_t depth) const;
    float NumberAt(std::size_t depth) const;

    // Accepts a real that is nearly an integer too.
    std::int32_t IntegerAt(std::size_t depth) const;

    // As IntegerAt; a negative number raises rangecheck.
    std::size_t CountAt(std::size_t depth) const;

    // Returns the number of operands above the topmost mark, or raises unmatchedmark.
    std::size_t CountToMark();

    // Returns that many operands below the given depth, the deepest first.
    std::span<PSObject> Operands(std::size_t count, std::size_t depth = 0);

    void Push(PSObject object);
    void Pop(std::size_t count = 1) { operands.resize(operands.size() - count); }
    void Replace(std::size_t count, PSObject result);

    // Makes the object the next one to be executed.
    void Execute(const PSObject &object) { next_ = object; }

    void PushFrame(const PSFrame &frame);

    // Pops a frame of any kind. Leaving an eexec section closes it, which takes systemdict off the dictionary stack again.
    void PopFrame();

    // Runs a procedure to its end from inside an operator.
    void Call(const PSObject &procedure, PSFrameKind kind);

    // Unwinds to the innermost stopped, or ends the job.
    void Stop();

    // Ends the job at once.
    [[noreturn]] void Terminate();

    // Runs a transfer of data whose operands are off the stack. An ioerror in it is blamed on "@fetchroutine".
    template<class Work>
    void Transfer(Work work)
    {
        static constexpr PSOperator kTransfer{"@fetchroutine"};
        const PSObject caller = std::exchange(current_, PSObject::Operator(kTransfer));
        work();
        current_ = caller;
    }

    void BeginDict(const PSObject &dict);

    // Returns the value in the topmost dictionary that has the key, or null; and that dictionary, if asked for.
    const PSObject *Lookup(const PSObject &key, PSObject *where = nullptr);

    // Stores into a dictionary without asking for access rights.
    void Define(const PSObject &dict, std::string_view key, const PSObject &value);

    // Switches the allocation mode, and with it the dictionary that FontDirectory names.
    void SetGlobal(bool global);

    // Replaces userdict by an empty one.
    void InitUserDict();

    // Makes a procedure of an array, packed if the program has asked for that.
    PSObject AsProcedure(const PSObject &array) const;

    PSMemory memory;
    std::vector<PSObject> operands;
    std::vector<PSObject> dicts;
    std::vector<PSFrame> frames;

    // The last one is current. The first one is where grestore stops, and is never current.
    std::vector<PSMatrix> graphicsStates{kDefaultMatrix, kDefaultMatrix};

    // The records of the saves that can still be restored, the outermost first.
    std::vector<PSBody *> openSaves;

    PSObject systemDict;
    PSObject standardEncoding;
    PSObject localFonts;
    PSObject globalFonts;

    // These are null objects until a program asks for them or sets them.
    PSObject internalDict;
    PSObject systemNames;
    PSObject lastFont;

    std::map<std::int32_t, PSObject> userNames;

    // %stdin and %stdout are this one file; closing it ends the job.
    PSFile *standardStream = nullptr;

    // Where print and its kin write.
    PSObject standardError;

    PSSystemParameters &system;
    PSUserParameters user;
    int objectFormat = 0;
    bool packing = false;
    bool echo = false;
    PSSourceCapture capture;

private:
    void FillSystemDict();
    void RunAbove(std::size_t depth);
    void Step();
    void ExecuteNow(PSObject object);
    void Continue(PSFrame &frame);
    void ContinueProcedure(PSFrame &frame);
    void ContinueFile();
    void ContinueFor(PSFrame &frame);
    void ContinueForAll(PSFrame &frame);
    void Encounter(const PSObject &object);
    void HandleError(PSError error);
    void RepairStacks(PSError error);
    void Report(PSError error, const PSObject &command);

    GOutStream *output_;
    PSObject errorDict_;
    PSObject errorState_;
    std::optional<PSObject> next_;

    // The operator or name that is being executed. Null while a frame is continued.
    PSObject current_;
    PSError lastError_ = PSError::None;
    std::string offendingCommand_;
    int nesting_ = 0;

    // True after an overflow of the execution stack, while the handler may use its last frames.
    bool usesHeadRoom_ = false;
};
