/*
 * Checks that isOurPeer tells by a connected socket whether the program at its other end runs for
 * our user. The test holds both ends of a local connection first, then closes one of them, and as
 * root also lets a program of another user connect.
 */
#include "platform/local_peer.h"

#include "platform/process.h"

#include <gtest/gtest.h>

#include <QTcpServer>
#include <QTcpSocket>

#include <unistd.h>

TEST(LocalPeer, OnlyProgramsThatRunForUsCount)
{
    QTcpServer server;
    ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
    QTcpSocket client;
    client.connectToHost(QHostAddress::LocalHost, server.serverPort());
    ASSERT_TRUE(client.waitForConnected() && server.waitForNewConnection(5000));
    const std::unique_ptr<QTcpSocket> connection(server.nextPendingConnection());
    EXPECT_TRUE(platform::isOurPeer(int(connection->socketDescriptor())));
    client.abort();
    // Once the client is gone, no program can be found at the other end, and that counts as a
    // stranger.
    EXPECT_FALSE(platform::isOurPeer(int(connection->socketDescriptor())));

    // Only root can start a program as another user.
    if (::geteuid() != 0)
        return;
    constexpr uid_t nobody = 65534;
    QProcess stranger;
    // Runs in the child before bash is executed, so the connection is another user's from the
    // start.
    stranger.setChildProcessModifier([] { [[maybe_unused]] const int done = ::setuid(nobody); });
    stranger.start("bash", {"-c", QString("exec 3<>/dev/tcp/127.0.0.1/%1; sleep 60").arg(server.serverPort())});
    ASSERT_TRUE(server.waitForNewConnection(5000));
    const std::unique_ptr<QTcpSocket> other(server.nextPendingConnection());
    EXPECT_FALSE(platform::isOurPeer(int(other->socketDescriptor())));
    stranger.kill();
    stranger.waitForFinished();
}
