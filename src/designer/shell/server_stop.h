#pragma once

#include "designer/connection/server_operation_dialog.h"
#include "designer/connection/watchdog_connection.h"

class OstrelConnection;
struct ProcessRef;

namespace Pictora {

class ForceQuitDialog;

// Ends or restarts this installation's server, and waits until that is done. True when it is; false when the user had enough.
// While elements hold the server up, a dialog lists them and offers to end it by force.
class ServerStop : public QObject
{
    Q_OBJECT

public:
    ServerStop(OstrelConnection &connection, WatchdogConnection &watchdog, ServerOperationDialog &dialog);
    ~ServerStop() override;

    QFuture<bool> stopServer(QString why);    // shown while one waits: "exiting the application"
    QFuture<bool> restartServer(QString why); // by the watchdog

private:
    void showStatus(const QString &status);
    void killServer();

    OstrelConnection &m_connection;
    WatchdogConnection &m_watchdog;
    ServerOperationDialog &m_dialog;
    std::unique_ptr<ForceQuitDialog> m_forceQuit;
    bool m_isCancelled = false;
};

} // namespace Pictora
