// The stand-in for people: `NEVARO_ROOT=/tmp/try nevaro_stand_in`, then the designer with the same root.
#include "designer/stand_in/stand_in.h"
#include "designer/stand_in/example_flows.h"
#include "env/env_manager.h"
#include "env/xml_values.h"

#include <QCoreApplication>

#include <cstdio>

int main(int argc, char **argv)
{
    QCoreApplication application(argc, argv);
    const StandIn server(exampleFlows(), ZECore::EnvManager::port(ZECore::XMLValues::UP_IC_PICTORAPORT),
                         ZECore::EnvManager::port(ZECore::XMLValues::UP_IC_WATCHDOGPORT));
    if (!server.isListening())
        return std::puts("The ports of this installation are taken."), 1;
    std::printf("Listening on %d, watchdog on %d\n", server.port(), server.watchdogPort());
    return QCoreApplication::exec();
}
