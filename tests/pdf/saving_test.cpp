/*
 * Changes documents, saves them and inspects the result, by opening the file again, by comparing
 * bytes or by running qpdf on it. It covers undo, encryption, file identifiers, versions, and
 * incremental, full and linearized saves. Tests of incremental saves check that the old bytes
 * still stand at the front, because an update may only be appended. Failed and cancelled saves
 * must leave the folder as it was.
 */
#include "foundation/events/progress.h"
#include "pdf/document/document.h"
#include "pdf_file.h"
#include "peers.h"

#include <gtest/gtest.h>

#include <sys/resource.h>

#include <csignal>

// Pages that share a font, with an outline, labels, a thumbnail, a form and an attachment.
static std::string makeBook(int pages, const std::string &rootEntries = "")
{
    // makePages uses 1, 2 and the numbers from 10 on, which leaves 3 to 9 for the extras. Contents
    // begin at 1010, so the numbers stay apart for up to 1000 pages.
    auto objects = makePages(pages, "/Resources << /Font << /F 3 0 R >> >>",
                             "/Outlines 4 0 R /PageLabels << /Nums [0 << /S /r >>] >> /AcroForm << /Fields [7 0 R] >> "
                             "/Names << /EmbeddedFiles << /Names [(a) 8 0 R] >> >> " +
                                 rootEntries);
    objects[3] = "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>";
    objects[4] = "<< /First 5 0 R /Last 5 0 R /Count 1 >>";
    objects[5] = "<< /Title (Start) /Parent 4 0 R /Dest [10 0 R /Fit] >>";
    objects[6] = makeStream("/Width 1 /Height 1 /ColorSpace /DeviceGray /BitsPerComponent 8", "x");
    objects[7] = "<< /FT /Tx /T (name) /Subtype /Widget /Rect [0 0 9 9] /P 10 0 R >>";
    objects[8] = "<< /Type /Filespec /F (a) /EF << /F 9 0 R >> >>";
    objects[9] = makeStream("", "attached");
    // Replaces the first page that makePages made, to give it the thumbnail and the form field.
    objects[10] = "<< /Type /Page /Parent 2 0 R /Contents 1010 0 R /Thumb 6 0 R /Annots [7 0 R] >>";
    return makeFile(objects);
}

// Options for qpdf that store the same book with a plain table, with object streams, linearized,
// and encrypted in two ways. The tests open the encrypted ones without giving a password.
static const char *const layouts[] = {"", "--object-streams=generate", "--linearize", "--encrypt '' owner 128 --use-aes=y --",
                                      "--object-streams=generate --encrypt '' owner 256 --"};

TEST(Undo, TakesGroupsOfChangesBackAndRepeatsThem)
{
    const TemporaryFolder folder;
    GODocument document(folder.Write("in.pdf", makeFile(makePages(3))));
    GAUndoList &undo = document.GetGADoc().GetUndoList();
    std::vector<GODocEvent> events;
    const auto connection = document.GetEvents().Connect([&](const GODocMessage &message) { events.push_back(message.event); });
    // Taken before any page goes, since this page moves from index 2 to index 1.
    GAStream contents = document.GetPage(2).GetContentStreams()[0];
    // No group is open yet, so this change is not recorded and must survive the undoing below.
    document.SetDocInfo(kNameAuthor, "Before any group");
    const int first = undo.BeginGroup();
    document.DeletePage(0);
    document.SetDocInfo(kNameTitle, "New");
    document.SetPageLabel(0, {GOPageLabel::UpperRoman});
    undo.BeginGroup();
    contents.SetData(GBytes("changed"));
    document.GetGADoc().DeleteObject(contents);

    // Takes back the second group only. The first page is still deleted, so the third one is found
    // at index 1.
    undo.Undo();
    EXPECT_EQ(document.GetPage(1).GetContentStreams().at(0).GetData(), "% page 3");
    // With a number, undoing goes on until that group has been taken back too.
    undo.Undo(first);
    EXPECT_EQ(document.GetPageCount(), 3);
    EXPECT_EQ(document.GetDocInfo(kNameTitle), "");
    EXPECT_EQ(document.GetDocInfo(kNameAuthor), "Before any group");
    EXPECT_FALSE(document.HasPageLabels());
    undo.Redo();
    EXPECT_EQ(document.GetPageCount(), 2);
    EXPECT_EQ(document.GetDocInfo(kNameTitle), "New");
    EXPECT_EQ(document.GetPageLabel(0).GetText(), "I");
    // Undoing and redoing send events as well, so only the first four are compared. They begin
    // with the page deletion, which shows that setting the author sent none.
    events.resize(4);
    EXPECT_EQ(events, (std::vector{GODocEvent::WillDeletePage, GODocEvent::DidDeletePage, GODocEvent::WillChange,
                                   GODocEvent::DidChange}));

    // The second group could still be repeated at this point. This new change discards it, so the
    // Redo that follows finds nothing to do.
    document.GetPage(0).SetRotate(90);
    undo.Redo();
    EXPECT_EQ(contents.GetData(), "% page 3") << "a new change ends what could be redone";
}

