#include "corekit/test_server.h"

#include <gtest/gtest.h>

TestServer::TestServer(const QString &script, const QStringList &arguments)
{
    const QString path = QStringLiteral(TEST_FOLDER "/") + script;
    process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    process.start("python3", QStringList{path} + arguments);
    process.waitForReadyRead(20000);
    port = process.readLine().trimmed().toUShort();
    EXPECT_GT(port, 0) << "python3 " << path.toStdString();
}

TestServer::~TestServer()
{
    process.closeWriteChannel();
    if (!process.waitForFinished(5000))
        process.kill();
    process.waitForFinished(1000);
}
