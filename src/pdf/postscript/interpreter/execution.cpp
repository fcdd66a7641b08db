// The machine's loop over its execution stack, and what it does about errors.

#include "foundation/streams/stream.h"
#include "pdf/postscript/interpreter/machine.h"
#include "pdf/postscript/interpreter/scanner.h"

namespace {

// The job is over: its text has ended, or stop or exit found nothing to return to.
struct JobEnded
{
};

// Stop or exit has left a procedure that an operator was calling. The operator is abandoned.
struct CallAbandoned
{
};

// The whole job runs inside one save, in local memory.
constexpr std::string_view kServerText = "globaldict /serverSave save put false setglobal (%stdin) (r) file cvx exec";

// Gives the text that an error message shows for a command. Names longer than 128 bytes, and
// objects that are neither operators nor names, come out as dashes, so arbitrary program data does
// not end up in the message.
std::string_view commandText(const PSObject &command)
{
    static constexpr std::size_t kLongest = 128;
    if (command.Is(PSType::Operator))
        return command.definition->name;
    if (command.Is(PSType::Name) && command.Text().size() <= kLongest)
        return command.Text();
    return "-----";
}

} // namespace

PSObject GetFrameOperator(PSFrameKind kind)
{
    // The kind's numeric value is the index, so the entries must stay in the order of PSFrameKind,
    // and a new kind needs one too. The table is static because the returned object refers to its
    // entry.
    static constexpr PSOperator kByKind[] = {{"@fork"},    {"@arrayexec"}, {"@stringexec"}, {"@fileexec"},
                                             {"@stopped"}, {"@procread"},  {"@procwrite"},  {"@loop"},
                                             {"@repeat"},  {"@ifor"},      {"@ffor"},       {"@forall"}};
    return PSObject::Operator(kByKind[static_cast<int>(kind)]);
}

// Puts the job frame at the bottom, hands the server text to the loop and returns when that frame
// has been popped or the job has been ended by an exception. The result is lastError_, which
// Report sets and Stop clears again when a stopped context has caught the error.
PSError PSMachine::Run()
{
    try {
        PushFrame({PSFrameKind::Job});
        Execute(memory.NewString(kServerText).AsExecutable());
        RunAbove(0);
    } catch (const JobEnded &) {
        // Report has noted the error, if there was one.
    } catch (const PSLimitReached &limit) {
        // A limit that arrives here ends the job without running an error handler. A null current_
        // means that a frame was at work rather than an object, so the frame's operator is named
        // instead.
        Report(limit.error, current_.Is(PSType::Null) && !frames.empty() ? GetFrameOperator(frames.back().kind) : current_);
    }
    return lastError_;
}

void PSMachine::Terminate()
{
    // The exception passes through every nested RunAbove, since those catch only failures and
    // abandoned calls, and is caught in Run.
    throw JobEnded();
}

// Runs a procedure to its end from inside an operator, in a nested loop. If 3 frames exist, the
// new one has index 3, and the call returns once there are 3 again. When the procedure is left by
// stop, RunAbove throws and the code after the call does not run.
void PSMachine::Call(const PSObject &procedure, PSFrameKind kind)
{
    // The steps of the procedure overwrite current_. It is put back so that a later failure of the
    // calling operator is reported under its own name.
    const PSObject caller = current_;
    const std::size_t depth = frames.size();
    PushFrame({kind, procedure});
    Execute(procedure);
    RunAbove(depth);
    current_ = caller;
}

// Runs until the frame at this depth has nothing left above it, and pops that frame.
void PSMachine::RunAbove(std::size_t depth)
{
    // An object waiting in next_ has to run even when no frame is left above this one.
    while (next_ || frames.size() > depth + 1) {
        try {
            Step();
        } catch (const PSFailure &failure) {
            // The failure is dealt with inside this loop, so an error handler runs on top of the
            // operator that made the call, without unwinding it.
            HandleError(failure.error);
        } catch (const CallAbandoned &) {
            // Stop has already cut the frames and chosen what runs next, so the loop only has to
            // go on from there.
            memory.Spend(kStepsPerError);
        }
        // The frame that belongs to this loop has been removed, so the operator waiting for it
        // can't continue. Each nested loop passes this on until one is reached whose own frame
        // still stands.
        if (frames.size() <= depth)
            throw CallAbandoned();
    }
    frames.pop_back();
}

void PSMachine::Step()
{
    memory.Spend(1);
    if (!next_) {
        // A null current_ tells HandleError that a failure came from the frame itself, for example
        // while scanning, and not from an object.
        current_ = {};
        Continue(frames.back());
    }
    if (next_) {
        const PSObject object = *next_;
        // Emptied before the object runs, because running it may store a successor here or start a
        // nested loop, which would otherwise run the same object again.
        next_.reset();
        ExecuteNow(object);
    }
}

