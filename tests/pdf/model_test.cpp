/*
 * Checks the objects built on top of a PDF document: outline, form fields, annotations, pages and
 * selections. Bookmarks, annotations and pages are views of dictionaries in the document, so the
 * tests often change something through one object and look at it through another, or at the raw
 * dictionary. Where pages show alternative values, the dictionary holds the alternative while the
 * page answers with its own, and restoring must leave no trace. Broken input is built with
 * makePages and makeFile; other tests begin with an empty document.
 */
#include "pdf/document/document.h"
#include "pdf/document/kinds.h"
#include "pdf/document/selection.h"
#include "pdf/objects/parser.h"
#include "pdf_file.h"

#include <gtest/gtest.h>

// Writes the tree as one line, the count of the root first and then each title with its own count,
// parents before their children. "2 first0 a-2" thus means two visible items, of which a is
// closed.
static std::string listTitles(const GOBookmark &root)
{
    std::string titles = std::to_string(root.GetCount());
    for (const GOBookmark &item : root.GetDescendants())
        titles += " " + item.GetTitle() + std::to_string(item.GetCount());
    return titles;
}

// A positive count is the number of visible descendants of an open item; a negative one tells how
// many would appear on opening it. Each change has to be carried up through the parents, but only
// as far as the items are open.
TEST(Outline, KeepsLinksAndCountsRight)
{
    GODocument document;
    GOBookmark root = document.GetOrCreateOutline();
    const auto make = [&document](const char *title) { return GOBookmark(document.GetGADoc(), title); };
    GOBookmark a = make("a");
    GOBookmark b = make("b");
    GOBookmark c = make("c");
    root.AppendChild(a);
    a.AppendChild(b);
    b.AppendChild(c);
    a.InsertBefore(make("first"));
    b.InsertAfter(make("d"));
    EXPECT_EQ(listTitles(root), "5 first0 a3 b1 c0 d0");
    // Closing a takes its three descendants from the root, 5 - 3 = 2. Closing b then hides c
    // inside a, so a goes from -3 to -2 while the root stays at 2.
    a.SetOpen(false);
    b.SetOpen(false);
    EXPECT_EQ(listTitles(root), "2 first0 a-2 b-1 c0 d0");
    b.SetOpen(true);
    a.SetOpen(true);
    // Lowers b, a and the root by one each, since all are open again. Detaching a afterwards takes
    // away a itself and its two remaining descendants, 4 - 3 = 1.
    c.Detach();
    EXPECT_EQ(listTitles(root), "4 first0 a2 b0 d0");
    a.Detach();
    EXPECT_EQ(listTitles(root), "1 first0");
    EXPECT_EQ(root.GetLast()->GetTitle(), "first");
}

// Item 4 is its own child and its own successor, and field 5 is its own kid and parent and is
// listed twice. Walking down, along or up must stop at what has been seen. Removing the field has
// to clear both entries of the list.
TEST(Model, EndsWhereLinksRunInCircles)
{
    const TemporaryFolder folder;
    auto objects = makePages(1, "", "/Outlines 3 0 R /AcroForm << /Fields [5 0 R 5 0 R] >>");
    objects[3] = "<< /First 4 0 R /Last 4 0 R /Parent 4 0 R >>";
    objects[4] = "<< /Title (x) /First 4 0 R /Next 4 0 R /Parent 3 0 R >>";
    objects[5] = "<< /T (f) /Kids [5 0 R 5 0 R] /Parent 5 0 R >>";
    GODocument document(folder.Write("in.pdf", makeFile(objects)));
    document.GetOutline()->AppendChild(GOBookmark(document.GetGADoc(), "y"));
    EXPECT_EQ(document.GetOutline()->GetDescendants().size(), 2u);
    GOInteractiveFormManager form = document.GetFormManager();
    form.RemoveField(form.FindField("f").value());
    EXPECT_TRUE(form.GetAllFields().empty());
}

