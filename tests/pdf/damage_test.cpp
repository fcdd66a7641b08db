/*
 * Checks how damaged or odd PDF files are opened, repaired and copied from: what can be recovered
 * must come out right, and what is lost must raise an error instead of passing as empty or as an
 * older state. The tests build small files as text, in which pages are objects from 10 on and
 * their contents objects from 1010 on. They then spoil chosen bytes, often by replacements of the
 * same length, so that the offsets in the cross-reference table still fit. Most of them write the
 * file into a temporary folder, open it, and copy pages into a new document or compare an error
 * code.
 */
#include "foundation/filters/flate.h"
#include "pdf/document/document.h"
#include "pdf/document/page_copy.h"
#include "pdf/objects/compare.h"
#include "pdf/objects/containers.h"
#include "pdf_file.h"

#include <gtest/gtest.h>

// Object 4 holds the bare value, among them an empty name, an empty key and a reference to a
// further object. The page refers to it twice and the second reference is compared, so a copy that
// is right just the first time fails.
TEST(PageCopy, TakesEveryKindOfValueThatIsAnObjectOfItsOwn)
{
    const TemporaryFolder folder;
    for (const std::string value : {"<ff00000000ff>", "(text)", "12", "1.5", "true", "/Name", "[/ 1]", "<< / 1 >>", "5 0 R"}) {
        auto objects = makePages(1, "/Private [4 0 R 4 0 R]");
        objects[4] = value;
        objects[5] = "(behind a second reference)";
        GODocument source(folder.Write("in.pdf", makeFile(objects)));
        GODocument part;
        CopyPages(source, 0, 1, part, 0);
        part.Save({.path = folder / "out.pdf"});
        const GAObject copy = GODocument(folder / "out.pdf").GetPage(0).GetDictionary().GetArray(GNameAtom("Private")).Get(1);
        EXPECT_TRUE(IsEquivalent(copy, source.GetGADoc().GetObject(4))) << value;
    }
}

TEST(PageCopy, InheritsWhereAnEntryRefersToNothing)
{
    const TemporaryFolder folder;
    auto objects = makePages(1, "/Resources 99 0 R");
    // Position 3 is right behind the opening "<< ", so the entry lands in the page tree node.
    // Object 99 doesn't exist and counts as null, which is the same as no entry, so the page has
    // to inherit these resources.
    objects[2].insert(3, "/Resources << /Font << >> >> ");
    GODocument source(folder.Write("in.pdf", makeFile(objects)));
    GODocument part;
    CopyPages(source, 0, 1, part, 0);
    // Comes after the copying, so that CopyPages() had to find the inherited entry by itself.
    source.PushDownPageAttributes();
    for (GODocument *document : {&part, &source})
        EXPECT_TRUE(document->GetPage(0).GetResourceChain().at(0).HasKey(kNameFont));
}

