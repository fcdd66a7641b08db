/*
 * Checks what page contents draw on: functions, colour spaces, fonts, CMaps, images and stream
 * filters. Most tests write small object bodies into a PDF with openWith, read them through a
 * GOObjectFactory and compare values or shared pointers. The tests of caching count requests to a
 * CountingFinder or look at pointers, so the order of their calls is part of what they check.
 * Malformed input must give an empty result or a particular error.
 */
#include "foundation/filters/flate.h"
#include "pdf/content/image.h"
#include "pdf/content/resource_manager.h"
#include "pdf/objects/compare.h"
#include "pdf/objects/parser.h"
#include "pdf_file.h"

#include <gtest/gtest.h>

// Opens a document whose objects 3, 4 and so on are these.
static GADoc openWith(const std::vector<std::string> &bodies)
{
    const TemporaryFolder folder;
    std::map<int, std::string> objects{{1, "<< /Type /Catalog >>"}};
    // Numbering starts at 3, so a body that mentions 4 0 R means the second one in the list, and 3
    // 0 R in the first body is a reference to itself.
    for (int number = 3; const std::string &body : bodies)
        objects[number++] = body;
    return GADoc(folder.Write("in.pdf", makeFile(objects)));
}

// The range decides how many results are taken from the stack, one for each pair of numbers, and
// clips them. Inputs are clipped to -10 to 10.
static std::string makeCalculator(const std::string &program, const std::string &range = "-1000 1000")
{
    return makeStream("/FunctionType 4 /Domain [-10 10] /Range [" + range + "]", program);
}

TEST(Function, EvaluatesEveryType)
{
    // Computes C0 + x² · (C1 - C0) for each output: 0.5 gives 0.25 and 1 - 0.25 = 0.75. An input
    // of 7 is first clipped to 1, which gives 1 and 0.
    const std::string square = "<< /FunctionType 2 /Domain [0 1] /N 2 /C0 [0 1] /C1 [1 0] >>";
    // In the stitching case 0.875 lies three quarters into the second half, and the reversed
    // encoding 1 0 turns that into 0.25, so the square gives 0.0625 and 0.9375. The sampled case
    // holds 0, 4, 8 and 12 with the first input varying fastest: 0.5 · 4 + 0.25 · 8 = 4. The
    // calculator with roll ends with 1 and 5 on its stack, and the range 0 to 3 clips the 5. In
    // the last one 7.9 becomes 7, 3, 24 and 29, the false condition skips its block, and the sine
    // of 90 degrees adds 1.
    const struct
    {
        std::string function;
        std::vector<double> inputs;
        std::vector<double> outputs;
    } cases[] = {
        {"/Identity", {3, 4}, {3, 4}},
        {square, {0.5}, {0.25, 0.75}},
        {square, {7}, {1, 0}},
        {"<< /FunctionType 3 /Domain [0 1] /Bounds [0.5] /Encode [0 1 1 0] /Functions [4 0 R 4 0 R] >>",
         {0.875},
         {0.0625, 0.9375}},
        {makeStream("/FunctionType 0 /Domain [0 1 0 1] /Range [0 15] /Size [2 2] /BitsPerSample 4", "\x04\x8c"),
         {0.5, 0.25},
         {4}},
        {makeCalculator("{ dup 0 gt { 2 mul } { neg } ifelse }"), {-3}, {3}},
        {makeCalculator("{1 2 3 -1 roll 2 index add exch pop % remark\n}", "0 9 0 3"), {4}, {1, 3}},
        {makeCalculator("{ cvi 2 idiv 3 bitshift 5 xor true not { pop 0 } if 90 sin add }"), {7.9}, {30}},
    };
    for (const auto &[function, inputs, outputs] : cases) {
        // The square is object 4 in each document, where the stitching function looks for both of
        // its parts.
        const GADoc document = openWith({function, square});
        EXPECT_EQ(GOFunction::Read(document.GetObject(3)).value().Evaluate(inputs), outputs) << function;
    }
}

