/*
 * Checks that page contents survive being read into elements and written again, and that visitors
 * see the right elements and faults. Most tests share a fixture with a one-page document, whose
 * resources give meaning to the names in the content strings. ReadContent() turns such a string
 * into elements that carry their own state, and GenerateContent() turns them back into operators.
 * Expected results are compared as text, except in the last test, which renders the page before
 * and after with pdftoppm and so needs that program.
 */
#include "foundation/filters/flate.h"
#include "pdf/content/generator.h"
#include "pdf/content/page_content.h"
#include "pdf/content/parser.h"
#include "pdf/document/content_lexer.h"
#include "pdf/document/document.h"
#include "pdf_file.h"
#include "peers.h"

#include <gtest/gtest.h>

#include <algorithm>

// Builds a page whose resources cover the cases below: object 3 is the resource dictionary, 4 a
// layer that is off by default, 5 the form Box, 6 the pattern Dots and 7 the form Loop. The page's
// contents are object 1010.
static std::string makePageWith(const std::string &contents)
{
    auto objects = makePages(1, "/Resources 3 0 R", "/OCProperties << /OCGs [4 0 R] /D << /OFF [4 0 R] >> >>");
    // Over sets a line width of 7 besides overprinting, which makes a following "7 w" redundant.
    // Tiles is a pattern space over DeviceRGB, so its colours take three numbers and a pattern
    // name.
    objects[3] =
        "<< /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> /Properties << /Layer 4 0 R >>"
        " /ExtGState << /Over << /OP true /OPM 1 /LW 7 >> /Half << /ca 0.5 >> /Mask << /SMask << /S /Alpha /G 5 0 R >> >> >>"
        " /ColorSpace << /Gold [/Separation /Gold /DeviceRGB << /FunctionType 2 /Domain [0 1] /N 1 /C0 [1 1 1] /C1 [1 .8 0] >>]"
        " /Tiles [/Pattern /DeviceRGB] >> /Pattern << /Dots 6 0 R >> /XObject << /Box 5 0 R /Loop 7 0 R >> >>";
    objects[4] = "<< /Type /OCG /Name (Hidden) >>";
    // The matrix doubles the square of 20 units to 40 on the page. It is a transparency group
    // because the soft mask of Mask uses the same form.
    objects[5] =
        makeStream("/Subtype /Form /BBox [0 0 30 30] /Matrix [2 0 0 2 0 0] /Group << /S /Transparency >>", "0 0 20 20 re f");
    // PaintType 2 means that the cell has no colour of its own and is painted in the one given
    // with scn.
    objects[6] = makeStream("/PatternType 1 /PaintType 2 /TilingType 1 /BBox [0 0 4 4] /XStep 6 /YStep 6 /Resources << >>",
                            "0 0 3 3 re f");
    // Calls itself twice, so a reader that followed each call would never come to an end.
    objects[7] = makeStream("/Subtype /Form /BBox [0 0 1 1]", "/Loop Do /Loop Do");
    objects[1010] = makeStream("", contents);
    return makeFile(objects);
}

static std::string toOneLine(std::string text)
{
    std::ranges::replace(text, '\n', ' ');
    return text;
}

// The order of the members matters: the document is read from the folder, the factory belongs to
// the document, and the resources need both.
class Content : public testing::Test
{
protected:
    const TemporaryFolder folder;
    GODocument document{folder.Write("in.pdf", makePageWith(""))};
    GOObjectFactory factory{document.GetGADoc()};
    const std::shared_ptr<GOResourceManager> resources = GetPageResources(document.GetPage(0), factory);
};