TEST(Undo, KeepsThirtyGroupsAndNothingThatIsSuspended)
{
    GADoc document = GADoc::InitNew();
    GAUndoList &undo = document.GetUndoList();
    std::vector<int> dropped;
    const auto connection = document.GetEvents().Connect([&](GADocEvent event, int group) {
        if (event == GADocEvent::UndoGroupDropped)
            dropped.push_back(group);
    });
    GAArray list(document.AddIndirect(GAArray::Of({GAString("text")})));
    for (int i = 0; i < 31; ++i) {
        undo.BeginGroup();
        // Writing one place past the end fills the gap with null, so each group lengthens the list
        // by two: 1 + 31 · 2 = 63.
        list.Put(list.GetCount() + 1, i);
    }
    // Belongs to the last group, which is still open.
    list.GetString(0).SetHex(true);
    {
        // What is written while this lives is not recorded. The entry replaces a null from the
        // first group and has to outlast the undoing.
        const GAUndoSuspender suspender(undo);
        list.Put(1, true);
    }
    // Group 1 was dropped when the thirty-first began, so asking for it changes nothing. Undoing
    // down to group 2 leaves the three entries that the first group had made.
    undo.Undo(1);
    EXPECT_EQ(list.GetCount(), 63);
    undo.Undo(2);
    EXPECT_EQ(list.GetCount(), 3);
    EXPECT_FALSE(list.GetString(0).IsHex());
    EXPECT_TRUE(list.Get(1).AsBool());
    EXPECT_EQ(dropped, std::vector{1});
}

TEST(Document, CountsAsModifiedUntilItIsSaved)
{
    const TemporaryFolder folder;
    GADoc document(folder.Write("in.pdf", makeBook(1)));
    {
        // After a scope the modified mark is as it was before: a change made inside, even two
        // scopes deep, leaves it unset, and a change made outside is still noticed after an empty
        // scope.
        const GAEditScope outer(document);
        const GAEditScope inner(document);
        document.GetRoot().Put(kNameA, 1);
    }
    EXPECT_FALSE(document.IsModified());
    document.GetRoot().GetDict(kNameAcroForm).Put(kNameA, 1);
    {
        const GAEditScope scope(document);
    }
    EXPECT_TRUE(document.IsModified());
    document.Save({});
    EXPECT_FALSE(document.IsModified());
}

TEST(Document, KeepsEncryptionAndStorageWaitingForItsNextSave)
{
    const TemporaryFolder folder;
    GADoc document(folder.Write("in.pdf", makeBook(1)));
    EXPECT_EQ(document.GetUseCount(document.GetRoot()), -1) << "It was not made since the document was opened.";
    // This call and the two below only note what is wanted; encryption, compression and the new
    // extension take effect in Save.
    document.SetPendingEncryption({.userPassword = "me"});
    document.GetRoot().SetCompressed(true);
    // Moves the next save from in.pdf to in.new, where the checks look for it.
    document.SetFileType(GFileType::FindByExtension("new"));
    document.Save({.incremental = true});
    // Once carried out, the request is cleared, so a later save does not apply it again.
    EXPECT_FALSE(document.GetPendingEncryption().userPassword);
    EXPECT_EQ(document.GetSecurityHandlerName(), "Standard");
    const GADoc saved(folder / "in.new", "me");
    EXPECT_TRUE(saved.GetRoot().IsCompressed());
    EXPECT_FALSE(saved.GetInfo()->IsCompressed());
    EXPECT_TRUE(qpdf("--password=me --check" + quoted(folder / "in.new")));
}

