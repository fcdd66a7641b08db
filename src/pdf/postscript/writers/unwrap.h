#pragma once

#include <string>
#include <string_view>

// True when the font begins with the header of a PFB segment.
bool IsPFB(std::string_view font);

// Returns a Type 1 program without PFB segments and with a binary eexec section: clear text, a blank, the encrypted bytes,
// the trailer. A hexadecimal section stays as it is when its bytes would not be recognised as binary.
std::string UnwrapType1(std::string_view font);

// Takes digits from the front, up to that many bytes or the first character that is neither a digit nor white space.
std::string TakeHexBytes(std::string_view &text, std::size_t most);
