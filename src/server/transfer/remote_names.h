#pragma once

#include "corekit/base/lease.h"

#include <QSet>
#include <QString>

#include <mutex>
#include <stop_token>

// The names that our jobs are just about to get on servers. Two jobs of one name would become one file. Any thread.
class RemoteNames
{
public:
    // Waits for some seconds until no other job looks at the place or writes there. The lease is empty when that takes longer,
    // and after a stop request.
    [[nodiscard]] static ZECore::Lease take(const QString &place, std::stop_token);

    // An account that may make folders and not remove them. A lock that it makes stays for ever.
    void noteLastingFolders(const QString &account);

    bool hasLastingFolders(const QString &account) const;

private:
    mutable std::mutex m_mutex;

    QSet<QString> m_accountsWithLastingFolders;
};
