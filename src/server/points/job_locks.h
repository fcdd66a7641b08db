#pragma once

#include "server/points/checkpoint.h"

#include <QHash>
#include <QString>

#include <mutex>

// Tells other users who is working on a job at a checkpoint. The lock is a text in the job's ticket, such as "anna (10.0.0.7)".
// It is advisory: anybody may overwrite it, and pushing ignores it. Its holder may reserve the job for a replacement, and until
// that ends nobody can change the lock. Reservations are kept in memory only. Any thread may call it.
class JobLocks
{
public:
    // An empty text unlocks. Fails when the job does not wait at the checkpoint or is reserved.
    [[nodiscard]] bool setLock(const Checkpoint &checkpoint, const QString &jobId, const QString &lockText);

    // Fails unless the job waits at the checkpoint, carries this lock and is not reserved yet.
    [[nodiscard]] bool reserve(const Checkpoint &checkpoint, const QString &jobId, const QString &lockText);

    // The claim of a job that a user decides about. A change of its lock, which claims it for a moment, doesn't refuse him.
    ZECore::JobClaim claimJob(const Checkpoint &checkpoint, const QString &jobId, const QString &displayName);

    // Returns whether the job was reserved.
    bool endReservation(const QString &jobId);

    // Ends those of all jobs that carry this lock: its holder's connection may be gone, and nobody else could end them.
    void endReservationsOf(const QString &lockText);

private:
    std::mutex m_mutex;

    // The ids of the reserved jobs, with their locks.
    QHash<QString, QString> m_reserved;
};
