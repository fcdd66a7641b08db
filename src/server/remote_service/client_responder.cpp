#include "server/remote_service/client_responder.h"

#include "corekit/log/log_interface.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "server/settings/ostrel_settings.h"
#include "services/service_port.h"

#include <QNetworkDatagram>
#include <QSet>
#include <QTimer>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace ClientServerLib09 {

// The sender of a datagram can be forged, so without a limit we could be made to flood somebody else.
constexpr size_t answersPerSecond = 20;

// Whoever asks without a pause leaves the others their answers.
constexpr auto answersForOneSender = 5;

// A longer datagram is cut off, and so is not well-formed.
constexpr qint64 longestRequest = 4096;

// Under a flood the event loop must still get to the signal that ends the server.
constexpr int datagramsPerTurn = 100;

ClientResponder::ClientResponder(const OstrelSettings &settings) : m_settings(settings)
{
    QObject::connect(&m_socket, &QUdpSocket::readyRead, [this] { processPendingDatagrams(); });
}

// Servers of one user share the port, and each gets every broadcast. Another account of the machine can't take it: it would
// answer in our place. Qt can't bind a socket like this.
template<typename Address>
static int bindShared(const Address &address)
{
    const auto *place = reinterpret_cast<const sockaddr *>(&address);
    const int socket = ::socket(place->sa_family, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (socket < 0)
        return -1;
    const int yes = 1;
    const int no = 0;
    ::setsockopt(socket, IPPROTO_IPV6, IPV6_V6ONLY, &no, sizeof no);
    if (::setsockopt(socket, SOL_SOCKET, SO_REUSEPORT, &yes, sizeof yes) == 0 && ::bind(socket, place, sizeof address) == 0)
        return socket;
    ::close(socket);
    return -1;
}

// With IPv4 and IPv6 addresses, or another account could take the port with the others. A system may have no IPv6.
static int bindSharedPort(quint16 port)
{
    sockaddr_in6 all{};
    all.sin6_family = AF_INET6;
    all.sin6_port = htons(port);
    const int socket = bindShared(all);
    if (socket >= 0 || errno != EAFNOSUPPORT)
        return socket;
    return bindShared(sockaddr_in{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {INADDR_ANY}, .sin_zero = {}});
}

// A socket for both kinds gives IPv4 addresses as IPv6 ones.
static QHostAddress plainAddress(const QHostAddress &address)
{
    bool isIpv4 = false;
    const QHostAddress ipv4(address.toIPv4Address(&isIpv4));
    return isIpv4 ? ipv4 : address;
}

void ClientResponder::start(quint16 port)
{
    if (!open(port))
        Logging::instance().log(LogType::Warning, u"UDP port %1 can't be opened, so clients can't discover this server"_s,
                                QString::number(port));
}

bool ClientResponder::open(quint16 port)
{
    constexpr auto pauseAfterFailure = std::chrono::seconds(10);
    const int socket = bindSharedPort(port);
    if (socket >= 0 && m_socket.setSocketDescriptor(socket, QUdpSocket::BoundState))
        return true;
    QTimer::singleShot(pauseAfterFailure, &m_socket, [this, port] { open(port); });
    return false;
}

void ClientResponder::processPendingDatagrams()
{
    for (int i = 0; i < datagramsPerTurn && m_socket.hasPendingDatagrams(); ++i) {
        const QNetworkDatagram datagram = m_socket.receiveDatagram(longestRequest);
        answerRequests(datagram.data(), plainAddress(datagram.senderAddress()));
    }
}

void ClientResponder::answerRequests(const QByteArray &datagram, const QHostAddress &sender)
{
    const std::optional<XmlNode> list = XmlNode::parse(datagram);
    if (!list || list->name != XMLKey::DK_CLIENTREQUESTLIST || sender.isNull())
        return;
    QSet<quint16> answered;
    for (const XmlNode &request : list->children) {
        const quint16 port = request.attribute(XMLKey::PORTNUMBER).toUShort();
        if (request.name != XMLKey::DK_DISCOVERREQUEST || port == 0 || answered.contains(port) || !mayAnswer(sender))
            continue;
        answered.insert(port);
        sendReply(sender, port);
    }
}

bool ClientResponder::mayAnswer(const QHostAddress &sender)
{
    const std::string network = networkOf(sender.toString().toStdString());
    const auto now = std::chrono::steady_clock::now();
    while (!m_recentAnswers.empty() && now - m_recentAnswers.front().time >= std::chrono::seconds(1))
        m_recentAnswers.pop_front();
    if (m_recentAnswers.size() >= answersPerSecond ||
        std::ranges::count(m_recentAnswers, network, &Answer::network) >= answersForOneSender)
        return false;
    m_recentAnswers.push_back({now, network});
    return true;
}

// Connecting a UDP socket sends nothing and returns at once. It makes the system choose our address that faces the client.
void ClientResponder::sendReply(const QHostAddress &address, quint16 port) const
{
    QUdpSocket socket;
    socket.connectToHost(address, port);
    if (socket.state() != QAbstractSocket::ConnectedState)
        return;
    const auto settings = m_settings.values();
    XmlNode list{.name = XMLKey::DK_SERVERREPLYLIST};
    list.add(XMLKey::DK_SERVERREPLY)
        .setAttribute(XMLKey::DK_SERVERADDRESS, socket.localAddress().toString())
        .setAttribute(XMLKey::PORTNUMBER, QString::number(settings->clientPort))
        .setAttribute(XMLKey::DK_SERVERNAME, settings->serverName)
        .setAttribute(XMLKey::DK_ISUSESSL, settings->secureCommunication ? XMLValues::VAL_TRUE : XMLValues::VAL_FALSE);
    socket.write(list.toXml());
}

} // namespace ClientServerLib09