// The field address has two kids: street, with a separate widget, and town, which is field and
// widget in one dictionary. Object 5 has no name and is just a widget, so there are three fields,
// not four.
TEST(Form, FindsCopiesAndRemovesFieldsWithTheirWidgets)
{
    const TemporaryFolder folder;
    auto objects = makePages(1, "/Annots [5 0 R 6 0 R]", "/AcroForm << /Fields [3 0 R] >>");
    objects[3] = "<< /T (address) /FT /Tx /Kids [4 0 R 6 0 R] >>";
    objects[4] = "<< /T (street) /Parent 3 0 R /Kids [5 0 R] >>";
    objects[5] = "<< /Subtype /Widget /Parent 4 0 R /P 10 0 R >>";
    objects[6] = "<< /T (town) /Subtype /Widget /Parent 3 0 R >>";
    GODocument document(folder.Write("in.pdf", makeFile(objects)));
    GOInteractiveFormManager form = document.GetFormManager();
    EXPECT_EQ(form.GetAllFields().size(), 3u);
    // Only address states its type itself; street and town inherit it.
    EXPECT_EQ(form.GetFields(GNameAtom("Tx"), false).size(), 1u);
    const GOInteractiveFormField street = form.FindField("address.street").value();
    EXPECT_EQ(document.GetPage(0).GetAnnotations()[0].GetField(), street);
    // The field exists but is a text field, so nothing is removed.
    EXPECT_FALSE(RemoveSignatureField(document, "address"));

    GODocument other;
    // The copy leaves its parent behind: its full name shrinks from address.street to street, yet
    // it must still count as a text field although the type stood in the parent.
    other.GetFormManager().CopyField(street);
    EXPECT_EQ(other.GetFormManager().GetFields(GNameAtom("Tx"), true).at(0).GetFullName(), "street");
    EXPECT_EQ(other.GetGADoc().GetMaxObjectNumber(), 3u + 4) << "the field, its widget, the form and its list";

    // Takes the widget off the page as well, which leaves one annotation of two. The parent stays
    // because town still needs it.
    form.RemoveField(street);
    EXPECT_EQ(form.GetAllFields().back().GetFullName(), "address.town");
    EXPECT_EQ(document.GetPage(0).GetAnnotations().size(), 1u);
}

// First come the answers for entries that were not set, then values written through note and read
// through listed, a second object for the same dictionary.
TEST(Annotation, HasDefaultsAndKeepsWhatIsSet)
{
    GODocument document;
    GOPage page = document.InsertPage(0, {0, 0, 100, 100});
    GOAnnotation note(document, GNameAtom("Sound"), {1, 2, 3, 4});
    page.AddAnnotation(note);
    EXPECT_EQ(note.GetSubtypeKind(), 1 << 3);
    EXPECT_EQ(note.GetDisplayName(), "Sound");
    EXPECT_EQ(note.GetText(kNameName), "Speaker");
    EXPECT_EQ(note.GetBorder().width, 1);
    EXPECT_TRUE(note.GetDictionary().Get(kNameP).IsSame(page.GetDictionary()));

    const GAStream form(document.GetGADoc(), GADict{{kNameSubtype, kNameForm}}, {});
    // The check mark isn't part of PDFDocEncoding, so this text has to be stored as Unicode.
    note.SetText(kNameContents, "Größe ✓");
    note.SetBorder({1, 1, 2, {4}});
    note.SetPoints(kNameL, std::vector<GPoint>{{1, 2}, {3, 4}});
    note.SetAppearanceStream(form, "On", GOAnnotation::Appearance::Down);
    const GOAnnotation listed = page.GetAnnotations().at(0);
    EXPECT_EQ(listed.GetText(kNameContents), "Größe ✓");
    EXPECT_EQ(listed.GetBorder(), (GOAnnotation::Border{1, 1, 2, {4}}));
    EXPECT_EQ(listed.GetPoints(kNameL)[1], (GPoint{3, 4}));
    EXPECT_TRUE(listed.GetAppearanceStream("On", GOAnnotation::Appearance::Down)->IsSame(form));
    EXPECT_FALSE(listed.GetAppearanceStream("Off", GOAnnotation::Appearance::Down));
    // Removing the last annotation also removes the /Annots entry instead of leaving an empty
    // array.
    EXPECT_TRUE(page.RemoveAnnotation(listed));
    EXPECT_FALSE(page.GetDictionary().HasKey(kNameAnnots));
}

