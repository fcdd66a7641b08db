/*
 * Turns the words of the command line into options and finds out what a path leads to. The parser
 * looks up each word in a table whose functions store the value and return a line for verbose
 * mode. Bad input does not stop the program here: it is reported or stored as an unknown operation
 * or an empty path, and the later steps have to refuse it.
 */
#include "pdf/splitmerge/options.h"

#include "foundation/errors/exception.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <iostream>

// The view covers a string literal, so a null character follows its text. main relies on this when
// it passes the data pointer on as a C string.
std::string_view GetUsage()
{
    return "\nOptions:\n"
           "\t-Verbose      <verbose level: 0|1>\n"
           "\t-Operation    Split|Merge\n"
           "\t-InPath       <absolute folder path for Merge,\n"
           "\t               absolute file path for Split>\n"
           "\t-OutPath      <absolute file path for Merge,\n"
           "\t               absolute folder path for Split>\n"
           "\t-PagesPerFile <number of pages per file for Split>\n"
           "\t-Prefix       <prefix for each Split file, may contain [Index],\n"
           "\t               [LastIndex], [Label], [LastLabel] and [Total] tags>\n"
           "\t-Suffix       <suffix for each Split file, may contain [Index],\n"
           "\t               [LastIndex], [Label], [LastLabel] and [Total] tags>\n";
}

static int toInt(const std::string &text)
{
    // Narrowing a long that does not fit would give an unrelated number, so it is cut to the range
    // of int: where long has 64 bits, 3000000000 becomes 2147483647. Text that is no number gives
    // 0.
    return static_cast<int>(std::clamp<long>(std::atol(text.c_str()), INT_MIN, INT_MAX));
}

static std::string takeVerbose(GSplitMergeOptions &options, const std::string &value)
{
    options.verbose = toInt(value) > 0;
    return "Verbose=" + std::to_string(toInt(value));
}

static std::string takeOperation(GSplitMergeOptions &options, const std::string &value)
{
    // Resetting first lets a later wrong value undo an earlier right one, as in "-Operation Split
    // -Operation Foo", which ends as Unknown.
    options.operation = GOperation::Unknown;
    if (value == "Split")
        options.operation = GOperation::Split;
    else if (value == "Merge")
        options.operation = GOperation::Merge;
    // Looks for bytes outside ASCII, which are not echoed. The cast is needed because plain char
    // has no sign on some platforms, where the comparison would never be true.
    for (const char character : value)
        if (static_cast<signed char>(character) < 0)
            return "Operation value contains invalid characters.";
    return "Operation=" + (options.operation == GOperation::Unknown ? "????" : value);
}

static std::string takePath(GPathName &path, const std::string &value, const std::string &name)
{
    path = GPathName(value);
    if (!path.IsRelative())
        return name + "=" + path.GetNativeString();
    // A relative path is not kept, so the option ends up as if no path had been given. The
    // returned line appears only in verbose mode.
    path = GPathName();
    return name + " value is relative path.";
}

namespace {
struct Option
{
    std::string_view word;
    // Stores the value and returns the line that verbose mode prints for it.
    std::string (*take)(GSplitMergeOptions &options, const std::string &value);
};
} // namespace

// A new option needs a row here and a line in the usage text. The lambdas capture nothing, which
// lets them convert to the plain function pointers of Option.
static constexpr Option knownOptions[] = {
    {"-Verbose", takeVerbose},
    {"-Operation", takeOperation},
    {"-InPath", [](GSplitMergeOptions &options, const std::string &value) { return takePath(options.inPath, value, "InPath"); }},
    {"-OutPath",
     [](GSplitMergeOptions &options, const std::string &value) { return takePath(options.outPath, value, "OutPath"); }},
    {"-PagesPerFile",
     [](GSplitMergeOptions &options, const std::string &value) {
         options.pagesPerFile = toInt(value);
         return "PagesPerFile=" + std::to_string(options.pagesPerFile);
     }},
    {"-Prefix",
     [](GSplitMergeOptions &options, const std::string &value) {
         options.prefix = value;
         return "Prefix=" + value;
     }},
    {"-Suffix",
     [](GSplitMergeOptions &options, const std::string &value) {
         options.suffix = value;
         return "Suffix=" + value;
     }},
};

GSplitMergeOptions ParseCommandLine(std::span<const std::string> words)
{
    GSplitMergeOptions options;
    // The body advances the index itself: by one for an unknown word, by two for an option with
    // its value. In "-Foo -Prefix a" only "-Foo" is skipped and the prefix is still read.
    for (std::size_t i = 0; i < words.size();) {
        const std::string &word = words[i++];
        // The index already points behind the word, so this means that no value follows. The test
        // comes before the lookup and therefore also catches an unknown last word.
        if (i == words.size()) {
            std::cerr << "\nNo value specified for option " << word << "\n" << std::flush;
            break;
        }
        const auto *option = std::ranges::find(knownOptions, word, &Option::word);
        if (option == std::end(knownOptions)) {
            std::cerr << "\nUnknown option: " << word << std::flush;
            // The next argument may be an option again.
            continue;
        }
        // The next word is the value whatever it looks like, so "-Suffix -h" stores "-h". Verbose
        // is tested after the value is stored: "-Verbose 1" echoes itself and the options behind
        // it, but not those before it.
        const std::string echo = option->take(options, words[i++]);
        if (options.verbose)
            std::cout << "\n" << std::flush << echo << std::flush;
    }
    return options;
}

// Never reports an error of the system: a path that cannot be examined counts as missing, as does
// one that is neither a folder nor a file. Callers thus need to handle only the three kinds.
GPathKind FindPathKind(const GPathName &path)
{
    try {
        if (path.IsFolder())
            return GPathKind::Folder;
        return path.IsFile() ? GPathKind::File : GPathKind::Missing;
    } catch (const GSystemException &) {
        return GPathKind::Missing;
    }
}
