#pragma once

#include <array>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Facet {

// The entries of a dictionary, with their values as text.
class Definitions
{
public:
    // Returns "" when there is no such entry.
    std::string_view Get(std::string_view key) const;

    void Set(std::string_view key, std::string value) { values_[std::string(key)] = std::move(value); }
    void Remove(std::string_view key) { values_.erase(std::string(key)); }
    std::size_t GetCount() const { return values_.size(); }
    std::vector<std::string> GetKeys() const;

private:
    std::map<std::string, std::string, std::less<>> values_;
};

// The three dictionaries of a font. A Multiple Master font has them twice; those under Blend hold the values of all masters.
struct FontDictionaries
{
    Definitions font;
    Definitions fontInfo;
    Definitions privateDict;
};

struct Glyph
{
    std::string name;
    std::string charstring;
};

// A Type 1 font as its text defines it. The program is not run, because Multiple Master programs call on operators that only
// a printer has. Charstrings are plain.
struct Type1Font
{
    // Reads a program without PFB segments, and skips what it does not understand. One that is cut off throws GFException.
    static Type1Font Read(std::string_view program);

    // Writes a plain Type 1 program with a binary eexec section, of the entries that such a font needs.
    std::string Write() const;

    // Returns "" when the font has none.
    std::string_view GetName() const;

    FontDictionaries dicts;
    FontDictionaries blend;

    // The glyph names by code, with "" for none. No value stands for StandardEncoding.
    std::optional<std::array<std::string, 256>> encoding;

    std::vector<std::optional<std::string>> subrs;
    std::vector<Glyph> glyphs;
};

} // namespace Facet
