#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <vector>

// Decides what happens to the watched programs, and does nothing itself: no clock, no process, no socket. One thread.
//
// clang-format off
// | state     | found dead | found alive                        | its call was answered | its call failed                        |
// |-----------|------------|------------------------------------|-----------------------|----------------------------------------|
// | Down      | start → Up |                                    |                       |                                        |
// | Up        | start      | Ping, once the interval has passed | it is responsive      | end it if it was responsive            |
// | Asked     | start      | Quit, repeatedly; after 10 s send  | → Leaving             |                                        |
// | (to quit) |            | the signal → Leaving               |                       |                                        |
// | Leaving   | start      | Ping, once the interval has passed |                       | end it after a minute without answers  |
// | Outdated  | start      | send the signal → Finishing        |                       |                                        |
// | Finishing | start      | Ping, once the interval has passed | it is responsive      | if it was responsive, as for Leaving   |
// clang-format on
//
// A program is responsive when it has answered a call since its start. One that never did may still be starting, so it is not
// ended while it is Up. The first pings follow each other closely, and so does the one after a failure: it takes two to end a
// program. That one gets a signal by which it can tell what hangs, and is killed when it is still there a little later.
// A program is Outdated when it was started before an update. It may not understand our calls, so it finishes its jobs unasked.
// Who answers that it is about to end is Leaving, whoever has asked for that.
// A quitting watchdog waits five minutes for a program that answers but does not end, then leaves it to finish alone.
// A program is started `restarts` times more than once; then it stays Down until `period` has passed since the first restart.
// A program that ends before it was responsive has failed to start. Then the next start waits for a while, and longer each time.
class KRDProcessMonitor
{
public:
    // The time since any fixed point.
    using Moment = std::chrono::milliseconds;

    struct Rules
    {
        int restarts = 10;
        std::chrono::minutes period{60};

        // An interval of 0 or less turns pings off.
        std::chrono::seconds pingInterval{30};
    };
    enum class Action {
        Start,
        Ping,
        Quit,

        // Quit could not be delivered, so the program is told by a signal.
        Signal,

        // The program is older than the file from which it was started.
        Replace,

        // Like Forget, but the program is still running.
        LeaveRunning,

        // The program has stopped answering.
        EndHung,

        // Somebody has asked for the program to be terminated, or it is still there after EndHung.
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

    enum class Found { Nothing, Running, Outdated };

    // Returns the program's number. One that is not watched is started only once; a running one is taken over.
    int add(bool watched, Found found);

    [[nodiscard]] std::vector<Order> pass(Moment now, const std::function<bool(int program)> &isAlive);

    enum class Answer { None, Working, Leaving };

    // Reports the result of the ping or quit that was ordered last. The caller drops those of an earlier process.
    [[nodiscard]] std::vector<Order> answered(int program, Answer answer, Moment now);

    // Asks all programs to quit. Nothing is started afterwards, whatever is requested.
    void quit();

    void restartWatchedProcesses();
    void resetRestartCounts();

    // Kills all programs and then forgets them.
    void terminateWatchedProcesses();

    // Forgets the program at once; it keeps running.
    void stopMonitoringProcess(int program);

    [[nodiscard]] bool isQuitting() const { return m_quitting; }
    [[nodiscard]] bool isFinished() const { return m_quitting && m_programs.empty(); }

private:
    enum class State { Down, Up, Asked, Leaving, Outdated, Finishing };
    struct Program
    {
        State state = State::Down;

        // The answer to a ping or quit is still to come.
        bool isCalled = false;

        bool watched = true;
        bool terminated = false;
        bool wasAlive = false;
        bool isResponsive = false;
        int starts = 0;
        std::optional<Moment> firstRestart;
        std::optional<Moment> lastPing;
        std::optional<Moment> silentSince;
        std::optional<Moment> askedSince;

        // When it was found to hang.
        std::optional<Moment> endedAt;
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
