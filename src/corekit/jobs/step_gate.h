#pragma once

#include <mutex>

namespace ZECore {

// Keeps a run's steps and its end apart: a closed run commits nothing, and a run does not end while it commits. Any thread.
class StepGate
{
public:
    // False when the run is closed, or another step is being committed.
    bool enter() { return change(State::Open, State::Committing); }

    void leave() { change(State::Committing, State::Open); }

    // False when the run is closed already, or a step is being committed.
    bool close() { return change(State::Open, State::Closed); }

private:
    enum class State { Open, Committing, Closed };

    bool change(State from, State to)
    {
        const std::lock_guard lock(m_mutex);
        if (m_state != from)
            return false;
        m_state = to;
        return true;
    }

    std::mutex m_mutex;
    State m_state = State::Open;
};

} // namespace ZECore
