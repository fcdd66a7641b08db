/*
 * Checks reading, repairing, encrypting, merging and recompressing PDF files, mostly by a round
 * trip through a temporary folder. Object maps from makePages are changed by number, turned into
 * bytes by makeFile and written to disk, and some are then rewritten by qpdf or spoilt byte by
 * byte. The result is opened as a GODocument or, where pages don't matter, as a GADoc. Many
 * reading tests end in expectThreePages, which compares one known document and also states whether
 * opening it took a repair. As the tests replace objects by number, they rely on the numbering
 * that makePages uses: 1 catalog, 2 page tree, 10 onwards pages, 1010 onwards their contents.
 */
#include "foundation/filters/flate.h"
#include "pdf/document/document.h"
#include "pdf_file.h"
#include "peers.h"

#include <gtest/gtest.h>

// The values come from different places (page tree, a content stream, a box, the info dictionary),
// so a file that is only half understood fails at least one of them. The helper has to return void
// because it uses ASSERT_EQ, which leaves this function but not the calling test.
static void expectThreePages(const GPathName &file, bool isRepaired, const std::string &what)
{
    SCOPED_TRACE(what);
    GODocument document(file);
    // Must stop here on a wrong count, since the next lines ask for pages 1 and 2 by index.
    ASSERT_EQ(document.GetPageCount(), 3);
    EXPECT_EQ(document.GetPage(2).GetContentStreams().at(0).GetData(), "% page 3");
    EXPECT_EQ(document.GetPage(1).GetBox(GOBox::Media), (GRect{0, 0, 200, 100}));
    EXPECT_EQ(document.GetDocInfo(kNameTitle), "A (good) title");
    EXPECT_EQ(document.GetGADoc().IsRepaired(), isRepaired);
}

// Object 3 becomes the info dictionary that the trailer names. Its title has escaped parentheses,
// so the expected "A (good) title" also shows that the escapes are resolved.
static std::string makeThreePages()
{
    auto objects = makePages(3);
    objects[3] = "<< /Title (A \\(good\\) title) >>";
    return makeFile(objects, "/Root 1 0 R /Info 3 0 R");
}

// The same document goes through qpdf once for each set of options, which changes where objects
// lie and how they are encrypted but not what they say. None of these layouts may trigger a
// repair. The user password is empty in the encrypted ones, so they open without a password.
TEST(Document, OpensEveryLayoutOfAFile)
{
    const TemporaryFolder folder;
    const GPathName plain = folder.Write("plain.pdf", makeThreePages());
    const GPathName other = folder / "other.pdf";
    expectThreePages(plain, false, "plain");
    for (const std::string options :
         {"--object-streams=generate", "--linearize", "--linearize --object-streams=generate", "--qdf",
          "--allow-weak-crypto --encrypt '' owner 40 --", "--allow-weak-crypto --encrypt '' owner 128 --use-aes=n --",
          "--allow-weak-crypto --encrypt '' owner 128 --use-aes=y --", "--allow-weak-crypto --encrypt '' owner 128 --force-V4 --",
          "--object-streams=generate --encrypt '' owner 256 --"}) {
        ASSERT_TRUE(qpdf(options + quoted(plain) + quoted(other)));
        expectThreePages(other, false, options);
    }
}

// Changes the last occurrence, because the table, the trailer and startxref stand at the end while
// the same words may occur earlier. If the text isn't found, the assertion ends only this helper
// and leaves the string as it was; the test is marked as failed but goes on.
static void replace(std::string &text, const std::string &old, const std::string &now)
{
    const std::size_t found = text.rfind(old);
    ASSERT_NE(found, text.npos) << old;
    text.replace(found, old.size(), now);
}

