#include "designer/shell/start_up.h"
#include "designer/shell/workspace_core.h"
#include "platform/installation.h"
#include "platform/number_format.h"

#include <QApplication>

#include <cstdio>
#include <malloc.h>
#include <unistd.h>

int main(int argc, char **argv)
{
    // With a heap for each thread, what a worker frees goes back to the system, and the next large dataset or log takes twice as
    // long to read.
    mallopt(M_ARENA_MAX, 1);
    const bool wasRoot = ::geteuid() == 0;
    if (!platform::enterInstallation())
        return EXIT_FAILURE;
    if (wasRoot && ::geteuid() != 0) {
        std::fputs("Start the designer as yourself, without sudo.\n", stderr);
        return EXIT_FAILURE;
    }
    QApplication application(argc, argv);
    platform::keepDecimalPoint();
    Pictora::StartUp start(application);
    if (start.handedOver())
        return 0;
    Pictora::WorkspaceCore core(start.files());
    start.serve(core);
    return QApplication::exec();
}
