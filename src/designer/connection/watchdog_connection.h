#pragma once

#include "designer/connection/soap_caller.h"
#include "designer/widgets/await.h"

#include <QObject>

// The watchdog on this machine, which starts the server again when it ends. True when it has answered.
class WatchdogConnection : public QObject
{
    Q_OBJECT

public:
    WatchdogConnection();

    QFuture<bool> ping();

    // Tells the watchdog to leave the server alone.
    QFuture<bool> stopMonitoringProcess();

    QFuture<bool> quit();
    QFuture<bool> restartWatchedProcesses();
    QFuture<bool> resetRestartCounts();

    // Starts the watchdog when it does not answer, and waits up to 15 s for it. In an installation of somebody else it starts
    // nothing.
    QFuture<bool> ensureRunning();

private:
    SoapCaller m_caller;
};
