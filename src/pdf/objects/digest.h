#pragma once

#include <string>
#include <string_view>

inline constexpr std::size_t MD5Size = 16;

// Returns the bytes of the digest.
std::string MD5(std::string_view bytes);

// Returns the digest of 256, 384 or 512 bits.
std::string SHA2(std::string_view bytes, int bits);

// AES with CBC over whole blocks, neither padded nor led by its vector.
std::string EncryptBlocks(std::string_view blocks, std::string_view key, std::string_view vector);
std::string DecryptBlocks(std::string_view blocks, std::string_view key, std::string_view vector);