// Each case spoils a fresh copy of one good file in a single way, and the document must still come
// out whole and report the repair. The cases after the loop differ in what they expect: one has
// lost its title, and two must open without any repair.
TEST(Document, FindsTheObjectsOfDamagedFiles)
{
    const TemporaryFolder folder;
    const std::string whole = makeThreePages();
    const struct
    {
        const char *what;
        // Most damages work on the stored offsets. A 9 put before an offset of 1234 makes 91234,
        // far behind the end; three line feeds inserted at 9, just after the header line, leave
        // the offsets of what follows three too small; a '-' five places before the end of
        // 0000001234 gives 00000-1234. 65536 is one more than the largest generation a table may
        // state.
        std::function<void(std::string &)> damage;
    } cases[] = {
        {"startxref leads nowhere", [](std::string &file) { replace(file, "startxref\n", "startxref\n9"); }},
        {"the tail is cut off", [](std::string &file) { file.resize(file.rfind("startxref")); }},
        {"line ends were converted", [](std::string &file) { file.insert(9, "\n\n\n"); }},
        {"the trailer lacks its root", [](std::string &file) { replace(file, "/Root 1 0 R", ""); }},
        {"the table is garbage", [](std::string &file) { replace(file, "00000 n", "nonsense"); }},
        {"an offset is no number", [](std::string &file) { file[file.rfind(" 00000 n") - 5] = '-'; }},
        {"a generation is wrong", [](std::string &file) { replace(file, "00000 n", "00013 n"); }},
        {"a generation is too large", [](std::string &file) { replace(file, "00000 n", "65536 n"); }},
        {"the chain of sections is a ring",
         [](std::string &file) {
             // Ten is the length of "startxref\n", so this is the offset of the table itself.
             // Written as /Prev into the trailer of that table, it makes the section its own
             // predecessor. The insertion lies behind the start of the table, so the offset stays
             // right.
             const std::string start = file.substr(file.rfind("startxref\n") + 10);
             replace(file, "/Size", "/Prev " + start.substr(0, start.find('\n')) + " /Size");
         }},
        {"an older state lies in front",
         [](std::string &file) {
             // Puts outdated copies of objects 1 and 10 before the real ones. A search through the
             // bytes has to let the later object win, or the catalog would have no pages.
             file.insert(9, "10 0 obj << /Type /Page /Old true >> endobj 1 0 obj << /Type /Catalog >> endobj\n");
         }},
    };
    for (const auto &[what, damage] : cases) {
        std::string file = whole;
        damage(file);
        expectThreePages(folder.Write("damaged.pdf", file), true, what);
    }
    // Cuts off table and trailer together. Only the trailer names the info dictionary, so the
    // title can't be recovered and just the page count is compared; the catalog has to be found
    // without /Root.
    std::string noTrailer = whole.substr(0, whole.rfind("xref\n0 1"));
    EXPECT_EQ(GODocument(folder.Write("damaged.pdf", noTrailer)).GetPageCount(), 3);
    // All stored offsets are now 20 too small, the length of the text in front. They still count
    // as right when measured from the header, hence no repair.
    EXPECT_NO_THROW(expectThreePages(folder.Write("front.pdf", "some bytes in front\n" + whole), false, "bytes in front"));
    std::string laterGeneration = whole;
    // The new reference is as long as the old one, so no offset moves. Object 1012 has generation
    // 0 but must be found for a reference that says 7, or the third page would lose its contents.
    replace(laterGeneration, "1012 0 R", "1012 7 R");
    expectThreePages(folder.Write("later.pdf", laterGeneration), false, "a reference states a later generation");
}

// With object streams, a search for "obj" in the raw bytes doesn't meet the packed objects. The
// repair has to open the streams it finds and index what they hold, and in the second pass it has
// to decrypt them first.
TEST(Document, FindsWhatTheObjectStreamsOfDamagedFilesHold)
{
    const TemporaryFolder folder;
    const GPathName plain = folder.Write("plain.pdf", makeThreePages());
    const GPathName packed = folder / "packed.pdf";
    for (const std::string options : {"", "--allow-weak-crypto --encrypt '' owner 128 --use-aes=y -- "}) {
        ASSERT_TRUE(qpdf("--object-streams=generate " + options + quoted(plain) + quoted(packed)));
        std::string file = readAll(packed);
        replace(file, "startxref\n", "startxref\n7");
        expectThreePages(folder.Write("damaged.pdf", file), true, options);
    }
}

