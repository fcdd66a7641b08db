/*
 * Holds what one entry-point call uses and lets go of it at the end. A stop from the run, the
 * deadline or the server goes through one stop source, whose callback kills the programs that the
 * call has started. What a script asks for its jobs is gathered in CallJobs until
 * copyGeneratedJobs carries it out, once the shared data is saved. The destructor calls end again
 * in case nobody has.
 */
#include "supportkit/environment/framework_environment.h"

#include "corekit/log/message_text.h"
#include "corekit/problems/element_problems.h"
#include "supportkit/base/framework_object.h"
#include "supportkit/environment/call_watch.h"
#include "supportkit/environment/entries_manager.h"
#include "supportkit/environment/left_files.h"
#include "supportkit/environment/running_script.h"
#include "supportkit/environment/user_global_data.h"

using namespace Qt::StringLiterals;

namespace {

// After this the log is never null, which log() relies on when it dereferences the pointer.
FrameworkCall withLog(FrameworkCall call)
{
    // The global log is never destroyed, so the pointer owns nothing.
    if (!call.log)
        call.log = {std::shared_ptr<void>(), &ZECore::Logging::instance()};
    return call;
}

} // namespace

BaseFrameworkEnvironment::BaseFrameworkEnvironment(FrameworkCall call) : m_call(withLog(std::move(call))), m_jobs(*this)
{
    if (m_call.run) {
        m_runStopped.emplace(m_call.run->stopToken(), [this] { setAborting(); });
    } else if (m_call.timeout) {
        // Captures copies instead of this, since a last poll may outlive the environment. Copies
        // of a stop source share one state, so a request made here still stops the call.
        m_deadline = CallWatch::watch([timeout = m_call.timeout, stop = m_stop]() mutable {
            if (timeout->isTimeOver())
                stop.request_stop();
        });
    }
}

BaseFrameworkEnvironment::~BaseFrameworkEnvironment()
{
    end();
}

int BaseFrameworkEnvironment::getSecondsLeft() const
{
    if (m_call.run)
        return m_call.run->secondsLeft();
    return m_call.timeout ? m_call.timeout->getSecondsLeft() : TimeoutController().getSecondsLeft();
}

// Stopping

void BaseFrameworkEnvironment::setAborting()
{
    m_stop.request_stop();
}

void BaseFrameworkEnvironment::endWithServer()
{
    // Set before the stop, so that whoever sees the stop can also see its cause.
    m_endsWithServer = true;
    setAborting();
}

bool BaseFrameworkEnvironment::isAborting() const
{
    return m_stop.stop_requested();
}

void BaseFrameworkEnvironment::addProcess(const ProcessRef &process)
{
    const std::lock_guard lock(m_processMutex);
    m_processes.append(process);
    // A stop may have emptied the list just before this process was added. With the check after
    // the append, either the stop callback finds the process in the list or it is killed here.
    if (isAborting())
        SystemProcess::killGroup(process);
}

bool BaseFrameworkEnvironment::killAllExternalProcesses()
{
    QList<ProcessRef> processes;
    {
        const std::lock_guard lock(m_processMutex);
        processes.swap(m_processes);
    }
    // Programs that have ended by themselves must not count in the return value.
    processes.removeIf([](const ProcessRef &process) { return !SystemProcess::isAlive(process); });
    for (const ProcessRef &process : processes)
        SystemProcess::killGroup(process);
    return !processes.isEmpty();
}

void BaseFrameworkEnvironment::throwException(const QString &text)
{
    if (RunningScript *script = RunningScript::current())
        script->throwError(text);
    else
        m_jobs.abandon(scriptMessage(ZECore::LogType::Error, text, {}));
}

// Jobs and files

ZECore::Lease BaseFrameworkEnvironment::keepRunOpen() const
{
    // Callers take an empty lease for a run that was given up, so a call without a run gets one
    // that does nothing on release.
    return m_call.run ? m_call.run->keepOpen() : ZECore::Lease([] {});
}

ZECore::JobResult BaseFrameworkEnvironment::copyGeneratedJobs()
{
    // Comes before carryOut, so that a failed save can still turn the whole call into a failure.
    if (!saveGlobalData())
        m_jobs.abandon({.type = ZECore::LogType::Error, .text = u"The data that scripts share can't be written"_s});
    const ZECore::JobResult result = m_jobs.carryOut();
    const QStringList folders = std::exchange(m_temporaryFolders, {});
    // Read only now, because carryOut may set the reason itself when it abandons an aborted call.
    // The folders that keepLeftFiles returns are no longer marked for removal.
    if (const auto &reason = m_reasonToKeepFiles)
        for (const QString &folder : keepLeftFiles(folders, m_jobs.copied(), m_element, *reason, m_call.elementName, log()))
            m_removed.removeAll(folder);
    if (isTick())
        m_removed << m_call.tickFolder + copiedList;
    return result;
}

