#pragma once

#include "foundation/settings/pref_module.h"
#include "watchdog/process_monitor.h"

// A program to be watched: how to start it, and whether it is restarted.
struct KRDWatchedProcess
{
    QString name;
    QString key;
    QString path;
    QStringList arguments;
    bool optional = false;
    bool watched = true;
    int priority = 0;
};

// The settings of the watchdog, "CustomSettings.prefs". The file may be missing, damaged or read-only: then the defaults hold and
// nothing is kept. Main thread.
class KRDPreferences
{
public:
    KRDPreferences();

    // Returns "Corvane Nevaro Watchdog".
    [[nodiscard]] static QString serviceName();

    // The path of a file in the watchdog's own folder; empty when that folder cannot be made.
    [[nodiscard]] static QString filePath(const QString &name);

    [[nodiscard]] KRDProcessMonitor::Rules rules() const;
    [[nodiscard]] std::chrono::seconds soapTimeout() const;

    // The server, or nothing when the settings turn it off.
    [[nodiscard]] QList<KRDWatchedProcess> getWatchedProcesses();

    // Read anew at each call, since it may change while the watchdog runs.
    [[nodiscard]] static quint16 getWatchdogPort();

private:
    static GPrefModule load(const QString &path);
    static void save(GPrefModule &module);
    QString setting(const char *section, const QString &key, const char *first);

    GPrefModule m_settings;
};
