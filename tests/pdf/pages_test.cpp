/*
 * Drives documents through GODocument and checks what becomes of their page tree, page labels,
 * layers, document information and XMP metadata. Tests that need special input take the object
 * texts from makePages, change them by object number, pack them with makeFile and open the file
 * from a temporary folder. In those texts object 2 is the root of the page tree and the pages
 * start at object 10. The copying tests then hand source and target to CopyPages and look at the
 * target's dictionaries, or at the bytes that it saves. Tests without such input start from an
 * empty document, whose pages are told apart by their widths.
 */
#include "foundation/filters/flate.h"
#include "pdf/document/document.h"
#include "pdf/document/page_copy.h"
#include "pdf/document/resource_use.h"
#include "pdf_file.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

// "[36 36 48]": the pages below each kid of the root; a page counts as "p".
static std::string shapeOf(const GODocument &document)
{
    // Reads the raw dictionaries instead of asking the document, because page indices alone would
    // not show how the pages are shared out. A kid with its own /Kids is an inner node, and its
    // /Count is printed.
    const GAArray kids = document.GetGADoc().GetRoot().GetDict(kNamePages).GetArray(kNameKids);
    std::string shape;
    for (int i = 0; i < kids.GetCount(); ++i)
        shape += (i ? " " : "") +
                 (kids.GetDict(i).HasKey(kNameKids) ? std::to_string(kids.GetDict(i).Get(kNameCount).GetInteger()) : "p");
    return shape;
}

// Makes pages that can be recognised after they moved: the width is 100 plus the number of pages
// that existed before the insertion, so three pages in a new document are 100, 101 and 102 wide. A
// negative position appends. With a fixed position, a later page lands in front of the earlier
// ones.
static void numberPages(GODocument &document, int count, int at = -1)
{
    for (int i = 0; i < count; ++i)
        document.InsertPage(at < 0 ? document.GetPageCount() : at, {0, 0, 100.0 + document.GetPageCount(), 100});
}

TEST(Pages, FillATreeOfSmallNodes)
{
    GODocument document;
    EXPECT_EQ(document.GetPageCount(), 0);
    // An index beyond the last page must throw, and in an empty document that already holds for 0.
    EXPECT_THROW(document.GetPage(0), GAException);
    numberPages(document, 10);
    EXPECT_EQ(shapeOf(document), "p p p p p p p p p p");
    // Ten pages still hang directly below the root. The eleventh makes the tree split them into
    // nodes of 6 and 5.
    numberPages(document, 1);
    EXPECT_EQ(shapeOf(document), "6 5");
    numberPages(document, 109);
    EXPECT_EQ(shapeOf(document), "36 36 48");
    numberPages(document, 1, 36); // at the edge: into the earlier node
    EXPECT_EQ(shapeOf(document), "37 36 48");
    // The new page was made when 120 pages existed, so it is 220 wide. The page that was at index
    // 36 before, with a width of 136, has moved on to 37.
    EXPECT_EQ(document.GetPage(36).GetBox(GOBox::Media).Width(), 220);
    EXPECT_EQ(document.GetPage(37).GetBox(GOBox::Media).Width(), 136);
}

// Eleven pages form nodes of 6 and 5. Deleting the first six empties the first node, which must
// vanish from the root's kids instead of staying with a count of 0. The remaining node is kept
// although it is the only one.
TEST(Pages, AreDeletedWithTheNodesTheyEmpty)
{
    GODocument document;
    numberPages(document, 11);
    // Holds the dictionary and not the index, since the deletions below move this page from 10 to
    // 4.
    const GADict last = document.GetPage(10).GetDictionary();
    for (int i = 0; i < 6; ++i)
        document.DeletePage(0);
    EXPECT_EQ(shapeOf(document), "5");
    EXPECT_EQ(document.GetPageIndex(last), 4);
    // The root's count has to follow too: 11 pages less 6.
    EXPECT_EQ(document.GetGADoc().GetRoot().GetDict(kNamePages).Get(kNameCount).GetInteger(), 5);
}

TEST(Pages, KeepWhatTheyInheritWhenTheTreeChanges)
{
    const TemporaryFolder folder;
    auto objects = makePages(2, "/Rotate 90");
    // Offset 3 lies just behind the opening "<< ", so the entries become part of the tree's root
    // node, from which pages inherit.
    objects[2].insert(3, "/Rotate 180 /Resources << /Font << >> >> ");
    // Takes the rotation, 10 characters long, out of the second page. That page now inherits 180
    // from the root, while the first one overrides it with its own 90.
    objects[11].replace(objects[11].find("/Rotate 90"), 10, "");
    GODocument document(folder.Write("in.pdf", makeFile(objects)));
    EXPECT_EQ(document.GetPage(1).GetRotate(), 180);
    document.InsertPage(0, {0, 0, 10, 10});
    // The inserted page must not pick up the root's 180 degrees. The pages that relied on
    // inheritance must still show their old values, which is why the resources are expected in the
    // page's own dictionary below.
    EXPECT_EQ(document.GetPage(0).GetRotate(), 0);
    EXPECT_EQ(document.GetPage(1).GetRotate(), 90);
    EXPECT_EQ(document.GetPage(2).GetRotate(), 180);
    EXPECT_TRUE(document.GetPage(2).GetDictionary().HasKey(kNameResources));
    EXPECT_EQ(document.GetPage(2).GetBox(GOBox::Trim).Width(), 200);
}

TEST(Pages, GoByTheirVisibleIndexWhileAMapperIsInstalled)
{
    // Shows the tree's third page, a page that the tree lacks, and the tree's first page.
    struct Mapper : GOPageIndexMapper
    {
        // The table swaps 0 and 2 and sends 1 to nowhere, so it is its own inverse and serves both
        // directions. Calling at() makes an index outside the three entries throw.
        int ToTreeIndex(int visibleIndex) const override { return std::array{2, -1, 0}.at(visibleIndex); }
        int ToVisibleIndex(int treeIndex) const override { return std::array{2, -1, 0}.at(treeIndex); }
    };
    GODocument document;
    numberPages(document, 3);
    // Fetched before the mapper is installed, because afterwards no visible index leads to this
    // page.
    const GOPage hidden = document.GetPage(1);
    document.SetPageIndexMapper(std::make_shared<Mapper>());
    EXPECT_EQ(document.GetPage(0).GetBox(GOBox::Media).Width(), 102);
    EXPECT_EQ(document.GetPage(0).GetIndex(), 0);
    // Visible index 1 has no page in the tree, yet GetPage must return something with a usable box
    // instead of throwing.
    EXPECT_EQ(document.GetPage(1).GetBox(GOBox::Media), (GRect{0, 0, 1000, 1000}));
    // A page that cannot be seen reports the complement of its tree index: ~1 is -2. It is
    // negative, so it cannot be mistaken for a visible index, and ~ gives the tree index back.
    EXPECT_EQ(hidden.GetIndex(), ~1);

    // The source range counts in tree order, so the pages of widths 100 and 101 are copied. They
    // land behind the page shown at 0, which gives 100, 101, 102, 100, 101 in the tree.
    document.InsertPages(1, document, 0, 2);
    // Visible page 1 does not exist in the tree, so this removes nothing. The next call removes
    // visible page 2, which is the tree's first page, of width 100.
    document.DeletePage(1);
    document.DeletePage(2);
    // Without the mapper, the loop below sees the tree's own order.
    document.SetPageIndexMapper(nullptr);
    std::vector<double> widths;
    for (int i = 0; i < document.GetPageCount(); ++i)
        widths.push_back(document.GetPage(i).GetBox(GOBox::Media).Width());
    EXPECT_EQ(widths, (std::vector<double>{101, 102, 100, 101}));
}

