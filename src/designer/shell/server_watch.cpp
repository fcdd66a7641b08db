/*
 * Asks the server for its status once a second and keeps a state from the answers: connected,
 * waiting, or lost after ten seconds without a good one. look() passes a result to answered() or
 * silent(), which change m_state, send the signals and remove or open the notice. The timer is
 * also the switch: an answer that arrives while it is stopped is dropped.
 */
#include "designer/shell/server_watch.h"

#include "designer/shell/server_stop.h"
#include "designer/widgets/dialogs.h"
#include "env/env_manager.h"
#include "env/xml_values.h"

#include <QMessageBox>
#include <QPushButton>
#include <QTimer>

using namespace Qt::StringLiterals;
using ZECore::EnvManager;

namespace Pictora {

namespace {

constexpr int pollPause = 1000;
constexpr int noticePause = 3000;
constexpr int patienceInSeconds = 10;

QString timeText(const QDateTime &time)
{
    return time.toString(u"yyyy-MM-dd hh:mm:ss"_s);
}

} // namespace

ServerWatch::ServerWatch(OstrelConnection &connection, RequestCollector &requests)
    : m_connection(connection), m_requests(requests), m_timer(new QTimer(this))
{
    m_timer->setInterval(pollPause);
    connect(m_timer, &QTimer::timeout, this, &ServerWatch::look);
}

ServerWatch::~ServerWatch()
{
    delete m_notice;
}

void ServerWatch::start()
{
    m_timer->start();
}

void ServerWatch::pause()
{
    m_timer->stop();
}

QFuture<void> ServerWatch::look()
{
    // An answer may take longer than a tick, and this keeps a second request from going out
    // meanwhile.
    if (m_isAsking)
        co_return;
    m_isAsking = true;
    // Taken before the wait, so a loss counts from the question and not from the moment when it
    // failed.
    const QDateTime asked = QDateTime::currentDateTime();
    const auto status = co_await m_connection.getServerStatus();
    m_isAsking = false;
    if (!m_timer->isActive())
        co_return;
    // Any other status counts as silence, just like no answer.
    if (status == ZECore::XMLValues::SERVERRUNNING)
        answered();
    else
        silent(asked);
}

void ServerWatch::answered()
{
    // The state changes before the signals go out, so their receivers already find the new one.
    const State before = std::exchange(m_state, Connected);
    const ProcessRef server = serverProcess();
    // At the first answer no process is stored, so value_or() compares the server with itself and
    // finds no change. Later a different process reveals a restart, even one that no poll noticed.
    const bool isAnother = std::exchange(m_server, server).value_or(server) != server;
    if (before != Connected || isAnother)
        emit answersAgain();
    // A short gap that did not reach Lost sent no connectedChanged(false), so it needs no
    // counterpart, log message or notice to remove.
    if (before != Lost)
        return;
    delete m_notice;
    m_requests.saveMessage(u"Designer lost connection to Server at %1"_s, {timeText(m_lostAt)});
    m_requests.saveMessage(u"Designer restored connection to Server at %1"_s, {timeText(QDateTime::currentDateTime())});
    emit connectedChanged(true);
}

void ServerWatch::silent(const QDateTime &since)
{
    if (m_state == Connected) {
        m_state = Waiting;
        m_lostAt = since;
    }
    // If the first failed poll was asked at second 0, nothing happens at second 9, and from second
    // 10 on the connection is lost. Once the state is Lost this returns as well, so the loss is
    // announced once.
    if (m_state != Waiting || m_lostAt.secsTo(QDateTime::currentDateTime()) < patienceInSeconds)
        return;
    m_state = Lost;
    m_connection.abort();
    showNotice();
    emit connectedChanged(false);
}

void ServerWatch::showNotice()
{
    // The delayed call below needs this: by then the connection may be back, or a notice may be
    // open already.
    if (m_state != Lost || m_notice)
        return;
    const QString product = EnvManager::displayName();
    const QString lost = tr("%1 has lost connection to %2.\nIt is likely that jobs are no longer being processed.\n\n"
                            "Restart %3 manually or wait until the watchdog\nstarts %2 automatically")
                             .arg(EnvManager::displayDesignerName(), EnvManager::displayServerName(), product);
    m_notice = GuiLib::messageBox(QMessageBox::Warning, tr("%1 notification").arg(product), lost);
    m_notice->setObjectName(u"connectionLost"_s);
    const QPushButton *again = m_notice->addButton(tr("Try again"), QMessageBox::AcceptRole);
    // After Close, the notice stays away until the connection is lost again.
    m_notice->setEscapeButton(m_notice->addButton(tr("Close"), QMessageBox::RejectRole));
    // Sends no request itself. The polling goes on meanwhile, and the notice returns after three
    // seconds if the state is still Lost.
    connect(again, &QPushButton::clicked, this, [this] { QTimer::singleShot(noticePause, this, &ServerWatch::showNotice); });
    // open() does not block, so answered() can remove the notice as soon as the server is back.
    m_notice->open();
}

} // namespace Pictora
