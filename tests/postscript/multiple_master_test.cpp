/*
 * Makes single fonts out of a small handmade multiple master font and compares them with
 * FreeType's own blend, with what Ghostscript draws and with values worked out by hand. A test
 * changes the text of a SampleType1, turns it into bytes with Write and passes these to
 * CreateMMInstance or a font class. Axis values become normalized coordinates and then one weight
 * per master. Weight 500 and Width 600 give 0.6 and 0.75, so the four weights are 0.1, 0.15, 0.3
 * and 0.45, from which the expected entries follow.
 */
#include "foundation/temporary_folder.h"
#include "pdf/fonts/face.h"
#include "pdf/fonts/font.h"
#include "pdf/postscript/multiplemaster/blend_font.h"
#include "pdf/postscript/multiplemaster/type1_program.h"
#include "pdf/postscript/type1/other_subrs.h"
#include "pdf/postscript/type1/type1_font.h"
#include "postscript/font_checks.h"
#include "postscript/sample_fonts.h"

#include <ft2build.h>

#include <freetype/ftmm.h>

using Dict = GFType1Font::Dict;
using Form = GFType1Font::Form;

// A refusal becomes the word "none", so it fits into the same table as the names. Exceptions pass
// through, which the tests with bad subroutines rely on.
static std::string nameOfInstance(const SampleType1 &sample, const GFDesign &design)
{
    const std::optional<std::string> instance = CreateMMInstance(sample.Write(), design);
    return instance ? GFType1Font(*instance).GetEntry(Dict::Font, "FontName", Form::Name) : "none";
}

TEST(MultipleMaster, InstanceEqualsFreeTypesBlendAndLoadsInGhostscript)
{
    const std::string program = multipleMasterSample().Write();
    const GFFace blended(GBytes(program), 0);
    // FreeType 2.12 misreads a design map behind its first segment, so no weight between 500 and 900 is compared.
    for (std::array<FT_Long, 2> design : {std::array<FT_Long, 2>{215, 600}, {900, 700}, {433, 317}}) {
        // FreeType blends the master font itself, so these outlines don't depend on
        // CreateMMInstance. The face keeps the design, which is why it is set before the outlines
        // are fetched in each round.
        ASSERT_EQ(FT_Set_MM_Design_Coordinates(blended.Get(), 2, design.data()), 0);
        const std::string instance = CreateMMInstance(program, {{"Weight", design[0]}, {"Width", design[1]}}).value();
        const GFType1Font font(instance);
        const GFFace face(GBytes(instance), 0);
        // FreeType rounds down to whole units, and the instance to fifths.
        for (const int glyph : {1, 2}) {
            // Glyph 0 is .notdef, so 1 and 2 are A and B. The instance is drawn once through
            // GFType1Font and once through FreeType, so that both readers have to accept it.
            EXPECT_TRUE(
                drawsAlike(GetOutline(font.GetCharString(font.GetGlyphNames()[glyph]), font), blended.GetOutline(glyph), 1.3));
            EXPECT_TRUE(drawsAlike(face.GetOutline(glyph), blended.GetOutline(glyph), 1.3));
        }
        const std::string boxes = measureWithGhostscript(instance, font.GetEntry(Dict::Font, "FontName", Form::Name), {"A", "B"});
        // A box of zeros is what Ghostscript reports for a page without marks, so a glyph that
        // fails to draw shows up here.
        EXPECT_EQ(boxes.find("BoundingBox: 0 0 0 0"), std::string::npos) << boxes;
    }
}

