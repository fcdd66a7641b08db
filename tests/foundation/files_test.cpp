/*
 * Checks path names, folder listing, file contents as bytes, and output files that replace their
 * target only on Commit. Tests that touch the disk do so mostly in a TemporaryFolder, and compare
 * what readAll finds there with what was written. The output tests follow one path: write,
 * possibly patch, then commit or drop, looking at the target and its folder at each stage.
 */
#include "foundation/errors/exception.h"
#include "foundation/files/file_type.h"
#include "foundation/files/folder_iterator.h"
#include "foundation/streams/output_file.h"
#include "foundation/temporary_folder.h"

#include <gtest/gtest.h>

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

TEST(PathName, IsTakenApart)
{
    const struct
    {
        const char *path;
        const char *clean;
        const char *folder;
        const char *base;
        const char *extension;
        const char *withPDF;
    } cases[] = {
        {"/a/./b//c.txt/", "/a/b/c.txt", "/a/b", "c", "txt", "/a/b/c.pdf"},
        {"archive.tar.gz", "archive.tar.gz", "", "archive.tar", "gz", "archive.tar.pdf"},
        {"/.profile", "/.profile", "/", ".profile", "", "/.profile.pdf"},
        {"x/../name.", "x/../name.", "x/..", "name", "", "x/../name.pdf"},
        {"/", "/", "/", "", "", "/"},
    };
    // Single dots, doubled slashes and a trailing slash are removed, but ".." stays. A leading dot
    // belongs to the base name, so "/.profile" has no extension and setting one appends it. The
    // root has no name that could take an extension and stays "/".
    for (const auto &[text, clean, folder, base, extension, withPDF] : cases) {
        GPathName path(text);
        EXPECT_EQ(path.GetNativeString(), clean);
        EXPECT_EQ(path.GetFolder().GetNativeString(), folder);
        EXPECT_EQ(path.GetBaseName(), base);
        EXPECT_EQ(path.GetExtension(), extension);
        path.SetExtension("pdf");
        EXPECT_EQ(path.GetNativeString(), withPDF);
    }
    // Join takes relative names only; an absolute one throws.
    EXPECT_THROW(GPathName("a").Join("/b"), GSimpleException);
    EXPECT_EQ(GPathName::ReplaceIllegalFileNameChars("a:b/c*d", '#'), "a#b#c#d");
}

TEST(PathName, CopiesOnlyOverWhatMayBeReplaced)
{
    const TemporaryFolder folder;
    const GPathName source = folder.Write("a", "new");
    const GPathName target = folder / "sub/deep/b";
    // CopyFile creates the missing folders "sub/deep" itself. With false as its second argument it
    // refuses a target that exists, so the same call throws the second time.
    source.CopyFile(target, false);
    EXPECT_THROW(source.CopyFile(target, false), GSystemException);
    EXPECT_EQ(readAll(target), "new");
    EXPECT_TRUE(target.DeleteFile());
    // DeleteFile and CreateFolder tell by their result whether they changed anything: a file
    // already gone and a folder already there both give false.
    EXPECT_FALSE(target.DeleteFile());
    EXPECT_FALSE((folder / "sub").CreateFolder());
    EXPECT_TRUE(ListFolder(folder / "sub/deep").empty());
}

TEST(PathName, CreatesAndRenamesFilesWithoutReplacingAny)
{
    const TemporaryFolder folder;
    GPathName file = folder / "sub/a";
    EXPECT_TRUE(file.CreateNewFile());
    const GPathName other = folder.Write("sub/b", "kept");
    EXPECT_FALSE(other.CreateNewFile());
    EXPECT_THROW(file.RenameFile("b"), GSystemException);
    EXPECT_EQ(readAll(other), "kept");
    // The path object follows the rename: SetReadOnly below acts through it on "sub/c". The new
    // name is taken within the same folder.
    file.RenameFile("c");
    for (const bool readOnly : {true, false}) {
        file.SetReadOnly(readOnly);
        EXPECT_EQ((folder / "sub/c").IsReadOnly(), readOnly);
    }
    EXPECT_EQ(GPathName::GetProcessFile().GetFileName(), "foundation_tests");
    EXPECT_THROW(GPathName::FromURL("http://host/a.pdf"), GSimpleException);
}

TEST(ListFolder, HasAFixedOrder)
{
    const TemporaryFolder folder;
    for (const char *name : {"b", "C", "a", "B"})
        folder.Write(name, "");
    (folder / "aa/x").CreateFolder();
    // A link to itself can't be resolved. The listing must name it without following it, or the
    // walk would fail.
    std::filesystem::create_symlink("loop", (folder / "loop").GetNativeString());
    std::string names;
    for (const GPathName &path : ListFolder(folder / "", true))
        names += path.GetFileName() + ' ';
    // Names are sorted without regard to case, and a capital goes first where only case differs,
    // so "B" precedes "b". What a folder holds comes right after the folder itself: "aa", then
    // "x".
    EXPECT_EQ(names, "a aa x B b C loop ");
    EXPECT_THROW(ListFolder(folder / "none"), GSystemException);
}

