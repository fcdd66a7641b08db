/*
 * Starts the server script as a child process and learns its port from the first line it prints;
 * the destructor closes the script's input and kills it if it has not ended after ten seconds.
 */
#include "corekit/test_server.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>

// Called in the initializer list, so the folder exists before the base class starts the script.
static QString createdFolder(const QString &folder)
{
    EXPECT_TRUE(QDir().mkpath(folder));
    return folder;
}

TestServer::TestServer(const QString &script, const QStringList &arguments)
{
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("TEST_SERVERS", QDir::cleanPath(QCoreApplication::applicationDirPath() + "/../test-servers"));
    m_process.setProcessEnvironment(environment);
    m_process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    m_process.start("/usr/bin/python3", QStringList{QStringLiteral(TEST_FOLDER "/") + script} + arguments);
    // Waits for a whole line, not just some bytes. If the script exits without printing, the line
    // is empty, the port becomes 0 and the expectation fails.
    while (!m_process.canReadLine() && m_process.waitForReadyRead(60'000)) {
    }
    port = m_process.readLine().trimmed().toUShort();
    EXPECT_GT(port, 0) << qPrintable(script + ' ' + arguments.join(' '));
}

TestServer::~TestServer()
{
    m_process.closeWriteChannel();
    if (!m_process.waitForFinished(10'000))
        m_process.kill();
    m_process.waitForFinished();
}

RealServer::RealServer(const QString &kind, const QString &folder, const QStringList &options)
    : TestServer("real_server.py", QStringList{kind, createdFolder(folder)} + options)
{
}
