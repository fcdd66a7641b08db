/*
 * Moves bytes between PostScript programs and their sources and targets: standard streams, strings
 * and procedures. Reading takes bytes from a window that Refill gets from a subclass's Produce,
 * while writing goes to its Consume. These calls, like flushing and closing, pass through Guarded,
 * which refuses re-entry and any use after a failure. Files over procedures call back into the
 * machine, so program code can run in the middle of a read or write. OpenSource and OpenTarget
 * choose the wrapper for an object.
 */
#include "pdf/postscript/interpreter/file.h"

#include "foundation/streams/stream.h"
#include "pdf/postscript/interpreter/machine.h"

#include <cstring>

// A file that is entered again while it works, through a procedure or a pipeline that forms a circle, fails.
template<class Work>
void PSFile::Guarded(Work work)
{
    // Checked before busy_ is set, so a refused second entry does not clear the flag of the first.
    Require(!failed_ && !busy_, PSError::IOError);
    // Counts against the machine's nesting limit, so a long chain of files raises limitcheck
    // instead of using up the native stack.
    const PSMachine::Nesting nesting(machine_);
    machine_.memory.Spend(1);
    busy_ = true;
    try {
        work();
    } catch (const PSFailure &) {
        busy_ = false;
        failed_ = true;
        throw;
    } catch (...) {
        // Other exceptions, such as the one for an abandoned call, are no fault of the file, so it
        // stays usable.
        busy_ = false;
        throw;
    }
    busy_ = false;
}

bool PSFile::Refill()
{
    if (closed_ || ended_)
        return false;
    // Taken before the pointers are cleared, as it is computed from them. After 256 bytes of a
    // first window the base becomes 256, and the empty window adds 0.
    bufferPosition_ = GetPosition();
    start_ = next_ = end_ = nullptr;
    std::string_view bytes;
    Guarded([&] { bytes = Produce(); });
    machine_.memory.Spend(bytes.size() / 2);
    ended_ = bytes.empty();
    // Producing may itself have marked the file closed, and then the bytes must not become
    // readable.
    if (ended_ || closed_)
        return false;
    start_ = next_ = bytes.data();
    end_ = next_ + bytes.size();
    return true;
}

std::size_t PSFile::Read(std::span<char> out)
{
    std::size_t filled = 0;
    // Peek refills an empty window, so the result is shorter than asked only at the end of the
    // data.
    while (filled < out.size() && Peek() != kEnd) {
        const std::size_t count = std::min<std::size_t>(out.size() - filled, end_ - next_);
        // The window of a string source is the string's own memory, and a program may read into
        // that same string, so the ranges can overlap.
        std::memmove(out.data() + filled, next_, count);
        next_ += count;
        filled += count;
    }
    return filled;
}

void PSFile::Skip(std::ptrdiff_t count)
{
    // With 3 bytes read and 5 left in the window, -10 moves back by 3 and 10 moves on by 5.
    next_ += std::clamp(count, start_ - next_, end_ - next_);
}

void PSFile::Write(std::string_view bytes)
{
    Require(!closed_, PSError::IOError);
    machine_.memory.Spend(bytes.size());
    Guarded([&] { Consume(bytes); });
}

void PSFile::Consume(std::string_view)
{
    // A file refuses data unless its class overrides this.
    Raise(PSError::IOError);
}

void PSFile::Flush()
{
    if (!closed_)
        Guarded([&] { OnFlush(); });
}

// A second call does nothing. If OnClose raises, the file counts as failed but is not yet closed;
// the next call then skips OnClose and marks it.
void PSFile::Close()
{
    if (closed_)
        return;
    if (!failed_)
        Guarded([&] { OnClose(); });
    // Done before the linked file is closed, so a circle of links comes back to a closed file and
    // ends there.
    MarkClosed();
    // Nothing but this file can reach the file that wraps a procedure, so nothing else could close it.
    if (link.Is(PSType::File) && (closesLink || link.File().link.Is(PSType::Array))) {
        const PSMachine::Nesting nesting(machine_);
        link.File().Close();
    }
}

void PSFile::MarkClosed()
{
    closed_ = true;
    // An empty window sends the next read to Refill, which returns false for a closed file.
    start_ = next_ = end_;
}

namespace {

// Hands out bytes that are in memory piece by piece, so that a job only pays for what it reads.
std::string_view takePiece(std::string_view &rest, std::size_t size)
{
    // A string of 600 bytes and a size of 256 give pieces of 256, 256 and 88 bytes, then an empty
    // one, which Refill takes as the end.
    const std::string_view piece = rest.substr(0, size);
    rest.remove_prefix(piece.size());
    return piece;
}

// Serves both directions: reading takes the input text, writing goes to the output stream. Without
// an output, written bytes are dropped and no error is raised.
class StandardFile : public PSFile
{
public:
    StandardFile(PSMachine &machine, std::string_view name, std::string_view input, GOutStream *output)
        : PSFile(machine), name_(name), rest_(input), output_(output)
    {
    }

    std::string_view GetStandardName() const override { return name_; }
    PSFileInfo GetInfo() const override { return {"Special"}; }

protected:
    std::string_view Produce() override { return takePiece(rest_, kBufferSize); }

    void Consume(std::string_view bytes) override
    {
        if (output_)
            output_->Write(bytes);
    }

private:
    static constexpr std::size_t kBufferSize = 4096;