TEST(Function, RefusesWhatIsMalformedOrEndless)
{
    // In order: an unknown type, a stitching function made of itself, a sample table far larger
    // than its one byte of data, a table one byte short, a block that no operator uses, and
    // nesting deep enough to exhaust a careless recursive reader.
    for (const std::string &function :
         {std::string("<< /FunctionType 1 /Domain [0 1] >>"),
          std::string("<< /FunctionType 3 /Domain [0 1] /Bounds [0.5] /Encode [0 1 0 1] /Functions [3 0 R 3 0 R] >>"),
          makeStream("/FunctionType 0 /Domain [0 1 0 1] /Range [0 1] /Size [65536 65536] /BitsPerSample 8", "x"),
          makeStream("/FunctionType 0 /Domain [0 1] /Range [0 1] /Size [2] /BitsPerSample 8", "x"), makeCalculator("{ 1 { 2 } }"),
          makeCalculator(std::string(50000, '{'))})
        EXPECT_FALSE(GOFunction::Read(openWith({function}).GetObject(3))) << function.substr(0, 99);
    // These programs have sound syntax and fail only when run: one leaves no result, one divides
    // by zero, and one doubles its stack seven times, from 1 value to 128.
    for (const char *program : {"{ pop }", "{ 0 div }", "{ 1 copy 2 copy 4 copy 8 copy 16 copy 32 copy 64 copy }"}) {
        const GADoc document = openWith({makeCalculator(program)});
        EXPECT_EQ(errorOf([&] { GOFunction::Read(document.GetObject(3))->Evaluate(std::array{1.0}); }),
                  GError::InvalidPostScriptFunction);
    }
}

TEST(ObjectFactory, KnowsColourSpacesByTheirForm)
{
    // The bodies become objects 3 to 8. Object 6 is an indexed space that names itself as its
    // base, so following it blindly would never end.
    const GADoc document =
        openWith({"[/Separation /Gold [/ICCBased 4 0 R] << /FunctionType 2 /Domain [0 1] /N 1 >>]", makeStream("/N 4", ""),
                  "[/I /RGB 1 <000000ffffff>]", "[/Indexed 6 0 R 1 <00>]", "[/Pattern]", "[/Pattern /DeviceRGB]"});
    GOObjectFactory factory(document);
    const auto spaceOf = [&](int number) { return factory.GetColorSpace(document.GetObject(number)); };
    // Asking twice must return the same pointer, not just an equal space.
    EXPECT_EQ(spaceOf(3), spaceOf(3));
    // A tint starts at 1, and Equals lets a difference of 0.00001 pass.
    EXPECT_TRUE(spaceOf(3)->GetInitialColor().Equals({GOColorValue::Tint, {1.00001}}));
    // The four components come from /N, as the profile stream is empty.
    EXPECT_EQ(spaceOf(3)->base->GetComponentCount(), 4);
    EXPECT_TRUE(spaceOf(3)->ReadTintTransform());
    // The short names /I and /RGB are understood as Indexed and DeviceRGB.
    EXPECT_EQ(spaceOf(5)->base->family, GOColorSpace::DeviceRGB);
    EXPECT_FALSE(spaceOf(6));
    EXPECT_FALSE(spaceOf(7));
    // A pattern space counts the components of the space beneath it, here the three of DeviceRGB.
    EXPECT_EQ(spaceOf(8)->GetComponentCount(), 3);
    EXPECT_EQ(factory.CreateIndexedSpace(*factory.CreateLabSpace(), 0, "abc")->base->GetInitialColor().kind, GOColorValue::Lab);
}

TEST(ObjectFactory, ClassifiesFontsAndFollowsCMaps)
{
    const GADoc document = openWith({makeStream("/UseCMap 4 0 R", ""), makeStream("", "1 begincidrange <00> <ff> 5 endcidrange"),
                                     makeStream("/UseCMap 5 0 R", ""), makeStream("/UseCMap /Unknown", "")});
    GOObjectFactory factory(document);
    GOFontLibrary &fonts = factory.GetFontLibrary();
    // Object 3 has no ranges of its own and inherits them from object 4, where code 0 maps to 5,
    // so code 2 maps to 7.
    EXPECT_EQ(fonts.GetCMap(document.GetObject(3)).value().GetCID(2, 1), 7);
    // Object 5 inherits from itself and object 6 from a name that cannot be found; both must come
    // back empty.
    EXPECT_FALSE(fonts.GetCMap(document.GetObject(5)));
    EXPECT_FALSE(fonts.GetCMap(document.GetObject(6)));
    // A given /Subtype outweighs the kind of the embedded file. Without one, /FontFile2 or
    // /CharProcs decides, and Type1 is what remains when nothing else tells.
    const std::pair<const char *, GOFontKind> cases[] = {
        {"<< /Subtype /Type1 /FontDescriptor << /FontFile2 1 >> >>", GOFontKind::Type1},
        {"<< /FontDescriptor << /FontFile2 1 >> >>", GOFontKind::TrueType},
        {"<< /CharProcs << >> >>", GOFontKind::Type3},
        {"<< /Subtype /Type0 /DescendantFonts [<< /Subtype /CIDFontType2 >>] >>", GOFontKind::CompositeTrueType},
        {"<< /BaseFont /ABCDEF+Unknown >>", GOFontKind::Type1},
    };
    for (const auto &[font, kind] : cases)
        EXPECT_EQ(factory.GetFontResource(GADict(GAParser(font).ParseObject()))->fontKind, kind) << font;
}

