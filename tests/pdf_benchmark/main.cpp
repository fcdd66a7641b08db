// Splits and merges a book beside qpdf and mutool, and says how long each took and how much memory it needed.

#include "pdf/document/document.h"
#include "pdf/objects/filter.h"

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <random>

namespace fs = std::filesystem;

// A fixed seed gives the same bytes on every run, so results can be compared. Noise hardly
// compresses, which keeps the sizes predictable.
static std::string makeNoise(std::size_t size, unsigned seed)
{
    std::mt19937 random(seed);
    std::string bytes(size, '\0');
    for (char &byte : bytes)
        byte = static_cast<char>(random());
    return bytes;
}

// A comment that takes this many bytes when it is compressed.
static std::string makeRemark(std::size_t size, unsigned seed)
{
    std::string remark = "% ";
    // Each half byte becomes a letter from a to p, so 0xF3 gives "pd". A letter carries 4 bits, so
    // compression brings the doubled length back to about the given size. No line break can occur,
    // which would end the PDF comment early. The mask also removes the sign bits that shifting a
    // negative char brings in.
    for (const char byte : makeNoise(size, seed))
        for (const int half : {byte >> 4 & 15, byte & 15})
            remark.push_back(static_cast<char>('a' + half));
    return remark;
}

// Every page: the font that all share, some 3 KB of contents of its own, and a link to another page.
static void writeBook(const fs::path &path, int pages)
{
    GODocument book;
    GADoc &objects = book.GetGADoc();
    // Not a usable font, only bulk that every page refers to, and that each single-page part needs
    // a copy of.
    const GAStream fontFile(objects, GADict{{kNameL, 120000}}, GBytes(makeNoise(120000, 0)));
    const GAObject descriptor = objects.AddIndirect(GADict{
        {kNameType, GNameAtom("FontDescriptor")}, {GNameAtom("FontName"), GNameAtom("Book")}, {GNameAtom("FontFile"), fontFile}});
    const GAObject font = objects.AddIndirect(GADict{{kNameType, kNameFont},
                                                     {kNameSubtype, GNameAtom("Type1")},
                                                     {GNameAtom("BaseFont"), GNameAtom("Helvetica")},
                                                     {GNameAtom("FontDescriptor"), descriptor}});
    // All pages have to exist before the links are made, since a link may lead to a later page.
    // The targets wrap around: of 200 pages, the one at index 195 links to index 2.
    for (int i = 0; i < pages; ++i)
        book.InsertPage(i, {0, 0, 595, 842});
    for (int i = 0; i < pages; ++i) {
        GADict page = book.GetPage(i).GetDictionary();
        page.Put(kNameResources, GADict{{kNameFont, GADict{{kNameF, font}}}});
        // The page index is the seed, so no two pages have the same contents that a program could
        // store just once.
        const std::string text = "BT /F 12 Tf 50 700 Td (Page " + std::to_string(i + 1) + ") Tj ET " + makeRemark(3000, i);
        page.Put(kNameContents, GAStream(objects, GADict(), GBytes(text), std::array{GAFilter()}));
        const GADict link{{kNameType, kNameAnnot},
                          {kNameSubtype, GNameAtom("Link")},
                          {GNameAtom("Rect"), GAArray::Of({50, 690, 200, 710})},
                          {kNameDest, GAArray::Of({book.GetPage((i + 7) % pages).GetDictionary(), GNameAtom("Fit")})}};
        page.Put(kNameAnnots, GAArray::Of({objects.AddIndirect(link)}));
    }
    book.Save({.path = GPathName(path.string())});
}

// In a process of its own: what a child needed is counted from its parent's size on.
static void writeBookAside(const fs::path &path, int pages)
{
    const pid_t child = fork();
    if (child == 0) {
        writeBook(path, pages);
        // Leaves without flushing, since the child also inherited the parent's buffered output,
        // which would otherwise be printed twice.
        _exit(0);
    }
    waitpid(child, nullptr, 0);
}

