#pragma once

#include <gtest/gtest.h>

#include <linux/capability.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstddef>
#include <utility>
#include <vector>

inline void obeyFilter(std::vector<sock_filter> &steps)
{
    steps.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
    const sock_fprog filter{static_cast<unsigned short>(steps.size()), steps.data()};
    ASSERT_EQ(::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
    ASSERT_EQ(::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
}

// From now on the system refuses these calls to this thread, each with its error.
inline void refuseCalls(const std::vector<std::pair<int, int>> &calls)
{
    std::vector<sock_filter> steps{BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr))};
    for (const auto &[number, error] : calls) {
        steps.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, unsigned(number), 0, 1));
        steps.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | unsigned(error)));
    }
    obeyFilter(steps);
}

// As refuseCalls(), for new names in the same open folder.
inline void refuseNewNames(int error)
{
    std::vector<sock_filter> steps{BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                                   BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_renameat2, 0, 5),
                                   BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[0])),
                                   BPF_STMT(BPF_MISC | BPF_TAX, 0),
                                   BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[2])),
                                   BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_X, 0, 0, 1),
                                   BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | unsigned(error))};
    obeyFilter(steps);
}

// As refuseCalls(), for one call with this value as its argument.
inline void refuseCall(int number, std::size_t argument, int value, int error)
{
    const std::size_t place = offsetof(seccomp_data, args) + argument * sizeof(seccomp_data::args[0]);
    std::vector<sock_filter> steps{BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                                   BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, unsigned(number), 0, 3),
                                   BPF_STMT(BPF_LD | BPF_W | BPF_ABS, unsigned(place)),
                                   BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, unsigned(value), 0, 1),
                                   BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | unsigned(error))};
    obeyFilter(steps);
}

// From now on the system has no IPv6 for this thread.
inline void refuseIpv6()
{
    refuseCall(SYS_socket, 0, AF_INET6, EAFNOSUPPORT);
}

// From now on closed files and folders are closed to this thread, even when root runs the test.
inline void obeyFilePermissions()
{
    __user_cap_header_struct header{.version = _LINUX_CAPABILITY_VERSION_3, .pid = 0};
    __user_cap_data_struct rights[_LINUX_CAPABILITY_U32S_3] = {};
    ASSERT_EQ(::syscall(SYS_capset, &header, rights), 0);
}