TEST(Document, KeepsItsFirstIdentifierAndItsCreationDateThroughSaves)
{
    const TemporaryFolder folder;
    GADoc document = GODocument().GetGADoc();
    const GDateTime created = GDateTime::FromPDFString("D:20010203040506Z").value();
    document.SetCreationDate(created);
    document.Save({.path = folder / "first.pdf"});
    const GAFileID first = document.GetFileID();
    // A first save gives both halves of the identifier the same value. Later saves change only the
    // current one.
    EXPECT_EQ(first.permanent, first.current);
    // The update now goes to a file that does not exist yet, so the first revision has to be
    // written there as well, which gives the two revisions counted below.
    document.SetPathName(folder / "second.pdf");
    document.Save({.incremental = true});

    const GADoc second(folder / "second.pdf");
    EXPECT_EQ(second.GetRevisionEnds().size(), 2u);
    EXPECT_EQ(second.GetFileID().permanent, first.permanent);
    EXPECT_NE(second.GetFileID().current, first.current);
    EXPECT_EQ(second.GetCreationDate(), created);
}

TEST(IncrementalSave, AppendsToFilesOfEveryLayout)
{
    const TemporaryFolder folder;
    const GPathName book = folder.Write("book.pdf", makeBook(300));
    for (const std::string layout : layouts) {
        // Leading bytes shift every object away from the offsets in the table, so the second round
        // checks that reading and appending cope with that.
        for (const std::string before : {"", "Bytes before the header\n"}) {
            SCOPED_TRACE(layout + before);
            ASSERT_TRUE(qpdf(layout + quoted(book) + quoted(folder / "made.pdf")));
            const std::string old = before + readAll(folder / "made.pdf");
            GADoc document(folder.Write("own.pdf", old));
            // Saving without a change must stay small: under 2000 bytes, although the book has 300
            // pages.
            document.Save({.incremental = true});
            const std::string once = readAll(folder / "own.pdf");
            EXPECT_TRUE(once.starts_with(old));
            EXPECT_LT(once.size(), old.size() + 2000);

            document.GetRoot().Put(kNameA, GAStream(document, GADict{{kNameT, GAString("text")}}, GBytes("data")));
            // An incremental save to another path copies the whole file so far and appends to it.
            document.Save({.path = folder / "other.pdf", .incremental = true});
            EXPECT_TRUE(readAll(folder / "other.pdf").starts_with(once));
            EXPECT_TRUE(qpdf("--check" + quoted(folder / "other.pdf")));
            const GADoc saved(folder / "other.pdf");
            const GAStream added(saved.GetRoot().Get(kNameA));
            EXPECT_EQ(added.GetData() + added.GetDict().GetString(kNameT).GetBytes(), "datatext");
            // One revision from qpdf and one from each save. The linearized layout counts as one
            // too, although such a file has two tables.
            EXPECT_EQ(saved.GetRevisionEnds().size(), 3u);
            // Without a revision number the latest copy of the catalog is meant, which lies in the
            // last update; revision 0 is the file as qpdf made it. The new stream exists only in
            // revision 2, so asking for it in revision 1 is an error.
            EXPECT_GE(saved.GetByteOffset(saved.GetRoot()), once.size());
            EXPECT_LT(saved.GetByteOffset(saved.GetRoot(), 0), old.size());
            EXPECT_EQ(errorOf([&] { saved.GetByteOffset(added, 1); }), GError::NoOffsetForNewObject);
        }
    }
}

TEST(IncrementalSave, FreesNumbersAndUsesThemAgain)
{
    const TemporaryFolder folder;
    const GPathName file = folder.Write("in.pdf", makeBook(1));
    GADoc document(file);
    document.DeleteObject(document.GetObject(6));
    document.Save({.incremental = true});
    // Opened afresh, so the free number has to be learnt from the file and not from memory.
    document = GADoc(file);
    document.GetRoot().Put(kNameA, document.AddIndirect(GAString("new")));
    document.Save({.incremental = true});
    EXPECT_TRUE(qpdf("--check" + quoted(file)));
    GODocument saved(file);
    // The page still refers to 6 0 R. Number 6 is in use again, but with generation 1, so the old
    // reference must read as null and not find the new string.
    EXPECT_TRUE(saved.GetPage(0).GetDictionary().Get(kNameThumb).IsNull());
    EXPECT_EQ(saved.GetGADoc().GetRoot().Get(kNameA).GetID(), (GAObjectID{6, 1}));
}

