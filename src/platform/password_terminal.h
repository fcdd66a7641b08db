#pragma once

#include <QByteArray>

class QProcess;

namespace platform {

// A terminal for a program that reads a password from nowhere else but its command line, which every user can see. It takes the
// place of the program's pipes.
class PasswordTerminal
{
public:
    // Call it before the program is started.
    PasswordTerminal(QProcess &process, const QByteArray &password);
    ~PasswordTerminal();
    Q_DISABLE_COPY(PasswordTerminal)

    // Types the password each time the program asks for one, and drops what the program has written. To be called again and again
    // while the program runs.
    void serve();

private:
    const QByteArray m_password;
    int m_ourEnd = -1;
    int m_programsEnd = -1;
    bool m_isAsked = false;
};

} // namespace platform
