#include "platform/helper_process.h"

#include <QDeadlineTimer>
#include <QFile>

#include <array>
#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <poll.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace platform {

namespace {

// A helper finds its socket in the place of its standard input.
constexpr int socketOfHelper = STDIN_FILENO;

constexpr int interruptSignal = SIGUSR1;
constexpr int exitAfterCrash = 70;
constexpr int exitWithoutMemory = 71;
constexpr int millisecondsBetweenMemoryChecks = 100;

// Calls send or recv until all bytes are through.
template<class Byte, class Transfer>
bool transferAll(Byte *data, qint64 size, Transfer transfer)
{
    while (size > 0) {
        const ssize_t done = transfer(data, size_t(size));
        if (done < 0 && errno == EINTR)
            continue;
        if (done <= 0)
            return false;
        data += done;
        size -= done;
    }
    return true;
}

// The helper gets a process group of its own, so that a Ctrl-C for its owner does not end it in the middle of its work.
pid_t spawnHelper(QByteArray path, int socket)
{
    sigset_t noSignals;
    sigemptyset(&noSignals);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setsigmask(&attributes, &noSignals);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGMASK);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, socket, socketOfHelper);
    posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);

    const std::array<char *, 2> arguments{path.data(), nullptr};
    pid_t pid = -1;
    const int error = ::posix_spawn(&pid, path.constData(), &actions, &attributes, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    posix_spawnattr_destroy(&attributes);
    return error == 0 ? pid : -1;
}

void handleSignal(int signal, void (*handler)(int))
{
    struct sigaction action = {};
    action.sa_handler = handler;
    action.sa_flags = SA_ONSTACK | SA_RESTART;
    ::sigaction(signal, &action, nullptr);
}

// The handler has a stack of its own, because the usual crash is a stack overflow.
void exitOnCrash()
{
    static std::array<char, 64 * 1024> memory;
    const stack_t stack{.ss_sp = memory.data(), .ss_flags = 0, .ss_size = memory.size()};
    ::sigaltstack(&stack, nullptr);
    for (const int signal : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT, SIGTRAP})
        handleSignal(signal, [](int) { ::_exit(exitAfterCrash); });
}

[[noreturn]] void watchOwnerAndMemory(qint64 memoryLimit)
{
    sigset_t allSignals;
    sigfillset(&allSignals);
    ::pthread_sigmask(SIG_BLOCK, &allSignals, nullptr);
    pollfd hangUp{.fd = socketOfHelper, .events = POLLRDHUP, .revents = 0};
    while (::poll(&hangUp, 1, millisecondsBetweenMemoryChecks) <= 0)
        if (residentMemory() > memoryLimit)
            ::_exit(exitWithoutMemory);
    ::_exit(EXIT_SUCCESS);
}

} // namespace

MessageChannel::~MessageChannel()
{
    ::close(m_socket);
}

bool MessageChannel::send(const QByteArray &message)
{
    const qint64 size = message.size();
    const QByteArray frame = QByteArray(reinterpret_cast<const char *>(&size), sizeof size) + message;
    return transferAll(frame.constData(), frame.size(),
                       [this](const char *data, size_t length) { return ::send(m_socket, data, length, MSG_NOSIGNAL); });
}

bool MessageChannel::waitForMessage(std::chrono::milliseconds timeout)
{
    pollfd input{.fd = m_socket, .events = POLLIN, .revents = 0};
    const QDeadlineTimer deadline(timeout);
    int ready = 0;
    do
        ready = ::poll(&input, 1, int(deadline.remainingTime()));
    while (ready < 0 && errno == EINTR);
    return ready > 0;
}

std::optional<QByteArray> MessageChannel::receive()
{
    const auto read = [this](char *data, size_t length) { return ::recv(m_socket, data, length, 0); };
    qint64 size = 0;
    if (!transferAll(reinterpret_cast<char *>(&size), sizeof size, read))
        return std::nullopt;
    QByteArray message(size, Qt::Uninitialized);
    if (!transferAll(message.data(), size, read))
        return std::nullopt;
    return message;
}

std::unique_ptr<HelperProcess> HelperProcess::start(const QString &program)
{
    std::array<int, 2> sockets{};
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sockets.data()) != 0)
        return nullptr;
    const auto [ours, helpers] = sockets;
    const pid_t pid = spawnHelper(QFile::encodeName(program), helpers);
    ::close(helpers);
    if (pid < 0) {
        ::close(ours);
        return nullptr;
    }
    return std::unique_ptr<HelperProcess>(new HelperProcess(pid, ours));
}

HelperProcess::~HelperProcess()
{
    finish();
}

// The pid stays ours until finish has waited for it, so no other process can get these signals.
void HelperProcess::interrupt()
{
    if (!m_end)
        ::kill(m_pid, interruptSignal);
}

HelperProcess::End HelperProcess::finish()
{
    if (m_end)
        return *m_end;
    ::kill(m_pid, SIGKILL);
    int status = 0;
    while (::waitpid(m_pid, &status, 0) < 0 && errno == EINTR)
        continue;
    if (WIFSIGNALED(status))
        m_end = End::Killed;
    else if (WEXITSTATUS(status) == exitWithoutMemory)
        m_end = End::OutOfMemory;
    else
        m_end = End::Crashed;
    return *m_end;
}

static thread_local int numberOfLostAnswers = 0;

int lostAnswers()
{
    return numberOfLostAnswers;
}

void countLostAnswer()
{
    ++numberOfLostAnswers;
}

std::unique_ptr<MessageChannel> becomeHelper(void (*onInterrupt)(), qint64 memoryLimit)
{
    static void (*interruptHandler)() = nullptr;
    interruptHandler = onInterrupt;
    handleSignal(interruptSignal, [](int) { interruptHandler(); });
    // When the machine shuts down, the owner still finishes its work.
    handleSignal(SIGTERM, SIG_IGN);
    exitOnCrash();
    std::set_new_handler([] { ::_exit(exitWithoutMemory); });
    // When the machine runs out of memory, the kernel is to kill a helper before its owner, but not before everything else: a
    // helper holds little. Each point counts like a thousandth of the memory.
    std::ofstream("/proc/self/oom_score_adj") << 10;
    std::thread(watchOwnerAndMemory, memoryLimit).detach();
    return std::make_unique<MessageChannel>(socketOfHelper);
}

qint64 residentMemory()
{
    qint64 allPages = 0;
    qint64 residentPages = 0;
    std::ifstream("/proc/self/statm") >> allPages >> residentPages;
    return residentPages * ::sysconf(_SC_PAGESIZE);
}

} // namespace platform
