#pragma once

#include "corekit/base/lease.h"
#include "corekit/flow/flow_object.h"
#include "corekit/jobs/job_run.h"
#include "corekit/log/log_interface.h"
#include "corekit/tickets/ijt.h"

#include <QString>
#include <QStringList>

#include <atomic>

namespace ZECore {

// Qt interface "com.helmfern.IDawnlitPlugin/1.0"
// One object per element type, called from many threads; per-job state lives in the JobRun.
enum class ExecutionMode { Serialized = 0, Concurrent = 1, Persistent = 2 };
enum class TaskCategory { Internal = 0, FileTransfer = 1, ExternalProcess = 2, ShortProcess = 3 };
class IDawnlitPlugin
{
public:
    virtual ~IDawnlitPlugin() = default;
    virtual QString getName() const = 0, getShortName() const = 0;
    virtual QString getFullName() const; // these default to getName()
    virtual QString getExecutionGroup() const;
    virtual ExecutionMode getExecutionMode() const;                                            // Serialized
    virtual TaskCategory getTaskCategory() const;                                              // Internal
    virtual Lease acquirePlugin(const QString &flowId, const QString &elementId, const IJT *); // calls the plain form
    virtual Lease acquirePlugin();                                                             // one use at a time
    virtual QString
    getUIXml() const; // the `Object` that the designer gets (form in `designer.md`, elements), from ":/elements/<getName()>.xml"
    virtual bool getPluginXml(QString &defaults, QString &injected) const;
    virtual QStringList getData(const QString &property, ILogInterface &, const QString &argument),
        getData2(const QString &property, ILogInterface &, const QString &argument);
    virtual bool isSettableAppPath() const, isSearchableAppPath() const, isReadyForUse() const,
        libraryRequiresAdditionalInfo() const; // false, false, applicationFound, false
    virtual QString getApplicationPath() const, searchForApplication(), getElementsPaneSection(bool raw) const,
        getElementsPanePosition() const; // "Processing", by name
    virtual void setApplicationPath(const QString &), stop(const QString &flowId), finalize(), rename(const QString &prefix);
    virtual bool needsOutgoingConnection(const FlowObject &) const, hasProperty(const QString &value, const QString &field) const;
    virtual bool exportProperty(QString &value, const QString &folder, QString &file, bool &isPlainFile),
        importProperty(const QString &value, const QString &file);
    virtual bool abortWork(const QString &jobPath); // beside the stop token: for work that cannot watch it
    bool isThirdParty = false;

    JobResult executeJob(JobRun &); // initBeforeStart, executeJobImpl, cleanupBeforeExit; cleanupAfterCrash when it throws
    bool finalizeJobExecution(JobRun &,
                              JobResult); // makes the problem job where due, then closes the run; false: somebody else closed it
    void terminatePlugin(JobRun &);       // after a time-out: cleanupAfterTermination
protected:
    virtual void initBeforeStart(), cleanupBeforeExit(), cleanupAfterCrash(), cleanupAfterTermination();
    virtual bool moveProblemJobOnLogError() const; // true: a decisive error makes a problem job though the run says 0
    virtual JobResult executeJobImpl(JobRun &) = 0;
    std::atomic<bool> applicationFound{true};

private:
    std::atomic<bool> inUse_{false};
};

} // namespace ZECore

using ZECore::IDawnlitPlugin;
