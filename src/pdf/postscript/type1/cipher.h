#pragma once

#include <cstdint>
#include <string>
#include <string_view>

inline constexpr std::uint16_t kEexecKey = 55665;
inline constexpr std::uint16_t kCharstringKey = 4330;

// The number of bytes without meaning in front of an eexec section, and by default in front of a charstring.
inline constexpr int kCipherLeadBytes = 4;

// The stream cipher of Type 1 fonts.
class Type1Cipher
{
public:
    explicit Type1Cipher(std::uint16_t key) : state_(key) {}

    char Encrypt(char plain)
    {
        const char cipher = static_cast<char>(plain ^ (state_ >> 8));
        Advance(cipher);
        return cipher;
    }

    char Decrypt(char cipher)
    {
        const char plain = static_cast<char>(cipher ^ (state_ >> 8));
        Advance(cipher);
        return plain;
    }

private:
    static constexpr unsigned kMultiplier = 52845;
    static constexpr unsigned kAddend = 22719;

    void Advance(char cipher)
    {
        state_ = static_cast<std::uint16_t>((static_cast<std::uint8_t>(cipher) + state_) * kMultiplier + kAddend);
    }

    std::uint16_t state_;
};

// These two neither add nor drop lead bytes.
std::string Type1Encrypt(std::string_view plain, std::uint16_t key);
std::string Type1Decrypt(std::string_view bytes, std::uint16_t key);

// Returns the instructions of a stored charstring. A negative lenIV says that it is not encrypted.
std::string DecryptCharstring(std::string_view stored, int lenIV);

// True for the white space that may stand between "eexec" and its data.
constexpr bool IsEexecSpace(int byte)
{
    return byte == ' ' || byte == '\t' || byte == '\r' || byte == '\n';
}

// True when an eexec section that begins with these bytes is written in hexadecimal.
bool IsHexadecimalEexec(std::string_view start);
