#pragma once

#include "corekit/base/lease.h"
#include "corekit/jobs/job_run.h"
#include "corekit/log/log_interface.h"
#include "platform/fonts.h"
#include "platform/process.h"
#include "supportkit/environment/call_jobs.h"
#include "supportkit/environment/timeout_controller.h"

#include <QString>
#include <QStringList>

#include <atomic>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>

enum class FrameworkRunMode { Check = 0, Search = 1, Processing = 2 };

struct AdditionalServerData
{
    QString resourceFolder;
    QString applicationPath;
    QString applicationDataRoot;
};

struct GlobalUserPreferences
{
    QString serverName;
    QString language;
    QString languageEnvironment;
};

// What the server's adaptor knows when an entry point starts.
struct FrameworkCall
{
    // Names the element in logs and temporary folders.
    QString elementName;

    FrameworkRunMode mode = FrameworkRunMode::Check;
    AdditionalServerData server;
    GlobalUserPreferences preferences;
    std::shared_ptr<ZECore::ILogInterface> log;

    // Null when no job arrives. A run brings its own deadline and stop token.
    std::shared_ptr<ZECore::JobRun> run;

    // The deadline of a call without a run.
    std::shared_ptr<TimeoutController> timeout;

    // Set for a call of timerFired: its temporary folders are made in this one, which a restart of the server does not empty.
    QString tickFolder;
};

// Everything around one entry-point call: its log, its deadline, what it started and what it leaves to be done. Shared by the
// script objects of the call, which may outlive it in a persistent script.
class BaseFrameworkEnvironment
{
public:
    explicit BaseFrameworkEnvironment(FrameworkCall call);
    ~BaseFrameworkEnvironment();
    Q_DISABLE_COPY(BaseFrameworkEnvironment)

    const FrameworkCall &call() const { return m_call; }
    const GlobalUserPreferences &getGlobalUserPreferences() const { return m_call.preferences; }
    ZECore::ILogInterface &log() const { return *m_call.log; }
    int getSecondsLeft() const;
    bool isTick() const { return !m_call.tickFolder.isEmpty(); }

    // The functions up to killAllExternalProcesses() may be called from any thread.

    // Interrupts the script and ends its sleeps, downloads and programs.
    void setAborting();

    // The same for a call that has lost a program because the server is to end. Its job is repeated at the next start.
    void endWithServer();

    bool isAborting() const;
    bool endsWithServer() const { return m_endsWithServer; }
    std::stop_token stopToken() const { return m_stop.get_token(); }

    // Returns true when there were any.
    bool killAllExternalProcesses();

    // The remaining functions belong to the call's own thread.

    // Raises an error in the script that runs in this thread. Without one, as in a C++ element, the call goes on, and its job
    // fails.
    void throwException(const QString &text);

    // While the lease lives, nobody gives up on the call's run. Empty when somebody has: then the job's files are back, and
    // another call may have it.
    ZECore::Lease keepRunOpen() const;

    void addProcess(const ProcessRef &process);
    CallJobs &jobs() { return m_jobs; }

    // Called by the root object of the call, or before there is one.
    void setElement(const ZECore::FlowObject &element) { m_element = element; }

    const ZECore::FlowObject &element() const { return m_element; }

    // Carries out what was asked for each job. What a failure would lose in the temporary folders becomes problem jobs.
    ZECore::JobResult copyGeneratedJobs();

    // Registers a problem of the element itself; its held jobs are retried at intervals. A timer tries again by itself, so there
    // it is only noted.
    void reportProblemProcess(const ZECore::LogMessage &message, const QString &jobPath);
    const std::optional<ZECore::LogMessage> &tickProblem() const { return m_tickProblem; }

    // A new folder that is removed after the call; empty when it cannot be made.
    QString createTemporaryFolder(const ZECore::IJT *ticket);

    void markForRemoval(const QString &path) { m_removed.append(path); }
    QStringList getRemovedFiles() const { return m_removed; }

    // True when the path lies in a folder that is removed after the call.
    bool isTemporary(const QString &path) const;

    // What the temporary folders hold may exist nowhere else, so it becomes problem jobs after the call.
    void keepTemporaryFiles(const ZECore::LogMessage &reason) { m_reasonToKeepFiles = reason; }
    const std::optional<ZECore::LogMessage> &reasonToKeepFiles() const { return m_reasonToKeepFiles; }

    // A job is to be retried, so a persistent element is finalized after the call.
    void setRetried() { m_isRetried = true; }
    bool isRetried() const { return m_isRetried; }

    void activateFonts(const QString &folder);
    void deactivateFonts();

    // The text is on disk before anything goes on that the script sends.
    void setGlobalData(const QString &scope, const QString &tag, const QString &value);

    // Waits for the scope. Locking a second scope is an error in the script.
    void lockGlobalData(const QString &scope);

    void unlockGlobalData();

    // Releases all that the call holds. It may be called more than once. The call can't be stopped any more, unless a job is to
    // be retried: then finalizeProcessing follows.
    void end();

private:
    bool saveGlobalData();

    const FrameworkCall m_call;
    std::stop_source m_stop;
    std::atomic<bool> m_endsWithServer = false;
    std::mutex m_processMutex;
    QList<ProcessRef> m_processes;
    CallJobs m_jobs;
    ZECore::FlowObject m_element;
    QStringList m_removed;
    QStringList m_temporaryFolders;
    std::optional<ZECore::LogMessage> m_reasonToKeepFiles;
    bool m_isRetried = false;
    std::optional<ZECore::LogMessage> m_tickProblem;
    std::list<platform::ActiveFonts> m_fonts;
    ZECore::Lease m_globalData;
    bool m_hasChangedGlobalData = false;
    const std::stop_callback<std::function<void()>> m_stopped{m_stop.get_token(), [this] { killAllExternalProcesses(); }};
    std::optional<std::stop_callback<std::function<void()>>> m_runStopped;
    std::shared_ptr<void> m_deadline;
};
