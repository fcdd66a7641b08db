#include "foundation/files/bytes.h"

#include "foundation/errors/exception.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>

static constexpr std::size_t kMappedFrom = 64 * 1024;
static constexpr std::size_t kReleasedFrom = 512 << 20;

// The size of all files that the process has mapped.
static std::atomic<std::size_t> mappedBytes = 0;

GBytes::GBytes(std::string owned)
{
    const auto kept = std::make_shared<const std::string>(std::move(owned));
    view_ = *kept;
    keeper_ = kept;
}

GBytes GBytes::Part(std::size_t from, std::size_t count) const
{
    return {keeper_, view_.substr(std::min(from, view_.size()), count), isMapped_};
}

void GBytes::LeaveMemory() const noexcept
{
    const auto *const mapping = static_cast<const char *>(keeper_.get());
    if (isMapped_ && mappedBytes > kReleasedFrom)
        ::madvise(const_cast<char *>(mapping), view_.data() + view_.size() - mapping, MADV_DONTNEED);
}

// Reads to the end rather than to the stated size, since files below /proc report none.
static std::string readFile(int file, std::size_t size)
{
    std::string bytes(size + 1, '\0');
    for (std::size_t filled = 0;;) {
        const ssize_t count = ::read(file, bytes.data() + filled, bytes.size() - filled);
        if (count < 0 && errno == EINTR)
            continue;
        if (count < 0)
            throw GSystemException();
        filled += count;
        if (count == 0) {
            bytes.resize(filled);
            return bytes;
        }
        if (filled == bytes.size())
            bytes.resize(2 * filled);
    }
}

GBytes GBytes::OfFile(const GPathName &file)
{
    const GExceptionContext context(file.GetNativeString());
    const int descriptor = ::open(file.GetNativeString().c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0)
        throw GSystemException();
    const std::shared_ptr<const void> closer(nullptr, [descriptor](const void *) { ::close(descriptor); });

    struct stat status;
    if (::fstat(descriptor, &status) != 0)
        throw GSystemException();
    const auto size = static_cast<std::size_t>(status.st_size);
    if (!S_ISREG(status.st_mode) || size < kMappedFrom)
        return GBytes(readFile(descriptor, S_ISREG(status.st_mode) ? size : 0));
    void *const address = ::mmap(nullptr, size, PROT_READ, MAP_SHARED, descriptor, 0);
    // Some file systems can't map files, and the system limits the number of mappings of a process.
    if (address == MAP_FAILED)
        return GBytes(readFile(descriptor, size));
    mappedBytes += size;
    const std::shared_ptr<const void> mapping(address, [size](void *mapped) {
        ::munmap(mapped, size);
        mappedBytes -= size;
    });
    return {mapping, {static_cast<const char *>(address), size}, true};
}
