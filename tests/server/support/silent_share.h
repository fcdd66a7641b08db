#pragma once

#include <QByteArray>
#include <QString>

#include <thread>

// A share whose server falls silent: every call on it waits until this is gone, and then fails. It needs enterMountNamespace().
class SilentShare
{
public:
    // Until it falls silent it answers so many calls of the kernel. It then seems to hold each folder that is asked for, empty.
    // Only "lost" is behind a broken line, and "replaced" is a file that another machine replaces as soon as it has been found.
    // The last answer about that file comes a tenth of a second late.
    explicit SilentShare(const QString &mountPoint, int answers = 0);
    ~SilentShare();
    SilentShare(const SilentShare &) = delete;

    // False when this machine has no FUSE.
    bool isMounted() const { return m_isMounted; }

private:
    void answer(int calls) const;

    const QByteArray m_point;
    const int m_device;
    bool m_isMounted = false;
    std::jthread m_server;
};
