#pragma once

#include "corekit/tickets/ijt.h"

#include <QHash>
#include <QSet>

#include <functional>
#include <mutex>
#include <optional>

namespace ZECore {

// The tickets: those of jobs on their way in memory and on disk, those of finished jobs only on disk, below "done".
// Whoever writes a ticket holds the claim on its job, so two writes never meet and the lock guards only memory. Any thread.
class TicketStore
{
public:
    // A ticket that is not flushed survives a killed process, but a power cut may bring back the one before it.
    enum class Flush { No, Yes };

    enum class Shelf { OnTheirWay, Finished };

    struct Content
    {
        QList<IJT> tickets;

        // The jobs whose tickets are there but can't be read now: the disk fails, or the system has no file handle to spare.
        QStringList unread;
    };

    // Never destroyed.
    static TicketStore &instance();

    // Forgets what was in memory. False when the folder can't be made.
    bool open(const QString &folder);
    void close();
    bool isOpen() const;

    // Reads the tickets from disk, and keeps those of jobs on their way in memory. A damaged one is set aside as ".bad". Empty
    // when a folder can't be listed.
    std::optional<Content> read(Shelf);

    // Reads them in the same way, but hands over one at a time: those of finished jobs may be too many for the memory. Returns
    // the jobs whose tickets can't be read now; empty when a folder can't be listed.
    std::optional<QStringList> visit(Shelf, const std::function<void(const IJT &)> &) const;

    // The first folder with tickets on their way that can't be listed, else empty. The store need not be open.
    static QString findUnreadableFolder(const QString &folder);

    // Tries again to read the ticket of a job on its way. False when it still can't be read.
    bool readAgain(const QString &jobId);

    std::optional<IJT> find(const QString &jobId) const;

    // Whether the job is on its way and its ticket names this path. Takes no copy, and never asks the disk.
    bool isAt(const QString &jobId, const QString &path) const;

    // True when the job has a ticket. That of a finished job may be unreadable now.
    bool has(const QString &jobId) const;

    // False while the ticket of some job on its way can't be read, and nobody knows what that job needs. Also when the store is
    // closed.
    bool isComplete() const;

    // Of the jobs on their way in one flow, or in all when the id is empty.
    QStringList jobIds(const QString &flowId) const;

    // The tickets of all jobs on their way.
    QList<IJT> all() const;

    // Of these, the tickets of the problem jobs. They are few, so nobody has to look for them among all others.
    QList<IJT> failed() const;

    // Writes the first ticket of a job whose prefix has just been made.
    [[nodiscard]] bool create(const IJT &, Flush);

    // Replaces the job's ticket in one step. One that says needsFlush() is always flushed.
    [[nodiscard]] bool write(const IJT &, Flush);

    // The same for a job that has finished.
    [[nodiscard]] bool writeFinished(const IJT &);

    // For a ticket that can't be written: this server goes by it, and the next start by what was written last.
    void keepInMemory(const IJT &);

    // Notes in the job's ticket, which is otherwise as it was written last, that its step was done. Much quicker than a write.
    [[nodiscard]] bool noteStepDone(const IJT &);

    // Moves the ticket file of a job that has left its flow to the finished ones.
    void finish(const QString &jobId);

    void remove(const QString &jobId);

    // False while somebody else has claimed the job.
    bool claim(const QString &jobId);
    void release(const QString &jobId);
    bool isClaimed(const QString &jobId) const;

private:
    // The spare files of one folder; see writeOver().
    struct Spares
    {
        int made = 0;
        QStringList free;
    };

    // These are empty when the store is closed.
    QString folderFor(Shelf) const;
    QString fileOf(const QString &jobId, Shelf) const;

    bool replace(const QString &path, const IJT &, Flush);
    bool remember(const IJT &, const QString &path, Flush);
    bool isOnItsWay(const QString &jobId) const;
    void forget(const QString &jobId);
    QString takeSpare(const QString &folder);
    void returnSpare(const QString &path);

    mutable std::mutex m_mutex;
    QString m_folder;
    QHash<QString, Spares> m_sparesByFolder;
    QHash<QString, IJT> m_tickets;

    // The jobs on their way whose tickets could not be read yet.
    QSet<QString> m_unread;

    QHash<QString, QSet<QString>> m_jobsOfFlow;
    QSet<QString> m_failed;
    QSet<QString> m_claimed;
};

} // namespace ZECore