TEST(Pages, CanBeCopiedToAnyPlaceOfTheirOwnDocument)
{
    GODocument document;
    numberPages(document, 3);
    // The place of insertion lies inside the copied range. Fetching the sources by index while
    // inserting would go wrong: once the copy of page 0 sits at 1, index 1 no longer means the
    // page of width 101.
    document.InsertPages(1, document, 0, 3);
    std::vector<double> widths;
    for (int i = 0; i < document.GetPageCount(); ++i)
        widths.push_back(document.GetPage(i).GetBox(GOBox::Media).Width());
    EXPECT_EQ(widths, (std::vector<double>{100, 100, 101, 102, 101, 102}));
}

TEST(Pages, AreSeenAlikeByTwoModelsOfOneDocument)
{
    GODocument first(GADoc::InitNew());
    first.CreateCatalog();
    // Both models work on the same underlying document, and neither is told about the other's
    // changes.
    GODocument second(first.GetGADoc());
    // Asks for the count while the tree is empty, so that a number remembered here would be out of
    // date when the second model deletes a page below.
    EXPECT_EQ(second.GetPageCount(), 0);
    numberPages(first, 12);
    second.DeletePage(0);
    EXPECT_EQ(first.GetPageCount(), 11);
    EXPECT_EQ(first.GetPage(0).GetBox(GOBox::Media).Width(), 101);
}

TEST(Pages, AnnounceTheirChanges)
{
    GODocument document;
    numberPages(document, 2);
    std::vector<std::pair<GODocEvent, int>> rotations;
    // The handler reads the rotation at the moment of the event, which shows that the first event
    // comes before the change and the second one after it.
    const auto connection = document.GetEvents().Connect(
        [&](const GODocMessage &message) { rotations.emplace_back(message.event, document.GetPage(message.page).GetRotate()); });
    document.GetPage(1).SetRotate(90);
    // 450 degrees are 90 after a full turn, which the page already has, so this call must send no
    // events.
    document.GetPage(1).SetRotate(450);
    EXPECT_EQ(rotations, (decltype(rotations){{GODocEvent::PageWillChange, 0}, {GODocEvent::PageDidChange, 90}}));
}

