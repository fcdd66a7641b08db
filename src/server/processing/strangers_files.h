#pragma once

#include "platform/folder_handle.h"

#include <vector>

// Whoever owns a file can take a lease on it while nobody else has it open, and lets each reader wait for 45 seconds. An element
// that reads such a job would hold up all others that need its slot. So before it runs, other people's files are opened without
// waiting, and stay open as long as this object lives. That keeps leases away.
class StrangersFiles
{
public:
    StrangersFiles() = default;
    StrangersFiles(const StrangersFiles &) = delete;
    StrangersFiles &operator=(const StrangersFiles &) = delete;
    ~StrangersFiles();

    // False when a lease is held on a file of the job. The kernel ends it within 45 seconds, so the job had better wait.
    [[nodiscard]] bool open(const QString &job);

private:
    bool openItem(const platform::FolderHandle &folder, const QByteArray &name, int level);

    std::vector<int> m_files;
};
