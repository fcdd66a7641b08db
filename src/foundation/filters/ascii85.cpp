#include "foundation/filters/ascii85.h"

#include "foundation/errors/exception.h"
#include "foundation/filters/white_space.h"

// `count` bytes of a group, the first one highest.
static void appendBytes(std::string &out, std::uint64_t group, int count)
{
    if (group > 0xFFFFFFFF)
        throw GSimpleException(GError::InvalidData);
    for (int i = 0; i < count; ++i)
        out.push_back(static_cast<char>(group >> (24 - 8 * i)));
}

// Missing digits count as the highest one, so that the bytes there are come out whole.
static void appendLastGroup(std::string &out, std::uint64_t group, int digits)
{
    if (digits == 1)
        throw GSimpleException(GError::UnexpectedEnd);
    for (int i = digits; i < 5 && digits > 0; ++i)
        group = group * 85 + 84;
    if (digits > 0)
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
            group = group * 85 + (byte - '!');
            if (++digits == 5) {
                appendBytes(out, group, 4);
                group = digits = 0;
            }
        } else if (byte == 'z' && digits == 0) {
            out.append(4, '\0');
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
    for (std::size_t i = 0; i < 4; ++i)
        group = group << 8 | (i < bytes.size() ? static_cast<unsigned char>(bytes[i]) : 0);
    if (group == 0 && bytes.size() == 4) {
        out.push_back('z');
        return;
    }
    char digits[5];
    for (int i = 4; i >= 0; --i, group /= 85)
        digits[i] = static_cast<char>('!' + group % 85);
    out.append(digits, bytes.size() + 1);
}

bool GASCII85Encode::Produce(std::string &out)
{
    if (ended_)
        return false;
    const std::string_view block = NextBlock();
    input_ += block;
    std::string_view rest = input_;
    for (; rest.size() >= 4; rest.remove_prefix(4))
        appendDigits(out, rest.substr(0, 4));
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
