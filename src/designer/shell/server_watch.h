#pragma once

#include "designer/connection/request_collector.h"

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
    void pause(); // while we stop or restart the server ourselves
    bool isConnected() const { return m_state != Lost; }

signals:
    void connectedChanged(bool connected);
    void answersAgain(); // after any silence: it may be another server now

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
    QDateTime m_lostAt; // the first question without an answer
    QPointer<QMessageBox> m_notice;
    bool m_isAsking = false;
};

} // namespace Pictora
