#pragma once

#include "foundation/files/path_name.h"

#include <memory>
#include <string>
#include <string_view>

// Immutable bytes that live as long as anybody holds them; parts share them. May be read by any thread.
class GBytes
{
public:
    GBytes() = default;
    explicit GBytes(std::string owned);

    // Reads a file below 64 KB and maps a larger one. No descriptor stays open.
    static GBytes OfFile(const GPathName &file);

    std::string_view View() const noexcept { return view_; }
    std::size_t Size() const noexcept { return view_.size(); }
    bool IsMapped() const noexcept { return isMapped_; }
    bool SharesFile(const GBytes &other) const noexcept { return keeper_ == other.keeper_; }

    // Releases the pages of a mapped file up to the end of this part; they are read again on demand. That takes
    // time, so it is done only while the process has more than 512 MB mapped.
    void LeaveMemory() const noexcept;

    // Returns a range that shares these bytes. The range is clipped to them.
    GBytes Part(std::size_t from, std::size_t count = std::string_view::npos) const;

private:
    GBytes(std::shared_ptr<const void> keeper, std::string_view view, bool isMapped)
        : keeper_(std::move(keeper)), view_(view), isMapped_(isMapped)
    {
    }

    std::shared_ptr<const void> keeper_;
    std::string_view view_;
    bool isMapped_ = false;
};
