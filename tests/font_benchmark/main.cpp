// Subsets installed fonts beside Ghostscript and fontTools. All figures are processor time; only those that say "program"
// include the start of one.

#include "foundation/files/places.h"
#include "pdf/postscript/type1/type1_font.h"
#include "pdf/postscript/writers/cff_writer.h"
#include "pdf/postscript/writers/truetype_writer.h"
#include "pdf/postscript/writers/type1_writer.h"
#include "pdf/postscript/writers/unwrap.h"

#include <sys/resource.h>

#include <cstdio>
#include <ctime>
#include <functional>
#include <numeric>

// compareType1() brings its list of names to this length with resize(), so its fonts need at least
// as many glyphs; a shorter list would be filled up with empty names.
static constexpr int kGlyphsKept = 100;

// Repeats the work until a quarter of a second of processor time is used and returns the mean.
// Work of 30 ms runs nine times, since 240 ms are still below the limit, and 270 / 9 gives 30.
// Work that takes longer than the limit runs once.
static double millisecondsOf(const std::function<void()> &work)
{
    const std::clock_t start = std::clock();
    int rounds = 0;
    for (; std::clock() - start < CLOCKS_PER_SEC / 4; ++rounds)
        work();
    return 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC / rounds;
}

// Returns the mean over ten runs, or 0 as soon as one of them fails.
static double millisecondsOfProgram(const std::string &command)
{
    static constexpr int kRounds = 10;
    const auto timeOfChildren = [] {
        rusage usage{};
        // Counts the children that have ended and been waited for, which std::system() does before
        // it returns.
        getrusage(RUSAGE_CHILDREN, &usage);
        // Seconds and microseconds both become milliseconds: 1 s and 500000 us give 1000 + 500.
        return 1e3 * static_cast<double>(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
               1e-3 * static_cast<double>(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec);
    };
    // The counter covers the children of the whole process so far, so only the difference belongs
    // to these runs.
    const double start = timeOfChildren();
    for (int round = 0; round < kRounds; ++round)
        if (std::system(command.c_str()) != 0)
            return 0;
    return (timeOfChildren() - start) / kRounds;
}

// The command prints milliseconds. Returns 0 when it does not.
static double millisecondsPrintedBy(const std::string &command)
{
    FILE *pipe = popen(command.c_str(), "r");
    double milliseconds = 0;
    const bool isRead = std::fscanf(pipe, "%lf", &milliseconds) == 1;
    // pclose() comes first in the condition so that the pipe is closed even when no number was
    // read.
    return pclose(pipe) == 0 && isRead ? milliseconds : 0;
}

// Without a slash rfind() gives npos, and npos + 1 is 0, so a plain label such as "  program" is
// printed whole. A tool that failed has the time 0 and shows as 0.0 times.
static void compare(const std::string &path, double ours, const char *tool, double theirs)
{
    std::printf("%-28s %8.2f ms   %-18s %8.2f ms   %6.1f times\n", path.substr(path.rfind('/') + 1).c_str(), ours, tool, theirs,
                theirs / ours);
}

// The names are copied into strings because the font they are taken from ends with this function.
static std::vector<std::string> glyphNamesOf(const std::string &path)
{
    const GFType1Font font(UnwrapType1(GBytes::OfFile(GPathName(path)).View()));
    const std::vector<std::string_view> names = font.GetGlyphNames();
    return {names.begin(), names.end()};
}

static void compareType1(const std::string &path)
{
    std::vector<std::string> names = glyphNamesOf(path);
    names.resize(kGlyphsKept);
    // The file is read and unwrapped again in each round, as Ghostscript also loads it anew each
    // time.
    const double ours = millisecondsOf(
        [&] { GFType1Writer::WriteFontProgram(UnwrapType1(GBytes::OfFile(GPathName(path)).View()), names, "ABCDEF+Foo"); });
    // Subtracting the later time from the earlier one gives a negative number, which the division
    // by -100 turns into the mean of 100 rounds: 1000 - 1500 is -500, and that gives 5 ms. save
    // and restore undo each load, so the next one starts afresh.
    const std::string loading = "usertime 100 {save (" + path + ") (r) file .loadfont restore} repeat usertime sub -100 div =";
    compare(path, ours, "Ghostscript, load", millisecondsPrintedBy("gs -q -dNOSAFER -dNODISPLAY -dBATCH -c '" + loading + "'"));

    const GPathName out = MakeUniqueTempPath(GetWellKnownFolder(GPlace::Temp).Join("subset_XXXXXXXX"));
    // PROBE_PROGRAM has to be a macro for a string literal, since it is joined to the literal
    // after it.
    std::string subsetting = PROBE_PROGRAM " t1subset " + path + " ABCDEF+Foo " + out.GetNativeString();
    for (const std::string &name : names)
        subsetting.append(" ").append(name);
    compare("  program", millisecondsOfProgram(subsetting), "Ghostscript, load",
            millisecondsOfProgram("gs -q -dNOSAFER -dNODISPLAY -dBATCH -c '(" + path + ") (r) file .loadfont'"));
    out.DeleteFile();
}

// Keeps the glyphs 0 to count - 1. Reading the file is part of the work, so it counts in the
// measured time.
static void subset(const std::string &path, int count)
{
    std::vector<int> glyphs(count);
    std::iota(glyphs.begin(), glyphs.end(), 0);
    const GBytes data = GBytes::OfFile(GPathName(path));
    const TTTableDirectory tables(data);
    // Table tags have four characters, hence the space. The table decides between the writers, not
    // the file's extension.
    if (tables.HasTable("CFF "))
        GFCFFWriter::WriteFont(GetCFFTable(data), glyphs, {}, "ABCDEF+Foo");
    else
        GFTTStripper::Subset(tables, glyphs, true);
}

// fontTools is given the same task: glyphs keep their numbers, and the layout tables are dropped unread.
static void compareTableFile(const std::string &path)
{
    // The shell gets the script in single quotes, so the script itself may use only double ones.
    // Its clock starts after the imports, which keeps the start of Python out of the figure.
    const std::string script = R"(
import io, sys, time
from fontTools import subset, ttLib
start = time.process_time()
options = subset.Options(retain_gids=True, notdef_outline=True)
options.drop_tables += ["GSUB", "GPOS", "GDEF", "BASE", "MATH", "FFTM", "kern"]
font = ttLib.TTFont(sys.argv[1], fontNumber=0, recalcBBoxes=False, lazy=True)
subsetter = subset.Subsetter(options)
subsetter.populate(gids=range(int(sys.argv[2])))
subsetter.subset(font)
font.save(io.BytesIO())
print(1000 * (time.process_time() - start))
)";
    compare(path, millisecondsOf([&] { subset(path, kGlyphsKept); }), "fontTools",
            millisecondsPrintedBy("/usr/bin/python3 -c '" + script + "' " + path + " " + std::to_string(kGlyphsKept)));
}

