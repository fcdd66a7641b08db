/*
 * Writes a file so that its target is either the old one or the complete new one. The constructor
 * checks the target and opens a file beside it, Write collects bytes in a buffer, and WriteOut
 * hands them to the system. GetWritten, Patch and Commit call WriteOut first, because the file
 * lacks what is still in the buffer. Commit then moves the file to its target, by a link if it has
 * no name and by a rename if it has one. AppendToFile stands apart and changes a file in place.
 */
#include "foundation/streams/output_file.h"

#include "foundation/errors/exception.h"
#include "foundation/files/places.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <optional>

static constexpr std::size_t kBufferSize = 1 << 20;
static constexpr std::size_t kDirectFrom = 64 * 1024;

struct GFileOutStream::Imp
{
    GPathName target;
    // The path is empty while the file has no name. Such a file vanishes however the program ends.
    GUniqueFile file;
    GExisting existing;
    std::string buffer;
    bool committed = false;

    void WriteOut(std::string_view more);
    void KeepOwnerAndMode(const struct stat &replaced) const;
    bool GiveName(const GPathName &name) const;
    bool TakeFreePlace() const;
    void TakePlace();
};

static GPathName getTemporaryPattern(const GPathName &target)
{
    // File systems limit a name to 255 bytes.
    constexpr std::size_t longestPart = 200;
    // At most 200 bytes of the name and 16 of the ending make 216, which is within the limit.
    return target.GetFolder().Join(target.GetFileName().substr(0, longestPart) + "_SavingDoc_XXXXX");
}

// The file must be in the target's folder, since a link or a rename cannot cross file systems. If
// the system refuses a file without a name, for whatever reason, one with a name is tried.
static GUniqueFile openBeside(const GPathName &target)
{
    const std::string folder = target.GetFolder().IsEmpty() ? "." : target.GetFolder().GetNativeString();
    const int descriptor = ::open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0666);
    return descriptor >= 0 ? GUniqueFile{{}, descriptor} : OpenUniqueFile(getTemporaryPattern(target), 0666);
}

// Gives the status of a regular, writable file at the target, or nullopt if none can be found. It
// throws for folders, devices and the like.
static std::optional<struct stat> getReplaceable(const GPathName &target)
{
    const char *const path = target.GetNativeString().c_str();
    struct stat status;
    if (::stat(path, &status) != 0)
        return std::nullopt;
    if (!S_ISREG(status.st_mode))
        throw GSystemException(S_ISDIR(status.st_mode) ? EISDIR : EEXIST);
    // A rename needs rights to the folder only, so without this check a write-protected file would
    // be replaced.
    if (::access(path, W_OK) != 0)
        throw GSystemException();
    return status;
}

GFileOutStream::GFileOutStream(const GPathName &target, GExisting existing)
{
    const GExceptionContext context(target.GetNativeString());
    // The file that a link leads to is replaced, not the link.
    const GPathName real = target.ResolveIfLink();
    // Called for its exceptions: a target that cannot be replaced is reported before anything is
    // written.
    getReplaceable(real);
    imp_ = std::make_unique<Imp>(real, openBeside(real), existing);
    imp_->buffer.reserve(kBufferSize);
}

GFileOutStream::~GFileOutStream()
{
    ::close(imp_->file.descriptor);
    // A file without a name is gone once its descriptor is closed; one with a name must be
    // deleted.
    if (!imp_->committed && !imp_->file.path.IsEmpty())
        ::unlink(imp_->file.path.GetNativeString().c_str());
}

// Writes the buffer and the bytes that follow it.
void GFileOutStream::Imp::WriteOut(std::string_view more)
{
    // Both pieces go out in one call and in order, without copying the second into the buffer.
    std::array<iovec, 2> pieces = {{{buffer.data(), buffer.size()}, {const_cast<char *>(more.data()), more.size()}}};
    while (pieces[0].iov_len + pieces[1].iov_len > 0) {
        const ssize_t written = ::writev(file.descriptor, pieces.data(), pieces.size());
        if (written < 0 && errno == EINTR)
            continue;
        if (written < 0) {
            const GExceptionContext context(target.GetNativeString());
            throw GSystemException();
        }
        std::size_t left = written;
        // The system may take less than it was offered. With pieces of 100 and 50 bytes and 120
        // written, the first drops to 0 and the second to 30, and the loop goes on from there.
        for (iovec &piece : pieces) {
            const std::size_t done = std::min(left, piece.iov_len);
            piece.iov_base = static_cast<char *>(piece.iov_base) + done;
            piece.iov_len -= done;
            left -= done;
        }
    }
    buffer.clear();
}

void GFileOutStream::Write(std::string_view bytes)
{
    position_ += bytes.size();
    // With 1,000,000 bytes in the buffer, 60,000 more would pass its 1,048,576, so all of them are
    // written at once. The buffer thus does not outgrow what was reserved.
    if (bytes.size() >= kDirectFrom || imp_->buffer.size() + bytes.size() > kBufferSize)
        imp_->WriteOut(bytes);
    else
        imp_->buffer += bytes;
}

static std::string getDescriptorPath(int descriptor)
{
    return "/proc/self/fd/" + std::to_string(descriptor);
}

