#include "designer/shell/start_up.h"
#include "designer/shell/workspace_core.h"
#include "platform/number_format.h"

#include <QApplication>

#include <malloc.h>

int main(int argc, char **argv)
{
    // With a heap for each thread, what a worker frees goes back to the system, and the next large dataset or log takes twice as
    // long to read.
    mallopt(M_ARENA_MAX, 1);
    QApplication application(argc, argv);
    platform::keepDecimalPoint();
    Pictora::StartUp start(application);
    if (start.handedOver())
        return 0;
    Pictora::WorkspaceCore core({start.files()});
    start.serve(core);
    return QApplication::exec();
}