TEST(IncrementalSave, FollowsAFullSaveThatRenumberedAndMerged)
{
    const TemporaryFolder folder;
    auto objects = makePages(2);
    // Both pages now say "% page 1", so the full save merges their contents into one object.
    objects[1011] = objects[1010];
    GODocument document(folder.Write("in.pdf", makeFile(objects)));
    document.Save({.path = folder / "out.pdf", .mergeDuplicates = true});
    const std::string full = readAll(folder / "out.pdf");
    // Only the first page may change, although the file on disk holds a single stream for both.
    // The update also has to use the numbers of out.pdf, not those of in.pdf.
    document.GetPage(0).GetContentStreams()[0].SetData(GBytes("% changed"));
    document.Save({.incremental = true});
    EXPECT_TRUE(readAll(folder / "out.pdf").starts_with(full));
    GODocument saved(folder / "out.pdf");
    EXPECT_EQ(saved.GetPage(0).GetContentStreams().at(0).GetData(), "% changed");
    EXPECT_EQ(saved.GetPage(1).GetContentStreams().at(0).GetData(), "% page 1");
}

TEST(IncrementalSave, IsFullAfterARepairOrWhenEncryptionGoes)
{
    const TemporaryFolder folder;
    const std::string book = makeBook(1);
    // Without startxref the table cannot be found and the file has to be repaired on opening.
    // Appending would build on that broken table, so the save writes the file anew.
    const GPathName file = folder.Write("in.pdf", book.substr(0, book.rfind("startxref")) + "%%EOF\n");
    GADoc(file).Save({.incremental = true, .ownerPassword = "owner"});
    EXPECT_EQ(GADoc(file).GetVersion(), (GAVersion{1, 6}));
    EXPECT_EQ(GADoc(file).GetTrailer().GetDict(kNameEncrypt).FindInteger(kNameP), -4);
    // Appending would leave the encrypted revision in the file. The single revision counted next
    // shows that it was rewritten.
    GADoc(file, "owner").Save({.incremental = true, .removeEncryption = true});
    EXPECT_EQ(GADoc(file).GetRevisionEnds().size(), 1u);

    folder.Write("in.pdf", book.substr(0, book.rfind("startxref")) + "%%EOF\n");
    GADoc(file).Save({.incremental = true});
    EXPECT_TRUE(qpdf("--check" + quoted(file)));
}

TEST(IncrementalSave, StatesAnEarlyVersionInTheHeader)
{
    // A catalog can state a version only from PDF 1.4 on. For 1.3 the header itself is changed,
    // which moves nothing as it keeps its length; for 1.4 the header stays at 1.2 and the catalog
    // overrides it. In the last case the form's /SigFlags announce signatures, which cover the
    // existing bytes, so neither header nor version changes.
    const struct
    {
        std::string header;
        std::string rootEntries;
        GAVersion version;
        std::string newHeader;
        GAVersion newVersion;
    } cases[] = {
        {"%PDF-1.5\n", "/Version /1.6", {1, 3}, "%PDF-1.3\n", {1, 3}},
        {"%PDF-1.2\n", "", {1, 3}, "%PDF-1.3\n", {1, 3}},
        {"%PDF-1.2\n", "", {1, 4}, "%PDF-1.2\n", {1, 4}},
        {"%PDF-1.5\n", "/AcroForm << /Fields [] /SigFlags 3 >>", {1, 3}, "%PDF-1.5\n", {1, 5}},
    };
    const TemporaryFolder folder;
    for (const auto &[header, rootEntries, version, newHeader, newVersion] : cases) {
        SCOPED_TRACE(header + rootEntries);
        // Each header is as long as the one makeFile writes, so the offsets in the table stay
        // right after the swap.
        const std::string body = makeFile(makePages(1, "", rootEntries)).substr(header.size());
        const GPathName file = folder.Write("in.pdf", header + body);
        GADoc document(file);
        document.SetVersion(version);
        document.Save({.incremental = true});
        EXPECT_TRUE(GBytes::OfFile(file).View().starts_with(newHeader + body));
        EXPECT_EQ(GADoc(file).GetVersion(), newVersion);
    }
}

