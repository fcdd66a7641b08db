// What main does first. There is no Qt here, because not all programs have it.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <string_view>

namespace platform {

// Answers "--help" and "--version". True when it did: then the program ends, before it has read or made anything.
inline bool hasAnsweredQuestion(int argc, char **argv, const char *usage)
{
    for (int i = 1; i < argc; ++i) {
        const std::string_view word = argv[i];
        if (word == "--help" || word == "-h")
            std::fputs(usage, stdout);
        else if (word == "--version")
            std::printf("%s %s\n", program_invocation_short_name, NEVARO_VERSION);
        else
            continue;
        return true;
    }
    return false;
}

// Prints what is wrong, and returns the exit code.
inline int refuseArgument(const char *argument)
{
    std::fprintf(stderr, "%s: unknown argument \"%s\". See --help.\n", program_invocation_short_name, argument);
    return EXIT_FAILURE;
}

} // namespace platform
