/*
 * Sorts the words of a command into positional words and key=value pairs, and moves bytes between
 * standard streams and the commands. The Take methods share one position and use up the words in
 * order, so the order of calls is the order on the command line. Pairs are looked up by key and do
 * not move that position. Missing words and malformed numbers raise GProbeException.
 */
#include "pdf/probe/command.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <iostream>
#include <iterator>

GProbeArguments::GProbeArguments(std::span<const std::string> words, std::string password) : password_(std::move(password))
{
    for (const std::string &word : words) {
        const std::size_t equals = word.find('=');
        // "face=1" becomes a pair, but "/tmp/a=b" stays a word because it starts with a slash. A
        // repeated key keeps its last value.
        if (equals != word.npos && word[0] != '/')
            values_[word.substr(0, equals)] = word.substr(equals + 1);
        else
            words_.push_back(word);
    }
}

const std::string &GProbeArguments::Take(const char *name)
{
    if (IsEmpty())
        throw GProbeException(std::string(name) + " is missing");
    return words_[next_++];
}

std::string GProbeArguments::TakeOr(const std::string &standard)
{
    return IsEmpty() ? standard : words_[next_++];
}

template<class Number>
static Number toNumber(const std::string &text)
{
    Number number = 0;
    // The whole text must be used up, so "12x" fails. Empty text needs its own test, since there
    // the end is reached at once.
    if (std::from_chars(text.data(), text.data() + text.size(), number).ptr != text.data() + text.size() || text.empty())
        throw GProbeException("\"" + text + "\" is no number");
    return number;
}

int GProbeArguments::TakeNumber(const char *name)
{
    return toNumber<int>(Take(name));
}

double GProbeArguments::TakeReal(const char *name)
{
    return toNumber<double>(Take(name));
}

GRect GProbeArguments::TakeRect()
{
    // Braces evaluate from left to right, which keeps the four words in order.
    return {TakeReal("X0"), TakeReal("Y0"), TakeReal("X1"), TakeReal("Y1")};
}

GPathName GProbeArguments::TakePath(const char *name)
{
    return GPathName(std::filesystem::absolute(Take(name)).native());
}

std::string GProbeArguments::GetValue(const std::string &key, const std::string &standard) const
{
    const auto value = values_.find(key);
    return value != values_.end() ? value->second : standard;
}

int GProbeArguments::GetNumber(const std::string &key, int standard) const
{
    return Has(key) ? toNumber<int>(GetValue(key)) : standard;
}

std::string ReadInput()
{
    return std::string(std::istreambuf_iterator<char>(std::cin), {});
}

void Print(GInStream &source)
{
    constexpr std::size_t pieceSize = 1 << 20;
    std::string piece(pieceSize, '\0');
    // A full piece asks for another read; the first short one, possibly of zero bytes, ends the
    // loop.
    for (std::size_t count = piece.size(); count == piece.size();) {
        count = source.Read(piece);
        std::cout.write(piece.data(), static_cast<std::streamsize>(count));
    }
}
