#pragma once

#include <string_view>

// Takes the bytes through one reader and everything that can follow it.
void feedReader(std::string_view reader, std::string_view bytes);
