#pragma once

#include "corekit/tickets/ijt.h"

#include <QString>
#include <QStringList>

namespace ZECore {

// The right to change one job, its files and its ticket. There is one for each job, and FileManager::claim() hands it out. It can
// be moved and gives itself back; the folders that the job has reached meanwhile are told then.
class JobClaim
{
public:
    // A claim that was refused.
    JobClaim() = default;
    JobClaim(JobClaim &&) noexcept;
    JobClaim &operator=(JobClaim &&) noexcept;
    ~JobClaim();

    explicit operator bool() const { return !m_jobId.isEmpty(); }

    // The job's ticket as it stands; null for a job without one.
    const IJT &ticket() const { return m_ticket; }

    // Writes a ticket for the same job and the same file, and flushes it to disk.
    [[nodiscard]] bool save(const IJT &);

    // For a job that has turned up under another path. Later steps work on that file, and leave alone whatever has the former
    // path. In another folder the connection that it had chosen counts no longer. Nothing is written yet.
    void noteMovedTo(const QString &path);

    // For a job that is gone.
    bool removeTicket();

    void release();

    // The first half of release(): somebody else may claim the job. The folders that it has reached are not told yet.
    void giveBack();

private:
    friend class FileManager;
    friend class JobStep;

    JobClaim(const QString &jobId, const IJT &ticket);

    QString m_jobId;
    IJT m_ticket;

    // The paths under which this claim's steps have put jobs into folders.
    QStringList m_reached;
};

} // namespace ZECore