// Letters repeat instead of counting on: 26 is Z, 27 would be AA, and 53 = 2 * 26 + 1 is the first
// letter three times. A label without a style shows its prefix alone and ignores its number, and
// there is no letter for 0.
TEST(PageLabels, HaveTheStylesOfTheirRanges)
{
    const std::pair<GOPageLabel, const char *> cases[] = {
        {{GOPageLabel::None, "Cover", 7}, "Cover"}, {{GOPageLabel::Decimal, "A-", 12}, "A-12"},
        {{GOPageLabel::UpperRoman, "", 4}, "IV"},   {{GOPageLabel::LowerRoman, "", 1999}, "mcmxcix"},
        {{GOPageLabel::UpperLetters, "", 26}, "Z"}, {{GOPageLabel::LowerLetters, "", 53}, "aaa"},
        {{GOPageLabel::UpperLetters, "", 0}, ""},
    };
    for (const auto &[label, text] : cases)
        EXPECT_EQ(label.GetText(), text);
    // Two billion would need about 77 million letters, so the text is cut at 1000 characters.
    EXPECT_EQ((GOPageLabel{GOPageLabel::UpperLetters, "", 2'000'000'000}.GetText().size()), 1000u);
}

TEST(PageLabels, AreKeptInAsFewRangesAsPossible)
{
    GODocument document;
    // The numbers rise with the pages, so the four labels can be written as one range that starts
    // at page 0.
    for (int page = 0; page < 4; ++page)
        document.SetPageLabel(page, {GOPageLabel::LowerRoman, "", page + 1});
    const TemporaryFolder folder;
    document.Save({.path = folder / "out.pdf"});
    // The array alternates between the index of a range's first page and its dictionary, so four
    // entries are two ranges.
    const GAArray ranges = document.GetGADoc().GetRoot().GetDict(kNamePageLabels).GetArray(kNameNums);
    ASSERT_EQ(ranges.GetCount(), 4);
    EXPECT_EQ(ranges.Get(0).GetInteger(), 0);
    EXPECT_EQ(ranges.GetDict(1).GetName(kNameS), kNamer);
    // The second range ends the roman one. It starts at page index 4 with number 5, so that the
    // pages behind the labelled ones keep their plain numbers: index 5 is page 6.
    EXPECT_EQ(ranges.Get(2).GetInteger(), 4);
    EXPECT_EQ(ranges.GetDict(3).Get(kNameSt).GetInteger(), 5);
    EXPECT_EQ(document.GetPageLabel(5), (GOPageLabel{GOPageLabel::Decimal, "", 6}));
}

TEST(PageLabels, OfManyRangesAreSharedOutOverSmallNodes)
{
    constexpr int pages = 6000;
    // The prefix differs from page to page, so no two labels can be joined into a range, and 6000
    // entries have to be stored.
    const auto label = [](int page) { return GOPageLabel{GOPageLabel::None, "Sheet " + std::to_string(page)}; };
    GODocument document;
    for (int page = 0; page < pages; ++page)
        document.SetPageLabel(page, label(page));
    const TemporaryFolder folder;
    document.Save({.path = folder / "out.pdf"});

    const GADict root = document.GetGADoc().GetRoot().GetDict(kNamePageLabels);
    // In a number tree only the nodes below the root carry /Limits.
    EXPECT_FALSE(root.HasKey(kNameLimits));
    const GADict first = root.GetArray(kNameKids).GetDict(0).GetArray(kNameKids).GetDict(0);
    // The first leaf covers the pages 0 to 50. These are 51 labels, and with a key and a value for
    // each the array has 102 entries.
    EXPECT_EQ(first.GetArray(kNameLimits).Get(1).GetInteger(), 50);
    EXPECT_EQ(first.GetArray(kNameNums).GetCount(), 102);
    GODocument reopened(folder / "out.pdf");
    // Looks up both sides of the border between the first two leaves, 50 and 51, besides the ends
    // and a page in the middle.
    for (const int page : {0, 50, 51, 2700, pages - 1})
        EXPECT_EQ(reopened.GetPageLabel(page), label(page));
}

// ---- Copies

TEST(CopiedPages, LeadToEachOtherAndToNoOtherPage)
{
    // The name "third" stands for object 12, the page at index 2. Only the indices 1 and 2,
    // objects 11 and 12, are copied below, so names have to be resolved before the source's name
    // tree is out of reach.
    auto objects = makePages(4, "", "/Names << /Dests << /Kids [ << /Names [ (third) [ 12 0 R /Fit ] ] >> ] >> >>");
    const auto link = [](const std::string &destination) { return "<< /Subtype /Link /Border [ 0 0 0 ] " + destination + " >>"; };
    // The order of these annotations matters to the checks below. Destinations are given as page
    // objects, as a name, and as page indices: 2 is the copied object 12, and 3 is object 13,
    // which stays behind. The widget 20 has index 4.
    objects[11] = "<< /Type /Page /Parent 2 0 R /B [ 30 0 R ] /DPart 41 0 R /Annots [ " + link("/Dest [ 12 0 R /XYZ 1 2 3 ]") +
                  link("/Dest [ 13 0 R /Fit ]") + link("/A << /S /GoTo /D (third) /Next [ << /S /GoTo /D (third) >> ] >>") +
                  link("/A << /S /GoToR /D (third) /F (other.pdf) >>") + " 20 0 R " + link("/Dest [ 2 /Fit ]") +
                  link("/A << /S /GoTo /D [ 3 /Fit ] >>") + " ] >>";
    objects[12] = "<< /Type /Page /Parent 2 0 R /Annots [ 21 0 R ] /AA << /O << /S /GoTo /D (third) >> >> >>";
    objects[13] = "<< /Type /Page /Parent 2 0 R /Annots [ 22 0 R ] /Secret (of page 4) >>";
    for (int i = 0; i < 3; ++i) // one form field with a widget on each page
        objects[20 + i] = "<< /Subtype /Widget /Parent 25 0 R /P " + std::to_string(11 + i) + " 0 R >>";
    objects[25] = "<< /FT /Btn /T (Yes) /Kids [ 20 0 R 21 0 R 22 0 R ] >>";
    // The two beads of an article refer to each other, and the second one names page object 13.
    // Following /B without care would bring that page along.
    objects[30] = "<< /N 31 0 R /P 11 0 R >>";
    objects[31] = "<< /N 30 0 R /P 13 0 R >>";
    // The same trap by another way: from the page to its record 41, up to 40 and down to the
    // record of another recipient.
    objects[40] = "<< /DParts [ [ 41 0 R 42 0 R ] ] >>"; // the records of two recipients
    objects[41] = "<< /Parent 40 0 R /Start 11 0 R /DPM << /Name (first) >> >>";
    objects[42] = "<< /Parent 40 0 R /Start 13 0 R /DPM << /Name (recipient of page 4) >> >>";
    const TemporaryFolder folder;
    GODocument source(folder.Write("in.pdf", makeFile(objects)));
    GODocument target;
    CopyPages(source, 1, 2, target, 0);
    target.Save({.path = folder / "out.pdf"});
    // Covers both the page's own entry and the other recipient's record, since both texts contain
    // these words.
    EXPECT_EQ(readAll(folder / "out.pdf").find("of page 4"), std::string::npos);

    GODocument part(folder / "out.pdf");
    EXPECT_EQ(part.GetPage(0).GetDictionary().GetDict(GNameAtom("DPart")).GetDict(GNameAtom("DPM")).GetCount(), 1);
    const GAArray annotations = part.GetPage(0).GetDictionary().GetArray(kNameAnnots);
    const GADict second = part.GetPage(1).GetDictionary();
    EXPECT_TRUE(annotations.GetDict(0).GetArray(kNameDest).Get(0).IsSame(second));
    // The link remains, but its target is null because the page was not copied. That keeps the
    // page out of the file.
    EXPECT_TRUE(annotations.GetDict(1).GetArray(kNameDest).Get(0).IsNull());
    const GADict action = annotations.GetDict(2).GetDict(kNameA);
    // The names were replaced with arrays that point at the page itself, also in a chained action
    // and in an action of the page.
    for (const GADict &jump : {action, action.GetArray(kNameNext).GetDict(0), second.GetDict(kNameAA).GetDict(kNameO)})
        EXPECT_TRUE(jump.GetArray(kNameD).Get(0).IsSame(second));
    // This name belongs to the other file that the link opens, so it must not be looked up in the
    // source.
    EXPECT_EQ(annotations.GetDict(3).GetDict(kNameA).GetString(kNameD).GetBytes(), "third");
    EXPECT_TRUE(annotations.GetDict(5).GetArray(kNameDest).Get(0).IsSame(second));
    EXPECT_TRUE(annotations.GetDict(6).GetDict(kNameA).GetArray(kNameD).Get(0).IsNull());
    const GAArray widgets = annotations.GetDict(4).GetDict(kNameParent).GetArray(kNameKids);
    // Of the field's three widgets the one on object 13 is gone. The rest must be the very objects
    // that the pages list, not second copies.
    ASSERT_EQ(widgets.GetCount(), 2);
    EXPECT_TRUE(widgets.Get(1).IsSame(second.GetArray(kNameAnnots).Get(0)));
}

TEST(CopiedPages, NeedNoReadableNamesForLinksWithoutOne)
{
    auto objects = makePages(2, "/Annots [ << /Subtype /Link /A << /S /URI /URI (http://host) >> >> ]", "/Names 50 0 R");
    // An unreadable name tree. A link to a web address needs no destination, so copying must
    // succeed without reading it.
    objects[50] = "<< << )";
    const TemporaryFolder folder;
    GODocument source(folder.Write("in.pdf", makeFile(objects)));
    GODocument target;
    EXPECT_NO_THROW(CopyPages(source, 0, 1, target, 0));
}

TEST(CopiedPages, LeaveTheResourcesOfOtherPagesBehind)
{
    const TemporaryFolder folder;
    const auto makeBook = [](const std::string &pageEntries, const std::string &treeEntries) {
        auto objects = makePages(3, pageEntries);
        objects[2].insert(3, treeEntries);
        objects[10] = "<< /Type /Page /Parent 2 0 R " + pageEntries + " /Contents [ 1010 0 R 1013 0 R ] /Annots [ 40 0 R ] >>";
        // The inline image has 12 * 1 * 8 bits, which are 12 bytes: "x EI % drawn". A reader that
        // stopped at the first EI would take the rest of the line for a comment and miss /Fm1.
        objects[1010] = makeStream("", "/P1 Do BI /W 12 /H 1 /BPC 8 /CS /Gray ID x EI % drawn EI /Fm1 Do /Pattern cs");
        // Continues where the previous stream ended: the pattern colour space was chosen there,
        // and the pattern is named here. The two must be read as one text.
        objects[1013] = makeStream("", "/Pa1 scn 0 0 9 9 re f /GS1 gs BT /T3 9 Tf (a) Tj ET /Span /OC1 BDC EMC");
        objects[1011] = makeStream("/Filter /FlateDecode", "");
        objects[1012] = makeStream("", "/P3 Do (");
        // A form that has no resources uses the page's.
        const std::string form = "/Type /XObject /Subtype /Form /BBox [0 0 9 9] ";
        // The names tell how an object is reached: from a form, a pattern, a soft mask, a glyph or
        // an annotation. /DefaultRGB is named by no operator but still affects colours, so it has
        // to stay.
        objects[20] =
            "<< /XObject << /P1 21 0 R /P2 22 0 R /P3 23 0 R /InForm 24 0 R /InPattern 25 0 R /InMask 26 0 R /InGlyph 27 0 R "
            "/InNote 28 0 R /Fm1 30 0 R >> /Pattern << /Pa1 31 0 R >> /ExtGState << /GS1 << /SMask << /G 32 0 R >> >> >> "
            "/Font << /T3 << /Subtype /Type3 /CharProcs << /a 33 0 R >> >> >> /Properties << /OC1 << /Name (Used1) >> "
            "/OC2 << /Name (Unused) >> >> /ColorSpace << /DefaultRGB [ /CalRGB << /Name (Used2) >> ] >> >>";
        int number = 21;
        for (const char *text : {"Used3", "Unused", "Unused", "Used4", "Used5", "Used6", "Used7", "Used8"})
            objects[number++] = makeStream("/Subtype /Image /Name (" + std::string(text) + ")", "");
        objects[30] = makeStream(form, "/InForm Do");
        objects[31] = makeStream("/PatternType 1 /Resources 20 0 R", "/InPattern Do");
        objects[32] = makeStream(form, "/InMask Do");
        objects[33] = makeStream("", "/InGlyph Do");
        objects[40] = "<< /Subtype /Stamp /AP << /N << /On 41 0 R >> >> >>";
        objects[41] = makeStream(form + "/Resources 20 0 R", "/InNote Do");
        return makeFile(objects);
    };
    const auto countIn = [](const std::string &text, const std::string &word) {
        // A set, because equal words count once: /P2, /P3 and /OC2 all hold "Unused", which makes
        // 1 and not 3.
        std::set<std::string> found;
        for (std::size_t at = text.find(word); at != text.npos; at = text.find(word, at + 1))
            found.insert(text.substr(at, text.find(')', at) - at));
        return found.size();
    };
    // The pages have the resources themselves in the first case and inherit them from the root of
    // the tree in the second.
    const std::pair<std::string, std::string> cases[] = {{"/Resources 20 0 R", ""}, {"", "/Resources 20 0 R "}};
    for (const auto &[pageEntries, treeEntries] : cases) {
        GODocument source(folder.Write("in.pdf", makeBook(pageEntries, treeEntries)));
        const auto copy = [&](int first, int count) {
            GODocument target;
            CopyPages(source, first, count, target, 0);
            target.Save({.path = folder / "out.pdf"});
            return readAll(folder / "out.pdf");
        };
        const std::string part = copy(0, 1);
        EXPECT_EQ(countIn(part, "(Used"), 8u) << part;
        EXPECT_EQ(countIn(part, "(Unused"), 0u) << part;
        EXPECT_EQ(part.find("/DefaultRGB"), part.rfind("/DefaultRGB")) << "The page and its drawings share one dictionary.";
        EXPECT_EQ(countIn(copy(1, 1), "(Unused"), 0u) << "An empty page uses nothing.";
        EXPECT_EQ(countIn(copy(2, 1), "(Used"), 8u) << "Contents that end in the middle may have used everything.";
        EXPECT_EQ(countIn(copy(0, 3), "(Unused"), 1u) << "Nothing is left out of a whole file.";
    }
}

TEST(CopiedPages, KeepEverythingWhenTheirContentsCannotBeRead)
{
    const TemporaryFolder folder;
    auto objects = makePages(2, "/Resources 20 0 R");
    std::string references;
    for (int i = 0; i < 50; ++i)
        references += "22 0 R ";
    // Lists one small stream fifty times. At 1 MiB of spaces each, the first case unpacks to 50
    // MiB.
    objects[10] = "<< /Type /Page /Parent 2 0 R /Resources 20 0 R /Contents [ " + references + "] >>";
    objects[20] = "<< /XObject << /P1 21 0 R >> >>";
    objects[21] = makeStream("/Subtype /Image", "");
    const std::pair<const char *, std::string> cases[] = {
        {"a decompression bomb", makeStream("/Filter /FlateDecode", Deflate(std::string(1 << 20, ' ')))},
        {"an unknown filter", makeStream("/Filter /BrotliDecode", "packed")},
    };
    for (const auto &[what, contents] : cases) {
        objects[22] = contents;
        GODocument source(folder.Write("in.pdf", makeFile(objects)));
        GODocument target;
        CopyPages(source, 0, 1, target, 0);
        // The spaces name no XObject, so the entry would be dropped if the contents had been read
        // to the end. It must stay when reading is given up.
        EXPECT_TRUE(target.GetPage(0).GetDictionary().GetDict(kNameResources).HasKey(kNameXObject)) << what;
    }
}

TEST(CopiedPages, ReadOnlyOnceTheContentsThatTheyShare)
{
    // Reading the shared contents for each page would take longer than a test may.
    constexpr int count = 500;
    const TemporaryFolder folder;
    auto objects = makePages(count);
    for (int i = 0; i < count; ++i)
        objects[10 + i] =
            "<< /Type /Page /Parent 2 0 R /Resources 2000 0 R /Contents [ 2001 0 R " + std::to_string(1010 + i) + " 0 R ] >>";
    // The first two pages share some that have many names, and one lists them very often.
    std::string own = "/Own Do ";
    std::string often;
    for (int i = 0; i < 50'000; ++i) {
        // 50,000 different names, of which object 2000 holds none. They must not turn up in the
        // result.
        own += "/" + std::to_string(i) + " gs ";
        often += "1010 0 R ";
    }
    // The first page lists the stream with the many names 50,000 times, so even a single page is
    // slow unless repeated streams are skipped.
    objects[10] = "<< /Type /Page /Parent 2 0 R /Resources 2000 0 R /Contents [ 2001 0 R " + often + "] >>";
    objects[11] = "<< /Type /Page /Parent 2 0 R /Resources 2000 0 R /Contents [ 2001 0 R 1010 0 R ] >>";
    objects[1010] = makeStream("", own);
    objects[2000] = "<< /XObject << /Shared 2002 0 R /Own 2002 0 R /Other 2002 0 R >> >>";
    std::string shared = "/Shared Do ";
    // Four million bytes once unpacked. Read anew for 500 pages, that would be two billion.
    for (int i = 0; i < 1'000'000; ++i)
        shared += "0 w ";
    objects[2001] = makeStream("/Filter /FlateDecode", Deflate(shared));
    objects[2002] = makeStream("/Subtype /Image", "");
    GODocument source(folder.Write("in.pdf", makeFile(objects)));
    GOResourceUse use(source);
    const GNameAtom names[] = {GNameAtom("Shared"), GNameAtom("Own")};
    for (int i = 0; i < count; ++i) {
        const GOUsedNames used = use.Find(i, 1);
        ASSERT_EQ(used.size(), 1u);
        // The range ends after the second name for the two pages that use object 1010, and after
        // the first name for the others. /Other is drawn by no page and must be missing.
        EXPECT_EQ(used.begin()->second, std::unordered_set<GNameAtom>(names, names + (i < 2 ? 2 : 1)));
    }
}

TEST(CopiedPages, BringTheFormThatDrawsTheirFields)
{
    const TemporaryFolder folder;
    // Each file has one field that is its own widget, and the same font name /F for a different
    // font. Copying therefore causes clashes of both field names and font names.
    const auto open = [&folder](const std::string &font, const std::string &formEntries, const std::string &widgetEntries) {
        auto objects = makePages(1, "/Annots [ 20 0 R ]",
                                 "/AcroForm << /Fields [ 20 0 R ] /DR << /Font << /F 21 0 R >> >> " + formEntries + " >>");
        objects[20] = "<< /Subtype /Widget /T (name) /DA (/F 9 Tf 0 g) " + widgetEntries + " >>";
        objects[21] = "<< /Type /Font /BaseFont /" + font + " >>";
        return GODocument(folder.Write(font + ".pdf", makeFile(objects)));
    };
    const std::string drawn = "/AP << /N 21 0 R >> ";
    GODocument sources[] = {
        open("Signed", "", "/FT /Sig"),
        open("Missing", "/Q 1", "/FT /Tx"),
        open("Outdated", "/NeedAppearances true /DA (/F 0 Tf)", "/FT /Tx " + drawn),
    };
    GODocument target;
    for (GODocument &source : sources)
        CopyPages(source, 0, 1, target, target.GetPageCount());

    const GADict form = target.GetGADoc().GetRoot().GetDict(kNameAcroForm);
    // The flag holds for the whole form, and one of the fields copied so far has no appearance at
    // all.
    EXPECT_TRUE(form.Get(kNameNeedAppearances).AsBool());
    GODocument current = open("Current", "", "/FT /Tx " + drawn);
    CopyPages(current, 0, 1, target, 3);
    // The dictionary fetched before the last copy is still the target's form, so the change shows
    // here.
    EXPECT_FALSE(form.HasKey(kNameNeedAppearances)) << "Readers would draw the current field anew, too.";
    const GAArray fields = form.GetArray(kNameFields);
    // Neither the signature field nor the current one gets an entry of its own here. The first
    // entry is the widget of page 1 itself, the second a node above the widget of page 2.
    ASSERT_EQ(fields.GetCount(), 2);
    EXPECT_EQ(form.GetNumber(kNameQ), 1);
    // The first file's form set /Q to 1, which now applies to the whole target. The second file
    // had no such entry, so its node states 0 explicitly.
    EXPECT_EQ(fields.GetDict(1).GetNumber(kNameQ), 0) << "The fields of the second file would be centred, too.";
    const auto widgetOf = [&target](int page) { return target.GetPage(page).GetDictionary().GetArray(kNameAnnots).GetDict(0); };
    EXPECT_TRUE(fields.Get(0).IsSame(widgetOf(1)));
    EXPECT_TRUE(fields.GetDict(1).GetArray(kNameKids).Get(0).IsSame(widgetOf(2)));
    EXPECT_NE(GOInteractiveFormField(widgetOf(2)).GetFullName(), "name") << "Two fields of one name would share their value.";
    // The name /F was already taken by the font of an earlier file. The newcomer becomes /F_1, and
    // the default appearances of both node and widget have to be rewritten with it.
    EXPECT_EQ(fields.GetDict(1).GetString(kNameDA).GetBytes(), "/F_1 0 Tf");
    EXPECT_EQ(widgetOf(2).GetString(kNameDA).GetBytes(), "/F_1 9 Tf 0 g");
    const GADict fonts = form.GetDict(kNameDR).GetDict(kNameFont);
    // The signature file was copied first but did not claim the name: /F is the font of the second
    // file.
    EXPECT_EQ(fonts.GetDict(GNameAtom("F")).GetName(kNameBaseFont), GNameAtom("Missing"));
    EXPECT_EQ(fonts.GetDict(GNameAtom("F_1")).GetName(kNameBaseFont), GNameAtom("Outdated"));
}

TEST(CopiedPages, HoldNoAnswersOfOtherPages)
{
    // The field 22 has a widget on each page. 23, 24 and the note 26 are on the second one alone.
    auto objects = makePages(2, "", "/AcroForm << /Fields [ 20 0 R 22 0 R 23 0 R ] >>");
    objects[10] = "<< /Type /Page /Parent 2 0 R /Annots [ 20 0 R 21 0 R ] >>";
    objects[11] = "<< /Type /Page /Parent 2 0 R /Annots [ 24 0 R 25 0 R 26 0 R ] >>";
    // Field 22 may stay in the list, since its widget 21 is on the copied page. 23 and 24 would
    // bring the other page's values along, and so would the hidden note 26. The plain name refers
    // to no object and stays as text.
    objects[20] = "<< /Subtype /Widget /FT /Btn /T (reset) /A << /S /ResetForm /Fields [ 22 0 R 23 0 R 24 0 R (name) ] "
                  "/Next << /S /Hide /T [ 24 0 R 26 0 R ] >> >> >>";
    objects[21] = "<< /Subtype /Widget /Parent 22 0 R >>";
    objects[22] = "<< /FT /Tx /T (shared) /V (Anna) /Kids [ 21 0 R 25 0 R ] >>";
    objects[23] = "<< /T (group) /V (secret) /Kids [ 24 0 R ] >>";
    objects[24] = "<< /Subtype /Widget /FT /Tx /T (other) /V (secret) /Parent 23 0 R >>";
    objects[25] = "<< /Subtype /Widget /Parent 22 0 R >>";
    objects[26] = "<< /Subtype /FreeText /Rect [ 0 0 9 9 ] /Contents (secret) >>";
    const TemporaryFolder folder;
    GODocument source(folder.Write("in.pdf", makeFile(objects)));
    GODocument target;
    CopyPages(source, 0, 1, target, 0);
    const GAArray annotations = target.GetPage(0).GetDictionary().GetArray(kNameAnnots);
    const GADict action = annotations.GetDict(0).GetDict(kNameA);
    const GAArray reset = action.GetArray(kNameFields);
    ASSERT_EQ(reset.GetCount(), 2);
    EXPECT_TRUE(reset.Get(0).IsSame(annotations.GetDict(1).Get(kNameParent)));
    // The value of the shared field is kept because the copied page shows it.
    EXPECT_EQ(reset.GetDict(0).GetString(kNameV).GetBytes(), "Anna");
    EXPECT_EQ(reset.GetString(1).GetBytes(), "name");
    EXPECT_EQ(action.GetDict(kNameNext).GetArray(kNameT).GetCount(), 0);
}

TEST(CopiedPages, KeepAFontThatIsNamedLikeAnEntryOfFields)
{
    auto objects = makePages(1, "/Resources << /Font 20 0 R >>");
    // The font's resource name is the key that holds a field's type. In a field the value is a
    // name, here it is a dictionary, so the key alone does not prove that this is a field.
    objects[20] = "<< /FT << /Type /Font /BaseFont /Courier >> >>";
    const TemporaryFolder folder;
    GODocument source(folder.Write("in.pdf", makeFile(objects)));
    GODocument target;
    CopyPages(source, 0, 1, target, 0);
    EXPECT_TRUE(target.GetPage(0).GetDictionary().GetDict(kNameResources).FindDict(kNameFont));
}

TEST(CopiedPages, LoseNoValueThatReadersHaveYetToDraw)
{
    const TemporaryFolder folder;
    // Copies a page with one field and tells whether its appearance survived. It has to go when
    // the source asks readers to draw the fields anew and the stored drawing evidently lacks the
    // value; otherwise the copy would show outdated text.
    const auto hasAppearance = [&folder](const std::string &formEntries, const std::string &field, const std::string &contents) {
        auto objects = makePages(1, "/Annots [ 20 0 R ]", "/AcroForm << /Fields [ 20 0 R ] " + formEntries + " >>");
        objects[20] = "<< /Subtype /Widget /T (name) /AP << /N 21 0 R >> " + field + " >>";
        // /Wide is a composite font, whose codes need not be characters.
        objects[21] = makeStream("/Subtype /Form /Resources << /Font << /Wide << /Subtype /Type0 >> >> >>", contents);
        GODocument source(folder.Write("in.pdf", makeFile(objects)));
        GODocument target;
        CopyPages(source, 0, 1, target, 0);
        return target.GetPage(0).GetDictionary().GetArray(kNameAnnots).GetDict(0).HasKey(kNameAP);
    };
    const std::string text = "/FT /Tx /V (Anna B\\344r)";
    // The value is the first part of an option's pair, but readers see the second: "2" appears as
    // "blue".
    const std::string list = "/FT /Ch /V (2) /Opt [ [ (1) (red) ] [ (2) (blue) ] ]";
    // An appearance is dropped if it is empty or shows other text. It is kept if it cannot be
    // judged, as with codes that are no plain text, a composite font or a drawn object. The
    // value's \344 matches the drawn \212 although codes and spacing differ. Asterisks may replace
    // the value where /Ff is 8192, and a list without a value may show its options. Buttons are
    // not compared.
    const struct
    {
        std::string field;
        std::string contents;
        bool isKept;
    } cases[] = {
        {text, "1 g 0 0 9 9 re f\n/Tx BMC\nEMC\n", false},
        {text, "/Tx BMC BT (Anna) Tj (B\\212r) Tj ET EMC", true},
        {text, "/Tx BMC BT (Former customer) Tj ET EMC", false},
        {text, "/Tx BMC BT <0012> Tj ET EMC", true},
        {text, "/Tx BMC BT /Wide 9 Tf (eg) Tj ET EMC", true},
        {text, "/BarCode Do", true},
        {text + " /Ff 8192", "/Tx BMC BT (******) Tj ET EMC", true},
        {"/FT /Tx", "/Tx BMC BT (Former customer) Tj ET EMC", false},
        {"/FT /Tx /V <FEFF65E5>", "/Tx BMC EMC", false},
        {list, "/Tx BMC BT [ (red) 9 (blue) ] TJ ET EMC", true},
        {list, "/Tx BMC BT (red) Tj ET EMC", false},
        {"/FT /Ch /Opt [ (red) (blue) ]", "/Tx BMC BT (red) Tj (blue) Tj ET EMC", true},
        {"/FT /Ch /V [ (red) (blue) ]", "/Tx BMC EMC", false},
        {"/FT /Btn", "BT (Push) Tj ET", true},
    };
    for (const auto &[field, contents, isKept] : cases) {
        EXPECT_EQ(hasAppearance("/NeedAppearances true", field, contents), isKept) << field << contents;
        // Without /NeedAppearances readers show the stored drawing as it is, so it must stay even
        // when it differs from the value.
        EXPECT_TRUE(hasAppearance("", field, contents)) << "This field is meant to look like that.";
    }
}

TEST(CopiedPages, ShowWhichButtonsAreChosenAlsoWhereTheirAppearancesDoNot)
{
    auto objects =
        makePages(1, "/Annots [ 20 0 R 21 0 R 22 0 R ]", "/AcroForm << /Fields [ 20 0 R 21 0 R ] /NeedAppearances true >>");
    // The chosen state has an empty dictionary where a drawing should be, so the whole /AP must
    // go.
    objects[20] = "<< /Subtype /Widget /FT /Btn /T (tick) /V /Yes /AS /Yes /AP << /N << /Yes << >> >> >> >>";
    // This button and the next have no /AS, which selects the drawing to show. It is derived from
    // the value: "red" has a drawing here, while the next button only has "blue" and is therefore
    // off.
    objects[21] = "<< /Subtype /Widget /FT /Btn /T (red) /V /red /AP << /N << /red 23 0 R >> >> >>";
    objects[22] = "<< /Subtype /Widget /FT /Btn /T (blue) /V /red /AP << /N << /blue 23 0 R >> >> >>";
    objects[23] = makeStream("/Subtype /Form", "0 0 9 9 re f");
    const TemporaryFolder folder;
    GODocument source(folder.Write("in.pdf", makeFile(objects)));
    GODocument target;
    CopyPages(source, 0, 1, target, 0);
    const GAArray fields = target.GetPage(0).GetDictionary().GetArray(kNameAnnots);
    EXPECT_FALSE(fields.GetDict(0).HasKey(kNameAP)) << "Readers must draw the tick.";
    EXPECT_EQ(fields.GetDict(1).GetName(kNameAS), GNameAtom("red"));
    EXPECT_EQ(fields.GetDict(2).GetName(kNameAS), kNameOff);
}

TEST(CopiedPages, StayApartWhenTheyAreEqualAndMistyped)
{
    auto objects = makePages(2);
    // Two identical texts whose type is misspelt in lower case, so they are not recognisable as
    // pages by /Type.
    objects[10] = objects[11] = "<< /Type /page /Parent 2 0 R >>";
    const TemporaryFolder folder;
    GODocument source(folder.Write("in.pdf", makeFile(objects)));
    GODocument target;
    CopyPages(source, 0, 2, target, 0);
    // Merging duplicates would turn the two pages into one object, and a change to one would then
    // change both. The type has to be corrected for the copies to count as pages.
    target.Save({.path = folder / "out.pdf", .mergeDuplicates = true});
    GODocument copies(folder / "out.pdf");
    EXPECT_FALSE(copies.GetPage(0).GetDictionary().IsSame(copies.GetPage(1).GetDictionary()));
    EXPECT_EQ(copies.GetPage(0).GetDictionary().Get(kNameType), kNamePage);
}

TEST(CopiedPages, BringTheirLayersInTheStateTheyHad)
{
    // The three files have the layers "Equal" and "Shared" in common, while the third name differs
    // and is the one the page uses.
    const auto makeLayers = [](const std::string &second, const std::string &config) {
        auto objects = makePages(1, "/Resources << /Properties << /MC0 41 0 R >> >>",
                                 "/OCProperties << /OCGs [ 39 0 R 40 0 R 41 0 R ] /D << " + config + " >> >>");
        objects[39] = "<< /Type /OCG /Name (Equal) >>";
        objects[40] = "<< /Type /OCG /Name (Shared) >>";
        objects[41] = "<< /Type /OCG /Name (" + second + ") >>";
        return makeFile(objects);
    };
    const TemporaryFolder folder;
    GODocument first(folder.Write("1.pdf", makeLayers("One", "/Order [ 40 0 R 41 0 R ] /OFF [ 39 0 R 40 0 R ]")));
    GODocument second(folder.Write("2.pdf", makeLayers("Hidden", "/BaseState /OFF /ON [ 40 0 R ]")));
    GODocument third(folder.Write("3.pdf", makeLayers("Opened", "/BaseState /Unchanged")));
    GODocument target;
    CopyPages(first, 0, 1, target, 0);
    CopyPages(second, 0, 1, target, 1);
    CopyPages(third, 0, 1, target, 2);
    const auto layers = GOOCProperties::Find(target.GetGADoc());
    ASSERT_TRUE(layers);
    const GOOCConfig config = layers->GetDefaultConfig();
    std::string states;
    for (const GOOCGroup &group : layers->GetGroups())
        states += group.GetName() + (config.GetGroupState(group) ? " on, " : " off, ");
    // A layer is shared with an earlier file only if both name and state agree. "Equal" of the
    // second file is off like the first one's and is joined, but its "Shared" is on and becomes a
    // new layer. The third file's "Shared" joins that one, and its "Equal", which is on, is new.
    // That makes seven layers.
    EXPECT_EQ(states, "Equal off, Shared off, One on, Shared on, Hidden off, Equal on, Opened on, ");
    // Only the first file has an order, with two layers. The other files must not add theirs to
    // it.
    EXPECT_EQ(config.ReadOrderTree().children.size(), 2u);
    const GAObject used =
        target.GetPage(1).GetDictionary().GetDict(kNameResources).GetDict(GNameAtom("Properties")).Get(GNameAtom("MC0"));
    // Index 4 is "Hidden". The second page must refer to the listed layer itself, as a copy of it
    // would not follow the layer's state.
    EXPECT_TRUE(used.IsSame(layers->GetGroups()[4].dictionary));
}

TEST(CopiedPages, ShowEverythingWhenTheListOfLayersIsGone)
{
    auto objects = makePages(1, "/Resources << /Properties << /MC0 40 0 R >> >>");
    objects[40] = "<< /Type /OCMD /OCGs 41 0 R >>";
    objects[41] = "<< /Type /OCG /Name (Stamp) >>";
    const TemporaryFolder folder;
    GODocument source(folder.Write("in.pdf", makeFile(objects)));
    GODocument target;
    CopyPages(source, 0, 1, target, 0);
    const GADict stamp = target.GetPage(0).GetDictionary().GetDict(kNameResources).GetDict(GNameAtom("Properties"));
    // The source has no list of layers, so nothing could switch this one. The dictionaries stay,
    // but without their types they are no longer taken for layers that could be hidden.
    EXPECT_TRUE(stamp.GetDict(GNameAtom("MC0")).Get(kNameType).IsNull());
    EXPECT_TRUE(stamp.GetDict(GNameAtom("MC0")).GetDict(kNameOCGs).Get(kNameType).IsNull());
}

TEST(CopiedPages, KeepWhatAConfigurationChanges)
{
    const auto makeLayers = [](const std::string &name, const std::string &states) {
        // The base state leaves layers as they are, so the configuration only affects object 40.
        // Object 41 must not show up in a list after copying.
        auto objects = makePages(1, "",
                                 "/OCProperties << /OCGs [ 40 0 R 41 0 R ] /D << >> /Configs [ << /BaseState /Unchanged " +
                                     states + " >> ] >>");
        objects[40] = "<< /Type /OCG /Name (" + name + ") >>";
        objects[41] = "<< /Type /OCG /Name (" + name + " as before) >>";
        return makeFile(objects);
    };
    const TemporaryFolder folder;
    GODocument target;
    for (const auto &[name, states] : {std::pair("Shown", "/ON [ 40 0 R ]"), std::pair("Hidden", "/OFF [ 40 0 R ]")}) {
        GODocument source(folder.Write(name, makeLayers(name, states)));
        CopyPages(source, 0, 1, target, target.GetPageCount());
    }
    const auto layers = GOOCProperties::Find(target.GetGADoc());
    // The configurations of both files are joined into one, which switches the first file's layer
    // on and the second file's off.
    ASSERT_TRUE(layers && layers->GetAlternateConfigs().size() == 1);
    const GADict config = layers->GetAlternateConfigs()[0].dictionary;
    for (const auto &[key, name] : {std::pair(kNameON, "Shown"), std::pair(kNameOFF, "Hidden")}) {
        ASSERT_EQ(config.GetArray(key).GetCount(), 1);
        EXPECT_EQ(GOOCGroup(config.GetArray(key).GetDict(0)).GetName(), name);
    }
}

TEST(Layers, AreRemovedFromEveryList)
{
    // The model is a temporary that is gone after this statement, so the document has to be kept
    // alive by this handle alone.
    GADoc document = GODocument().GetGADoc();
    GOOCProperties layers = GOOCProperties::FindOrCreate(document);
    const GOOCGroup first = layers.CreateGroup("First");
    const GOOCGroup second = layers.CreateGroup("Second");
    EXPECT_EQ(second.Describe(), "'Second'");
    GOOCConfig config = layers.GetDefaultConfig();
    config.SetGroupState(first, false);
    EXPECT_FALSE(config.GetGroupState(first));
    layers.RemoveGroup(first);
    // The layer was the only entry of /OFF, so the key goes with it. The configuration was fetched
    // before the removal and has to see the change.
    EXPECT_FALSE(config.dictionary.HasKey(kNameOFF));
    ASSERT_EQ(config.ReadOrderTree().children.size(), 1u);
    EXPECT_EQ(config.ReadOrderTree().children[0].group, second);
}

// ---- Information

TEST(DocInfo, IsBelievedWhereItWasChangedLast)
{
    const TemporaryFolder folder;
    const GPathName path = folder / "out.pdf";
    GODocument document;
    document.SetDocInfo(kNameTitle, "From both sides");
    document.SetDocInfo(kNameAuthor, "Ann,Bob");
    document.SetDocInfo(kNameKeywords, "a,,b");
    document.Save({.path = path});
    // Changes the info dictionary behind the document's back, so that it disagrees with the
    // metadata, and returns the title that is believed. The file is not saved, so both calls start
    // from the same state.
    const auto titleWith = [&path](const char *modDate) {
        GODocument changed(path);
        GADict info = changed.GetGADoc().GetOrCreateInfo();
        info.Put(kNameTitle, GAString("Info's own"));
        info.Put(kNameModDate, GAString(modDate));
        return changed.GetDocInfo(kNameTitle);
    };
    // The date of 2001 is older than the saved metadata, which therefore wins. The date of 2101 is
    // newer, so the info dictionary wins.
    EXPECT_EQ(titleWith("D:20010101000000Z"), "From both sides");
    EXPECT_EQ(titleWith("D:21010101000000Z"), "Info's own");
    // Commas can separate items, yet the text must come back exactly, even with an empty item
    // between two of them.
    EXPECT_EQ(GODocument(path).GetDocInfo(kNameAuthor), "Ann,Bob");
    EXPECT_EQ(GODocument(path).GetDocInfo(kNameKeywords), "a,,b");
}

TEST(DocInfo, SavingKeepsTheLanguagesAndItemsOfTheMetadata)
{
    const TemporaryFolder folder;
    auto objects = makePages(1, "", "/Metadata 3 0 R");
    objects[3] = makeStream("/Type /Metadata", R"(<rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">
        <rdf:Description xmlns:dc="http://purl.org/dc/elements/1.1/">
        <dc:title><rdf:Alt><rdf:li xml:lang="de">Haus</rdf:li>
        <rdf:li xml:lang="x-default">House</rdf:li></rdf:Alt></dc:title>
        <dc:creator><rdf:Seq><rdf:li>Doe, Jane</rdf:li></rdf:Seq></dc:creator></rdf:Description></rdf:RDF>)");
    // Saves with default options to the path that the document was opened from.
    GODocument(folder.Write("in.pdf", makeFile(objects))).Save({});
    GODocument saved(folder / "in.pdf");
    // The file had no title outside its metadata. Of the two languages, the one marked x-default
    // goes into the info dictionary.
    EXPECT_EQ(saved.GetGADoc().GetInfo()->GetString(kNameTitle).GetText(), "House");
    for (const char *item : {">House<", R"("de">Haus<)", ">Doe, Jane<"})
        EXPECT_NE(saved.GetMetadata().Serialize().find(item), std::string::npos) << item;
    EXPECT_EQ(readAll(folder / "in.pdf").find("x-guard"), std::string::npos);
    saved.SetDocInfo(kNameTitle, "Hut");
    // A new title makes the translations of the old one wrong, so they have to disappear.
    EXPECT_EQ(saved.GetMetadata().Serialize().find("Haus"), std::string::npos);
}

TEST(Metadata, RefusesUnknownSchemasAndBadDatesWithoutLosingAnything)
{
    // The registration below is not tied to this object. A random name makes sure that the schema
    // is still unknown at first, even if the test is repeated in one process.
    const std::string schema = "urn:test:" + std::to_string(std::random_device()());
    GOXMPMetadata metadata(GODocument().GetGADoc());
    EXPECT_EQ(errorOf([&] { metadata.Set(schema, "Due", GOXMPKind::Text, "x"); }), GError::XMPUnknownSchema);
    GOXMPMetadata::RegisterNamespace(schema, "test");
    metadata.Set(schema, "Due", GOXMPKind::Date, "D:20070102030405+01'00'");
    EXPECT_EQ(errorOf([&] { metadata.Set(schema, "Due", GOXMPKind::Date, "yesterday"); }), GError::InvalidInfoString);
    // Goes through the written form and back, which shows that the refused date has neither
    // replaced nor damaged the earlier one.
    metadata.Parse(metadata.Serialize());
    EXPECT_EQ(metadata.Get(schema, "Due", GOXMPKind::Date), "D:20070102030405+01'00'");
    std::string endless = metadata.Serialize();
    // Adds ten thousand empty properties to a well-formed packet, which must be refused just like
    // broken XML.
    for (int i = 0; i < 10'000; ++i)
        endless.insert(endless.find("</rdf:Description>"), "<test:p" + std::to_string(i) + "/>");
    for (const std::string &unusable : {std::string("<a><b></a>"), endless}) {
        // Replaces a readable state each time or follows a refused one; in both cases no value of
        // an earlier packet may remain.
        metadata.Parse(unusable);
        EXPECT_FALSE(metadata.IsParsed());
        EXPECT_FALSE(metadata.Get(schema, "Due", GOXMPKind::Date));
    }
}
