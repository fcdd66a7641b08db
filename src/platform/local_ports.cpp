/*
 * Finds out who listens on a TCP port by way of socket inodes. socketsListeningOn() takes the
 * inode and the user of each listener from the kernel's tables for IPv4 and IPv6, and
 * holdsSocket() looks for that inode among the open files of the process. One match is enough for
 * portHolder().
 */
#include "platform/local_ports.h"

#include <QFile>
#include <QFileInfo>

#include <algorithm>
#include <filesystem>

using namespace Qt::StringLiterals;

namespace platform {

namespace {

struct ListeningSocket
{
    uint user = 0;
    QByteArray inode;
};

QList<ListeningSocket> socketsListeningOn(quint16 port)
{
    enum Column { LocalAddress = 1, State = 3, User = 7, Inode = 9 };
    constexpr char listeningState[] = "0A";
    // The tables write ports as four hexadecimal digits: 8080 is looked for as ":1F90".
    const QByteArray addressEnd = QString::asprintf(":%04X", port).toLatin1();
    QList<ListeningSocket> sockets;
    for (const QString &path : {u"/proc/net/tcp"_s, u"/proc/net/tcp6"_s}) {
        QFile table(path);
        if (!table.open(QIODevice::ReadOnly))
            continue;
        for (const QByteArray &line : table.readAll().split('\n')) {
            const QList<QByteArray> fields = line.simplified().split(' ');
            if (fields.size() > Inode && fields[State] == listeningState && fields[LocalAddress].endsWith(addressEnd))
                sockets.append({fields[User].toUInt(), fields[Inode]});
        }
    }
    return sockets;
}

bool holdsSocket(const ProcessRef &process, const ListeningSocket &socket)
{
    namespace fs = std::filesystem;
    const QString folder = u"/proc/%1"_s.arg(process.pid);
    // A link in the fd folder names its socket by inode, as in "socket:[4711]".
    const fs::path target = ("socket:[" + socket.inode + ']').toStdString();
    std::error_code error;
    for (fs::directory_iterator file(folder.toStdString() + "/fd", error), end; file != end; file.increment(error)) {
        if (fs::read_symlink(file->path(), error) == target)
            return true;
        // Leaves before increment() overwrites the error, which the last line needs.
        if (error == std::errc::permission_denied)
            break;
    }
    // Reached without a match. Only when the files couldn't be seen does the owner of the process
    // decide; after a full search the answer is false.
    return error == std::errc::permission_denied && QFileInfo(folder).ownerId() == socket.user;
}

} // namespace

PortHolder portHolder(quint16 port, const ProcessRef &process)
{
    const QList<ListeningSocket> sockets = socketsListeningOn(port);
    if (sockets.isEmpty())
        return PortHolder::Nobody;
    const bool isHolder = std::ranges::any_of(sockets, [&](const auto &socket) { return holdsSocket(process, socket); });
    return isHolder ? PortHolder::ThisProcess : PortHolder::AnotherProcess;
}

} // namespace platform
