/*
 * Runs one split or merge from the command line and turns every outcome into an exit code. main
 * parses the words, prepares for an input file that shrinks while it is mapped, and then hands the
 * options to the operation. Failures come back as exceptions and leave through report, except for
 * the shrinking file, which ends the process from a signal handler.
 */
#include "pdf/splitmerge/operations.h"
#include "pdf/splitmerge/split_merge_exception.h"
#include "platform/program_help.h"

#include <unistd.h>

#include <csignal>
#include <iostream>

static void runOperation(const GSplitMergeOptions &options)
{
    switch (options.operation) {
    case GOperation::Split:
        return RunSplit(options);
    case GOperation::Merge:
        return RunMerge(options);
    case GOperation::Unknown:
        std::cerr << "\nUnknown Operation\n" << std::flush;
        throw GSplitMergeException(GExitCode::General);
    }
}

// Files are read from a mapping: when somebody shortens one meanwhile, the system says so by a signal.
static std::string shortenedFileLine;

// A signal handler may call only a few functions, and allocating or using streams is not among
// them. It therefore writes a line composed beforehand and leaves by _exit, which runs no
// destructors. Returning would repeat the failed read.
static void endOverShortenedFile(int)
{
    [[maybe_unused]] const auto written = ::write(STDERR_FILENO, shortenedFileLine.data(), shortenedFileLine.size());
    ::_exit(static_cast<int>(GExitCode::InputUnreadable));
}

static void expectShortenedFiles(const GPathName &input)
{
    const GExceptionContext context(input.GetNativeString());
    // The line must be complete before the handler is installed, since the signal can arrive at
    // any read after that.
    shortenedFileLine = "\nError: " + GSplitMergeException(GExitCode::InputUnreadable).GetLine() + "\n";
    std::signal(SIGBUS, endOverShortenedFile);
}

static int report(GExitCode code, const std::string &line)
{
    std::cerr << "\nError: " << line << "\n" << std::flush;
    return static_cast<int>(code);
}

int main(int argc, char **argv)
{
    // Beside other words, "-h" may be the suffix of the parts.
    if (argc == 2 && platform::hasAnsweredQuestion(argc, argv, GetUsage().data()))
        return 0;
    // A call without words prints the usage like a request for help, but returns 1 because nothing
    // was done.
    if (argc < 2) {
        std::cout << GetUsage();
        return 1;
    }
    try {
        const GSplitMergeOptions options = ParseCommandLine(std::vector<std::string>(argv + 1, argv + argc));
        // This has to happen before the operation opens its first file.
        expectShortenedFiles(options.inPath);
        runOperation(options);
        return 0;
    } catch (const GSplitMergeException &error) {
        return report(error.exitCode, error.GetLine());
    } catch (const GException &error) {
        return report(GExitCode::General, error.GetFullDescription());
    } catch (const std::bad_alloc &) {
        // std::bad_alloc is a std::exception, so its handler must stand before the general one to
        // give the message for lack of memory.
        return report(GExitCode::General, GSimpleException(GError::OutOfMemory).GetDescription());
    } catch (const std::exception &error) {
        return report(GExitCode::General, error.what());
    }
}
