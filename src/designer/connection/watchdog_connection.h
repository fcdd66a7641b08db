#pragma once

#include "designer/connection/soap_caller.h"
#include "designer/widgets/await.h"

#include <QObject>

// The watchdog on this machine, which starts the server again when it ends. True when it has answered.
class WatchdogConnection : public QObject
{
    Q_OBJECT

public:
    explicit WatchdogConnection(quint16 port);

    void setPort(quint16 port);
    QFuture<bool> ping();
    QFuture<bool> stopMonitoringProcess(); // the server, by the name that people see
    QFuture<bool> quit();
    QFuture<bool> restartWatchedProcesses();
    QFuture<bool> resetRestartCounts();
    QFuture<bool> ensureRunning(); // starts the watchdog when it doesn't answer, and waits for it 15 s

private:
    SoapCaller m_caller;
};
