#include "server/tools/task_slots.h"

#include "server/settings/ostrel_settings.h"

using namespace ZECore;

TaskSlots::TaskSlots(const OstrelSettings &settings) : m_settings(settings) {}

// Each kind of work has slots of its own, so that moves never wait for a transformation. For copies see CopyPlaces.
int TaskSlots::limit(TaskCategory category) const
{
    const auto values = m_settings.values();
    switch (category) {
    case TaskCategory::Internal:
        return 3;
    case TaskCategory::FileTransfer:
        return std::max(1, values->fileTransfers);
    case TaskCategory::ExternalProcess:
        return std::max(1, values->externalProcesses);
    case TaskCategory::ShortProcess:
        return std::max(values->externalProcesses + 3, 5);
    }
    return 1;
}

Lease TaskSlots::acquire(TaskCategory category)
{
    const int most = limit(category);
    const std::lock_guard lock(m_mutex);
    if (m_taken[size_t(category)] >= most)
        return {};
    ++m_taken[size_t(category)];
    return Lease([this, category] { release(category); });
}

void TaskSlots::release(TaskCategory category)
{
    const int most = limit(category);
    std::function<void(TaskCategory, bool)> freed;
    bool wasFull;
    {
        const std::lock_guard lock(m_mutex);
        wasFull = m_taken[size_t(category)]-- >= most;
        freed = m_freed;
    }
    if (freed)
        freed(category, wasFull);
}

int TaskSlots::freeSlots(TaskCategory category) const
{
    const int most = limit(category);
    const std::lock_guard lock(m_mutex);
    return std::max(0, most - m_taken[size_t(category)]);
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
