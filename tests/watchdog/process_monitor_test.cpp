/*
 * Runs a KRDProcessMonitor through scripted nights without a real process or a real wait.
 * Simulation moves a clock on in half seconds, applies the events that are due, tells the monitor
 * the time and whether the program lives, and plays the returned orders on a few variables. Pings
 * and Quits pass through call() and answer() back to the monitor, whose new orders are played in
 * turn. The log of orders and seconds that this leaves must equal the text in the Night.
 */
#include "watchdog/process_monitor.h"

#include <gtest/gtest.h>

#include <cmath>
#include <sstream>

using namespace std::chrono_literals;
using Action = KRDProcessMonitor::Action;

namespace {

enum class Event { Crash, Hang, Wake, Leave, RestartAll, Quit, Reset, Terminate, StopWatching };

// Many rows fill this by position, so the order of the fields matters: in a row that ends with 1,
// 45 the numbers are listensAfter and closesFor.
struct Night
{
    const char *name;
    std::vector<std::pair<double, Event>> events; // at these seconds
    double until;
    std::string log;         // seconds and what was ordered, without pings; "left" when the program ended by itself
    double listensAfter = 1; // since its start
    double closesFor = 1;    // after an accepted Quit, without a listener
    // Counted from each start: with 3, every new run crashes after three seconds.
    double livesFor = 1e9;   // then it crashes
    bool watched = true;
    KRDProcessMonitor::Found found = KRDProcessMonitor::Found::Nothing;
    int restarts = 10;
    bool answersWhileClosing = false;
    bool survivesAbort = false;
};

// A program and a clock that are nothing but numbers.
class Simulation
{
public:
    // m_monitor has to be declared before m_program, because add() is called on it during
    // initialisation. A program that was found is alive from second 0 without a Start. The Night
    // is kept by reference and must outlive the simulation.
    explicit Simulation(const Night &night)
        : m_night(night), m_monitor({.restarts = night.restarts, .period = 10min, .pingInterval = 30s}),
          m_program(m_monitor.add(night.watched, night.found)), m_alive(night.found != KRDProcessMonitor::Found::Nothing)
    {
    }

    std::string run()
    {
        // Halves are exact in a double, so the events can be compared with ==. One at 0.3 would
        // never happen.
        for (m_now = 0; m_now <= m_night.until && !m_monitor.isFinished(); m_now += 0.5) {
            for (const auto &[when, event] : m_night.events)
                if (when == m_now)
                    happen(event);
            // Settled before the pass, so that a crash at 100 is reported at 100. When an order of
            // the pass itself ends the program, the next pass sees it: 5 kill, 5.5 report.
            if (m_alive && (m_now >= m_leavesAt || m_now - m_startedAt >= m_night.livesFor))
                m_alive = false;
            if (m_callFailsAt <= m_now)
                answer(Answer::None);
            carryOut(m_monitor.pass(moment(), [this](int) { return m_alive; }));
        }
        if (m_monitor.isFinished())
            m_log << "finished";
        return m_log.str();
    }

private:
    KRDProcessMonitor::Moment moment() const { return KRDProcessMonitor::Moment(std::lround(m_now * 1000)); }
    void note(const char *what) { m_log << m_now << " " << what << ", "; }

    void happen(Event event)
    {
        switch (event) {
        case Event::Crash:
            m_alive = false;
            break;
        case Event::Hang:
            m_hangs = true;
            break;
        // A call made during the hang stays lost: asked at 91 and awake from 91.5, the program
        // still fails that call at 121. The next ping is answered, so nothing is ended.
        case Event::Wake:
            m_hangs = false;
            break;
        // The monitor is not told. It learns of this from Answer::Leaving, and so the end at 150
        // brings a start without a report.
        case Event::Leave:
            m_leavesAt = m_now + m_night.closesFor;
            break;
        case Event::RestartAll:
            m_monitor.restartWatchedProcesses();
            break;
        case Event::Quit:
            m_monitor.quit();
            break;
        case Event::Reset:
            m_monitor.resetRestartCounts();
            break;
        case Event::Terminate:
            m_monitor.terminateWatchedProcesses();
            break;
        case Event::StopWatching:
            m_monitor.stopMonitoringProcess(m_program);
            break;
        }
    }

    using Answer = KRDProcessMonitor::Answer;
    void answer(Answer answer)
    {
        // Cleared first, because the orders that come back may contain a call that sets it again.
        m_callFailsAt = 1e9;
        carryOut(m_monitor.answered(m_program, answer, moment()));
    }

