/*
 * Turns packed image samples into a form with one or two whole bytes each, as filters that pull
 * from a source. Each Produce call takes one block or one row, appends the result to the output
 * and returns false when it got nothing to pass on. The row filters fix their row size in the
 * constructor, which rejects sizes of zero or above 64 MiB before allocating.
 */
#include "foundation/filters/samples.h"

#include "foundation/errors/exception.h"

#include <algorithm>

static void appendSamples(std::string_view packed, int bits, std::uint64_t count, std::string &out)
{
    // With 2 bits the mask is 3, and the byte 0xB4 gives 2, 3, 1, 0, highest bits first. The mask
    // also removes the sign bits that the shift of a negative char brings in.
    const int mask = (1 << bits) - 1;
    for (const char byte : packed)
        for (int shift = 8 - bits; shift >= 0 && count > 0; shift -= bits, --count)
            out.push_back(static_cast<char>(byte >> shift & mask));
}

bool GBitExpander::Produce(std::string &out)
{
    const std::string_view block = NextBlock();
    if (bits_ >= 8)
        out += block;
    else
        appendSamples(block, bits_, block.size() * 8, out);
    return !block.empty();
}

static std::size_t checkRow(std::uint64_t bytes)
{
    static constexpr std::uint64_t longest = 64 << 20;
    if (bytes == 0 || bytes > longest)
        throw GSimpleException(GError::InvalidData);
    return bytes;
}

// Negative arguments count as 0, so that checkRow throws for them. This also keeps Produce from
// dividing by a bits_ of 0.
GImageBitExpander::GImageBitExpander(GSource source, int width, int components, int bits)
    : GFilterStream(std::move(source)), rowBits_(std::uint64_t(std::max(width, 0)) * std::max(components, 0) * std::max(bits, 0)),
      bits_(bits)
{
    // Rounds up to whole bytes: 10 samples of 1 bit take 2 bytes, and Produce then stops after 10
    // samples and drops the 6 padding bits.
    row_.resize(checkRow((rowBits_ + 7) / 8));
}

bool GImageBitExpander::Produce(std::string &out)
{
    const std::size_t count = source_->Read(row_);
    const std::string_view row(row_.data(), count);
    if (bits_ >= 8)
        out += row;
    else
        appendSamples(row, bits_, rowBits_ / bits_, out);
    return count > 0;
}

GInterleavedInStream::GInterleavedInStream(GSource source, int components, int componentRowBytes, int sampleBytes)
    : GFilterStream(std::move(source)), components_(components), rowBytes_(componentRowBytes), sampleBytes_(sampleBytes)
{
    if (components < 1 || componentRowBytes < 1 || sampleBytes < 1 || sampleBytes > 2)
        throw GSimpleException(GError::InvalidData);
    row_.resize(checkRow(std::uint64_t(components_) * rowBytes_));
}

bool GInterleavedInStream::Produce(std::string &out)
{
    const std::size_t count = source_->Read(row_);
    if (components_ == 1) {
        out.append(row_, 0, count);
        return count > 0;
    }
    // A cut row gives the pixels of which every component is there.
    const std::size_t lastRow = (components_ - 1) * rowBytes_;
    // With 3 components, 4 bytes per component row and 1-byte samples, a row cut after 10 bytes
    // has 10 - 8 = 2 samples of the last component, so 2 pixels come out.
    const std::size_t samples = count > lastRow ? (count - lastRow) / sampleBytes_ : 0;
    for (std::size_t sample = 0; sample < samples; ++sample)
        for (std::size_t component = 0; component < components_; ++component)
            for (std::size_t byte = sampleBytes_; byte-- > 0;)
                out.push_back(row_[component * rowBytes_ + sample * sampleBytes_ + byte]);
    return samples > 0;
}
