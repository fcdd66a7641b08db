#include "pdf/postscript/type1/cipher.h"

#include "foundation/filters/hex.h"

#include <algorithm>

std::string Type1Encrypt(std::string_view plain, std::uint16_t key)
{
    Type1Cipher cipher(key);
    std::string bytes(plain);
    for (char &byte : bytes)
        byte = cipher.Encrypt(byte);
    return bytes;
}

std::string Type1Decrypt(std::string_view bytes, std::uint16_t key)
{
    Type1Cipher cipher(key);
    std::string plain(bytes);
    for (char &byte : plain)
        byte = cipher.Decrypt(byte);
    return plain;
}

std::string DecryptCharstring(std::string_view stored, int lenIV)
{
    if (lenIV < 0)
        return std::string(stored);
    return Type1Decrypt(stored, kCharstringKey).erase(0, lenIV);
}

bool IsHexadecimalEexec(std::string_view start)
{
    return start.size() >= kCipherLeadBytes &&
           std::ranges::all_of(start.substr(0, kCipherLeadBytes), [](char byte) { return HexDigitValue(byte) >= 0; });
}
