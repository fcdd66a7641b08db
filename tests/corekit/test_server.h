#pragma once

#include <QProcess>

// A server of the tests, written in Python: prints its port, ends with its input.
class TestServer
{
public:
    TestServer(const QString &script, const QStringList &arguments); // script: below tests/corekit
    ~TestServer();

    quint16 port = 0;

private:
    QProcess process;
};
