#include "platform/local_peer.h"

#include "platform/paths.h"

#include <QFile>

#include <grp.h>
#include <netinet/in.h>
#include <pwd.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <optional>
#include <vector>

namespace platform {

namespace {

// As /proc/net/tcp writes it: the address as the machine keeps it in memory, and the port as people do.
QByteArray inKernelForm(const sockaddr_in &address)
{
    return QString::asprintf("%08X:%04X", address.sin_addr.s_addr, ntohs(address.sin_port)).toLatin1();
}

// The other end is a connection of this machine too, with both addresses the other way round.
std::optional<uid_t> userOfPeer(int connection)
{
    sockaddr_in here{};
    sockaddr_in there{};
    socklen_t size = sizeof here;
    socklen_t otherSize = sizeof there;
    if (::getsockname(connection, reinterpret_cast<sockaddr *>(&here), &size) != 0 ||
        ::getpeername(connection, reinterpret_cast<sockaddr *>(&there), &otherSize) != 0 || here.sin_family != AF_INET)
        return std::nullopt;
    enum Column { User = 7, Inode = 9 };
    QFile table("/proc/net/tcp");
    if (!table.open(QIODevice::ReadOnly))
        return std::nullopt;
    // Line by line: strangers may have opened any number of connections, and each of ours asks in a thread of its own.
    const QByteArray ends = ' ' + inKernelForm(there) + ' ' + inKernelForm(here) + ' ';
    for (QByteArray line = table.readLine(); !line.isEmpty(); line = table.readLine()) {
        if (!line.contains(ends))
            continue;
        const QList<QByteArray> fields = line.simplified().split(' ');
        // A closed socket has no inode, and the table lists it as root's.
        if (fields.size() > Inode)
            return fields[Inode] == "0" ? std::nullopt : std::optional(uid_t(fields[User].toUInt()));
    }
    return std::nullopt;
}

bool sharesMachineFolder(uid_t user)
{
    struct stat folder;
    // Each connection has a thread of its own.
    std::vector<char> texts(1 << 14);
    passwd record{};
    passwd *entry = nullptr;
    if (::getpwuid_r(user, &record, texts.data(), texts.size(), &entry) != 0 || !entry ||
        ::stat(QFile::encodeName(specialFolderPath(SpecialFolder::MachineData)), &folder) != 0 || !(folder.st_mode & S_IWGRP))
        return false;
    constexpr int mostGroups = 256;
    int count = mostGroups;
    std::vector<gid_t> groups(size_t(count), 0);
    if (::getgrouplist(entry->pw_name, entry->pw_gid, groups.data(), &count) < 0)
        return false;
    groups.resize(size_t(count));
    return std::ranges::find(groups, folder.st_gid) != groups.end();
}

} // namespace

bool isOurPeer(int connection)
{
    const std::optional<uid_t> user = userOfPeer(connection);
    return user && (*user == ::geteuid() || *user == 0 || sharesMachineFolder(*user));
}

} // namespace platform
