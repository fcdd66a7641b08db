#pragma once

#include <string>
#include <string_view>

// The XMP library takes a text that has only its default and one other language for a text in one language. Whenever it parses or
// serializes such a text, it gives both items the value of the default. A third item prevents that.

// Adds an empty item in this language to each text that has two, as long as no more than `most` texts have got one.
std::string AddThirdItems(std::string_view packet, std::string_view language, std::size_t most = std::string_view::npos);

// Removes all empty items in this language from a packet that the library has serialized.
std::string RemoveThirdItems(std::string_view packet, std::string_view language);
