#pragma once

#include "corekit/base/task_threads.h"

#include <QSet>
#include <QString>

#include <functional>
#include <map>
#include <mutex>
#include <optional>

// A cache of answers about jobs that take time to work out. Its owner stops the threads before destroying it. Any thread may
// call it. When it holds too many answers, or too many bytes of thumbnails, it drops them.
template<typename Answer>
class BackgroundAnswers
{
public:
    explicit BackgroundAnswers(ZECore::TaskThreads &workers) : m_workers(workers) {}

    // The answer, or nothing while a thread is still at the `work`, or has not come to it because the `user` has asked for so
    // much else. `variant` tells several answers about one job apart. The work is done again when `version`, which must not be
    // empty, differs from that of the cached answer.
    std::optional<Answer> get(const QString &user, const QString &jobId, int variant, const QString &version,
                              std::function<Answer()> work)
    {
        const Key key{jobId, variant};
        const std::lock_guard lock(m_mutex);
        const auto known = m_entries.find(key);
        const bool isKnown = known != m_entries.end() && known->second.version == version;
        if (isKnown && (known->second.answer || known->second.isAtWork || known->second.users.contains(user)))
            return known->second.answer;
        if (m_workers.waitingTasks(user) >= mostWaitingForOne)
            return std::nullopt;
        Entry &entry = m_entries[key];
        if (!isKnown)
            entry = {.version = version};
        // Somebody else may wait for it, too, but that one's turn may be later.
        entry.users.insert(user);
        m_workers.run(user, [this, key, version, work = std::move(work)] { find(key, version, work); });
        return std::nullopt;
    }

    void forget(const QString &jobId)
    {
        const std::lock_guard lock(m_mutex);
        for (auto entry = m_entries.lower_bound({jobId, 0}); entry != m_entries.end() && entry->first.first == jobId;)
            entry = m_entries.erase(entry);
    }

private:
    static constexpr size_t mostWaitingForOne = 10'000;
    static constexpr size_t mostAnswers = 20'000;
    static constexpr qsizetype mostThumbnailBytes = 64 << 20;

    using Key = std::pair<QString, int>;

    struct Entry
    {
        QString version;

        // Those for whom a task waits.
        QSet<QString> users = {};

        bool isAtWork = false;
        std::optional<Answer> answer = {};
    };

    void find(const Key &key, const QString &version, const std::function<Answer()> &work)
    {
        std::unique_lock lock(m_mutex);
        const auto wanted = m_entries.find(key);
        if (wanted == m_entries.end() || wanted->second.version != version || wanted->second.isAtWork || wanted->second.answer)
            return;
        wanted->second.isAtWork = true;
        lock.unlock();
        Answer answer = work();
        lock.lock();
        makeRoomFor(answer);
        if (const auto entry = m_entries.find(key); entry != m_entries.end() && entry->second.version == version)
            entry->second.answer = std::move(answer);
    }

    // The lock is held.
    void makeRoomFor(const Answer &answer)
    {
        if (m_answers >= mostAnswers || m_thumbnailBytes > mostThumbnailBytes) {
            std::erase_if(m_entries, [](const auto &entry) { return entry.second.answer.has_value(); });
            m_answers = 0;
            m_thumbnailBytes = 0;
        }
        ++m_answers;
        if constexpr (requires { answer.thumbnail; })
            m_thumbnailBytes += answer.thumbnail.size();
    }

    ZECore::TaskThreads &m_workers;
    std::mutex m_mutex;
    std::map<Key, Entry> m_entries;

    // What has come since the answers were last dropped.
    size_t m_answers = 0;
    qsizetype m_thumbnailBytes = 0;
};
