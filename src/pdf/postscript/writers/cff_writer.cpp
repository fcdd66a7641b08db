/*
 * Writes a subset of a CFF font in which glyphs, strings and subroutines keep their numbers.
 * CFFSubset first follows the wanted glyphs to learn which subroutines and further glyphs they
 * use. Write then builds the parts that hold no file offsets, next the body with the charstrings
 * and Private DICTs, and last the DICTs that point into the body, repeated until their offsets
 * hold. What is dropped shrinks to a stub, so the tables and calls that refer to things by number
 * can be copied unchanged.
 */
#include "pdf/postscript/writers/cff_writer.h"

#include "foundation/errors/limits.h"
#include "pdf/postscript/byte_reader.h"
#include "pdf/postscript/charstrings/cff.h"
#include "pdf/postscript/charstrings/charstring.h"
#include "pdf/postscript/rounding.h"
#include "pdf/postscript/writers/cff_encoding.h"

#include <algorithm>
#include <cmath>

namespace {

// An entry that is copied from the source's DICT unless it has its default value.
struct CopiedEntry
{
    // Tells how CopyEntry treats the operands: Integer drops a fraction, Flag turns whatever is
    // not 0 into 1, Box and Matrix take four and six numbers, and List is copied whole without
    // comparing it to a default.
    enum Form { Integer, Flag, Number, List, Box, Matrix };

    CFFKey key;
    Form form;
    // String numbers are not negative, so a default of -1 means that such an entry is written
    // whenever the source has it.
    double standard = 0;
};

// The entries of a Top or Font DICT in front of the offsets, and behind them.
constexpr CopiedEntry kLeadingEntries[] = {
    {CFFKey::Version, CopiedEntry::Integer, -1},
    {CFFKey::Notice, CopiedEntry::Integer, -1},
    {CFFKey::Copyright, CopiedEntry::Integer, -1},
    {CFFKey::FullName, CopiedEntry::Integer, -1},
    {CFFKey::FamilyName, CopiedEntry::Integer, -1},
    {CFFKey::Weight, CopiedEntry::Integer, -1},
    {CFFKey::IsFixedPitch, CopiedEntry::Flag},
    {CFFKey::ItalicAngle, CopiedEntry::Number},
    {CFFKey::UnderlinePosition, CopiedEntry::Number, -100},
    {CFFKey::UnderlineThickness, CopiedEntry::Number, 50},
    {CFFKey::PaintType, CopiedEntry::Integer},
    {CFFKey::CharstringType, CopiedEntry::Integer, kType2Charstrings},
    {CFFKey::FontMatrix, CopiedEntry::Matrix},
    {CFFKey::FontBBox, CopiedEntry::Box},
    {CFFKey::UniqueID, CopiedEntry::Integer, -1},
    {CFFKey::StrokeWidth, CopiedEntry::Number},
    {CFFKey::XUID, CopiedEntry::List},
};

constexpr CopiedEntry kTrailingEntries[] = {
    {CFFKey::PostScript, CopiedEntry::Integer, -1}, {CFFKey::BaseFontName, CopiedEntry::Integer, -1},
    {CFFKey::CIDFontVersion, CopiedEntry::Integer}, {CFFKey::CIDFontRevision, CopiedEntry::Integer},
    {CFFKey::CIDFontType, CopiedEntry::Integer},    {CFFKey::CIDCount, CopiedEntry::Integer, 8720},
    {CFFKey::UIDBase, CopiedEntry::Integer, -1},
};

// Kept apart from the trailing entries because in a Top DICT it goes behind FDArray and FDSelect.
constexpr CopiedEntry kFontNameEntry[] = {{CFFKey::FontName, CopiedEntry::Integer, -1}};

// Subrs is not listed, because its offset changes with the length of the DICT and WritePrivateDict
// works it out anew.
constexpr CopiedEntry kPrivateEntries[] = {
    {CFFKey::BlueValues, CopiedEntry::List},
    {CFFKey::OtherBlues, CopiedEntry::List},
    {CFFKey::FamilyBlues, CopiedEntry::List},
    {CFFKey::FamilyOtherBlues, CopiedEntry::List},
    {CFFKey::BlueScale, CopiedEntry::Number, 0.039625},
    {CFFKey::BlueShift, CopiedEntry::Integer, 7},
    {CFFKey::BlueFuzz, CopiedEntry::Integer, 1},
    {CFFKey::StdHW, CopiedEntry::Number},
    {CFFKey::StdVW, CopiedEntry::Number},
    {CFFKey::StemSnapH, CopiedEntry::List},
    {CFFKey::StemSnapV, CopiedEntry::List},
    {CFFKey::ForceBold, CopiedEntry::Flag},
    {CFFKey::LanguageGroup, CopiedEntry::Integer},
    {CFFKey::ExpansionFactor, CopiedEntry::Number, 0.06},
    {CFFKey::InitialRandomSeed, CopiedEntry::Integer},
    {CFFKey::DefaultWidthX, CopiedEntry::Number},
    {CFFKey::NominalWidthX, CopiedEntry::Number},
    {CFFKey::ForceBoldThreshold, CopiedEntry::Number},
    {CFFKey::LenIV, CopiedEntry::Integer, -1},
};

void requireSubsettable(const GFType1CompactFont &font)
{
    // A missing CharstringType counts as Type 2. When several kinds apply, the error names the
    // first.
    const std::pair<bool, const char *> kinds[] = {
        {font.GetTopDict().Has(CFFKey::SyntheticBase), "Synthetic Base"},
        {font.IsMultipleMaster(), "Multiple Master"},
        {font.GetTopDict().Has(CFFKey::Chameleon), "Chameleon"},
        {font.GetTopDict().GetInteger(CFFKey::CharstringType, kType2Charstrings) != kType2Charstrings, "Type1 Charstring"},
    };
    for (const auto &[applies, kind] : kinds)
        if (applies)
            throw GFException(GFError::CannotSubset, GFDetail::CannotSubset, {kind});
}

// The data are the header and the Name INDEX, the Top DICT INDEX, the strings and global subroutines, the FDArray, and a
// body of all that the DICTs point to.
class CFFSubset
{
public:
    CFFSubset(const GFType1CompactFont &font, std::span<const int> glyphs) : font_(font), kept_(font.GetGlyphCount())
    {
        // Glyph 0 is kept whatever is asked for. WriteFDSelect relies on this, since its first
        // range has to begin at glyph 0.
        Keep(0);
        // Negative numbers are passed over, and a repeated glyph is followed once.
        for (const int glyph : glyphs)
            if (glyph >= 0)
                Keep(glyph);
        // Read after the last Keep, when the usage is complete. A charstring can draw on other
        // glyphs, and these must stay too, or the glyph built from them would lose a part.
        for (const GFSubr &used : usage_.GetUsed()) {
            if (used.kind == GFSubr::Glyph)
                kept_[used.number] = true;
            else if (used.kind == GFSubr::CFFLocal || used.kind == GFSubr::CFFGlobal)
                usedSubrs_.emplace(used.fontDict, used.number);
        }
    }

