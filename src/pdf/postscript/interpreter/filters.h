#pragma once

#include "pdf/postscript/interpreter/file.h"

// The filters of the language. Unlike the streams of the foundation library they take no more from their source than
// they decode, because the program text goes on right behind the data.

struct PSFilterParameters
{
    // For SubFileDecode.
    std::int32_t endCount = 0;
    PSObject endText;

    // For RunLengthEncode.
    std::int32_t recordSize = 0;
};

struct PSFilterKind
{
    std::string_view name;
    PSAccess access;

    // The caller links the new file to its source or target.
    PSFile &(*make)(PSMachine &machine, const PSFilterParameters &parameters);
};

std::span<const PSFilterKind> GetDecodeFilters();
std::span<const PSFilterKind> GetEncodeFilters();

// Appends the two lower-case digits of a byte.
void AppendHexDigits(char byte, std::string &out);

// The outcome of decoding one unit of text.
enum class PSDecoded { More, End, SourceEnded, BadCharacter };

// These two append one byte or one group of four. The scanner uses them for string literals.
PSDecoded DecodeHexByte(PSFile &source, std::string &out);
PSDecoded DecodeASCII85Group(PSFile &source, std::string &out);
