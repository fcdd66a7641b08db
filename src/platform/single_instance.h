#pragma once

#include "platform/paths.h"
#include "platform/process.h"

#include <QObject>
#include <QStringList>

#include <memory>
#include <mutex>

class QLocalSocket;
class QThread;

namespace platform {

// One process per id and folder. The constructor tries at once to become the one; the system holds the lock and gives it back
// when the process ends, however it ends, so two starts cannot both win and a crash leaves nothing behind. The one takes texts
// from later starts in a thread of its own: also while it still starts up, or its event loop is busy.
class SingleInstance : public QObject
{
    Q_OBJECT
public:
    explicit SingleInstance(const QString &id, const QString &lockFolder = runtimeFolder());
    ~SingleInstance() override;

    [[nodiscard]] static ProcessRef owner(const QString &id, const QString &lockFolder = runtimeFolder()); // pid -1: nobody
    [[nodiscard]] bool isRunning() const;                               // another process is the one
    [[nodiscard]] bool sendMessage(const QString &text, int timeoutMs); // true when the other process has taken the text
    void startDelivery(); // from now on messageReceived; what came before arrives first

signals:
    void messageReceived(const QString &text); // in the thread of this object

private:
    void listen();
    void takeText(QLocalSocket &socket);
    void deliver();

    const QString m_socketPath;
    int m_lock = -1;
    bool m_running = false;
    std::unique_ptr<QThread> m_thread;
    std::mutex m_mutex; // guards the two below
    QStringList m_waiting;
    bool m_delivering = false;
};

} // namespace platform
