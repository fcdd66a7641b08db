#pragma once

#include <string_view>

// The XMP library compares each property with all of its siblings, so a million of them would take hours. Items of lists are not
// compared; each may have as many properties as the packet.
bool HasTooManyProperties(std::string_view packet);
