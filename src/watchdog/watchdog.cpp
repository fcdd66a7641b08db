#include "watchdog/watchdog.h"

#include "env/env_manager.h"
#include "platform/local_peer.h"
#include "platform/local_ports.h"
#include "platform/paths.h"
#include "services/krdH.h"
#include "services/namespaces.h"
#include "watchdog/dump.h"
#include "watchdog/program_call.h"

#include <QFileInfo>

#include <csignal>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;
using ZECore::EnvManager;
using Action = KRDProcessMonitor::Action;

namespace {

constexpr auto betweenPasses = 500ms;
constexpr int secondsForRequest = 10;
constexpr int largestRequest = 64 * 1024;

// The codes of the events' texts in the message table.
enum WatchdogEvent {
    Restarted = 40950000,
    CommunicationError = 40950001,
    StartFailed = 40950004,
    PriorityRefused = 40950005,
    ProgramMissing = 40950006,
    CrashedTooOften = 40950008,
    ForcedToQuit = 40950009,
    ForcedQuitFailed = 40950010
};

KRDProcessMonitor::Moment now()
{
    return std::chrono::duration_cast<KRDProcessMonitor::Moment>(std::chrono::steady_clock::now().time_since_epoch());
}

QString ourName()
{
    return EnvManager::displayCompany() + ' ' + EnvManager::displayName();
}

} // namespace

Watchdog::Watchdog(KRDPreferences &preferences) : m_preferences(preferences), m_rules(preferences.rules()), m_monitor(m_rules)
{
    for (const KRDWatchedProcess &program : m_preferences.getWatchedProcesses()) {
        // A server that has only just been started does not hold its lock yet.
        ProcessRef process = m_preferences.getProcess(program.key);
        if (!SystemProcess::isAlive(process) || SystemProcess::programPath(process) != program.path)
            process = runningServer();
        const int number = m_monitor.add(program.watched, process.pid > 0);
        m_programs[number] = {program, process};
        m_preferences.setProcess(program.key, process);
    }
    connect(&m_timer, &QTimer::timeout, this, &Watchdog::pass);
}

bool Watchdog::start()
{
    m_port = KRDPreferences::getWatchdogPort();
    m_listener = listenOn(m_port);
    if (!m_listener)
        return false;
    KRDDump::write(QString("The watchdog is running on 127.0.0.1:%1").arg(m_port));
    m_timer.start(betweenPasses);
    pass();
    return true;
}

std::unique_ptr<SoapListener> Watchdog::listenOn(quint16 port)
{
    auto listener = std::make_unique<SoapListener>(
        SoapService{.address = "127.0.0.1",
                    .port = port,
                    .namespaces = krd::namespaces,
                    .serve = krd::soap_serve,
                    .seconds = secondsForRequest,
                    .prepare =
                        [this](soap *context) {
                            context->user = this;
                            context->recv_maxlength = largestRequest;
                            context->transfer_timeout = secondsForRequest;
                            return platform::isOurPeer(context->socket);
                        },
                    .report = [](const std::string &text) { KRDDump::write("KRDSoapServer: " + QString::fromStdString(text)); }});
    if (listener->start())
        return listener;
    KRDDump::write(u"KRDSoapServer: No valid master socket."_s);
    return nullptr;
}

// The new port is taken before the old one goes, so the watchdog can always be reached.
void Watchdog::followPort()
{
    const quint16 port = KRDPreferences::getWatchdogPort();
    if (port == m_port)
        return;
    if (std::unique_ptr<SoapListener> listener = listenOn(port)) {
        m_listener = std::move(listener);
        m_port = port;
        KRDDump::write(QString("The watchdog is running on 127.0.0.1:%1").arg(port));
    } else if (port != m_refusedPort) {
        m_refusedPort = port;
        LogEvent(CommunicationError, {});
    }
}

void Watchdog::pass()
{
    followPort();
    carryOut(m_monitor.pass(now(), [this](int number) { return SystemProcess::isAlive(m_programs.at(number).process); }));
    if (m_monitor.isFinished() && m_timer.isActive()) {
        m_timer.stop();
        emit finished();
    }
}

void Watchdog::carryOut(const std::vector<KRDProcessMonitor::Order> &orders)
{
    for (const auto &[number, what] : orders) {
        const Watched &watched = m_programs.at(number);
        switch (what) {
        case Action::Start:
            startProgram(number);
            break;
        case Action::Ping:
        case Action::Quit:
            callProgram(number, what == Action::Quit);
            break;
        case Action::Signal:
            signalProgram(watched);
            break;
        case Action::LeaveRunning:
            LogText(u"%1 is still finishing its jobs. The watchdog ends without waiting for it."_s.arg(watched.program.name));
            m_programs.erase(number);
            break;
        case Action::EndHung:
            endHungProgram(watched);
            break;
        case Action::Kill:
            terminate(watched);
            break;
        case Action::Forget:
            forget(number);
            break;
        case Action::ReportRestart:
            LogEvent(Restarted, {ourName(), watched.program.name});
            break;
        case Action::GiveUp:
            m_preferences.setProcess(watched.program.key, {});
            LogEvent(CrashedTooOften,
                     {watched.program.name, QString::number(m_rules.restarts + 1), QString::number(m_rules.period.count())});
            break;
        }
    }
}

