// Velmora8Helper and Velmora4Helper: this file is built once for each generation of the library.
#include "platform/installation.h"
#include "platform/program_help.h"
#include "preflight/library/library_helper.h"

#include <QCoreApplication>

#include <iostream>

static constexpr char usage[] = "The server starts this program, and reaches a preflight engine through it.\n";

int main(int argc, char **argv)
{
    if (platform::hasAnsweredQuestion(argc, argv, usage))
        return EXIT_SUCCESS;
    if (argc > 1)
        return platform::refuseArgument(argv[1]);
    if (!platform::enterInstallation())
        return EXIT_FAILURE;
    const QCoreApplication application(argc, argv);
    preflight::LineProtocol protocol(std::cin, std::cout);
    preflight::LibraryHelper helper(protocol, preflight::Generation(GENERATION));
    protocol.startUp([&] { helper.startUp(); });
    protocol.run();
    return EXIT_SUCCESS;
}
