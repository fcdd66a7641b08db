#pragma once

// The six bytes that separate tokens in PDF files.
constexpr bool isWhiteSpace(int byte)
{
    return byte == ' ' || byte == '\n' || byte == '\r' || byte == '\t' || byte == '\f' || byte == '\0';
}
