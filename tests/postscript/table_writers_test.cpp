// The writers of CFF and TrueType data, on what real fonts don't show.

#include "pdf/postscript/byte_reader.h"
#include "pdf/postscript/charstrings/cff.h"
#include "pdf/postscript/writers/cff_encoding.h"
#include "pdf/postscript/writers/cff_writer.h"
#include "pdf/postscript/writers/truetype_writer.h"
#include "postscript/font_checks.h"
#include "postscript/sample_fonts.h"

TEST(CFFWriter, KeepsThePartsOfAccentedGlyphsAndStubsTheRest)
{
    // Four operands on endchar in glyph 3 build an accented character from the StandardEncoding
    // codes 32 and 33, so glyphs 1 and 2 must stay with it. The bias of short subroutine lists is
    // 107: glyph 1 calls global subroutine -106 + 107 = 1, and only the dropped glyph 4 calls
    // number 0.
    const std::vector<std::string> glyphs = {"endchar", "-106 callgsubr endchar", "7 vlineto endchar",
                                             "1 2 hstem 0 0 32 33 endchar", "-107 callgsubr endchar"};
    const GBytes source(writeCompactFont(glyphs, {"3 hlineto return", "4 hlineto return"}));
    const GFType1CompactFont subset(GBytes(GFCFFWriter::WriteFont(source, std::vector{3, -1}, "Foo", "ABCDEF+Foo")),
                                    "ABCDEF+Foo");
    // Glyphs keep their numbers. Glyph 0 stays without being asked for, and -1 is ignored.
    for (int glyph = 0; glyph < 4; ++glyph)
        EXPECT_EQ(subset.GetCharString(glyph), assemble(glyphs[glyph]));
    EXPECT_EQ(subset.GetCharString(4), assemble("endchar"));
    EXPECT_EQ(subset.GetGlobalSubrs().GetItem(0), assemble("endchar"));
    EXPECT_EQ(subset.GetGlobalSubrs().GetItem(1), assemble("4 hlineto return"));
}

TEST(CFFWriter, WritesNumbersInTheirShortestForm)
{
    CFFDictWriter writer;
    // The integers sit at the edges of their forms: -108 is just below the one-byte range, 1132
    // just above the two-byte range, and 32768 no longer fits 16 bits. Reals take half a byte per
    // character, with a for the point, c for E- and f for the end, so 0.001 is a0 01 ff.
    writer.Add(CFFKey::BlueScale, std::vector<double>{-108, 1132, 32768, 0.039625, 0.001, -2.5e-7});
    EXPECT_EQ(
        writer.GetBytes(),
        assemble("#fb #00 #1c #04 #6c #1d #00 #00 #80 #00 #1e #a0 #39 #62 #5f #1e #a0 #01 #ff #1e #e2 #a5 #c7 #ff #0c #09"));
}

TEST(CFFWriter, RefusesWhatItCannotSubset)
{
    // The first font has both the Multiple Master operator (#0c #18) and the synthetic one (#0c
    // #14), and the synthetic base is reported. In the fourth, the Encoding offset 32767 lies
    // beyond the font; the last asks for glyph 1 where only glyph 0 exists.
    const std::tuple<std::string, int, std::string> cases[] = {
        {"2 1 0 0 0 #0c #18 0 #0c #14", 0, "(CFF font is a Synthetic Base font)"},
        {"2 1 0 0 0 #0c #18", 0, "(CFF font is a Multiple Master font)"},
        {"1 #0c #06", 0, "(CFF font is a Type1 Charstring font)"},
        {"#1c #7f #ff #10", 0, "1300005"},
        {"", 1, "1300005"},
    };
    for (const auto &[entries, glyph, expected] : cases) {
        const GBytes font(writeCompactFont({"endchar"}, {}, assemble(entries)));
        const std::vector<int> glyphs{glyph};
        EXPECT_NE(failureOf([&] { GFCFFWriter::WriteFont(font, glyphs, {}, {}); }).find(expected), std::string::npos) << entries;
    }
}

