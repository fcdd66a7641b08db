#include "foundation/filters/run_length.h"

#include <algorithm>

static constexpr std::size_t kLongest = 128;

bool GRunLengthDecode::Produce(std::string &out)
{
    while (!ended_ && out.size() < kPiece) {
        const int length = NextByte();
        ended_ = length < 0 || length == 128;
        if (ended_)
            break;
        int byte = length > 128 ? NextByte() : 0;
        if (length > 128 && byte >= 0)
            out.append(257 - length, static_cast<char>(byte));
        for (int i = 0; length < 128 && i <= length && (byte = NextByte()) >= 0; ++i)
            out.push_back(static_cast<char>(byte));
    }
    return !ended_;
}

void GRunLengthDecode::Restart()
{
    ended_ = false;
}

static std::size_t countEqual(std::string_view bytes)
{
    bytes = bytes.substr(0, kLongest);
    return std::min(bytes.find_first_not_of(bytes[0]), bytes.size());
}

// Up to where three equal bytes begin, which are shorter as a run.
static std::size_t countLiteral(std::string_view bytes)
{
    std::size_t count = 1;
    while (count < std::min(bytes.size(), kLongest) && countEqual(bytes.substr(count)) < 3)
        ++count;
    return count;
}

bool GRunLengthEncode::Produce(std::string &out)
{
    if (ended_)
        return false;
    const std::string_view block = NextBlock();
    input_ += block;
    ended_ = block.empty();

    std::string_view rest = input_;
    while (rest.size() >= (ended_ ? 1 : 2 * kLongest)) { // a packet never ends just because the block does
        const std::size_t run = countEqual(rest);
        const std::size_t count = run > 1 ? run : countLiteral(rest);
        out.push_back(static_cast<char>(run > 1 ? 257 - run : count - 1));
        out += rest.substr(0, run > 1 ? 1 : count);
        rest.remove_prefix(count);
    }
    if (ended_)
        out.push_back(static_cast<char>(128));
    input_.erase(0, input_.size() - rest.size());
    return !ended_;
}

void GRunLengthEncode::Restart()
{
    input_.clear();
    ended_ = false;
}