// Each count is about twice the one before, so work that grows in proportion doubles its time from
// column to column: 800 gives 100, 200, 400 and 800.
static void showGrowth(const std::string &path, int most, const std::function<void(int)> &work)
{
    std::printf("%-28s", path.substr(path.rfind('/') + 1).c_str());
    for (const int count : {most / 8, most / 4, most / 2, most})
        std::printf(" %6d: %7.2f ms", count, millisecondsOf([&] { work(count); }));
    std::printf("\n");
}

int main()
{
    const std::string type1 = "/usr/share/fonts/type1/urw-base35/NimbusRoman-Regular.t1";
    const std::string trueType = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";
    const std::string cidKeyed = "/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc";
    std::printf("Read and subset to %d glyphs\n", kGlyphsKept);
    compareType1(type1);
    compareType1("/usr/share/texmf/fonts/type1/public/lm/lmr10.pfb");
    compareTableFile("/usr/share/fonts/opentype/urw-base35/NimbusRoman-Regular.otf");
    compareTableFile(cidKeyed);
    compareTableFile(trueType);

    std::printf("By the number of glyphs kept\n");
    // Unwrapped once, outside the measured work, so this row shows the writer alone. The two rows
    // below it include reading the file.
    const std::string program = UnwrapType1(GBytes::OfFile(GPathName(type1)).View());
    const std::vector<std::string> names = glyphNamesOf(type1);
    // first() requires that the font has at least 800 glyph names.
    showGrowth(type1, 800, [&](int count) { GFType1Writer::WriteFontProgram(program, std::span(names).first(count), {}); });
    showGrowth(cidKeyed, 65535, [&](int count) { subset(cidKeyed, count); });
    showGrowth(trueType, 6000, [&](int count) { subset(trueType, count); });
}
