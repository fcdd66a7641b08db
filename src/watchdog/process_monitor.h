#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <vector>

// Decides what happens to the watched programs, and does nothing itself: no clock, no process, no socket. One thread.
//
// clang-format off
// | state           | found dead | found alive                        | its call was answered | its call failed                                       |
// |-----------------|------------|------------------------------------|-----------------------|-------------------------------------------------------|
// | Down            | start → Up |                                    |                       |                                                       |
// | Up              | start      | Ping, once the interval has passed | it has spoken         | end it if it has spoken                               |
// | Asked (to leave)| start      | Quit, again and again              | → Leaving             | end it if it has spoken and been silent for a minute  |
// | Leaving         | start      | Ping, once the interval has passed |                       | end it when silent for a minute                       |
// clang-format on
//
// A program "has spoken" when it answered a call since its start. One that never did may still be starting, or another program
// has its port while it works: it is never ended. So the first pings follow each other closely.
// A program is started `restarts` times more than once; then it stays Down until `period` has passed since the first restart.
class KRDProcessMonitor
{
public:
    using Moment = std::chrono::milliseconds; // since any fixed point
    struct Rules
    {
        int restarts = 10;
        std::chrono::minutes period{60};
        std::chrono::seconds pingInterval{30}; // 0: no pings
    };
    enum class Do {
        Start,
        Ping,
        Quit,
        EndHung, // it has stopped answering
        Kill,    // as asked for
        Forget,
        ReportRestart,
        GiveUp // too many deaths: it stays down for now
    };
    struct Order
    {
        int program;
        Do what;
        bool operator==(const Order &) const = default;
    };

    explicit KRDProcessMonitor(Rules rules) : m_rules(rules) {}
    int add(bool watched, bool running); // not watched: started once; running: taken over
    [[nodiscard]] std::vector<Order> pass(Moment now, const std::function<bool(int program)> &isAlive);
    // To the ping or quit ordered last; an answer of an earlier process of the program is not for us.
    [[nodiscard]] std::vector<Order> answered(int program, bool ok, Moment now);

    void quit(); // final: nothing starts any more, whatever is asked later
    void restartWatchedProcesses();
    void resetRestartCounts();
    void terminateWatchedProcesses();        // killed, then forgotten
    void stopMonitoringProcess(int program); // forgotten at once; the program itself runs on
    [[nodiscard]] bool isFinished() const { return m_quitting && m_programs.empty(); }

private:
    enum class State { Down, Up, Asked, Leaving };
    enum class Call { None, Ping, Quit };
    struct Program
    {
        State state = State::Down;
        Call call = Call::None; // the one on its way
        bool watched = true, terminated = false, wasAlive = false, hasSpoken = false;
        int starts = 0;
        std::optional<Moment> firstRestart, lastPing, silentSince;
    };

    void askToLeave(Program &program) const;
    std::optional<Do> whenAlive(Program &program, Moment now) const;
    std::optional<Do> whenDead(Program &program, Moment now) const;
    void forgetOldRestarts(Program &program, Moment now) const;

    const Rules m_rules;
    std::map<int, Program> m_programs;
    int m_lastNumber = 0;
    bool m_quitting = false;
};