TEST(MultipleMaster, GhostscriptDrawsFlexAndReplacesHintsInAnInstance)
{
    SampleType1 sample = multipleMasterSample();
    // The first rmoveto after "1 callsubr" goes to the flex reference point (50, 0), and the next
    // starts from there: -30 leads to (20, 0), the first control point. The curves then end at
    // (50, -15) and (100, 0). "8 4 callsubr" asks for the hints of subroutine 8.
    sample.glyphs["flex"] = "0 600 hsbw 8 4 callsubr 0 hmoveto 1 callsubr 50 0 rmoveto 2 callsubr -30 0 rmoveto 2 callsubr "
                            "10 -15 rmoveto 2 callsubr 20 0 rmoveto 2 callsubr 20 0 rmoveto 2 callsubr 10 15 rmoveto 2 callsubr "
                            "20 0 rmoveto 2 callsubr 50 100 0 0 callsubr 7 callsubr -100 hlineto closepath endchar";
    // The same two curves without flex, through (20, 0), (30, -15), (50, -15), (70, -15), (80, 0)
    // and (100, 0). Subroutine 8 is called directly here, so neither flex nor hint replacement is
    // involved and the box must still be equal.
    sample.glyphs["curves"] = "0 600 hsbw 8 callsubr 0 hmoveto 20 0 10 -15 20 0 rrcurveto 20 0 10 15 20 0 rrcurveto "
                              "7 callsubr -100 hlineto closepath endchar";
    const std::string instance = CreateMMInstance(sample.Write(), {{"Weight", 500}, {"Width", 600}}).value();
    const std::string box = measureWithGhostscript(instance, "ABCMM_500_600_", {"flex"});
    EXPECT_TRUE(box.starts_with("%%BoundingBox: 199 196 220 267")) << box;
    EXPECT_EQ(box, measureWithGhostscript(instance, "ABCMM_500_600_", {"curves"}));
}

// Ghostscript has flex and hint replacement built in, so the procedures are called here as a rasterizer would call them.
TEST(MultipleMaster, OtherSubrsDrawFlexAndChooseASubroutine)
{
    const TemporaryFolder folder;
    // The operands of callothersubr reach the PostScript stack in reverse, so "50 100 0" for the
    // end of flex is written as 0 100 50 here. The points are absolute, as a rasterizer has
    // already moved to each before it calls procedure 2.
    const std::string program = "/subrs " + std::string(kStandardOtherSubrs) + R"( def
        /call {subrs exch get exec} def
        /show {count array astore {round cvi =only ( ) print} forall} def
        0 0 moveto 1 call
        [[50 0] [20 0] [30 -15] [50 -15] [70 -15] [80 0] [100 0]] {aload pop moveto 2 call} forall
        0 100 50 0 call show
        {show} {} {show} {} pathforall
        8 3 call dup 8 eq exch 3 eq or =only count =only)";
    const CommandResult result = runCommand("gs -q -dBATCH -dNODISPLAY " + folder.Write("call.ps", program).GetNativeString());
    // The first 0 100 is the end point that procedure 0 leaves for setcurrentpoint, as y and x.
    // The path follows without the reference point (50, 0). Procedure 3 may answer with 8 or with
    // 3, and the final 0 is the stack depth, so nothing is left over.
    EXPECT_EQ(result.output, "0 100 0 0 20 0 30 -15 50 -15 70 -15 80 0 100 0 true0");
}

TEST(MultipleMaster, InstanceGetsItsOwnNameIdsAndBlendedEntries)
{
    const std::string instance = CreateMMInstance(multipleMasterSample().Write(), {{"Weight", 500}, {"Width", 600}}).value();
    const Facet::Type1Font font = Facet::Type1Font::Read(instance);
    EXPECT_TRUE(instance.starts_with("%!PS-AdobeFont-1.0: ABCMM_500_600_\n11 dict begin\n/FontName /ABCMM_500_600_ def\n"));
    EXPECT_EQ(font.dicts.fontInfo.Get("FullName"), "(ABC MM_500 wt 600 wd)");
    // The old UniqueID moves into the XUID, followed by the design coordinates times 100, so that
    // instances of one font differ in their identifiers.
    EXPECT_EQ(font.dicts.font.Get("XUID"), "[1 5044000 50000 60000]");
    EXPECT_EQ(font.dicts.font.Get("UniqueID"), "");
    // The left edge is -10 * 0.4 - 20 * 0.6 = -16, and the right one 90 + 150 + 330 + 540 = 1110.
    EXPECT_EQ(font.dicts.font.Get("FontBBox"), "{-16 -250 1110 900}");
    // 40 * 0.4 + 140 * 0.6 = 100. StdHW has just two blend values for four masters, so it keeps
    // its plain 40.
    EXPECT_EQ(font.dicts.privateDict.Get("StdVW"), "[100]");
    EXPECT_EQ(font.dicts.privateDict.Get("StdHW"), "[40]");
    // The second and fourth master are bold and weigh 0.15 + 0.45 = 0.6 together, which is above
    // the ForceBoldThreshold of 0.5.
    EXPECT_EQ(font.dicts.privateDict.Get("ForceBold"), "true");
    EXPECT_EQ(font.encoding.value()[66], "B");
    // Subroutine 5 is written out in its callers, 8 stays for hint replacement, and 9 and 10 are gone.
    ASSERT_EQ(font.subrs.size(), 9u);
    EXPECT_EQ(font.subrs[5], assemble("return"));
    EXPECT_EQ(font.subrs[8], assemble("0 100 vstem return"));
}

