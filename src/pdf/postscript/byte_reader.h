#pragma once

#include "pdf/postscript/errors.h"

#include <cstdint>

// Reads the big-endian numbers of CFF and TrueType data. Whatever lies outside the bytes throws the given error.
class GFByteReader
{
public:
    GFByteReader(std::string_view bytes, GFError whenOutside, std::int64_t position = 0)
        : bytes_(bytes), whenOutside_(whenOutside)
    {
        Take(static_cast<std::uint64_t>(position));
    }

    std::string_view Take(std::uint64_t count)
    {
        if (count > bytes_.size() - position_)
            throw GFException(whenOutside_);
        position_ += count;
        return {bytes_.data() + position_ - count, count};
    }

    // Reads an unsigned number of one to four bytes.
    std::uint32_t Number(int size)
    {
        std::uint32_t value = 0;
        for (const char byte : Take(size))
            value = value << 8 | static_cast<std::uint8_t>(byte);
        return value;
    }

    int Byte() { return static_cast<int>(Number(1)); }
    int Word() { return static_cast<int>(Number(2)); }
    std::uint32_t Long() { return Number(4); }

    bool AtEnd() const { return position_ == bytes_.size(); }
    std::size_t GetPosition() const { return position_; }
    std::string_view GetRest() const { return bytes_.substr(position_); }

private:
    std::string_view bytes_;
    GFError whenOutside_;
    std::size_t position_ = 0;
};

// Appends the low bytes of a number, the high one first.
inline void AppendBigEndian(std::string &bytes, std::uint64_t value, int size)
{
    while (size-- > 0)
        bytes += static_cast<char>(value >> 8 * size);
}
