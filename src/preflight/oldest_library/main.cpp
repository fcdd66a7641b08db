// Velmora3Helper: preflights through the oldest library of the engine.
#include "preflight/oldest_library/oldest_helper.h"

#include <iostream>

int main()
{
    preflight::LineProtocol protocol(std::cin, std::cout);
    preflight::OldestHelper helper(protocol);
    protocol.startUp([&] { helper.startUp(); });
    protocol.run();
    return 0;
}