TEST(MultipleMaster, DesignIsClampedCompletedOrRefused)
{
    // Axes that aren't given come from DesignVector, here 200 and 500. An unknown axis is ignored,
    // but a missing coordinate without a DesignVector to complete it leaves no instance. The
    // weights 0.5 and 0.4 add up to 0.9, and a master at 0.5 isn't in a corner.
    const std::tuple<std::string, GFDesign, std::string> cases[] = {
        {"", {}, "ABCMM_200_500_"},
        {"", {{"Weight", 5000}, {"Style", 1}}, "ABCMM_900_500_"},
        {"/DesignVector [] def", {{"Weight", 300}}, "none"},
        {"/WeightVector [0.5 0 0.4 0] def", {}, "none"},
        {"/FontInfo 1 dict dup begin /BlendDesignPositions [[0 0][1 0][0 1][0.5 1]] def end def", {{"Weight", 300}}, "none"},
        {"/FontInfo 1 dict dup begin /BlendDesignMap [[][]] def end def", {}, "none"},
    };
    for (const auto &[entries, design, name] : cases) {
        SampleType1 sample = multipleMasterSample();
        // The entries come after the sample's own, so a second DesignVector or WeightVector
        // replaces the first.
        sample.fontEntries += "\n" + entries;
        EXPECT_EQ(nameOfInstance(sample, design), name) << entries;
    }
    EXPECT_EQ(nameOfInstance(plainSample(), {}), "none");
}

TEST(MultipleMaster, SaysWhatItChangedAndWhyThereIsNoInstance)
{
    const std::tuple<std::string, GFDesign, std::string> cases[] = {
        {"", {{"Weight", 5000}}, "lowering ABCMM's Weight to 900"},
        {"", {{"Style", 1}}, "ABCMM has no `Style' axis"},
        {"/DesignVector [] def", {{"Weight", 300}}, "must specify ABCMM's Width coordinate"},
        {"/WeightVector [0.5 0 0.4 0] def", {}, "ABCMM: bad conversion: weight vector doesn't sum to 1"},
        {"/FontInfo 1 dict dup begin /BlendDesignPositions [[0 0][1 0][0 1][0.5 1]] def end def",
         {{"Weight", 300}},
         "ABCMM requires intermediate master conversion programs"},
        {"/FontInfo 1 dict dup begin /BlendDesignMap [[][]] def end def", {}, "ABCMM: bad BlendDesignMap"},
    };
    for (const auto &[entries, design, expected] : cases) {
        SampleType1 sample = multipleMasterSample();
        sample.fontEntries += "\n" + entries;
        std::vector<std::string> messages;
        CreateMMInstance(sample.Write(), design, &messages);
        // Other messages may come along, so the expected one only has to be among them.
        EXPECT_GT(std::ranges::count(messages, expected), 0) << testing::PrintToString(messages);
    }
}

