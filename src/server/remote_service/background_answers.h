#pragma once

#include "corekit/base/task_threads.h"

#include <QString>

#include <functional>
#include <map>
#include <mutex>
#include <optional>

// A cache of answers about jobs that take time to work out. Its owner stops the threads before destroying it. Any thread may
// call it. When it holds too many answers, or too many bytes of thumbnails, it drops the finished ones.
template<typename Answer>
class BackgroundAnswers
{
public:
    explicit BackgroundAnswers(ZECore::TaskThreads &workers) : m_workers(workers) {}

    // The answer, or nothing while a thread is still at the `work`. `variant` tells several answers about one job apart. The
    // work is done again when `version`, which must not be empty, differs from that of the cached answer.
    std::optional<Answer> get(const QString &jobId, int variant, const QString &version, std::function<Answer()> work)
    {
        const Key key{jobId, variant};
        const std::lock_guard lock(m_mutex);
        if (m_entries.size() >= capacity && !m_entries.contains(key)) {
            dropFinished();
            if (m_entries.size() >= capacity)
                return std::nullopt;
        }
        Entry &entry = m_entries[key];
        if (entry.version != version) {
            entry = {version, std::nullopt};
            m_workers.run([this, key, version, work = std::move(work)] { keep(key, version, work()); });
        }
        return entry.answer;
    }

    void forget(const QString &jobId)
    {
        const std::lock_guard lock(m_mutex);
        for (auto entry = m_entries.lower_bound({jobId, 0}); entry != m_entries.end() && entry->first.first == jobId;)
            entry = m_entries.erase(entry);
    }

private:
    static constexpr size_t capacity = 20'000;
    static constexpr qsizetype mostThumbnailBytes = 64 << 20;

    using Key = std::pair<QString, int>;

    struct Entry
    {
        QString version;
        std::optional<Answer> answer;
    };

    void keep(const Key &key, const QString &version, Answer answer)
    {
        const std::lock_guard lock(m_mutex);
        if constexpr (requires { answer.thumbnail; }) {
            if (m_thumbnailBytes > mostThumbnailBytes)
                dropFinished();
            m_thumbnailBytes += answer.thumbnail.size();
        }
        if (const auto entry = m_entries.find(key); entry != m_entries.end() && entry->second.version == version)
            entry->second.answer = std::move(answer);
    }

    // The lock is held.
    void dropFinished()
    {
        std::erase_if(m_entries, [](const auto &entry) { return entry.second.answer.has_value(); });
        m_thumbnailBytes = 0;
    }

    ZECore::TaskThreads &m_workers;
    std::mutex m_mutex;
    std::map<Key, Entry> m_entries;

    // What has been added since the last dropFinished().
    qsizetype m_thumbnailBytes = 0;
};
