/*
 * Runs a function in a forked child and steps in at the n-th call that changes a file. A seccomp
 * filter in the child reports a list of calls, and the parent, which traces the child with ptrace,
 * looks at their arguments to decide which ones count. At the chosen call it kills the child or
 * lets that call fail with EIO. How the child ended then gives the result.
 */
#include "killed_process.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <set>
#include <string>
#include <string_view>
#include <sys/prctl.h>
#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/user.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace {

// They change a file whatever their arguments are.
constexpr int changingCalls[] = {
    SYS_renameat2,    SYS_renameat,  SYS_unlinkat,  SYS_mkdirat,   SYS_linkat,    SYS_symlinkat,   SYS_truncate,
    SYS_ftruncate,    SYS_fallocate, SYS_setxattr,  SYS_lsetxattr, SYS_fsetxattr, SYS_removexattr, SYS_lremovexattr,
    SYS_fremovexattr, SYS_fchmodat,  SYS_utimensat,
#ifdef SYS_rename
    SYS_rename,       SYS_unlink,    SYS_rmdir,     SYS_mkdir,     SYS_link,      SYS_symlink,     SYS_chmod,
#endif
};

// They do so when their first argument is a file, and not a pipe or socket.
constexpr int writingCalls[] = {SYS_write, SYS_pwrite64, SYS_writev, SYS_copy_file_range, SYS_sendfile, SYS_ioctl};

// They do so when they make or empty the file.
constexpr int openingCalls[] = {
    SYS_openat,
#ifdef SYS_open
    SYS_open,
#endif
};

template<size_t Size>
bool isOneOf(uint64_t number, const int (&calls)[Size])
{
    return std::ranges::count(calls, int(number)) > 0;
}

// From now on the tracing process hears of these calls before they are carried out.
void reportCalls()
{
    // Loads the number of the call once; all the comparisons below work on it.
    std::vector<sock_filter> steps{BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr))};
    const auto report = [&](int call) {
        // An equal number jumps 0 steps, to the return that reports the call. Another one jumps 1
        // step, over it, to the next comparison.
        steps.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, unsigned(call), 0, 1));
        steps.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_TRACE));
    };
    std::ranges::for_each(changingCalls, report);
    std::ranges::for_each(writingCalls, report);
    std::ranges::for_each(openingCalls, report);
    // Must come last: it lets every call pass that matched nothing above.
    steps.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
    const sock_fprog filter{static_cast<unsigned short>(steps.size()), steps.data()};
    // Without new privileges ruled out first, an ordinary user may not set a filter. TSYNC puts it
    // on the threads that `prepare` has already started, too. It may report a failure as a
    // positive thread id, so only 0 means success.
    const bool isSet = ::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 &&
                       ::syscall(SYS_seccomp, SECCOMP_SET_MODE_FILTER, SECCOMP_FILTER_FLAG_TSYNC, &filter) == 0;
    if (!isSet) {
        std::perror("The calls of the process can't be counted");
        ::_exit(EXIT_FAILURE);
    }
}

bool isFile(pid_t thread, uint64_t number)
{
    char path[PATH_MAX] = {};
    const std::string link = "/proc/" + std::to_string(thread) + "/fd/" + std::to_string(number);
    // readlink writes no closing null, so its result gives the length. Its -1 on failure becomes
    // 0, and an empty target is no file. Pipes and sockets read like "pipe:[123]", without a
    // leading slash.
    const std::string_view target(path, size_t(std::max<ssize_t>(0, ::readlink(link.c_str(), path, sizeof(path)))));
    return target.starts_with('/') && !target.starts_with("/dev/");
}

// Call this only at a stop that isStopAtCall has recognized, as the seccomp part of the
// information is filled in only there.
bool changesFile(pid_t thread)
{
    __ptrace_syscall_info info = {};
    ::ptrace(PTRACE_GET_SYSCALL_INFO, thread, sizeof(info), &info);
    const auto &call = info.seccomp;
    // The flags are the third argument of openat and the second of open. Opening an existing file
    // just for writing doesn't count, but the writes that follow do.
    if (isOneOf(call.nr, openingCalls))
        return call.args[call.nr == SYS_openat ? 2 : 1] & (O_CREAT | O_TRUNC);
    if (isOneOf(call.nr, writingCalls))
        return isFile(thread, call.args[0]);
    // Only changingCalls are left here, as the filter reports nothing else.
    return true;
}