TEST(MultipleMaster, ConversionProgramsGiveTheWeights)
{
    SampleType1 sample = multipleMasterSample();
    // The sample has the subroutines 0 to 10, so the two that are added below get the numbers 11
    // and 12.
    sample.privateEntries += "\n/NDV 11 def /CDV 12 def";
    // The first normalizes the weight as a thousandth, the second shares it between the first two masters.
    sample.subrs.push_back("2 0 2 load 0 get 1000 2 23 callothersubr pop 0 put 0 1 put 1 0 0 2 store endchar");
    // Leaves 1 - x, x, 0 and 0 in the first four places of the array and stores them as the
    // weights.
    sample.subrs.push_back("1 0 1 load 0 get 1 2 1 roll sub 0 get 1 put 0 put 0 2 put 0 3 put 0 0 0 4 store return");
    const GFType1Font font(CreateMMInstance(sample.Write(), {{"Weight", 250}}).value());
    // A weight of 250 is normalized to 0.25, not to the 0.1 of BlendDesignMap, and 40 * 0.75 + 140
    // * 0.25 = 65.
    EXPECT_EQ(font.GetEntry(Dict::Private, "StdVW", Form::Reals), "65");
}

TEST(MultipleMaster, SyntheticFontTakesTheGlyphsOfItsBaseFont)
{
    const std::string base = multipleMasterSample().Write();
    SampleType1 sample = multipleMasterSample();
    sample.glyphs.clear();
    // If the base font is already defined, this code skips its text: two reads of 512 bytes and
    // one of the remaining size - 1024. The base therefore has to be longer than 1024 bytes, and
    // the count must match it exactly.
    sample.privateEntries =
        "FontDirectory /Base known {\n/Base findfont pop true {\nsave userdict /fbufstr 512 string put\n2 {currentfile fbufstr "
        "readstring pop pop} repeat\ncurrentfile " +
        std::to_string(base.size() - 1024) +
        " string readstring pop pop\n"
        "restore } if } if\n" +
        base + "currentfile closefile";
    // The outer font has no glyph but .notdef, so A and B can only come from the base.
    EXPECT_EQ(Facet::Type1Font::Read(sample.Write()).glyphs.size(), 3u);
}

TEST(MultipleMaster, HostileSubroutinesAreRefused)
{
    for (const std::string number : {"-1", "2000000000"}) {
        SampleType1 sample = multipleMasterSample();
        sample.privateEntries += "\ndup " + number + " 1 RD x NP";
        EXPECT_EQ(failureOf([&] { nameOfInstance(sample, {}); }).substr(0, 7), "1300020");
    }
    SampleType1 sample = multipleMasterSample();
    // This is subroutine 7, which now calls itself without end, so the depth of calls has to be
    // limited.
    sample.subrs[2] = "7 callsubr return";
    EXPECT_EQ(failureOf([&] { nameOfInstance(sample, {}); }).substr(0, 7), "1300020");
}

TEST(MultipleMaster, ProgramThatIsCutOffIsRefused)
{
    const std::string program = multipleMasterSample().Write();
    // Finds where the zeros behind the encrypted section begin. Cutting 100 bytes before it takes
    // the code after the glyphs, and 300 takes A and B too.
    const std::size_t end = program.rfind(std::string(512, '0'));
    for (const std::size_t missing : {100, 300})
        EXPECT_EQ(failureOf([&] { CreateMMInstance(program.substr(0, end - missing), {}); }).substr(0, 7), "1300020");
}

TEST(MultipleMaster, FontIsEmbeddedAsItsInstance)
{
    const GFFont font(GBytes(multipleMasterSample().Write()), 0, {{"Weight", 215}, {"Width", 600}});
    EXPECT_EQ(font.GetKind(), GFFontKind::MultipleMaster);
    // The subset is read back as a font of its own, to see that the instance's name and the choice
    // of glyphs both survive embedding.
    const GFFont subset(GBytes(font.CreateEmbeddableProgram(std::vector{font.GetGlyph("A")}, "")));
    EXPECT_EQ(subset.GetName(), "ABCMM_215_600_");
    EXPECT_TRUE(subset.HasGlyphFor('A'));
    EXPECT_FALSE(subset.HasGlyphFor('B'));
}
