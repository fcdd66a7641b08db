/*
 * Encrypts and decrypts with a 16-bit state whose high byte masks the next byte; the cipher byte,
 * in both directions, then advances the state. The string functions copy their input and run a
 * fresh Type1Cipher over the copy. Decryption takes groups of eight bytes in vector form and the
 * rest one by one, with the same result.
 */
#include "pdf/postscript/type1/cipher.h"

#include "foundation/filters/hex.h"

#include <algorithm>
#include <cstring>

static constexpr unsigned kCipherMultiplier = 52845;
static constexpr unsigned kCipherAddend = 22719;

// The next state is the last one times the multiplier, plus this. Only the low 16 bits of either count.
static unsigned contributionOf(char cipher)
{
    return static_cast<std::uint8_t>(cipher) * kCipherMultiplier + kCipherAddend;
}

void Type1Cipher::Encrypt(std::span<char> bytes)
{
    unsigned state = state_;
    for (char &byte : bytes) {
        // The state can carry more than 16 bits here. The cast keeps its bits 8 to 15, and higher
        // bits do not flow down in a product or sum.
        byte = static_cast<char>(byte ^ state >> 8);
        state = state * kCipherMultiplier + contributionOf(byte);
    }
    state_ = static_cast<std::uint16_t>(state);
}

// Decrypts eight bytes at once, which matters because a whole font passes through here. All contributions are known in advance,
// so three rounds that each double the reach add them up for all eight states.
static unsigned decryptEightBytes(char *bytes, unsigned state)
{
    using Bytes = std::uint8_t __attribute__((vector_size(8)));
    using Words = std::uint16_t __attribute__((vector_size(16)));
    static constexpr auto power = [](int exponent) {
        unsigned result = 1;
        while (exponent-- > 0)
            result *= kCipherMultiplier;
        return static_cast<std::uint16_t>(result);
    };
    static constexpr Words kPowers = {power(1), power(2), power(3), power(4), power(5), power(6), power(7), power(8)};
    static constexpr Words kZeros = {};

    Bytes cipher;
    std::memcpy(&cipher, bytes, sizeof cipher);
    Words after = __builtin_convertvector(cipher, Words) * kPowers[0] + static_cast<std::uint16_t>(kCipherAddend);
    // The rounds add what stands 1, 2 and then 4 lanes back, times that power of the multiplier,
    // so lane 7 sums 2, 4 and then 8 contributions. Indices from 8 up pick zeros for lanes with
    // nothing that far back.
    after += __builtin_shufflevector(after, kZeros, 15, 0, 1, 2, 3, 4, 5, 6) * kPowers[0];
    after += __builtin_shufflevector(after, kZeros, 14, 15, 0, 1, 2, 3, 4, 5) * kPowers[1];
    after += __builtin_shufflevector(after, kZeros, 12, 13, 14, 15, 0, 1, 2, 3) * kPowers[3];
    // Taken before the incoming state is added to the lanes, or that state would count twice.
    const unsigned next = state * kPowers[7] + after[7];
    after += kPowers * static_cast<std::uint16_t>(state);
    // A byte is masked by the state in front of it, so the states move up one lane and the
    // incoming one fills lane 0.
    Words before = __builtin_shufflevector(after, kZeros, 15, 0, 1, 2, 3, 4, 5, 6);
    before[0] = static_cast<std::uint16_t>(state);
    const Bytes plain = cipher ^ __builtin_convertvector(before >> 8, Bytes);
    std::memcpy(bytes, &plain, sizeof plain);
    return next;
}

void Type1Cipher::Decrypt(std::span<char> bytes)
{
    unsigned state = state_;
    for (; bytes.size() >= 8; bytes = bytes.subspan(8))
        state = decryptEightBytes(bytes.data(), state);
    for (char &byte : bytes) {
        // The state runs on cipher bytes, so this has to be worked out before the byte is
        // overwritten.
        const unsigned contribution = contributionOf(byte);
        byte = static_cast<char>(byte ^ state >> 8);
        state = state * kCipherMultiplier + contribution;
    }
    state_ = static_cast<std::uint16_t>(state);
}

std::string Type1Encrypt(std::string_view plain, std::uint16_t key)
{
    std::string bytes(plain);
    Type1Cipher(key).Encrypt(bytes);
    return bytes;
}

std::string Type1Decrypt(std::string_view bytes, std::uint16_t key)
{
    std::string plain(bytes);
    Type1Cipher(key).Decrypt(plain);
    return plain;
}

std::string DecryptCharstring(std::string_view stored, int lenIV)
{
    if (lenIV < 0)
        return std::string(stored);
    std::string plain = Type1Decrypt(stored, kCharstringKey);
    // A charstring shorter than its lead bytes becomes empty.
    plain.erase(0, lenIV);
    return plain;
}

bool IsHexadecimalEexec(std::string_view start)
{
    return start.size() >= kCipherLeadBytes &&
           std::ranges::all_of(start.substr(0, kCipherLeadBytes), [](char byte) { return HexDigitValue(byte) >= 0; });
}
