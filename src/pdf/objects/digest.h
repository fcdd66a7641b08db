#pragma once

#include <string>
#include <string_view>

std::string MD5(std::string_view bytes);            // 16 bytes
std::string SHA2(std::string_view bytes, int bits); // 256, 384 or 512

// AES with CBC over whole blocks, neither padded nor led by its vector.
std::string EncryptBlocks(std::string_view blocks, std::string_view key, std::string_view vector);
std::string DecryptBlocks(std::string_view blocks, std::string_view key, std::string_view vector);
