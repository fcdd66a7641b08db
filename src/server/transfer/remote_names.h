#pragma once

#include "corekit/base/lease.h"

#include <QHash>
#include <QSet>
#include <QString>

#include <mutex>
#include <optional>
#include <stop_token>

// A job that has got a name on a server.
struct NamedJob
{
    // Its arrival stamp: the later job has the greater one.
    quint64 arrival = 0;

    // The size of a file, and 0 for a folder.
    qint64 bytes = 0;
};

// The names that our jobs have got on servers, or are just about to get. Two jobs of one name would become one file, and an old
// job must not replace the one that corrects it. Any thread.
class RemoteNames
{
public:
    // Waits for some seconds until no other job looks at the place or writes there. The lease is empty when that takes longer,
    // and after a stop request.
    [[nodiscard]] static ZECore::Lease take(const QString &place, std::stop_token);

    // Who takes the place, tells which job has got it.
    void noteJob(const QString &place, const NamedJob &);

    // The job that has got the place last. Empty when it was none of ours, or long ago.
    std::optional<NamedJob> lastJobAt(const QString &place) const;

    // An account that may make folders and not remove them. A lock that it makes stays for ever.
    void noteLastingFolders(const QString &account);

    bool hasLastingFolders(const QString &account) const;

private:
    mutable std::mutex m_mutex;

    // When the first is full, it replaces the second.
    QHash<QString, NamedJob> m_latestJobs;
    QHash<QString, NamedJob> m_earlierJobs;

    QSet<QString> m_accountsWithLastingFolders;
};
