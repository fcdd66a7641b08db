#pragma once

#include "foundation/settings/pref_module.h"
#include "platform/process.h"
#include "watchdog/process_monitor.h"

// A program to be watched: how to start it, and how much it is cared for.
struct KRDWatchedProcess
{
    QString name, key, path;
    QStringList arguments;
    bool optional = false, watched = true;
    int priority = 0;
};

// The settings of the watchdog, "CustomSettings.prefs", and which processes it has started, "SessionInfo.dat". Both may be
// missing, damaged or read-only: then the defaults hold and nothing is kept. Main thread.
class KRDPreferences
{
public:
    KRDPreferences();
    [[nodiscard]] static QString serviceName();                 // "Corvane Nevaro Watchdog"
    [[nodiscard]] static QString filePath(const QString &name); // in the watchdog's own folder; empty when there is none

    [[nodiscard]] KRDProcessMonitor::Rules rules() const;
    [[nodiscard]] std::chrono::seconds soapTimeout() const;
    [[nodiscard]] QList<KRDWatchedProcess> getWatchedProcesses(); // the server, or nobody
    [[nodiscard]] ProcessRef getProcess(const QString &key) const;
    void setProcess(const QString &key, const ProcessRef &process); // on disk when it returns

    [[nodiscard]] static quint16 getWatchdogPort(); // both may change while we run
    [[nodiscard]] static quint16 getServerPort();

private:
    static GPrefModule load(const QString &path);
    static void save(GPrefModule &module);
    QString setting(const char *section, const QString &key, const char *first);
    int number(const char *key, int standard, int least) const;

    GPrefModule m_settings, m_session;
};
