#pragma once

#include "platform/process.h"
#include "services/soap_listener.h"
#include "watchdog/preferences.h"

#include <QObject>
#include <QThreadPool>
#include <QTimer>

#include <map>

// Carries out the monitor's orders: starts the programs, asks them over KRP and serves KRD, by which the designer commands.
// Only the calls into a program leave this object's thread, so nothing that the server does can stop the watch.
class Watchdog : public QObject
{
    Q_OBJECT
public:
    // Takes over the programs that are still running.
    explicit Watchdog(KRDPreferences &preferences);

    void start();

    void quit();

    // These two also watch again what stopMonitoringProcess has let go.
    void restartWatchedProcesses();
    void resetRestartCounts();

    void terminateWatchedProcesses();
    void stopMonitoringProcess(const QString &name, const QString &instanceId);

signals:
    // Emitted after quit(), when every program has ended.
    void finished();

private:
    struct Watched
    {
        KRDWatchedProcess program;
        ProcessRef process;
    };

    void watchPrograms();
    void pass();
    void carryOut(const std::vector<KRDProcessMonitor::Order> &orders);
    void startProgram(int number);
    ProcessRef launch(const KRDWatchedProcess &program) const;
    void callProgram(int number, bool quit);
    void signalProgram(const Watched &watched, const QString &reason) const;
    void endHungProgram(const Watched &watched) const;
    void terminate(const Watched &watched) const;
    bool listen(std::unique_ptr<SoapListener> &listener, SoapService service);
    void followPort();

    KRDPreferences &m_preferences;
    const KRDProcessMonitor::Rules m_rules;
    KRDProcessMonitor m_monitor;
    std::map<int, Watched> m_programs;

    // Our own programs use the socket, others the port.
    std::unique_ptr<SoapListener> m_socketListener;
    std::unique_ptr<SoapListener> m_portListener;
    quint16 m_port = 0;
    QTimer m_timer;

    // Declared last, because its destructor waits for the calls in progress.
    QThreadPool m_calls;
};
