// Velmora9Helper: preflights through the command-line program of the newest engine.
#include "preflight/server_cli/server_cli_helper.h"

#include <QCoreApplication>

#include <iostream>

int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv);
    preflight::LineProtocol protocol(std::cin, std::cout);
    preflight::ServerCliHelper helper(protocol);
    if (protocol.startUp([&] { helper.startUp(); }))
        protocol.run();
    return 0;
}
