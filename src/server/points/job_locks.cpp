#include "server/points/job_locks.h"

#include "corekit/jobs/ticket_store.h"

using namespace ZECore;

bool JobLocks::setLock(const Checkpoint &checkpoint, const QString &jobId, const QString &lockText)
{
    const std::lock_guard lock(m_mutex);
    JobClaim claim = checkpoint.claimJob(jobId);
    if (!claim)
        return false;
    IJT ticket = claim.ticket();
    // A job without a lock may have a reservation from an earlier checkpoint, which it has left without a replacement.
    if (ticket.getCheckpointLock().isEmpty())
        m_reserved.remove(jobId);
    if (m_reserved.contains(jobId))
        return false;
    ticket.setCheckpointLock(lockText);
    // While the job is claimed, nobody sees it at its checkpoint. So this doesn't wait for the disk.
    return TicketStore::instance().write(ticket, TicketStore::Flush::No);
}

bool JobLocks::reserve(const Checkpoint &checkpoint, const QString &jobId, const QString &lockText)
{
    const std::lock_guard lock(m_mutex);
    const std::optional<IJT> ticket = checkpoint.waitingJob(jobId);
    if (!ticket || ticket->getCheckpointLock() != lockText || m_reserved.contains(jobId))
        return false;
    m_reserved.insert(jobId, lockText);
    return true;
}

JobClaim JobLocks::claimJob(const Checkpoint &checkpoint, const QString &jobId, const QString &displayName)
{
    const std::lock_guard lock(m_mutex);
    return checkpoint.claimJob(jobId, displayName);
}

bool JobLocks::endReservation(const QString &jobId)
{
    const std::lock_guard lock(m_mutex);
    return m_reserved.remove(jobId);
}

void JobLocks::endReservationsOf(const QString &lockText)
{
    const std::lock_guard lock(m_mutex);
    m_reserved.removeIf([&](const auto &job) { return job.value() == lockText; });
}
