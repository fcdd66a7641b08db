#pragma once

#include <QProcess>

// Runs a Python script that serves on loopback, prints its port, and ends with its input. real_server.py starts real servers; the
// stand-ins in ftp/ and mail/ misbehave in ways that those cannot be made to.
class TestServer
{
public:
    // The script's path is relative to tests/corekit.
    TestServer(const QString &script, const QStringList &arguments);

    ~TestServer();

    quint16 port = 0;

private:
    QProcess m_process;
};

class RealServer : public TestServer
{
public:
    // real_server.py lists the kinds and their options. The folder is created.
    RealServer(const QString &kind, const QString &folder, const QStringList &options = {});
};
