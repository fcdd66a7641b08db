#pragma once

#include <QObject>
#include <QStringList>

// Programs that the system's service manager (systemd) runs: as root for the machine, under the user "nevaro"; otherwise for
// the session of whoever calls. They start on demand, until an operator enables them.
namespace platform {

struct ServiceDescription
{
    // The name, such as "Corvane Nevaro Watchdog", and the absolute path of the program.
    QString name;
    QString program;

    // On which it listens. The machine then gives them to no program that only connects to others and takes any port: the service
    // could not open its own until that one ends.
    QList<quint16> ports = {};
};

// For the machine this also makes the user, its group and the machine folder. An existing service is brought up to date, and runs
// on.
[[nodiscard]] bool installService(const ServiceDescription &service, QString &error);
[[nodiscard]] bool removeService(const QString &name, QString &error);
[[nodiscard]] bool startService(const QString &name, const QStringList &arguments, QString &error);

// True when the service manager has started this program. The programs that it starts do not inherit that.
[[nodiscard]] bool startedAsService();

// Sends a state such as "READY=1" or "STOPPING=1".
void notifyServiceManager(const char *state);

// Somebody asks this program to end: the service manager, a log-off, Ctrl+C. One object for a program.
class ShutdownSignals : public QObject
{
    Q_OBJECT
public:
    ShutdownSignals();

    // True once a signal has arrived; for loops that process no events.
    [[nodiscard]] static bool wasRequested();

signals:
    void requested();
};

} // namespace platform
