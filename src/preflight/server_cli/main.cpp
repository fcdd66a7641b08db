// Velmora9Helper: preflights through the command-line program of the newest engine.
#include "platform/installation.h"
#include "platform/program_help.h"
#include "preflight/server_cli/server_cli_helper.h"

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
    preflight::ServerCliHelper helper(protocol);
    if (protocol.startUp([&] { helper.startUp(); }))
        protocol.run();
    return EXIT_SUCCESS;
}
