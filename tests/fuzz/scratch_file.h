/*
 * Gives a fuzz target a path of its own in shared memory, which can be written again and again and
 * is removed with the object.
 */
#pragma once

#include "foundation/files/path_name.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

// A file in memory that belongs to this process.
class ScratchFile
{
public:
    // The process id keeps fuzzers that run side by side apart.
    explicit ScratchFile(const char *name) : path_("/dev/shm/nevaro_fuzz_" + std::to_string(::getpid()) + name) {}
    ~ScratchFile() { std::filesystem::remove(path_.GetNativeString()); }

    const GPathName &GetPath() const { return path_; }
    const GPathName &Write(std::string_view bytes) const
    {
        // The unnamed stream empties the old file first and is closed at the end of this
        // statement, before anyone gets the path.
        std::ofstream(path_.GetNativeString(), std::ios::binary) << bytes;
        return path_;
    }

private:
    GPathName path_;
};
