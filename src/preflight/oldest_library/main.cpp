// Velmora3Helper: preflights through the oldest library of the engine.
#include "platform/installation.h"
#include "platform/program_help.h"
#include "preflight/oldest_library/oldest_helper.h"

#include <iostream>

static constexpr char usage[] = "The server starts this program, and reaches a preflight engine through it.\n";

int main(int argc, char **argv)
{
    if (platform::hasAnsweredQuestion(argc, argv, usage))
        return EXIT_SUCCESS;
    if (argc > 1)
        return platform::refuseArgument(argv[1]);
    // Comes before the protocol exists, so a failure here ends the program without a word on it.
    if (!platform::enterInstallation())
        return EXIT_FAILURE;
    preflight::LineProtocol protocol(std::cin, std::cout);
    // Needs the protocol first: its constructor adds the commands that run() serves, and it keeps
    // a reference. It is also destroyed first.
    preflight::OldestHelper helper(protocol);
    protocol.startUp([&] { helper.startUp(); });
    protocol.run();
    return EXIT_SUCCESS;
}
