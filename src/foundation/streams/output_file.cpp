#include "foundation/streams/output_file.h"

#include "foundation/errors/exception.h"
#include "foundation/files/places.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <filesystem>
#include <optional>

static constexpr std::size_t kBufferSize = 1 << 20, kDirectFrom = 64 * 1024;

struct GFileOutStream::Imp
{
    GPathName target;
    GUniqueFile file;
    std::string buffer;
    bool committed = false;

    void WriteOut(std::string_view more);
    void KeepOwnerAndMode(const struct stat &replaced) const;
};

// A link is written through: its target is what gets replaced.
static GPathName followLinks(const GPathName &target)
{
    std::error_code error;
    if (!std::filesystem::is_symlink(target.GetNativeString(), error))
        return target;
    const auto real = std::filesystem::weakly_canonical(target.GetNativeString(), error);
    return error ? target : GPathName(real.native());
}

static std::optional<struct stat> getReplaceable(const GPathName &target)
{
    const char *const path = target.GetNativeString().c_str();
    struct stat status;
    if (::stat(path, &status) != 0)
        return std::nullopt;
    if (!S_ISREG(status.st_mode))
        throw GSystemException(S_ISDIR(status.st_mode) ? EISDIR : EEXIST);
    if (::access(path, W_OK) != 0)
        throw GSystemException();
    return status;
}

GFileOutStream::GFileOutStream(const GPathName &target)
{
    const GExceptionContext context(target.GetNativeString());
    const GPathName real = followLinks(target);
    getReplaceable(real);
    const std::string name = real.GetFileName().substr(0, 200);
    auto file = OpenUniqueFile(real.GetFolder().Join(name + "_SavingDoc_XXXXX"), 0666);
    imp_ = std::make_unique<Imp>(real, std::move(file));
    imp_->buffer.reserve(kBufferSize);
}

GFileOutStream::~GFileOutStream()
{
    ::close(imp_->file.descriptor);
    if (!imp_->committed)
        ::unlink(imp_->file.path.GetNativeString().c_str());
}

// The buffer and what follows it, in one call where the system takes it.
void GFileOutStream::Imp::WriteOut(std::string_view more)
{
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
    if (bytes.size() >= kDirectFrom || imp_->buffer.size() + bytes.size() > kBufferSize)
        imp_->WriteOut(bytes);
    else
        imp_->buffer += bytes;
}

GBytes GFileOutStream::GetWritten()
{
    imp_->WriteOut({});
    return GBytes::OfFile(imp_->file.path);
}

void GFileOutStream::Patch(std::uint64_t position, std::string_view bytes)
{
    imp_->WriteOut({});
    while (!bytes.empty()) {
        const ssize_t written = ::pwrite(imp_->file.descriptor, bytes.data(), bytes.size(), static_cast<off_t>(position));
        if (written < 0 && errno == EINTR)
            continue;
        if (written < 0)
            throw GSystemException();
        position += written;
        bytes.remove_prefix(written);
    }
}

// Only root may give a file away: whoever else saves becomes its owner, and the group is kept where possible.
void GFileOutStream::Imp::KeepOwnerAndMode(const struct stat &replaced) const
{
    if (::fchown(file.descriptor, replaced.st_uid, replaced.st_gid) != 0 &&
        ::fchown(file.descriptor, static_cast<uid_t>(-1), replaced.st_gid) != 0 && errno != EPERM)
        throw GSystemException();
    if (::fchmod(file.descriptor, replaced.st_mode & 07777) != 0)
        throw GSystemException();
}

void GFileOutStream::Commit()
{
    const GExceptionContext context(imp_->target.GetNativeString());
    imp_->WriteOut({});
    if (const auto replaced = getReplaceable(imp_->target)) {
        imp_->KeepOwnerAndMode(*replaced);
        if (::fdatasync(imp_->file.descriptor) != 0)
            throw GSystemException();
    }
    const auto &from = imp_->file.path.GetNativeString(), &to = imp_->target.GetNativeString();
    if (::rename(from.c_str(), to.c_str()) != 0)
        throw GSystemException();
    imp_->committed = true;
}