TEST(PageCopy, RefusesAPageWhoseContentsAreLost)
{
    const TemporaryFolder folder;
    const std::string file = makeFile(makePages(2));
    // Works on its own copy of the text. The old text must occur in it, or replace() throws.
    const auto damaged = [](std::string text, const std::string &old, const std::string &now) {
        return text.replace(text.find(old), old.size(), now);
    };
    // Thirteen zero bytes take the place of the thirteen characters, so the objects behind them
    // keep their offsets.
    const std::string missing = damaged(file, "1011 0 obj\n<<", std::string(13, '\0'));
    const std::string strayWord = damaged(file, "1011 0 obj\n<<  /", "1011 0 obj\n<<x /");
    const std::string noTable = damaged(strayWord, "startxref", "startxxxx");
    // An intact older object 1011 stands ahead of the broken one. A scan for objects finds it, but
    // it must not pass for the contents of the page.
    const std::string olderState = damaged(noTable, "1 0 obj", "1011 0 obj\n" + makeStream("", "% old") + "\nendobj\n1 0 obj");
    const std::string noStream = damaged(file, "stream\n% page 2", "strxxm\n% page 2");
    const std::string update = file + "1011 0 obj\n" + makeStream("", "% new") + "\nendobj\n";
    const std::string offset = std::to_string(file.size());
    // A cross-reference section with a single row, whose offset is filled up to ten digits: 2345
    // becomes 0000002345. The new object starts where the old file ended, /Prev leads to the old
    // table, and startxref gives the end of the update, where this section begins.
    const std::string updated = update + "xref\n1011 1\n" + std::string(10 - offset.size(), '0') + offset +
                                " 00000 n \ntrailer\n<< /Size 1012 /Root 1 0 R /Prev " + std::to_string(file.rfind("xref\n0")) +
                                " >>\nstartxref\n" + std::to_string(update.size()) + "\n%%EOF\n";
    // The newest table now points to something that isn't an object. The old contents are still
    // whole in the first part of the file, and taking them would bring back an outdated page.
    const std::string noUpdate = damaged(updated, "\n%%EOF\n1011 0 obj", "\n%%EOF\n1011 x obj");
    for (const std::string &bytes :
         {missing, damaged(missing, "startxref", "startxxxx"), strayWord, noTable, olderState, noStream, noUpdate}) {
        GODocument source(folder.Write("in.pdf", bytes));
        GODocument part;
        // The first page is undamaged and must still be copied; an exception here fails the test.
        CopyPages(source, 0, 1, part, 0);
        EXPECT_EQ(errorOf([&] { CopyPages(source, 1, 1, part, 0); }), GError::ParserError);
        // A number that no object has is simply null. The error above is thus kept for objects
        // that are known to have been there.
        EXPECT_TRUE(source.GetGADoc().GetObject(500).IsNull());
    }
}

// The stray word makes the form dictionary unreadable. A widget with an appearance can do without
// it, so the page is copied; one without needs the form and has to fail.
TEST(PageCopy, NeedsADamagedFormOnlyForFieldsWithoutAnAppearance)
{
    const TemporaryFolder folder;
    const auto copy = [&folder](const std::string &widgetEntries) {
        auto objects = makePages(1, "/Annots [5 0 R]", "/AcroForm 4 0 R");
        objects[4] = "<< damaged /Fields [5 0 R] >>";
        objects[5] = "<< /Subtype /Widget /FT /Tx " + widgetEntries + " >>";
        GODocument source(folder.Write("in.pdf", makeFile(objects)));
        GODocument part;
        CopyPages(source, 0, 1, part, 0);
    };
    EXPECT_NO_THROW(copy("/AP << /N 1010 0 R >>"));
    EXPECT_EQ(errorOf([&] { copy(""); }), GError::ParserError);
}

TEST(PageCopy, LeavesAPageOrWidgetAloneThatAFieldNamesAsItsParent)
{
    const TemporaryFolder folder;
    auto objects = makePages(1, "/Annots [5 0 R 6 0 R 7 0 R]", "/AcroForm << /Fields [5 0 R] >>");
    // Three kinds of parent: the page itself, the widget itself, and a real field that lacks its
    // list of kids. Only the last may be given such a list.
    objects[5] = "<< /Subtype /Widget /FT /Tx /T (name) /Parent 10 0 R >>";
    objects[6] = "<< /Subtype /Widget /FT /Tx /T (own) /Parent 6 0 R >>";
    objects[7] = "<< /Subtype /Widget /Parent 8 0 R >>";
    objects[8] = "<< /FT /Tx /T (without a list) >>";
    GODocument source(folder.Write("in.pdf", makeFile(objects)));
    GODocument part;
    CopyPages(source, 0, 1, part, 0);
    const GADict page = part.GetPage(0).GetDictionary();
    EXPECT_FALSE(page.HasKey(kNameKids)) << "Readers would take the page for a node of the page tree.";
    const GAArray widgets = page.GetArray(kNameAnnots);
    EXPECT_FALSE(widgets.GetDict(1).HasKey(kNameKids)) << "Some readers wouldn't show the widget.";
    EXPECT_TRUE(widgets.GetDict(2).GetDict(kNameParent).HasKey(kNameKids)) << "Fields without an appearance are found there.";
}

