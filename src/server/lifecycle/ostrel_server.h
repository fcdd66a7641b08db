#pragma once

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
#include "server/remote_service/job_db_manager.h"
#include "server/remote_service/job_info_manager.h"
#include "server/remote_service/progress_info_manager.h"
#include "server/settings/ostrel_settings.h"
#include "server/tools/recycle_bin.h"
#include "server/tools/task_slots.h"
#include "server/tools/tool_registry.h"

#include <QString>

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>

// The server: its parts, in the order in which they stand on each other. It only starts and stops them; nobody reaches one
// part through another.
class OstrelServer
{
public:
    explicit OstrelServer(bool csvLog = false, bool verboseLog = false); // form and detail of the text log
    ~OstrelServer();                                                     // after shutdownServer; waits for it
    [[nodiscard]] bool startWork();                                      // false: errorText() says why
    QString errorText() const { return errorText_; }
    QString getServerStatus() const;
    void shutdownServer();                  // any thread, returns at once; the second call does nothing
    bool isNoActivity() const;              // no run, no waiting job, and none in the last 5 s
    void setStopped(std::function<void()>); // called when nothing runs any more

private:
    bool fail(const char *why);
    bool openData();
    bool loadFlows();
    bool addTools();
    void addMaintenance();
    void addHousekeeping();
    FlowSchedule::Readiness readinessOf(const ZECore::Flow &) const;
    void cleanUp(std::stop_token);
    void stopFlows();
    void startServices();
    void applySettings(const SettingsValues &);
    void emptyTemporaryFolder();
    void checkDiskSpace();
    void stopWork();
    void setStatus(const QString &);
    QString describeRunningJobs(const QStringList &flowIds) const;

    OstrelSettings settings_;
    FlowRegistry flows_;
    ZECore::IJTQueue queue_;
    VariableEvaluator variables_;
    std::optional<ScriptExpressionEvaluator> expressions_; // these two know folders of the settings
    std::optional<ScriptEntriesManager> scripts_;
    ToolRegistry tools_;
    TaskSlots slots_;
    ExecutionGroupCounter groups_;
    RecycleBins recycleBins_;
    FlowProcessor processor_;
    Dispatcher dispatcher_;
    FlowSchedule schedule_;
    FolderCheck folderCheck_;
    Maintenance maintenance_, housekeeping_; // what is done at once | what may take long
    ElementQuestions questions_;
    FlowSubmission submission_;
    FlowImport importer_;
    JobDBManager jobDb_;
    JobInfoManager jobInfo_{jobDb_};
    ProgressInfoManager progress_;
    ServerParts parts_;
    DesignerService designerService_;
    WatchedAppService watchedAppService_;

    const bool csvLog_, verboseLog_;
    QString errorText_;
    bool lastRunWasKilled_ = false;
    enum class DiskSpace { Enough, Little, TooLittle } diskSpace_ = DiskSpace::Enough;
    std::function<void()> stopped_;
    mutable std::mutex mutex_;
    QString status_;
    mutable std::atomic<std::chrono::steady_clock::rep> lastActivity_{0};
    std::thread shutdown_;
};
