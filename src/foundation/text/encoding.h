#pragma once

#include <string>
#include <string_view>

// Standard, MacExpert, Symbol and ZapfDingbats are only known to glyph_names.h.
enum class GEncoding {
    ASCII,
    UTF8,
    UTF16,
    PDFDoc,
    WinAnsi,
    MacRoman,
    ShiftJIS,
    System,
    Standard,
    MacExpert,
    Symbol,
    ZapfDingbats
};

// Replaced: some characters became "@" or U+FFFD. Failed: the bytes cannot be in that encoding; the result is empty.
enum class GConversion { Exact = 1, Replaced = 2, Failed = 4 };

// Text is UTF-8. UTF-16 is read by its byte order mark, without one as high byte first, and written without a mark as
// high byte first. System is UTF-8 where the bytes are valid, else code page 1252.
GConversion ToText(std::string_view bytes, GEncoding from, std::string &text);
GConversion FromText(std::string_view text, GEncoding to, std::string &bytes);

// Text strings of PDF files. With a byte order mark they are UTF-16, whose language escapes are dropped.
std::string DecodePDFText(std::string_view bytes);
std::string EncodePDFText(std::string_view text);

// One character of UTF-8, taken from the front. A byte that begins none gives U+FFFD; surrogates written one by one are joined.
char32_t TakeCharacter(std::string_view &text);
void AppendCharacter(std::string &text, char32_t character);
bool IsValidUTF8(std::string_view text);
