/*
 * Works out, from the time and from which programs are alive, what the caller has to do with each
 * of them. pass() returns the orders; the caller carries them out and hands the result of a Ping
 * or Quit to answered(), and until then that program gets no further call. Requests such as quit()
 * only change stored states, and the next pass acts on them. Moments are subtracted from each
 * other, so they must all come from one clock that does not jump.
 */
#include "watchdog/process_monitor.h"

#include <algorithm>
#include <utility>

using namespace std::chrono_literals;

namespace {

// The time between pings until one is answered, and after one that was not.
constexpr auto firstInterval = 1s;
constexpr auto timeToAcceptQuit = 10s;
// A program that is closing its databases may not answer for this long.
constexpr auto longestSilence = 60s;
constexpr auto timeToFinishJobs = 5min;
constexpr auto timeToTellWhatHangs = 5s;
// After each failed start, the next one waits this much longer. The system may lack memory for a while.
constexpr auto pauseAfterFailedStart = 5s;

} // namespace

int KRDProcessMonitor::add(bool watched, Found found)
{
    Program program;
    program.watched = watched;
    program.wasAlive = found != Found::Nothing;
    if (found == Found::Running)
        program.state = State::Up;
    else if (found == Found::Outdated)
        program.state = State::Outdated;
    // Numbers start at 1 and are not used again, so a late answer cannot reach another program.
    m_programs[++m_lastNumber] = program;
    return m_lastNumber;
}

std::vector<KRDProcessMonitor::Order> KRDProcessMonitor::pass(Moment now, const std::function<bool(int)> &isAlive)
{
    std::vector<Order> orders;
    for (auto it = m_programs.begin(); it != m_programs.end();) {
        auto &[number, program] = *it;
        // Comes before whenDead, so that a program that was given up can start in the very pass
        // that finds its period over.
        forgetOldRestarts(program, now);
        const bool alive = isAlive(number);
        const bool wasAskedToQuit = program.state != State::Up && program.state != State::Down;
        // As wasAlive is renewed in each pass, a death is reported once, ahead of the Start or
        // GiveUp that may follow.
        if (program.wasAlive && !alive && !m_quitting && !wasAskedToQuit)
            orders.push_back({number, Action::ReportRestart});
        program.wasAlive = alive;
        const std::optional<Action> order = alive ? whenAlive(program, now) : whenDead(program, now);
        if (order)
            orders.push_back({number, *order});
        if (order == Action::Forget || order == Action::LeaveRunning)
            it = m_programs.erase(it);
        else
            ++it;
    }
    return orders;
}

std::optional<KRDProcessMonitor::Action> KRDProcessMonitor::whenAlive(Program &program, Moment now) const
{
    if (program.terminated || (program.endedAt && now - *program.endedAt >= timeToTellWhatHangs))
        return Action::Kill;
    if (program.endedAt)
        return std::nullopt;
    if (program.state == State::Outdated) {
        program.state = State::Finishing;
        return Action::Replace;
    }
    if (program.state != State::Up && !program.askedSince)
        program.askedSince = now;
    // Stands before the check of isCalled, so that a Quit still waiting for its answer does not
    // delay the signal. The silence is counted anew from here, which gives the program a full
    // minute after the signal.
    if (program.state == State::Asked && now - *program.askedSince >= timeToAcceptQuit) {
        program.state = State::Leaving;
        program.silentSince = now;
        return Action::Signal;
    }
    // Holds only while quitting; a program that is to be restarted may take as long as it likes if
    // it answers.
    if (m_quitting && program.askedSince && now - *program.askedSince >= timeToFinishJobs)
        return Action::LeaveRunning;
    if (program.isCalled)
        return std::nullopt;
    if (program.state == State::Asked) {
        program.isCalled = true;
        return Action::Quit;
    }
    if (!program.lastPing)
        program.lastPing = now;
    const bool isInDoubt = !program.isResponsive || program.silentSince;
    // An interval of 30 s shrinks to 1 s while in doubt; one of 0 or less stays, and keeps pings
    // off.
    const auto interval = isInDoubt ? std::min(m_rules.pingInterval, firstInterval) : m_rules.pingInterval;
    if (interval <= 0s || now - *program.lastPing < interval)
        return std::nullopt;
    program.lastPing = now;
    program.isCalled = true;
    return Action::Ping;
}

