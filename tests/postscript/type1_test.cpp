/*
 * Checks how Type 1 fonts are unwrapped, read and subsetted, starting from small sample programs
 * that each test alters in one respect. Unwrapping comes first and gives clear text, encrypted
 * part and trailer in one string. The reader then answers questions about glyphs, subroutines and
 * entries, and the writer's output is fed back to it. Errors are compared as whole messages, so
 * their wording is part of what is fixed here.
 */
#include "pdf/postscript/type1/cipher.h"
#include "pdf/postscript/type1/type1_font.h"
#include "pdf/postscript/writers/type1_writer.h"
#include "pdf/postscript/writers/unwrap.h"
#include "postscript/font_checks.h"
#include "postscript/sample_fonts.h"

// Makes a PFB segment: a marker, the type (1 for text, 2 for binary) and a little-endian length of
// four bytes. The upper two are fixed at zero, so the bytes must number less than 65536.
static std::string segment(char type, const std::string &bytes)
{
    return std::string{'\x80', type, static_cast<char>(bytes.size()), static_cast<char>(bytes.size() >> 8), 0, 0} + bytes;
}

TEST(Type1Font, AllThreeWrappingsGiveTheSameFont)
{
    const std::string binary = plainSample().Write();
    const std::size_t start = binary.find("eexec\n") + 6;
    const std::size_t end = binary.find(std::string(512, '0'));
    const std::string clear = binary.substr(0, start);
    const std::string cipher = binary.substr(start, end - start);
    const std::string trailer = binary.substr(end);
    std::string digits;
    // The cases of the two digits differ on purpose, as both must be read. The size is taken after
    // the digits are appended, so a line break follows every 64 digits: at size 64, then at 65 +
    // 64 = 129.
    for (const unsigned char byte : cipher)
        digits.append({"0123456789ABCDEF"[byte >> 4], "0123456789abcdef"[byte & 15]})
            .append(digits.size() % 65 == 64 ? "\n" : "");

    // An empty segment in the middle adds nothing, and what follows the last segment without a
    // marker is dropped.
    EXPECT_EQ(UnwrapType1(segment(1, clear) + segment(1, "") + segment(2, cipher) + segment(1, trailer) + "left over"), binary);
    // Unwrapped hexadecimal differs from the binary form in one byte: a space stands where the
    // line break after eexec was.
    EXPECT_EQ(UnwrapType1(clear + digits + trailer), clear.substr(0, start - 1) + " " + cipher + trailer);
    for (const std::string &program : {binary, clear + digits + trailer})
        EXPECT_EQ(GFType1Font(program).GetCharString("B"), assemble(plainSample().glyphs["B"]));
}

TEST(Type1Font, GetsTheDictionaryThatItsProgramLacks)
{
    std::string program = plainSample().Write();
    // Both the begin and the end go, so that the dictionary stack stays balanced. The definitions
    // between them are then left without a dictionary of their own.
    program.replace(program.find("20 dict begin\n"), 14, " ");
    program.replace(program.find("currentdict end\n"), 16, " ");
    EXPECT_EQ(GFType1Font(program).GetGlyphNames().size(), 5u);
}

TEST(Type1Font, ASlantedCopyOfAnotherFontStaysSlanted)
{
    // The appended code copies the entries of Foo into a new dictionary, replaces the matrix and
    // defines the result as a second font. The matrix must come from that copy, while its five
    // glyphs are those of Foo.
    const GFType1Font font(plainSample().Write() + "/Foo findfont dup length dict begin {def} forall\n"
                                                   "/FontMatrix [0.001 0 0.0002 0.001 0 0] def\n"
                                                   "/Foo-Oblique currentdict end definefont pop");
    EXPECT_EQ(font.GetFontMatrixText(), "0.001 0 0.0002 0.001 0 0");
    EXPECT_EQ(font.GetGlyphNames().size(), 5u);
}

TEST(Type1Font, SaysWhatIsWrongWithIt)
{
    const std::pair<SampleType1, std::string> cases[] = {
        {{.fontEntries = "nonsense"}, "invalidfont; PostScript program did not contain a font"},
        {{.fontEntries = "/Encoding /StandardEncoding def"},
         "invalidfont; Type1 /Encoding entry is of wrong type (should be array)"},
        {{.fontEntries = "currentdict /Encoding undef"}, "invalidfont; Type1 font has no /Encoding entry"},
        {{.fontEntries = "/PaintType 1 def"}, "invalidfont"},
        {{.fontEntries = "/FontBBox [1 2] def"}, "typecheck; Font BBox"},
        {{.fontEntries = "currentdict /FontMatrix undef"}, "undefined; Font Matrix"},
        {{.fontEntries = "2000000000 string"}, "VMerror; PostScript interpreter out of memory for objects"},
        {{.privateEntries = "/BlueValues [1 2 3] def"}, "invalidfont; in Type1ClassicReferenceData::Initialise()"},
        {{}, "undefined; no notdef character in font"},
    };
    for (const auto &[sample, detail] : cases)
        EXPECT_EQ(failureOf([&sample = sample] {
                      // Samples with font entries ask for .notdef and the other two for A. The
                      // empty sample shows that .notdef is needed even when only A is wanted.
                      GFType1Writer::WriteFontProgram(sample.Write(),
                                                      std::vector<std::string>{sample.fontEntries.empty() ? "A" : ".notdef"}, "");
                  }),
                  "1300003: Corrupt font: PostScript error (%% [ Error: " + detail + " ] %%)");
}