TEST(PageCopy, TakesFieldsThatShareTheListOfTheirWidgets)
{
    const TemporaryFolder folder;
    auto objects = makePages(1, "/Annots [5 0 R 6 0 R]");
    objects[4] = "[5 0 R 6 0 R]";
    objects[5] = "<< /Subtype /Widget /Parent 7 0 R >>";
    objects[6] = "<< /Subtype /Widget /Parent 8 0 R >>";
    // Both fields refer to the same array, object 4, which names the widgets of both. The list
    // must still have two entries in the copy, neither doubled nor thinned out for the other
    // field.
    objects[7] = objects[8] = "<< /FT /Tx /T (name) /Kids 4 0 R >>";
    GODocument source(folder.Write("in.pdf", makeFile(objects)));
    GODocument part;
    CopyPages(source, 0, 1, part, 0);
    EXPECT_EQ(
        part.GetPage(0).GetDictionary().GetArray(kNameAnnots).GetDict(1).GetDict(kNameParent).GetArray(kNameKids).GetCount(), 2);
}

TEST(PageCopy, TakesNoOlderStateOfAPageWhenAnUpdateIsCutOff)
{
    const TemporaryFolder folder;
    const std::string update = "\n1010 0 obj\n" + makeStream("", "% new") + "\nendobj\n1011 0 obj\n<< /Leng";
    // Cut once in the middle of a dictionary and once right after a complete object. In the second
    // case no object looks broken, and just the missing end of the file shows that something is
    // gone.
    for (const std::size_t left : {update.size(), update.find("1011")}) {
        const GPathName file = folder.Write("in.pdf", makeFile(makePages(2)) + update.substr(0, left));
        EXPECT_EQ(errorOf([&] { GODocument source(file); }), GError::UnexpectedEnd);
    }
}

TEST(PageCopy, TakesNoOlderStateOfAPageWhenAnUpdateHasLostItsCrossReference)
{
    const TemporaryFolder folder;
    auto packed = makePages(2);
    // Puts the older state of the second page's contents into an object stream. "1011 0 " is seven
    // characters long, hence /First 7. The plain object is erased, so the old state exists solely
    // in packed form.
    packed[5] = makeStream("/Type /ObjStm /N 1 /First 7", "1011 0 << /Private (older state) >>");
    packed.erase(1011);
    // Zero bytes lie where the update had its cross-reference, though the file has a proper end
    // again. Opening must fail, since the older table would lead to the old contents.
    const std::string update =
        "\n1011 0 obj\n" + makeStream("", "% new") + "\nendobj\n" + std::string(99, '\0') + "startxref\n9\n%%EOF\n";
    for (const std::string &before : {makeFile(makePages(2)), makeFile(packed)}) {
        const GPathName file = folder.Write("in.pdf", before + update);
        EXPECT_EQ(errorOf([&] { GODocument source(file); }), GError::UnexpectedEnd) << before;
    }
}

TEST(PageCopy, RefusesAPageThatNeedsAnUnreadableObjectStreamOfARepairedFile)
{
    const TemporaryFolder folder;
    auto objects = makePages(2);
    // Object 5 isn't in the file as such, but it may be in the object stream that can't be
    // unpacked. So it must not be taken for null, as a reference to nothing would be in an intact
    // file.
    objects[11].insert(3, "/Resources 5 0 R ");
    objects[6] = makeStream("/Type /ObjStm /N 1 /First 4 /Filter /FlateDecode", "damaged");
    std::string file = makeFile(objects);
    // Without startxref, the file has to be repaired by a scan for its objects.
    file.replace(file.find("startxref"), 9, "startxxxx");
    GODocument source(folder.Write("in.pdf", file));
    GODocument part;
    CopyPages(source, 0, 1, part, 0);
    EXPECT_EQ(errorOf([&] { CopyPages(source, 1, 1, part, 0); }), GError::ParserError);
}

