/*
 * Draws short charstrings and compares the outline, written as text, with an expected start.
 * draw() assembles the readable form, interprets it with the data of a sample font, optionally
 * hinted for a matrix, and turns an exception into its code and description, so that drawings and
 * refusals stand in the same tables. The compact font tests at the end read whole font files, good
 * and damaged, without drawing.
 */
#include "foundation/errors/limits.h"
#include "pdf/postscript/charstrings/cff.h"
#include "pdf/postscript/charstrings/hinting.h"
#include "pdf/postscript/type1/type1_font.h"
#include "postscript/font_checks.h"
#include "postscript/sample_fonts.h"

// Subroutine 1 opens the flex and each call of 2 records a point. The first move goes to the
// reference point 50 0, the next one back to 20 0, and the others on to 30 -3, 50 -3, 70 -3, 80 0
// and 100 0, which makes two curves. The closing call gives the flex height 50 and the end point
// 100 0.
static const std::string kFlex =
    "1 callsubr 50 0 rmoveto 2 callsubr -30 0 rmoveto 2 callsubr 10 -3 rmoveto 2 callsubr 20 0 rmoveto 2 callsubr "
    "20 0 rmoveto 2 callsubr 10 3 rmoveto 2 callsubr 20 0 rmoveto 2 callsubr 50 100 0 0 callsubr ";

// Returns the outline, or the failure.
static std::string draw(const std::string &text, const Type1FontReferenceData &font, const GMatrix *matrix = nullptr)
{
    std::string result;
    const std::string failure = failureOf([&] {
        const GFOutline outline = matrix ? GetHintedOutline(assemble(text), font, *matrix) : GetOutline(assemble(text), font);
        // Set as the last step, so a charstring that throws leaves this empty and the failure
        // stands alone. The width loses its fraction: 1414.2 becomes 1414.
        result = std::to_string(static_cast<int>(outline.width)) + ": " + describe(outline.path);
    });
    return result + failure;
}

TEST(Charstrings, Type1IsDrawnOrRefusedWithItsCode)
{
    SampleType1 sample = plainSample();
    sample.subrs.push_back("8 callsubr return");
    // Code 67 is C itself, so this accented glyph is built from itself.
    sample.glyphs["C"] = "0 0 hsbw 0 0 0 67 67 seac";
    const GFType1Font font(sample.Write());
    // An expected text is only compared as a prefix, so a bare code leaves the description open.
    // In the first case the accent starts at 20 + 100 = 120, the side bearing plus the accent's
    // offset. After closepath the current point stays at 35 30: the new subpath is opened at the
    // old start 10 0, but its first line goes to 35 37. 98304 divided by 65536 gives the length
    // 1.5.
    const std::pair<std::string, std::string> cases[] = {
        {"20 600 hsbw 30 100 10 65 194 seac", "600: M 20 0 L 120 0 L 120 700 Z M 120 730 L 160 790 L 180 790 Z"},
        {"0 100 hsbw 0 hmoveto " + kFlex + "9 vlineto endchar", "100: M 0 0 C 20 0 30 -3 50 -3 C 70 -3 80 0 100 0 L 100 9 Z"},
        {"0 90 hsbw 10 hmoveto 20 30 rlineto 5 hlineto closepath 7 vlineto 5 hlineto endchar",
         "90: M 10 0 L 30 30 L 35 30 Z M 10 0 L 35 37 L 40 37 Z"},
        {"1 2 70 0 sbw 1 2 2 12 callothersubr 0 13 callothersubr 3 4 callsubr 98304 65536 div hlineto", "70: M 1 2 L 2.5 2 Z"},
        {"1 rlineto", "1300001: Corrupt font: Type 1 charstring stack underflow (Corrupt font: Type 1 charstring stack "
                      "underflow. Operator:  rlineto)"},
        {"1 2 3 4 5 6 hvcurveto", "1300002"},
        {"99 callsubr", "1300019"},
        {"8 callsubr", "1300020"},
        {"0 0 0 67 67 seac", "1300020"},
        {"0 0 0 65 90 seac", "1300020"},
        {"return", "1300020"},
        {"1 32 put", "1300020"},
        {"#f7", "1300020"},
        {"1 1 blend", "1300004"},
        {"pop", "1300003: Corrupt font: PostScript error (%% [ Error: invalidfont; POP in type1font not supported ] %%)"},
        {"1 1 14 callothersubr",
         "1300003: Corrupt font: PostScript error (%% [ Error: invalidfont; CALLOTHERSUBR not supported ] %%)"},
    };
    for (const auto &[text, expected] : cases)
        EXPECT_EQ(draw(text, font).substr(0, expected.size()), expected) << text;
}