// Incomplete entries must not spoil the rest: seven numbers make three points and the odd one is
// dropped, and a single line ending isn't a pair, so both ends count as None. An empty action
// still makes GetBool true.
TEST(Annotation, ReadsTheEntriesOfItsSubtype)
{
    GODocument document;
    const auto parse = [&document](const std::string &entries) {
        return GOAnnotation(document, GADict(GAParser("<<" + entries + ">>").ParseObject()));
    };
    EXPECT_EQ(parse("/Vertices [1 2 3 4 5 6 7]").GetPoints(GNameAtom("Vertices")).size(), 3u);
    EXPECT_EQ(parse("/InkList [[0 0 1 1 2 2] [5 5]]").GetInkList().at(0).GetLastPoint(), (GPoint{2, 2}));
    EXPECT_EQ(parse("/LE [/Butt]").GetLineEndings(), std::pair(kNameNone, kNameNone));
    EXPECT_EQ(parse("/A << /S /URI >>").GetActionKind(), GOAnnotation::ActionKind::URI);
    EXPECT_TRUE(parse("/A << >>").GetBool(kNameA));
    EXPECT_TRUE(parse("/Popup << /Open true >>").GetPopup().value().GetBool(GNameAtom("Open")));
    EXPECT_EQ(parse("/AP << /N << /On 1 /Off 2 >> >>").GetAppearanceStates(GOAnnotation::Appearance::Normal),
              (std::vector<std::string>{"On", "Off"}));
}

// While the alternative is in use, GetFlags gives the flags of the annotation itself and /F has
// the hidden bit, 2, added: 8 becomes 10.
TEST(Annotation, KeepsItsOwnFlagsWhileHidden)
{
    GODocument document;
    GOAnnotation note(document, GNameAtom("Text"), {});
    note.SetFlags(4);
    const int entries = note.GetDictionary().GetCount();
    note.UseAlternativeFlags();
    int messages = 0;
    const auto connection = document.GetEvents().Connect([&](const GODocMessage &message) { messages += message.key == kNameF; });
    note.SetFlags(8);
    // Fixes how many messages about /F a single SetFlags sends in this state; a change in how
    // flags are stored or swapped will show here.
    EXPECT_EQ(messages, 6);
    EXPECT_EQ(note.GetFlags(), 8);
    EXPECT_EQ(note.GetDictionary().FindInteger(kNameF), 10);
    EXPECT_TRUE(note.RestoreFlags());
    EXPECT_FALSE(note.RestoreFlags());
    EXPECT_EQ(note.GetDictionary().FindInteger(kNameF), 8);
    // Whatever was added to remember the real flags must be gone. The count was taken after
    // SetFlags(4), so /F itself is already in it.
    EXPECT_EQ(note.GetDictionary().GetCount(), entries);
}

// The /MediaBox 7 is no rectangle and must be passed over in favour of the usual 200 by 100.
TEST(Page, AnswersWithItsOwnValuesWhileAlternativesAreShown)
{
    const TemporaryFolder folder;
    GODocument document(folder.Write("in.pdf", makeFile(makePages(1, "/Rotate 90 /CropBox [-5 10 150 500] /MediaBox 7"))));
    GOPage page = document.GetPage(0);
    const int entries = page.GetDictionary().GetCount();
    page.SetAlternativeCropBox({1, 1, 2, 2});
    // The second alternative must not be remembered as the original, or RestoreCropBox would bring
    // back {1, 1, 2, 2}.
    page.SetAlternativeCropBox({3, 3, 4, 4});
    page.SetAlternativeContents("% other", GADict());
    EXPECT_EQ(GAStream(page.GetDictionary().Get(kNameContents)).GetData(), "% other");
    EXPECT_EQ(page.GetContentStreams().at(0).GetData(), "% page 1");
    // Without a trim box the real crop box counts, cut to the media box: -5 becomes 0 and 500
    // becomes 100.
    EXPECT_EQ(page.GetBox(GOBox::Trim, true), (GRect{0, 10, 150, 100}));
    // Turned by 90 degrees clockwise, the page is 100 wide and 200 high, and its lower left corner
    // ends at the upper left.
    EXPECT_EQ(page.GetPageMatrix(GOBox::Media).Map({0, 0}), (GPoint{0, 200}));
    page.RestoreContents();
    page.RestoreCropBox();
    EXPECT_FALSE(document.GetGADoc().IsModified());
    EXPECT_EQ(page.GetDictionary().GetCount(), entries);
    EXPECT_EQ(page.GetDictionary().GetArray(kNameCropBox).GetRect(), (GRect{-5, 10, 150, 500}));
}