// Runs a command in a child process and prints its elapsed time, processor time and peak memory.
// Any status but 0 marks the line as FAILED, since the command's own messages are discarded.
static void measure(const std::string &what, const std::string &command)
{
    const auto start = std::chrono::steady_clock::now();
    const pid_t child = fork();
    if (child == 0) {
        // The inner exec replaces the shell with the program, so the figures are the program's
        // own. The shell is still needed to expand the * in the merge inputs.
        execl("/bin/sh", "sh", "-c", ("exec " + command + " >/dev/null 2>&1").c_str(), nullptr);
        _exit(127);
    }
    int status = 0;
    rusage usage{};
    // Reports the usage of this one child, whereas getrusage would add up all children so far.
    wait4(child, &status, 0, &usage);
    const std::chrono::duration<double> taken = std::chrono::steady_clock::now() - start;
    const auto toSeconds = [](const timeval &time) {
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
    };
    // Linux gives the peak memory in kilobytes, hence the division.
    std::printf("  %-14s %7.3f s  %7.3f s of processor time  %5ld MB%s\n", what.c_str(), taken.count(),
                toSeconds(usage.ru_utime) + toSeconds(usage.ru_stime), usage.ru_maxrss / 1024, status == 0 ? "" : "  FAILED");
    std::fflush(stdout);
}

// Doesn't descend, so the folder should hold plain files only.
static std::uintmax_t sizeOf(const fs::path &folder)
{
    std::uintmax_t size = 0;
    for (const fs::directory_entry &entry : fs::directory_iterator(folder))
        size += entry.file_size();
    return size;
}

static void splitAndMerge(const fs::path &folder, int pages, int parts)
{
    const fs::path book = folder / "book.pdf";
    const fs::path ours = folder / "ours";
    const fs::path theirs = folder / "theirs";
    const fs::path some = folder / "some";
    writeBookAside(book, pages);
    const std::string program = SPLIT_MERGE_PROGRAM " -Operation ";
    std::printf("%d pages into single ones\n", pages);
    measure("pdfsplitmerge", program + "Split -PagesPerFile 1 -InPath " + book.string() + " -OutPath " + ours.string());
    // qpdf needs its output folder to exist, while our program creates its own.
    fs::create_directory(theirs);
    measure("qpdf", "qpdf --split-pages=1 " + book.string() + " " + (theirs / "part.pdf").string());
    std::printf("  bytes: %ju, qpdf %ju\n", sizeOf(ours), sizeOf(theirs));

    std::printf("%d parts of it into one file\n", parts);
    // Rounds up, so there are never more parts than asked for: 2000 pages in 40 parts give (2000 +
    // 39) / 40 = 50 pages each.
    measure("(split)", program + "Split -InPath " + book.string() + " -OutPath " + some.string() + " -PagesPerFile " +
                           std::to_string((pages + parts - 1) / parts));
    // Left unquoted for the shell, which sorts the names. The padded page numbers in them keep the
    // parts in page order.
    const std::string inputs = (some / "*").string();
    measure("pdfsplitmerge", program + "Merge -InPath " + some.string() + " -OutPath " + (folder / "1.pdf").string());
    measure("mutool", "mutool merge -o " + (folder / "2.pdf").string() + " " + inputs);
    measure("qpdf", "qpdf --empty --pages " + inputs + " -- " + (folder / "3.pdf").string());
    std::printf("  bytes: %ju, mutool %ju, qpdf %ju\n", fs::file_size(folder / "1.pdf"), fs::file_size(folder / "2.pdf"),
                fs::file_size(folder / "3.pdf"));
    // The next size uses the same names, and a split refuses an output folder that is already
    // there.
    for (const fs::directory_entry &entry : fs::directory_iterator(folder))
        fs::remove_all(entry);
}

int main(int argc, char **argv)
{
    if (argc == 3) { // FILE PAGES: only the book
        writeBook(argv[1], std::atoi(argv[2]));
        return 0;
    }
    // mkdtemp replaces the six X in place, so the pattern has to be a string that can be changed.
    std::string pattern = fs::temp_directory_path() / "pdf_benchmark_XXXXXX";
    const fs::path folder = mkdtemp(pattern.data());
    for (const int pages : argc == 2 ? std::vector{std::atoi(argv[1])} : std::vector{200, 2000, 20000}) // PAGES: only this size
        splitAndMerge(folder, pages, 40);
    fs::remove_all(folder);
}
