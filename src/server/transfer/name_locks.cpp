#include "server/transfer/name_locks.h"

#include <QDeadlineTimer>

#include <thread>

using namespace Qt::StringLiterals;
using namespace ZECore;

// A name is taken within a second. A lock that stays longer was left by a broken connection.
static constexpr std::chrono::seconds longestNaming(10);

static constexpr std::chrono::milliseconds tryLockAgainAfter(200);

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
    int refusals = 0;
    while (refusals < refusalsThatAreMeant && !m_names.hasLastingFolders(m_account)) {
        if (m_server.makeDir(lock))
            return Lease([this, lock] { remove(lock); });
        const bool isOfOther = m_server.wasRefused() && m_server.isDirExists(lock);
        if (!m_server.wasRefused() && !isOfOther)
            return std::nullopt;
        if (!isOfOther) {
            ++refusals;
        } else if (end.hasExpired()) {
            remove(lock);
            end.setRemainingTime(longestNaming);
        } else {
            std::this_thread::sleep_for(tryLockAgainAfter);
        }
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