void Watchdog::startProgram(int number)
{
    Watched &watched = m_programs.at(number);
    const KRDWatchedProcess &program = watched.program;
    watched.port = 0;
    watched.process = runningServer();
    if (watched.process.pid < 0 && !QFileInfo(program.path).isFile()) {
        if (!program.optional)
            LogEvent(ProgramMissing, {ourName(), program.path});
        m_monitor.stopMonitoringProcess(number);
        return forget(number);
    }
    if (watched.process.pid < 0)
        watched.process = launch(program);
    m_preferences.setProcess(program.key, watched.process);
    KRDDump::write(QString("KRDWatchedProcess: Process ID for %1(  ) is %2").arg(program.name).arg(watched.process.pid));
}

ProcessRef Watchdog::launch(const KRDWatchedProcess &program) const
{
    const auto process = SystemProcess::startDetached(program.path, program.arguments);
    if (!process) {
        KRDDump::write(QString("KRDWatchedProcess: Failed to start %1(  ).").arg(program.name));
        LogEvent(StartFailed, {ourName(), program.path, program.arguments.join(' ')});
        return {};
    }
    if (program.priority != 0 && !SystemProcess::setPriority(*process, program.priority)) {
        KRDDump::write(QString("KRDWatchedProcess: Failed to set priority for %1(  ).").arg(program.name));
        LogEvent(PriorityRefused, {ourName(), program.path});
    }
    return *process;
}

void Watchdog::callProgram(int number, bool quit)
{
    const Watched &watched = m_programs.at(number);
    const ProcessRef process = watched.process;
    const bool hasAnswered = watched.port != 0;
    const quint16 port = hasAnswered ? watched.port : KRDPreferences::getServerPort();
    KRDDump::write(QString("Creating proxy for %1() on 127.0.0.1:%2").arg(watched.program.key).arg(port), KRDDump::detailLevel);
    m_calls.start([this, number, process, port, hasAnswered, quit, timeout = m_preferences.soapTimeout()] {
        // The server of another installation may hold the port, and must not get our Quit.
        const bool isForeign = !hasAnswered && platform::portHolder(port, process) == platform::PortHolder::AnotherProcess;
        const auto call = quit ? askToQuit : ping;
        const bool ok = !isForeign && call(port, timeout);
        QMetaObject::invokeMethod(this, [=, this] {
            const auto found = m_programs.find(number);
            if (found == m_programs.end() || found->second.process != process)
                return;
            if (ok)
                found->second.port = port;
            carryOut(m_monitor.answered(number, ok, now()));
        });
    });
}

// The server shuts down in order on SIGTERM, as it does on Quit.
void Watchdog::signalProgram(const Watched &watched) const
{
    if (SystemProcess::isAlive(watched.process) && ::kill(pid_t(watched.process.pid), SIGTERM) == 0)
        LogText(
            u"The watchdog has sent SIGTERM to the process %1 (ID \"%2\") because the request to quit could not be delivered."_s
                .arg(watched.program.name)
                .arg(watched.process.pid));
}

void Watchdog::endHungProgram(const Watched &watched) const
{
    const bool killed = SystemProcess::kill(watched.process);
    LogEvent(killed ? ForcedToQuit : ForcedQuitFailed, {watched.program.name, QString::number(watched.process.pid)});
}

void Watchdog::terminate(const Watched &watched) const
{
    if (!SystemProcess::kill(watched.process))
        KRDDump::write(QString("KRDProcessMonitor: failed to kill %1(  ).").arg(watched.program.name));
}

void Watchdog::forget(int number)
{
    m_preferences.setProcess(m_programs.at(number).program.key, {});
    m_programs.erase(number);
}

void Watchdog::quit()
{
    KRDDump::write("KRDProcessMonitor::Quit ");
    m_monitor.quit();
    pass();
}

void Watchdog::restartWatchedProcesses()
{
    KRDDump::write("KRDProcessMonitor::RestartWatchedProcesses ");
    m_monitor.restartWatchedProcesses();
    pass();
}

void Watchdog::resetRestartCounts()
{
    KRDDump::write("KRDProcessMonitor::ResetRestartCounts ");
    m_monitor.resetRestartCounts();
}

void Watchdog::terminateWatchedProcesses()
{
    m_monitor.terminateWatchedProcesses();
    pass();
}

// The process runs on, and its record stays: the next watchdog takes it over.
void Watchdog::stopMonitoringProcess(const QString &name, const QString &instanceId)
{
    for (const auto &[number, watched] : m_programs)
        if (watched.program.name == name && instanceId.isEmpty()) {
            m_monitor.stopMonitoringProcess(number);
            m_programs.erase(number);
            return;
        }
}