    std::string_view name_;
    std::string_view rest_;
    GOutStream *output_;
};

// Reads the string in place, without a copy, so changes that the program makes to bytes not yet
// read are seen.
class StringSource : public PSFile
{
public:
    StringSource(PSMachine &machine, const PSObject &string) : PSFile(machine), rest_(string.Text()) { link = string; }

    PSFileInfo GetInfo() const override { return {"StringSource", {}, "Source"}; }

protected:
    std::string_view Produce() override { return takePiece(rest_, kBufferSize); }

private:
    static constexpr std::size_t kBufferSize = 256;

    std::string_view rest_;
};

class StringTarget : public PSFile
{
public:
    StringTarget(PSMachine &machine, const PSObject &string) : PSFile(machine), room_(string.Bytes()) { link = string; }

    PSFileInfo GetInfo() const override { return {"StringSink", {}, "Sink"}; }

protected:
    void Consume(std::string_view bytes) override
    {
        const std::size_t count = std::min(bytes.size(), room_.size());
        // A move, because the data may come from the very string that is being filled.
        std::char_traits<char>::move(room_.data(), bytes.data(), count);
        room_ = room_.subspan(count);
        // What fits is stored before the failure: 12 bytes for 10 places leave 10 in the string
        // and raise ioerror.
        Require(count == bytes.size(), PSError::IOError);
    }

private:
    std::span<char> room_;
};

// Runs a procedure that must leave a string with the given access.
PSObject callForString(PSMachine &machine, const PSObject &procedure, PSAccess access)
{
    machine.Call(procedure, access == kReadAccess ? PSFrameKind::ProcedureRead : PSFrameKind::ProcedureWrite);
    Require(!machine.operands.empty(), PSError::IOError);
    const PSObject string = machine.At(0);
    // The result is popped only after this check, so an unsuitable object stays on the operand
    // stack.
    Require(string.Is(PSType::String) && (string.access & access), PSError::IOError);
    machine.Pop();
    return string;
}

class ProcedureSource : public PSFile
{
public:
    ProcedureSource(PSMachine &machine, const PSObject &procedure) : PSFile(machine), procedure_(procedure) { link = procedure; }

    PSFileInfo GetInfo() const override { return {"ProcedureSource", {}, "Source"}; }

protected:
    std::string_view Produce() override
    {
        const std::string_view bytes = callForString(machine_, procedure_, kReadAccess).Text();
        buffer_.clear();
        machine_.memory.MakeRoom(buffer_, bytes.size());
        // Copied, since the program may reuse its string while the window must stay valid until
        // the next call. An empty string ends the data.
        return buffer_.append(bytes);
    }

private:
    PSObject procedure_;
    std::string buffer_;
};

// The procedure gets a string of data and whether more will follow, and answers with the next string to fill.
class ProcedureTarget : public PSFile
{
public:
    ProcedureTarget(PSMachine &machine, const PSObject &procedure)
        : PSFile(machine), procedure_(procedure), buffer_(machine.memory.NewString(0))
    {
        link = procedure;
    }

    PSFileInfo GetInfo() const override { return {"ProcedureSink", {}, "Sink"}; }

protected:
    void Consume(std::string_view bytes) override
    {
        for (const char byte : bytes) {
            // The first buffer has length 0, so the first byte already calls the procedure, with
            // an empty string, to obtain one. If it answers with 4 bytes of room, writing 6 bytes
            // delivers 4 and holds back 2.
            if (filled_ == buffer_.length)
                Deliver(true);
            buffer_.Bytes()[filled_++] = byte;
        }
    }

    void OnFlush() override
    {
        if (filled_ > 0)
            Deliver(true);
    }

    // Called even when nothing is held back, because false is how the procedure learns that the
    // data are over.
    void OnClose() override { Deliver(false); }

private:
    void Deliver(bool more)
    {
        machine_.Push(buffer_.Interval(0, filled_));
        machine_.Push(PSObject::Boolean(more));
        filled_ = 0;
        buffer_ = callForString(machine_, procedure_, kWriteAccess);
        // Only the last call may answer with an empty string. Otherwise Consume would have no
        // place for its next byte.
        Require(buffer_.length > 0 || !more, PSError::IOError);
    }

    PSObject procedure_;
    PSObject buffer_;
    std::uint32_t filled_ = 0;
};

template<class OverString, class OverProcedure>
PSObject openAsFile(PSMachine &machine, const PSObject &object, PSAccess access)
{
    if (object.Is(PSType::Array)) {
        // A literal array is refused; only a procedure can stand in for a file. Its strings have
        // their access checked at each call.
        Require(object.executable, PSError::InvalidAccess);
        return PSObject::Of(PSType::File, machine.memory.New<OverProcedure>(machine, object), access);
    }
    Require(object.Is(PSType::String) || object.Is(PSType::File), PSError::TypeCheck);
    Require(object.access & access, PSError::InvalidAccess);
    if (object.Is(PSType::File))
        return object;
    return PSObject::Of(PSType::File, machine.memory.New<OverString>(machine, object), access);
}

} // namespace

PSFile &NewStandardFile(PSMachine &machine, std::string_view name, std::string_view input, GOutStream *output)
{
    return machine.memory.New<StandardFile>(machine, name, input, output);
}

PSObject OpenSource(PSMachine &machine, const PSObject &source)
{
    return openAsFile<StringSource, ProcedureSource>(machine, source, kReadAccess);
}

PSObject OpenTarget(PSMachine &machine, const PSObject &target)
{
    return openAsFile<StringTarget, ProcedureTarget>(machine, target, kWriteAccess);
}
