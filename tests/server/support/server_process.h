#pragma once

#include <QMap>
#include <QProcess>
#include <QString>
#include <QTemporaryDir>

// A server of its own in an installation of its own. It can be killed and started again.
class ServerProcess
{
public:
    // Quick: unless the preferences say otherwise, files need to rest for a second only, and folders are scanned each second.
    enum class Pace { Quick, AsInstalled };

    explicit ServerProcess(Pace = Pace::Quick, QMap<QString, QString> preferences = {});
    ~ServerProcess();

    QString root() const { return m_copy.isEmpty() ? m_root.path() : m_copy; }

    // The folder of "flows", "tickets" and so on.
    QString dataFolder(const QString &name) const;

    // These flows run after the next start.
    void reactivate(const QString &flowIds);

    // Kills the server. From now on a copy, made while it ran, is the installation.
    void goOnIn(const QString &folder);

    void setTimeZone(const QString &zone) { m_timeZone = zone; }

    // The server then knows no more about other users' files than an ordinary user would, even when root starts it.
    void withholdLeaseCapability();

    // Closed files and folders are then closed to the server, even when root starts it.
    void obeyFilePermissions();

    bool start();

    // As a power cut would.
    void kill();

    void askToStop() { m_process.terminate(); }

    // As a person would. False when it took more than ten seconds.
    bool stop();

    int designerPort() const { return m_designerPort; }
    int clientPort() const { return m_clientPort; }
    qint64 processId() const { return m_process.processId(); }

    // Whether the designer's port is open.
    bool answers() const;

    bool logHolds(const QByteArray &text) const;
    double processorSeconds() const;
    bool isRunning() const { return m_process.state() == QProcess::Running; }

private:
    // For a test that fails on one machine in a thousand runs.
    void printLog() const;

    QTemporaryDir m_root;
    QString m_copy;
    QString m_timeZone;
    QProcess m_process;
    int m_designerPort = 0;
    int m_clientPort = 0;
};
