/*
 * Turns hexadecimal digits into bytes and bytes into digits, with ">" as the end mark.
 */
#include "foundation/filters/hex.h"

#include "foundation/errors/exception.h"
#include "foundation/filters/white_space.h"

bool GHexDecode::Produce(std::string &out)
{
    // high holds the first digit of a pair, or -1. It is local, so the loop must not stop between
    // two digits. "7>" gives 0x70, as the end counts as the digit 0.
    for (int high = -1; !ended_ && (high >= 0 || out.size() < kPiece);) {
        const int byte = NextByte();
        if (isWhiteSpace(byte))
            continue;
        ended_ = byte < 0 || byte == '>';
        const int digit = ended_ ? 0 : HexDigitValue(byte);
        if (digit < 0)
            throw GSimpleException(GError::InvalidData);
        if (high >= 0)
            out.push_back(static_cast<char>(high << 4 | digit));
        high = high >= 0 ? -1 : digit;
    }
    return !ended_;
}

void GHexDecode::Restart()
{
    ended_ = false;
}

bool GHexEncode::Produce(std::string &out)
{
    static constexpr char digits[] = "0123456789abcdef";
    const std::string_view block = ended_ ? std::string_view() : NextBlock();
    for (const char byte : block) {
        // The mask removes the sign bits that a negative char brings along.
        out.push_back(digits[byte >> 4 & 15]);
        out.push_back(digits[byte & 15]);
    }
    // Written once, so empty data give just ">".
    if (block.empty() && !ended_)
        out.push_back('>');
    ended_ = ended_ || block.empty();
    return !ended_;
}

void GHexEncode::Restart()
{
    ended_ = false;
}
