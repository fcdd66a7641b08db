#pragma once

#include "foundation/files/bytes.h"
#include "foundation/streams/stream.h"

// A file that is written beside its target: without a name, or as "NAME_SavingDoc_XXXXX" where the disk knows no files
// without one. The target changes only in Commit, at once and whole; a replaced file keeps its mode and owner. Without
// Commit nothing stays.
class GFileOutStream : public GOutStream
{
public:
    explicit GFileOutStream(const GPathName &target);
    ~GFileOutStream() override;
    void Write(std::string_view bytes) override;                // through a buffer of 1 MB; long pieces go to the system directly
    GBytes GetWritten();                                        // everything so far, to be signed
    void Patch(std::uint64_t position, std::string_view bytes); // over bytes written before
    void Commit(); // an existing file is replaced only when the new one is safely on the disk; a folder there: error

private:
    struct Imp;
    std::unique_ptr<Imp> imp_;
};
