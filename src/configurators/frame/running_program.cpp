/*
 * Starts an external program, waits for a condition or for its end, and kills its process group on
 * destruction. A caller uses start() first, then waitUntil(), and letClose() when the program
 * should get a chance to leave by itself. Stop requests come out of the waits as exceptions.
 */
#include "configurators/frame/running_program.h"

#include "configurators/frame/job_failure.h"
#include "corekit/base/stoppable_sleep.h"

#include <QDeadlineTimer>

namespace configurators {

RunningProgram::RunningProgram()
{
    // With the null device the program finds its input at an end, and its output needs no reading.
    m_process.setStandardInputFile(QProcess::nullDevice());
    m_process.setStandardOutputFile(QProcess::nullDevice());
    m_process.setStandardErrorFile(QProcess::nullDevice());
}

RunningProgram::~RunningProgram()
{
    // The kill comes first, or the wait could last its default 30 seconds.
    SystemProcess::killGroup(m_reference);
    m_process.waitForFinished();
}

bool RunningProgram::start(const QString &program, const QStringList &arguments, const QString &folder)
{
    constexpr int attempts = 5;
    m_process.setWorkingDirectory(folder);
    if (!SystemProcess::repeatingStart(m_process, program, arguments, attempts))
        return false;
    m_reference = SystemProcess::of(m_process);
    return true;
}

void RunningProgram::waitUntil(const std::function<bool()> &isDone, const std::stop_token &stop)
{
    constexpr int pollMilliseconds = 500;
    while (m_process.state() != QProcess::NotRunning && !isDone()) {
        checkStop(stop);
        // This returns early when the program ends. The half second only limits how late a stop or
        // the condition is noticed.
        m_process.waitForFinished(pollMilliseconds);
    }
    // The machine is being shut down. The next start repeats the job.
    if (m_process.state() == QProcess::NotRunning && platform::wasToldToEndWithUs(m_process))
        throw JobStopped();
}

void RunningProgram::letClose(const std::stop_token &stop)
{
    // When the time is up this simply returns, and the destructor ends what still runs.
    const QDeadlineTimer deadline(closingTime);
    waitUntil([&] { return deadline.hasExpired(); }, stop);
}

bool RunningProgram::hasFailed() const
{
    const bool hasEnded = m_process.state() == QProcess::NotRunning;
    return hasEnded && (m_process.exitStatus() == QProcess::CrashExit || m_process.exitCode() != 0);
}

void pause(std::chrono::milliseconds time, const std::stop_token &stop)
{
    ZECore::sleepUnlessStopped(time, stop);
    checkStop(stop);
}

} // namespace configurators