TEST_F(Content, IsWrittenAgainWithOnlyWhatChanges)
{
    // Input and expected output. In the first case "1 w" is the default, the second "rg" repeats
    // the first, "q 5 w Q" paints nothing, and "s" is spelled out as "h S". A surplus Q is
    // dropped, and a missing Q or EMC is added at the end. TD also sets the leading, so "0 -5 TD"
    // gives "5 TL" and the later ' becomes "0 -5 Td" with Tj. Operators that are unknown or lack
    // operands stay as they are, since readers differ in what they make of them.
    const std::pair<const char *, const char *> cases[] = {
        {"1 w 1 0 0 rg 1 0 0 rg 0 0 m 1 1 l s q 5 w Q", "1 0 0 rg 0 0 m 1 1 l h S"},
        {"/Gold cs .5 scn /Over gs 7 w 0 0 1 1 re f", "/Over gs /Gold cs 0.5 scn 0 0 1 1 re f"},
        {"1 g /Mask gs 0 g /Box Do", "1 g /Mask gs 0 g /Box Do"},
        {"1 g 0 1 1 scn 0 0 1 1 re f", "1 g 0 1 1 scn 0 1 1 scn 0 0 1 1 re f"}, // some readers keep the white
        {"0 0 1 1 re W f /Box Do", "0 0 1 1 re W f /Box Do"},
        {"Q q q 0 0 1 1 re W* n /Box Do", "q q 0 0 1 1 re W* n /Box Do Q Q"},
        {"/OC /Layer BDC q 2 0 0 2 0 0 cm /Box Do Q EMC /A BMC", "/OC /Layer BDC q 2 0 0 2 0 0 cm /Box Do Q EMC /A BMC EMC"},
        {"BT /F 9 Tf 0 -5 TD (a) Tj [(b) 3] TJ (c) ' ET", "BT 5 TL /F 9 Tf 0 -5 Td (a) Tj [(b) 3 ] TJ 0 -5 Td (c) Tj ET"},
        {"BT /F 9 Tf (a) Tj 1 g /OC /Layer BDC (b) Tj 0 g EMC ET", "BT /F 9 Tf (a) Tj 1 g /OC /Layer BDC (b) Tj 0 g EMC ET"},
        {"3 w q 0 0 m 1 1 l S Q q 0 0 m 1 1 l S Q", "3 w q 0 0 m 1 1 l S Q q 0 0 m 1 1 l S Q"},
        {"/Tiles cs 1 0 0 /Dots scn BT (a) Tj 1 0 0 /Dots scn (b) Tj (c) Tj ET",
         "BT /Tiles cs 1 0 0 /Dots scn (a) Tj 1 0 0 /Dots scn (b) Tj (c) Tj ET"},
        {"7 1 0 0 rg /Box Do 0 g /Box Do", "1 0 0 rg /Box Do 0 g /Box Do"},
        {"BX 1 (x) odd EX 0 0 m 1 l 2 2 l S /Lost Do", "BX 1 (x) odd EX 0 0 m 1 l 2 2 l S /Lost Do"},
        {"q 0 0 m 1 l W n Q /Box Do", "q 0 0 m 1 l W n Q /Box Do"},
        {"--5 w 1 w 0 0 m 1 1 l S", "--5 w 1 w 0 0 m 1 1 l S"}, // some readers have taken the 5
        {"BI /W 4 /H 1 /BPC 8 /CS /Gold ID  EI \nEI /Box Do", "BI /W 4 /H 1 /BPC 8 /CS /Gold ID  EI  EI /Box Do"},
    };
    // The same resources serve for reading and writing, so names like /Box stay; the whole output
    // is wrapped in one more q and Q.
    for (const auto &[contents, expected] : cases)
        EXPECT_EQ(toOneLine(GenerateContent(ReadContent(contents, *resources), *resources)),
                  "q " + std::string(expected) + " Q ");
}