    void call(bool quit)
    {
        const bool listens = m_now - m_startedAt >= m_night.listensAfter && (m_leavesAt > 1e8 || m_night.answersWhileClosing);
        // A hung program does not refuse a call, it lets it run out after 30 seconds. After a hang
        // at 40 the pings of 61 and 91 are lost at 91 and 121, and the second loss ends the
        // program.
        if (m_hangs) {
            m_callFailsAt = m_now + 30;
            return;
        }
        // Must come before the answer, which is Leaving for an accepted Quit because m_leavesAt is
        // already set.
        if (quit && listens) {
            note("quits");
            m_leavesAt = m_now + m_night.closesFor;
        }
        // A closed port fails at once. Failures before the first real answer do not make a hang:
        // the program that hangs at 0.5 is left alone until 900.
        if (!listens)
            answer(Answer::None);
        else
            answer(m_leavesAt < 1e8 ? Answer::Leaving : Answer::Working);
    }

    void carryOut(const std::vector<KRDProcessMonitor::Order> &orders)
    {
        // This can nest: a Ping calls answer(), whose orders are carried out before the rest of
        // this list.
        for (const auto &order : orders)
            switch (order.what) {
            case Action::Start:
                note("start");
                m_alive = true;
                // The new process inherits neither the hang nor the planned end or the pending
                // failure of the old one.
                m_hangs = false;
                m_startedAt = m_now;
                m_leavesAt = m_callFailsAt = 1e9;
                break;
            case Action::EndHung:
                note("end hung");
                // If it survives, the monitor has to follow up: end hung at 121, kill at 126.
                m_alive = m_night.survivesAbort;
                break;
            case Action::Kill:
                note("kill");
                m_alive = false;
                break;
            case Action::Signal:
                note("signal");
                // A hung program does not react. One that only lacks its port does: Quit at 50,
                // signal at 60, gone at 61.
                if (!m_hangs)
                    m_leavesAt = m_now + m_night.closesFor;
                break;
            case Action::Replace:
                note("replace");
                m_leavesAt = m_now + m_night.closesFor;
                break;
            // The program stays alive. The 300 seconds of patience run from the Quit, even if a
            // restart was asked for earlier: 50 gives 350, and 340 gives 640.
            case Action::LeaveRunning:
                note("leave running");
                break;
            // With two restarts allowed, those at 3 and 6 use them up, and the death at 9 leads
            // here. At 603.5 the one at 3 is more than 600 seconds old, so a start is possible
            // again.
            case Action::GiveUp:
                note("give up");
                break;
            case Action::Forget:
                note("forget");
                break;
            case Action::ReportRestart:
                note("report");
                break;
            case Action::Ping:
                call(false);
                break;
            case Action::Quit:
                call(true);
                break;
            }
    }

    const Night &m_night;
    KRDProcessMonitor m_monitor;
    const int m_program;
    std::ostringstream m_log;
    double m_now = 0;
    double m_startedAt = 0;
    // 1e9 means never, and call() takes a value below 1e8 as a planned end. The times in a Night
    // must keep clear of that limit, as 1e5 does.
    double m_leavesAt = 1e9;
    double m_callFailsAt = 1e9;
    bool m_alive = false;
    bool m_hangs = false;
};

} // namespace

