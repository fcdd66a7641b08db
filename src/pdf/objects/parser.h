#pragma once

#include "pdf/objects/value.h"

#include <map>

// Reads objects from their text, one after the other; nothing behind the one asked for is read. What it gives belongs to
// no document yet. Broken syntax throws ParserError, with the position at the fault.
class GAParser
{
public:
    explicit GAParser(std::string_view text, std::uint64_t position = 0) : text_(text), position_(position) {}

    // Reads "12 0 obj". Anything else is left unread.
    std::optional<GAObjectID> TakeHeader();

    GAObject ParseObject();
    bool TakeKeyword(std::string_view word);

    // Reads digits that white space follows. Anything else gives nothing.
    std::optional<std::uint64_t> TakeTableNumber();

    // Reads "stream" and its line end, so that the position is at the first byte of the data.
    bool TakeStreamStart();

    std::uint64_t GetPosition() const { return position_; }

private:
    void SkipSpace();
    int Peek(std::uint64_t ahead = 0) const;
    template<class Number>
    bool TakeDigits(Number &value);
    GAObject ParseNumberOrReference();
    GAObject ParseNumber();
    GAObject ParseWord();
    GNameAtom ParseName();
    GAObject ParseString();
    GAObject ParseHexString();
    GAObject ParseArray();
    GAObject ParseDict();
    void AppendEscaped(std::string &bytes);
    [[noreturn]] static void Fail();

    std::string_view text_;
    std::uint64_t position_;
    int depth_ = 0;
};

// Where a stream's data end that begin at start: behind Length bytes when "endstream" follows there, else before the next
// "endstream" or "endobj", else with the file. Remembers where it has looked, so that no file is searched over and over.
class GAStreamMeasurer
{
public:
    explicit GAStreamMeasurer(std::string_view file) : file_(file) {}
    std::uint64_t FindEnd(std::uint64_t start, std::optional<std::int64_t> length);

    // Returns the end of the data when "endstream" follows after that length.
    std::optional<std::uint64_t> FindExactEnd(std::uint64_t start, std::int64_t length) const;

private:
    std::uint64_t FindEndWord(std::uint64_t start);

    std::string_view file_;

    // Searched ranges (from, to): no end word begins inside, and one begins at "to".
    std::map<std::uint64_t, std::uint64_t> gaps_;
};

enum class GACharClass : std::uint8_t { Regular, Space, Delimiter };
GACharClass ClassOf(char character) noexcept;
