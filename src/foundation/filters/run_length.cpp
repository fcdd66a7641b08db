#include "foundation/filters/run_length.h"

#include <algorithm>

static constexpr std::size_t kLongest = 128;

// The first byte of a packet. Below kEndOfData it is one less than the number of bytes that follow as they are. Above it, it is
// kRunBase less the number of times that the next byte is repeated.
static constexpr int kEndOfData = 128;
static constexpr int kRunBase = 257;

bool GRunLengthDecode::Produce(std::string &out)
{
    while (!ended_ && out.size() < kPiece) {
        const int head = NextByte();
        if (head < 0 || head == kEndOfData)
            ended_ = true;
        else if (head < kEndOfData)
            CopyBytes(head + 1, out);
        else if (const int byte = NextByte(); byte >= 0)
            out.append(kRunBase - head, static_cast<char>(byte));
    }
    return !ended_;
}

void GRunLengthDecode::CopyBytes(int count, std::string &out)
{
    for (; count > 0; --count) {
        const int byte = NextByte();
        if (byte < 0)
            return;
        out.push_back(static_cast<char>(byte));
    }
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

// Returns the number of bytes up to the next three equal ones, which are shorter as a run.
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
    // Keeps enough input for a whole packet, so that none ends early at the end of a block.
    while (rest.size() >= (ended_ ? 1 : 2 * kLongest)) {
        const std::size_t run = countEqual(rest);
        if (run > 1) {
            out.push_back(static_cast<char>(kRunBase - run));
            out.push_back(rest[0]);
            rest.remove_prefix(run);
        } else {
            const std::size_t count = countLiteral(rest);
            out.push_back(static_cast<char>(count - 1));
            out += rest.substr(0, count);
            rest.remove_prefix(count);
        }
    }
    if (ended_)
        out.push_back(static_cast<char>(kEndOfData));
    input_.erase(0, input_.size() - rest.size());
    return !ended_;
}

void GRunLengthEncode::Restart()
{
    input_.clear();
    ended_ = false;
}