void PSMachine::ExecuteNow(PSObject object)
{
    current_ = object;
    if (object.executable && object.Is(PSType::Name)) {
        const PSObject *value = Lookup(object);
        Require(value, PSError::Undefined);
        // Only one lookup is made per step. If the value is itself an executable name, it goes
        // back through Execute below, so a chain of names, even a circular one, is charged step by
        // step and doesn't recurse.
        object = *value;
    }
    if (!object.executable)
        return Push(object);
    switch (object.type) {
    case PSType::Name:
        return Execute(object);
    case PSType::Operator:
        // From here on errors name the operator, even if the program reached it under another
        // name.
        current_ = object;
        if (object.definition->run)
            return object.definition->run(*this);
        if (const PSFakeOperator *fake = PSFakeOperator::Of(object))
            return Execute(fake->procedure);
        Raise(PSError::Undefined);
    case PSType::Array:
        // An empty procedure gets no frame, because ContinueProcedure reads an element before it
        // compares the counter with the length.
        if (object.length > 0)
            PushFrame({PSFrameKind::Procedure, object});
        return;
    case PSType::String:
        // OpenSource demands read access, which a string that may only be executed lacks. Only
        // this copy of the object is changed.
        object.access = kReadAccess;
        if (object.length > 0)
            PushFrame({PSFrameKind::String, OpenSource(*this, object)});
        return;
    case PSType::File:
        return PushFrame({PSFrameKind::File, object});
    case PSType::Null:
        return;
    default:
        return Push(object.AsExecutable(false));
    }
}

// Gives the top frame one turn. The frame is a reference into the stack, so a case must not touch
// it after popping it.
void PSMachine::Continue(PSFrame &frame)
{
    switch (frame.kind) {
    case PSFrameKind::Procedure:
        return ContinueProcedure(frame);
    case PSFrameKind::String:
    case PSFrameKind::File:
        return ContinueFile();
    case PSFrameKind::Stopped:
        // The body has ended without a stop, so the program gets false. Stop removes this kind of
        // frame itself and supplies true.
        frames.pop_back();
        return Execute(PSObject::Boolean(false));
    case PSFrameKind::Loop:
        return Execute(frame.object);
    case PSFrameKind::Repeat:
        // A count of 2 runs the procedure at 2 and at 1, and the frame goes at 0. A count of 0
        // runs nothing.
        if (frame.counter-- > 0)
            return Execute(frame.object);
        return frames.pop_back();
    case PSFrameKind::IntegerFor:
    case PSFrameKind::RealFor:
        return ContinueFor(frame);
    case PSFrameKind::ForAll:
        return ContinueForAll(frame);
    case PSFrameKind::Job:
    case PSFrameKind::ProcedureRead:
    case PSFrameKind::ProcedureWrite:
        return frames.pop_back();
    }
}

// A procedure that is met among the elements of another, or as a token, is data.
void PSMachine::Encounter(const PSObject &object)
{
    if (object.executable && !object.Is(PSType::Array))
        Execute(object);
    else
        Push(object);
}

// The frame is gone before its last element runs, so a procedure that ends by calling itself is a loop.
void PSMachine::ContinueProcedure(PSFrame &frame)
{
    // Copied, because the frame may be gone before the element is used. With three elements, the
    // frame is popped once element 2 has been read.
    const PSObject element = frame.object.Elements()[static_cast<std::size_t>(frame.counter++)];
    if (frame.counter == frame.object.length)
        frames.pop_back();
    Encounter(element);
}

void PSMachine::ContinueFile()
{
    // Reading may call a procedure, which can move the frames in memory.
    const std::size_t index = frames.size() - 1;
    PSFile &file = frames[index].object.File();
    PSScanner scanner(*this, file);
    // A scanner lives for a single token, so the comment handler it must remember is kept in the
    // frame's subject between turns.
    scanner.RunCommentHandlers(frames[index].subject);
    if (capture.IsCollectingFrom(file))
        scanner.KeepTranscript();
    const PSToken token = scanner.Next();
    frames[index].subject = scanner.GetLastCommentHandler();

    if (token.kind == PSToken::Kind::End)
        return PopFrame();
    if (token.kind == PSToken::Kind::CommentHandler)
        return Execute(token.object);
    capture.OnToken(file, token.object, scanner.GetTranscript());
    // A sequence runs at once. Encounter would push it as data if it were an executable array.
    if (token.kind == PSToken::Kind::Sequence)
        return Execute(token.object);
    Encounter(token.object);
}

