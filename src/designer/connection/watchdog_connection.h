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

    // Tells the watchdog to leave the server alone.
    QFuture<bool> stopMonitoringProcess();

    QFuture<bool> quit();
    QFuture<bool> restartWatchedProcesses();
    QFuture<bool> resetRestartCounts();

    // Starts the watchdog when it does not answer, and waits up to 15 s for it.
    QFuture<bool> ensureRunning();

    // Pings until the watchdog answers or the time is over.
    QFuture<bool> awaitAnswer(std::chrono::seconds limit);

private:
    // This user's settings name an old port when somebody else has changed it since.
    QFuture<bool> findAtPortInForce();

    SoapCaller m_caller;
};
