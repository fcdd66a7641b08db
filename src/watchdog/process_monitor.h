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
    // The time since any fixed point.
    using Moment = std::chrono::milliseconds;

    struct Rules
    {
        int restarts = 10;
        std::chrono::minutes period{60};

        // An interval of 0 turns pings off.
        std::chrono::seconds pingInterval{30};
    };
    enum class Action {
        Start,
        Ping,
        Quit,

        // The program has stopped answering.
        EndHung,

        // Somebody has asked for the program to be terminated.
        Kill,
        Forget,
        ReportRestart,

        // The program has died too often and stays down for now.
        GiveUp
    };
    struct Order
    {
        int program;
        Action what;
        bool operator==(const Order &) const = default;
    };

    explicit KRDProcessMonitor(Rules rules) : m_rules(rules) {}

    // Returns the program's number. One that is not watched is started only once; a running one is taken over.
    int add(bool watched, bool running);

    [[nodiscard]] std::vector<Order> pass(Moment now, const std::function<bool(int program)> &isAlive);
    // To the ping or quit ordered last; an answer of an earlier process of the program is not for us.
    [[nodiscard]] std::vector<Order> answered(int program, bool ok, Moment now);

    // Asks all programs to quit. Nothing is started afterwards, whatever is requested.
    void quit();

    void restartWatchedProcesses();
    void resetRestartCounts();

    // Kills all programs and then forgets them.
    void terminateWatchedProcesses();

    // Forgets the program at once; it keeps running.
    void stopMonitoringProcess(int program);

    [[nodiscard]] bool isFinished() const { return m_quitting && m_programs.empty(); }

private:
    enum class State { Down, Up, Asked, Leaving };
    enum class Call { None, Ping, Quit };
    struct Program
    {
        State state = State::Down;

        // The call that has not been answered yet.
        Call call = Call::None;

        bool watched = true;
        bool terminated = false;
        bool wasAlive = false;
        bool hasSpoken = false;
        int starts = 0;
        std::optional<Moment> firstRestart;
        std::optional<Moment> lastPing;
        std::optional<Moment> silentSince;
    };

    void askToLeave(Program &program) const;
    std::optional<Action> whenAlive(Program &program, Moment now) const;
    std::optional<Action> whenDead(Program &program, Moment now) const;
    void forgetOldRestarts(Program &program, Moment now) const;

    const Rules m_rules;
    std::map<int, Program> m_programs;
    int m_lastNumber = 0;
    bool m_quitting = false;
};
