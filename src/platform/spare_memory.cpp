#include "platform/spare_memory.h"

#include <sys/mman.h>
#include <unistd.h>

namespace platform {

qint64 memoryForOneFile()
{
    return qint64(::sysconf(_SC_PHYS_PAGES)) * ::sysconf(_SC_PAGESIZE) / 4;
}

bool lacksMemory()
{
    constexpr size_t enoughForAJob = 64 << 20;
    void *memory = ::mmap(nullptr, enoughForAJob, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return memory == MAP_FAILED || ::munmap(memory, enoughForAJob) != 0;
}

} // namespace platform