TEST(CrossReference, IsNotTrustedWhenAPartOfItIsLost)
{
    const TemporaryFolder folder;
    const std::string before = makeFile(makePages(1));
    const std::string contents = "1010 0 obj\n" + makeStream("", "% new") + "\nendobj\n";
    // Its cross-reference stream should have a row for the new contents.
    const auto update = [&](const std::string &rows) {
        // A row has 1 + 2 + 0 = 3 bytes, and /Index announces one row, for object 1010.
        const std::string entries = "/Type /XRef /Filter /FlateDecode /W [1 2 0] /Index [1010 1] /Size 1012 /Root 1 0 R /Prev ";
        // Skips the ten characters of "startxref" and its line feed; up to the next line feed
        // follows the offset of the old table, which becomes /Prev.
        const std::string previous = before.substr(before.rfind("startxref") + 10);
        return before + contents + "1011 0 obj\n" + makeStream(entries + previous.substr(0, previous.find('\n')), rows) +
               "\nendobj\nstartxref\n" + std::to_string(before.size() + contents.size()) + "\n%%EOF\n";
    };
    // Three zero bytes would declare object 1010 free. The last byte belongs to the checksum of
    // the compressed data, so changing it shows that this row can't be relied on.
    std::string wrongRow = Deflate(std::string(3, '\0'));
    ++wrongRow.back();
    auto objects = makePages(1);
    objects[1010] = makeStream("", "% new");
    std::string gap = makeFile(objects);
    const std::size_t line = gap.find("1010 1\n");
    std::string withoutOffset = gap;
    // The row follows the seven characters of "1010 1\n", and its first ten are the offset. This
    // copy is made before the next line cuts the whole section out of the other one.
    withoutOffset.replace(line + 7, 10, 10, '0');
    gap.erase(line, gap.find("trailer") - line);
    for (const std::string &bytes : {update(""), update(wrongRow), gap, withoutOffset}) {
        const GADoc document(folder.Write("in.pdf", bytes));
        const GAObject found = GADict(document.GetObject(10)).Get(kNameContents);
        // In all four files the table says nothing useful about the contents, so they have to be
        // found by a scan, and in the updated files the newer ones must win.
        ASSERT_EQ(found.GetType(), GAType::Stream) << bytes;
        EXPECT_EQ(GAStream(found).GetData(), "% new") << bytes;
    }
}

TEST(FileScanner, RefusesAFileWhoseBytesWereChangedAsText)
{
    const TemporaryFolder folder;
    std::string noise;
    // A generator with a fixed start gives the same noise in each run; the unsigned state wraps
    // around by definition. Taking its top byte spreads the values widely, so line feeds and bytes
    // above 0x7F turn up, and these are what the conversions below change.
    for (std::uint32_t state = 1; noise.size() < 8192; state = state * 1664525 + 1013904223)
        noise += static_cast<char>(state >> 24);
    auto objects = makePages(2);
    objects[1010] = objects[1011] = makeStream("/Filter /FlateDecode", Deflate(noise));
    const std::string file = makeFile(objects);
    std::string unreferenced = file;
    unreferenced.replace(file.find("startxref"), 9, "startxxxx");
    // The counterpart to the cases below: a lost startxref alone can be repaired, so their error
    // stems from the changed bytes.
    EXPECT_EQ(GODocument(folder.Write("in.pdf", unreferenced)).GetPageCount(), 2);

    std::string withReturns;
    std::string asUTF8;
    for (const char character : file) {
        withReturns += character == '\n' ? std::string("\r\n") : std::string(1, character);
        const auto byte = static_cast<unsigned char>(character);
        // Treats each byte as a Latin-1 character: 0xE9 becomes 0xC3 0xA9.
        asUTF8 += byte < 0x80 ? std::string(1, character) : std::string{char(0xC0 | byte >> 6), char(0x80 | (byte & 0x3F))};
    }
    for (const std::string &damaged : {withReturns, asUTF8})
        EXPECT_EQ(errorOf([&] { GODocument(folder.Write("in.pdf", damaged)).GetPageCount(); }), GError::BadCompressedData);

    // A picture may hold carriage returns and no line feeds, in a file that is as its maker wrote it.
    std::string picture;
    for (const char character : noise)
        picture += character == '\n' ? '\r' : character;
    // Marks the place of the streams, because the line ends of the file are converted below while
    // the bytes of the picture must stay as they are. The longer line ends also shift the objects
    // away from the offsets in the table.
    objects[1010] = objects[1011] = "@";
    std::string sound;
    for (const char character : makeFile(objects))
        sound += character == '\n'  ? "\r\n"
                 : character == '@' ? "<< /Length 8192 >>\r\nstream\r\n" + picture + "\r\nendstream"
                                    : std::string(1, character);
    EXPECT_EQ(GODocument(folder.Write("in.pdf", sound)).GetPageCount(), 2);
}

