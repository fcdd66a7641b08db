#pragma once

#include "corekit/base/lease.h"
#include "corekit/element/dawnlit_plugin.h"

#include <QSet>
#include <QString>

#include <array>
#include <functional>
#include <memory>
#include <mutex>

class OstrelSettings;

// How many jobs of a kind run at once. Limits are read at every call. Any thread; it outlives its leases.
class TaskSlots
{
public:
    explicit TaskSlots(const OstrelSettings &);
    ZECore::Lease acquire(ZECore::TaskCategory); // false: none free
    int freeSlots(ZECore::TaskCategory) const;
    void setFreed(std::function<void(ZECore::TaskCategory, bool wasFull)>); // after a lease ended

private:
    int limit(ZECore::TaskCategory) const;
    void release(ZECore::TaskCategory);

    const OstrelSettings &settings_;
    mutable std::mutex mutex_;
    std::array<int, 4> taken_{};
    std::function<void(ZECore::TaskCategory, bool)> freed_;
};

// Elements of one group never run at the same time. An empty group is always free.
class ExecutionGroupCounter
{
public:
    ZECore::Lease acquire(const QString &group);

private:
    std::mutex mutex_;
    QSet<QString> taken_;
};