    std::string Write(std::string_view name)
    {
        const std::string front = WriteHeader() + WriteCFFIndex({&name, 1});
        // The default fontDict of GFSubr is the key under which the global subroutines are filed
        // in usedSubrs_.
        const std::string shared = WriteStrings() + WriteSubrs(font_.GetGlobalSubrs(), GFSubr().fontDict);
        // Has to run before the loop, whose DICTs need the places and sizes of everything in the
        // body.
        WriteBody();
        // The DICTs hold offsets that depend on their own lengths. Lengths only grow, so this comes to rest.
        std::string topDicts;
        std::string fontDicts;
        // The first pass counts offsets from 0. Say it finds the body at 900: the second pass
        // writes larger offsets and moves the body to 908, and the third writes 908 in as many
        // bytes and ends the loop. Equal sums settle fdArrayStart_ as well, because neither the
        // Top DICT nor the FDArray shrinks between passes, so both lengths must have stayed the
        // same.
        for (std::size_t previous = SIZE_MAX; previous != bodyStart_;) {
            previous = bodyStart_;
            const std::string top = WriteTopDict();
            topDicts = WriteCFFIndex(std::array<std::string_view, 1>{top});
            fontDicts = WriteFDArray();
            // These sums follow the order in which the parts are joined at the end, so the two
            // must change together.
            fdArrayStart_ = front.size() + topDicts.size() + shared.size();
            bodyStart_ = fdArrayStart_ + fontDicts.size();
        }
        return front + topDicts + shared + fontDicts + body_;
    }

private:
    // A piece of the body.
    struct Place
    {
        // Counted from the start of the body, not of the file. OffsetOf adds bodyStart_, which is
        // not known while the body is built.
        std::size_t offset = 0;
        std::size_t size = 0;
    };