// Knows every CMap and one font, and counts how often it is asked.
struct CountingFinder : GFFontFinder
{
    std::optional<GFFont> FindFont(std::string_view name, GFFontKind kind, const GFDesign &) override
    {
        if (name != "Sans" || kind != GFFontKind::TrueType)
            return std::nullopt;
        ++fontsFound;
        return font;
    }

    std::optional<GFCMap> FindCMap(std::string_view) override
    {
        ++cmapsFound;
        return GFCMap("1 begincidrange <00> <ff> 5 endcidrange");
    }

    // Must stay above font, which is built from it: members are initialised in the order of their
    // declaration.
    const GBytes program = GBytes::OfFile(GPathName("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"));
    const GFFont font{program};
    int fontsFound = 0;
    int cmapsFound = 0;
};

TEST(FontLibrary, KeepsTenIdleCMapsAndReadsAnEvictedOneAgain)
{
    const auto finder = std::make_shared<CountingFinder>();
    GOFontLibrary library(finder);
    const auto get = [&library](int number) { return library.GetCMap(GNameAtom("CMap" + std::to_string(number))); };
    // Holding on to this CMap keeps it from counting as idle, though it is the oldest.
    const std::optional<GFCMap> inUse = get(0);
    for (int number = 1; number <= 12; ++number)
        get(number);
    // Neither request reaches the finder: 0 is still in use and 2 is still kept, so the count
    // stays at the 13 first readings of 0 to 12. Only 1 was evicted, and asking for it below makes
    // 14.
    EXPECT_TRUE(get(0) && get(2));
    EXPECT_EQ(finder->cmapsFound, 13);
    EXPECT_TRUE(get(1));
    EXPECT_EQ(finder->cmapsFound, 14);
}

TEST(FontResource, LoadsItsProgramOnDemandAndFiftyStayLoaded)
{
    const auto finder = std::make_shared<CountingFinder>();
    const GADoc document = GADoc::InitNew();
    GOObjectFactory factory(document, finder);
    // Makes a font whose program is embedded, so that loading it needs no finder, while naming
    // makes one that has to be looked up by name.
    const auto embedding = [&](const GBytes &program) {
        return factory.GetFontResource({{kNameFontDescriptor, GADict{{kNameFontFile2, GAStream(document, GADict(), program)}}}});
    };
    const auto naming = [&factory](const char *name) {
        return factory.GetFontResource({{kNameSubtype, kNameTrueType}, {kNameBaseFont, GNameAtom(name)}});
    };
    EXPECT_THROW(embedding(GBytes("no font"))->GetFont(), GException);
    EXPECT_FALSE(naming("Unknown")->GetFont());

    const auto embedded = embedding(finder->program);
    // The finder knows only "Sans", so the subset prefix has to be removed before it is asked.
    const auto named = naming("ABCDEF+Sans");
    // The order matters: asking for named again at the end leaves embedded as the font used least
    // recently. The second request must not reach the finder, hence the single font found.
    EXPECT_TRUE(named->GetFont() && embedded->GetFont().value().HasGlyphFor(U'ß') && named->GetFont());
    EXPECT_EQ(finder->fontsFound, 1);
    // With these 49, 51 fonts have been loaded, one more than may stay, so embedded is dropped.
    // Loading it again then pushes out named, by now the oldest.
    for (int i = 0; i < 49; ++i)
        naming("Sans")->GetFont();
    EXPECT_TRUE(named->IsLoaded());
    EXPECT_FALSE(embedded->IsLoaded());
    EXPECT_TRUE(embedded->GetFont());
    EXPECT_FALSE(named->IsLoaded());
}

TEST(ObjectFactory, ForgetsWhatNobodyUsesWhenItIsPurged)
{
    const GADoc document = openWith({"[/Indexed [/CalGray << /WhitePoint [1 1 1] >>] 1 <0080>]", "<< /LW 1 >>"});
    GOObjectFactory factory(document);
    const GOColorSpacePtr inUse = factory.GetColorSpace(document.GetObject(3));
    // A weak pointer watches the resource without keeping it alive; until the purge the factory's
    // own reference does that.
    const std::weak_ptr<const GOResource> unused = factory.GetResource(GOResource::ExtGState, document.GetObject(4));
    EXPECT_FALSE(unused.expired());
    factory.PurgeUnused();
    EXPECT_TRUE(unused.expired());
    // The purge must spare the space that inUse still holds, or a second copy of it would appear
    // here.
    EXPECT_EQ(factory.GetColorSpace(document.GetObject(3)), inUse);
}

