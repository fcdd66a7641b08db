#pragma once

#include "foundation/files/bytes.h"
#include "pdf/postscript/charstrings/cff_structures.h"
#include "pdf/postscript/charstrings/reference_data.h"

#include <memory>

// One font of CFF data. Copies share it, and it never changes. Every offset is checked; failures are GFException.
class GFType1CompactFont
{
public:
    // What a group of glyphs shares. A font that is not CID-keyed has one, whose DICT is the Top DICT.
    struct FontDict
    {
        CFFDict dict;
        CFFDict privateDict;
        CFFIndex localSubrs;
    };

    // Without a name it takes the first font.
    explicit GFType1CompactFont(GBytes data, std::string_view fontName = {});

    std::string_view GetData() const;
    std::string_view GetName() const;
    const CFFDict &GetTopDict() const;
    const CFFIndex &GetStrings() const;
    const CFFIndex &GetGlobalSubrs() const;
    const CFFIndex &GetCharStrings() const;
    const std::vector<FontDict> &GetFontDicts() const;

    // These two return the bytes of a table that the font holds itself, and "" for a predefined one.
    std::string_view GetCustomCharset() const;
    std::string_view GetCustomEncoding() const;

    bool IsCIDKeyed() const { return GetTopDict().Has(CFFKey::ROS); }
    bool IsMultipleMaster() const;
    int GetGlyphCount() const { return GetCharStrings().GetCount(); }

    // Returns "" when the glyph has none, as all glyphs of a CID-keyed font.
    std::string_view GetGlyphName(int glyph) const;

    std::string_view GetCharString(int glyph) const { return GetCharStrings().GetItem(glyph); }
    int FDIndexForGlyph(int glyph) const;

    // Returns what the charstring of this glyph runs with.
    const Type1FontReferenceData &GetReferenceData(int glyph) const;

private:
    struct Imp;
    std::shared_ptr<const Imp> imp_;
};
