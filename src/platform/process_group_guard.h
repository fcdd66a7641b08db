#pragma once

#include <QtGlobal>

#include <array>

class QProcess;

namespace platform {

// Makes sure that a program, with everything that it has started, does not outlive this process, even when this process crashes
// or is killed. The guard holds as long as the object lives, whichever thread has made it. Destroying it kills nothing.
class ProcessGroupGuard
{
public:
    // Call it once, before SystemProcess::repeatingStart() gives the program a process group of its own.
    explicit ProcessGroupGuard(QProcess &process);
    ~ProcessGroupGuard();
    Q_DISABLE_COPY(ProcessGroupGuard)

private:
    std::array<int, 2> m_pipe{-1, -1};
};

} // namespace platform
