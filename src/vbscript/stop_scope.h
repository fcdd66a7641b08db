#pragma once

#include <stop_token>

namespace vbs {

// Thrown when the script has to stop. No statement catches it.
struct Interrupted
{
};

// While it lives, stopIfRequested looks at this token on the calling thread.
class StopScope
{
public:
    explicit StopScope(std::stop_token token);
    ~StopScope();
    StopScope(const StopScope &) = delete;
    StopScope &operator=(const StopScope &) = delete;

private:
    const std::stop_token m_token;
    const std::stop_token *const m_outer;
};

// Throws Interrupted when the script that runs on this thread has to stop. It is called before each statement, and wherever
// a single statement could take memory without end.
void stopIfRequested();

} // namespace vbs
