#pragma once

#include "corekit/tickets/ijt.h"

#include <QHash>
#include <QSet>

#include <mutex>
#include <optional>

namespace ZECore {

// The tickets: those of jobs on their way in memory and on disk, those of finished jobs only on disk, below "done".
// Whoever writes a ticket holds the claim on its job; so two writes never meet, and the lock guards memory alone.
class TicketStore
{
public:
    static TicketStore &instance();
    bool open(const QString &folder); // forgets what was there; false: no such folder to be had
    void close();
    bool isOpen() const;

    QList<IJT> read(bool finished); // from disk, into memory unless finished; an unreadable one is set aside as ".bad"
    std::optional<IJT> find(const QString &jobId) const;
    QStringList jobIds(const QString &flowId) const;
    QList<IJT> all() const; // of jobs on their way

    [[nodiscard]] bool write(const IJT &);
    void finish(const IJT &); // the job has left its flow
    void remove(const QString &jobId);

    bool claim(const QString &jobId);
    void release(const QString &jobId);
    bool isClaimed(const QString &jobId) const;
    bool isAnyClaimedBelow(const QString &folder) const;

private:
    struct Spares // names that nobody is writing to
    {
        int made = 0;
        QStringList free;
    };

    QString file(const QString &jobId, bool finished) const;
    void enter(const IJT &);                  // the lock is held
    void leave(const QString &jobId);         // the lock is held
    QString takeSpare(const QString &folder); // the lock is held

    mutable std::mutex mutex_;
    QString folder_;
    QHash<QString, Spares> spares_; // by folder
    QHash<QString, IJT> tickets_;
    QHash<QString, QSet<QString>> jobsOfFlow_;
    QSet<QString> claimed_;
};

} // namespace ZECore