// The file is cut inside the encryption dictionary, just before the name of its handler. Opening
// must fail with the error for that dictionary instead of going on and passing encrypted bytes off
// as contents.
TEST(Document, RefusesAnEncryptedFileThatHasLostItsEncryptDictionary)
{
    const TemporaryFolder folder;
    const GPathName plain = folder.Write("plain.pdf", makeThreePages());
    const GPathName encrypted = folder / "encrypted.pdf";
    for (const std::string options : {"128 --use-aes=n", "256"}) {
        ASSERT_TRUE(qpdf("--allow-weak-crypto --encrypt '' owner " + options + " -- " + quoted(plain) + quoted(encrypted)));
        std::string file = readAll(encrypted);
        file.resize(file.rfind("/Standard"));
        folder.Write("cut.pdf", file);
        EXPECT_EQ(errorOf([&] { GODocument(folder / "cut.pdf"); }), GError::BadEncryptDictionary) << options;
    }
}

// Each content stream of this file is one 16-byte vector and one padded block, 32 bytes in all, as
// "% page 300" has only ten characters. When the stated length is wrong, the end must be found
// from the data; a line feed that is the last encrypted byte must not be taken for the line end
// before endstream, or the last block would be incomplete.
TEST(Document, ReadsWholeBlocksOfAnEncryptedStreamWhoseLengthIsWrong)
{
    const TemporaryFolder folder;
    constexpr int pages = 300; // enough for some whose encrypted data end with a line feed
    const GPathName plain = folder.Write("plain.pdf", makeFile(makePages(pages)));
    const GPathName encrypted = folder / "encrypted.pdf";
    // The fixed id and vector give the same encrypted bytes on each run, so whether a stream ends
    // with a line feed isn't left to chance. Preserving the stream data keeps the contents
    // uncompressed and thus within one block.
    ASSERT_TRUE(qpdf("--static-id --static-aes-iv --stream-data=preserve --encrypt '' owner 128 --use-aes=y --" + quoted(plain) +
                     quoted(encrypted)));
    std::string file = readAll(encrypted);
    // Eight is the length of "/Length ", so the 3 of 32 becomes a 9 and the stream claims 92
    // bytes. The number keeps its two digits, and no offset in the file moves.
    for (std::size_t found = 0; (found = file.find("/Length 32 >>\nstream", found)) != file.npos; ++found)
        file[found + 8] = '9';
    GODocument document(folder.Write("wrong.pdf", file));
    for (int i = 0; i < pages; ++i)
        EXPECT_EQ(GAStream(document.GetPage(i).GetDictionary().Get(kNameContents)).GetData(), "% page " + std::to_string(i + 1));
}

// If the table had the last word, object 5 would be free and the catalog would have no page tree.
// The expected count of 0 comes from the /Count of the hidden object.
TEST(Document, PrefersTheHiddenObjectsOfHybridFiles)
{
    // The table calls object 5 free; only the cross-reference stream beside it knows where it lies.
    std::string file = "%PDF-1.5\n1 0 obj << /Type /Catalog /Pages 5 0 R >> endobj\n";
    const std::size_t hidden = file.size();
    file += "5 0 obj << /Type /Pages /Count 0 /Kids [] >> endobj\n";
    const std::size_t stream = file.size();
    char row[16];
    // One row in hexadecimal for the widths [1 2 1]: type 01, two bytes of offset, generation 00,
    // then the > that ends the data. The object lies at 58 here, which gives 01003a00>. Two bytes
    // hold offsets up to 65535, and the row fits into 16 characters with its terminator.
    std::snprintf(row, sizeof row, "01%04zx00>", hidden);
    file +=
        "6 0 obj " + makeStream("/Type /XRef /W [1 2 1] /Index [5 1] /Size 7 /Filter /ASCIIHexDecode /Prev 1", row) + " endobj\n";
    const std::size_t table = file.size();
    // /Index [5 1] of the stream and the subsection "5 1" of this table describe the same object.
    // The /Prev 1 in the stream leads to no section, and the file must open without a repair in
    // spite of it.
    file += "xref\n0 2\n0000000000 65535 f \n0000000009 00000 n \n5 1\n0000000000 00000 f \ntrailer << /Size 7 /Root 1 0 R "
            "/XRefStm " +
            std::to_string(stream) + " >>\nstartxref\n" + std::to_string(table) + "\n%%EOF";
    const TemporaryFolder folder;
    GODocument document(folder.Write("hybrid.pdf", file));
    EXPECT_EQ(document.GetPageCount(), 0);
    EXPECT_FALSE(document.GetGADoc().IsRepaired());
}

