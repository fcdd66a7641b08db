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

    // The process that holds the lock; its pid is -1 when there is none.
    [[nodiscard]] static ProcessRef owner(const QString &id, const QString &lockFolder = runtimeFolder());

    // The process that took the lock last. It may have ended, and the system may hide it from us.
    [[nodiscard]] static ProcessRef lastOwner(const QString &id, const QString &lockFolder = runtimeFolder());

    // True when another process holds the lock.
    [[nodiscard]] bool isRunning() const;

    // Returns true when the other process has received the text.
    [[nodiscard]] bool sendMessage(const QString &text, int timeoutMs);

    // Starts emitting messageReceived, first for the texts that have arrived already.
    void startDelivery();

signals:
    // Emitted in the thread of this object.
    void messageReceived(const QString &text);

private:
    void listen();
    void takeText(QLocalSocket &socket);
    void deliver();

    const QString m_socketPath;
    int m_lock = -1;
    bool m_running = false;
    std::unique_ptr<QThread> m_thread;

    // Guards m_waiting and m_delivering.
    std::mutex m_mutex;

    QStringList m_waiting;
    bool m_delivering = false;
};

} // namespace platform
