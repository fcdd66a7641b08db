#pragma once

#include <mutex>

namespace ZECore {

// Keeps apart what a run does to files and its end: a closed run changes nothing, and a run does not end while it changes
// something. Any thread.
class StepGate
{
public:
    // False when the run is closed, or is changing files already.
    bool enter() { return change(State::Open, State::Changing); }

    void leave() { change(State::Changing, State::Open); }

    bool isInUse() const
    {
        const std::lock_guard lock(m_mutex);
        return m_state == State::Changing;
    }

    // False when the run is closed already, or is changing files.
    bool close() { return change(State::Open, State::Closed); }

private:
    enum class State { Open, Changing, Closed };

    bool change(State from, State to)
    {
        const std::lock_guard lock(m_mutex);
        if (m_state != from)
            return false;
        m_state = to;
        return true;
    }

    mutable std::mutex m_mutex;
    State m_state = State::Open;
};

} // namespace ZECore
