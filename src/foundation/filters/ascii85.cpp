#include "foundation/filters/ascii85.h"

#include "foundation/errors/exception.h"
#include "foundation/filters/white_space.h"

// Each group of four bytes is written as five digits to the base of 85.
static constexpr int kGroupBytes = 4;
static constexpr int kGroupDigits = 5;
static constexpr int kBase = 85;

// Appends the first bytes of a group.
static void appendBytes(std::string &out, std::uint64_t group, int count)
{
    if (group > 0xFFFFFFFF)
        throw GSimpleException(GError::InvalidData);
    for (int i = 0; i < count; ++i)
        out.push_back(static_cast<char>(group >> (24 - 8 * i)));
}

// The last group may have fewer digits. Missing ones count as the highest digit, which leaves the bytes that are there unchanged.
static void appendLastGroup(std::string &out, std::uint64_t group, int digits)
{
    if (digits == 1)
        throw GSimpleException(GError::UnexpectedEnd);
    if (digits == 0)
        return;
    for (int i = digits; i < kGroupDigits; ++i)
        group = group * kBase + (kBase - 1);
    appendBytes(out, group, digits - 1);
}

bool GASCII85Decode::Produce(std::string &out)
{
    std::uint64_t group = 0;
    int digits = 0;
    while (!ended_ && (digits > 0 || out.size() < kPiece)) {
        int byte = NextByte();
        if (isWhiteSpace(byte))
            continue;
        if (byte >= '!' && byte <= 'u') {
            group = group * kBase + (byte - '!');
            if (++digits == kGroupDigits) {
                appendBytes(out, group, kGroupBytes);
                group = digits = 0;
            }
        } else if (byte == 'z' && digits == 0) {
            out.append(kGroupBytes, '\0');
        } else {
            while (byte == '~' || isWhiteSpace(byte))
                byte = NextByte();
            if (byte >= 0 && byte != '>')
                throw GSimpleException(GError::InvalidData);
            ended_ = true;
        }
    }
    appendLastGroup(out, group, digits);
    return !ended_;
}

void GASCII85Decode::Restart()
{
    ended_ = false;
}

static void appendDigits(std::string &out, std::string_view bytes)
{
    std::uint32_t group = 0;
    for (std::size_t i = 0; i < kGroupBytes; ++i)
        group = group << 8 | (i < bytes.size() ? static_cast<unsigned char>(bytes[i]) : 0);
    if (group == 0 && bytes.size() == kGroupBytes) {
        out.push_back('z');
        return;
    }
    char digits[kGroupDigits];
    for (int i = kGroupDigits - 1; i >= 0; --i, group /= kBase)
        digits[i] = static_cast<char>('!' + group % kBase);
    out.append(digits, bytes.size() + 1);
}

bool GASCII85Encode::Produce(std::string &out)
{
    if (ended_)
        return false;
    const std::string_view block = NextBlock();
    input_ += block;
    std::string_view rest = input_;
    for (; rest.size() >= kGroupBytes; rest.remove_prefix(kGroupBytes))
        appendDigits(out, rest.substr(0, kGroupBytes));
    ended_ = block.empty();
    if (ended_ && !rest.empty())
        appendDigits(out, rest);
    if (ended_)
        out += "~>";
    input_.erase(0, input_.size() - rest.size());
    return !ended_;
}

void GASCII85Encode::Restart()
{
    input_.clear();
    ended_ = false;
}
