#include "server/remote_service/client_responder.h"

#include "server/settings/ostrel_settings.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QNetworkDatagram>

TEST(ClientResponder, AnswersEachPortOnceAndOnlySoManyASecond)
{
    QUdpSocket sender;
    ASSERT_TRUE(sender.bind(QHostAddress::LocalHost, 0));
    const quint16 port = sender.localPort();
    sender.close();
    const OstrelSettings settings;
    ClientServerLib09::ClientResponder responder(settings);
    responder.start(port);

    std::vector<QUdpSocket> clients(30);
    QByteArray requests;
    for (QUdpSocket &client : clients) {
        ASSERT_TRUE(client.bind(QHostAddress::LocalHost, 0));
        requests += ("<DiscoverRequest PortNumber='" + QByteArray::number(client.localPort()) + "'/>").repeated(2);
    }
    for (const QByteArray &datagram : QByteArrayList{"no XML", "<clientrequestlist>" + requests + "</clientrequestlist>",
                                                     "<ClientRequestList>" + requests + "</ClientRequestList>"})
        sender.writeDatagram(datagram, QHostAddress::LocalHost, port);

    ASSERT_TRUE(waitFor([&] { return clients[4].hasPendingDatagrams(); }));
    EXPECT_TRUE(clients[0].receiveDatagram().data().contains(R"(ServerAddress="127.0.0.1" PortNumber="51004")"));
    EXPECT_FALSE(clients[0].hasPendingDatagrams());
    EXPECT_FALSE(clients[5].hasPendingDatagrams());
}
