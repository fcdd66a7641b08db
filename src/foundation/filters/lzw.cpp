/*
 * Expands LZW codes of 9 to 12 bits. Produce takes one code after another, adds an entry made of
 * the previous string and one byte more, and writes out the string of the code. It stays in step
 * with the data only if entries and widths grow at the same codes as in the encoder.
 */
#include "foundation/filters/lzw.h"

#include "foundation/errors/exception.h"

static constexpr int kClear = 256;
static constexpr int kEnd = 257;
static constexpr int kLongestCode = 12;

GLZWDecode::GLZWDecode(GSource source, int earlyChange) : GFilterStream(std::move(source)), earlyChange_(earlyChange != 0)
{
    for (int i = 0; i < kClear; ++i)
        table_[i] = {0, 1, static_cast<char>(i), static_cast<char>(i)};
}

int GLZWDecode::TakeCode()
{
    while (windowBits_ < width_) {
        const int byte = NextByte();
        if (byte < 0)
            return kEnd;
        window_ = window_ << 8 | byte;
        windowBits_ += 8;
    }
    windowBits_ -= width_;
    // Of the bytes 0x80 0x0B, the top 9 bits give 256, and 7 bits wait for the next code.
    return window_ >> windowBits_ & ((1 << width_) - 1);
}

void GLZWDecode::Clear()
{
    width_ = kShortestCode;
    next_ = kFirstFree;
    previous_ = -1;
}

void GLZWDecode::AddEntry(char last)
{
    const Entry &prefix = table_[previous_];
    table_[next_++] = {static_cast<std::uint16_t>(previous_), static_cast<std::uint16_t>(prefix.length + 1), prefix.first, last};
    // The width becomes 10 when next_ reaches 511 with an early change, otherwise at 512.
    if (next_ + earlyChange_ == 1 << width_ && width_ < kLongestCode)
        ++width_;
}

void GLZWDecode::AppendString(int code, std::string &out) const
{
    const std::size_t length = table_[code].length;
    // Filled from the back, since an entry knows only its last byte and its prefix.
    out.resize(out.size() + length);
    char *end = out.data() + out.size();
    for (std::size_t i = 0; i < length; ++i, code = table_[code].prefix)
        *--end = table_[code].last;
}

bool GLZWDecode::Produce(std::string &out)
{
    while (!ended_ && out.size() < kPiece) {
        const int code = TakeCode();
        if (code == kEnd) {
            ended_ = true;
        } else if (code == kClear) {
            Clear();
        } else {
            // A code may name the entry that is about to be made, so AddEntry must come before
            // AppendString: 97, 258 gives "a", then "aa".
            const bool isNew = code == next_;
            if (code > next_ || (previous_ < 0 && code > kEnd))
                throw GSimpleException(GError::InvalidData);
            if (previous_ >= 0 && next_ < kTableSize)
                AddEntry(table_[isNew ? previous_ : code].first);
            AppendString(code, out);
            previous_ = code;
        }
    }
    return !ended_;
}

void GLZWDecode::Restart()
{
    Clear();
    // Clear leaves these bits alone, since a clear code comes in midstream.
    window_ = windowBits_ = 0;
    ended_ = false;
}
