#pragma once

#include "corekit/base/clock_watch.h"
#include "corekit/jobs/ijt_queue.h"
#include "scripthost/evaluators.h"
#include "server/designer_service/designer_service.h"
#include "server/designer_service/watched_app_service.h"
#include "server/elements/element_questions.h"
#include "server/elements/scripted_flow_element.h"
#include "server/exchange/flow_import.h"
#include "server/flows/flow_registry.h"
#include "server/flows/flow_submission.h"
#include "server/lifecycle/maintenance.h"
#include "server/processing/dispatcher.h"
#include "server/processing/flow_processor.h"
#include "server/processing/flow_schedule.h"
#include "server/processing/folder_check.h"
#include "server/remote_service/client_responder.h"
#include "server/remote_service/remote_parts.h"
#include "server/remote_service/remote_service.h"
#include "server/settings/ostrel_settings.h"
#include "server/tools/recycle_bin.h"
#include "server/tools/tool_registry.h"
#include "server/watch/silent_sites.h"

#include <QString>

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>

// Owns the parts of the server, in the order in which they depend on each other, and starts and stops them. Each part gets
// references to those that it needs, and none to this object.
class OstrelServer
{
public:
    // The two flags choose the form and the detail of the text log.
    explicit OstrelServer(bool csvLog = false, bool verboseLog = false);

    // Waits for the shutdown, which must have been asked for if startWork() succeeded.
    ~OstrelServer();

    // After a failure, errorText() says why.
    [[nodiscard]] bool startWork();
    QString errorText() const { return m_errorText; }

    QString getServerStatus() const;

    // Begins the shutdown and returns at once. Any thread may call it; a second call does nothing.
    void shutdownServer();

    // True when no job has run or waited in the last five seconds, and the watched folders have nothing to offer.
    bool isNoActivity();

    // The function is called on the shutdown thread when nothing runs any more.
    void setStopped(std::function<void()> stopped);

private:
    enum class DiskSpace { Enough, Little, TooLittle };

    bool fail(const char *why);
    bool openData();
    bool loadFlows();
    void repairFlows();
    bool addTools();
    void addMaintenance();
    void addHousekeeping();
    FlowSchedule::Readiness readinessOf(const ZECore::Flow &flow);
    void cleanUp(std::stop_token stop);
    void sendOverdueCheckpointJobs(std::stop_token stop);
    void stopFlows();
    void startServices();
    void tellAboutSettings();
    void applySettings(const SettingsValues &values);
    void emptyTemporaryFolder();
    void checkDiskSpace();
    void stopWork();
    void setStatus(const QString &status);
    QString describeRunningJobs(const QStringList &flowIds) const;

    OstrelSettings m_settings;
    FlowRegistry m_flows;
    ZECore::IJTQueue m_queue;
    VariableEvaluator m_variables;

    // These two need folders from the settings, so they are made after those are loaded.
    std::optional<ScriptExpressionEvaluator> m_expressions;
    std::optional<ScriptEntriesManager> m_scripts;
    ToolRegistry m_tools;
    RecycleBins m_recycleBins;
    ZECore::SilentSites m_silentSites;
    FlowProcessor m_processor;
    Dispatcher m_dispatcher;
    FlowSchedule m_schedule;
    FolderCheck m_folderCheck;

    // Tasks that must be punctual, and tasks that may take long, each on their own thread.
    Maintenance m_maintenance;
    Maintenance m_housekeeping;

    const std::chrono::steady_clock::time_point m_began = std::chrono::steady_clock::now();

    // Only the housekeeping uses it.
    ZECore::ClockWatch m_checkpointClock;

    ElementQuestions m_questions;
    FlowSubmission m_submission;
    FlowImport m_importer;
    ServerParts m_parts;
    DesignerService m_designerService;
    WatchedAppService m_watchedAppService;
    RemoteParts m_remote{m_parts, m_queue};
    RemoteService m_remoteService{m_remote};
    ClientServerLib09::ClientResponder m_responder{m_settings};

    const bool m_csvLog;
    const bool m_verboseLog;
    QString m_errorText;
    bool m_lastRunWasKilled = false;
    DiskSpace m_diskSpace = DiskSpace::Enough;

    // From the moment when there is too little disk space until there is enough again.
    std::atomic<bool> m_waitsForDiskSpace = false;

    std::function<void()> m_stopped;
    mutable std::mutex m_mutex;
    QString m_status;
    std::atomic<std::chrono::steady_clock::time_point> m_lastActivity = std::chrono::steady_clock::now();
    std::atomic_flag m_isStarted;
    std::atomic_flag m_mustStop;
    std::thread m_shutdown;
};
