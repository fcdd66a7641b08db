#pragma once

#include "foundation/files/bytes.h"
#include "foundation/streams/stream.h"

// What a new file does to one that is at its path already. Keep makes Commit throw.
enum class GExisting { Replace, Keep };

// A file that is written beside its target: without a name, or as "NAME_SavingDoc_XXXXX" where the disk knows no files
// without one. The target changes only in Commit, at once and whole; a replaced file keeps its mode and owner. Without
// Commit nothing stays.
class GFileOutStream : public GOutStream
{
public:
    explicit GFileOutStream(const GPathName &target, GExisting existing = GExisting::Replace);
    ~GFileOutStream() override;

    // Writes through a buffer of 1 MB. Long pieces go to the system directly.
    void Write(std::string_view bytes) override;

    // Returns everything that was written so far, so that it can be signed.
    GBytes GetWritten();

    // Overwrites bytes that were written before.
    void Patch(std::uint64_t position, std::string_view bytes);

    // Puts the file in place. An existing file is replaced only when the new one is on the disk.
    void Commit();

private:
    struct Imp;
    std::unique_ptr<Imp> imp_;
};

// Appends to a file and waits until the bytes are on the disk. After a failure the file has its old length again.
void AppendToFile(const GPathName &file, std::string_view bytes);
