#include "pdf/splitmerge/operations.h"
#include "pdf/splitmerge/split_merge_exception.h"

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

static int report(GExitCode code, const std::string &line)
{
    std::cerr << "\nError: " << line << "\n" << std::flush;
    return static_cast<int>(code);
}

int main(int argc, char **argv)
{
    if (argc < 2) {
        std::cout << GetUsage();
        return 1;
    }
    try {
        runOperation(ParseCommandLine(std::vector<std::string>(argv + 1, argv + argc)));
        return 0;
    } catch (const GSplitMergeException &error) {
        return report(error.exitCode, error.GetLine());
    } catch (const GException &error) {
        return report(GExitCode::General, error.GetFullDescription());
    } catch (const std::bad_alloc &) {
        return report(GExitCode::General, GSimpleException(2451).GetDescription());
    } catch (const std::exception &error) {
        return report(GExitCode::General, error.what());
    }
}
