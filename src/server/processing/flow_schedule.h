#pragma once

#include "corekit/jobs/ijt_queue.h"
#include "server/flows/flow_registry.h"
#include "server/processing/dispatcher.h"
#include "server/processing/flow_processor.h"

#include <QHash>
#include <QSet>
#include <QString>
#include <QStringList>

#include <atomic>
#include <functional>
#include <mutex>

// Starts and stops flows, one after the other. Requests return at once; the maintenance thread carries them out.
class FlowSchedule
{
public:
    FlowSchedule(FlowRegistry &, FlowProcessor &, ZECore::IJTQueue &, Dispatcher &, const OstrelSettings &);

    // The function is called whenever there is something to carry out.
    void setWakeUp(std::function<void()> wakeUp);

    // The function is called for each flow whose start has been accepted.
    void setFlowStarts(std::function<void(const QString &flowId)> flowStarts);

    // False when nothing changes; the log says why. A flow that is still starting can't be stopped yet.
    bool startFlowById(const QString &id);
    bool stopFlowById(const QString &id);

    // Returns those that are still starting, running or stopping.
    QStringList stopAllFlows();

    // Stops all flows until reactivateFlows() is called the next time.
    void pauseAllFlows();

    // Carries out all starts, then the stops.
    void processScheduledFlows();

    bool hasWork() const;

    // The flows that ran when the server stopped start again, each as soon as its surroundings are ready.
    enum class Readiness { Ready, Later, Invalid };

    // Is called for several flows at once.
    using Check = std::function<Readiness(const ZECore::Flow &)>;

    // After a kill, those that held up the shutdown stay off.
    void recallFlows(bool lastRunWasKilled);
    void reactivateFlows(const Check &);

    // As users see it: a flow that waits for its reactivation is Waiting, while the registry has it as Ready.
    FlowState stateOf(const QString &id) const;

    // The flows that still wait for their reactivation. While there are any, reactivateFlows must be called again.
    QStringList recalledFlows() const;

    // Notes the flows that hold up a shutdown. After a kill they are not reactivated. One that somebody had stopped before isn't
    // noted: its last jobs may still run, but nobody expects it to start again.
    void rememberToSkip(const QStringList &ids) const;

    // Call this when the shutdown begins.
    void refuseStarts();

    // Call this after recallFlows() and before anybody can start or stop flows. From then on, "FlowsToReactivate" follows their
    // states.
    void startRemembering();

    static bool hasGlobalProblemFolder(const ZECore::Flow &);

    // True when the folder's disk takes hardly any more files. While that is so where the server has its data, no flow runs.
    static bool lacksInodes(const QString &folder);

private:
    bool hasDiskSpace() const;
    bool mayStart(const ZECore::Flow &) const;
    bool mayUseItsFolders(const ZECore::Flow &) const;

    // A reactivation starts the flow only if nobody has stopped it until then.
    bool start(const QString &id, bool isReactivation);

    bool scheduleStop(const ZECore::Flow &);
    void carryOutStart(const QString &id);
    void carryOutStop(const QString &id);
    void reactivateWhenReady(const QString &id, const Check &);
    void tellToWait(const ZECore::Flow &);
    bool reactivate(const ZECore::Flow &);
    void leaveOff(const QString &id, const QString &reason);
    void markAsOff(const QString &id);

    // False when the flow neither waits for its reactivation nor stays off.
    bool forgetRecalled(const QString &id);

    QStringList flowsToReactivate() const;
    QStringList flowsThatStayOff() const;
    void remember();
    bool activeWithGlobalFolder() const;

    FlowRegistry &m_flows;
    FlowProcessor &m_processor;
    ZECore::IJTQueue &m_queue;
    Dispatcher &m_dispatcher;
    const OstrelSettings &m_settings;
    mutable std::mutex m_mutex;
    mutable std::mutex m_memoryMutex;

    // Whether a flow may start depends on those that have.
    std::mutex m_startMutex;

    std::function<void()> m_wakeUp = [] {};
    std::function<void(const QString &flowId)> m_flowStarts = [](const QString &) {};
    QStringList m_starting;

    // For each stopping flow: whether its folders have been told to stop.
    QHash<QString, bool> m_stopping;

    // The flows to be reactivated, unless somebody starts or stops them first.
    QStringList m_recalled;

    // Those of them of which the log says that they wait.
    QSet<QString> m_toldToWait;

    // Those that did not start again. Each start of the server tells of them, until somebody starts, stops or removes them.
    QStringList m_staysOff;

    bool m_waitingIsReported = false;
    std::atomic<bool> m_refuses{false};
    std::atomic<bool> m_remembers{false};

    // True while the list of active flows can't be written.
    std::atomic<bool> m_isForgotten{false};
};
