/*
 * Hashes 64-bit values and byte strings by multiplying to 128 bits and folding the halves
 * together. Byte strings run through two lanes, eight bytes each per round, that are joined at the
 * end.
 */
#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>

inline std::uint64_t MixHash(std::uint64_t hash, std::uint64_t value)
{
    const auto product = static_cast<unsigned __int128>(hash ^ 0x9e3779b97f4a7c15) * (value ^ 0xd6e8feb86659fd93);
    return static_cast<std::uint64_t>(product) ^ static_cast<std::uint64_t>(product >> 64);
}

// A fast hash, not a cryptographic one. Large fonts and images are hashed whole.
inline std::uint64_t HashBytes(std::string_view bytes)
{
    // Starting from the length lets inputs that differ only in trailing zero bytes hash
    // differently, since the rest is padded with zeros.
    std::uint64_t first = bytes.size();
    std::uint64_t second = 0x2545f4914f6cdd1d;
    while (bytes.size() >= 16) {
        std::uint64_t words[2];
        std::memcpy(words, bytes.data(), 16);
        first = MixHash(first, words[0]);
        second = MixHash(second, words[1]);
        bytes.remove_prefix(16);
    }
    std::uint64_t rest[2] = {};
    std::memcpy(rest, bytes.data(), bytes.size());
    return MixHash(MixHash(first, rest[0]), MixHash(second, rest[1]));
}
