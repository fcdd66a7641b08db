#include "server/transfer/name_locks.h"

#include <QDeadlineTimer>

#include <thread>

using namespace Qt::StringLiterals;
using namespace ZECore;

// A name is taken within a second. A lock that stays longer was left by a broken connection.
static constexpr std::chrono::seconds longestNaming(10);

// Who waits asks less and less often.
static constexpr std::chrono::milliseconds firstPause(200);
static constexpr std::chrono::milliseconds longestPause(1000);

// Others have waited for an old lock as long, and would take a new one for it. So each of them may try first.
static constexpr std::chrono::milliseconds restAfterRemoval(3000);

// The first refusals may come from a lock that was given back just then.
static constexpr int refusalsThatAreMeant = 3;

NameLocks::NameLocks(FtpManager &server, const FtpAccess &access, RemoteNames &names, ILogInterface &log)
    : m_server(server), m_names(names), m_log(log),
      m_account(access.login + u'@' + access.server + u':' + QString::number(access.port))
{
}

std::optional<Lease> NameLocks::take(const QString &path)
{
    const QString lock = path + FtpManager::partSuffix;
    QDeadlineTimer end(longestNaming);
    std::chrono::milliseconds pause = firstPause;
    int refusals = 0;
    while (refusals < refusalsThatAreMeant && !m_names.hasLastingFolders(m_account)) {
        if (m_server.makeDir(lock))
            return Lease([this, lock] { remove(lock); });
        const bool isAnswered = m_server.wasRefused();
        if (m_server.isAborted() || (!isAnswered && end.hasExpired()))
            return std::nullopt;
        if (isAnswered && !m_server.isDirExists(lock) && m_server.wasRefused()) {
            ++refusals;
            continue;
        }
        // When the connection was lost, the lock may be our own.
        if (end.hasExpired()) {
            remove(lock);
            end.setRemainingTime(longestNaming);
            pause = restAfterRemoval;
        }
        std::this_thread::sleep_for(pause);
        pause = std::min(2 * pause, longestPause);
    }
    return Lease();
}

void NameLocks::remove(const QString &lock)
{
    const std::optional<bool> isRemoved = m_server.discardEmptyDir(lock);
    const bool isLeft = !isRemoved || (!*isRemoved && m_server.isDirExists(lock));
    if (isLeft && isRemoved)
        m_names.noteLastingFolders(m_account);
    if (isLeft)
        m_log.log(LogType::Warning, u"Can't remove folder '%1' on FTP server"_s, readableRemotePath(lock));
}
