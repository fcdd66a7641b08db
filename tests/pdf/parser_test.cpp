/*
 * Feeds short texts to the parser, the stream measurer and the file scanner and compares the
 * results. The long table goes through rewrite, so an expected text shows the parser's reading and
 * the writer's spelling together, while broken input has to throw GASimpleException. The last two
 * tests depend on byte positions, so a change to their input means counting the offsets again.
 */
#include "pdf/objects/parser.h"
#include "pdf/objects/repair.h"
#include "pdf/objects/syntax.h"

#include <gtest/gtest.h>

// Parses the first object only and ignores what follows it, which is why "5 6" comes back as "5".
static std::string rewrite(std::string_view text)
{
    std::string out;
    GAFileSyntax().Write(GAParser(text).ParseObject(), {}, out);
    return out;
}

TEST(Parser, ReadsEveryKindOfObjectAndWritesItBack)
{
    const std::pair<std::string, std::string> cases[] = {
        {"true", "true"},
        {"null", "null"},
        {"+17", "17"},
        {"-.5", "-0.5"},
        {"3.", "3"},
        {"0.00048828125", "0.00048828125"},
        {"--5-3", "-5"},
        {"[9.5e-05 -7.92E+2 3endobj]", "[0.000095 -792 3]"},
        {"9223372036854775807", "9223372036854775807"},
        {"/A#20B#2F", "/A#20B#2F"},
        {"/A#2", "/A#232"},
        {"/a#0bb#7f", "/a#0Bb#7F"},
        {"(a\\(b(c)\\053\\\r\nd\re)", "(a\\(b\\(c\\)+d\ne)"},
        {"<48 656C6>", "<48656c60>"},
        {"% a remark\r[1 2 R 0 R/N(x)]", "[1 2 R 0 null/N(x)]"},
        {"[7% a remark\n0 R]", "[7 0 R]"},
        {"[7 0 R8 0 R null1 truefalse]", "[7 0 R 8 0 R null 1 true false]"},
        {"<</A 1/B<</C[]>>/A 2>>", "<</A 2/B<</C[]>>>>"},
        {"<</A nan/B 1>>", "<</B 1>>"},
        {"<</A/Univers 55 Roman/B 1>>", "<</A/Univers/B 1>>"},
        {"<</A 1/B 2/A null>>", "<</B 2>>"},
        {"5 6", "5"},
    };
    for (const auto &[text, expected] : cases)
        EXPECT_EQ(rewrite(text), expected) << text;
}

TEST(Syntax, WritesValuesForPageContentsALineEach)
{
    std::string text;
    WriteInline(GAParser("<</A#20B[1.5 true null]/H<0aFF>/S(a\\(b)>>").ParseObject(), text);
    EXPECT_EQ(text, "<< /A#20B [ 1.5\ntrue\nnull\n]\n/H <0aff>/S (a\\(b)\n>>\n");
}

TEST(Parser, RefusesBrokenSyntax)
{
    for (const std::string text : {"", "%only", ")", "<< 1 2 >>", "<< /A 1", "[1 2", "(a", "<4G>", "endobj", "[ endobj"})
        EXPECT_THROW(GAParser(text).ParseObject(), GASimpleException) << text;
    EXPECT_THROW(GAParser(std::string(5000, '[')).ParseObject(), GASimpleException);
}

TEST(Parser, MeasuresStreamsWhoseLengthIsWrong)
{
    // The data begin at 7, 34 and 55. The second stream opens with \r\n and loses the \r\n before
    // endstream; the third opens with a bare \n, so only the final \n is cut off and the \r stays
    // as data.
    const std::string file = "stream\nabcde\nendstream xx stream\r\nfg\r\nendstream stream\nh\r\nendstream";
    GAStreamMeasurer measurer(file);
    const auto dataFrom = [&](std::uint64_t start, std::optional<std::int64_t> length) {
        return file.substr(start, measurer.FindEnd(start, length) - start);
    };
    EXPECT_EQ(dataFrom(7, 5), "abcde");
    EXPECT_EQ(dataFrom(7, 3), "abcde");
    EXPECT_EQ(dataFrom(7, -1), "abcde");
    EXPECT_EQ(dataFrom(34, 99), "fg");
    EXPECT_EQ(dataFrom(55, 99), "h\r");
    EXPECT_EQ(dataFrom(7, {}), "abcde");
}

TEST(FileScanner, NotesWhereInTheFileItSkippedSomething)
{
    // The 100 is added to the reported positions: "7 0 obj" is at byte 9 of the text and "trailer"
    // at byte 19, giving 109 and 119.
    const GAFileScanner scanner(GBytes("%PDF-1.4\n7 0 obj ]\ntrailer ]"), 100);
    ASSERT_EQ(scanner.GetNotes().size(), 2u);
    EXPECT_EQ(scanner.GetNotes()[0].ToString(), "Corrupt PDF: Invalid object (7, 0) was found at file offset 109");
    EXPECT_EQ(scanner.GetNotes()[1].ToString(), "Corrupt PDF: Invalid trailer was found at offset 119");
}
