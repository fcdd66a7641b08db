#pragma once

#include "designer/connection/request_collector.h"
#include "designer/connection/watchdog_connection.h"
#include "designer/widgets/await.h"
#include "platform/process.h"

#include <QDateTime>

class QTimer;

namespace Pictora {

// Asks the server's state every second. It is away after 10 s without a good answer, and may come back.
class ServerWatch : public QObject
{
    Q_OBJECT

public:
    ServerWatch(OstrelConnection &connection, RequestCollector &requests);

    void start();
    void pause(); // while we stop or restart the server ourselves
    bool isConnected() const { return m_connected; }

signals:
    void connectedChanged(bool connected);

private:
    QFuture<void> look();
    void setConnected(bool connected);

    OstrelConnection &m_connection;
    RequestCollector &m_requests;
    QTimer *m_timer;
    QDateTime m_lost; // since when there was no good answer
    bool m_connected = true, m_isAsking = false;
};

// Ends the server, or has the watchdog start it anew. A server that can't end because elements are busy is told about in
// "Force Quit...".
class ServerStop : public QObject
{
    Q_OBJECT

public:
    ServerStop(OstrelConnection &connection, WatchdogConnection &watchdog, ServerOperationDialog &dialog);

    QFuture<bool> stopServer(QString why);
    QFuture<bool> restartServer(QString why);

private:
    QFuture<bool> wait(ProcessRef before, bool restart);

    OstrelConnection &m_connection;
    WatchdogConnection &m_watchdog;
    ServerOperationDialog &m_dialog;
};

} // namespace Pictora