TEST(Bytes, AreTheSameReadOrMapped)
{
    const TemporaryFolder folder;
    // The sizes run from an empty file to 3 MiB, so that small and large contents are both
    // covered.
    for (const std::size_t size : {std::size_t(0), std::size_t(5000), std::size_t(3 << 20)}) {
        const std::string content(size, 'x');
        const GPathName file = folder.Write("f", content);
        const GBytes part = GBytes::OfFile(file).Part(1000);
        // The bytes must outlive the file they came from, so it is deleted before they are
        // compared.
        file.DeleteFile();
        // For the empty file the part starts beyond the end and must be empty. The minimum is
        // needed because substr throws for a start past the end.
        EXPECT_EQ(part.View(), std::string_view(content).substr(std::min<std::size_t>(1000, size)));
    }
    // Files under /proc report a size of 0 although they have content, so the reported size can't
    // be relied on.
    EXPECT_GT(GBytes::OfFile(GPathName("/proc/self/status")).Size(), 0u);
}

TEST(FileOutStream, ReplacesItsTargetOnlyWhenDone)
{
    const TemporaryFolder folder;
    const GPathName target = folder.Write("out.pdf", "old");
    ::chmod(target.GetNativeString().c_str(), 0640);
    const std::string big(2 << 20, 'b');
    {
        // Going out of scope without Commit drops what was written and leaves the target as it
        // was.
        GFileOutStream dropped(target);
        dropped.Write(big);
    }
    EXPECT_EQ(readAll(target), "old");

    GFileOutStream out(target);
    for (const std::string &piece : {std::string("start"), big, std::string("end")})
        out.Write(piece);
    // Patch overwrites bytes already written, here from offset 1, so "start" becomes "sTARt"
    // although 2 MiB have followed since. The position stays at the end.
    out.Patch(1, "TAR");
    EXPECT_EQ(out.GetWritten().Size(), out.GetPosition());
    EXPECT_EQ(readAll(target), "old");
    out.Commit();
    EXPECT_EQ(readAll(target), "sTARt" + big + "end");
    struct stat status;
    ::stat(target.GetNativeString().c_str(), &status);
    // The replaced file passes its permissions on to the new one.
    EXPECT_EQ(status.st_mode & 0777, 0640u);
    // Neither the dropped stream nor the committed one may leave another file in the folder.
    EXPECT_EQ(folder.List(), std::vector<std::string>{"out.pdf"});
}

TEST(FileOutStream, KeepsAFileThatAppearedMeanwhile)
{
    const TemporaryFolder folder;
    GFileOutStream out(folder / "out.pdf", GExisting::Keep);
    out.Write("mine");
    folder.Write("out.pdf", "another's");
    // With Keep, Commit refuses to replace a file that appeared after the stream was opened. The
    // failure loses nothing: once the other file is gone, the same stream can be committed again.
    EXPECT_THROW(out.Commit(), GSystemException);
    EXPECT_EQ(readAll(folder / "out.pdf"), "another's");
    std::filesystem::remove((folder / "out.pdf").GetNativeString());
    out.Commit();
    EXPECT_EQ(readAll(folder / "out.pdf"), "mine");
}

TEST(FileOutStream, LeavesNothingBehindWhenItsProgramIsKilled)
{
    const TemporaryFolder folder;
    const pid_t child = ::fork();
    if (child == 0) {
        GFileOutStream out(folder / "out.pdf");
        // The child ends through _exit, which runs no destructors. So neither the stream nor the
        // child's copy of the folder object can clean up, and a named temporary file would remain
        // for the parent to find.
        out.Write(std::string(2 << 20, 'b'));
        ::_exit(0);
    }
    ::waitpid(child, nullptr, 0);
    EXPECT_TRUE(folder.List().empty());
}

TEST(FileOutStream, RefusesWhatIsNoFileAndFollowsLinks)
{
    const TemporaryFolder folder;
    (folder / "folder").CreateFolder();
    EXPECT_THROW(GFileOutStream(folder / "folder"), GSystemException);
    EXPECT_THROW(GFileOutStream(GPathName("/dev/null")), GSystemException);
    EXPECT_THROW(GFileOutStream(folder / "none/file"), GSystemException);

    folder.Write("real", "old");
    ASSERT_EQ(::symlink("real", (folder / "link").GetNativeString().c_str()), 0);
    // Writing through a link must change the file that it points to.
    GFileOutStream out(folder / "link");
    out.Write("new");
    out.Commit();
    EXPECT_EQ(readAll(folder / "real"), "new");
}

TEST(FileType, IsFoundByExtensionWhateverItsCase)
{
    EXPECT_EQ(GFileType::FromPath(GPathName("/a/b.PDF")).GetName(), "PDF Files");
    EXPECT_EQ(GFileType::FindByExtension("odd").id, GFileType::unregistered);
    EXPECT_EQ(GFileType::FindByCode(9).value().extension, "tmp");
}