TEST(PageTree, IsRefusedWhenAllOfItsPagesAreLost)
{
    const TemporaryFolder folder;
    // One page tree claims a page it doesn't list, the other says nothing. Neither 1 nor 0 would
    // be a true count, so asking for it has to fail.
    for (const char *entries : {"/Count 1 /Kids [ ]", ""}) {
        auto objects = makePages(1);
        objects[2] = std::string("<< /Type /Pages ") + entries + " >>";
        GODocument source(folder.Write("in.pdf", makeFile(objects)));
        EXPECT_EQ(errorOf([&] { source.GetPageCount(); }), GError::PageCountUnknown) << entries;
    }
}

TEST(FileScanner, TakesNoObjectsFromAnAttachedFile)
{
    const TemporaryFolder folder;
    const std::string attached = makeFile(makePages(2));
    for (const std::string &length : {std::to_string(attached.size()), std::string("5 0 R")}) {
        auto objects = makePages(1, "", "/File 2000 0 R");
        objects[2000] = "<< /Length " + length + " >>\nstream\n" + attached + "\nendstream";
        std::string file = makeFile(objects);
        // Takes the last match, since the attached file has a table of its own. The outer table
        // becomes unusable, and object 5 with the length now stands behind the stream that needs
        // it. A scan that entered the attachment would find its two pages instead of the single
        // outer one.
        file.replace(file.rfind("xref\n0"), 4, "5 0 obj " + std::to_string(attached.size()) + " endobj\nxxxx");
        EXPECT_EQ(GODocument(folder.Write("in.pdf", file)).GetPageCount(), 1) << length;
    }
}

TEST(Streams, NeverOpenTheFileThatTheyNameForTheirData)
{
    const TemporaryFolder folder;
    // Lies beside in.pdf, so a stream that opened the file by its relative name would find it.
    folder.Write("secret", "text of another customer");
    const std::pair<std::string, GError> cases[] = {
        {"(secret)", GError::CannotOpenDocument},
        {"<< /Type /Filespec /F (secret) >>", GError::CannotOpenDocument},
        {"<< /FS /URL /F (http://example.com/) >>", GError{1000117}},
        {"<< /F (secret) /EF << /F 1 0 R >> >>", GError{1000118}},
    };
    for (const auto &[place, error] : cases) {
        auto objects = makePages(1);
        objects[1010] = makeStream("/F " + place, "");
        const GADoc document(folder.Write("in.pdf", makeFile(objects)));
        const GAStream contents(document.GetObject(1010));
        EXPECT_EQ(errorOf([&] { return contents.GetData(); }), error) << place;
        // The bytes within the file itself can still be asked for without an error; here there are
        // none.
        EXPECT_EQ(contents.GetStoredData().Size(), 0u);
    }
}

