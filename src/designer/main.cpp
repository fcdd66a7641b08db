#include "designer/connection/ostrel_connection.h"
#include "designer/connection/request_collector.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/connection/watchdog_connection.h"
#include "designer/widgets/dialogs.h"
#include <QApplication>
int main(int argc, char **argv)
{
    QApplication application(argc, argv);
    return QApplication::exec();
}
