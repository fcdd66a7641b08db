/*
 * Reads a compact font (CFF) and hands out its parts: dictionaries, subroutines, charstrings,
 * glyph names and the data that a charstring interpreter needs for each font dictionary. The
 * constructor does nearly all the parsing, in a fixed order: the top dictionary gives the offsets
 * of the rest, and the charset and FDSelect need the number of charstrings. The results stay in
 * one shared Imp, whose views point into the font bytes that it owns. For a glyph, FDIndexForGlyph
 * chooses the font dictionary, and GetReferenceData returns the matching widths, weights and
 * subroutines. Damaged data throws a GFException, in some cases only when the glyph concerned is
 * asked for.
 */
#include "pdf/postscript/charstrings/cff.h"

#include "foundation/text/glyph_names.h"
#include "pdf/postscript/byte_reader.h"
#include "pdf/postscript/rounding.h"

#include <algorithm>

// The operands of MultipleMaster are the number of masters, one coordinate for each axis, and three more.
static constexpr std::size_t kFewestMultipleMasterOperands = 5;

struct GFType1CompactFont::Imp
{
    class ReferenceData;

    // A negative position turns into a huge unsigned count in the reader's constructor, so it
    // throws InvalidCompactFont like one beyond the end.
    GFByteReader ReaderAt(std::int64_t position) const { return {data.View(), GFError::InvalidCompactFont, position}; }
    void ReadTopDict(std::string_view fontName);
    void ReadFontDicts();
    FontDict ReadFontDict(CFFDict dict);
    void ReadCharset();
    void ReadFDSelect();
    std::string_view GetString(int id) const;

    // Must be set before anything is read and stay unchanged afterwards, because views such as
    // `customCharset` point into it.
    GBytes data;
    // One budget for all dictionaries of the font, so that many small ones cannot take more steps
    // together than one large one.
    CharstringBudget budget;
    std::string_view name;
    CFFDict top;
    CFFIndex strings;
    CFFIndex globalSubrs;
    CFFIndex charStrings;
    std::vector<FontDict> fontDicts;
    // Runs parallel to `fontDicts`: the same index belongs to both.
    std::vector<std::unique_ptr<Type1FontReferenceData>> referenceData;

    // String ids or CIDs by glyph.
    std::vector<std::uint16_t> charset;
    // The charset's bytes as they stand in the file, format byte included. Empty when the font
    // uses a predefined charset.
    std::string_view customCharset;

    // By glyph. Empty without FDSelect; -1 for a glyph that it does not cover.
    std::vector<int> fontDictOfGlyph;

    // For the parts of accented characters.
    std::map<std::string_view, int> glyphByName;
};

// Gives a charstring interpreter what one font dictionary defines. It refers back to the Imp and
// looks up subroutines and glyphs there on each call, so it must not outlive the Imp, and the Imp
// must not move.
class GFType1CompactFont::Imp::ReferenceData : public Type1FontReferenceData
{
public:
    ReferenceData(const Imp &font, int fontDict) : font_(font), fontDict_(fontDict)
    {
        const CFFDict &entries = font.fontDicts[fontDict].privateDict;
        // The type stands in the top dictionary and so holds for all font dictionaries. GetBias
        // depends on it.
        charstringType = font.top.GetInteger(CFFKey::CharstringType, kType2Charstrings);
        defaultWidth = entries.Get(CFFKey::DefaultWidthX, 0);
        nominalWidth = entries.Get(CFFKey::NominalWidthX, 0);
        CheckZones(entries, CFFKey::BlueValues, CFFKey::OtherBlues);
        CheckZones(entries, CFFKey::FamilyBlues, CFFKey::FamilyOtherBlues);

        const std::span<const double> masters = font.top.GetOperands(CFFKey::MultipleMaster);
        const std::vector<double> weights = font.top.GetDeltaArray(CFFKey::BaseFontBlend);
        // Only as many weights are taken as there are masters. If the font gives fewer than that,
        // none are taken.
        if (masters.size() >= kFewestMultipleMasterOperands && masters[0] >= 1 && ITruncate(masters[0]) <= std::ssize(weights))
            weightVector.assign(weights.begin(), weights.begin() + ITruncate(masters[0]));
    }

    CharstringRef GetLocalSubr(int number) const override
    {
        return GetSubr(font_.fontDicts[fontDict_].localSubrs, {GFSubr::CFFLocal, number, fontDict_});
    }

    CharstringRef GetGlobalSubr(int number) const override { return GetSubr(font_.globalSubrs, {GFSubr::CFFGlobal, number}); }

