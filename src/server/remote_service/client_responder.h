#pragma once

#include "env/ports.h"

#include <QUdpSocket>

#include <chrono>
#include <deque>
#include <string>

class OstrelSettings;

namespace ClientServerLib09 {

// Tells clients who ask by UDP where the service for remote clients listens. It works in the event loop of the thread that
// created it. Several servers on one machine share the port, and each gets every broadcast.
class ClientResponder
{
public:
    explicit ClientResponder(const OstrelSettings &settings);

    // A port that is taken is a warning in the log, and is opened as soon as it is free.
    void start(quint16 port = ZECore::ports::discovery);

private:
    bool open(quint16 port);
    void processPendingDatagrams();
    void answerRequests(const QByteArray &datagram, const QHostAddress &sender);
    bool mayAnswer(const QHostAddress &sender);
    void sendReply(const QHostAddress &address, quint16 port) const;

    const OstrelSettings &m_settings;
    QUdpSocket m_socket;

    struct Answer
    {
        std::chrono::steady_clock::time_point time;
        std::string network;
    };

    // Those of the last second.
    std::deque<Answer> m_recentAnswers;
};

} // namespace ClientServerLib09
