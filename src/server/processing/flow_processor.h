#pragma once

#include "corekit/jobs/ijt_queue.h"
#include "corekit/problems/element_problems.h"
#include "server/processing/active_flow.h"
#include "server/tools/recycle_bin.h"
#include "server/tools/tool_registry.h"
#include "server/watch/ftp_watch_folder.h"
#include "server/watch/watch_folder_manager.h"

#include <QString>
#include <QStringList>

#include <map>
#include <memory>
#include <mutex>

// The active flows and what they consist of. One thread starts and stops them; everything else is called by any.
class FlowProcessor : public ZECore::IFtpMailManager
{
public:
    FlowProcessor(ZECore::IJTQueue &, const ToolRegistry &, RecycleBins &, const OstrelSettings &, ZECore::SilentSites &);
    ~FlowProcessor() override;

    // Builds and starts everything that the active flow consists of, apart from its element timers.
    [[nodiscard]] bool process(ZECore::FlowPtr);

    // Starts the element timers. Call it once the flow can be stopped.
    void startRunnables(const QString &id);

    // Starts what had to wait until the system has threads again.
    void startRest();

    // Stops taking new jobs. False when the flow is not active.
    bool deactivateFlow(const QString &id);

    // True when nothing of the flow runs any more.
    bool hasStopped(const QString &id) const;

    // True while the call of a script's timer runs.
    bool hasRunningTimer(const QString &id) const;

    // Forgets the flow. Call it after its last run has ended.
    void deleteFlow(const QString &id);

    QStringList getActiveFlowIds() const;

    // An empty element id means all folders of the flow.
    void scanFoldersNow(const QString &flowId, const QString &elementId);

    void checkFtpNow(const QString &flowId, const QString &elementId) override;
    void checkMailNow(const QString &flowId, const QString &elementId) override;
    std::shared_ptr<ZECore::FtpWatchFolder> getFtpWatchFolder(const QString &flowId, const QString &elementId) const;

    // Makes the watched folders scan, and tells whether their last scan found anything.
    bool hasWaitingItems();

    void endOverdueApplications();

    // Those from which the server lacks the rights to take jobs.
    QStringList closedFolders() const;

    // For the end of the server: no folder is scanned after this.
    void stopWatching();

private:
    // Null when the flow is not active.
    std::shared_ptr<ActiveFlow> findActive(const QString &flowId) const;

    std::vector<std::shared_ptr<ZECore::Runnable>> runnablesOf(const QString &flowId) const;
    void warnOfRival(const ZECore::Flow &, const ZECore::BasicWatchFolder &) const;
    void tellOfMissingTools(const ZECore::Flow &) const;
    void addElementTimers(ActiveFlow &) const;
    void takeUpWaitingJobs(const ZECore::Flow &);
    static void start(ActiveFlow &, const std::shared_ptr<ZECore::Runnable> &);

    ZECore::IJTQueue &m_queue;
    const ToolRegistry &m_tools;
    RecycleBins &m_recycleBins;
    const OstrelSettings &m_settings;
    ZECore::SilentSites &m_silentSites;
    const std::shared_ptr<ZECore::Observer> m_folderObserver;
    const std::shared_ptr<ZECore::Observer> m_ftpObserver;
    mutable std::mutex m_mutex;
    std::map<QString, std::shared_ptr<ActiveFlow>> m_active;
    ZECore::WatchFolderManager m_watchFolders;
};
