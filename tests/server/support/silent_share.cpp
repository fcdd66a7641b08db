#include "server/support/silent_share.h"

#include <QFile>

#include <fcntl.h>
#include <linux/fuse.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace {

// FUSE_STATX, which older headers lack. When it is refused, the kernel uses FUSE_GETATTR.
constexpr uint32_t newerGetAttributes = 52;

constexpr fuse_attr folder{.ino = 2, .mode = S_IFDIR | 0755, .nlink = 2};

template<typename Content>
QByteArray bytesOf(const Content &content)
{
    return {reinterpret_cast<const char *>(&content), sizeof content};
}

// Nothing is kept in the kernel's cache, so that each question reaches the server.
QByteArray contentFor(uint32_t call)
{
    switch (call) {
    case FUSE_INIT:
        return bytesOf(fuse_init_out{.major = FUSE_KERNEL_VERSION, .minor = FUSE_KERNEL_MINOR_VERSION, .max_write = 4096});
    case FUSE_LOOKUP:
        return bytesOf(fuse_entry_out{.nodeid = 2, .attr = folder});
    case FUSE_GETATTR:
        return bytesOf(fuse_attr_out{.attr = folder});
    case FUSE_OPENDIR:
        return bytesOf(fuse_open_out{});
    default:
        return {};
    }
}

int errorFor(uint32_t call, const char *argument)
{
    if (call == newerGetAttributes)
        return ENOSYS;
    return call == FUSE_LOOKUP && qstrcmp(argument, "lost") == 0 ? EHOSTDOWN : 0;
}

} // namespace

SilentShare::SilentShare(const QString &mountPoint, int answers)
    : m_point(QFile::encodeName(mountPoint)), m_device(::open("/dev/fuse", O_RDWR | O_CLOEXEC))
{
    const QByteArray options = "rootmode=40000,user_id=0,group_id=0,fd=" + QByteArray::number(m_device);
    m_isMounted = ::mount("share", m_point, "fuse", 0, options.constData()) == 0;
    if (m_isMounted && answers > 0)
        m_server = std::jthread([this, answers] { answer(answers); });
}

SilentShare::~SilentShare()
{
    if (m_isMounted)
        ::umount2(m_point, MNT_FORCE); // Ends all calls, also that of our thread.
    if (m_server.joinable())
        m_server.join();
    ::close(m_device);
    if (m_isMounted)
        ::umount2(m_point, MNT_DETACH);
}

void SilentShare::answer(int calls) const
{
    QByteArray call(2 * FUSE_MIN_READ_BUFFER, 0);
    while (calls > 0 && ::read(m_device, call.data(), size_t(call.size())) > 0) {
        fuse_in_header header;
        std::memcpy(&header, call.constData(), sizeof header);
        const bool wantsAnswer = header.opcode != FUSE_FORGET && header.opcode != FUSE_BATCH_FORGET;
        if (!wantsAnswer)
            continue;
        const int error = errorFor(header.opcode, call.constData() + sizeof header);
        const QByteArray content = error == 0 ? contentFor(header.opcode) : QByteArray();
        const fuse_out_header result{
            .len = uint32_t(sizeof(fuse_out_header) + content.size()), .error = -error, .unique = header.unique};
        const QByteArray text = bytesOf(result) + content;
        if (::write(m_device, text, size_t(text.size())) < 0)
            return;
        --calls;
    }
}
