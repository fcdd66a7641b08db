#pragma once

#include "foundation/files/bytes.h"

#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The formats by which fonts are told apart and searched.
enum class GFFontKind { Type1, MultipleMaster, CFF, TrueType, CIDType1 };

// Coordinates in the design space of a Multiple Master font, by axis: Weight, Width, OpticalSize, Style.
using GFDesign = std::map<std::string, int>;

// One face of a font program. Copies share the face, which never changes, and belong to one thread at a time.
// Failures are GFException (pdf/postscript/errors.h).
class GFFont
{
public:
    // Returns the number of faces, which is 1 unless the data are a collection.
    static int CountFaces(const GBytes &data);

    // Opens a face. A Multiple Master font becomes its instance at the design; axes left out keep the font's default.
    explicit GFFont(GBytes data, int face = 0, const GFDesign &design = {});

    GFFontKind GetKind() const;

    // Returns the PostScript name, or "" when the font has none.
    std::string GetName() const;

    int GetGlyphCount() const;

    // Looks the character up in the font's Unicode map, or in its own encoding when it has no such map.
    bool HasGlyphFor(char32_t character) const;

    // Returns the number of the glyph with this name, or -1.
    int GetGlyph(std::string_view name) const;

    // Returns the name of a glyph, or "" when it has none.
    std::string GetGlyphName(int glyph) const;

    // True while another copy of this font exists, which tells a cache that the font is in use.
    bool IsShared() const { return imp_.use_count() > 1; }

    // Returns a program in the font's own format that draws only these glyphs. OpenType fonts give bare CFF data.
    // TrueType fonts keep their name, and lose their cmap and post tables unless these are asked for.
    std::string CreateEmbeddableProgram(std::span<const int> glyphs, std::string_view newName,
                                        bool keepCmapAndPost = false) const;

private:
    struct Imp;
    std::shared_ptr<const Imp> imp_;
};

// Removes "ABCDEF+" from the front, as often as it stands there.
std::string StripSubsetPrefix(std::string_view name);

// Returns the names by which one of the 14 standard fonts goes, its own first. Empty for any other font.
std::vector<std::string> GetBase14AliasNames(std::string_view name);
