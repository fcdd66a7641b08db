#pragma once

#include "corekit/jobs/ijt_queue.h"
#include "server/flows/flow_registry.h"
#include "server/processing/dispatcher.h"
#include "server/processing/flow_processor.h"

#include <QHash>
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
    void setWakeUp(std::function<void()>); // called when there is something to carry out

    // The function is called for each flow whose start has been accepted.
    void setFlowStarts(std::function<void(const QString &flowId)> flowStarts);

    bool startFlowById(const QString &id), stopFlowById(const QString &id);
    bool stopAllFlows(QStringList &stillRunning); // true: none is starting, running or stopping
    void processScheduledFlows();                 // all starts, then the stops
    bool hasWork() const;

    // The flows that ran when the server stopped start again, each as soon as its surroundings are ready.
    enum class Readiness { Ready, Later, Invalid };
    using Check = std::function<Readiness(const ZECore::Flow &)>;
    void recallFlows(bool lastRunWasKilled);
    void reactivateFlows(const Check &);
    QStringList recalledFlows() const; // those that still wait; call it again

    void rememberToSkip(const QStringList &ids) const; // these hold up a stop: after a kill they don't start by themselves
    void refuseStarts();                               // from the beginning of the shutdown
    void startRemembering();                           // the server runs: from now on "FlowsToReactivate" follows the flows
    static bool hasGlobalProblemFolder(const ZECore::Flow &);

private:
    bool mayStart(const ZECore::Flow &) const;
    void carryOutStart(const QString &id);
    void carryOutStop(const QString &id);
    void remember() const;
    bool activeWithGlobalFolder(const QString &exceptId) const;

    FlowRegistry &flows_;
    FlowProcessor &processor_;
    ZECore::IJTQueue &queue_;
    Dispatcher &dispatcher_;
    const OstrelSettings &settings_;
    mutable std::mutex mutex_;
    std::function<void()> wakeUp_;
    std::function<void(const QString &flowId)> flowStarts_;
    QStringList starting_;
    QHash<QString, bool> stopping_; // id -> its folders have been told to stop
    QStringList recalled_;          // to be reactivated, unless somebody starts or stops them before
    QHash<QString, bool> isToldToWait_;
    bool waitingIsReported_ = false;
    std::atomic<bool> refuses_{false}, remembers_{false};
};
