#include "foundation/files/path_name.h"

#include "foundation/errors/exception.h"
#include "foundation/files/places.h"
#include "foundation/text/messages.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>

// ---- the text of a path

GPathName::GPathName(std::string_view native)
{
    path_.reserve(native.size());
    if (native.starts_with('/'))
        path_.push_back('/');
    while (!native.empty()) {
        const auto part = native.substr(0, native.find('/'));
        native.remove_prefix(std::min(part.size() + 1, native.size()));
        if (part.empty() || part == ".")
            continue;
        if (!path_.empty() && path_.back() != '/')
            path_ += '/';
        path_ += part;
    }
}

GPathName GPathName::FromURL(std::string_view url)
{
    if (url.starts_with("http://") || url.starts_with("ftp://"))
        throw GSimpleException(GError::URLNotSupported);
    return GPathName(url);
}

bool GPathName::IsRelative() const
{
    return !path_.starts_with('/');
}

void GPathName::CheckAbsolute() const
{
    if (IsRelative())
        throw GSimpleException(GError::InvalidPath);
}

std::string GPathName::GetFileName() const
{
    return path_.substr(path_.rfind('/') + 1);
}

void GPathName::SetFileName(std::string_view name)
{
    *this = GetFolder().Join(name);
}

// Returns the position of the extension's ".", or the end when there is none.
static std::size_t findExtension(std::string_view fileName)
{
    const auto point = fileName.rfind('.');
    return point == 0 || point == std::string_view::npos ? fileName.size() : point;
}

std::string GPathName::GetBaseName() const
{
    const std::string name = GetFileName();
    return name.substr(0, findExtension(name));
}

std::string GPathName::GetExtension() const
{
    const std::string name = GetFileName();
    const auto point = findExtension(name);
    return point < name.size() ? name.substr(point + 1) : std::string();
}

void GPathName::SetExtension(std::string_view extension)
{
    const std::string name = GetFileName();
    if (name.empty())
        return;
    path_.resize(path_.size() - name.size() + findExtension(name));
    path_ += '.';
    path_ += extension;
}

GPathName GPathName::GetFolder() const
{
    const auto slash = path_.rfind('/');
    if (slash == std::string::npos)
        return {};
    return GPathName(std::string_view(path_).substr(0, slash == 0 ? 1 : slash));
}

GPathName GPathName::Join(std::string_view relative) const
{
    if (relative.starts_with('/'))
        throw GSimpleException(GError::PathNotRelative);
    return GPathName(path_.empty() ? std::string(relative) : path_ + '/' + std::string(relative));
}

std::string GPathName::ReplaceIllegalFileNameChars(std::string name, char replacement)
{
    constexpr std::string_view illegal = ":/\\*?\"<>|";
    for (char &character : name)
        if (character == '\0' || illegal.find(character) != illegal.npos)
            character = replacement;
    return name;
}

// ---- the file behind it

// Runs an operation of the standard library, and reports its failure as ours.
template<class Operation>
static auto runFileOperation(const std::string &path, Operation operation)
{
    const GExceptionContext context(path);
    try {
        return operation();
    } catch (const std::filesystem::filesystem_error &error) {
        throw GSystemException(error.code().value());
    }
}

GPathName GPathName::GetCurrentFolder()
{
    return runFileOperation({}, [] { return GPathName(std::filesystem::current_path().native()); });
}

GPathName GPathName::GetProcessFile()
{
    return GPathName("/proc/self/exe").ResolveIfLink();
}

GPathName GPathName::ResolveIfLink() const
{
    return runFileOperation(path_, [this] {
        return std::filesystem::is_symlink(path_) ? GPathName(std::filesystem::weakly_canonical(path_).native()) : *this;
    });
}

static mode_t getKind(const std::string &path)
{
    struct stat status;
    if (::stat(path.c_str(), &status) == 0)
        return status.st_mode & S_IFMT;
    if (errno == ENOENT || errno == ENOTDIR)
        return 0;
    throw GSystemException();
}

bool GPathName::IsFile() const
{
    const GExceptionContext context(path_);
    const mode_t kind = getKind(path_);
    return kind != 0 && kind != S_IFDIR;
}