TEST(ResourceManager, RenamesClashesAndKeepsDefaultSpaces)
{
    const GADoc document = openWith({"<< /ExtGState << /GS0 << /LW 1 >> >> >>", "<< /ExtGState << /GS0 << /LW 2 >> >> >>"});
    GOObjectFactory factory(document);
    GOResourceManager resources(factory, GADict(document.GetObject(3)));
    // Both dictionaries call a different state GS0, so the merged one has to take a new name, and
    // page contents that use it need the returned pair of names.
    const GNameAtom renamed = resources.MergeFrom(GADict(document.GetObject(4))).at(0).newName;
    EXPECT_EQ(renamed.GetText(), "GS1");
    EXPECT_EQ(GADict(resources.Find(GOResource::ExtGState, renamed)->object).GetNumber(kNameLW), 2);

    const GOColorSpacePtr gray = factory.CreateCalGraySpace();
    resources.SetDefaultSpace(GOColorSpace::DeviceGray, gray);
    EXPECT_EQ(resources.GetDefaultSpace(GOColorSpace::DeviceGray), gray);
    // A null pointer removes the default again.
    resources.SetDefaultSpace(GOColorSpace::DeviceGray, nullptr);
    EXPECT_FALSE(resources.GetDefaultSpace(GOColorSpace::DeviceGray));
}

TEST(Image, GivesOneByteForEachSample)
{
    // Runs the image stream in its encoding direction, so that the fax and JPX cases need no
    // prepared binary data.
    const auto encode = [](const GAFilter &filter, const std::string &samples) {
        return NewImageStream(filter, NewMemoryInStream(GBytes(samples)), true)->ReadAll(1000);
    };
    const std::string gray = "/Width 3 /Height 2 /ColorSpace /DeviceGray ";
    // Rows start on a byte boundary: three samples of 4 bits fill 12 bits, and the trailing f in
    // 3f and 6f is padding that must not show up. In the mask, a0 begins with the bits 101 and e0
    // with 111. The JPX image has no /Width or /Height, so its size comes from the encoded data,
    // and its colour profile, object 9, is deliberately broken.
    const GADoc document = openWith({
        makeStream(gray + "/BitsPerComponent 4 /Filter /FlateDecode", Deflate("\x12\x3f\x45\x6f")),
        makeStream("/Width 3 /Height 2 /ImageMask true /Filter /CCITTFaxDecode /DecodeParms << /K -1 /Columns 3 >>",
                   encode({.kind = GAFilterKind::CCITTFax, .fax = {.k = -1, .columns = 3, .rows = 2}}, "\xa0\xe0")),
        makeStream("/Filter /JPXDecode /ColorSpace [/ICCBased 9 0 R]",
                   encode({.kind = GAFilterKind::JPX, .jpx = {3, 2, 1}}, "abcdef")),
        makeStream("/Width 600 /Height 600 /ColorSpace /DeviceGray /BitsPerComponent 8", "few"),
        makeStream("/Width 60000 /Height 60000 /ColorSpace /DeviceGray /BitsPerComponent 8", "few"),
        makeStream("/Width 2000000000 /Height 2000000000 /ColorSpace /DeviceCMYK /BitsPerComponent 16", "few"),
        "<< /N 1 (the colour profile is cut",
    });
    GOObjectFactory factory(document);
    const auto decode = [&](int number) { return NewSampleStream(GAStream(document.GetObject(number)), factory)->ReadAll(1000); };
    EXPECT_EQ(decode(3), "\1\2\3\4\5\6");
    // The length is given because the text contains a zero byte, where a plain literal would end.
    EXPECT_EQ(decode(4), std::string("\1\0\1\1\1\1", 6));
    EXPECT_EQ(decode(5), "abcdef");
    // 360,000 bytes are a believable size, so the shortage shows only while reading. The next
    // image claims 3.6 billion bytes from three, and the last 3.2 · 10^19, which does not even fit
    // into 64 bits; both are refused as invalid.
    EXPECT_EQ(errorOf([&] { decode(6); }), GError::UnexpectedEnd);
    EXPECT_EQ(errorOf([&] { decode(7); }), GError::InvalidData);
    EXPECT_EQ(errorOf([&] { decode(8); }), GError::InvalidData);
}