void PSMachine::ContinueFor(PSFrame &frame)
{
    const double value = frame.counter;
    // The test comes before the push, so the body may not run at all. From 1 by 1 to 3 it runs for
    // 1, 2 and 3 and ends at 4. An increment of 0 takes the second test and repeats without end
    // unless the start is below the limit.
    if (frame.increment > 0 ? value > frame.limit : value < frame.limit)
        return frames.pop_back();
    if (frame.kind == PSFrameKind::IntegerFor) {
        // The sum is a double, so with a limit of 2147483647 the counter can reach 2147483648
        // without wrapping, and the test ends the loop before the cast.
        frame.counter += frame.increment;
        Push(PSObject::Integer(static_cast<std::int32_t>(value)));
    } else {
        // Each sum is rounded to single precision, so the rounding errors, and with them the
        // number of turns, are those of PostScript reals.
        frame.counter = static_cast<float>(value) + static_cast<float>(frame.increment);
        Push(PSObject::Real(static_cast<float>(value)));
    }
    Execute(frame.object);
}

void PSMachine::ContinueForAll(PSFrame &frame)
{
    const PSObject &collection = frame.subject;
    const auto index = static_cast<std::size_t>(frame.counter++);
    // The size is read anew at each turn, since the body may change the dictionary.
    if (index >= (collection.Is(PSType::Dict) ? collection.Dict().GetEntries().size() : collection.length))
        return frames.pop_back();
    if (collection.Is(PSType::Array)) {
        Push(collection.Elements()[index]);
    } else if (collection.Is(PSType::String)) {
        // Without the cast to unsigned, a byte such as 0xE9 could be pushed as -23 instead of 233.
        Push(PSObject::Integer(static_cast<unsigned char>(collection.Bytes()[index])));
    } else {
        const PSDict::Entry &entry = collection.Dict().GetEntries()[index];
        // A dead entry keeps its slot. Returning without anything to execute makes the loop come
        // back for the next index.
        if (!entry.live)
            return;
        Push(entry.key);
        Push(entry.value);
    }
    Execute(frame.object);
}

void PSMachine::PopFrame()
{
    const PSFrame frame = frames.back();
    // Popped before the file is closed, because closing may run other code or fail, and must then
    // find this frame gone.
    frames.pop_back();
    if (frame.kind == PSFrameKind::File && frame.object.File().GetInfo().filterName == "eexec")
        frame.object.File().Close();
}

// Unwinds to the nearest stopped frame and leaves true for the program. From job, stopped and
// procedure frames only the job frame remains. Without a stopped frame the job ends, and
// lastError_ keeps what Report stored.
void PSMachine::Stop()
{
    while (!frames.empty() && frames.back().kind != PSFrameKind::Stopped)
        PopFrame();
    if (frames.empty())
        Terminate();
    frames.pop_back();
    lastError_ = PSError::None;
    Execute(PSObject::Boolean(true));
}

// Turns a failure into a call of the program's handler from errordict, with the offending command
// on top of the operand stack. If there is no handler, the error is reported and execution stops.
void PSMachine::HandleError(PSError error)
{
    memory.Spend(kStepsPerError);
    next_.reset();
    const bool isFromFrame = current_.Is(PSType::Null);
    PSObject command = isFromFrame ? GetFrameOperator(frames.back().kind) : current_;
    // The scanner has pushed the text that it could not read.
    if (isFromFrame && error == PSError::SyntaxError && !operands.empty()) {
        command = operands.back();
        Pop();
    }
    // The same test as in Push. With a limit of 500 and 499 operands there is no place for the
    // command, so whatever the error was, it becomes a stack overflow and the operands are folded
    // into one array.
    if (user.maxOpStack != 0 && std::ssize(operands) + 1 >= user.maxOpStack)
        error = PSError::StackOverflow;
    RepairStacks(error);

    const PSObject *found = errorDict_.Dict().Find(memory.Name(GetErrorName(error)));
    if (!found) {
        Report(error, command);
        return Stop();
    }
    Execute(*found);
    memory.MakeRoom(operands);
    // Added directly, not through Push: a failure raised here would escape the loop, which is
    // already inside its catch block.
    operands.push_back(command);
    Define(errorState_, "errorinfo", {});
}

// Makes room on a stack that has overflowed, so that a handler can run.
void PSMachine::RepairStacks(PSError error)
{
    if (error == PSError::StackOverflow) {
        operands = {memory.NewArray(operands)};
    } else if (error == PSError::DictStackOverflow) {
        operands.push_back(memory.NewArray(dicts));
        dicts.resize(kPermanentDicts);
    } else if (error == PSError::ExecStackOverflow) {
        // The first overflow opens the reserve that PushFrame holds back, so the handler has
        // frames to run in. If that overflows too, everything above the job frame is dropped and
        // the reserve is closed again.
        if (usesHeadRoom_)
            frames.resize(1);
        usesHeadRoom_ = !usesHeadRoom_;
    }
}

void PSMachine::Report(PSError error, const PSObject &command)
{
    // Stored even when there is no output, because the caller asks for the error and the command
    // after the job.
    lastError_ = error;
    offendingCommand_ = commandText(command);
    if (output_)
        output_->Write("%%[Error: " + std::string(GetErrorName(error)) + "; OffendingCommand: " + offendingCommand_ + " ]%%\n");
}