std::optional<KRDProcessMonitor::Action> KRDProcessMonitor::whenDead(Program &program, Moment now) const
{
    const bool hadItsRun = !program.watched && program.state != State::Down;
    if (m_quitting || program.terminated || hadItsRun)
        return Action::Forget;
    const bool hasFailedToStart = program.state == State::Up && !program.isResponsive && program.starts > 0;
    // lastPing has a value here, since a Start has set it. After the third failed start the pause
    // is 15 s, counted from the last ping or, if there was none, from the start.
    if (hasFailedToStart && now - *program.lastPing < program.starts * pauseAfterFailedStart)
        return std::nullopt;
    program.isCalled = false;
    const State before = std::exchange(program.state, State::Down);
    // With 10 restarts allowed, starts is 11 after the last of them, and the next death leads
    // here. GiveUp is ordered once, because the state is Down from then on.
    if (program.starts > m_rules.restarts)
        return before == State::Down ? std::nullopt : std::optional(Action::GiveUp);
    if (++program.starts == 2)
        program.firstRestart = now;
    program.state = State::Up;
    program.isResponsive = false;
    program.silentSince.reset();
    program.askedSince.reset();
    program.endedAt.reset();
    program.lastPing = now;
    return Action::Start;
}

std::vector<KRDProcessMonitor::Order> KRDProcessMonitor::answered(int number, Answer answer, Moment now)
{
    const auto found = m_programs.find(number);
    if (found == m_programs.end() || !found->second.isCalled)
        return {};
    Program &program = found->second;
    program.isCalled = false;
    if (answer != Answer::None) {
        program.isResponsive = true;
        program.silentSince.reset();
        if (answer == Answer::Leaving && program.state != State::Finishing)
            program.state = State::Leaving;
        return {};
    }
    const bool wasSilent = program.silentSince.has_value();
    if (!wasSilent)
        program.silentSince = now;
    // The first failure only notes the time and shortens the interval; a second one in a row ends
    // the program. An answer in between clears silentSince, and the count begins again.
    const bool hangsAtWork = program.state == State::Up && program.isResponsive && wasSilent;
    const bool isLeaving = program.state == State::Leaving || (program.state == State::Finishing && program.isResponsive);
    const bool hangsWhileLeaving = isLeaving && now - *program.silentSince >= longestSilence;
    if (!hangsAtWork && !hangsWhileLeaving)
        return {};
    program.endedAt = now;
    return {{number, Action::EndHung}};
}

// A program that was already leaving gets the whole time to finish its jobs, too.
void KRDProcessMonitor::quit()
{
    // A repeated request must not start the five minutes anew.
    const bool isFirst = !std::exchange(m_quitting, true);
    for (auto &[number, program] : m_programs) {
        if (isFirst)
            program.askedSince.reset();
        askToLeave(program);
    }
}

void KRDProcessMonitor::restartWatchedProcesses()
{
    for (auto &[number, program] : m_programs)
        askToLeave(program);
    // A program that was given up is not asked to leave, but with its count at 0 the next pass
    // starts it.
    resetRestartCounts();
}

// Not twice: a second accepted Quit might start a second shutdown.
void KRDProcessMonitor::askToLeave(Program &program) const
{
    if (program.state == State::Up)
        program.state = State::Asked;
}

void KRDProcessMonitor::resetRestartCounts()
{
    for (auto &[number, program] : m_programs) {
        program.starts = 0;
        program.firstRestart.reset();
    }
}

void KRDProcessMonitor::forgetOldRestarts(Program &program, Moment now) const
{
    if (!program.firstRestart || now - *program.firstRestart <= m_rules.period)
        return;
    // The first start still counts, so the full number of restarts is allowed again.
    program.starts = 1;
    program.firstRestart.reset();
}

void KRDProcessMonitor::terminateWatchedProcesses()
{
    // Nothing takes this flag back: each pass orders Kill while the program lives, and Forget once
    // it is dead.
    for (auto &[number, program] : m_programs)
        program.terminated = true;
}

void KRDProcessMonitor::stopMonitoringProcess(int program)
{
    // Must not be called from within isAlive, since pass() holds an iterator to the entry. An
    // unknown number changes nothing.
    m_programs.erase(program);
}
