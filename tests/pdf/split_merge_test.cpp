/*
 * Runs the split and merge program through the shell and checks its exit status, its messages and
 * the files it leaves. Each test builds its inputs in a temporary folder of its own, and run
 * collects the outcome from there. Splitting is checked by the names of the parts, merging by the
 * pages and document information of the result, and wrong calls by status and exact error text.
 */
#include "pdf/document/document.h"
#include "pdf_file.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sys/wait.h>

namespace {
// A status of -1 means that the shell didn't exit normally.
struct Outcome
{
    int status;
    std::string output;
    std::string errors;
};
} // namespace

// The arguments reach the shell unquoted, so a case has to quote characters such as ? itself, and
// the folder's path must not contain any that the shell treats specially. The files output and
// errors are overwritten by each run.
static Outcome run(const TemporaryFolder &folder, const std::string &arguments)
{
    const std::string command = std::string(SPLIT_MERGE_PROGRAM) + " " + arguments + " >" +
                                (folder / "output").GetNativeString() + " 2>" + (folder / "errors").GetNativeString();
    const int status = std::system(command.c_str());
    return {WIFEXITED(status) ? WEXITSTATUS(status) : -1, readAll(folder / "output"), readAll(folder / "errors")};
}

static std::vector<std::string> sorted(std::vector<std::string> names)
{
    std::ranges::sort(names);
    return names;
}

static std::vector<std::string> listOf(const GPathName &folder)
{
    std::vector<std::string> names;
    for (const auto &entry : std::filesystem::directory_iterator(folder.GetNativeString()))
        names.push_back(entry.path().filename());
    return sorted(names);
}

TEST(SplitMerge, NamesThePartsAfterTheirPages)
{
    const TemporaryFolder folder;
    // Labels five pages i, ii, A:1, A:2, A:3. In parts of two pages the last part has one page, so
    // its first and last label are the same. The colon becomes # in file names.
    const std::string labels = "/PageLabels << /Nums [ 0 << /S /r >> 2 << /S /D /P (A:) >> ] >>";
    folder.Write("book.pdf", makeFile(makePages(12)));
    // The prefix holds a null character before the A, which also becomes #.
    folder.Write("zero.pdf", makeFile(makePages(2, "", "/PageLabels << /Nums [ 0 << /S /D /P <FEFF00000041> >> ] >>")));
    folder.Write("labelled.pdf", makeFile(makePages(5, "", labels)));
    std::string longName;
    while (longName.size() < 250)
        longName += "\u00E9";
    folder.Write(longName + ".pdf", makeFile(makePages(2)));
    const std::string chapter(300, 'c');
    folder.Write("chapter.pdf", makeFile(makePages(2, "", "/PageLabels << /Nums [ 0 << /S /D /P (" + chapter + ") >> ] >>")));
    const struct
    {
        std::string input;
        const char *options;
        std::vector<std::string> names;
    } cases[] = {
        {"book", "-PagesPerFile 5", {"book01.pdf", "book06.pdf", "book11.pdf"}},
        {"book", "-PagesPerFile 99 -Prefix 'x?' -Suffix _[Index]-[LastIndex]_of_[Total]", {"x#book_01-12_of_12.pdf"}},
        {"zero", "-PagesPerFile 1 -Suffix [Label]", {"zero#A1.pdf", "zero#A2.pdf"}},
        {"book", "-PagesPerFile 6 -Prefix '' -Suffix _x", {"book_x.pdf", "book_x_07.pdf"}},
        {"book", "-PagesPerFile 12 -Suffix -h", {"book-h.pdf"}},
        {longName, "-PagesPerFile 1", {longName + "1.pdf", longName + "2.pdf"}},
        {longName, "-PagesPerFile 1 -Suffix _[Index]", {longName.substr(0, 248) + "_1.pdf", longName.substr(0, 248) + "_2.pdf"}},
        {longName, "-PagesPerFile 1 -Suffix x", {longName.substr(0, 236) + "_2.pdf", longName + "x.pdf"}},
        {"chapter",
         "-PagesPerFile 1 -Prefix [Label] -Suffix _[Index]",
         {chapter.substr(0, 249) + "_1.pdf", chapter.substr(0, 249) + "_2.pdf"}},
        {"chapter", "-PagesPerFile 1 -Suffix [Label]", {chapter.substr(0, 236) + "_2.pdf", chapter.substr(0, 251) + ".pdf"}},
        {"labelled",
         "-PagesPerFile 2 -Suffix _[Label]_[LastLabel]",
         {"labelled_A#1_A#2.pdf", "labelled_A#3_A#3.pdf", "labelled_i_ii.pdf"}},
    };
    for (const auto &[input, options, names] : cases) {
        const std::string out = (folder / "parts").GetNativeString();
        const Outcome outcome = run(folder, "-Operation Split -InPath " + (folder / input).GetNativeString() + ".pdf -OutPath " +
                                                out + " " + options);
        EXPECT_EQ(outcome.status, 0) << outcome.errors;
        EXPECT_EQ(listOf(folder / "parts"), names);
        // The program refuses an output folder that exists, so the next case needs it gone.
        std::filesystem::remove_all(out);
    }
}

