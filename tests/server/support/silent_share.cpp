/*
 * Plays the server of a FUSE file system by hand, without a FUSE library. The constructor opens
 * the device and mounts the share; a thread then reads the kernel's calls and answers as many as
 * were asked for. After that nobody reads the device, so that callers hang until the destructor
 * breaks the connection. The answers depend only on the call, on the name that is looked up and on
 * whether "replaced" was looked up before.
 */
#include "server/support/silent_share.h"

#include <QFile>

#include <fcntl.h>
#include <linux/fuse.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>

namespace {

// FUSE_STATX, which older headers lack. When it is refused, the kernel uses FUSE_GETATTR.
constexpr uint32_t newerGetAttributes = 52;

// The numbers begin at 2 because 1 is the root folder of every FUSE mount. The order counts:
// whatever is greater than Folder is a file.
enum Item : uint64_t { Folder = 2, OldFile, NewFile };

fuse_attr attributesOf(uint64_t item)
{
    const bool isFile = item > Folder;
    return {.ino = isFile ? item : Folder, .mode = isFile ? S_IFREG | 0644u : S_IFDIR | 0755u, .nlink = isFile ? 1u : 2u};
}

template<typename Content>
QByteArray bytesOf(const Content &content)
{
    return {reinterpret_cast<const char *>(&content), sizeof content};
}

// Nothing but the file's name is kept in the kernel's cache, so that each question reaches the server.
QByteArray contentFor(uint32_t call, uint64_t item)
{
    switch (call) {
    case FUSE_INIT:
        return bytesOf(fuse_init_out{.major = FUSE_KERNEL_VERSION, .minor = FUSE_KERNEL_MINOR_VERSION, .max_write = 4096});
    case FUSE_LOOKUP:
        return bytesOf(fuse_entry_out{.nodeid = item, .entry_valid = item == Folder ? 0u : 60u, .attr = attributesOf(item)});
    case FUSE_GETATTR:
        return bytesOf(fuse_attr_out{.attr = attributesOf(item)});
    case FUSE_OPEN:
    case FUSE_OPENDIR:
        return bytesOf(fuse_open_out{});
    default:
        return {};
    }
}

int errorFor(uint32_t call, const char *argument, uint64_t item)
{
    if (call == newerGetAttributes)
        return ENOSYS;
    // The old file can be found, but any later call on it fails as on a network share whose file
    // was replaced meanwhile. A new lookup then leads to NewFile.
    if (call != FUSE_LOOKUP && item == OldFile)
        return ESTALE;
    return call == FUSE_LOOKUP && qstrcmp(argument, "lost") == 0 ? EHOSTDOWN : 0;
}

} // namespace

SilentShare::SilentShare(const QString &mountPoint, int answers)
    : m_point(QFile::encodeName(mountPoint)), m_device(::open("/dev/fuse", O_RDWR | O_CLOEXEC))
{
    const QByteArray options = "rootmode=40000,user_id=0,group_id=0,fd=" + QByteArray::number(m_device);
    m_isMounted = ::mount("share", m_point, "fuse", 0, options.constData()) == 0;
    // With 0 answers no thread is started, and the share is silent from its first call on.
    if (m_isMounted && answers > 0)
        m_server = std::jthread([this, answers] { answer(answers); });
}

SilentShare::~SilentShare()
{
    if (m_isMounted)
        ::umount2(m_point, MNT_FORCE); // Ends all calls, also that of our thread.
    // The forced unmount has to come before the join, because the thread may wait in read() for a
    // call that never comes. The device is closed only when the thread no longer uses it.
    if (m_server.joinable())
        m_server.join();
    ::close(m_device);
    if (m_isMounted)
        ::umount2(m_point, MNT_DETACH);
}

void SilentShare::answer(int calls) const
{
    QByteArray call(2 * FUSE_MIN_READ_BUFFER, 0);
    uint64_t file = OldFile;
    while (calls > 0 && ::read(m_device, call.data(), size_t(call.size())) > 0) {
        fuse_in_header header;
        std::memcpy(&header, call.constData(), sizeof header);
        const bool wantsAnswer = header.opcode != FUSE_FORGET && header.opcode != FUSE_BATCH_FORGET;
        // The kernel expects no reply to these two, so they don't count as answers either.
        if (!wantsAnswer)
            continue;
        const char *const argument = call.constData() + sizeof header;
        uint64_t item = header.nodeid;
        // The first lookup of "replaced" gives OldFile and sets the variable to NewFile, which
        // every later lookup gives. All other names are folders.
        if (header.opcode == FUSE_LOOKUP)
            item = qstrcmp(argument, "replaced") == 0 ? std::exchange(file, NewFile) : Folder;
        const int error = errorFor(header.opcode, argument, item);
        const QByteArray content = error == 0 ? contentFor(header.opcode, item) : QByteArray();
        // The kernel matches a reply to its call by "unique". An error is sent as a negative
        // number and without content.
        const fuse_out_header result{
            .len = uint32_t(sizeof(fuse_out_header) + content.size()), .error = -error, .unique = header.unique};
        const QByteArray text = bytesOf(result) + content;
        // The delay comes before the last answer is sent, and only if it is about the new file.
        if (calls == 1 && item == NewFile)
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        if (::write(m_device, text, size_t(text.size())) < 0)
            return;
        --calls;
    }
}