    void Keep(int glyph)
    {
        const Type1FontReferenceData &referenceData = font_.GetReferenceData(glyph);
        if (!kept_[glyph])
            usage_.AddGlyph(font_.GetCharString(glyph), referenceData);
        kept_[glyph] = true;
    }

    // The version and the size of offsets are those of the source.
    std::string WriteHeader() const
    {
        static constexpr char kHeaderSize = 4;
        std::string header(GFByteReader(font_.GetData(), GFError::InvalidCompactFont).Take(kHeaderSize));
        // The source may have a longer header, of which four bytes are taken, so the size in the
        // third byte is set to match.
        header[2] = kHeaderSize;
        return header;
    }

    std::string WriteStrings() const
    {
        std::vector<std::string_view> items;
        // All strings are kept, used or not, because the DICTs and the charset refer to them by
        // number.
        for (int index = 0; index < font_.GetStrings().GetCount(); ++index) {
            const std::string_view text = font_.GetStrings().GetItem(index);
            // Cuts a string at its first zero byte. Without one, find gives npos and the whole
            // text stays.
            items.push_back(text.substr(0, text.find('\0')));
        }
        return WriteCFFIndex(items);
    }

    std::string WriteSubsetIndex(const CFFIndex &source, const std::vector<bool> &kept) const
    {
        static constexpr char kEndChar = static_cast<char>(CharstringOp::EndChar);
        // A dropped item becomes a single endchar instead of vanishing. The numbers in the charset
        // and encoding stay valid that way, and so do subroutine calls, whose numbers carry a bias
        // that depends on the count of the INDEX.
        std::vector<std::string_view> items(source.GetCount(), {&kEndChar, 1});
        // Items overlap only in a damaged INDEX, where they could add up to any size.
        std::uint64_t total = 0;
        for (int index = 0; index < source.GetCount(); ++index) {
            if (kept[index]) {
                items[index] = source.GetItem(index);
                total += items[index].size();
            }
        }
        if (total > font_.GetData().size())
            throw GFException(GFError::InvalidCompactFont);
        return WriteCFFIndex(items);
    }

    std::string WriteSubrs(const CFFIndex &source, int fontDict) const
    {
        std::vector<bool> kept(source.GetCount());
        // A subroutine that is filed twice just sets the same flag again.
        for (auto [used, end] = usedSubrs_.equal_range(fontDict); used != end; ++used)
            kept[used->second] = true;
        return WriteSubsetIndex(source, kept);
    }

    // Font DICTs can share their subroutines, which then are written many times.
    Place AppendToBody(std::string_view bytes)
    {
        // Tested before the bytes are added, so the body itself does not grow past half the limit.
        if (body_.size() + bytes.size() > GLimits::Get().decodedStream / 2)
            throw GFException(GFError::InvalidCompactFont);
        body_ += bytes;
        return {body_.size() - bytes.size(), bytes.size()};
    }

    void WriteBody()
    {
        // When the encoding or charset is a predefined one, the piece is empty. WriteTopDict sees
        // the size 0 and copies the number from the source instead.
        encoding_ = AppendToBody(font_.GetCustomEncoding());
        charset_ = AppendToBody(font_.GetCustomCharset());
        if (font_.IsCIDKeyed())
            fdSelect_ = AppendToBody(WriteFDSelect());
        charStrings_ = AppendToBody(WriteSubsetIndex(font_.GetCharStrings(), kept_));
        for (const GFType1CompactFont::FontDict &fontDict : font_.GetFontDicts()) {
            if (font_.IsCIDKeyed() && !fontDict.dict.Has(CFFKey::Private))
                throw GFException(GFError::InvalidCompactFont);
            // Taken before the push, so it is the number of this Font DICT, by which usedSubrs_
            // files its local subroutines.
            const int index = static_cast<int>(privateDicts_.size());
            privateDicts_.push_back(AppendToBody(WritePrivateDict(fontDict)));
            // Nothing may come between a Private DICT and its subroutines, because the Subrs
            // offset counts from the start of that DICT and is written as its length. The place is
            // not recorded, as no other DICT points there.
            if (fontDict.localSubrs.GetCount() > 0)
                AppendToBody(WriteSubrs(fontDict.localSubrs, index));
        }
    }