TEST(SplitMerge, JoinsTheFilesOfAFolderByName)
{
    const TemporaryFolder folder;
    (folder / "in").CreateFolder();
    // Each page carries its file's name, which later shows the order of the merged pages. The
    // trailer names object 3 as the document information, so the entry at index 3 is the one to
    // replace.
    const auto write = [&folder](const std::string &name, int pages, const std::string &info) {
        // A version that can't be read says nothing.
        auto objects = makePages(pages, "/Name (" + name + ")", "/Version 9999");
        objects[3] = "<< " + info + " >>";
        folder.Write("in/" + name, makeFile(objects, "/Root 1 0 R /Info 3 0 R"));
    };
    // Written in another order than that of their names, and one without an extension. The title
    // is the same in all three and survives; the authors differ or are absent, so the result has
    // none.
    write("b.pdf", 1, "/Title (Same) /Author (Ann)");
    write("A.pdf", 2, "/Title (Same) /Author (Bob)");
    write("c", 1, "/Title (Same)");
    const std::string paths =
        "-InPath " + (folder / "in").GetNativeString() + " -OutPath " + (folder / "out.pdf").GetNativeString();
    ASSERT_EQ(run(folder, "-Operation Merge " + paths).status, 0);
    GODocument merged(folder / "out.pdf");
    std::string names;
    for (int i = 0; i < merged.GetPageCount(); ++i)
        names += merged.GetPage(i).GetDictionary().GetString(kNameName).GetBytes() + " ";
    EXPECT_EQ(names, "A.pdf A.pdf b.pdf c ");
    EXPECT_EQ(merged.GetDocInfo(kNameTitle), "Same");
    EXPECT_EQ(merged.GetDocInfo(kNameAuthor), "");
    EXPECT_EQ(merged.GetGADoc().GetVersion(), (GAVersion{1, 5}));

    folder.Write("in/d.txt", "no PDF");
    // The first merge left out.pdf behind, and that is noticed before the unreadable input is.
    EXPECT_EQ(run(folder, "-Operation Merge " + paths).status, 55);
    // The added 2 ends the output path, making it out.pdf2. That is free, so this run gets as far
    // as reading d.txt.
    EXPECT_EQ(run(folder, "-Operation Merge " + paths + "2").errors,
              "\nError: Error while reading or processing incoming PDF file\n");
}

TEST(SplitMerge, SaysWhatIsWrong)
{
    const TemporaryFolder folder;
    folder.Write("a.pdf", makeFile(makePages(1)));
    folder.Write("bad.pdf", "%PDF-1.4 and no more");
    (folder / "folder").CreateFolder();
    // The link points to itself, so it exists but can't be resolved.
    std::filesystem::create_symlink("loop", (folder / "loop").GetNativeString());
    // @ stands for the temporary folder. Many cases lack later options, so they also fix the order
    // of the checks: operation, input, output path, pages per file, and only then reading and
    // writing. An existing folder as output stops a split with 55 but a merge only on writing,
    // with 52; an existing file does the reverse. An unknown option is reported, but the run goes
    // on.
    const struct
    {
        std::string arguments;
        int status;
        std::string errors;
    } cases[] = {
        {"-Operation", 254, "\nNo value specified for option -Operation\n\nUnknown Operation\n\nError: General error\n"},
        {"-Operation split", 254, "\nUnknown Operation\n\nError: General error\n"},
        {"-Operation Split -InPath a.pdf", 155, "\nError: The incoming job doesn't exist or can't be opened\n"},
        {"-Operation Merge -InPath @/loop", 155, "\nError: The incoming job doesn't exist or can't be opened\n"},
        {"-Operation Split -InPath @/folder", 154, "\nError: The incoming job is a job folder rather than an individual file\n"},
        {"-Operation Merge -InPath @/a.pdf", 153, "\nError: The incoming job is an individual file rather than a job folder \n"},
        {"-Operation Split -InPath @/a.pdf -OutPath @/no/where", 54, "\nError: The output path's parent folder doesn't exist\n"},
        {"-Operation Split -InPath @/a.pdf -OutPath @/folder", 55,
         "\nError: A file or folder already exists at the output path\n"},
        {"-Operation Split -InPath @/a.pdf -OutPath @/x -PagesPerFile x", 147, "\nError: Wrong number of pages per file\n"},
        {"-Operation Split -InPath @/bad.pdf -OutPath @/x -PagesPerFile 1", 148,
         "\nError: Error while reading or processing incoming PDF file: @/bad.pdf\n"},
        {"-Operation Split -InPath @/a.pdf -OutPath @/bad.pdf -PagesPerFile 1", 52,
         "\nError: Error while producing or writing output PDF file: @/bad.pdf/a1.pdf\n"},
        {"-Operation Merge -InPath @/folder -OutPath @/folder", 52,
         "\nError: Error while producing or writing output PDF file: @/folder\n"},
        {"-Odd -Operation Merge -InPath @", 54, "\nUnknown option: -Odd\nError: The output path's parent folder doesn't exist\n"},
    };
    const auto resolved = [&folder](std::string text) {
        // Searches from the start each time, so a folder path that itself contained @ would keep
        // this loop running forever.
        for (std::size_t found; (found = text.find('@')) != text.npos;)
            text.replace(found, 1, folder.operator/("").GetNativeString());
        return text;
    };
    for (const auto &[arguments, status, errors] : cases) {
        const Outcome outcome = run(folder, resolved(arguments));
        EXPECT_EQ(outcome.status, status) << arguments;
        EXPECT_EQ(outcome.errors, resolved(errors)) << arguments;
    }
    EXPECT_EQ(run(folder, "").status, 1);
    // The suffix precedes -Verbose and isn't echoed; the options after it are, with 07 read as 7.
    EXPECT_EQ(run(folder, "-Suffix a -Verbose 2 -PagesPerFile 07 -InPath b").output,
              "\nVerbose=2\nPagesPerFile=7\nInPath value is relative path.");
}
