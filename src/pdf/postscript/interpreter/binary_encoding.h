#pragma once

#include "pdf/postscript/interpreter/file.h"

// The binary encoding of the language, which is read and written only while the object format is not 0.

inline constexpr int kFirstSequenceByte = 128;
inline constexpr int kLastSequenceByte = 131;
inline constexpr int kLastBinaryByte = 158;

constexpr bool StartsBinaryToken(int byte)
{
    return byte >= kFirstSequenceByte && byte <= kLastBinaryByte;
}

constexpr bool StartsBinarySequence(int byte)
{
    return byte >= kFirstSequenceByte && byte <= kLastSequenceByte;
}

// An object sequence is a header, records of this size, and the text of its names and strings.
inline constexpr std::size_t kSequenceRecordSize = 8;

// The low seven bits of a record's first byte.
enum class PSRecordType { Null, Integer, Real, Name, Boolean, String, ImmediateName, Array = 9, Mark };
inline constexpr int kExecutableRecord = 128;

// Reads the rest of a binary token or object sequence. Errors are raised as the scanner raises them.
PSObject ReadBinaryToken(PSMachine &machine, PSFile &source, int first);

// Writes an array as an object sequence in the machine's object format.
std::string WriteBinarySequence(const PSMachine &machine, const PSObject &array, int tag);

// Returns "" for an index that stands for no name.
std::string_view GetSystemName(std::uint32_t index);