    CharstringRef GetStandardGlyph(int code) const override
    {
        const std::string_view name = code >= 0 && code <= UINT8_MAX ? CodeToGlyphName(GEncoding::Standard, code) : "";
        if (!name.empty() && font_.top.Has(CFFKey::ROS))
            throw GFException(GFError::InvalidCompactFont);
        // ReadCharset has cut the charset to the number of charstrings, so a glyph found here has
        // one. A CID-keyed font has no entries in this map, as its charset holds numbers instead
        // of names.
        const auto found = font_.glyphByName.find(name);
        if (found == font_.glyphByName.end())
            throw GFException(GFError::IllegalSeac, GFDetail::IllegalSeac, {std::to_string(code)});
        return {{GFSubr::Glyph, found->second}, font_.charStrings.GetItem(found->second)};
    }

private:
    // Compact fonts are drawn without hinting, so their zones are only checked.
    static void CheckZones(const CFFDict &entries, CFFKey blues, CFFKey otherBlues)
    {
        // Zones are pairs of edges, so an odd count is an error. The other zones count only beside
        // the main ones: with no `blues`, an odd number of `otherBlues` passes.
        const std::size_t count = entries.GetOperands(blues).size();
        if (count % 2 != 0 || (count > 0 && entries.GetOperands(otherBlues).size() % 2 != 0))
            throw GFException(GFError::InvalidCFFHints);
    }

    // Type 2 charstrings count from the middle of the subroutines, so that most numbers stay short.
    int GetBias(int subrCount) const
    {
        static constexpr int kFewSubrs = 1240;
        static constexpr int kManySubrs = 33900;
        if (charstringType != kType2Charstrings)
            return 0;
        // With 300 subroutines the number -107 means the first one and 5 means index 112. With
        // 1240 the bias is already 1131.
        if (subrCount < kFewSubrs)
            return 107;
        return subrCount < kManySubrs ? 1131 : 32768;
    }

    CharstringRef GetSubr(const CFFIndex &subrs, GFSubr id) const
    {
        // The sum is made in 64 bits, because a number near the limit of int would overflow with
        // the bias added.
        const std::int64_t index = std::int64_t{id.number} + GetBias(subrs.GetCount());
        if (index < 0 || index >= subrs.GetCount())
            throw GFException(GFError::UnknownCFFSubr, GFDetail::UnknownCFFSubr,
                              {id.kind == GFSubr::CFFLocal ? "local" : "global", std::to_string(index)});
        // From here on the id carries the real index instead of the biased number, so it names the
        // subroutine independently of the bias.
        id.number = static_cast<int>(index);
        return {id, subrs.GetItem(id.number)};
    }

    const Imp &font_;
    int fontDict_;
};

void GFType1CompactFont::Imp::ReadTopDict(std::string_view fontName)
{
    static constexpr int kHeaderSizeField = 2;
    // The byte at position 2 holds the header's size, which is where the names begin. The four
    // indexes follow each other without stored offsets, so each can be found only from the end of
    // the one before.
    const CFFIndex names(data.View(), ReaderAt(kHeaderSizeField).Byte());
    const CFFIndex topDicts(data.View(), names.GetEnd());
    strings = CFFIndex(data.View(), topDicts.GetEnd());
    globalSubrs = CFFIndex(data.View(), strings.GetEnd());
    int index = 0;
    // An empty name selects the first font. The position of a name is also that of its top
    // dictionary.
    while (!fontName.empty() && index < names.GetCount() && names.GetItem(index) != fontName)
        ++index;
    if (!fontName.empty() && index == names.GetCount())
        throw GFException(GFError::FontNameNotFound);
    name = names.GetItem(index);
    top = CFFDict(topDicts.GetItem(index), budget);
}

void GFType1CompactFont::Imp::ReadFontDicts()
{
    static constexpr int kMostFontDicts = 256;
    if (top.Has(CFFKey::ROS)) {
        const CFFIndex dicts(data.View(), top.GetInteger(CFFKey::FDArray, -1));
        // FDSelect names a font dictionary with one byte, so it could not reach more than 256.
        if (dicts.GetCount() == 0 || dicts.GetCount() > kMostFontDicts)
            throw GFException(GFError::InvalidCompactFont);
        for (int index = 0; index < dicts.GetCount(); ++index)
            fontDicts.push_back(ReadFontDict(CFFDict(dicts.GetItem(index), budget)));
    } else {
        // A font that is not CID-keyed has its Private entry in the top dictionary. Treating that
        // as the only font dictionary lets later code handle both kinds alike.
        fontDicts.push_back(ReadFontDict(top));
    }
    // The reference data reads its private dictionary when it is made, so the font dictionaries
    // must be complete by now.
    for (int index = 0; index < std::ssize(fontDicts); ++index)
        referenceData.push_back(std::make_unique<ReferenceData>(*this, index));
}

