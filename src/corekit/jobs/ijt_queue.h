#pragma once

#include "corekit/jobs/job_run.h"
#include "corekit/tickets/ijt.h"

#include <QList>
#include <QString>
#include <QStringList>

#include <functional>
#include <memory>
#include <vector>

namespace ZECore {

struct HeldJob { QString jobId, elementId, connectionId; bool isProblem = false; };
class IJTQueue {  // jobs that wait, by element; best first: priority, then arrival
public:
    void addFlowIJT(const QString &flowId), removeFlowIJT(const QString &flowId), clearFlowIJT(const QString &flowId);  // jobs of other flows are not taken: their tickets wait on disk until the flow starts
    // Of the ticket flow, file and next action are kept; the run reads the rest afresh. A ticket that `FileManager` does not know (an item that
    // lies on an FTP server only) is kept whole: its run gets it, with a claim on the new id. A waiting job added again has its entry replaced.
    void addIJT(const IJT &), addIJTs(const QList<IJT> &), addHeldIJT(const IJT &, bool isProblem = false);
    void removeHeldIJT(const QString &jobId);  // a script has taken it on
    void addConcurrentPlugin(const QString &elementType);
    // At most `limit` runs, one per waiting element (for concurrent types more), each already claimed. One dropped before it started
    // goes back to its place, and its element is passed over until `offerAgain`. A job whose run suspended waits a minute; others pass it.
    std::vector<std::shared_ptr<JobRun>> getExecutableIJTs(const QStringList &elementTypes, int limit = 50);
    void offerAgain(const QStringList &elementTypes = {});  // empty: all
    QList<HeldJob> getHeldIJTs(const QString &flowId) const;
    int releaseIJTs(const QString &flowId, const std::function<bool(const HeldJob &)> &);  // held jobs that may go on now; how many
    bool containsActiveIJTs(const QString &flowId) const;  // runs that are not closed
    int numberActiveIJTs() const;
    void setWakeUp(std::function<void(const QString &elementType)>);  // called without lock when a type has something to do
};

} // namespace ZECore
