// Velmora8Helper and Velmora4Helper: this file is built once for each generation of the library.
#include "preflight/library/library_helper.h"

#include <QCoreApplication>

#include <iostream>

int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv);
    preflight::LineProtocol protocol(std::cin, std::cout);
    preflight::LibraryHelper helper(protocol, preflight::Generation(GENERATION));
    protocol.startUp([&] { helper.startUp(); });
    protocol.run();
    return 0;
}
