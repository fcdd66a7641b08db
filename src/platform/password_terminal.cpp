#include "platform/password_terminal.h"

#include <QProcess>

#include <fcntl.h>
#include <pty.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <array>

namespace platform {

PasswordTerminal::PasswordTerminal(QProcess &process, const QByteArray &password) : m_password(password)
{
    // The program finds no terminal then, and ends without asking.
    if (::openpty(&m_ourEnd, &m_programsEnd, nullptr, nullptr, nullptr) != 0)
        return;
    for (const int end : {m_ourEnd, m_programsEnd})
        ::fcntl(end, F_SETFD, FD_CLOEXEC);
    ::fcntl(m_ourEnd, F_SETFL, O_NONBLOCK);
    process.setChildProcessModifier([end = m_programsEnd, also = process.childProcessModifier()] {
        if (also)
            also();
        // Programs prefer the terminal that they were started from, which is ours if we have one.
        const int inherited = ::open("/dev/tty", O_RDWR | O_CLOEXEC);
        if (inherited >= 0)
            ::ioctl(inherited, TIOCNOTTY);
        for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
            ::dup2(end, stream);
    });
}

PasswordTerminal::~PasswordTerminal()
{
    for (const int end : {m_ourEnd, m_programsEnd}) {
        if (end >= 0)
            ::close(end);
    }
}

void PasswordTerminal::serve()
{
    std::array<char, 4096> dropped;
    while (::read(m_ourEnd, dropped.data(), dropped.size()) > 0) {
    }
    // Whoever asks for a password turns the echo off. What is typed before that is lost.
    termios settings{};
    const bool isAsked = ::tcgetattr(m_ourEnd, &settings) == 0 && (settings.c_lflag & ECHO) == 0;
    if (isAsked && !m_isAsked) {
        const QByteArray line = m_password + '\n';
        [[maybe_unused]] const ssize_t typed = ::write(m_ourEnd, line.data(), size_t(line.size()));
    }
    m_isAsked = isAsked;
}

} // namespace platform
