#pragma once

#include "foundation/files/bytes.h"

// Lets the bytes of mapped files leave the memory after their use, some megabytes at a time, so that files may be larger
// than it.
class GAMemoryRelief
{
public:
    void HasUsed(const GBytes &data)
    {
        constexpr std::uint64_t piece = 4 << 20;
        used_ += data.Size();
        if (used_ >= piece || !data.SharesFile(last_)) {
            last_.LeaveMemory();
            used_ = 0;
        }
        last_ = data;
    }

private:
    GBytes last_;
    std::uint64_t used_ = 0;
};
