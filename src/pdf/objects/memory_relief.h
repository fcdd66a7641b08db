#pragma once

#include "foundation/files/bytes.h"

#include <algorithm>
#include <vector>

// Lets the bytes of mapped files leave the memory after their use, some megabytes at a time, so that files may be larger
// than it.
class GAMemoryRelief
{
public:
    void HasUsed(const GBytes &data)
    {
        constexpr std::uint64_t piece = 8 << 20;
        constexpr std::size_t mostFiles = 64;
        if (!data.IsMapped())
            return;
        const auto same = std::ranges::find_if(used_, [&data](const GBytes &other) { return other.SharesFile(data); });
        if (same == used_.end())
            used_.push_back(data);
        else if (same->View().data() < data.View().data())
            *same = data;
        size_ += data.Size();
        if (size_ < piece && used_.size() < mostFiles)
            return;
        for (const GBytes &last : used_)
            last.LeaveMemory();
        used_.clear();
        size_ = 0;
    }

private:
    // The part of each file that lies furthest back among those used since the last relief.
    std::vector<GBytes> used_;
    std::uint64_t size_ = 0;
};
