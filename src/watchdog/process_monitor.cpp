#include "watchdog/process_monitor.h"

#include <algorithm>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr auto firstInterval = 1s;   // between pings until one is answered: a hang counts only from then on
constexpr auto longestSilence = 60s; // of a program that closes its databases, when it was asked to leave

} // namespace

int KRDProcessMonitor::add(bool watched, bool running)
{
    Program program;
    program.watched = watched;
    program.wasAlive = running;
    program.state = running ? State::Up : State::Down;
    m_programs[++m_lastNumber] = program;
    return m_lastNumber;
}

std::vector<KRDProcessMonitor::Order> KRDProcessMonitor::pass(Moment now, const std::function<bool(int)> &isAlive)
{
    std::vector<Order> orders;
    for (auto it = m_programs.begin(); it != m_programs.end();) {
        auto &[number, program] = *it;
        forgetOldRestarts(program, now);
        const bool alive = isAlive(number);
        if (program.wasAlive && !alive && !m_quitting)
            orders.push_back({number, Action::ReportRestart});
        program.wasAlive = alive;
        const std::optional<Action> order = alive ? whenAlive(program, now) : whenDead(program, now);
        if (order)
            orders.push_back({number, *order});
        it = order == Action::Forget ? m_programs.erase(it) : std::next(it);
    }
    return orders;
}

std::optional<KRDProcessMonitor::Action> KRDProcessMonitor::whenAlive(Program &program, Moment now) const
{
    if (program.terminated)
        return Action::Kill;
    if (program.call != Call::None)
        return std::nullopt;
    if (program.state == State::Asked) {
        program.call = Call::Quit;
        return Action::Quit;
    }
    if (!program.lastPing)
        program.lastPing = now;
    const auto interval = program.hasSpoken ? m_rules.pingInterval : std::min(m_rules.pingInterval, firstInterval);
    if (interval <= 0s || now - *program.lastPing < interval)
        return std::nullopt;
    program.lastPing = now;
    program.call = Call::Ping;
    return Action::Ping;
}

std::optional<KRDProcessMonitor::Action> KRDProcessMonitor::whenDead(Program &program, Moment now) const
{
    const bool hadItsRun = !program.watched && program.state != State::Down;
    if (m_quitting || program.terminated || hadItsRun)
        return Action::Forget;
    program.call = Call::None;
    const State before = std::exchange(program.state, State::Down);
    if (program.starts > m_rules.restarts)
        return before == State::Down ? std::nullopt : std::optional(Action::GiveUp);
    if (++program.starts == 2)
        program.firstRestart = now;
    program.state = State::Up;
    program.hasSpoken = false;
    program.silentSince.reset();
    program.lastPing = now;
    return Action::Start;
}

std::vector<KRDProcessMonitor::Order> KRDProcessMonitor::answered(int number, bool ok, Moment now)
{
    const auto found = m_programs.find(number);
    if (found == m_programs.end() || found->second.call == Call::None)
        return {};
    Program &program = found->second;
    const Call call = std::exchange(program.call, Call::None);
    if (ok) {
        program.hasSpoken = true;
        program.silentSince.reset();
        if (call == Call::Quit)
            program.state = State::Leaving;
        return {};
    }
    if (!program.silentSince)
        program.silentSince = now;
    const bool patient = program.state == State::Asked || program.state == State::Leaving;
    const bool hangs = program.hasSpoken && (!patient || now - *program.silentSince >= longestSilence);
    return hangs ? std::vector<Order>{{number, Action::EndHung}} : std::vector<Order>{};
}

void KRDProcessMonitor::quit()
{
    m_quitting = true;
    for (auto &[number, program] : m_programs)
        askToLeave(program);
}

void KRDProcessMonitor::restartWatchedProcesses()
{
    for (auto &[number, program] : m_programs)
        askToLeave(program);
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
    program.starts = 1;
    program.firstRestart.reset();
}

void KRDProcessMonitor::terminateWatchedProcesses()
{
    for (auto &[number, program] : m_programs)
        program.terminated = true;
}

void KRDProcessMonitor::stopMonitoringProcess(int program)
{
    m_programs.erase(program);
}
