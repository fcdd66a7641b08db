/*
 * Limits how many jobs of a category run at once, and keeps elements of one group apart. A lease
 * from acquire() stands for one slot or one group and gives it back when it ends. A lowered limit
 * leaves running jobs alone, so for a while more slots may be taken than it allows.
 */
#include "server/tools/task_slots.h"

#include "server/settings/ostrel_settings.h"

using namespace ZECore;

TaskSlots::TaskSlots(const OstrelSettings &settings) : m_settings(settings) {}

// Each kind of work has slots of its own, so that moves never wait for a transformation. For copies see CopyPlaces.
int TaskSlots::limit(TaskCategory category) const
{
    constexpr int moves = 3;
    constexpr int shortBeyondExternal = 3;
    constexpr int fewestShort = 5;
    const auto values = m_settings.values();
    switch (category) {
    case TaskCategory::Internal:
        return moves;
    case TaskCategory::FileTransfer:
        return std::max(1, values->fileTransfers);
    case TaskCategory::ExternalProcess:
        return std::max(1, values->externalProcesses);
    case TaskCategory::ShortProcess:
        // With 1 external process, 1 + 3 = 4 is raised to 5; with 4 it is 7.
        return std::max(values->externalProcesses + shortBeyondExternal, fewestShort);
    }
    // Categories without a case, such as LongProcess, run one at a time.
    return 1;
}

Lease TaskSlots::acquire(TaskCategory category)
{
    const int most = limit(category);
    const std::lock_guard lock(m_mutex);
    if (m_taken[category] >= most)
        return {};
    ++m_taken[category];
    return Lease([this, category] { release(category); });
}

void TaskSlots::release(TaskCategory category)
{
    const int most = limit(category);
    std::function<void(TaskCategory, bool)> freed;
    bool wasFull = false;
    {
        const std::lock_guard lock(m_mutex);
        // Compares the count before the decrement: with a limit of 3, 3 taken gives true and
        // leaves 2.
        wasFull = m_taken[category]-- >= most;
        freed = m_freed;
    }
    // Called outside the lock, so that the function may call acquire() without a deadlock.
    if (freed)
        freed(category, wasFull);
}

int TaskSlots::freeSlots(TaskCategory category) const
{
    const int most = limit(category);
    const std::lock_guard lock(m_mutex);
    return std::max(0, most - (m_taken.contains(category) ? m_taken.at(category) : 0));
}

void TaskSlots::setFreed(std::function<void(TaskCategory, bool)> freed)
{
    const std::lock_guard lock(m_mutex);
    m_freed = std::move(freed);
}

Lease ExecutionGroupCounter::acquire(const QString &group)
{
    if (group.isEmpty())
        return Lease([] {});
    const std::lock_guard lock(m_mutex);
    if (m_taken.contains(group))
        return {};
    m_taken.insert(group);
    return Lease([this, group] {
        const std::lock_guard lock(m_mutex);
        m_taken.remove(group);
    });
}