GFType1CompactFont::FontDict GFType1CompactFont::Imp::ReadFontDict(CFFDict dict)
{
    FontDict fontDict{std::move(dict)};
    // The span looks into the dictionary, so it is taken only after that has moved to its final
    // owner.
    const std::span<const double> sizeAndOffset = fontDict.dict.GetOperands(CFFKey::Private);
    if (sizeAndOffset.empty())
        return fontDict;
    const std::int64_t offset = ITruncate(sizeAndOffset[1]);
    fontDict.privateDict = CFFDict(ReaderAt(offset).Take(ITruncate(sizeAndOffset[0])), budget);
    // The offset of the local subroutines counts from the private dictionary, not from the start
    // of the data: with Private at 2000, a Subrs of 60 means 2060. 0 means that there are none.
    if (const int subrs = fontDict.privateDict.GetInteger(CFFKey::Subrs, 0); subrs != 0)
        fontDict.localSubrs = CFFIndex(data.View(), offset + subrs);
    return fontDict;
}

// Format 0 lists single ids. Formats 1 and 2 list ranges, whose count of further glyphs takes one or two bytes.
void GFType1CompactFont::Imp::ReadCharset()
{
    const int offset = top.GetInteger(CFFKey::Charset, 0);
    // Small offsets stand for built-in charsets instead of places in the data. A font without the
    // entry gets number 0.
    if (offset >= 0 && offset <= kLastPredefinedCharset) {
        charset = GetPredefinedCharset(offset);
    } else {
        GFByteReader reader = ReaderAt(offset);
        const int format = reader.Byte();
        if (format > 2)
            throw GFException(GFError::InvalidCompactFont);
        // Glyph 0 is not listed in the data, so its id 0 is put in first.
        for (charset = {0}; std::ssize(charset) < charStrings.GetCount();) {
            const std::uint32_t first = reader.Number(2);
            // In format 0 this reads no bytes and gets 0, so a single id is a range of one and the
            // loop serves all three formats. In format 1, a first id of 34 and a count of 5 give
            // the six ids 34 to 39.
            const std::uint32_t last = first + reader.Number(format);
            for (std::uint32_t id = first; id <= last; ++id)
                charset.push_back(static_cast<std::uint16_t>(id));
        }
        customCharset = data.View().substr(offset, reader.GetPosition() - offset);
    }
    // The last range may go past the last glyph and is cut here. A predefined charset may also be
    // shorter than the font; it is not filled up, and the glyphs beyond it have no name.
    charset.resize(std::min<std::size_t>(charset.size(), charStrings.GetCount()));
    if (top.Has(CFFKey::ROS))
        return;
    // Only the parts of accented characters are looked up by name, and the names of StandardEncoding are short.
    static constexpr std::size_t kLongestStandardName = 16;
    // When several glyphs share a name, emplace keeps the first.
    for (int glyph = 0; glyph < std::ssize(charset); ++glyph)
        if (const std::string_view text = GetString(charset[glyph]); !text.empty() && text.size() <= kLongestStandardName)
            glyphByName.emplace(text, glyph);
}

void GFType1CompactFont::Imp::ReadFDSelect()
{
    enum { kByGlyph = 0, kByRange = 3 };
    if (!top.Has(CFFKey::ROS) || !top.Has(CFFKey::FDSelect))
        return;
    GFByteReader reader = ReaderAt(top.GetInteger(CFFKey::FDSelect, 0));
    fontDictOfGlyph.assign(charStrings.GetCount(), -1);
    const int format = reader.Byte();
    if (format == kByGlyph) {
        // One byte for each glyph, in order. Whether such a font dictionary exists is checked only
        // in FDIndexForGlyph, so a wrong number harms just its own glyphs.
        std::ranges::generate(fontDictOfGlyph, [&] { return reader.Byte(); });
        return;
    }
    if (format != kByRange)
        throw GFException(GFError::UnknownFDSelectFormat);
    const int rangeCount = reader.Word();
    // Only the first range states its start. Each range then gives its font dictionary and the
    // glyph at which the next one begins. With a start of 0, the pairs (1, 10) and (0, 25) give
    // dictionary 1 to the glyphs 0 to 9 and dictionary 0 to 10 to 24. An end that lies before
    // `glyph` changes nothing.
    int glyph = reader.Word();
    for (int range = 0; range < rangeCount; ++range) {
        const int fontDict = reader.Byte();
        for (const int end = std::min(reader.Word(), charStrings.GetCount()); glyph < end; ++glyph)
            fontDictOfGlyph[glyph] = fontDict;
    }
}

std::string_view GFType1CompactFont::Imp::GetString(int id) const
{
    // Ids below kCFFStandardStringCount belong to the standard strings. The font's own strings
    // follow, so kCFFStandardStringCount + 2 is their item 2.
    const int index = id - kCFFStandardStringCount;
    return index >= 0 && index < strings.GetCount() ? strings.GetItem(index) : GetCFFStandardString(id);
}

