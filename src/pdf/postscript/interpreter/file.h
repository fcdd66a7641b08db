#pragma once

#include "pdf/postscript/interpreter/object.h"

class GOutStream;

// What fileinfo tells about a file.
struct PSFileInfo
{
    std::string_view fileType;

    // The name of a filter, if it has one.
    std::string_view filterName;

    // "Source" or "Sink" for a file over a string or a procedure.
    std::string_view linkKey;
};

// The body of a file object: a standard file, a filter, or a string or procedure that stands in for a file.
// Reading and writing may run a procedure of the program, so the machine's stacks can change under a caller.
// What fails raises ioerror, and fails again at every later attempt.
class PSFile : public PSBody
{
public:
    static constexpr int kEnd = -1;

    explicit PSFile(PSMachine &machine) : machine_(machine) {}

    // These two return kEnd when the data are over or the file is closed.
    int Peek()
    {
        if (next_ == end_ && !Refill())
            return kEnd;
        return static_cast<unsigned char>(*next_);
    }
    int Read()
    {
        if (next_ == end_ && !Refill())
            return kEnd;
        return static_cast<unsigned char>(*next_++);
    }

    // Returns how many bytes there were.
    std::size_t Read(std::span<char> out);

    // Returns what can be read without asking the source for more.
    std::string_view GetBuffered() const { return {next_, end_}; }

    // Moves on or back within the buffer, as far as it reaches.
    void Skip(std::ptrdiff_t count);

    std::uint64_t GetPosition() const { return bufferPosition_ + (next_ - start_); }

    void Write(std::string_view bytes);

    // Hands on what this file and those behind it hold back.
    void Flush();

    virtual void Close();
    bool IsClosed() const { return closed_; }
    bool HasFailed() const { return failed_; }

    // Returns "%stdin" or "%stderr", and "" for any other file.
    virtual std::string_view GetStandardName() const { return {}; }

    virtual PSFileInfo GetInfo() const = 0;

    // The file, string or procedure that this file reads from or writes to. Null for a standard file.
    PSObject link;

    // Whether closing this file closes the linked one too.
    bool closesLink = false;

protected:
    // Returns the next bytes, which must stay valid until the next call. Empty at the end of the data.
    virtual std::string_view Produce() { return {}; }

    virtual void Consume(std::string_view bytes);
    virtual void OnFlush() {}
    virtual void OnClose() {}

    // Drops what is buffered. Nothing can be read or written from then on.
    void MarkClosed();

    PSMachine &machine_;

private:
    bool Refill();
    template<class Work>
    void Guarded(Work work);

    const char *start_ = nullptr;
    const char *next_ = nullptr;
    const char *end_ = nullptr;
    std::uint64_t bufferPosition_ = 0;
    bool closed_ = false;
    bool ended_ = false;
    bool failed_ = false;
    bool busy_ = false;
};

// Makes a standard file. It reads the input, which must outlive it, and writes to the output unless that is null.
PSFile &NewStandardFile(PSMachine &machine, std::string_view name, std::string_view input, GOutStream *output);

// These two return a file as it is, and wrap a string or a procedure in one.
PSObject OpenSource(PSMachine &machine, const PSObject &source);
PSObject OpenTarget(PSMachine &machine, const PSObject &target);
