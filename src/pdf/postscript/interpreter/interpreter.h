#pragma once

#include "pdf/postscript/interpreter/dictionary.h"

#include <memory>

class GOutStream;

// A PostScript interpreter that does not paint. Every program runs as a job with memory of its own, within the time and
// memory of GLimits; only the system parameters, the passwords and the random seed pass from one job to the next.
// It belongs to one thread at a time.
class PSInterpreter
{
public:
    // The output receives %stdout and %stderr, and must outlive the interpreter.
    explicit PSInterpreter(GOutStream *output = nullptr);
    ~PSInterpreter();

    // Makes the following jobs keep the source text of this key's value.
    void Capture(std::string_view key);

    // Drops the last job with all its objects and runs a new one. Returns false when an error ended it; the error has then
    // been reported on %stderr. A real that is too large for an integer operand throws GFException.
    bool Run(std::string_view program);

    // The following describe the last job.

    // Returns the error that ended it, with the offending command as its detail.
    GFPostScriptException GetFailure() const;

    // Returns the dictionary of the last definefont, or null.
    const PSObject *GetLastFont() const;

    // Returns "" when the key had no value in the program.
    std::string GetCapturedText(std::string_view key) const;

    // Returns null when the dictionary has no such key. Access rights don't count.
    const PSObject *Find(const PSObject &dict, std::string_view key) const;

    // True when the array is the one that systemdict holds as StandardEncoding.
    bool IsStandardEncoding(const PSObject &array) const;

private:
    struct Imp;
    std::unique_ptr<Imp> imp_;
};