TEST(IncrementalSave, LeavesNoHalfUpdate)
{
    const TemporaryFolder folder;
    const std::string book = makeBook(1);
    GADoc document(folder.Write("in.pdf", book));
    rlimit before{};
    ::getrlimit(RLIMIT_FSIZE, &before);
    // Leaves room for 50 bytes beyond the book, so the update breaks off after it has begun.
    const rlimit tight{book.size() + 50, before.rlim_max};
    // By default this signal ends the process; ignored, it lets the write fail with an ordinary
    // error.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &tight);
    const auto error = errorOf([&] { document.Save({.incremental = true}); });
    ::setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);
    EXPECT_EQ(error, GError::System);
    // The part already written has to be cut off again, and the document must remain usable for
    // the second attempt.
    EXPECT_EQ(readAll(folder / "in.pdf"), book);
    document.Save({.incremental = true});
    EXPECT_TRUE(GADoc(folder / "in.pdf").GetInfo()->HasKey(kNameModDate));
}

TEST(LinearizedSave, SatisfiesQpdf)
{
    const TemporaryFolder folder;
    // The second page has a colour space in common with its thumbnail.
    auto colored = makePages(2);
    colored[3] = "[/Indexed /DeviceRGB 1 <000000ffffff>]";
    colored[4] = makeStream("/Width 1 /Height 1 /ColorSpace 3 0 R /BitsPerComponent 8", "x");
    colored[11] = "<< /Type /Page /Parent 2 0 R /Resources << /ColorSpace << /C 3 0 R >> >> /Thumb 4 0 R >>";
    for (const std::string &book :
         {makeFile(makePages(1)), makeFile(colored), makeBook(1), makeBook(30), makeBook(3, "/PageMode /UseOutlines")}) {
        for (const std::string layout : layouts) {
            SCOPED_TRACE(layout);
            ASSERT_TRUE(qpdf(layout + quoted(folder.Write("book.pdf", book)) + quoted(folder / "made.pdf")));
            GADoc document(folder / "made.pdf");
            // Merging is tried with the plain layout only; the others are linearized without it.
            document.Save({.path = folder / "out.pdf", .mergeDuplicates = layout.empty(), .linearized = true});
            EXPECT_TRUE(document.IsLinearized());
            // The exit status is not enough here, as a file that is not linearized passes the
            // check too. The output has to say that it is.
            const ShellResult check = runShell("qpdf --check" + quoted(folder / "out.pdf"));
            EXPECT_TRUE(check.succeeded && check.output.find("File is linearized") != std::string::npos) << check.output;
        }
    }
}

TEST(Saving, ReportsProgressAndCanBeAborted)
{
    const TemporaryFolder folder;
    GADoc document(folder.Write("in.pdf", makeBook(3)));
    GProgressCenter &center = GProgressCenter::Get();
    std::vector<double> reports;
    center.onChanged = [&](double done) { reports.push_back(done); };
    document.Save({.path = folder / "whole.pdf"});
    EXPECT_GT(reports.size(), 10u);
    EXPECT_EQ(reports.back(), 1);
    // Stops the save when most of the work is done, at a point where output has probably been
    // written and must be cleaned up.
    center.onChanged = [&](double done) {
        if (done > 0.8 && done < 0.85)
            center.Abort();
    };
    EXPECT_EQ(errorOf([&] { document.Save({.path = folder / "aborted.pdf"}); }), GError::Canceled);
    // The centre is shared and outlives this test, while the handler refers to local variables.
    center.onChanged = {};
    // Uses up an abort that may still be pending, so that it cannot cancel work in a later test.
    errorOf([] { const GProgressStep takesALeftOverAbort(1); });
    // Only in.pdf and whole.pdf are left; the cancelled save leaves neither its target nor a
    // temporary file.
    EXPECT_EQ(folder.List().size(), 2u);
}
