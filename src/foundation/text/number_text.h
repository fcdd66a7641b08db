#pragma once

#include <string>

// Numbers as files want them, whatever the locale. What is no number is written as 0.
namespace GNumberText {
std::string Shortest(double value);     // objects in PDF files: reads back the same, no exponent
std::string DoubleToText(double value); // contents and fonts: five decimals from 0.1 on, six cut digits below
std::string ToTextG(double value);      // "%g", exponent without padding
std::string ToRoman(int number);
std::string ToRomanLower(int number);
} // namespace GNumberText
