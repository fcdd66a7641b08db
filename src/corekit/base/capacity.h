#pragma once

#include "corekit/base/lease.h"

#include <QHash>
#include <QList>
#include <QString>

#include <chrono>
#include <condition_variable>
#include <limits>
#include <list>
#include <mutex>
#include <stop_token>

namespace ZECore {

// Places of one kind: slots for a kind of work, connections to a server, the use of an element. A name with one place is a lock.
struct Need
{
    // As `taken`: waits until nobody has a place, and then has them all. As `places`: there is no limit.
    static constexpr int all = std::numeric_limits<int>::max() / 2;

    QString name;

    // How many there are. It counts at the moment of asking, so a limit may change at any time.
    int places = 1;

    // How many are wanted. Who takes none only wants to see one free.
    int taken = 1;

    // Who else needs it: all jobs of the same element, those of the same owner there, or perhaps nobody, as with the connection
    // to a server that each job names itself.
    enum class Scope { Element, Owner, Job };
    Scope scope = Scope::Element;
};

using Needs = QList<Need>;

// What is free, of all that jobs and others have to share. There is one for the process; it calls nobody, and outlives its
// leases. Any thread.
//
//     const Lease lock = Capacity::instance().take({{u"upload/"_s + path}});       // refused while somebody has it
//     const Lease name = Capacity::instance().waitFor({{name}}, run.stopToken());  // in line
class Capacity
{
public:
    using Clock = std::chrono::steady_clock;
    static constexpr Clock::time_point never = Clock::time_point::max();

    static Capacity &instance();

    // All or none. A refused lease is false, and `lacks` is then the first need that could not be had.
    [[nodiscard]] Lease take(const Needs &, Need *lacks = nullptr);

    bool isFree(const Need &);

    // From now on the kind is not free for so long. Who takes all of it doesn't wait for that.
    void rest(const QString &name, std::chrono::seconds);

    // Waits in line. Nobody who comes later gets what somebody in line wants to take, unless that one still waits to see
    // something else free. Don't wait for something that its holders give back only when they have got what you hold. The lease
    // is false after a stop request, and when the time is over.
    [[nodiscard]] Lease waitFor(const Needs &, std::stop_token, Clock::time_point until = never);

    // Grows when something gets free that was refused before, and with change(). Read it before you ask for anything.
    quint64 lastChange() const;

    // There is more to do, or a limit was raised. Returns the number of this change.
    quint64 change();

    // Returns when lastChange() is no longer `since`, and when something has rested enough that was refused for it.
    void waitForChange(quint64 since, Clock::time_point until, std::stop_token);

private:
    struct Kind
    {
        int taken = 0;
        Clock::time_point restsUntil{};

        // True when somebody was refused since a place was last given back.
        bool isMissed = false;
    };

    using Line = std::list<const Needs *>;

    // The callers of all these hold the lock.
    bool hasRoom(const Need &) const;
    bool mayTake(const Need &, Line::const_iterator place);
    const Need *findMissing(const Needs &, Line::const_iterator place);
    bool isAwaited(const QString &name, Line::const_iterator before) const;
    Lease handOut(const Needs &);
    void giveBack(const Needs &);
    void tellOfFree(const Needs &);
    void endRests();

    mutable std::mutex m_mutex;
    QHash<QString, Kind> m_kinds;

    // Those who wait, the first one first.
    Line m_line;
    quint64 m_lastChange = 0;

    // When the next kind has rested for which somebody was refused.
    Clock::time_point m_restEnds = never;

    std::condition_variable_any m_changed;
    std::condition_variable_any m_lineMoves;
};

} // namespace ZECore
