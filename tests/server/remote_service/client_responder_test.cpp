/*
 * Drives a discovery responder over real UDP sockets on the loopback addresses. Each test finds a
 * free port, starts a responder there and looks either at the datagrams that clients receive or at
 * whether a second socket can still take the port. The responder holds its port while the object
 * lives, so the checks stand in the same scope.
 */
#include "server/remote_service/client_responder.h"

#include "server/settings/ostrel_settings.h"
#include "support/refused_calls.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QNetworkDatagram>

#include <thread>

// Port 0 lets the system choose. The socket closes on return, so that the responder can bind the
// same number afterwards.
static quint16 freeUdpPort()
{
    QUdpSocket socket;
    socket.bind(QHostAddress::LocalHost, 0);
    return socket.localPort();
}

TEST(ClientResponder, AnswersEachPortOnceAndOnlySoManyASecond)
{
    QUdpSocket sender;
    const quint16 port = freeUdpPort();
    const OstrelSettings settings;
    ClientServerLib09::ClientResponder responder(settings);
    responder.start(port);

    std::vector<QUdpSocket> clients(30);
    QByteArray requests;
    for (QUdpSocket &client : clients) {
        ASSERT_TRUE(client.bind(QHostAddress::LocalHost, 0));
        // Each port stands in the list twice, so a second answer to clients[0] would show below.
        requests += ("<DiscoverRequest PortNumber='" + QByteArray::number(client.localPort()) + "'/>").repeated(2);
    }
    for (const QByteArray &datagram : QByteArrayList{"no XML", "<clientrequestlist>" + requests + "</clientrequestlist>",
                                                     "<ClientRequestList>" + requests + "</ClientRequestList>"})
        sender.writeDatagram(datagram, QHostAddress::LocalHost, port);

    // Answers are expected in the order of the list: once the fifth client has one, the first has
    // too, and the sixth must go without.
    ASSERT_TRUE(waitFor([&] { return clients[4].hasPendingDatagrams(); }));
    EXPECT_TRUE(clients[0].receiveDatagram().data().contains(R"(ServerAddress="127.0.0.1" PortNumber="51004")"));
    EXPECT_FALSE(clients[0].hasPendingDatagrams());
    EXPECT_FALSE(clients[5].hasPendingDatagrams());
}

TEST(ClientResponder, HoldsAndAnswersItsPortWithBothKindsOfAddresses)
{
    const quint16 port = freeUdpPort();
    const OstrelSettings settings;
    ClientServerLib09::ClientResponder responder(settings);
    responder.start(port);
    for (const QHostAddress address : {QHostAddress::LocalHost, QHostAddress::LocalHostIPv6}) {
        QUdpSocket client;
        // An exclusive bind fails while the responder holds the port for this address.
        EXPECT_FALSE(client.bind(address, port, QUdpSocket::DontShareAddress)) << "Somebody else could answer there";
        ASSERT_TRUE(client.bind(address, 0));
        const QByteArray request = "<DiscoverRequest PortNumber='" + QByteArray::number(client.localPort()) + "'/>";
        client.writeDatagram("<ClientRequestList>" + request + "</ClientRequestList>", address, port);
        ASSERT_TRUE(waitFor([&] { return client.hasPendingDatagrams(); }));
        EXPECT_TRUE(client.receiveDatagram().data().contains("ServerAddress=\"" + address.toString().toUtf8() + '"'));
    }
}

TEST(ClientResponder, HoldsItsPortWhereTheSystemHasNoIpv6)
{
    const quint16 port = freeUdpPort();
    const OstrelSettings settings;
    // The refusal is set in a thread of its own, before the responder is made there, and that
    // thread ends with the test.
    std::thread([&] {
        refuseIpv6();
        ClientServerLib09::ClientResponder responder(settings);
        responder.start(port);
        EXPECT_FALSE(QUdpSocket().bind(QHostAddress::LocalHost, port, QUdpSocket::DontShareAddress));
    }).join();
}
