#pragma once

#include "pdf/postscript/interpreter/object.h"

#include <optional>

// Reads an integer, a radix number or a real. Returns nothing when the text is no number, and a null object when it is one
// that a real cannot hold.
std::optional<PSObject> ParseNumber(std::string_view text);

// Writes a number so that it reads back with the same type and value.
std::string WriteNumber(const PSObject &number);