TEST_F(Content, ElementsCanBeChangedAndReordered)
{
    GOElements elements = ReadContent("/Box Do 2 0 0 2 0 0 cm /Box Do", *resources);
    std::ranges::reverse(elements);
    // After the reversal this is the first Box, the one without a matrix. Changing its state must
    // leave the other element at the default width of 1, even if the two share state internally.
    elements[1]->state.ChangeTransparency().Set(kNameca, 0.25);
    elements[1]->state.ChangeLine().width = 3;
    EXPECT_EQ(elements[0]->state.Line().width, 1);
    GODocument other;
    GOObjectFactory otherFactory(other.GetGADoc());
    // With no resources to begin with, the generator has to bring the form and the transparency
    // into the other document under new names. Both uses of Box share X0, so it is stored once.
    GOResourceManager empty(otherFactory, GADict());
    EXPECT_EQ(toOneLine(GenerateContent(elements, empty)), "q 2 0 0 2 0 0 cm /X0 Do Q q /GS0 gs 3 w /X0 Do Q ");
    EXPECT_EQ(GAStream(empty.Find(GOResource::XObject, GNameAtom("X0"))->object).GetData(), "0 0 20 20 re f");
}

TEST_F(Content, AVisitorEntersEachFormOnceAndHearsOfFaults)
{
    struct Recorder : GOVisitor
    {
        void Begin(const GOElement &element, const GOProcessingContext &context) override
        {
            kinds.push_back(element.GetKind());
            if (element.GetKind() == GOKind::Path)
                scale = context.matrix.a;
        }
        void Failed(const GException &error) override { faults.push_back(GError(error.GetCode())); }

        std::vector<GOKind> kinds;
        std::vector<GError> faults;
        double scale = 0;
    } recorder;
    ParseContent("3 0 0 3 0 0 cm /Box Do /Loop Do /Lost gs (w) w", *resources, recorder);
    using enum GOKind;
    // Box is entered and shows its path. Loop is entered once, and its two calls of itself are
    // reported as forms but not followed. "/Lost gs" gives no element, just a fault, while "w"
    // with a string counts as an unknown operator.
    EXPECT_EQ(recorder.kinds, (std::vector{Form, Path, Form, Form, Form, UnknownOperator}));
    // The page's factor 3 times the form's factor 2.
    EXPECT_EQ(recorder.scale, 6);
    EXPECT_EQ(recorder.faults, (std::vector{GError::ExtGStateMissing, GError::WrongOperands}));
}

TEST_F(Content, AVisitorGoesThroughAWholeDocumentEvenWhenItFails)
{
    struct Recorder : GOVisitor
    {
        // The exception must reach Failed() and not end the visit, so "Failed" comes first in the
        // recorded text and the rest follows.
        void VisitDocument(const GOProcessingContext &) override { throw GSimpleException(GError::General); }
        void Begin(const GOElement &, const GOProcessingContext &context) override
        {
            corner = context.GetDisplayMatrix(GOBox::Media).Map({});
        }
        void VisitAnnotation(const GOProcessingContext &context) override { seen += context.annotation->GetDisplayName(); }
        void VisitBookmark(const GOBookmark &item, const GOProcessingContext &) override { seen += item.GetTitle(); }
        void VisitField(const GOInteractiveFormField &field, const GOProcessingContext &) override
        {
            seen += field.GetFullName();
        }
        void Failed(const GException &) override { seen += "Failed"; }

        std::string seen;
        GPoint corner;
    } recorder;
    // The fixture's page is empty, and without an element Begin() would not be called and the
    // corner would stay unset.
    document.GetPage(0).GetContentStreams().at(0).SetData(GBytes("0 0 1 1 re f"));
    document.GetPage(0).SetRotate(90);
    document.GetOrCreateOutline().AppendChild(GOBookmark(document.GetGADoc(), "Chapter"));
    PrepareSignature(document, "Approval", 0, {});
    ProcessDocument(document, factory, recorder);
    EXPECT_EQ(recorder.seen, "FailedWidgetChapterApproval");
    // Turned clockwise by 90 degrees, the lower left corner comes to the upper left, and the
    // page's width of 200 is now its height.
    EXPECT_EQ(recorder.corner, (GPoint{0, 200}));
}

