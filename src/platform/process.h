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
    // As in /proc/<pid>/stat.
    quint64 startTime = 0;
    bool operator==(const ProcessRef &) const = default;
};

// Processes of this user, by name or by reference. A name is a pattern for the program's file name ("*" allowed, letter case
// and a final ".exe" ignored); with a folder only programs that lie in it, or were started through a link there, count. What was
// started here is ended by reference, with its group; names are for what was started elsewhere.
class SystemProcess
{
public:
    // The process that was just started. Its pid is -1 when it does not run.
    [[nodiscard]] static ProcessRef of(const QProcess &process);
    [[nodiscard]] static ProcessRef of(qint64 pid);

    [[nodiscard]] static QList<ProcessRef> find(const QString &pattern, const QString &folder = {});

    // The program file, which for a script is the script. Empty when the process is gone.
    [[nodiscard]] static QString programPath(const ProcessRef &process);

    // The words with which it was started, also when it has more rights than we have.
    [[nodiscard]] static QString commandLine(const ProcessRef &process);

    // False when the process runs another program file than the one that now has this path: an update may have replaced it.
    [[nodiscard]] static bool runsProgram(const ProcessRef &process, const QString &path);

    // True when a process of that name runs.
    [[nodiscard]] static bool checkProcess(const QString &pattern);

    // Tells the id of the first process of that name. False when none runs.
    static bool getProcessID(const QString &pattern, QString &id);

    // Ends all processes of that name and waits for them. True when none is left, also when none ran.
    static bool killProcess(const QString &pattern, const QString &folder = {});

    // A zombie is not alive.
    [[nodiscard]] static bool isAlive(const ProcessRef &process);

    // Whether it runs, or anything that it has started in its group and left behind.
    [[nodiscard]] static bool isGroupAlive(const ProcessRef &process);

    // Ends this process alone. Pids below 2 are refused.
    static bool kill(const ProcessRef &process);

    // Ends the process with everything that it started, also when it has already gone itself.
    static bool killGroup(const ProcessRef &process);

    // Sets the nice value of all its threads: from -20, the fastest, to 20.
    static bool setPriority(const ProcessRef &process, int value);

    // Starts a program in a session of its own, so that it outlives the caller.
    [[nodiscard]] static std::optional<ProcessRef> startDetached(const QString &program, const QStringList &arguments,
                                                                 const QString &folder = {});

    // Starts a program in a process group of its own. True once it runs.
    [[nodiscard]] static bool repeatingStart(QProcess &process, const QString &program, const QStringList &arguments,
                                             int attempts);
};

namespace platform {

// Each program finds its own standard input there.
inline constexpr QLatin1StringView standardInput("/proc/self/fd/0");

struct RunOptions
{
    // Zero means no limit.
    std::chrono::milliseconds timeout{0};
    std::stop_token stop;
    // The program's working directory.
    QString folder;
    QByteArray input;
    // Its standard input, in place of `input`. Programs that want a path get `standardInput`, which leads to the file that was
    // opened here, whatever has its name by now.
    QString inputFile;
    // For a program that asks for a password on its terminal. It gets one in place of its pipes, and its output is not kept.
    QByteArray password;
    // How often to try to start the program.
    int attempts = 5;
    // In bytes, for a program that reads files of others: it gets no more, and leaves no core file when that makes it crash. Zero
    // means no limit.
    qint64 mostMemory = 0;
};

struct RunResult
{
    // Stopped: as we have asked, or by the signal that also tells this process to end.
    enum End { Finished, Crashed, TimedOut, Stopped, NotStarted };

    End end = NotStarted;
    int exitCode = 0;
    // The last 16 MB of standard output and of standard error.
    QByteArray output;
    QByteArray errors;

    // By a person, or by the system for lack of memory.
    bool wasKilled() const;
};

// True when a signal has ended the program that also tells this process to end: whoever shuts down the machine, or ends a
// session, sends it to everybody. It waits a moment for that, since the program may be faster.
[[nodiscard]] bool wasToldToEndWithUs(const QProcess &process);

// Blocks its thread until the program has ended. Time-out and stop request end it with everything that it started.
[[nodiscard]] RunResult runProgram(const QString &program, const QStringList &arguments, const RunOptions &options = {});

// The same for one of our own programs, which lies beside this one.
[[nodiscard]] RunResult runOwnProgram(const QString &name, const QStringList &arguments, const RunOptions &options = {});

} // namespace platform
