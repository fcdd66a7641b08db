// The stand-in for people: `NEVARO_ROOT=/tmp/try nevaro_stand_in`, then the designer with the same root.
#include "designer/stand_in/stand_in.h"
#include "designer/stand_in/example_flows.h"

#include <QCoreApplication>

int main(int argc, char **argv)
{
    QCoreApplication application(argc, argv);
    const StandIn server(exampleFlows());
    return QCoreApplication::exec();
}
