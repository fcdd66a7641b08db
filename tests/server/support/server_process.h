#pragma once

#include <QMap>
#include <QProcess>
#include <QString>
#include <QTemporaryDir>

// A server of its own in an installation of its own. It can be killed and started again.
class ServerProcess
{
public:
    enum class Pace { Quick, AsInstalled }; // Quick: files need to rest for a second only, and folders are scanned each second
    explicit ServerProcess(Pace = Pace::Quick, const QMap<QString, QString> &preferences = {});
    ~ServerProcess();
    QString root() const { return copy_.isEmpty() ? root_.path() : copy_; }
    QString dataFolder(const QString &name) const; // "flows", "tickets" ...
    void reactivate(const QString &flowIds);       // these flows run after the next start
    void goOnIn(const QString &folder);            // kills the server; from now on a copy, made while it ran, is the installation
    void setTimeZone(const QString &zone) { timeZone_ = zone; }

    // The server then knows no more about other users' files than an ordinary user would, even when root starts it.
    void withholdLeaseCapability();

    // Closed files and folders are then closed to the server, even when root starts it.
    void obeyFilePermissions();

    bool start();
    void kill(); // as a power cut would
    void askToStop() { process_.terminate(); }
    bool stop(); // as a person would; false: it took more than ten seconds
    int designerPort() const { return designerPort_; }
    int clientPort() const { return clientPort_; }
    qint64 processId() const { return process_.processId(); }
    bool answers() const; // the designer's port is open
    bool logHolds(const QByteArray &text) const;
    double processorSeconds() const;
    bool isRunning() const { return process_.state() == QProcess::Running; }

private:
    QTemporaryDir root_;
    QString copy_;
    QString timeZone_;
    QProcess process_;
    int designerPort_ = 0;
    int clientPort_ = 0;
};
