#pragma once

#include "designer/connection/server_operation_dialog.h"
#include "designer/connection/watchdog_connection.h"

#include <QElapsedTimer>
#include <QPointer>

class OstrelConnection;
struct ProcessRef;

namespace Pictora {

class ForceQuitDialog;

// The server of this installation. Its pid is -1 while none runs.
[[nodiscard]] ProcessRef serverProcess();

// Ends or restarts this installation's server, and waits until that is done. True when it is; false when the user had enough,
// or the watchdog cannot be had. While elements hold the server up, or it doesn't answer any more, a dialog says so and offers
// to end it by force.
class ServerStop : public QObject
{
    Q_OBJECT

public:
    ServerStop(OstrelConnection &connection, WatchdogConnection &watchdog, ServerOperationDialog &dialog);
    ~ServerStop() override;

    // `why` is shown while the user waits, as in "exiting the application".
    QFuture<bool> stopServer(QString why);

    // Has the watchdog restart the server, and waits for it. False when the watchdog did not take the request. Cancel ends only
    // the wait.
    QFuture<bool> restartServer(QString why);

private:
    void heard(const std::optional<QString> &status, const ProcessRef &server);
    void offerForce(const QString &busyElements);
    void killServer();

    OstrelConnection &m_connection;
    WatchdogConnection &m_watchdog;
    ServerOperationDialog &m_dialog;
    QPointer<ForceQuitDialog> m_forceQuit;
    QElapsedTimer m_silence;
};

} // namespace Pictora