TEST(Charstrings, Type2IsDrawnOrRefusedWithItsCode)
{
    // Operator 20 sets the default width 300, and 21 the nominal width 500 to which a width in the
    // charstring is added: a leading 10 gives 510.
    const std::string widths = assemble("300 #14 500 #15");
    const GFType1CompactFont font(
        GBytes(writeCompactFont({"endchar", "5 hlineto endchar", "7 vlineto endchar"}, {"3 hlineto return"}, {}, widths)));
    // The operands 3 4 before hintmask are a second stem, so one mask byte follows; the next five
    // bytes are the number 1.5. Subroutine numbers are biased by 107: -107 calls number 0, and
    // -108 asks for -1. In flex1 the first five steps sum to 25 across and 30 up. The greater sum
    // decides, so the last operand 11 goes up to 41 and x returns to 0. Division by zero gives 0,
    // which leaves the long arithmetic case at height 0 with 9 + 11 = 20 across.
    const std::pair<std::string, std::string> cases[] = {
        {"endchar", "300: "},
        {"10 1 2 hstem 3 4 hintmask #0e #ff #00 #01 #80 #00 hmoveto -107 callgsubr endchar", "510: M 1.5 0 L 4.5 0 Z"},
        {"9 1 2 hstem 10 20 32 33 endchar", "509: M 0 0 L 5 0 Z M 10 20 L 10 27 Z"},
        {"1 2 3 4 5 6 7 hflex 1 2 3 4 5 6 7 8 9 hflex1",
         "300: M 0 0 C 1 0 3 3 7 3 C 12 3 18 0 25 0 C 26 2 29 6 34 6 C 40 6 47 14 56 0 Z"},
        {"1 2 3 4 5 6 7 8 9 10 11 flex1", "300: M 0 0 C 1 2 4 6 9 12 C 16 20 25 30 0 41 Z"},
        {"1 2 3 3 1 roll hlineto", "300: M 0 0 L 3 0 L 3 1 L 5 1 Z"},
        {"9 sqrt 4 put 4 get dup mul 1 0 div 1 2 3 4 ifelse 2 index -2 abs neg sub exch drop hlineto",
         "300: M 0 0 L 9 0 L 20 0 Z"},
        {"-108 callsubr",
         "1300022: Corrupt font: CFF font unknown sub-routine (Corrupt font: CFF font unknown local subroutine: -1)"},
        {"0 0 32 256 endchar", "1300027"},
        {"999 dup mul dup mul dup mul dup mul", "1300028"},
        {"1 dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup "
         "dup dup "
         "dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup dup 1",
         "1300000"},
    };
    for (const auto &[text, expected] : cases)
        EXPECT_EQ(draw(text, font.GetReferenceData(0)).substr(0, expected.size()), expected) << text;
}

