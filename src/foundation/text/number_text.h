#pragma once

#include <string>

// Numbers as files need them, whatever the locale. Infinity and NaN are written as 0.
namespace GNumberText {
// Returns the shortest text without exponent that reads back as the same value. Objects in PDF files use it.
std::string Shortest(double value);

// Returns five decimals from 0.1 on and six truncated digits below. Contents and fonts use it.
std::string DoubleToText(double value);

// Formats like "%g", without padding in the exponent.
std::string ToTextG(double value);

std::string ToRoman(int number);
std::string ToRomanLower(int number);
} // namespace GNumberText