    // Glyphs that are not kept fall into the range before them.
    std::string WriteFDSelect() const
    {
        static constexpr char kRangeFormat = 3;
        std::string ranges;
        int rangeCount = 0;
        // Matches no Font DICT, so glyph 0 opens the first range.
        int fontDict = -1;
        for (int glyph = 0; glyph < font_.GetGlyphCount(); ++glyph) {
            // With 12 glyphs, of which 0 is kept in Font DICT 0 and 5 and 9 in Font DICT 2, the
            // ranges begin at 0 and 5. Glyphs 1 to 4 count as Font DICT 0, which does not matter
            // for stubs, and 9 needs no range of its own.
            if (!kept_[glyph] || font_.FDIndexForGlyph(glyph) == fontDict)
                continue;
            fontDict = font_.FDIndexForGlyph(glyph);
            AppendBigEndian(ranges, glyph, 2);
            AppendBigEndian(ranges, fontDict, 1);
            ++rangeCount;
        }
        // The list closes with the first glyph number behind the last range.
        AppendBigEndian(ranges, font_.GetGlyphCount(), 2);
        std::string bytes(1, kRangeFormat);
        AppendBigEndian(bytes, rangeCount, 2);
        return bytes + ranges;
    }

    // The subroutines follow at once, so their offset is the length of the DICT with that entry in it.
    std::string WritePrivateDict(const GFType1CompactFont::FontDict &fontDict) const
    {
        CFFDictWriter entries;
        CopyEntries(entries, fontDict.privateDict, kPrivateEntries);
        // WriteBody writes no subroutines in this case, so there must be no entry that points to
        // them.
        if (fontDict.localSubrs.GetCount() == 0)
            return entries.GetBytes();
        // The entry's own size depends on the number in it. With 106 bytes of other entries, a
        // length of 0 gives 108 bytes; 108 takes a byte more than 0 and gives 109, and 109 gives
        // 109 again, which ends the loop.
        for (std::size_t length = 0;;) {
            CFFDictWriter whole = entries;
            whole.Add(CFFKey::Subrs, static_cast<double>(length));
            if (whole.GetBytes().size() == length)
                return whole.GetBytes();
            length = whole.GetBytes().size();
        }
    }

    // An empty piece gets the offset 0, not the spot in the body where it would have stood.
    double OffsetOf(const Place &place) const { return place.size == 0 ? 0 : static_cast<double>(bodyStart_ + place.offset); }

    void AddPrivate(CFFDictWriter &writer, const Place &place) const
    {
        // The size comes first, then the offset from the start of the file.
        writer.Add(CFFKey::Private, std::array{static_cast<double>(place.size), OffsetOf(place)});
    }

    std::string WriteTopDict() const
    {
        const CFFDict &source = font_.GetTopDict();
        CFFDictWriter writer;
        // ROS has to be the first entry of the Top DICT, since it marks the font as CID-keyed.
        if (font_.IsCIDKeyed())
            writer.Add(CFFKey::ROS, source.GetOperands(CFFKey::ROS).first(3));
        CopyEntries(writer, source, kLeadingEntries);
        // The operand is either a file offset or the small number of a predefined charset, with 0
        // as the default.
        writer.Add(CFFKey::Charset, charset_.size > 0 ? OffsetOf(charset_) : source.GetInteger(CFFKey::Charset, 0));
        const double encoding = encoding_.size > 0 ? OffsetOf(encoding_) : source.GetInteger(CFFKey::Encoding, 0);
        // 0 stands for StandardEncoding, which is the default and can be left out. A CID-keyed
        // font has no encoding.
        if (!font_.IsCIDKeyed() && encoding != 0)
            writer.Add(CFFKey::Encoding, encoding);
        writer.Add(CFFKey::CharStrings, OffsetOf(charStrings_));
        // In a CID-keyed font the Private DICTs belong to the Font DICTs, so the Top DICT gets
        // size 0 and offset 0.
        AddPrivate(writer, font_.IsCIDKeyed() ? Place() : privateDicts_[0]);
        CopyEntries(writer, source, kTrailingEntries);
        if (font_.IsCIDKeyed()) {
            // Holds the value of the previous pass in Write, which is right once the loop there
            // has come to rest.
            writer.Add(CFFKey::FDArray, static_cast<double>(fdArrayStart_));
            writer.Add(CFFKey::FDSelect, OffsetOf(fdSelect_));
        }
        CopyEntries(writer, source, kFontNameEntry);
        return writer.GetBytes();
    }

