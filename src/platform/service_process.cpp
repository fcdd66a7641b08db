#include "platform/service.h"

#include <QSocketNotifier>

#include <atomic>
#include <csignal>
#include <cstddef>
#include <cstring>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace platform {

namespace {

// Taken out of the environment, which the programs that we start inherit.
const QByteArray &notifySocket()
{
    static const QByteArray socket = [] {
        const QByteArray name = qgetenv("NOTIFY_SOCKET");
        qunsetenv("NOTIFY_SOCKET");
        return name;
    }();
    return socket;
}

std::atomic<bool> shutdownRequested = false;
int shutdownEvent = -1;

void onShutdownSignal(int)
{
    shutdownRequested = true;
    const std::uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = ::write(shutdownEvent, &one, sizeof one);
}

} // namespace

bool startedAsService()
{
    return !notifySocket().isEmpty();
}

void notifyServiceManager(const char *state)
{
    sockaddr_un address{AF_UNIX, {}};
    const QByteArray &name = notifySocket();
    if (name.isEmpty() || name.size() >= int(sizeof address.sun_path))
        return;
    std::memcpy(address.sun_path, name.constData(), size_t(name.size()));
    // The name is in the abstract socket namespace.
    if (name.startsWith('@'))
        address.sun_path[0] = 0;
    const auto size = socklen_t(offsetof(sockaddr_un, sun_path) + size_t(name.size()));
    const int channel = ::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ::sendto(channel, state, std::strlen(state), MSG_NOSIGNAL, reinterpret_cast<const sockaddr *>(&address), size);
    ::close(channel);
}

ShutdownSignals::ShutdownSignals()
{
    shutdownEvent = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    auto *notifier = new QSocketNotifier(shutdownEvent, QSocketNotifier::Read, this);
    connect(notifier, &QSocketNotifier::activated, this, [this] {
        std::uint64_t count = 0;
        if (::read(shutdownEvent, &count, sizeof count) == sizeof count)
            emit requested();
    });
    for (const int number : {SIGTERM, SIGINT, SIGHUP}) {
        struct sigaction former;
        struct sigaction action{};
        action.sa_handler = onShutdownSignal;
        action.sa_flags = SA_RESTART;
        // A signal that is ignored, as under nohup, stays ignored.
        if (::sigaction(number, nullptr, &former) == 0 && former.sa_handler != SIG_IGN)
            ::sigaction(number, &action, nullptr);
    }
}

bool ShutdownSignals::wasRequested()
{
    return shutdownRequested;
}

} // namespace platform
