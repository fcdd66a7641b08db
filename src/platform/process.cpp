/*
 * Finds, watches and ends processes through /proc, and runs child programs to their end while
 * collecting their output. A process is known by its pid together with its start time, which is
 * compared before a signal is sent as long as that pid exists, so that a reused pid does not hit a
 * stranger. runProgram() joins both parts: it prepares the child through chained modifiers, starts
 * it in a group of its own, takes its reference at once and follows it by polling. Any end but a
 * normal one kills the group before the last output is read.
 */
#include "platform/process.h"

#include "platform/helper_process.h"
#include "platform/password_terminal.h"
#include "platform/paths.h"
#include "platform/process_group_guard.h"
#include "platform/reader_limits.h"
#include "platform/service.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QRegularExpression>

#include <algorithm>
#include <csignal>
#include <sys/resource.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

namespace {

QByteArray readProcFile(qint64 pid, const char *name)
{
    QFile file(u"/proc/%1/%2"_s.arg(pid).arg(QLatin1StringView(name)));
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

struct ProcessState
{
    // Zero when there is no such process.
    char state = 0;
    qint64 group = 0;
    int threads = 0;
    quint64 startTime = 0;
};

ProcessState stateOf(qint64 pid)
{
    // The fields are counted from behind the program's name, which may hold blanks and brackets.
    enum Field { State = 0, Group = 2, Threads = 17, StartTime = 19 };
    const QByteArray line = readProcFile(pid, "stat");
    // With "7 (a b) c) S 1 7" the cut falls behind the last bracket and leaves "S 1 7": the state
    // is "S" and the group 7.
    const QList<QByteArray> fields = line.mid(line.lastIndexOf(')') + 1).trimmed().split(' ');
    if (fields.size() <= StartTime)
        return {};
    return {fields[State].front(), fields[Group].toLongLong(), fields[Threads].toInt(), fields[StartTime].toULongLong()};
}

bool isOurs(qint64 pid)
{
    struct stat folder;
    return ::stat(QByteArray("/proc/" + QByteArray::number(pid)), &folder) == 0 && folder.st_uid == ::geteuid();
}

// Empty when the process runs no script.
QString pathOfScript(qint64 pid)
{
    // The kernel names such a process after its script, but keeps only the beginning of that name.
    constexpr qsizetype longestName = 15;
    const QList<QByteArray> arguments = readProcFile(pid, "cmdline").split('\0');
    const QByteArray name = readProcFile(pid, "comm").trimmed();
    // In a script's command line the interpreter comes first and the script second. For
    // "/opt/x/long-script-name.py" the kernel's name is "long-script-nam". An interpreter that was
    // itself called with a script keeps its own name, and so counts as the interpreter.
    if (arguments.size() < 2 || name.isEmpty() || arguments[1].mid(arguments[1].lastIndexOf('/') + 1).left(longestName) != name)
        return {};
    const QDir folder(QFile::symLinkTarget(u"/proc/%1/cwd"_s.arg(pid)));
    return QDir::cleanPath(folder.absoluteFilePath(QFile::decodeName(arguments[1])));
}

QString pathOfProgram(qint64 pid)
{
    if (const QString script = pathOfScript(pid); !script.isEmpty())
        return script;
    QString path = QFile::symLinkTarget(u"/proc/%1/exe"_s.arg(pid));
    // An update has replaced the file of the running program.
    constexpr QLatin1StringView deletedMark(" (deleted)");
    if (path.endsWith(deletedMark))
        path.chop(deletedMark.size());
    return path;
}

// A program may be started through a link, such as "/usr/bin/gimp". Empty when it was started by its name alone.
QString pathOfStart(qint64 pid)
{
    const QString path = QFile::decodeName(readProcFile(pid, "cmdline").split('\0').first());
    return QDir::isAbsolutePath(path) ? QDir::cleanPath(path) : QString();
}

QString withoutExeSuffix(const QString &name)
{
    constexpr QLatin1StringView suffix(".exe");
    return name.endsWith(suffix, Qt::CaseInsensitive) ? name.chopped(suffix.size()) : name;
}

QRegularExpression nameExpression(const QString &pattern)
{
    // escape() turns "*" into "\*", and that becomes ".*": "Gimp*.exe" ends as "Gimp.*", which
    // matches "gimp-2.10" but, being anchored, not "my-gimp".
    const QString expression = QRegularExpression::escape(withoutExeSuffix(pattern)).replace("\\*"_L1, ".*"_L1);
    return QRegularExpression(QRegularExpression::anchoredPattern(expression), QRegularExpression::CaseInsensitiveOption);
}

bool liesIn(const QString &path, const QString &folder)
{
    // The slash at the end keeps "/opt/app2/x" from counting as a file in "/opt/app".
    if (folder.isEmpty() || path.startsWith(QDir::cleanPath(QDir(folder).absolutePath()) + u'/'))
        return true;
    // The kernel's paths have their links resolved, so the folder is tried that way too. A missing
    // folder gives an empty path, and a bare "/" would fit every absolute path.
    const QString realFolder = QDir(folder).canonicalPath();
    return !realFolder.isEmpty() && path.startsWith(realFolder + u'/');
}

bool waitUntilGone(const QList<ProcessRef> &processes, std::chrono::milliseconds limit)
{
    const auto gone = [](const ProcessRef &process) { return !SystemProcess::isAlive(process); };
    constexpr auto pollInterval = 20ms;
    for (auto waited = 0ms; waited < limit; waited += pollInterval) {
        if (std::ranges::all_of(processes, gone))
            return true;
        std::this_thread::sleep_for(pollInterval);
    }
    return std::ranges::all_of(processes, gone);
}

} // namespace

ProcessRef SystemProcess::of(const QProcess &process)
{
    return of(process.processId());
}

ProcessRef SystemProcess::of(qint64 pid)
{
    const ProcessState state = pid > 0 ? stateOf(pid) : ProcessState();
    return state.state ? ProcessRef{pid, state.startTime} : ProcessRef();
}

QList<ProcessRef> SystemProcess::find(const QString &pattern, const QString &folder)
{
    const QRegularExpression name = nameExpression(pattern);
    QList<ProcessRef> found;
    for (const QString &entry : QDir(u"/proc"_s).entryList({u"[1-9]*"_s}, QDir::Dirs)) {
        const ProcessRef process = of(entry.toLongLong());
        if (!isAlive(process) || !isOurs(process.pid))
            continue;
        const auto isMeant = [&](const QString &path) {
            return name.match(withoutExeSuffix(QFileInfo(path).fileName())).hasMatch() && liesIn(path, folder);
        };
        if (isMeant(pathOfProgram(process.pid)) || isMeant(pathOfStart(process.pid)))
            found.append(process);
    }
    return found;
}

QString SystemProcess::programPath(const ProcessRef &process)
{
    // The path is read before the check, not after it: if the pid already belonged to another
    // process by then, the start time differs and the stranger's path is dropped.
    const QString path = pathOfProgram(process.pid);
    return isAlive(process) ? path : QString();
}

QString SystemProcess::commandLine(const ProcessRef &process)
{
    const QByteArray words = readProcFile(process.pid, "cmdline").replace('\0', ' ').trimmed();
    return isAlive(process) ? QFile::decodeName(words) : QString();
}

// The kernel marks a file that has been removed. It does not tell about a process with more rights than ours.
bool SystemProcess::runsProgram(const ProcessRef &process, const QString &path)
{
    // The link of a replaced file ends in " (deleted)" and so differs from the path.
    // pathOfProgram() cuts that mark off, and would hide the difference.
    const QString file = QFile::symLinkTarget(u"/proc/%1/exe"_s.arg(process.pid));
    return file.isEmpty() || file == path;
}

bool SystemProcess::checkProcess(const QString &pattern)
{
    return !find(pattern).isEmpty();
}

bool SystemProcess::getProcessID(const QString &pattern, QString &id)
{
    const QList<ProcessRef> found = find(pattern);
    // The list is sorted by name, so pid 1000 comes before 999. Without a match the caller's id
    // stays as it was.
    if (!found.isEmpty())
        id = QString::number(found.first().pid);
    return !found.isEmpty();
}

bool SystemProcess::killProcess(const QString &pattern, const QString &folder)
{
    QList<ProcessRef> found = find(pattern, folder);
    found.removeIf([](const ProcessRef &process) { return process.pid == ::getpid(); });
    for (const ProcessRef &process : found)
        kill(process);
    return waitUntilGone(found, 5s);
}

// The main thread of a killed process becomes a zombie while another thread still waits for a disk or a share. Until that one has
// ended too, the process keeps its locks and ports.
bool SystemProcess::isAlive(const ProcessRef &process)
{
    // For a missing process state and threads are zero, so a default reference is not alive
    // although its start time of zero would match.
    const ProcessState state = process.pid > 0 ? stateOf(process.pid) : ProcessState();
    const bool hasMainThread = state.state && state.state != 'Z' && state.state != 'X';
    return (hasMainThread || state.threads > 1) && state.startTime == process.startTime;
}

bool SystemProcess::isGroupAlive(const ProcessRef &process)
{
    const ProcessState leader = stateOf(process.pid);
    // The id may have been given to another process since.
    if (process.pid < 2 || (leader.state && leader.startTime != process.startTime))
        return false;
    // A new process gets no id that still names a group, so when the leader has gone, a group of
    // this number is taken for the one it left.
    return std::ranges::any_of(QDir(u"/proc"_s).entryList({u"[1-9]*"_s}, QDir::Dirs), [&](const QString &id) {
        const ProcessState member = stateOf(id.toLongLong());
        return member.group == process.pid && member.state != 'Z';
    });
}

bool SystemProcess::kill(const ProcessRef &process)
{
    return process.pid > 1 && isAlive(process) && ::kill(pid_t(process.pid), SIGKILL) == 0;
}

bool SystemProcess::killGroup(const ProcessRef &process)
{
    // With pid 1 the last call would be kill(-1), which reaches everything that we may signal;
    // with 0 it would hit our own group, and with the default -1 it would be aimed at process 1.
    if (process.pid < 2)
        return false;
    const ProcessState leader = stateOf(process.pid);
    // The id has been given to another process since, and so has the group.
    if (leader.state && leader.startTime != process.startTime)
        return false;
    // A process that leads no group, such as pid 500 in group 400, is ended alone, since group 400
    // may hold processes that it never started.
    if (leader.state && leader.group != process.pid)
        return kill(process);
    return ::kill(-pid_t(process.pid), SIGKILL) == 0;
}

bool SystemProcess::setPriority(const ProcessRef &process, int value)
{
    if (!isAlive(process))
        return false;
    // The system keeps one value for each thread.
    bool isSetForAll = true;
    for (const QString &thread : QDir(u"/proc/%1/task"_s.arg(process.pid)).entryList({u"[1-9]*"_s}, QDir::Dirs)) {
        // The range ends at 19, so 20 becomes 19. One thread's failure, perhaps because it has
        // just ended, does not keep the others from getting the value, but makes the answer false.
        if (::setpriority(PRIO_PROCESS, id_t(thread.toUInt()), std::clamp(value, PRIO_MIN, PRIO_MAX - 1)) != 0)
            isSetForAll = false;
    }
    return isSetForAll;
}

bool SystemProcess::repeatingStart(QProcess &process, const QString &program, const QStringList &arguments, int attempts)
{
    // Runs in the child before the program does, so whatever the program starts is born into the
    // new group. setpgid() comes first, so the guard's modifier, which names that group, finds it
    // made.
    process.setChildProcessModifier([also = process.childProcessModifier()] {
        ::setpgid(0, 0);
        if (also)
            also();
    });
    for (int attempt = 1; attempt <= attempts; ++attempt) {
        process.start(program, arguments);
        if (process.waitForStarted())
            return true;
        // The program file may be being replaced, or the system may have too many processes just now.
        if (attempt < attempts)
            std::this_thread::sleep_for(100ms);
    }
    return false;
}

namespace platform {

namespace {

constexpr qsizetype keptOutput = 16 << 20;

void readInto(QByteArray &text, const QByteArray &more)
{
    text += more;
    // Cutting only beyond 32 MB means copying the kept 16 MB once in a while, not with each new
    // piece. runProgram() makes the final cut.
    if (text.size() > 2 * keptOutput)
        text = text.right(keptOutput);
}

void readOutput(QProcess &process, RunResult &result)
{
    readInto(result.output, process.readAllStandardOutput());
    readInto(result.errors, process.readAllStandardError());
}

void limitMemory(QProcess &process, qint64 bytes)
{
    process.setChildProcessModifier([also = process.childProcessModifier(), bytes] {
        setOwnLimit(RLIMIT_DATA, rlim_t(bytes));
        setOwnLimit(RLIMIT_CORE, 0);
        if (also)
            also();
    });
}

// Collects the program's output until it has ended, has run out of time or is to be stopped, and tells which.
RunResult::End followProgram(QProcess &process, const RunOptions &options, PasswordTerminal *terminal, RunResult &result)
{
    // A terminal has to be served by this loop, so it turns faster with one. The end of the
    // program wakes it at once in either case.
    const int pollMilliseconds = terminal ? 20 : 200;
    const QDeadlineTimer deadline =
        options.timeout > 0ms ? QDeadlineTimer(options.timeout) : QDeadlineTimer(QDeadlineTimer::Forever);
    // waitForFinished() is false also for a process that has already ended, so the state is asked
    // first.
    while (process.state() != QProcess::NotRunning && !process.waitForFinished(pollMilliseconds)) {
        readOutput(process, result);
        if (terminal)
            terminal->serve();
        if (options.stop.stop_requested())
            return RunResult::Stopped;
        if (deadline.hasExpired())
            return RunResult::TimedOut;
    }
    if (wasToldToEndWithUs(process))
        return RunResult::Stopped;
    return process.exitStatus() == QProcess::NormalExit ? RunResult::Finished : RunResult::Crashed;
}

} // namespace

bool wasToldToEndWithUs(const QProcess &process)
{
    constexpr int addedByShells = 128;
    constexpr auto patience = 1s;
    const bool isShell = process.exitStatus() == QProcess::NormalExit;
    // A crash leaves the signal's number as exit code, a shell 128 more: 143 - 128 is 15, SIGTERM.
    // A program that simply exits with 15 gives -113 and is no match.
    const int signal = isShell ? process.exitCode() - addedByShells : process.exitCode();
    if (signal != SIGTERM && signal != SIGHUP && signal != SIGINT)
        return false;
    const QDeadlineTimer deadline(patience);
    while (!ShutdownSignals::wasRequested() && !deadline.hasExpired())
        std::this_thread::sleep_for(10ms);
    return ShutdownSignals::wasRequested();
}

bool RunResult::wasKilled() const
{
    return end == Crashed && exitCode == SIGKILL;
}

RunResult runProgram(const QString &program, const QStringList &arguments, const RunOptions &options)
{
    RunResult result;
    QProcess process;
    // Comes before the memory limit and the start, because it sets its modifier without calling an
    // earlier one, while those two keep what they find.
    const ProcessGroupGuard guard(process);
    std::optional<PasswordTerminal> terminal;
    if (!options.password.isEmpty())
        terminal.emplace(process, options.password);
    process.setWorkingDirectory(options.folder);
    process.setStandardInputFile(options.inputFile);
    if (options.mostMemory > 0)
        limitMemory(process, options.mostMemory);
    if (!SystemProcess::repeatingStart(process, program, arguments, options.attempts))
        return result;
    // Taken now because processId() is 0 once the program has ended, while its group may still
    // have to be killed.
    const ProcessRef reference = SystemProcess::of(process);
    // Closing the pipe gives the program its end of file, also when the input is empty; otherwise
    // one that reads to the end would wait for ever.
    if (options.inputFile.isEmpty()) {
        process.write(options.input);
        process.closeWriteChannel();
    }
    result.end = followProgram(process, options, terminal ? &*terminal : nullptr, result);
    // What a crashed program had started ends with it.
    if (result.end != RunResult::Finished) {
        SystemProcess::killGroup(reference);
        process.waitForFinished();
    }
    readOutput(process, result);
    result.output = result.output.right(keptOutput);
    result.errors = result.errors.right(keptOutput);
    result.exitCode = process.exitCode();
    // Other crashes, such as by SIGSEGV, are the program's own answer and do not count as lost.
    if (result.wasKilled() || result.end == RunResult::TimedOut || result.end == RunResult::Stopped)
        countLostAnswer();
    return result;
}

RunResult runOwnProgram(const QString &name, const QStringList &arguments, const RunOptions &options)
{
    RunResult result = runProgram(QFileInfo(applicationFilePath()).dir().filePath(name), arguments, options);
    // The program is there, so the system allows no further process.
    if (result.end == RunResult::NotStarted)
        countLostAnswer();
    return result;
}

} // namespace platform
