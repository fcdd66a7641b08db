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
    void setWakeUp(std::function<void()>); // called when there is something to carry out
    bool startFlowById(const QString &id), stopFlowById(const QString &id);
    bool stopAllFlows(QStringList &stillRunning); // true: none is starting, running or stopping
    void processScheduledFlows();                 // all starts, then the stops
    bool hasWork() const;
    void reactivateMemorizedFlows(bool lastRunWasKilled);
    void refuseStarts();     // from the beginning of the shutdown
    void startRemembering(); // the server runs: from now on "FlowsToReactivate" follows the flows
    static bool hasGlobalProblemFolder(const ZECore::Flow &);

private:
    bool mayStart(const ZECore::Flow &) const;
    void carryOutStart(const QString &id);
    void carryOutStop(const QString &id);
    void retryUnreachable();
    void remember() const;
    bool activeWithGlobalFolder(const QString &exceptId) const;

    FlowRegistry &flows_;
    FlowProcessor &processor_;
    ZECore::IJTQueue &queue_;
    Dispatcher &dispatcher_;
    const OstrelSettings &settings_;
    mutable std::mutex mutex_;
    std::function<void()> wakeUp_;
    QStringList starting_;
    QHash<QString, bool> stopping_; // id -> its folders have been told to stop
    QSet<QString> unreachable_;     // remembered flows whose folders did not answer
    std::chrono::steady_clock::time_point retryAt_{};
    bool waitingIsReported_ = false;
    std::atomic<bool> refuses_{false}, remembers_{false};
};
