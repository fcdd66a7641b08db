#pragma once

#include "pdf/postscript/charstrings/calculator.h"

#include <map>

// The building blocks of the Compact Font Format. What lies outside the data throws GFError::InvalidCompactFont.

// A list of byte strings. It is a view into the font's data.
class CFFIndex
{
public:
    CFFIndex() = default;
    CFFIndex(std::string_view data, std::int64_t position);

    int GetCount() const { return count_; }
    std::string_view GetItem(int index) const;

    // Returns the position of the first byte behind the INDEX.
    std::int64_t GetEnd() const { return end_; }

private:
    std::uint32_t GetOffset(int index) const;

    int count_ = 0;
    int offsetSize_ = 1;
    std::string_view offsets_;
    std::string_view items_;
    std::int64_t end_ = 0;
};

// The operators of Top, Font and Private DICTs. One written as the bytes 12 x has the value 0xc00 + x.
enum class CFFKey {
    Version = 0,
    Notice,
    FullName,
    FamilyName,
    Weight,
    FontBBox,
    BlueValues,
    OtherBlues,
    FamilyBlues,
    FamilyOtherBlues,
    StdHW,
    StdVW,
    Escape,
    UniqueID,
    XUID,
    Charset,
    Encoding,
    CharStrings,
    Private,
    Subrs,
    DefaultWidthX,
    NominalWidthX,

    Copyright = 0xc00,
    IsFixedPitch,
    ItalicAngle,
    UnderlinePosition,
    UnderlineThickness,
    PaintType,
    CharstringType,
    FontMatrix,
    StrokeWidth,
    BlueScale,
    BlueShift,
    BlueFuzz,
    StemSnapH,
    StemSnapV,
    ForceBold,
    ForceBoldThreshold,
    LenIV,
    LanguageGroup,
    ExpansionFactor,
    InitialRandomSeed,
    SyntheticBase,
    PostScript,
    BaseFontName,
    BaseFontBlend,
    MultipleMaster,
    BlendAxisTypes = 0xc1a,
    ROS = 0xc1e,
    CIDFontVersion,
    CIDFontRevision,
    CIDFontType,
    CIDCount,
    UIDBase,
    FDArray,
    FDSelect,
    FontName,
    Chameleon,
};

// The first bytes of the operands that DICTs write in their own way.
enum CFFOperandByte { kCFFShortInteger = 28, kCFFLongInteger = 29, kCFFReal = 30, kCFFProgram = 31 };

// The characters of a real by their nibble. "e" stands for the exponent with its minus, "?" for nothing.
inline constexpr std::string_view kCFFRealCharacters = "0123456789.Ee?-";
inline constexpr int kCFFRealEnd = 0xf;

// The operands of a DICT by their operator. An entry that is there has at least the operands that its operator needs.
class CFFDict
{
public:
    CFFDict() = default;

    // Type 2 programs among the operands are run, at the budget's cost.
    CFFDict(std::string_view bytes, CharstringBudget &budget);

    bool Has(CFFKey key) const { return entries_.contains(key); }

    // Empty when the entry is missing.
    std::span<const double> GetOperands(CFFKey key) const;

    double Get(CFFKey key, double missing) const { return Has(key) ? GetOperands(key)[0] : missing; }
    std::int32_t GetInteger(CFFKey key, std::int32_t missing) const;

    // Adds up a list in which each number is the difference to the one before it.
    std::vector<double> GetDeltaArray(CFFKey key) const;

private:
    std::map<CFFKey, std::vector<double>> entries_;
};

// Returns one of the strings that every font knows without holding them, or "" for a greater id.
std::string_view GetCFFStandardString(int id);
inline constexpr int kCFFStandardStringCount = 391;

// Charsets and encodings up to these numbers are predefined; greater numbers are offsets.
inline constexpr int kLastPredefinedCharset = 2;
inline constexpr int kLastPredefinedEncoding = 1;

// Returns the string ids of a predefined charset by glyph.
std::vector<std::uint16_t> GetPredefinedCharset(int charset);