    std::string WriteFDArray() const
    {
        // With nothing written here, the body begins where the FDArray would have stood.
        if (!font_.IsCIDKeyed())
            return {};
        std::vector<std::string> dicts;
        for (const GFType1CompactFont::FontDict &source : font_.GetFontDicts()) {
            CFFDictWriter writer;
            CopyEntries(writer, source.dict, kLeadingEntries);
            // The DICT is pushed at the end of the pass, so dicts.size() is still its own number.
            // WriteBody filled privateDicts_ in the same order.
            AddPrivate(writer, privateDicts_[dicts.size()]);
            CopyEntries(writer, source.dict, kTrailingEntries);
            CopyEntries(writer, source.dict, kFontNameEntry);
            dicts.push_back(writer.GetBytes());
        }
        return WriteCFFIndex(std::vector<std::string_view>(dicts.begin(), dicts.end()));
    }

    void CopyEntries(CFFDictWriter &writer, const CFFDict &source, std::span<const CopiedEntry> entries) const
    {
        // An entry that the source lacks has no operands and stays out.
        for (const CopiedEntry &entry : entries)
            if (const std::span<const double> operands = source.GetOperands(entry.key); !operands.empty())
                CopyEntry(writer, entry, operands);
    }

    void CopyEntry(CFFDictWriter &writer, const CopiedEntry &entry, std::span<const double> operands) const
    {
        static constexpr std::array<double, 6> kStandardMatrix = {0.001, 0, 0, 0.001, 0, 0};
        const auto addUnless = [&](std::span<const double> values, std::span<const double> standard) {
            // The tolerance absorbs rounding in the source: a BlueScale of 0.0396249 counts as the
            // default 0.039625 and is left out. Lists of different lengths are not equal, so they
            // are written.
            if (!std::ranges::equal(values, standard, [](double one, double other) { return std::abs(one - other) <= 1e-6; }))
                writer.Add(entry.key, values);
        };
        switch (entry.form) {
        case CopiedEntry::Integer:
            return addUnless(std::array<double, 1>{static_cast<double>(ITruncate(operands[0]))}, {&entry.standard, 1});
        case CopiedEntry::Flag:
            return addUnless(std::array{ITruncate(operands[0]) != 0 ? 1.0 : 0.0}, {&entry.standard, 1});
        case CopiedEntry::Number:
            return addUnless(operands.first(1), {&entry.standard, 1});
        case CopiedEntry::List:
            return writer.Add(entry.key, operands);
        case CopiedEntry::Box:
            return addUnless(operands.first(4), std::array<double, 4>());
        case CopiedEntry::Matrix:
            // In a CID-keyed font the two matrices multiply, and one that is left out does not count as the default.
            if (font_.IsCIDKeyed())
                return writer.Add(entry.key, operands.first(kStandardMatrix.size()));
            return addUnless(operands.first(kStandardMatrix.size()), kStandardMatrix);
        }
    }

    // Held by reference, so the font must outlive this object.
    const GFType1CompactFont &font_;
    // One flag for each glyph of the source, complete when the constructor ends. Glyphs without it
    // are written as stubs.
    std::vector<bool> kept_;
    GFUsage usage_;

    // The numbers of the subroutines that are called, by their Font DICT. The global ones have none.
    std::multimap<int, int> usedSubrs_;

    std::string body_;
    Place encoding_;
    Place charset_;
    Place fdSelect_;
    Place charStrings_;
    // In the order of the Font DICTs. A font that is not CID-keyed uses the first one for its Top
    // DICT.
    std::vector<Place> privateDicts_;
    // Both start at 0 and are worked out again in each pass of the loop in Write.
    std::size_t fdArrayStart_ = 0;
    std::size_t bodyStart_ = 0;
};

} // namespace

std::string GFCFFWriter::WriteFont(const GBytes &data, std::span<const int> glyphs, std::string_view fontName,
                                   std::string_view newName)
{
    const GFType1CompactFont font(data, fontName);
    // Has to come first, because the constructor of CFFSubset already follows the charstrings.
    requireSubsettable(font);
    // An empty new name keeps the name that the font has.
    return CFFSubset(font, glyphs).Write(newName.empty() ? font.GetName() : newName);
}
