#pragma once

#include <QList>
#include <QProcess>
#include <QStringList>

#include <chrono>
#include <optional>
#include <stop_token>

// One process, and not the next one that gets its id.
struct ProcessRef
{
    qint64 pid = -1;
    quint64 startTime = 0; // as in /proc/<pid>/stat
    bool operator==(const ProcessRef &) const = default;
};

// Processes of this user, by name or by reference. A name is a pattern for the program's file name ("*" allowed, letter case
// and a final ".exe" ignored); with a folder only programs that lie in it count. What was started here is ended by reference,
// with its group; names are for what was started elsewhere.
class SystemProcess
{
public:
    [[nodiscard]] static ProcessRef of(const QProcess &process); // one just started; pid -1 when it does not run
    [[nodiscard]] static ProcessRef of(qint64 pid);
    [[nodiscard]] static QList<ProcessRef> find(const QString &pattern, const QString &folder = {});
    [[nodiscard]] static QString programPath(const ProcessRef &process); // for a script the script; empty when it is gone
    [[nodiscard]] static bool checkProcess(const QString &pattern);
    static bool getProcessID(const QString &pattern, QString &id);
    static bool killProcess(const QString &pattern, const QString &folder = {}); // true also when none runs
    [[nodiscard]] static bool isAlive(const ProcessRef &process);                // false for a zombie
    static bool kill(const ProcessRef &process);                                 // alone; refuses pids below 2
    static bool killGroup(const ProcessRef &process);                            // with everything it started
    static bool setPriority(const ProcessRef &process, int value);               // -20, -19, -10, 0, 10, 20: below 0 is faster
    [[nodiscard]] static std::optional<ProcessRef> startDetached(const QString &program, const QStringList &arguments,
                                                                 const QString &folder = {});
    // In a process group of its own; true once it runs.
    [[nodiscard]] static bool repeatingStart(QProcess &process, const QString &program, const QStringList &arguments,
                                             int attempts);
    static bool minimizeApplication(const QString &name); // true; nothing to do here
};

namespace platform {

struct RunOptions
{
    std::chrono::milliseconds timeout{0}; // 0: no limit
    std::stop_token stop;
    QString folder;
    QByteArray input;
    int attempts = 5;
};

struct RunResult
{
    enum End { Finished, Crashed, TimedOut, Stopped, NotStarted } end = NotStarted;
    int exitCode = 0;
    QByteArray output, errors; // the last 16 MB of each
};

// Blocks its thread until the program has ended. Time-out and stop request end it with everything that it started.
[[nodiscard]] RunResult runProgram(const QString &program, const QStringList &arguments, const RunOptions &options = {});

} // namespace platform
