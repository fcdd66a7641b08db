#include "watchdog/watchdog.h"

#include "env/env_manager.h"
#include "platform/installation.h"
#include "platform/local_peer.h"
#include "services/krdH.h"
#include "services/local_socket.h"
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
constexpr int mostConnections = 10;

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

KRDProcessMonitor::Found stateOf(const ProcessRef &process, const QString &program)
{
    using Found = KRDProcessMonitor::Found;
    if (process.pid <= 0)
        return Found::Nothing;
    return SystemProcess::runsProgram(process, program) ? Found::Running : Found::Outdated;
}

KRDProcessMonitor::Answer answerToPing(std::chrono::seconds timeout)
{
    using Answer = KRDProcessMonitor::Answer;
    const std::optional<bool> stops = isStopping(timeout);
    if (!stops)
        return Answer::None;
    return *stops ? Answer::Leaving : Answer::Working;
}

KRDProcessMonitor::Answer answerToQuit(std::chrono::seconds timeout)
{
    return askToQuit(timeout) ? KRDProcessMonitor::Answer::Leaving : KRDProcessMonitor::Answer::None;
}

QString ourName()
{
    return EnvManager::displayCompany() + ' ' + EnvManager::displayName();
}

} // namespace

Watchdog::Watchdog(KRDPreferences &preferences) : m_preferences(preferences), m_rules(preferences.rules()), m_monitor(m_rules)
{
    watchPrograms();
    connect(&m_timer, &QTimer::timeout, this, &Watchdog::pass);
}

void Watchdog::watchPrograms()
{
    for (const KRDWatchedProcess &program : m_preferences.getWatchedProcesses()) {
        const bool isWatched =
            std::ranges::any_of(m_programs, [&](const auto &entry) { return entry.second.program.key == program.key; });
        if (isWatched || m_monitor.isQuitting())
            continue;
        const ProcessRef process = runningServer();
        const int number = m_monitor.add(program.watched, stateOf(process, program.path));
        m_programs[number] = {program, process};
    }
}

void Watchdog::start()
{
    listen(m_socketListener, {.socket = platform::serviceSocket("krd")});
    m_timer.start(betweenPasses);
    pass();
}

bool Watchdog::listen(std::unique_ptr<SoapListener> &listener, SoapService service)
{
    service.namespaces = krd::namespaces;
    service.serve = krd::soap_serve;
    service.connections = mostConnections;
    service.seconds = secondsForRequest;
    service.prepare = [this](soap *context) {
        context->user = this;
        context->recv_maxlength = largestRequest;
        context->transfer_timeout = secondsForRequest;
        return localSocket::isOne(context->socket) || platform::isOurPeer(context->socket);
    };
    service.report = [](const std::string &text) { KRDDump::write("KRDSoapServer: " + QString::fromStdString(text)); };
    listener = std::make_unique<SoapListener>(std::move(service));
    if (listener->start())
        return true;
    KRDDump::write(u"KRDSoapServer: No valid master socket."_s);
    LogEvent(CommunicationError, {});
    return false;
}

// Programs of others find us at the port that the settings name now. One that is taken is opened as soon as it is free.
void Watchdog::followPort()
{
    const quint16 port = KRDPreferences::getWatchdogPort();
    if (port == m_port)
        return;
    m_port = port;
    if (listen(m_portListener, {.address = "127.0.0.1", .port = port}))
        KRDDump::write(QString("The watchdog is running on 127.0.0.1:%1").arg(port));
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
            signalProgram(watched, u"the request to quit could not be delivered"_s);
            break;
        case Action::Replace:
            signalProgram(watched, u"an update has replaced its program"_s);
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
            m_programs.erase(number);
            break;
        case Action::ReportRestart:
            LogEvent(Restarted, {ourName(), watched.program.name});
            break;
        case Action::GiveUp:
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
    watched.process = runningServer();
    if (watched.process.pid < 0 && !QFileInfo(program.path).isFile()) {
        if (!program.optional)
            LogEvent(ProgramMissing, {ourName(), program.path});
        m_monitor.stopMonitoringProcess(number);
        m_programs.erase(number);
        return;
    }
    if (watched.process.pid < 0)
        watched.process = launch(program);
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
    const QString socket = QString::fromStdString(platform::serviceSocket("krp"));
    KRDDump::write(QString("Creating proxy for %1() on %2").arg(watched.program.key, socket), KRDDump::detailLevel);
    m_calls.start([this, number, process = watched.process, quit, timeout = m_preferences.soapTimeout()] {
        const KRDProcessMonitor::Answer answer = quit ? answerToQuit(timeout) : answerToPing(timeout);
        QMetaObject::invokeMethod(this, [=, this] {
            const auto found = m_programs.find(number);
            if (found != m_programs.end() && found->second.process == process)
                carryOut(m_monitor.answered(number, answer, now()));
        });
    });
}

// The server shuts down in order on SIGTERM, as it does on Quit.
void Watchdog::signalProgram(const Watched &watched, const QString &reason) const
{
    if (SystemProcess::isAlive(watched.process) && ::kill(pid_t(watched.process.pid), SIGTERM) == 0)
        LogText(u"The watchdog has sent SIGTERM to the process %1 (ID \"%2\") because %3."_s.arg(watched.program.name)
                    .arg(watched.process.pid)
                    .arg(reason));
}

// On SIGABRT the server notes what it has in hand, so that the next one doesn't hang there for ever. The monitor has it killed if
// that doesn't help.
void Watchdog::endHungProgram(const Watched &watched) const
{
    const bool isSent = SystemProcess::isAlive(watched.process) && ::kill(pid_t(watched.process.pid), SIGABRT) == 0;
    LogEvent(isSent ? ForcedToQuit : ForcedQuitFailed, {watched.program.name, QString::number(watched.process.pid)});
}

void Watchdog::terminate(const Watched &watched) const
{
    if (!SystemProcess::kill(watched.process))
        KRDDump::write(QString("KRDProcessMonitor: failed to kill %1(  ).").arg(watched.program.name));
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
    watchPrograms();
    m_monitor.restartWatchedProcesses();
    pass();
}

void Watchdog::resetRestartCounts()
{
    KRDDump::write("KRDProcessMonitor::ResetRestartCounts ");
    watchPrograms();
    m_monitor.resetRestartCounts();
}

void Watchdog::terminateWatchedProcesses()
{
    m_monitor.terminateWatchedProcesses();
    pass();
}

// The process runs on. The next watchdog takes it over.
void Watchdog::stopMonitoringProcess(const QString &name, const QString &instanceId)
{
    for (const auto &[number, watched] : m_programs)
        if (watched.program.name == name && instanceId.isEmpty()) {
            m_monitor.stopMonitoringProcess(number);
            m_programs.erase(number);
            return;
        }
}