// The call is not carried out. Its result stands in other registers on other processors.
void refuseCall([[maybe_unused]] pid_t thread)
{
#ifdef __x86_64__
    user_regs_struct registers = {};
    ::ptrace(PTRACE_GETREGS, thread, nullptr, &registers);
    // No call has the number -1, so the kernel skips it and leaves rax alone, which the C library
    // then turns into errno EIO.
    registers.orig_rax = ~0ULL;
    registers.rax = -EIO;
    ::ptrace(PTRACE_SETREGS, thread, nullptr, &registers);
#else
    std::fputs("Calls can only be refused on x86-64.\n", stderr);
    std::exit(EXIT_FAILURE);
#endif
}

End endOf(int status, bool wasRefusedCall)
{
    // Other signals, such as that of an abort, are failures of the process itself.
    if (WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL)
        return End::Killed;
    if (!WIFEXITED(status))
        return End::Failed;
    if (WEXITSTATUS(status) == EXIT_SUCCESS)
        return wasRefusedCall ? End::Survived : End::Done;
    return wasRefusedCall ? End::Refused : End::Failed;
}

bool isStopAtCall(int status)
{
    // The event lies above the signal: SIGTRAP is 5 and the event is 7, so the shifted status must
    // be 0x705.
    return status >> 8 == (SIGTRAP | PTRACE_EVENT_SECCOMP << 8);
}

// A stop that only tells of a new thread or process is none of the thread's own signals.
int signalFor(int status)
{
    const int signal = WSTOPSIG(status);
    return signal == SIGTRAP || signal == SIGSTOP ? 0 : signal;
}

} // namespace

// With 0 for `call` and the default mishap nothing is hit, as the count begins at 1, and the
// process runs to its end.
End killAtCall(int call, const std::function<void()> &prepare, const std::function<void()> &act, Mishap mishap)
{
    const pid_t process = ::fork();
    if (process == 0) {
        ::ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
        ::raise(SIGSTOP);
        // Runs before the filter is set, so its calls are not counted.
        prepare();
        reportCalls();
        act();
        ::_exit(EXIT_SUCCESS);
    }
    // The child has stopped itself, so the options are in place before it goes on. Without them a
    // reported call would fail instead of stopping.
    int status = 0;
    ::waitpid(process, &status, 0);
    ::ptrace(PTRACE_SETOPTIONS, process, nullptr,
             PTRACE_O_TRACESECCOMP | PTRACE_O_TRACECLONE | PTRACE_O_TRACEFORK | PTRACE_O_TRACEVFORK | PTRACE_O_EXITKILL);
    ::ptrace(PTRACE_CONT, process, nullptr, 0);
    int counted = 0;
    End end = End::Failed;
    std::set<pid_t> others;
    // Waits for any traced thread or process, and ends when none is left. So the caller gets the
    // result only after all of them are gone.
    for (pid_t thread = 0; (thread = ::waitpid(-1, &status, __WALL)) > 0;) {
        if (thread != process && WIFSTOPPED(status))
            others.insert(thread);
        if (!WIFSTOPPED(status)) {
            others.erase(thread);
            if (thread != process)
                continue;
            // What it had started ends with it.
            end = endOf(status, mishap == Mishap::DiskError && counted >= call);
            for (const pid_t other : others)
                ::kill(other, SIGKILL);
            continue;
        }
        // The order matters: only a reported call is looked at, and only one that changes a file
        // raises the count. As the count goes on rising, just one call is hit: with `call` 3, the
        // fourth passes again.
        const bool isTheCall = isStopAtCall(status) && changesFile(thread) && ++counted == call;
        if (isTheCall && mishap == Mishap::Kill) {
            ::kill(process, SIGKILL);
            // The thread is not continued, so the call at which it stopped is never carried out.
            continue;
        }
        if (isTheCall)
            refuseCall(thread);
        ::ptrace(PTRACE_CONT, thread, nullptr, signalFor(status));
    }
    return end;
}