TEST(PageCopy, NewLayersKeepTheirRulesEvenWithAnEndlessOrder)
{
    const TemporaryFolder folder;
    auto objects = makePages(1, "",
                             "/OCProperties << /OCGs [4 0 R] /D << /Order 5 0 R /Locked [4 0 R] /RBGroups [[4 0 R]]"
                             " /AS [<< /Event /Print /Category [/Print] /OCGs [4 0 R] >>] >> >>");
    objects[4] = "<< /Type /OCG /Name (Die line) /Usage << /Print << /PrintState /OFF >> >> >>";
    // The list contains itself twice, so following it would double the work at each level without
    // an end.
    objects[5] = "[4 0 R 5 0 R 5 0 R]";
    GODocument source(folder.Write("in.pdf", makeFile(objects)));
    GODocument merged;
    GOOCProperties layers = GOOCProperties::FindOrCreate(merged.GetGADoc());
    layers.CreateGroup("Text");
    CopyPages(source, 0, 1, merged, 0);
    CopyPages(source, 0, 1, merged, 1);

    // "Text" and one "Die line": the second copy of the page has to reuse the layer that the first
    // one brought. The rules for locking, radio groups and printing must then name this very group
    // and not another copy of it.
    ASSERT_EQ(layers.GetGroups().size(), 2u);
    const GADict dieLine = layers.GetGroups()[1].dictionary;
    const GADict config = layers.GetDefaultConfig().dictionary;
    EXPECT_TRUE(config.GetArray(kNameAS).GetDict(0).GetArray(kNameOCGs).Get(0).IsSame(dieLine));
    EXPECT_TRUE(config.GetArray(kNameLocked).Get(0).IsSame(dieLine));
    EXPECT_TRUE(config.GetArray(kNameRBGroups).GetArray(0).Get(0).IsSame(dieLine));
    EXPECT_EQ(config.GetArray(kNameOrder).GetCount(), 2);
}

TEST(DocInfo, CharactersThatXMLLacksStayOutOfTheMetadata)
{
    const TemporaryFolder folder;
    GODocument document;
    // XML 1.0 has no place for U+FFFF or the control character 1, which are dropped, while the
    // vertical tab becomes a space. The Z ends the escape \x01; a hex digit such as B would be
    // read as part of it.
    document.SetDocInfo(kNameTitle, "A\uFFFF\x01Z\vB");
    document.Save({.path = folder / "out.pdf"});
    EXPECT_EQ(GODocument(folder / "out.pdf").GetDocInfo(kNameTitle), "AZ B");
}

TEST(Pages, AThreadGoesWithItsLastBead)
{
    const TemporaryFolder folder;
    auto objects = makePages(2, "", "/Threads [4 0 R]");
    objects[4] = "<< /F 5 0 R >>";
    // Two beads form a ring, one on each page, and the thread starts at the first.
    objects[5] = "<< /T 4 0 R /N 6 0 R /V 6 0 R /P 10 0 R >>";
    objects[6] = "<< /N 5 0 R /V 5 0 R /P 11 0 R >>";
    objects[10] = "<< /Type /Page /Parent 2 0 R /B [5 0 R] >>";
    objects[11] = "<< /Type /Page /Parent 2 0 R /B [6 0 R] >>";
    GODocument document(folder.Write("in.pdf", makeFile(objects)));
    const GAArray threads = document.GetGADoc().GetRoot().GetArray(kNameThreads);
    document.DeletePage(0);
    // The first bead went with its page, so the thread must now start at object 6. Once the other
    // page is deleted too, the thread has no beads left and leaves the list.
    EXPECT_EQ(threads.GetDict(0).Get(kNameF).GetObjectNumber(), 6u);
    document.DeletePage(0);
    EXPECT_EQ(threads.GetCount(), 0);
}
