#include "services/local_socket.h"

#include <stdsoap2.h>

#include <cerrno>
#include <cstring>

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

namespace {

constexpr int longestQueue = 1024;

// An address holds 107 bytes, which the path of a folder may exceed. So it leads through the folder's handle.
class SocketAddress
{
public:
    explicit SocketAddress(const std::string &path)
        : m_folder(::open(path.substr(0, path.rfind('/')).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC))
    {
        const std::string name = "/proc/self/fd/" + std::to_string(m_folder) + path.substr(path.rfind('/'));
        name.copy(m_address.sun_path, sizeof m_address.sun_path - 1);
    }
    ~SocketAddress()
    {
        if (m_folder >= 0)
            ::close(m_folder);
    }
    SocketAddress(const SocketAddress &) = delete;
    SocketAddress &operator=(const SocketAddress &) = delete;

    const char *path() const { return m_address.sun_path; }
    const sockaddr *get() const { return reinterpret_cast<const sockaddr *>(&m_address); }
    static constexpr socklen_t size = sizeof(sockaddr_un);

private:
    const int m_folder;
    sockaddr_un m_address{AF_UNIX, {}};
};

// The group of the folder may call the service, whatever the umask is.
bool bindAndListen(int socket, const SocketAddress &address)
{
    constexpr mode_t forOwnerAndGroup = 0660;
    ::unlink(address.path());
    return ::bind(socket, address.get(), SocketAddress::size) == 0 && ::chmod(address.path(), forOwnerAndGroup) == 0 &&
           ::listen(socket, longestQueue) == 0;
}

} // namespace

int localSocket::listen(soap *context, const std::string &path)
{
    constexpr mode_t forOwnerAndGroup = 0770;
    ::mkdir(path.substr(0, path.rfind('/')).c_str(), forOwnerAndGroup);
    const int socket = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (socket >= 0 && bindAndListen(socket, SocketAddress(path))) {
        context->master = socket;
        return 0;
    }
    const int error = errno;
    if (socket >= 0)
        ::close(socket);
    return error;
}

int localSocket::accept(const soap *listener)
{
    return ::accept4(listener->master, nullptr, nullptr, SOCK_CLOEXEC);
}

int localSocket::connect(soap *context, const std::string &path)
{
    const int socket = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    // When the service hangs, its queue may be full.
    const timeval patience{context->connect_timeout, 0};
    if (socket >= 0)
        ::setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    if (socket >= 0 && ::connect(socket, SocketAddress(path).get(), SocketAddress::size) == 0)
        return socket;
    context->errnum = errno;
    soap_set_sender_error(context, std::strerror(context->errnum), "no connection to the service's socket", SOAP_TCP_ERROR);
    if (socket >= 0)
        ::close(socket);
    return -1;
}

bool localSocket::isOne(int connection)
{
    sockaddr_storage address{};
    socklen_t size = sizeof address;
    return ::getsockname(connection, reinterpret_cast<sockaddr *>(&address), &size) == 0 && address.ss_family == AF_UNIX;
}
