#include "server/tools/task_slots.h"

#include "server/settings/ostrel_settings.h"

using namespace ZECore;

TaskSlots::TaskSlots(const OstrelSettings &settings) : settings_(settings) {}

// Moves never wait for a transformation or a large copy: each kind has places of its own.
int TaskSlots::limit(TaskCategory category) const
{
    const auto values = settings_.values();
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
    const std::lock_guard lock(mutex_);
    if (taken_[size_t(category)] >= most)
        return {};
    ++taken_[size_t(category)];
    return Lease([this, category] { release(category); });
}

void TaskSlots::release(TaskCategory category)
{
    const int most = limit(category);
    std::function<void(TaskCategory, bool)> freed;
    bool wasFull;
    {
        const std::lock_guard lock(mutex_);
        wasFull = taken_[size_t(category)]-- >= most;
        freed = freed_;
    }
    if (freed)
        freed(category, wasFull);
}

int TaskSlots::freeSlots(TaskCategory category) const
{
    const int most = limit(category);
    const std::lock_guard lock(mutex_);
    return std::max(0, most - taken_[size_t(category)]);
}

void TaskSlots::setFreed(std::function<void(TaskCategory, bool)> freed)
{
    const std::lock_guard lock(mutex_);
    freed_ = std::move(freed);
}

Lease ExecutionGroupCounter::acquire(const QString &group)
{
    if (group.isEmpty())
        return Lease([] {});
    const std::lock_guard lock(mutex_);
    if (taken_.contains(group))
        return {};
    taken_.insert(group);
    return Lease([this, group] {
        const std::lock_guard lock(mutex_);
        taken_.remove(group);
    });
}
