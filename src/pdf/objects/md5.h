#pragma once

#include <string>
#include <string_view>

std::string MD5(std::string_view bytes); // 16 bytes
