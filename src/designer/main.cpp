#include "designer/shell/start_up.h"
#include "designer/shell/workspace_core.h"

#include <QApplication>

int main(int argc, char **argv)
{
    QApplication application(argc, argv);
    Pictora::StartUp start(application);
    if (start.handedOver())
        return 0;
    Pictora::WorkspaceCore core({start.files()});
    start.serve(core);
    return QApplication::exec();
}
