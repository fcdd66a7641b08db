/*
 * Implements streams that are pulled through Read and can be chained: memory at the source, then
 * filters, joined parts or padding. They share one rule: a Read that gives less than was asked for
 * means the end, and callers do not ask again to make sure. Filters produce output into a pending
 * buffer and take their input in blocks from their source. Rewind takes a whole chain back to its
 * start.
 */
#include "foundation/streams/stream.h"

#include "foundation/errors/exception.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

static constexpr std::size_t kBlock = 64 * 1024;

// Reads and discards, and returns less than the count if the stream ends first. Skipping 40,000
// bytes takes reads of 16,384, 16,384 and 7,232.
std::uint64_t GInStream::Skip(std::uint64_t count)
{
    std::array<char, 16 * 1024> scratch;
    std::uint64_t skipped = 0;
    while (skipped < count) {
        const std::size_t wanted = std::min<std::uint64_t>(count - skipped, scratch.size());
        const std::size_t got = Read({scratch.data(), wanted});
        skipped += got;
        if (got < wanted)
            break;
    }
    return skipped;
}

// Documents keep what they read, thousands of small streams in all, so a text gets no more memory than it needs.
std::string GInStream::ReadAll(std::uint64_t limit)
{
    std::string bytes;
    std::array<char, kBlock> block;
    // Runs until a block is not filled. A stream of exactly 65,536 bytes therefore needs a second
    // read, which gives 0.
    for (std::size_t got = block.size(); got == block.size();) {
        got = Read(block);
        bytes.append(block.data(), got);
        // Tested after each block, so an endless stream is stopped at most one block beyond the
        // limit.
        if (bytes.size() > limit)
            throw GSimpleException(GError::InvalidData);
    }
    return bytes;
}

std::size_t GFilterStream::Read(std::span<char> out)
{
    std::size_t filled = 0;
    while (filled < out.size()) {
        if (taken_ == pending_.size()) {
            pending_.clear();
            taken_ = 0;
            if (over_)
                break;
            // Produce may return false and still have added its last bytes. They are handed out
            // first, as the end is tested only when nothing is pending. If it returns true without
            // output, it is called again.
            over_ = !Produce(pending_);
            continue;
        }
        const std::size_t count = std::min(pending_.size() - taken_, out.size() - filled);
        std::memcpy(out.data() + filled, pending_.data() + taken_, count);
        taken_ += count;
        filled += count;
    }
    return filled;
}

void GFilterStream::Rewind()
{
    source_->Rewind();
    pending_.clear();
    taken_ = 0;
    over_ = false;
    next_ = end_ = nullptr;
    // Comes last, when the source is at its start and the old input is forgotten.
    Restart();
}

bool GFilterStream::Refill()
{
    block_.resize(kBlock);
    const std::size_t count = source_->Read(block_);
    next_ = block_.data();
    end_ = next_ + count;
    return count > 0;
}

// Hands out all input that is left in the block, and an empty view at the end of the source. The
// view lasts until the next Refill, which overwrites the block.
std::string_view GFilterStream::NextBlock()
{
    if (next_ == end_ && !Refill())
        return {};
    return {std::exchange(next_, end_), end_};
}

namespace {
class MemoryInStream : public GInStream
{
public:
    explicit MemoryInStream(GBytes bytes) : bytes_(std::move(bytes)) {}

    std::size_t Read(std::span<char> out) override
    {
        const std::size_t count = bytes_.View().copy(out.data(), out.size(), position_);
        position_ += count;
        return count;
    }
    void Rewind() override { position_ = 0; }

private:
    GBytes bytes_;
    std::size_t position_ = 0;
};

class InStreamConnector : public GInStream
{
public:
    explicit InStreamConnector(std::vector<GSource> parts) : parts_(std::move(parts)) {}

    std::size_t Read(std::span<char> out) override
    {
        std::size_t filled = 0;
        while (filled < out.size() && current_ < parts_.size()) {
            filled += parts_[current_]->Read(out.subspan(filled));
            // A part that did not fill the rest is finished. One that ended exactly at the border
            // is asked again in the next call, gives 0 and is passed then.
            if (filled < out.size())
                ++current_;
        }
        return filled;
    }
    void Rewind() override
    {
        for (const GSource &part : parts_)
            part->Rewind();
        current_ = 0;
    }

private:
    std::vector<GSource> parts_;
    std::size_t current_ = 0;
};

class PaddedInStream : public GInStream
{
public:
    PaddedInStream(GSource source, int block, char fill) : source_(std::move(source)), block_(block), fill_(fill) {}

    std::size_t Read(std::span<char> out) override
    {
        std::size_t filled = ended_ ? 0 : source_->Read(out);
        position_ += filled;
        ended_ = ended_ || filled < out.size();
        // The position counts source and fill bytes. With blocks of 8, a source of 10 bytes gets 6
        // more and stops at 16; an empty one, or one of 16, gets none. If the buffer is full
        // before that, the next call goes on with the fill. The block size divides here, so it
        // must not be 0.
        for (; ended_ && filled < out.size() && position_ % block_ != 0; ++position_)
            out[filled++] = fill_;
        return filled;
    }
    void Rewind() override
    {
        source_->Rewind();
        position_ = 0;
        ended_ = false;
    }

private:
    GSource source_;
    std::uint64_t position_ = 0;
    int block_;
    char fill_;
    bool ended_ = false;
};
} // namespace

GSource NewMemoryInStream(GBytes bytes)
{
    return std::make_unique<MemoryInStream>(std::move(bytes));
}

GSource NewInStreamConnector(std::vector<GSource> parts)
{
    return std::make_unique<InStreamConnector>(std::move(parts));
}

GSource NewPaddedInStream(GSource source, int block, char fill)
{
    return std::make_unique<PaddedInStream>(std::move(source), block, fill);
}

void GMemoryOutStream::Write(std::string_view bytes)
{
    bytes_ += bytes;
    position_ += bytes.size();
}

std::string GMemoryOutStream::TakeBytes()
{
    // The position starts at 0 again with the empty text, so the stream can be reused.
    position_ = 0;
    return std::exchange(bytes_, {});
}
