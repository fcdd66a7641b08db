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
    static GBytes OfFile(const GPathName &file); // below 64 KB read, above mapped; the descriptor is closed

    std::string_view View() const noexcept { return view_; }
    std::size_t Size() const noexcept { return view_.size(); }
    bool SharesFile(const GBytes &other) const noexcept { return keeper_ == other.keeper_; }
    void LeaveMemory() const noexcept; // a mapped file up to the end of this part, until it is read again; other bytes stay
    GBytes Part(std::size_t from, std::size_t count = std::string_view::npos) const; // what lies outside is left out

private:
    GBytes(std::shared_ptr<const void> keeper, std::string_view view, bool isMapped)
        : keeper_(std::move(keeper)), view_(view), isMapped_(isMapped)
    {
    }

    std::shared_ptr<const void> keeper_;
    std::string_view view_;
    bool isMapped_ = false;
};