TEST_F(Content, ADecompressionBombIsRefused)
{
    auto objects = makePages(2);
    // One MiB of spaces, compressed twice. Two of them on the first page are accepted and give no
    // elements; nine on the second are too much, so it is the sum that counts and not the single
    // stream.
    objects[4] = makeStream("/Filter [/FlateDecode /FlateDecode]", Deflate(Deflate(std::string(1 << 20, ' '))));
    objects[10] = "<< /Type /Page /Parent 2 0 R /Contents [4 0 R 4 0 R] >>";
    objects[11] = "<< /Type /Page /Parent 2 0 R /Contents [4 0 R 4 0 R 4 0 R 4 0 R 4 0 R 4 0 R 4 0 R 4 0 R 4 0 R] >>";
    GODocument bomb(folder.Write("bomb.pdf", makeFile(objects)));
    EXPECT_TRUE(ReadPageContent(bomb.GetPage(0), factory).empty());
    EXPECT_EQ(errorOf([&] { ReadPageContent(bomb.GetPage(1), factory); }), GError::InvalidData);
}

TEST(ContentLexer, LooksOnlyOnceForAnEndMarkThatIsMissing)
{
    // Searching the rest of the text for each picture would take longer than a test may.
    constexpr int count = 2'000'000;
    std::string text;
    // Eight bytes per picture make 16 MB. A search to the end from each picture would pass 8 MB on
    // average, about 16 trillion bytes in all.
    for (int image = 0; image < count; ++image)
        text += "ID 0 EI ";
    GOContentLexer lexer(text);
    int found = 0;
    for (GOOperation operation; lexer.Next(operation);)
        found += lexer.TakeImageData({}, true).has_value();
    EXPECT_EQ(found, count);
}

TEST_F(Content, APageLooksAsBeforeWhenItIsGeneratedAnew)
{
    // Combines what is easily lost in rewriting: overprint, transparency, a soft mask, a hidden
    // layer, an uncoloured pattern, clipping by text (7 Tr), also within q and Q inside a text
    // object, and an inline picture of two grey pixels in hex.
    const GPathName before = folder.Write(
        "before.pdf",
        makePageWith(
            "q .7 .1 -.1 .7 9 3 cm /Gold cs .8 scn /Over gs 0 0 60 60 re B /Half gs 50 50 m 90 10 l 90 90 l b Q "
            "q 1 0 0 1 70 0 cm /Mask gs .5 0 0 .5 0 0 cm 0 0 1 rg 0 0 200 200 re f Q /OC /Layer BDC 0 0 200 100 re f EMC "
            "q BT /F 40 Tf 7 Tr 100 50 Td (Clip) Tj ET /Tiles cs 1 0 0 /Dots scn 0 0 200 100 re f Q "
            "q BT /F 30 Tf 7 Tr 100 5 Td q (Scope) Tj Q ET 0 1 0 rg 0 0 200 100 re f Q "
            "BT /F 9 Tf 12 TL 120 30 Td (one) Tj 3 1 (two) \" [(a) -900 (b)] TJ ET [3 1] 0 d 0 95 m 200 95 l S "
            "20 0 0 20 170 5 cm BI /W 2 /H 1 /BPC 8 /CS /G /F /AHx ID 20c0> EI"));
    GODocument changed(before);
    GOObjectFactory objects(changed.GetGADoc());
    GOPage page = changed.GetPage(0);
    StorePageContent(page, objects, ReadPageContent(page, objects));
    changed.Save({.path = folder / "after.pdf"});
    const ShellResult picture = runShell("pdftoppm" + quoted(before));
    // A PPM picture starts with P6. Without this check, two runs that failed alike would count as
    // equal pictures.
    ASSERT_TRUE(picture.output.starts_with("P6")) << picture.output.substr(0, 200);
    // Compared outside the macro, so that a failure doesn't print two binary pictures.
    EXPECT_TRUE(picture.output == runShell("pdftoppm" + quoted(folder / "after.pdf")).output);
}
