/*
 * Opens a font program, answers questions about its glyphs and writes a smaller program for
 * embedding. The constructor first replaces a Multiple Master font by an instance, then opens the
 * data with FreeType and records its kind. CreateEmbeddableProgram later picks the writer by that
 * kind. The two functions at the end work on font names alone.
 */
#include "pdf/fonts/font.h"

#include "pdf/fonts/face.h"
#include "pdf/postscript/errors.h"
#include "pdf/postscript/multiplemaster/blend_font.h"
#include "pdf/postscript/writers/cff_writer.h"
#include "pdf/postscript/writers/truetype_writer.h"
#include "pdf/postscript/writers/type1_writer.h"
#include "pdf/postscript/writers/unwrap.h"

#include <ft2build.h>

#include <freetype/freetype.h>
#include <freetype/ftfntfmt.h>

#include <algorithm>

struct GFFont::Imp
{
    // For a Multiple Master font these are the data and the face of its instance.
    GBytes data;
    GFFace face;
    int index;
    GFFontKind kind;
};

static GFFontKind kindOfFace(const GFFace &face)
{
    static constexpr std::pair<std::string_view, GFFontKind> kKinds[] = {{"Type 1", GFFontKind::Type1},
                                                                         {"CFF", GFFontKind::CFF},
                                                                         {"TrueType", GFFontKind::TrueType},
                                                                         {"CID Type 1", GFFontKind::CIDType1}};
    // FreeType also reads formats that are not in this table, such as PCF and Type 42. They end in
    // the exception below.
    for (const auto &[format, kind] : kKinds)
        if (format == FT_Get_Font_Format(face.Get()))
            return kind;
    throw GFException(GFError::FormatNotSupported);
}

// Returns nothing for any font that is not a Multiple Master font. FreeType is not asked, because it refuses those whose
// masters are not the corners of their design space.
static std::optional<GBytes> instantiate(const GBytes &data, const GFDesign &design)
{
    if (!IsPFB(data.View()) && !data.View().starts_with("%!"))
        return {};
    const std::string program = UnwrapType1(data.View());
    if (!IsMultipleMaster(program))
        return {};
    if (std::optional<std::string> instance = CreateMMInstance(program, design))
        return GBytes(std::move(*instance));
    // Returning nothing would mean that this is no Multiple Master font, and the constructor would
    // go on with the original data.
    throw GFException(GFError::FormatNotSupported);
}

int GFFont::CountFaces(const GBytes &data)
{
    return static_cast<int>(GFFace(data, -1)->num_faces);
}

GFFont::GFFont(GBytes data, int face, const GFDesign &design)
{
    // Face 0 skips the count, because counting opens the data with FreeType, which may refuse a
    // Multiple Master font that has not been instantiated yet.
    if (face < 0 || (face > 0 && face >= CountFaces(data)))
        throw GFException(GFError::FontNotFound);
    const std::optional<GBytes> instance = instantiate(data, design);
    if (instance)
        data = *instance;
    const GFFace opened(data, face);
    // FreeType picks a map only when it finds one for Unicode.
    if (!opened->charmap && opened->num_charmaps > 0)
        FT_Set_Charmap(opened.Get(), opened->charmaps[0]);
    // The instance hides that it came from a Multiple Master font, so the kind is taken from
    // `instance` and not from the opened face.
    imp_ = std::make_shared<Imp>(Imp{data, opened, face, instance ? GFFontKind::MultipleMaster : kindOfFace(opened)});
}

GFFontKind GFFont::GetKind() const
{
    return imp_->kind;
}

std::string GFFont::GetName() const
{
    const char *name = FT_Get_Postscript_Name(imp_->face.Get());
    return name ? name : "";
}

int GFFont::GetGlyphCount() const
{
    return static_cast<int>(imp_->face->num_glyphs);
}

bool GFFont::HasGlyphFor(char32_t character) const
{
    // Symbol fonts for Windows keep their codes in this private range.
    static constexpr char32_t kSymbolRange = 0xf000;
    const GFFace &face = imp_->face;
    if (FT_Get_Char_Index(face.Get(), character) != 0)
        return true;
    // A character up to 255 gets a second try in a symbol map: 'A', 0x41, is looked up as 0xF041.
    return face->charmap && face->charmap->encoding == FT_ENCODING_MS_SYMBOL && character <= UINT8_MAX &&
           FT_Get_Char_Index(face.Get(), kSymbolRange + character) != 0;
}

int GFFont::GetGlyph(std::string_view name) const
{
    // An unknown name gives -1, while ".notdef" gives 0 if glyph 0 bears that name. Empty names
    // are turned away explicitly, because GetGlyphName returns an empty text for a font without
    // glyph names and the two would match.
    const FT_UInt glyph = FT_Get_Name_Index(imp_->face.Get(), std::string(name).c_str());
    // FreeType answers 0 both for the first glyph and for none.
    if (glyph == 0 && (name.empty() || GetGlyphName(0) != name))
        return -1;
    return static_cast<int>(glyph);
}

