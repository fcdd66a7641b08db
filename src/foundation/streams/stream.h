#pragma once

#include "foundation/files/bytes.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Bytes on demand. Errors are exceptions, never short reads.
class GInStream
{
public:
    virtual ~GInStream() = default;

    // Fills the buffer and returns the count, which is smaller only at the end of the data.
    virtual std::size_t Read(std::span<char> out) = 0;

    // Starts again at the first byte. Every stream can do it, encoders too.
    virtual void Rewind() = 0;

    // Skips bytes and returns how many there were.
    std::uint64_t Skip(std::uint64_t count);

    // Reads the rest. Throws InvalidData when it is longer than the limit.
    std::string ReadAll(std::uint64_t limit);
};

using GSource = std::unique_ptr<GInStream>;

// The base of all filters. A filter implements Produce, and Restart when it has a state. Its source has been rewound when Restart
// is called.
class GFilterStream : public GInStream
{
public:
    explicit GFilterStream(GSource source) : source_(std::move(source)) {}
    std::size_t Read(std::span<char> out) final;
    void Rewind() final;

protected:
    static constexpr std::size_t kPiece = 32 * 1024;

    // Appends the next piece, which should have about kPiece bytes and may be empty. Returns false at the end of the data.
    virtual bool Produce(std::string &out) = 0;
    virtual void Restart() {}

    // Returns the next byte of the source, or -1 at its end.
    int NextByte() { return next_ != end_ || Refill() ? static_cast<unsigned char>(*next_++) : -1; }

    // Returns the next bytes of the source, as many as are at hand. They stay valid until the next call. There are none at its
    // end.
    std::string_view NextBlock();

    GSource source_;

private:
    bool Refill();

    std::string block_;
    const char *next_ = nullptr;
    const char *end_ = nullptr;
    std::string pending_;
    std::size_t taken_ = 0;
    bool over_ = false;
};

GSource NewMemoryInStream(GBytes bytes);

// Reads the parts one after the other.
GSource NewInStreamConnector(std::vector<GSource> parts);

// Pads the source to a whole number of blocks.
GSource NewPaddedInStream(GSource source, int block, char fill);

class GOutStream
{
public:
    virtual ~GOutStream() = default;

    // Writes all bytes or throws.
    virtual void Write(std::string_view bytes) = 0;

    std::uint64_t GetPosition() const noexcept { return position_; }

protected:
    std::uint64_t position_ = 0;
};

class GMemoryOutStream : public GOutStream
{
public:
    void Write(std::string_view bytes) override;
    const std::string &GetBytes() const { return bytes_; }
    std::string TakeBytes();

private:
    std::string bytes_;
};
