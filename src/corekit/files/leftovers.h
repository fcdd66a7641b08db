#pragma once

#include "corekit/base/lease.h"
#include "corekit/base/timer_thread.h"
#include "corekit/files/extent.h"
#include "corekit/files/file_handler.h"
#include "platform/files.h"

#include <QHash>

#include <chrono>
#include <condition_variable>
#include <limits>
#include <mutex>

namespace ZECore {

// Of a leftover that was empty. It stays once it holds something.
inline constexpr Extent emptyItem{.entries = 1, .written = std::numeric_limits<qint64>::max()};

// True for the names that only copies have until they are complete, and what is on its way out. Steps and scripts give others to
// files that they need again.
bool isUnfinishedCopy(const QString &path);

// As FileHandler::presenceOf(). But a temporary file is gone with its folder, while a job's folder may come back, and the job
// with it.
Presence presenceOfDrop(const QString &path);

// Nothing that holds something is ever removed. True when the name is free now; false when the item is no file or folder, or not
// empty; none when that can't be told, or it can't be removed now.
std::optional<bool> removeIfEmpty(const QString &path);

// False when it has to be tried again. A source that was changed since it was copied stays, and its folder takes it as a new job.
bool removeDrop(const QString &path, const std::optional<Extent> &copied, ILogInterface &);

// Files that should be gone but could not be removed, because the line to their share has broken for instance. Tries again every
// minute. Any thread.
class Leftovers
{
public:
    static Leftovers &instance();

    // Goes on with the empty items and unfinished copies that a killed server has left, and notes them in this file for the next
    // one. Jobs stand in their tickets.
    void openRecord(const QString &path);

    // While the lease lives, the record names what is only for a moment under this path, so that a killed server does not leave
    // it there: a copy that isn't complete yet, an item on its way out, or the empty one of ours that takes a name on a share
    // before the rename. What has the `identity` is the renamed item itself, and stays.
    [[nodiscard]] Lease noteTarget(const QString &path, const QString &identity = {});
    void add(const QString &path, const std::optional<Extent> &copied = {}, const QString &identity = {});

    // Removes the file or folder now, or else as soon as that is possible. Then a copy stays if it has been changed meanwhile.
    void removeSoon(const QString &path, const std::optional<Extent> &copied = {});

    // Removes the file if it is a leftover and can be removed by now. A job may take the name as soon as it is free, so only one
    // thread removes what has it, and the others wait for it.
    void settle(const QString &path);

    void forget(const QString &path);
    bool contains(const QString &path);

private:
    using Clock = std::chrono::steady_clock;

    struct Leftover
    {
        std::optional<Extent> copied;
        QString identity;
        Clock::time_point failedAt;
        bool isBeingRemoved = false;
    };

    // When a removal fails, the system may have no thread to spare, so the timer runs before.
    Leftovers() { startRetries(); }

    void startRetries();
    void drop(const QString &path);
    void writeRecord() const;
    void tryAgain();

    std::mutex m_mutex;
    std::condition_variable m_removalEnded;
    QHash<QString, Leftover> m_files;

    // Paths with their identities.
    QList<std::pair<QString, QString>> m_targets;
    QString m_record;
    TimerThread m_retry{std::chrono::minutes(1), [this](std::stop_token) { tryAgain(); }};
};

// For a rename that has failed. True when it was carried out all the same: its answer was lost, or a share that was asked twice
// found the item missing. The identity is what platform::identityOf() said of the item before. Keeps the errno of the rename.
[[nodiscard]] bool wasRenamed(const QString &from, const QString &to, const QString &identity);

// As platform::moveWithoutReplacing(), but what an earlier attempt has left under the new name goes first. What a broken line
// makes this one leave there goes as soon as that is possible. When only the answer was lost, the item counts as moved. Whoever
// knows its identity already saves a question to the disk.
[[nodiscard]] platform::MoveResult moveOverLeftover(const QString &from, const QString &to, const QString &knownIdentity = {});

} // namespace ZECore