std::string GFFont::GetGlyphName(int glyph) const
{
    // FreeType cuts longer names to fit and ends them with a null character.
    char name[256];
    if (glyph < 0 || FT_Get_Glyph_Name(imp_->face.Get(), glyph, name, sizeof name) != 0)
        return {};
    return name;
}

std::string GFFont::CreateEmbeddableProgram(std::span<const int> glyphs, std::string_view newName, bool keepCmapAndPost) const
{
    const GBytes &data = imp_->data;
    if (imp_->kind == GFFontKind::CIDType1)
        throw GFException(GFError::CIDKeyedType1);
    if (imp_->kind == GFFontKind::TrueType)
        return GFTTStripper::Subset(TTTableDirectory(data, imp_->index), glyphs, keepCmapAndPost);
    // A CFF font inside an OpenType file is reduced to its CFF table, so the result is bare CFF
    // without the surrounding tables.
    if (imp_->kind == GFFontKind::CFF && FT_IS_SFNT(imp_->face.Get()))
        return GFCFFWriter::WriteFont(GetCFFTable(data, imp_->index), glyphs, {}, newName);
    // A bare CFF file can hold several fonts, so for a face other than the first its PostScript
    // name is passed along.
    if (imp_->kind == GFFontKind::CFF)
        return GFCFFWriter::WriteFont(data, glyphs, imp_->index == 0 ? "" : GetName(), newName);

    // Type 1 and Multiple Master fonts come here. Type 1 programs store their glyphs by name, so
    // the numbers are translated first. Negative numbers, such as the -1 of GetGlyph, are skipped.
    // For a Multiple Master font `data` is already the instance.
    std::vector<std::string> names;
    for (const int glyph : glyphs)
        if (glyph >= 0)
            names.push_back(GetGlyphName(glyph));
    return GFType1Writer::WriteFontProgram(UnwrapType1(data.View()), names, newName);
}

std::string StripSubsetPrefix(std::string_view name)
{
    static constexpr std::size_t kLetters = 6;
    const auto isCapital = [](char letter) { return letter >= 'A' && letter <= 'Z'; };
    // The loop also removes stacked prefixes: "ABCDEF+GHIJKL+Arial" becomes "Arial".
    // "Abcdef+Arial" stays as it is, because all six letters must be capitals.
    while (name.size() > kLetters && name[kLetters] == '+' && std::ranges::all_of(name.substr(0, kLetters), isCapital))
        name.remove_prefix(kLetters + 1);
    return std::string(name);
}

std::vector<std::string> GetBase14AliasNames(std::string_view name)
{
    // Each row starts with the name of a standard font, and its aliases follow. Rows with fewer
    // than four names are filled up with empty ones.
    static constexpr std::array<std::string_view, 4> kAliases[] = {
        {"Courier", "CourierNew", "CourierNewPSMT"},
        {"Courier-Bold", "CourierNew,Bold", "CourierNewPS-BoldMT", "Courier,Bold"},
        {"Courier-Oblique", "CourierNew,Italic", "CourierNewPS-ItalicMT", "Courier,Italic"},
        {"Courier-BoldOblique", "CourierNew,BoldItalic", "CourierNewPS-BoldItalicMT", "Courier,BoldItalic"},
        {"Helvetica", "Arial", "ArialMT"},
        {"Helvetica-Bold", "Arial,Bold", "Arial-BoldMT", "Helvetica,Bold"},
        {"Helvetica-Oblique", "Arial,Italic", "Arial-ItalicMT", "Helvetica,Italic"},
        {"Helvetica-BoldOblique", "Arial,BoldItalic", "Arial-BoldItalicMT", "Helvetica,BoldItalic"},
        {"Times-Roman", "TimesNewRoman", "TimesNewRomanPSMT"},
        {"Times-Bold", "TimesNewRoman,Bold", "TimesNewRomanPS-BoldMT"},
        {"Times-Italic", "TimesNewRoman,Italic", "TimesNewRomanPS-ItalicMT"},
        {"Times-BoldItalic", "TimesNewRoman,BoldItalic", "TimesNewRomanPS-BoldItalicMT"},
        {"Symbol", "SymbolMT"},
        {"ZapfDingbats"},
    };
    for (const auto &names : kAliases) {
        // The search stops at the first filler, so fillers are not returned and an empty name
        // matches no row. "ArialMT" gives Helvetica, Arial and ArialMT, so the result includes the
        // name that was asked for.
        const auto end = std::ranges::find(names, std::string_view());
        if (std::find(names.begin(), end, name) != end)
            return {names.begin(), end};
    }
    return {};
}
