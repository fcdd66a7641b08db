#pragma once

#include <QObject>
#include <QStringList>

namespace platform {

struct ServiceDescription
{
    QString name, program;
}; // "Corvane Nevaro Watchdog" and its absolute path
bool installService(const ServiceDescription &service, QString &error);
bool removeService(const QString &name, QString &error);
bool startService(const QString &name, const QStringList &arguments, QString &error);
bool startedAsService();                      // NOTIFY_SOCKET was set; programs started later do not inherit it
void notifyServiceManager(const char *state); // "READY=1", "STOPPING=1": one datagram, no library
class ShutdownSignals : public QObject        // TERM, INT, HUP
{
    Q_OBJECT
public:
    ShutdownSignals();
    static bool wasRequested(); // for loops without events
signals:
    void requested();
};

} // namespace platform