TEST(Type1Writer, WritesKeptGlyphsTheirPartsAndTheirSubroutines)
{
    SampleType1 sample = plainSample();
    sample.infoEntries = "/Notice (a \\( b) def /ItalicAngle -12.5 def";
    sample.fontEntries = "/StrokeWidth 1.5 def /Encoding 256 array dup 1 /Aacute put dup 2 /B put dup 3 /acute put def";
    // Blue zones are written as integers cut towards zero: -20.7 becomes -20, where rounding would
    // give -21.
    sample.privateEntries = "/BlueScale 0.039625 def /OtherBlues [-20.7 -10] def /OtherSubrs [{} {(x)}] def";
    // A name given twice is written once. Its parts acute and A come along, but B does not, so
    // code 2 of the encoding falls back to .notdef.
    const std::string subset =
        GFType1Writer::WriteFontProgram(sample.Write(), std::vector<std::string>{"Aacute", "Aacute"}, "ABCDEF+Foo");

    const std::string clear =
        "%!PS-AdobeFont-1.0: ABCDEF+Foo 1.00\n9 dict begin  /FontInfo 2 dict dup begin /Notice (a \\( b) readonly def "
        "/ItalicAngle -12.5 def "
        "end readonly def /FontName /ABCDEF+Foo def /Encoding 256 array 0 1 255 {1 index exch /.notdef put } for\rdup 1 /Aacute "
        "put"
        "\rdup 3 /acute put readonly def /PaintType 0 def /FontType 1 def /FontMatrix [0.001 0 0 0.001 0 0] readonly def "
        "/FontBBox {-9 -250 990 900} readonly def /StrokeWidth 1.5 def  currentdict end \n currentfile eexec\r";
    // The four characters before "dup" are the lead bytes that eexec skips. The text stops where
    // the binary data of subroutine 0 begins.
    const std::string hidden = "5Q adup /Private 10 dict dup begin /RD {string currentfile exch readstring pop} executeonly def "
                               "/ND {noaccess def} executeonly def "
                               "/NP {noaccess put} executeonly def /OtherSubrs [{  } { (x)  } ]  noaccess def /BlueValues [-15 0 "
                               "700 715] def /OtherBlues [-20 -10] def "
                               "/BlueScale .039625 def /password 5839 def /MinFeature {16 16} def /Subrs 8 array dup 0 15 RD ";
    EXPECT_EQ(subset.substr(0, clear.size()), clear);
    // A prefix can be decrypted by itself, because each byte depends only on the encrypted bytes
    // before it.
    EXPECT_EQ(Type1Decrypt(subset.substr(clear.size(), hidden.size()), kEexecKey), hidden);
    EXPECT_TRUE(subset.ends_with(" " + std::string(512, '0') + " cleartomark"));

    const GFType1Font font(subset);
    EXPECT_EQ(font.GetGlyphNames(), (std::vector<std::string_view>{".notdef", "Aacute", "acute", "A"}));
    EXPECT_EQ(font.GetLocalSubr(6).bytes, assemble("700 vlineto return"));
    // Slot 7 holds a bare return, so the array keeps its length and calls by number need no
    // rewriting.
    EXPECT_EQ(font.GetLocalSubr(7).bytes, assemble("return"));
    // Ghostscript serves as an independent judge: the accented glyph must measure the same in the
    // subset as in the full font.
    EXPECT_EQ(measureWithGhostscript(subset, "ABCDEF+Foo", {"Aacute"}),
              measureWithGhostscript(plainSample().Write(), "Foo", {"Aacute"}));
}

TEST(Type1Writer, ANewNameCannotBecomeCode)
{
    // Written as it is, this name would end at the space, and the rest would run as a definition
    // and an unclosed string. It must come back as one name, line break included.
    const std::string name = "ABCDEF+Foo def (\n";
    const GFType1Font font(GFType1Writer::WriteFontProgram(plainSample().Write(), {}, name));
    EXPECT_EQ(font.GetEntry(GFType1Font::Dict::Font, "FontName", GFType1Font::Form::Name), name);
}
