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

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>

enum class FrameworkRunMode { Check = 0, Search = 1, Processing = 2 };

struct AdditionalServerData
{
    QString resourceFolder, applicationPath, applicationDataRoot;
};

struct GlobalUserPreferences
{
    QString serverName, language, languageEnvironment;
};

struct FrameworkCall // what the server's adaptor knows when an entry point starts
{
    QString elementName; // for logs and temporary folders
    FrameworkRunMode mode = FrameworkRunMode::Check;
    AdditionalServerData server;
    GlobalUserPreferences preferences;
    std::shared_ptr<ZECore::ILogInterface> log;
    std::shared_ptr<ZECore::JobRun> run;        // null when no job arrives; brings its own deadline and stop token
    std::shared_ptr<TimeoutController> timeout; // for calls without a run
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

    // Any thread
    void setAborting(); // interrupts the script, ends sleeps, downloads and programs
    bool isAborting() const;
    std::stop_token stopToken() const { return m_stop.get_token(); }
    bool killAllExternalProcesses(); // true when there were any

    // The call's own thread
    void throwException(const QString &text); // an error in the script running here; without one an error in the log
    void addProcess(const ProcessRef &process);
    CallJobs &jobs() { return m_jobs; }
    void setElement(const ZECore::FlowObject &element) { m_element = element; } // by the root object of the call
    const ZECore::FlowObject &element() const { return m_element; }
    void addOutput(const ZECore::IJT &job, const JobOutput &output);
    ZECore::JobResult copyGeneratedJobs(); // carries out what was asked for each job
    void reportProblemProcess(const ZECore::LogMessage &message, const QString &jobPath); // of the element; held jobs are retried
    QString createTemporaryFolder(const ZECore::IJT *ticket); // removed after the call; empty when it can't be made
    void markForRemoval(const QString &path);
    QStringList getRemovedFiles() const { return m_removed; }
    bool isTemporary(const QString &path) const; // in a folder that is removed after the call
    QStringList getRetriedFiles() const;         // not empty: a persistent element is finalized after the call
    void activateFonts(const QString &folder);
    void deactivateFonts();
    void lockGlobalData(const QString &scope); // waits; a second scope is an error in the script
    void unlockGlobalData();
    void end(); // gives back what the call holds; later calls change nothing

private:
    const FrameworkCall m_call;
    std::stop_source m_stop;
    std::mutex m_processMutex;
    QList<ProcessRef> m_processes;
    CallJobs m_jobs;
    ZECore::FlowObject m_element;
    QStringList m_removed;
    std::optional<platform::ActiveFonts> m_fonts;
    ZECore::Lease m_globalData;
    const std::stop_callback<std::function<void()>> m_stopped{m_stop.get_token(), [this] { killAllExternalProcesses(); }};
    std::optional<std::stop_callback<std::function<void()>>> m_runStopped;
    std::shared_ptr<void> m_deadline;
};