bool GPathName::IsFolder() const
{
    const GExceptionContext context(path_);
    return getKind(path_) == S_IFDIR;
}

bool GPathName::CreateFolder() const
{
    return runFileOperation(path_, [this] { return std::filesystem::create_directories(path_); });
}

bool GPathName::CreateNewFile() const
{
    if (!GetFolder().IsEmpty())
        GetFolder().CreateFolder();
    const GExceptionContext context(path_);
    const int descriptor = ::open(path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, DEFFILEMODE);
    if (descriptor < 0 && errno == EEXIST)
        return false;
    if (descriptor < 0 || ::close(descriptor) != 0)
        throw GSystemException();
    return true;
}

// Returns false, with errno set, when the file cannot be renamed or the target exists.
static bool renameWithoutReplacing(const std::string &from, const std::string &to)
{
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return true;
    // NFS doesn't know this flag. A link doesn't replace a file either.
    const bool lacksFlag = errno == EINVAL;
    return lacksFlag && ::link(from.c_str(), to.c_str()) == 0 && ::unlink(from.c_str()) == 0;
}

void GPathName::RenameFile(std::string_view name)
{
    constexpr int movingMessage = 40075;
    const GPathName target = GetFolder().Join(name);
    const GExceptionContext context(Substitute(GetMessage(movingMessage), std::vector{path_, target.path_}));
    if (!IsFile())
        throw GSystemException(ENOENT);
    if (!renameWithoutReplacing(path_, target.path_))
        throw GSystemException();
    *this = target;
}

using std::filesystem::perms;
static constexpr perms anyWriting = perms::owner_write | perms::group_write | perms::others_write;

bool GPathName::IsReadOnly() const
{
    return runFileOperation(path_, [this] { return (std::filesystem::status(path_).permissions() & anyWriting) == perms::none; });
}

void GPathName::SetReadOnly(bool readOnly) const
{
    runFileOperation(path_, [this, readOnly] {
        if (readOnly)
            std::filesystem::permissions(path_, anyWriting, std::filesystem::perm_options::remove);
        else
            std::filesystem::permissions(path_, perms::owner_write, std::filesystem::perm_options::add);
    });
}

bool GPathName::DeleteFile() const
{
    const GExceptionContext context(path_);
    if (::unlink(path_.c_str()) == 0)
        return true;
    if (errno == ENOENT || errno == EISDIR)
        return false;
    throw GSystemException();
}

// The copy is made beside the target, which therefore is there whole or not at all.
void GPathName::CopyFile(const GPathName &target, bool overwrite) const
{
    constexpr int copyingMessage = 40076;
    const GExceptionContext context(Substitute(GetMessage(copyingMessage), std::vector{path_, target.path_}));
    if (!target.GetFolder().IsEmpty())
        target.GetFolder().CreateFolder();
    const GPathName copy = MakeUniqueTempPath(GPathName(target.path_ + ".XXXXXX"));
    std::error_code error;
    std::filesystem::copy_file(path_, copy.path_, std::filesystem::copy_options::overwrite_existing, error);
    if (!error && overwrite && ::rename(copy.path_.c_str(), target.path_.c_str()) == 0)
        return;
    if (!error && !overwrite && renameWithoutReplacing(copy.path_, target.path_))
        return;
    const int cause = error ? error.value() : errno;
    ::unlink(copy.path_.c_str());
    throw GSystemException(cause);
}

GDateTime GPathName::GetModificationTime() const
{
    const GExceptionContext context(path_);
    struct stat status;
    if (::stat(path_.c_str(), &status) != 0)
        throw GSystemException();
    return GDateTime(std::chrono::sys_seconds(std::chrono::seconds(status.st_mtime)));
}

GDateTime GPathName::GetCreationTime() const
{
    const GExceptionContext context(path_);
    struct statx status = {};
    if (::statx(AT_FDCWD, path_.c_str(), 0, STATX_BTIME, &status) != 0)
        throw GSystemException();
    if (!(status.stx_mask & STATX_BTIME))
        return GetModificationTime();
    return GDateTime(std::chrono::sys_seconds(std::chrono::seconds(status.stx_btime.tv_sec)));
}