// Setting an entry to null must not create a group; the first real value does, and adds /S
// /Transparency. The profile belongs to another document, so it has to be copied to be found after
// saving.
TEST(Page, GetsItsTransparencyGroupWithTheFirstEntry)
{
    const TemporaryFolder folder;
    GODocument other;
    const GAStream profile(other.GetGADoc(), GADict{{kNameN, 1}}, GBytes("profile"));
    GODocument document(folder.Write("in.pdf", makeFile(makePages(1))));
    GOPage page = document.GetPage(0);
    page.SetGroupEntry(kNameCS, {});
    EXPECT_FALSE(page.GetGroup());
    page.SetGroupEntry(kNameCS, GAArray::Of({kNameICCBased, profile}));
    page.SetGroupEntry(kNameK, true);
    document.Save({.ownerPassword = "boss", .encryption = {{.changes = GAEncryptionSettings::Changes::None}}});
    // Happens after saving, so the file keeps its group. This document may still be changed,
    // whereas the one opened below without the owner password may not.
    page.RemoveGroup();
    EXPECT_FALSE(page.GetGroup());

    GODocument locked(folder / "in.pdf");
    const GADict group = locked.GetPage(0).GetGroup().value();
    EXPECT_EQ(group.GetName(kNameS), kNameTransparency);
    EXPECT_TRUE(group.Get(kNameK).AsBool());
    EXPECT_EQ(GAStream(group.GetArray(kNameCS).Get(1)).GetData(), "profile");
    EXPECT_EQ(errorOf([&] { locked.GetPage(0).RemoveGroup(); }), GError::ChangeNotPermitted);
}

// Looks up both kinds of destinations: names in the /Dests dictionary of the catalog and strings
// in the name tree. The string b lies within the limits of the node but isn't listed, so it gives
// nothing.
TEST(Page, IsFoundByNamedDestinationsAndLosesAnInheritedCropBox)
{
    const TemporaryFolder folder;
    auto objects = makePages(2, "", "/Dests << /Old [10 0 R /Fit] >> /Names << /Dests << /Kids [3 0 R] >> >>");
    objects[2].insert(3, "/CropBox [0 0 50 50] ");
    objects[3] = "<< /Limits [(a) (z)] /Names [(z) << /D [11 0 R /Fit] >>] >>";
    GODocument document(folder.Write("in.pdf", makeFile(objects)));
    EXPECT_EQ(document.GetNamedDestination(GNameAtom("Old")).value().GetIndex(), 0);
    EXPECT_FALSE(document.GetNamedDestination(GAString("b")));
    // The crop box stands in the page tree and serves both pages. It must vanish for the second
    // page without being taken from the first.
    document.GetNamedDestination(GAString("z")).value().RemoveBox(GOBox::Crop);
    EXPECT_TRUE(document.GetPage(0).HasBox(GOBox::Crop));
    EXPECT_FALSE(document.GetPage(1).HasBox(GOBox::Crop));
}

// The state pushed last is the present one. Pop returns to the earlier state, the other pops join
// both, and Toggle and Clear change only the present one. PopXor and Clear use two selected states
// so that the expected false has to come from the operation.
TEST(Selection, JoinsTheStatesOfItsStack)
{
    const std::tuple<bool, bool, void (GOSelection::*)(), bool> cases[] = {
        {true, false, &GOSelection::Pop, true},    {true, false, &GOSelection::PopAnd, false},
        {true, false, &GOSelection::PopOr, true},  {true, true, &GOSelection::PopXor, false},
        {true, false, &GOSelection::Toggle, true}, {true, true, &GOSelection::Clear, false},
    };
    for (const auto &[earlier, present, operation, expected] : cases) {
        GOSelection selection;
        selection.Push(earlier);
        selection.Push(present);
        (selection.*operation)();
        EXPECT_EQ(selection.IsSelected(), expected);
    }
}

// A union such as Elements must match each kind it covers and nothing outside it. Code 0 is the
// empty set and meets nothing, not even Everything.
TEST(KindSet, UnionsHoldTheirMembers)
{
    EXPECT_TRUE(GOKindSet{GOKind::Elements}.Intersects({GOKind::Path}));
    EXPECT_TRUE(GOKindSet{GOKind::Everything}.Intersects(GOKindSet::FromCode(96)));
    EXPECT_FALSE(GOKindSet{GOKind::Resources}.Intersects(GOKindSet::FromCode(72)));
    EXPECT_FALSE(GOKindSet::FromCode(0).Intersects({GOKind::Everything}));
}