GBytes GFileOutStream::GetWritten()
{
    imp_->WriteOut({});
    // The path through the descriptor works even while the file has no name.
    return GBytes::OfFile(GPathName(getDescriptorPath(imp_->file.descriptor)));
}

static void writeAt(int descriptor, std::uint64_t position, std::string_view bytes)
{
    while (!bytes.empty()) {
        const ssize_t written = ::pwrite(descriptor, bytes.data(), bytes.size(), static_cast<off_t>(position));
        if (written < 0 && errno == EINTR)
            continue;
        if (written < 0)
            throw GSystemException();
        position += written;
        bytes.remove_prefix(written);
    }
}

void GFileOutStream::Patch(std::uint64_t position, std::string_view bytes)
{
    imp_->WriteOut({});
    // Writing at a position leaves the descriptor's own offset alone, so the next Write still
    // appends at the end.
    writeAt(imp_->file.descriptor, position, bytes);
}

// Only root may give a file away: whoever else saves becomes its owner, and the group is kept where possible. In a container the
// owner and the group may be unknown, which the system reports as EINVAL.
void GFileOutStream::Imp::KeepOwnerAndMode(const struct stat &replaced) const
{
    if (::fchown(file.descriptor, replaced.st_uid, replaced.st_gid) != 0 &&
        ::fchown(file.descriptor, static_cast<uid_t>(-1), replaced.st_gid) != 0 && errno != EPERM && errno != EINVAL)
        throw GSystemException();
    // The mode comes after the owner, because a change of owner can clear the set-ID bits.
    if (::fchmod(file.descriptor, replaced.st_mode & 07777) != 0)
        throw GSystemException();
}

// Returns false when that name is taken.
bool GFileOutStream::Imp::GiveName(const GPathName &name) const
{
    const std::string self = getDescriptorPath(file.descriptor);
    // The path in /proc is a symbolic link; the flag makes the new name lead to the open file
    // instead of to that link. A link does not replace a file, so EEXIST means that the name is
    // taken.
    if (::linkat(AT_FDCWD, self.c_str(), AT_FDCWD, name.GetNativeString().c_str(), AT_SYMLINK_FOLLOW) == 0)
        return true;
    if (errno != EEXIST)
        throw GSystemException();
    return false;
}

// Returns false when there is a file at the target.
bool GFileOutStream::Imp::TakeFreePlace() const
{
    if (file.path.IsEmpty())
        return GiveName(target);
    const auto &from = file.path.GetNativeString();
    const auto &to = target.GetNativeString();
    // Network disks don't know this flag. A link doesn't replace a file either.
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0 ||
        (errno == EINVAL && ::link(from.c_str(), to.c_str()) == 0 && ::unlink(from.c_str()) == 0))
        return true;
    if (errno == EEXIST || getReplaceable(target))
        return false;
    // Some disks have no links, so that this check is all there is.
    if (::rename(from.c_str(), to.c_str()) != 0)
        throw GSystemException();
    return true;
}

void GFileOutStream::Imp::TakePlace()
{
    if (const auto replaced = getReplaceable(target)) {
        KeepOwnerAndMode(*replaced);
        // The new content must be on the disk before the old file goes, or a crash could lose
        // both.
        if (::fdatasync(file.descriptor) != 0)
            throw GSystemException();
    }
    // A link cannot replace a file, so a file without a name first gets a temporary one and is
    // then renamed over the target. The loop starts again if another program takes that name
    // between the delete and the link.
    while (file.path.IsEmpty()) {
        if (GiveName(target))
            return;
        const GPathName name = MakeUniqueTempPath(getTemporaryPattern(target));
        name.DeleteFile();
        if (GiveName(name))
            file.path = name;
    }
    if (::rename(file.path.GetNativeString().c_str(), target.GetNativeString().c_str()) != 0)
        throw GSystemException();
}

void GFileOutStream::Commit()
{
    const GExceptionContext context(imp_->target.GetNativeString());
    imp_->WriteOut({});
    // A network disk reports a failed write only when a descriptor of the file is closed.
    if (const int copy = ::dup(imp_->file.descriptor); copy < 0 || ::close(copy) != 0)
        throw GSystemException();
    if (imp_->existing == GExisting::Replace)
        imp_->TakePlace();
    else if (!imp_->TakeFreePlace())
        throw GSystemException(EEXIST);
    // Stays false if a step above throws, so that the destructor deletes a temporary name.
    imp_->committed = true;
}

void AppendToFile(const GPathName &file, std::string_view bytes)
{
    const GExceptionContext context(file.GetNativeString());
    // The mode "r+" requires that the file exists and keeps its content.
    const std::unique_ptr<FILE, int (*)(FILE *)> opened(std::fopen(file.GetNativeString().c_str(), "r+e"), std::fclose);
    if (!opened)
        throw GSystemException();
    const int descriptor = ::fileno(opened.get());
    const off_t length = ::lseek(descriptor, 0, SEEK_END);
    if (length < 0)
        throw GSystemException();
    try {
        writeAt(descriptor, length, bytes);
        if (::fdatasync(descriptor) != 0)
            throw GSystemException();
    } catch (const GSystemException &) {
        // Cuts off what was written in part before the error is passed on. If that fails too, its
        // own error is thrown instead.
        if (::ftruncate(descriptor, length) != 0)
            throw GSystemException();
        throw;
    }
}
