#include "corekit/base/capacity.h"

#include <algorithm>

namespace ZECore {

Capacity &Capacity::instance()
{
    // Never destroyed: leases may outlive main.
    static auto &capacity = *new Capacity;
    return capacity;
}

Lease Capacity::take(const Needs &needs, Need *lacks)
{
    const std::lock_guard lock(m_mutex);
    const Need *missing = findMissing(needs, m_line.cend());
    if (!missing)
        return handOut(needs);
    if (lacks)
        *lacks = *missing;
    return {};
}

bool Capacity::isFree(const Need &need)
{
    const std::lock_guard lock(m_mutex);
    return mayTake(need, m_line.cend());
}

void Capacity::rest(const QString &name, std::chrono::seconds time)
{
    const std::lock_guard lock(m_mutex);
    m_kinds[name].restsUntil = Clock::now() + time;
}

Lease Capacity::waitFor(const Needs &needs, std::stop_token stop, Clock::time_point until)
{
    std::unique_lock lock(m_mutex);
    const auto place = m_line.insert(m_line.cend(), &needs);
    bool isMissing = findMissing(needs, place);
    while (isMissing && !stop.stop_requested() && Clock::now() < until) {
        const auto hasChanged = [this, since = m_lastChange] { return m_lastChange != since; };
        const Clock::time_point end = std::min(until, m_restEnds); // The wait reads it without the lock.
        m_lineMoves.wait_until(lock, stop, end, hasChanged);
        endRests();
        isMissing = findMissing(needs, place);
    }
    m_line.erase(place);
    Lease lease = isMissing ? Lease() : handOut(needs);
    // Those behind may want what is still left.
    tellOfFree(needs);
    return lease;
}

quint64 Capacity::lastChange() const
{
    const std::lock_guard lock(m_mutex);
    return m_lastChange;
}

quint64 Capacity::change()
{
    const std::lock_guard lock(m_mutex);
    m_changed.notify_all();
    return ++m_lastChange;
}

void Capacity::waitForChange(quint64 since, Clock::time_point until, std::stop_token stop)
{
    std::unique_lock lock(m_mutex);
    const Clock::time_point end = std::min(until, m_restEnds); // The wait reads it without the lock.
    m_changed.wait_until(lock, stop, end, [&] { return m_lastChange != since; });
    endRests();
}

bool Capacity::hasRoom(const Need &need) const
{
    const int taken = m_kinds.value(need.name).taken;
    return need.taken == Need::all ? taken == 0 : taken + std::max(1, need.taken) <= need.places;
}

// `place` is where the one who asks stands in line; whoever doesn't stand there comes after all who do.
bool Capacity::mayTake(const Need &need, Line::const_iterator place)
{
    const Clock::time_point restsUntil = m_kinds.value(need.name).restsUntil;
    const bool isResting = need.taken != Need::all && restsUntil > Clock::now();
    if (hasRoom(need) && !isResting && !isAwaited(need.name, place))
        return true;
    m_kinds[need.name].isMissed = true;
    if (isResting)
        m_restEnds = std::min(m_restEnds, restsUntil);
    return false;
}

const Need *Capacity::findMissing(const Needs &needs, Line::const_iterator place)
{
    const auto missing = std::ranges::find_if_not(needs, [&](const Need &need) { return mayTake(need, place); });
    return missing == needs.cend() ? nullptr : &*missing;
}

// The timer of a script whose last call hangs may wait for ever, and must not keep the scripts of its group waiting, too.
bool Capacity::isAwaited(const QString &name, Line::const_iterator before) const
{
    const auto takes = [&](const Need &need) { return need.taken > 0 && need.name == name; };
    const auto isBusy = [&](const Need &need) { return need.taken == 0 && !hasRoom(need); };
    return std::any_of(m_line.cbegin(), before, [&](const Needs *needs) {
        return std::ranges::any_of(*needs, takes) && std::ranges::none_of(*needs, isBusy);
    });
}

Lease Capacity::handOut(const Needs &needs)
{
    for (const Need &need : needs) {
        if (need.taken > 0)
            m_kinds[need.name].taken += need.taken;
    }
    return Lease([this, needs] { giveBack(needs); });
}

void Capacity::giveBack(const Needs &needs)
{
    const std::lock_guard lock(m_mutex);
    for (const Need &need : needs) {
        if (need.taken > 0)
            m_kinds[need.name].taken -= need.taken;
    }
    tellOfFree(needs);
}

void Capacity::tellOfFree(const Needs &needs)
{
    for (const Need &need : needs) {
        const auto kind = m_kinds.find(need.name);
        if (kind == m_kinds.end())
            continue;
        if (std::exchange(kind->isMissed, false)) {
            ++m_lastChange;
            m_changed.notify_all();
            if (!m_line.empty())
                m_lineMoves.notify_all();
        }
        if (kind->taken == 0 && kind->restsUntil <= Clock::now())
            m_kinds.erase(kind);
    }
}

void Capacity::endRests()
{
    if (m_restEnds > Clock::now())
        return;
    m_restEnds = never;
    ++m_lastChange;
    m_changed.notify_all();
    m_lineMoves.notify_all();
}

} // namespace ZECore
