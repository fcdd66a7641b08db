#pragma once

#include "pdf/postscript/charstrings/reference_data.h"
#include "pdf/postscript/interpreter/interpreter.h"

#include <array>
#include <map>
#include <optional>

// What a Type 1 font program defines, found by running it in an interpreter of its own. It belongs to one thread at a
// time. Failures are GFException.
class GFType1Font : public Type1FontReferenceData
{
public:
    enum class Dict { Font, FontInfo, Private };

    // A Real or Reals may be given as integers. Integers are truncated; a single Integer must be one.
    enum class Form { Text, Name, Integer, Real, Boolean, Integers, Reals };

    // The program has no PFB segments.
    explicit GFType1Font(std::string_view program);

    // Returns the value as font programs write it, without brackets or parentheses. "" when it is missing or of another type.
    std::string GetEntry(Dict dict, std::string_view key, Form form) const;

    // Returns the value of OtherSubrs or Erode as it stood in the program, or "".
    std::string GetSourceText(std::string_view key) const { return interpreter_.GetCapturedText(key); }

    std::array<double, 4> GetFontBBox() const;
    std::string GetFontMatrixText() const;
    bool HasStandardEncoding() const { return interpreter_.IsStandardEncoding(encoding_); }

    // Returns the glyph names by code, with "" where the encoding holds something else.
    std::vector<std::string_view> GetEncoding() const;

    // Returns the names by glyph number: in the order of their definition, but with .notdef swapped to the front.
    std::vector<std::string_view> GetGlyphNames() const;

    // These two return a glyph as the font holds it, encrypted and with its lead bytes, and as plain instructions.
    // They throw when the font has no such glyph.
    std::string_view GetStoredCharString(std::string_view glyph) const;
    std::string_view GetCharString(std::string_view glyph) const { return Decrypt(GetStoredCharString(glyph)); }

    // The elements of Subrs. Those that are strings hold a subroutine as it is stored.
    std::span<const PSObject> GetSubrs() const { return subrs_; }

    // Returns the number of lead bytes, or -1 when charstrings are not encrypted.
    int GetLenIV() const { return lenIV_; }

    CharstringRef GetLocalSubr(int number) const override;
    CharstringRef GetGlobalSubr(int number) const override;
    CharstringRef GetStandardGlyph(int code) const override;

private:
    void RunProgram(std::string_view program);
    std::optional<PSObject> FindPart(const PSObject &dict, const std::string &key, PSType type) const;
    PSObject GetPart(const std::string &key, PSType type) const;
    void CheckCharstringSizes() const;
    std::string_view Decrypt(std::string_view stored) const;
    const PSObject *Find(Dict dict, std::string_view key) const;
    const PSObject &GetNumberArray(std::string_view key, std::size_t fewest, std::string_view detail) const;

    PSInterpreter interpreter_;
    PSObject font_;
    PSObject fontInfo_;
    PSObject private_;
    PSObject encoding_;
    PSObject charStrings_;
    int lenIV_ = 0;
    std::span<const PSObject> subrs_;

    // The charstrings that have been asked for, by the address and length of their stored bytes.
    mutable std::map<std::pair<const char *, std::size_t>, std::string> decrypted_;
};

// Returns the name of a code from 0 to 255 in StandardEncoding, or ".notdef".
std::string_view GetStandardGlyphName(int code);
