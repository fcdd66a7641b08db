#pragma once

#include "designer/connection/request_collector.h"
#include "designer/connection/watchdog_connection.h"

namespace Pictora {

class ServerWatch : public QObject // server lost and back
{
public:
    ServerWatch(OstrelConnection &connection, RequestCollector &requests);
    void start(), pause(); // paused while we stop or restart the server ourselves
    bool isConnected() const;
signals:
    void connectedChanged(bool connected);
};

class ServerStop : public QObject // stop, restart, force quit
{
public:
    ServerStop(OstrelConnection &connection, WatchdogConnection &watchdog, ServerOperationDialog &dialog);
    QFuture<bool> stopServer(QString why), restartServer(QString why);
};

} // namespace Pictora
