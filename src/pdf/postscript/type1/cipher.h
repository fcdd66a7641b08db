#pragma once

#include <cstdint>
#include <span>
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

    // These two work in place, and go on where the last call has stopped.
    void Encrypt(std::span<char> bytes);
    void Decrypt(std::span<char> bytes);

private:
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
