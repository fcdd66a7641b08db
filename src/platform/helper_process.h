#pragma once

#include <QByteArray>
#include <QString>

#include <chrono>
#include <memory>
#include <optional>

// Helper programs do work that may crash, hang or take all memory, so that it cannot harm the program that asked for it. Owner
// and helper exchange whole messages. No event loop is needed, and an object may pass from thread to thread.
namespace platform {

// One end of the connection between an owner and its helper.
class MessageChannel
{
public:
    // Takes over the socket.
    explicit MessageChannel(int socket) : m_socket(socket) {}
    ~MessageChannel();
    Q_DISABLE_COPY(MessageChannel)

    // False when the other side has gone.
    bool send(const QByteArray &message);

    // True as soon as receive would not have to wait: a message is arriving, or the other side has gone.
    [[nodiscard]] bool waitForMessage(std::chrono::milliseconds timeout);

    // Waits for the next message. Returns nothing when the other side has gone.
    [[nodiscard]] std::optional<QByteArray> receive();

private:
    const int m_socket;
};

// A running helper, as its owner sees it. It is killed when this object is destroyed.
class HelperProcess
{
public:
    enum class End { Crashed, OutOfMemory, Killed };

    // Null when the program cannot be started.
    [[nodiscard]] static std::unique_ptr<HelperProcess> start(const QString &program);

    ~HelperProcess();
    Q_DISABLE_COPY(HelperProcess)

    MessageChannel &channel() { return m_channel; }

    // Makes the helper run its interrupt handler before it reads another message.
    void interrupt();

    // Kills the helper unless it has ended already, and tells how it ended.
    End finish();

private:
    HelperProcess(int pid, int socket) : m_pid(pid), m_channel(socket) {}

    const int m_pid;
    MessageChannel m_channel;
    std::optional<End> m_end;
};

// How often this thread has got no answer from a script or program, which was killed, took too long, or could not be started for
// lack of means, or from a share. When the number grows while something is decided, the decision may lack an answer.
[[nodiscard]] int lostAnswers();
void countLostAnswer();

// The first call of a helper program; it returns the connection to the owner. From then on the program ends by itself when the
// owner has gone or its resident memory exceeds the limit, and a crash leaves no core file. The interrupt handler runs as a
// signal handler on the calling thread.
[[nodiscard]] std::unique_ptr<MessageChannel> becomeHelper(void (*onInterrupt)(), qint64 memoryLimit);

// The resident memory of this process, in bytes.
[[nodiscard]] qint64 residentMemory();

} // namespace platform
