#include "platform/process.h"

#include <QFile>
#include <QStandardPaths>

#include <csignal>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

// QProcess leaves a detached program in the process group of a helper that has ended, where it could not be ended together
// with what it started. Here it leads a session and a group of its own.

namespace {

// How the program begins: own session, nothing blocked, only the three standard streams open. It must not keep the terminal of
// whoever starts it, who may have been root: others could read there what is typed.
class SpawnPlan
{
public:
    explicit SpawnPlan(const QByteArray &folder)
    {
        sigset_t none;
        sigset_t brokenPipe;
        sigemptyset(&none);
        sigemptyset(&brokenPipe);
        sigaddset(&brokenPipe, SIGPIPE);
        posix_spawnattr_init(&attributes);
        posix_spawnattr_setsigmask(&attributes, &none);
        posix_spawnattr_setsigdefault(&attributes, &brokenPipe);
        posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
        posix_spawn_file_actions_init(&actions);
        for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
            if (::isatty(stream))
                posix_spawn_file_actions_addopen(&actions, stream, "/dev/null", O_RDWR, 0);
        }
        posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
        if (!folder.isEmpty())
            posix_spawn_file_actions_addchdir_np(&actions, folder);
    }
    ~SpawnPlan()
    {
        posix_spawn_file_actions_destroy(&actions);
        posix_spawnattr_destroy(&attributes);
    }
    Q_DISABLE_COPY(SpawnPlan)

    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;
};

// The helper ends at once, so that the program is nobody's child and needs no one to wait for it.
pid_t spawnThroughHelper(const QByteArray &path, char *const *arguments, const SpawnPlan &plan)
{
    int answer[2];
    if (::pipe2(answer, O_CLOEXEC) != 0)
        return -1;
    const pid_t helper = ::fork();
    if (helper == 0) {
        // The locks of other threads are held for ever in this process, so it may only make system calls.
        pid_t started = -1;
        if (::posix_spawn(&started, path, &plan.actions, &plan.attributes, arguments, environ) != 0)
            started = -1;
        ::_exit(::write(answer[1], &started, sizeof started) == sizeof started ? 0 : 1);
    }
    ::close(answer[1]);
    pid_t started = -1;
    if (helper < 0 || ::read(answer[0], &started, sizeof started) != sizeof started)
        started = -1;
    ::close(answer[0]);
    while (helper > 0 && ::waitpid(helper, nullptr, 0) < 0 && errno == EINTR) {
    }
    return started;
}

} // namespace

std::optional<ProcessRef> SystemProcess::startDetached(const QString &program, const QStringList &arguments,
                                                       const QString &folder)
{
    const QByteArray path = QFile::encodeName(program.contains('/') ? program : QStandardPaths::findExecutable(program));
    QList<QByteArray> texts{path};
    for (const QString &argument : arguments)
        texts.append(argument.toLocal8Bit());
    std::vector<char *> pointers;
    for (QByteArray &text : texts)
        pointers.push_back(text.data());
    pointers.push_back(nullptr);

    const pid_t pid = spawnThroughHelper(path, pointers.data(), SpawnPlan(QFile::encodeName(folder)));
    if (pid < 0)
        return std::nullopt;
    const ProcessRef process = of(pid);
    // It may have ended already.
    return process.pid > 0 ? process : ProcessRef{pid, 0};
}