TEST(Charstrings, SubroutinesThatMultiplyEndAtTheLimit)
{
    SampleType1 sample;
    // Nine subroutines, 5 to 13, each call the next one 20 times, and the last calls number 3.
    // That makes 20 to the 9th calls at a small depth, so a limit on nesting wouldn't end them;
    // the count of steps must.
    for (int number = 5; number < 14; ++number) {
        sample.subrs.emplace_back();
        for (int call = 0; call < 20; ++call)
            sample.subrs.back() += std::to_string(number < 13 ? number + 1 : 3) + " callsubr ";
    }
    const GFType1Font font(sample.Write());
    const GLimits original = GLimits::Get();
    GLimits::Set({.scriptSteps = 100'000});
    EXPECT_NE(draw("5 callsubr", font).find("timeout"), std::string::npos);
    // The limits are shared by the whole process, so later tests would run with the small one.
    GLimits::Set(original);
}

TEST(Charstrings, HintingPutsStemsAndHeightsOnPixels)
{
    SampleType1 sample;
    sample.privateEntries = "/StdVW [100] def /OtherBlues [-215 -200] def";
    const GFType1Font font(sample.Write());
    // Two horizontal and two vertical stems, with an outline that touches both edges of each. The
    // bottom lies 5 units below the baseline, and the vertical stems are 90 and 110 wide around
    // the standard 100.
    const std::string frame =
        "0 1000 hsbw -5 80 hstem 625 80 hstem 130 90 vstem 730 110 vstem 130 -5 rmoveto 90 hlineto 80 vlineto "
        "510 550 rlineto 110 hlineto 80 vlineto endchar";
    const std::string three =
        "0 1000 hsbw 100 100 440 100 780 100 vstem3 100 hmoveto 100 hlineto 240 hlineto 100 hlineto 240 hlineto endchar";
    // Builds a glyph of nothing but vertical lines at x 0, so that the expected text shows where
    // each height lands. The steps are relative, beginning at the start height.
    const auto rise = [](const std::string &hints, int start, std::initializer_list<int> steps) {
        std::string text = "0 1000 hsbw " + hints + " " + std::to_string(start) + " vmoveto ";
        for (const int step : steps)
            text += std::to_string(step) + " vlineto ";
        return text + "endchar";
    };
    // Shaded glyphs declare thousands of stems.
    std::string shaded;
    for (int stem = 0; stem < 5000; ++stem)
        shaded += "0 80 hstem ";
    // Stems that each replace the one before, less than a pixel away.
    std::string row = "0 1000 hsbw 0 hmoveto ";
    // Othersubr 3 announces a replacement of the hints. At scale 0.02 the stems are 0.2 pixels
    // wide and begin 0.8 pixels apart.
    for (int left = 0; left < 400; left += 40)
        row += "3 1 3 callothersubr pop callsubr " + std::to_string(left) + " 10 vstem 40 hlineto ";
    const GMatrix small{0.02, 0, 0, 0.02, 0, 0};
    const GMatrix tiny{0.004, 0, 0, 0.004, 0, 0};
    // Each case holds the charstring, the matrix and the start of the result. In the slanted frame
    // the slant 0.2 would move the top at height 14 by 2.8 pixels; it's fitted to 3, so height 2
    // moves by 3/14 * 2 = 0.42857. The frame turned by 45 degrees has no stems along the pixels
    // and keeps its coordinates. A flex 3 units deep stays below half a pixel at scale 0.1 and
    // becomes a line, but reaches 0.6 at scale 0.2 and stays curved.
    const std::tuple<std::string, GMatrix, std::string> cases[] = {
        // The overshoots are suppressed, and both vertical stems snap to the standard width.
        {frame, {0.02, 0, 0, 0.02, 0, 0}, "20: M 2 0 L 4 0 L 4 2 L 15 12 L 17 12 L 17 14 Z"},
        {frame, {0, 0.02, -0.02, 0, 0, 0}, "20: M 0 2 L 0 4 L -2 4 L -12 15 L -12 17 L -14 17 Z"},
        {frame, {0.02, 0, 0.004, 0.02, 0, 0}, "20: M 2 0 L 4 0 L 4.42857 2 L 17.57143 12 L 19.57143 12 L 20 14 Z"},
        {frame, {1, 1, -1, 1, 0, 0}, "1414: M 135 125 L 225 215"},
        {three, {0.011, 0, 0, 0.011, 0, 0}, "11: M 1 0 L 2 0 L 5 0 L 6 0 L 9 0 Z"},
        {"0 100 hsbw 0 hmoveto " + kFlex + "endchar", {0.1, 0, 0, 0.1, 0, 0}, "10: M 0 0 L 10 0 Z"},
        {"0 100 hsbw 0 hmoveto " + kFlex + "endchar", {0.2, 0, 0, 0.2, 0, 0}, "20: M 0 0 C 4 0 6 -1 10 -1 C 14 -1 16 0 20 0 Z"},
        {"0 100 hsbw 0 hmoveto " + kFlex + "endchar", {0.2, 0, 0, 0.2, 0, 0.25}, "20: M 0 0.25 C 4 0.25 6 -0.25 10 -0.25 C"},
        // The free edges of ghosts at the zones lie in proportion.
        {rise("0 20 hstem 300 80 hstem 680 20 hstem", 0, {20, 280, 80, 300, 20}), small,
         "20: M 0 0 L 0 0.4 L 0 6 L 0 8 L 0 13.6 L 0 14 Z"},
        // Between two bottom zones every edge gets its own pixel, except across a gap of 20 units.
        {rise("-200 30 hstem -160 30 hstem 0 80 hstem", -200, {30, 10, 30, 130, 80}), small,
         "20: M 0 -4 L 0 -3 L 0 -2 L 0 -1 L 0 0 L 0 2 Z"},
        {rise("-200 30 hstem -150 30 hstem 0 80 hstem", -200, {30, 20, 30, 120}), small, "20: M 0 -4 L 0 -3 L 0 -2 L 0 0 Z"},
        // Six edges in three pixels: only the outer two are fitted.
        {rise("0 80 hstem 300 80 hstem 620 80 hstem", 0, {80, 220, 80, 240, 80}), tiny,
         "4: M 0 0 L 0 0.32 L 0 1.2 L 0 1.52 L 0 2.68 L 0 3 Z"},
        // Two stems within one pixel don't decide on the slant of the whole glyph.
        {rise("0 20 hstem 40 20 hstem", 0, {60, 640}), {0.02, 0, 0.004, 0.02, 0, 0}, "20: M 0 0 L 1 1 L 3.56 13.8 Z"},
        {row + "100 vlineto endchar", small,
         "20: M 0 0 L 1.6 0 L 2.6 0 L 3.6 0 L 4.6 0 L 5.6 0 L 6.6 0 L 7.6 0 L 8.6 0 L 8.6 2 Z"},
        // An accent that begins just before its width ends.
        {"394 401 hsbw 0 54 vstem 141 54 vstem 0 hmoveto 195 hlineto 100 vlineto endchar", small, "8: M 7 0 L 12 0 L 12 2 Z"},
        {rise(shaded, 0, {80}), small, "20: M 0 0 L 0 2 Z"},
        // Outer edges that round to the same pixel are parted, upward from 1.04 and downward from 0.84.
        {rise("260 30 hstem 310 30 hstem", 260, {80}), tiny, "4: M 0 1 L 0 2 Z"},
        {rise("210 30 hstem 260 30 hstem", 210, {80}), tiny, "4: M 0 0 L 0 1 Z"},
    };
    for (const auto &[text, matrix, expected] : cases)
        EXPECT_EQ(draw(text, font, &matrix).substr(0, expected.size()), expected) << text;
}

TEST(Charstrings, OperatorsAreNamedAndCommandsThatNoFormatHasToo)
{
    EXPECT_EQ(GetOperatorName(CharstringOp::SetCurrentPoint), "setcurrentpoint");
    // Operators of two bytes are numbered from 32 on, so 32 + 25 is the command 12 25.
    EXPECT_EQ(GetOperatorName(CharstringOp(32 + 25)), "UNKNOWN_12_25");
    EXPECT_EQ(GetOperatorName(CharstringOp::Number), "");
}

TEST(CompactFont, DictsAreReadWithRealsAndPrograms)
{
    // Reals are packed in half bytes: e2 a2 5f reads as minus, 2, point, 2, 5, end, and 1c 3f as
    // 1E-3. Byte 1f starts a charstring program whose result is the operand, here 6 * 7 = 42 for
    // UniqueID.
    const std::string entries = assemble("#1e #e2 #a2 #5f #0c #02 #1e #1c #3f #0c #03 #1f 6 7 mul endchar #0d");
    const CFFDict top = GFType1CompactFont(GBytes(writeCompactFont({"endchar"}, {}, entries))).GetTopDict();
    EXPECT_EQ(top.Get(CFFKey::ItalicAngle, 0), -2.25);
    EXPECT_EQ(top.Get(CFFKey::UnderlinePosition, 0), 0.001);
    EXPECT_EQ(top.Get(CFFKey::UniqueID, 0), 42);
}

TEST(CompactFont, DamagedDataAreRefused)
{
    const std::string whole = writeCompactFont({"endchar", "1 hlineto endchar"});
    // The damage ranges from cut files to single entries: a charset at offset 32767, far behind
    // the end; 49 operands, one more than a dictionary may hold; a font matrix of four numbers; a
    // program that calls a subroutine; and an odd number of blue values.
    const std::pair<std::string, std::string> cases[] = {
        {"", "1300005"},
        {whole.substr(0, 12), "1300005"},
        {whole.substr(0, whole.size() - 1), "1300005"},
        {writeCompactFont({"endchar"}, {}, assemble("#1c #7f #ff #0f")), "1300005"},
        {writeCompactFont({"endchar"}, {}, std::string(49, '\x8b')), "1300009"},
        {writeCompactFont({"endchar"}, {}, assemble("0 0 0 0 #0c #07")), "1300010"},
        {writeCompactFont({"endchar"}, {}, assemble("#1f 0 callsubr")), "1300013"},
        {writeCompactFont({"endchar"}, {}, {}, assemble("1 2 3 #06")), "1300021"},
    };
    // The lambda takes the structured binding by an init capture, since not every compiler
    // captures bindings directly.
    for (const auto &[data, code] : cases)
        EXPECT_EQ(failureOf([&data = data] { GFType1CompactFont{GBytes(data)}; }).substr(0, code.size()), code);
    EXPECT_EQ(failureOf([&] { GFType1CompactFont(GBytes(whole), "Bar"); }).substr(0, 7), "1300057");
}
