#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// Reads numbers of up to 32 bits, the highest bit first.
class GBitReader
{
public:
    explicit GBitReader(std::string_view bytes) : bytes_(bytes) {}

    // Bits behind the end of the data are 0.
    std::uint32_t Read(int width)
    {
        const std::uint32_t value = Peek(width);
        position_ += width;
        return value;
    }

    std::uint32_t Peek(int width) const
    {
        std::uint64_t window = 0;
        for (std::size_t i = position_ / 8, end = i + 5; i < end; ++i)
            window = window << 8 | (i < bytes_.size() ? static_cast<unsigned char>(bytes_[i]) : 0);
        return static_cast<std::uint32_t>(window << (24 + position_ % 8) >> 32 >> (32 - width));
    }
    void Skip(int width) { position_ += width; }
    void AlignToByte() { position_ = (position_ + 7) / 8 * 8; }

    // Returns the position in bits.
    std::uint64_t GetPosition() const { return position_; }

    bool IsAtEnd() const { return position_ >= bytes_.size() * 8; }

private:
    std::string_view bytes_;
    std::uint64_t position_ = 0;
};

// Appends numbers to bytes, the highest bit first.
class GBitWriter
{
public:
    explicit GBitWriter(std::string &bytes) : bytes_(bytes) {}

    void Write(std::uint32_t value, int width)
    {
        window_ = window_ << width | (value & ((1ull << width) - 1));
        for (count_ += width; count_ >= 8; count_ -= 8)
            bytes_.push_back(static_cast<char>(window_ >> (count_ - 8)));
    }

    // Writes zeros until a byte is full, or will be after this many more bits.
    void AlignToByte(int following = 0) { Write(0, (8 - (count_ + following) % 8) % 8); }

private:
    std::string &bytes_;
    std::uint64_t window_ = 0;
    int count_ = 0;
};