TEST(Image, TakesItsJBIG2SymbolsFromTheGlobals)
{
    const GADoc document = openWith({
        makeStream(
            "/Width 37 /Height 9 /ImageMask true /Filter [/AHx /JBIG2Decode] /DecodeParms [null << /JBIG2Globals 4 0 R >>]",
            "00000001300001000000130000002500000009000000000000000000000000000002062000010000001c00000025"
            "00000009000000000000000000001000000002a2659bffac"),
        makeStream("/Filter /AHx", "000000000000000000001c000003fffdff02fefefe00000001000000015291ff86f25f7eefffac"),
    });
    GOObjectFactory factory(document);
    // Each sample takes one byte, so the fifth row of this 37 wide image starts at 4 · 37 = 148.
    std::string row = NewSampleStream(GAStream(document.GetObject(3)), factory)->ReadAll(1000).substr(4 * 37, 37);
    std::ranges::replace(row, '\0', '#');
    std::ranges::replace(row, '\1', '.');
    EXPECT_EQ(row, "....######.....######................");

    // Index 1 is the JBIG2 filter, as the hexadecimal one comes first. Writing its parameters for
    // another document has to take the globals along, and they are stored there as decoded bytes,
    // no longer as hexadecimal text.
    const GAFilter filter = GAStream(document.GetObject(3)).GetFilters().at(1);
    const GADoc other = GADoc::InitNew();
    const GAStream globals(filter.WriteParams(other).Get(kNameJBIG2Globals));
    EXPECT_EQ(globals.GetStoredData().View(), GAStream(document.GetObject(4)).GetData());
    EXPECT_EQ(GAFilter{GAFilterKind::JBIG2}.WriteParams(other).GetCount(), 0);
}

TEST(Filters, AnInlineImageKeepsItsAbbreviations)
{
    GADict image(GAParser("<< /F [/AHx /DCT] /W 4 /H 2 /CS /RGB /DP [null << /ColorTransform 0 >>] >>").ParseObject());
    std::vector<GAFilter> filters = ReadFilters(image);
    // The three colours follow from /CS /RGB, as the filter parameters do not give them.
    EXPECT_EQ(filters.at(1).jpeg.colors, 3);
    // Filters are passed in the order of encoding, while the dictionary lists them in the order of
    // decoding. JPEG followed by hexadecimal is therefore written as /AHx and then /DCT, and is
    // read back with JPEG at index 1.
    WriteFilters(image, std::array{filters[1], GAFilter{GAFilterKind::ASCIIHex}});
    EXPECT_EQ(image.GetArray(kNameF).Get(0), kNameAHx);
    EXPECT_EQ(ReadFilters(image).at(1).jpeg.colorTransform, 0);
    // Without filters both /F and /DP go, which leaves /W, /H and /CS.
    WriteFilters(image, {});
    EXPECT_EQ(image.GetCount(), 3);
}

TEST(Filters, DescribeTheirEncodersWithoutTheDefaults)
{
    using enum GAFilterKind;
    // The first case comes out empty because a row of 100 columns means nothing without a
    // predictor.
    const std::pair<GAFilter, std::string> cases[] = {
        {{.kind = Flate, .row = {.columns = 100}}, ""},
        {{.kind = LZW, .predictor = 12, .earlyChange = 0, .row = {100, 3}},
         "/Predictor 12 /Colors 3 /Columns 100 /EarlyChange 0"},
        {{.kind = CCITTFax, .fax = {.k = -1, .blackIs1 = true}}, "/K -1 /BlackIs1 true"},
        {{.kind = DCT, .jpeg = {4, 2, 3, -1, 75}}, "/Colors 3 /Rows 2 /Columns 4 /QFactor 0.5"},
        {{.kind = DCT, .jpeg = {4, 2, 1, -1, 0}}, "/Colors 1 /Rows 2 /Columns 4 /QFactor 50"},
        {{.kind = JPX, .jpx = {4, 2, 4}, .jpxOptions = {0.5, false}},
         "/ColorTransform false /EncodeLosslessly false /Quality 15 /ResProgressionSize 5 /Width 4 /Height 2 /Colors 4"
         " /BitsPerComponent 8 /TileHeight 256 /TileWidth 256 /ColorSpace [<< /Method 12 >>]"},
    };
    for (const auto &[filter, entries] : cases)
        EXPECT_TRUE(IsEquivalent(filter.WriteEncodeParams(), GAParser("<<" + entries + ">>").ParseObject())) << entries;

    const GADoc document = GADoc::InitNew();
    // The 300 bytes are exactly one row for this predictor: 100 columns of 3 colours at one byte
    // each.
    const GAStream recoded(document, GADict(), GBytes(std::string(300, 'x')), std::array{cases[1].first});
    EXPECT_EQ(recoded.GetData(), std::string(300, 'x')) << "LZW is written as plain Flate";
}
