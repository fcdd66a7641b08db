#pragma once

#include <QList>
#include <QProcess>
#include <QStringList>

#include <chrono>
#include <optional>
#include <stop_token>

struct ProcessRef { qint64 pid = -1; quint64 startTime = 0; };    // a reused pid is another process
class SystemProcess
{
public:
    static ProcessRef of(const QProcess &process);                                     // one just started; pid -1 when it does not run
    static QList<ProcessRef> find(const QString &pattern, const QString &folder = {});
    static bool checkProcess(const QString &pattern);
    static bool getProcessID(const QString &pattern, QString &id);
    static bool killProcess(const QString &pattern, const QString &folder = {});       // true also when none runs
    static bool isAlive(const ProcessRef &process);                                    // false for a zombie
    static bool kill(const ProcessRef &process);                                       // alone; refuses pids below 2
    static bool killGroup(const ProcessRef &process);                                  // with everything it started
    static bool setPriority(const ProcessRef &process, int value);                     // -20, -19, -10, 0, 10, 20
    static std::optional<ProcessRef> startDetached(const QString &program, const QStringList &arguments, const QString &folder = {});
    static bool repeatingStart(QProcess &process, const QString &program, const QStringList &arguments, int attempts);
    static bool minimizeApplication(const QString &name);                              // true; nothing to do here
};

namespace platform {

struct RunOptions { std::chrono::milliseconds timeout{0}; std::stop_token stop; QString folder; QByteArray input; int attempts = 5; };
struct RunResult { enum End { Finished, Crashed, TimedOut, Stopped, NotStarted } end = NotStarted; int exitCode = 0; QByteArray output, errors; };
RunResult runProgram(const QString &program, const QStringList &arguments, const RunOptions &options = {}); // blocks its thread

} // namespace platform