TEST(KRDProcessMonitor, BringsTheServerThroughTheNight)
{
    // Deaths right after a start spread the next attempts: with a life of one second they fall at
    // 5, 15 and 30, and the last one gives up because two restarts are used. A log without
    // "finished" means that the monitor was still at work when the time was over.
    const Night nights[] = {
        {"calm", {}, 3600, "0 start, "},
        {"crash", {{100, Event::Crash}}, 200, "0 start, 100 report, 100 start, "},
        {"hang: one ping answered, two lost", {{40, Event::Hang}}, 200, "0 start, 121 end hung, 121 report, 121 start, "},
        {"hangs soon after its start", {{3, Event::Hang}}, 100, "0 start, 91 end hung, 91 report, 91 start, "},
        {"hangs before it ever listened", {{0.5, Event::Hang}}, 900, "0 start, "},
        {"late listener, asked to leave at once", {{1, Event::Quit}}, 200, "0 start, 8 quits, 9 forget, finished", 8},
        {"never gets its port", {{50, Event::Quit}}, 200, "0 start, 60 signal, 61 forget, finished", 1e9},
        {"hangs before it listened, and is asked to leave",
         {{0.5, Event::Hang}, {50, Event::Quit}},
         200,
         "0 start, 60 signal, 121 end hung, 121 forget, finished"},
        {.name = "a job that never ends",
         .events = {{50, Event::Quit}},
         .until = 900,
         .log = "0 start, 50 quits, 350 leave running, finished",
         .closesFor = 1e5,
         .answersWhileClosing = true},
        {"slow shutdown is not a hang", {{50, Event::Quit}}, 200, "0 start, 50 quits, 95 forget, finished", 1, 45},
        {"shutdown that never ends", {{50, Event::Quit}}, 300, "0 start, 50 quits, 121 end hung, 121.5 forget, finished", 1, 1e5},
        {"restart asked for, twice",
         {{50, Event::RestartAll}, {51, Event::RestartAll}},
         100,
         "0 start, 50 quits, 55 start, ",
         1,
         5},
        {"hang while asked to leave",
         {{40, Event::Hang}, {41, Event::RestartAll}},
         300,
         "0 start, 51 signal, 131 end hung, 131 start, "},
        {.name = "crash loop, then the period is over",
         .until = 620,
         .log = "0 start, 3 report, 3 start, 6 report, 6 start, 9 report, 9 give up, "
                "603.5 start, 606.5 report, 606.5 start, 609.5 report, 609.5 give up, ",
         .livesFor = 3,
         .restarts = 2},
        {.name = "the system lacks the memory for a start",
         .until = 610,
         .log = "0 start, 1 report, 5 start, 6 report, 15 start, 16 report, 30 give up, 605.5 start, 606.5 report, ",
         .livesFor = 1,
         .restarts = 2},
        {.name = "the designer resets the count",
         .events = {{10, Event::Reset}},
         .until = 20,
         .log = "0 start, 3 report, 3 give up, 10 start, 13 report, 13 give up, ",
         .livesFor = 3,
         .restarts = 0},
        {"quit is final", {{5, Event::Quit}, {5, Event::RestartAll}}, 20, "0 start, 5 quits, 6 forget, finished"},
        {"killed, and the watchdog goes on", {{5, Event::Terminate}}, 20, "0 start, 5 kill, 5.5 report, 5.5 forget, "},
        {"not watched: one run", {{5, Event::Crash}}, 20, "0 start, 5 report, 5 forget, ", 1, 1, 1e9, false},
        {"let go", {{5, Event::StopWatching}, {6, Event::Crash}}, 20, "0 start, "},
        {.name = "taken over",
         .events = {{40, Event::Hang}},
         .until = 200,
         .log = "121 end hung, 121 report, 121 start, ",
         .listensAfter = 0,
         .found = KRDProcessMonitor::Found::Running},
        {.name = "hangs too hard for the first signal",
         .events = {{40, Event::Hang}},
         .until = 200,
         .log = "0 start, 121 end hung, 126 kill, 126.5 report, 126.5 start, ",
         .survivesAbort = true},
        {.name = "one lost answer is no hang",
         .events = {{89, Event::Hang}, {91.5, Event::Wake}},
         .until = 200,
         .log = "0 start, "},
        {.name = "started before an update, and busy for ten minutes",
         .until = 900,
         .log = "0 replace, 600 start, ",
         .listensAfter = 1e9,
         .closesFor = 600,
         .found = KRDProcessMonitor::Found::Outdated},
        {.name = "started before an update, and hangs before it has finished",
         .events = {{100, Event::Hang}},
         .until = 300,
         .log = "0 replace, 211.5 end hung, 211.5 start, ",
         .closesFor = 1e5,
         .found = KRDProcessMonitor::Found::Outdated,
         .answersWhileClosing = true},
        {.name = "somebody else has stopped it",
         .events = {{50, Event::Leave}},
         .until = 300,
         .log = "0 start, 150 start, ",
         .closesFor = 100,
         .answersWhileClosing = true},
        {.name = "asked to quit while it leaves for a restart",
         .events = {{50, Event::RestartAll}, {340, Event::Quit}},
         .until = 900,
         .log = "0 start, 50 quits, 640 leave running, finished",
         .closesFor = 1e5,
         .answersWhileClosing = true},
    };
    for (const Night &night : nights)
        EXPECT_EQ(Simulation(night).run(), night.log) << night.name;
}
