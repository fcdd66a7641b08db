#pragma once

#include "designer/connection/request_collector.h"
#include "platform/process.h"

#include <QDateTime>
#include <QPointer>

class QMessageBox;
class QTimer;

namespace Pictora {

// Asks once a second whether the server still runs. After ten seconds without an answer it counts as lost: a notice says so
// until it is back, and both times go into the server's log.
class ServerWatch : public QObject
{
    Q_OBJECT

public:
    ServerWatch(OstrelConnection &connection, RequestCollector &requests);
    ~ServerWatch() override;

    void start();

    // Stops asking while we stop or restart the server ourselves.
    void pause();

    bool isConnected() const { return m_state != Lost; }

signals:
    void connectedChanged(bool connected);

    // The server answers after a silence of any length, or another one answers in its place. A short restart leaves no silence.
    void answersAgain();

private:
    enum State { Connected, Waiting, Lost };

    QFuture<void> look();
    void answered();
    void silent(const QDateTime &since);
    void showNotice();

    OstrelConnection &m_connection;
    RequestCollector &m_requests;
    QTimer *m_timer;
    State m_state = Connected;

    // Who gave the latest answer.
    std::optional<ProcessRef> m_server;

    // When the first unanswered question was asked.
    QDateTime m_lostAt;

    QPointer<QMessageBox> m_notice;
    bool m_isAsking = false;
};

} // namespace Pictora