GFType1CompactFont::GFType1CompactFont(GBytes data, std::string_view fontName)
{
    const auto imp = std::make_shared<Imp>();
    imp->data = std::move(data);
    imp->ReadTopDict(fontName);
    // These two kinds of font take their glyphs from elsewhere.
    const bool borrowsGlyphs = imp->top.Has(CFFKey::SyntheticBase) || imp->top.Has(CFFKey::Chameleon);
    // A font that borrows its glyphs may lack charstrings, and its index then stays empty. For any
    // other font the entry is read in any case.
    if (!borrowsGlyphs || imp->top.Has(CFFKey::CharStrings))
        imp->charStrings = CFFIndex(imp->data.View(), imp->top.GetInteger(CFFKey::CharStrings, -1));
    imp->ReadFontDicts();
    imp->ReadCharset();
    imp->ReadFDSelect();
    imp_ = imp;
}

std::string_view GFType1CompactFont::GetData() const
{
    return imp_->data.View();
}

std::string_view GFType1CompactFont::GetName() const
{
    return imp_->name;
}

const CFFDict &GFType1CompactFont::GetTopDict() const
{
    return imp_->top;
}

const CFFIndex &GFType1CompactFont::GetStrings() const
{
    return imp_->strings;
}

const CFFIndex &GFType1CompactFont::GetGlobalSubrs() const
{
    return imp_->globalSubrs;
}

const CFFIndex &GFType1CompactFont::GetCharStrings() const
{
    return imp_->charStrings;
}

const std::vector<GFType1CompactFont::FontDict> &GFType1CompactFont::GetFontDicts() const
{
    return imp_->fontDicts;
}

std::string_view GFType1CompactFont::GetCustomCharset() const
{
    return imp_->customCharset;
}

// Format 0 lists single codes and format 1 ranges. Supplements follow when the format's high bit is set.
std::string_view GFType1CompactFont::GetCustomEncoding() const
{
    static constexpr int kHasSupplements = 0x80;
    static constexpr int kSupplementSize = 3;
    const int offset = imp_->top.GetInteger(CFFKey::Encoding, 0);
    if (IsCIDKeyed() || (offset >= 0 && offset <= kLastPredefinedEncoding))
        return {};
    GFByteReader reader = imp_->ReaderAt(offset);
    const int flaggedFormat = reader.Byte();
    const int format = flaggedFormat & ~kHasSupplements;
    if (format > 1)
        throw GFException(GFError::InvalidCompactFont);
    // A code takes one byte and a range two, which is `format + 1`. With the format byte 0x81, 3
    // ranges and 2 supplements, the encoding is 1 + 1 + 6 + 1 + 6 = 15 bytes long. Take only moves
    // on here, but it throws if the data ends too early.
    reader.Take(reader.Byte() * (format + 1));
    if (flaggedFormat & kHasSupplements)
        reader.Take(reader.Byte() * kSupplementSize);
    return GetData().substr(offset, reader.GetPosition() - offset);
}

// Looks only at the number of operands. The weights are checked apart from this, when the
// reference data is made.
bool GFType1CompactFont::IsMultipleMaster() const
{
    return imp_->top.GetOperands(CFFKey::MultipleMaster).size() >= kFewestMultipleMasterOperands;
}

// The limit is the size of the charset, not the number of glyphs, because a predefined charset may
// be shorter.
std::string_view GFType1CompactFont::GetGlyphName(int glyph) const
{
    if (IsCIDKeyed() || glyph < 0 || glyph >= std::ssize(imp_->charset))
        return {};
    return imp_->GetString(imp_->charset[glyph]);
}

int GFType1CompactFont::FDIndexForGlyph(int glyph) const
{
    if (glyph < 0 || glyph >= GetGlyphCount())
        throw GFException(GFError::InvalidCompactFont);
    // With a single font dictionary, FDSelect is not consulted, so errors in it do no harm.
    // Without FDSelect, the first dictionary serves all glyphs.
    if (imp_->fontDictOfGlyph.empty() || imp_->fontDicts.size() == 1)
        return 0;
    const int fontDict = imp_->fontDictOfGlyph[glyph];
    if (fontDict < 0)
        throw GFException(GFError::UnknownFDSelectFormat);
    if (fontDict >= std::ssize(imp_->fontDicts))
        throw GFException(GFError::InvalidCompactFont);
    return fontDict;
}

// Throws for a glyph that the font does not have. The reference belongs to the Imp and is shared
// by all glyphs of the same font dictionary.
const Type1FontReferenceData &GFType1CompactFont::GetReferenceData(int glyph) const
{
    return *imp_->referenceData[FDIndexForGlyph(glyph)];
}