void BaseFrameworkEnvironment::reportProblemProcess(const ZECore::LogMessage &message, const QString &jobPath)
{
    log().log(message);
    if (isTick()) {
        m_tickProblem = message;
        return;
    }
    ZECore::ElementProblem problem;
    problem.logMessage = shortened(message);
    if (const ZECore::FlowPtr flow = m_element.getFlow()) {
        problem.flowId = flow->getId();
        problem.logMessage.flow = flow->getFlowName();
    }
    problem.elementId = m_element.getId();
    problem.module = m_call.elementName;
    problem.jobPath = jobPath;
    problem.message = ZECore::fillMessage(problem.logMessage);
    // Owns a copy of the problem, so it can still be called after this method has returned.
    const auto tell = [problem] { ElementProblems::instance().add(problem); };
    // A held job stays among those that the script gets at its next call.
    if (m_call.run && jobPath == m_call.run->ticket().getActiveFileName())
        m_call.run->setProblem(tell);
    else
        tell();
}

QString BaseFrameworkEnvironment::createTemporaryFolder(const ZECore::IJT *ticket)
{
    IFrameworkEntriesManager *manager = IFrameworkEntriesManager::instance();
    const QString folder = manager ? manager->getTempFolderForJob(ticket, m_call.elementName, *this) : QString();
    // An empty entry would make isTemporary look for the prefix '/', which every absolute path
    // has.
    if (!folder.isEmpty())
        m_temporaryFolders.append(folder);
    return folder;
}

bool BaseFrameworkEnvironment::isTemporary(const QString &path) const
{
    // The slash keeps neighbours apart: with /tmp/job1 in the list, /tmp/job1/a.pdf is temporary,
    // but /tmp/job10/a.pdf is not, nor is /tmp/job1 itself.
    return std::ranges::any_of(m_temporaryFolders, [&](const QString &folder) { return path.startsWith(folder + u'/'); });
}

// What a call holds

void BaseFrameworkEnvironment::activateFonts(const QString &folder)
{
    m_fonts.emplace_back(folder);
}

void BaseFrameworkEnvironment::deactivateFonts()
{
    m_fonts.clear();
}

void BaseFrameworkEnvironment::setGlobalData(const QString &scope, const QString &tag, const QString &value)
{
    IFrameworkEntriesManager *manager = IFrameworkEntriesManager::instance();
    if (!manager)
        return;
    manager->getUserGlobalData().setValue(scope, tag, value);
    m_hasChangedGlobalData = true;
}

bool BaseFrameworkEnvironment::saveGlobalData()
{
    IFrameworkEntriesManager *manager = IFrameworkEntriesManager::instance();
    // True also when nothing has changed or there is no manager. The mark is cleared before the
    // save, so end() doesn't repeat one that failed unless more has been set since.
    return !std::exchange(m_hasChangedGlobalData, false) || !manager || manager->getUserGlobalData().save();
}

void BaseFrameworkEnvironment::lockGlobalData(const QString &scope)
{
    IFrameworkEntriesManager *manager = IFrameworkEntriesManager::instance();
    // Refuses a second lock of the same scope, too, since only the lease is looked at.
    if (m_globalData)
        throwException(u"Global data is locked already; a script can lock one scope at a time"_s);
    else if (manager)
        m_globalData = manager->getUserGlobalData().lock(scope, stopToken());
}

void BaseFrameworkEnvironment::unlockGlobalData()
{
    m_globalData.release();
}

void BaseFrameworkEnvironment::end()
{
    // A persistent script may keep an application from this call, which a later stop would end.
    if (!m_isRetried) {
        // Destroying a stop callback waits for one that is running in another thread, so the run
        // can't stop this call afterwards.
        m_runStopped.reset();
        m_deadline.reset();
    }
    // An expression sends nothing, so nobody has asked for its data yet.
    if (!saveGlobalData())
        log().log(ZECore::LogType::Error, u"The data that scripts share can't be written"_s);
    killAllExternalProcesses();
    deactivateFonts();
    // Comes after the save has been tried, so the scope isn't given up with changes that are still
    // unwritten.
    unlockGlobalData();
}
