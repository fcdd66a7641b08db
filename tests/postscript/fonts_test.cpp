/*
 * Tests the common font class, the character maps and the command line program, with small made-up
 * fonts and a few installed ones. The first tests open data directly and check names, glyph
 * numbers and refusals. The command tests write the samples to a temporary folder, run the program
 * through the shell and often feed the font it wrote to a second call, so that writing and reading
 * are checked together.
 */
#include "foundation/temporary_folder.h"
#include "pdf/fonts/font_finder.h"
#include "postscript/font_checks.h"
#include "postscript/sample_fonts.h"

TEST(GFFont, OpensFacesOfACollectionAndRefusesWhatIsNoFont)
{
    const GBytes collection = GBytes::OfFile(GPathName(kCIDKeyedCollection));
    const int count = GFFont::CountFaces(collection);
    ASSERT_GT(count, 1);
    // Faces count from 0, so count - 1 is the last one and count itself is refused below.
    const GFFont last(collection, count - 1);
    EXPECT_NE(last.GetName(), GFFont(collection).GetName());
    EXPECT_TRUE(last.HasGlyphFor(U'語'));
    EXPECT_EQ(last.GetGlyph("nothing"), -1);
    EXPECT_EQ(failureOf([&] { GFFont(collection, count); }), "700021: font not found");
    EXPECT_EQ(failureOf([] { GFFont{GBytes(std::string(300, 'x'))}; }), "700002: freetype internal error 2, unknown file format");
}

TEST(GFFont, CIDKeyedType1OpensButIsNotEmbedded)
{
    // The binary part has 8 bytes. Each map entry is one byte for the font dictionary and one for
    // the offset, so 00 04 and 00 08 place the only glyph at bytes 4 to 7, just the four bytes of
    // its charstring. lenIV -1 leaves the charstring unencrypted.
    const std::string program = R"(%!PS-Adobe-3.0 Resource-CIDFont
/CIDFontName /Foo def /CIDFontType 0 def /FontBBox [0 0 1000 1000] def
/CIDMapOffset 0 def /FDBytes 1 def /GDBytes 1 def /CIDCount 1 def
/FDArray 1 array dup 0
%ADOBeginFontDict
4 dict begin /FontMatrix [0.001 0 0 0.001 0 0] def
/Private 4 dict dup begin /lenIV -1 def /SubrMapOffset 0 def /SDBytes 1 def /SubrCount 0 def end def
currentdict end put def
(Binary) 8 StartData )" + assemble("#00 #04 #00 #08 0 100 hsbw endchar") +
                                "\n%%EndData\n%%EndResource\n";
    const GFFont font{GBytes(program)};
    EXPECT_EQ(font.GetKind(), GFFontKind::CIDType1);
    EXPECT_EQ(failureOf([&] { font.CreateEmbeddableProgram(std::vector{0}, "Bar"); }),
              "700103: CID-keyed Type 1 fonts cannot be embedded");
}

TEST(GFFont, NamesLoseSubsetPrefixesAndKnowTheirAliases)
{
    // Prefixes are removed repeatedly, but only those of six capitals: the small b ends it.
    EXPECT_EQ(StripSubsetPrefix("ABCDEF+GHIJKL+AbCDEF+Foo"), "AbCDEF+Foo");
    EXPECT_EQ(GetBase14AliasNames("Arial,Bold").at(0), "Helvetica-Bold");
    EXPECT_TRUE(GetBase14AliasNames("").empty());
}

TEST(GFCMap, LaterEntriesAndChildrenWinAndCirclesEnd)
{
    // The two maps name each other as parent, so looking up the parents has to notice the circle.
    struct Finder : GFFontFinder
    {
        std::optional<GFCMap> FindCMap(std::string_view name) override
        {
            if (name == "Child")
                return GFCMap("/Parent usecmap 1 begincidchar <0101> 7 endcidchar 1 beginbfchar <41> <0041> endbfchar");
            return GFCMap("/Child usecmap << /Registry (a <00> 1) >> 1 beginnotdefrange <00> <1f> 1 endnotdefrange % <20> 9\n"
                          "3 begincidrange <0100><01ff>500 <20> <7e> 1 <30> <39> 900 <ff> <00> 5 endcidrange");
        }
    };
    const GFCMap map = Finder().FindCMapWithParents("Child").value();
    // The child's 7 replaces the parent's 501 for 0101. For 31 the later range wins with 900 + 1,
    // while 3a lies behind it and gets 1 + 0x3a - 0x20 = 27. The same number 21 in two bytes is
    // another code. The reversed range from ff to 00 covers nothing, and neither the string nor
    // the comment is taken for an entry.
    const std::tuple<int, int, int> cases[] = {{0x101, 2, 7}, {0x102, 2, 502}, {0x21, 1, 2}, {0x31, 1, 901},
                                               {0x3a, 1, 27}, {0x21, 2, 0},    {0x10, 1, 1}, {0xff, 1, 0}};
    for (const auto &[code, bytes, id] : cases)
        EXPECT_EQ(map.GetCID(code, bytes), id) << code;
}

TEST(FontCommands, GiveAResultOrACodedError)
{
    const TemporaryFolder folder;
    folder.Write("good.ps", "1 2 add =");
    folder.Write("bad.ps", "{} loop");
    folder.Write("plain.pfa", plainSample().Write());
    folder.Write("mm.pfa", multipleMasterSample().Write());
    // Each case gives the command, its exit status and the start of its output. The endless
    // program drops standard output, so its report must come through standard error. Behind "||",
    // the test for the file "none" fails with status 1 only if the refused command left no such
    // file.
    const std::tuple<std::string, int, std::string> cases[] = {
        {"probe ps good.ps good.ps", 0, "3\n3\n"},
        {"probe --limit scriptSteps=1000 ps bad.ps >/dev/null", 1,
         "1300003: Corrupt font: PostScript error (%% [ Error: timeout"},
        {"probe t1subset plain.pfa ABCDEF+Foo out B && probe glyph out 1", 0,
         "width 500\n0 0 moveto\n0 50 lineto\n9 50 lineto\nclosepath\n"},
        {"probe mminstance mm.pfa out Weight=900 Width=300 && probe glyph out 1", 0, "width 601\n"},
        {"probe mminstance plain.pfa none || test -e none", 1, "700022: font format not supported\n"},
        {"probe cffsubset " + kURWOpenType + "NimbusSans-Regular.otf X out 5 && probe glyph out 5", 0, "width 556\n"},
        {"probe cffsubset plain.pfa X out 5", 1, "700030: font format is not OpenType\n"},
        {"probe ttsubset " + kDejaVu + "DejaVuSans.ttf out 36 && probe glyph out 36", 0, "width 1401\n"},
    };
    for (const auto &[command, status, start] : cases) {
        // The shell function lets the cases write "probe" for the program's full call, and after
        // the cd its files have short names inside the temporary folder.
        const CommandResult result =
            runCommand("cd " + (folder / "").GetNativeString() + "; probe() { " PROBE_PROGRAM " \"$@\"; }; " + command);
        EXPECT_EQ(result.status, status) << command;
        EXPECT_EQ(result.output.substr(0, start.size()), start) << command;
    }
}
