#pragma once

#include "corekit/base/lease.h"
#include "corekit/element/dawnlit_plugin.h"

#include <QSet>
#include <QString>

#include <functional>
#include <map>
#include <memory>
#include <mutex>

class OstrelSettings;

// How many jobs of a kind run at once. Limits are read at every call. Any thread; it outlives its leases.
class TaskSlots
{
public:
    explicit TaskSlots(const OstrelSettings &);

    // The lease is false when no slot is free.
    ZECore::Lease acquire(ZECore::TaskCategory);
    int freeSlots(ZECore::TaskCategory) const;

    // The function is called, without the lock, after a lease has ended.
    void setFreed(std::function<void(ZECore::TaskCategory, bool wasFull)>);

private:
    int limit(ZECore::TaskCategory) const;
    void release(ZECore::TaskCategory);

    const OstrelSettings &m_settings;
    mutable std::mutex m_mutex;
    std::map<ZECore::TaskCategory, int> m_taken;
    std::function<void(ZECore::TaskCategory, bool)> m_freed;
};

// Elements of one group never run at the same time. An empty group is always free.
class ExecutionGroupCounter
{
public:
    ZECore::Lease acquire(const QString &group);

private:
    std::mutex m_mutex;
    QSet<QString> m_taken;
};