// Reading must end for each of these inputs, either with the pages or with a GException, but not
// by a crash, an endless loop or exhausted memory.
TEST(Document, EndsOnFilesMadeToHarm)
{
    const TemporaryFolder folder;
    // Replaces one object of a sound file with a single page. As makeFile builds the table
    // afterwards, the given body is the only thing wrong.
    const auto withObject = [](int number, const std::string &body) {
        auto objects = makePages(1);
        objects[number] = body;
        return makeFile(objects);
    };
    // 60,000 references to the same page take only 420,000 bytes but would stand for as many
    // pages.
    std::string samePage;
    for (int i = 0; i < 60'000; ++i)
        samePage += "10 0 R ";
    const struct
    {
        const char *what;
        std::string file;
        // Tells whether all pages can be read. A null in /Kids counts as a page taken out and is
        // passed over, but a reference to object 99, which doesn't exist, is an error. Contents or
        // a length that refer to themselves spoil no page, while 100,000 open brackets must be
        // refused before the nesting uses up the stack.
        bool opens;
    } cases[] = {
        {"no PDF at all", "Hello", false},
        {"an empty file", "", false},
        {"the page tree contains itself", withObject(2, "<< /Type /Pages /Kids [2 0 R] /Count 1 >>"), false},
        {"no page tree", withObject(2, "17"), false},
        {"the contents of a page were cut off", makeThreePages().substr(0, makeThreePages().find("1012 0 obj")), false},
        {"some of the contents was cut off", makeThreePages().substr(0, makeThreePages().find("% page 3") + 5), false},
        {"one page listed without end", withObject(2, "<< /Type /Pages /Kids [" + samePage + "] >>"), false},
        {"a page is missing", withObject(2, "<< /Type /Pages /Kids [10 0 R 99 0 R] /Count 2 >>"), false},
        {"a list of pages is missing", withObject(2, "<< /Type /Pages /Kids 99 0 R /Count 1 >>"), false},
        {"a page instead of the tree", withObject(1, "<< /Type /Catalog /Pages 10 0 R >>"), false},
        {"a page was taken out", withObject(2, "<< /Type /Pages /Kids [10 0 R null] /Count 1 >>"), true},
        {"a length that refers to itself", withObject(1010, "<< /Length 1010 0 R >> stream\nx\nendstream"), true},
        {"an object that refers to itself", withObject(1010, "1010 0 R"), true},
        {"endless nesting", withObject(1010, std::string(100000, '[')), false},
        {"a huge object number", withObject(1010, "[ 4294967295 0 R 8388608 0 R ]"), true},
        {"an object stream inside itself",
         "%PDF-1.5\n1 0 obj << /Type /ObjStm /N 1 /First 4 /Length 9 >> stream\n1 0 <<>> \nendstream endobj", false},
    };
    for (const auto &[what, file, opens] : cases) {
        SCOPED_TRACE(what);
        const GPathName path = folder.Write("hostile.pdf", file);
        // Opening alone may succeed for a broken file, so the whole walk over pages and stream
        // data belongs to the attempt.
        const auto readAllPages = [&path] {
            GODocument document(path);
            for (int i = 0; i < document.GetPageCount(); ++i)
                for (const GAStream &stream : document.GetPage(i).GetContentStreams())
                    stream.GetData();
        };
        if (opens)
            EXPECT_NO_THROW(readAllPages());
        else
            EXPECT_THROW(readAllPages(), GException);
    }
}

// A hundred objects that begin at the same place would take a hundred times the memory.
TEST(Document, ParsesTheSameBytesOnlyAFewTimes)
{
    // The index of the object stream reads "100 0 101 0 ...", which places all hundred objects at
    // offset 0 behind /First, where one array with 400,000 spaces lies. Parsing it for each number
    // would read about 40 million bytes.
    const TemporaryFolder folder;
    std::string places;
    for (int number = 100; number < 200; ++number)
        places += std::to_string(number) + " 0 ";
    const std::string list = "[" + std::string(400'000, ' ') + "]";
    auto objects = makePages(1);
    objects[5] = makeStream("/Type /ObjStm /N 100 /First " + std::to_string(places.size()), places + list);
    std::string file = makeFile(objects);
    // The new word is as long as the old one but no longer recognised, so the document has to be
    // rebuilt by searching.
    file.replace(file.find("startxref"), 9, "startxxxx");
    const GADoc document(folder.Write("hostile.pdf", file));
    int parsed = 0;
    // Objects beyond the limit throw and are skipped. At least one must still be parsed, so
    // refusing the whole stream wouldn't pass.
    for (int number = 100; number < 200; ++number) {
        try {
            parsed += document.GetObject(number).IsArray();
        } catch (const GException &) {
        }
    }
    EXPECT_GT(parsed, 0);
    EXPECT_LT(parsed, 10);
}

// The dictionaries hold no password entries, so the unknown value must be reported before anything
// else is asked for. Each case is acceptable up to the entry it tests: the last has a known
// handler and version and fails only at the revision.
TEST(Document, NamesTheEncryptionThatItDoesNotKnow)
{
    const TemporaryFolder folder;
    const std::pair<std::string, std::string> cases[] = {
        {"/Filter /Adobe.PubSec /V 4", "Unknown Encryption security handler: Adobe.PubSec"},
        {"/Filter /Standard /V 3 /R 3", "Unknown Encryption version: 3"},
        {"/Filter /Standard /V 2 /R 9", "Unknown Encryption revision: 9"},
    };
    for (const auto &[entries, description] : cases) {
        const GPathName file = folder.Write("in.pdf", makeFile(makePages(1), "/Root 1 0 R /Encrypt << " + entries + " >>"));
        try {
            // The braces matter: GADoc(file); would declare a new variable called file instead of
            // opening the document.
            GADoc{file};
            ADD_FAILURE() << entries;
        } catch (const GException &error) {
            EXPECT_EQ(error.GetDescription(), description);
        }
    }
}

// Each font leads to a dictionary that leads back to it, so equal ones can't be found by simply
// comparing down to the leaves. The fourth ring differs only in the data of a stream two
// references away, which must be enough to keep its font apart.
TEST(Document, SavesOneObjectForAllEqualOnes)
{
    const TemporaryFolder folder;
    auto objects = makePages(4);
    for (int i = 0; i < 4; ++i) { // a ring of two fonts for each page, all alike but the last
        objects[10 + i] = "<< /Type /Page /Parent 2 0 R /Resources << /Font << /F " + std::to_string(20 + i) +
                          " 0 R >> >> /Annots " + std::to_string(50 + i) + " 0 R >>";
        objects[20 + i] = "<< /Next " + std::to_string(30 + i) + " 0 R /Type /Font >>";
        objects[30 + i] = "<< /Back " + std::to_string(20 + i) + " 0 R /File " + std::to_string(40 + i) + " 0 R >>";
        objects[40 + i] = makeStream("", i < 3 ? "same" : "else");
        objects[50 + i] = "[]";
    }
    GADoc document(folder.Write("in.pdf", makeFile(objects)));
    document.Save({.path = folder / "out.pdf", .mergeDuplicates = true});
    EXPECT_TRUE(qpdf("--check" + quoted(folder / "out.pdf")));
    GODocument saved(folder / "out.pdf");
    const auto fontOf = [&saved](int page) {
        return saved.GetPage(page).GetDictionary().GetDict(kNameResources).GetDict(kNameFont).GetReference(kNameF)->number;
    };
    EXPECT_EQ(fontOf(0), fontOf(1));
    EXPECT_EQ(fontOf(0), fontOf(2));
    EXPECT_NE(fontOf(0), fontOf(3));
    // Two different sets of font, dictionary and stream remain, hence 2 * 3. The four pages stay,
    // and so do their four empty annotation arrays, although those are equal: a shared one would
    // be changed for several pages at once.
    EXPECT_EQ(saved.GetGADoc().GetMaxObjectNumber(), 1u + 1 + 4 + 2 * 3 + 4 + 1);
    saved.GetPage(0).GetDictionary().GetArray(kNameAnnots).Append(GADict());
    EXPECT_TRUE(saved.GetPage(1).GetAnnotations().empty()) << "A comment on one page shows on another.";
}

// In a stream, /Length merely follows from the data, but in a plain dictionary it is content like
// any other. Merging these two would make the second one answer 1.
TEST(Document, KeepsDictionariesApartThatDifferInTheirLengthEntry)
{
    const TemporaryFolder folder;
    auto objects = makePages(1, "", "/A [3 0 R 4 0 R]");
    objects[3] = "<< /Length 1 >>";
    objects[4] = "<< /Length 2 >>";
    GADoc(folder.Write("in.pdf", makeFile(objects))).Save({.path = folder / "out.pdf", .mergeDuplicates = true});
    EXPECT_EQ(GADoc(folder / "out.pdf").GetRoot().GetArray(kNameA).GetDict(1).GetNumber(kNameLength), 2);
}

// Runs the full circle for three algorithms: lock, check with qpdf, fail to open without a
// password, fail to unlock as user, unlock as owner. The user password opens the file but gives no
// right to remove the encryption.
TEST(Document, EncryptsAndDecryptsOnSaving)
{
    const TemporaryFolder folder;
    const GPathName plain = folder.Write("plain.pdf", makeThreePages());
    const GPathName locked = folder / "locked.pdf";
    const GPathName open = folder / "open.pdf";
    using Settings = GAEncryptionSettings;
    for (const int algorithm : {1, 2, 3}) {
        GADoc(plain).Save({.path = locked,
                           .userPassword = "me",
                           .ownerPassword = "boss",
                           .encryption = {{Settings::Algorithm(algorithm), Settings::Printing::None, Settings::Changes::None,
                                           Settings::Copying::None}}});
        EXPECT_TRUE(qpdf("--password=me --check" + quoted(locked)));
        EXPECT_THROW(GADoc{locked}, GAExLowLevel);
        EXPECT_THROW(GADoc(locked, "me").Save({.path = open, .removeEncryption = true}), GAExLowLevel);
        GADoc(locked, "boss").Save({.path = open, .removeEncryption = true});
        expectThreePages(open, false, "algorithm " + std::to_string(algorithm));
    }
    // Without removeEncryption, saving keeps the encryption and its passwords. The file is the one
    // from the last pass, so this looks at algorithm 3.
    GADoc(locked, "boss").Save({.path = open});
    EXPECT_EQ(GADoc(open, "me").GetEncryptionKind(), GAEncryptionKind::AES);
}

// Some encrypted files hold strings that were left unencrypted. With AES an encrypted string has a
// 16-byte vector and whole blocks of 16, so texts of 8 and 36 bytes can't be such data and must
// come back unchanged. Real encryption must still make the round trip.
TEST(Document, KeepsPlainTextsOfAnEncryptedFile)
{
    const GAStandardSecurityHandler security("", "boss", "id", {.algorithm = GAEncryptionSettings::Algorithm::AESWith128Bits});
    for (const std::string text : {"", "Ask Anna", "/Helvetica-Bold 12 Tf 0 0 0 rg 14 TL"}) {
        std::string bytes = text;
        security.DecryptString(bytes, {4, 0});
        EXPECT_EQ(bytes, text);
        security.EncryptString(bytes, {4, 0});
        security.DecryptString(bytes, {4, 0});
        EXPECT_EQ(bytes, text);
    }
}

// Only the metadata of the catalog may become readable, and only with AES here; with RC4 the wish
// has no effect and the packet stays encrypted. The metadata of the page is encrypted in both
// cases. Searching the raw bytes works because metadata streams aren't compressed on saving.
TEST(Document, LeavesMetadataReadableOnlyWhereTheCipherCanSaySo)
{
    using Settings = GAEncryptionSettings;
    const TemporaryFolder folder;
    auto objects = makePages(1, "/Metadata 4 0 R", "/Metadata 3 0 R");
    objects[3] = makeStream("/Type /Metadata", "packet");
    objects[4] = makeStream("/Type /Metadata", "of the page");
    const GPathName file = folder.Write("in.pdf", makeFile(objects));
    for (const auto algorithm : {Settings::Algorithm::RC4With128Bits, Settings::Algorithm::AESWith128Bits}) {
        GADoc(file, "boss").Save({.ownerPassword = "boss", .encryption = {{.algorithm = algorithm}}});
        // States no algorithm, and the one from the line before must remain, as the checks below
        // depend on it. Both saves give no path and so write back to the same file, which is why
        // the second pass needs the owner password to open it.
        GADoc(file, "boss").Save({.encryption = {{.metadata = Settings::Metadata::Readable}}});
        EXPECT_EQ(GAStream(GADoc(file).GetRoot().Get(kNameMetadata)).GetData(), "packet");
        EXPECT_EQ(readAll(file).find("packet") != std::string::npos, algorithm == Settings::Algorithm::AESWith128Bits);
        EXPECT_EQ(GAStream(GODocument(file).GetPage(0).GetDictionary().Get(kNameMetadata)).GetData(), "of the page");
        EXPECT_EQ(readAll(file).find("of the page"), std::string::npos);
    }
}

TEST(Document, ReadsMetadataThatNameNoCipher)
{
    const TemporaryFolder folder;
    auto objects = makePages(1, "", "/Metadata 3 0 R");
    objects[3] = makeStream("/Filter [/Crypt] /DecodeParms [<< /Name /Identity >>]", "packet");
    const GADoc document(folder.Write("in.pdf", makeFile(objects)));
    EXPECT_EQ(GAStream(document.GetRoot().Get(kNameMetadata)).GetData(), "packet");
}

// The stream names a crypt filter of its own that the document doesn't define. Even the stored
// bytes must be refused, since a caller couldn't tell that they are still encrypted.
TEST(Document, HandsOnNoStreamThatIsEncryptedInAWayOfItsOwn)
{
    const TemporaryFolder folder;
    auto objects = makePages(1, "", "/Metadata 3 0 R");
    objects[3] = makeStream("/Filter [/Crypt] /DecodeParms [<< /Name /Other >>]", "packet");
    const GPathName file = folder.Write("in.pdf", makeFile(objects));
    GADoc(file).Save({.ownerPassword = "boss", .encryption = {{.algorithm = GAEncryptionSettings::Algorithm::AESWith128Bits}}});
    const GADoc encrypted(file);
    EXPECT_THROW(GAStream(encrypted.GetRoot().Get(kNameMetadata)).GetStoredData(), GAExLowLevel);
}

// The target is a folder, so writing can't succeed. Two entries in the list mean that no temporary
// file was left behind, and the unchanged path means that a later save still goes to in.pdf.
TEST(Document, LeavesEverythingAsItWasWhenSavingFails)
{
    const TemporaryFolder folder;
    GADoc document(folder.Write("in.pdf", makeThreePages()));
    const GPathName taken = folder / "taken";
    taken.CreateFolder();
    EXPECT_THROW(document.Save({.path = taken}), GException);
    EXPECT_EQ(folder.List().size(), 2u);
    EXPECT_EQ(document.GetPathName(), folder / "in.pdf");
}

// The data are cut after 300 bytes and can't be inflated completely. Saving may take off the
// hexadecimal layer but must keep the Flate data below it byte for byte, as unpacking and packing
// again would lose what can't be read. The parameters must move along: the null belonged to the
// layer removed.
TEST(Document, KeepsDamagedDataBelowFiltersOfOld)
{
    const TemporaryFolder folder;
    std::string text;
    std::string digits;
    for (int i = 0; i < 400; ++i)
        text += std::to_string(i * i);
    const std::string damaged = Deflate(text).substr(0, 300);
    // An unsigned char is needed, because a negative char shifted right would give a negative
    // index.
    for (const unsigned char byte : damaged) {
        digits += "0123456789ABCDEF"[byte >> 4];
        digits += "0123456789ABCDEF"[byte & 15];
    }
    auto objects = makePages(1);
    objects[1010] = makeStream("/Filter [/AHx /Fl] /DecodeParms [null << /Predictor 12 /Columns 4 >>]", digits + ">");
    GODocument document(folder.Write("a.pdf", makeFile(objects)));
    document.Save({.path = folder / "b.pdf"});
    GODocument copy(folder / "b.pdf");
    const GAStream saved = copy.GetPage(0).GetContentStreams().at(0);
    EXPECT_EQ(saved.GetStoredData().View(), damaged);
    EXPECT_EQ(saved.GetDict().Get(kNameFilter), kNameFlateDecode);
    EXPECT_EQ(saved.GetDict().GetDict(kNameDecodeParms).FindInteger(kNamePredictor), 12);
}

// 78 is the hexadecimal code of x, so all six streams yield the same text. Unfiltered and plain
// hexadecimal data are packed with Flate; metadata, image data and streams with decode parameters
// keep their filters.
TEST(Document, PacksWhatNobodyPackedOrInTheWaysOfOld)
{
    const TemporaryFolder folder;
    const std::string text(5000, 'x');
    std::string digits;
    for (int i = 0; i < 5000; ++i)
        digits += "78 ";
    auto objects = makePages(6);
    objects[1010] = makeStream("", text);
    objects[1011] = makeStream("/Filter /ASCIIHexDecode", digits + ">");
    objects[1012] = makeStream("/Type /Metadata", text);
    objects[1013] = makeStream("/Filter [ /ASCIIHexDecode /DCTDecode ]", digits + ">");
    objects[1014] = makeStream("/Filter /ASCIIHexDecode /DP << /Predictor 12 >>", digits + ">");
    objects[1015] = makeStream("/Filter [ /ASCIIHexDecode ] /DecodeParms << /Predictor 12 >>", digits + ">");
    GODocument document(folder.Write("a.pdf", makeFile(objects)));
    document.Save({.path = folder / "b.pdf"});
    GODocument saved(folder / "b.pdf");
    const bool isPacked[] = {true, true, false, false, false, false};
    for (int i = 0; i < 6; ++i) {
        const GAStream contents = saved.GetPage(i).GetContentStreams().at(0);
        // Holds for the DCTDecode stream too: GetData takes off the hexadecimal layer and hands
        // out the image data as they are.
        EXPECT_EQ(contents.GetData(), text) << i;
        EXPECT_EQ(contents.GetDict().Get(kNameFilter) == kNameFlateDecode, isPacked[i]) << i;
    }
}
