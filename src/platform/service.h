#pragma once

#include <QObject>
#include <QStringList>

// Programs that the system's service manager (systemd) runs: as root for the machine, under the user "nevaro"; otherwise for
// the session of whoever calls. They start on demand, not with the machine.
namespace platform {

struct ServiceDescription
{
    QString name, program; // "Corvane Nevaro Watchdog" and its absolute path
};

[[nodiscard]] bool installService(const ServiceDescription &service, QString &error);
[[nodiscard]] bool removeService(const QString &name, QString &error);
[[nodiscard]] bool startService(const QString &name, const QStringList &arguments, QString &error);

[[nodiscard]] bool startedAsService();        // this program; what it starts later does not take itself for a service
void notifyServiceManager(const char *state); // "READY=1", "STOPPING=1"

// Somebody asks this program to end: the service manager, a log-off, Ctrl+C. One object for a program.
class ShutdownSignals : public QObject
{
    Q_OBJECT
public:
    ShutdownSignals();
    [[nodiscard]] static bool wasRequested(); // for loops without events

signals:
    void requested();
};

} // namespace platform
