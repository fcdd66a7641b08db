#pragma once

#include <QMap>
#include <QProcess>
#include <QString>
#include <QTemporaryDir>

// A server of its own in an installation of its own. It can be killed and started again.
class ServerProcess
{
public:
    // Quick: files need to rest for a second only, and folders are scanned each second.
    enum class Pace { Quick, AsInstalled };

    explicit ServerProcess(Pace = Pace::Quick, const QMap<QString, QString> &preferences = {});
    ~ServerProcess();

    QString root() const { return copy_.isEmpty() ? root_.path() : copy_; }

    // The folder of "flows", "tickets" and so on.
    QString dataFolder(const QString &name) const;

    // These flows run after the next start.
    void reactivate(const QString &flowIds);

    // Kills the server. From now on a copy, made while it ran, is the installation.
    void goOnIn(const QString &folder);

    void setTimeZone(const QString &zone) { timeZone_ = zone; }

    // The server then knows no more about other users' files than an ordinary user would, even when root starts it.
    void withholdLeaseCapability();

    // Closed files and folders are then closed to the server, even when root starts it.
    void obeyFilePermissions();

    bool start();

    // As a power cut would.
    void kill();

    void askToStop() { process_.terminate(); }

    // As a person would. False when it took more than ten seconds.
    bool stop();

    int designerPort() const { return designerPort_; }
    int clientPort() const { return clientPort_; }
    qint64 processId() const { return process_.processId(); }

    // Whether the designer's port is open.
    bool answers() const;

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
