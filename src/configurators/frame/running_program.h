#pragma once

#include "platform/process.h"
#include "platform/process_group_guard.h"

#include <QProcess>

#include <chrono>
#include <functional>
#include <stop_token>

namespace configurators {

// A program that tells by a file, and not by its end, that its work is done. It runs in a process group of its own, which ends
// with this object or with the server. All calls come from one thread.
class RunningProgram
{
public:
    RunningProgram();
    ~RunningProgram();

    [[nodiscard]] bool start(const QString &program, const QStringList &arguments, const QString &folder);

    // Waits until the condition holds or the program has ended. Throws JobStopped after a stop request, and when the program was
    // told to end together with the server.
    void waitUntil(const std::function<bool()> &isDone, const std::stop_token &stop);

    // Gives the program some time to close by itself.
    void letClose(const std::stop_token &stop);

    // True when it has ended by a crash or with an error code.
    bool hasFailed() const;

private:
    QProcess m_process;
    const platform::ProcessGroupGuard m_guard{m_process};
    ProcessRef m_reference;
};

// How long an application may take to close when its work is done.
constexpr std::chrono::seconds closingTime(20);

// Sleeps, but throws JobStopped as soon as a stop is requested.
void pause(std::chrono::milliseconds time, const std::stop_token &stop);

} // namespace configurators