// A font whose glyphs are each composed of the listed ones. Its tables are not sorted.
static std::string writeCompositeFont(const std::vector<std::vector<int>> &glyphs, std::string_view leftOut = {})
{
    std::string glyf;
    std::string loca(2, 0);
    for (const std::vector<int> &parts : glyphs) {
        glyf += std::string(2, parts.empty() ? '\0' : '\xff') + std::string(8, 0);
        // Comparing addresses finds the last part even if a number occurs twice. Flag 0x20
        // announces another part and 0x08 a scale, here 0x4000 for 1.0.
        for (const int &part : parts)
            for (const int word : {&part == &parts.back() ? 0x08 : 0x28, part, 0, 0x4000})
                AppendBigEndian(glyf, word, 2);
        // The zeros in head select the short loca format, which stores halved offsets. A glyph
        // takes 10 bytes plus 8 per part, so halving loses nothing.
        AppendBigEndian(loca, glyf.size() / 2, 2);
    }
    std::string maxp(4, 0);
    AppendBigEndian(maxp, glyphs.size(), 2);
    const std::pair<std::string, std::string> tables[] = {
        {"maxp", maxp}, {"loca", loca}, {"hmtx", "odd"}, {"hhea", "x"}, {"head", std::string(54, 0)}, {"glyf", glyf}};
    std::string directory("\0\1\0\0\0\6\0\0\0\0\0\0", 12);
    std::string data;
    for (const auto &[tag, bytes] : tables) {
        directory += tag == leftOut ? "none" : tag;
        for (const std::size_t field : {std::size_t{0}, 12 + 16 * std::size(tables) + data.size(), bytes.size()})
            AppendBigEndian(directory, field, 4);
        data += bytes;
    }
    return directory + data;
}

TEST(TrueTypeWriter, FollowsCompositeGlyphsOnceAndWritesAValidDirectory)
{
    const TTTableDirectory font(GBytes(writeCompositeFont({{}, {}, {3, 2}, {4, 2}, {}})));
    // Glyphs 2 and 3 contain each other and 2 also itself, so the walk ends only if it remembers
    // what it has visited. Glyph 0 is added unasked; 99 and -1 are dropped.
    EXPECT_EQ(GFTTStripper::CollectGlyphs(font, std::vector{2, 99, -1}), (std::set{0, 2, 3, 4}));

    const std::string subset = GFTTStripper::Subset(font, std::vector{2});
    GFByteReader reader(subset, GFError::OutsideTable, TTTableDirectory::kHeaderSize);
    for (const std::string_view tag : {"cvt ", "fpgm", "glyf", "head", "hhea", "hmtx", "loca", "maxp", "prep"}) {
        EXPECT_EQ(reader.Take(8).substr(0, 4), tag);
        EXPECT_EQ(reader.Long() % 4, 0u);
        reader.Long();
    }
    // Once head holds its checksum adjustment, the words of a whole TrueType file add up, modulo
    // 2^32, to this constant.
    std::uint32_t sum = 0;
    for (GFByteReader words(subset, GFError::OutsideTable); !words.AtEnd();)
        sum += words.Long();
    EXPECT_EQ(sum, 0xB1B0AFBA);
}

TEST(TrueTypeWriter, TakesGlyphsThatAreNotInTheOrderOfTheirNumbers)
{
    // This is the second loca entry, after the header, the directory, maxp and the first entry.
    // Swapping it with the third turns the halved offsets 0, 5, 14, 19 into 0, 14, 5, 19. Glyph 2
    // now starts at byte 10 and must end at 28, the next higher offset, not at 38, the next entry.
    // With glyph 0 that makes 28 bytes.
    constexpr std::size_t kOffsetOfGlyph1 = 12 + 6 * 16 + 6 + 2;
    std::string data = writeCompositeFont({{}, {0}, {}});
    std::swap_ranges(&data[kOffsetOfGlyph1], &data[kOffsetOfGlyph1 + 2], &data[kOffsetOfGlyph1 + 2]);
    const TTTableDirectory font{GBytes(data)};
    const TTTableDirectory subset(GBytes(GFTTStripper::Subset(font, std::vector{2})));
    EXPECT_EQ(subset.GetTable("glyf").View(), font.GetTable("glyf").View().substr(0, 28));
}

TEST(TrueTypeWriter, RefusesDamagedFonts)
{
    const std::string whole = writeCompositeFont({{}, {0}});
    std::string endless = whole;
    // The low byte of the last part's flags, eight bytes before the end of the font, now promises
    // another part where the data stops.
    endless[endless.size() - 7] = 0x28;
    const std::pair<std::string, std::string> cases[] = {
        {whole.substr(0, 5), "1300061"},
        {whole.substr(0, whole.size() - 1), "1300061"},
        {endless, "1300018"},
        {writeCompositeFont({{}, {}}, "hmtx"), "1300025"},
    };
    for (const auto &[data, code] : cases)
        EXPECT_EQ(
            failureOf([&data = data] { GFTTStripper::Subset(TTTableDirectory(GBytes(data)), std::vector{1}); }).substr(0, 7),
            code);
}
