#pragma once

#include "corekit/base/capacity.h"
#include "corekit/flow/flow_object.h"
#include "corekit/jobs/job_run.h"
#include "corekit/log/log_interface.h"
#include "corekit/tickets/ijt.h"

#include <QString>
#include <QStringList>

#include <atomic>

namespace ZECore {

// How the jobs of one element type may overlap.
enum class ExecutionMode {
    // One job at a time in the whole execution group.
    Serialized = 0,
    // As many jobs at once as needs() allows.
    Concurrent = 1,
    // The element keeps state between jobs, and all its calls come on one thread.
    Persistent = 2,
};

// The kind of work that a job is. Each kind has its own limit of running jobs and its own timeout. A long process is one of the
// server's own that reads the whole job, such as packing it.
enum class TaskCategory { Internal = 0, FileTransfer = 1, ExternalProcess = 2, ShortProcess = 3, LongProcess = 4 };

// The implementation of one type of flow element: a built-in tool, a configurator or the adaptor of a script.
//
// The server holds one object for each type and calls it from many threads: jobs run in the dispatcher's thread pool while the
// designer's questions arrive on others. What belongs to one job therefore lives in its JobRun or on the stack.
//
// A new element overrides getName(), getShortName() and executeJobImpl(), and brings its definition along as the resource
// ":/elements/<name>.xml". A plug-in library answers qt_metacast("com.helmfern.IDawnlitPlugin/1.0") with its object.
class IDawnlitPlugin
{
public:
    virtual ~IDawnlitPlugin() = default;

    // --- Names

    // The element type, as flows store it: "PDFCreator".
    virtual QString getName() const = 0;

    // The name in the log and in the customization's list of tools to skip: "PDF Creator".
    virtual QString getShortName() const = 0;

    // The name in the list of loaded plug-ins. By default it is getName().
    virtual QString getFullName() const;

    // Puts the prefix in front of the name, because a third-party element's name is taken. By default nothing happens.
    virtual void rename(const QString &prefix);

    // True for an element that was not shipped with the product.
    bool isThirdParty = false;

    // --- What the designer shows

    // The element's entry in the tool box, as an XML element "Object": picture, description, keywords, fields, and whether
    // the application is there. Empty when the definition can't be read.
    virtual QString getUIXml() const;

    // The fields of a new element, and those that it adds to its outgoing connections, each as an XML element "Object".
    // False when the definition can't be read.
    virtual bool getPluginXml(QString &defaults, QString &injected) const;

    // The section of the tool box, by default "Processing". With `raw` it is the section as the element declares it.
    virtual QString getElementsPaneSection(bool raw) const;

    // The key by which the section is sorted. By default it is the full name in small letters.
    virtual QString getElementsPanePosition() const;

    // The choices that "Select from library" offers for a property of the element, whose XML is the argument. By default there
    // are none.
    virtual QStringList getData(const QString &property, ILogInterface &log, const QString &argument);

    // The same for a property of one of the element's outgoing connections.
    virtual QStringList getData2(const QString &property, ILogInterface &log, const QString &argument);

    // True when the choices depend on other properties. False by default.
    virtual bool libraryRequiresAdditionalInfo() const;

    // --- The outside application

    // False while the application is missing: the element is grey in the tool box, and its flows can't be activated.
    virtual bool isReadyForUse() const;

    // True when the user may choose the application's program file. False by default.
    virtual bool isSettableAppPath() const;

    // True when the designer may offer to search for the application. False by default.
    virtual bool isSearchableAppPath() const;

    // The program file in use. Empty when there is none.
    virtual QString getApplicationPath() const;

    // Takes the program file that the user chose. isReadyForUse() tells afterwards whether it will do.
    virtual void setApplicationPath(const QString &path);

    // Looks for the application again and returns its program file. Empty when it was not found.
    virtual QString searchForApplication();

    // --- Checking, exporting and importing flows

    // True when this element, with its present properties, can't work without an outgoing connection. False by default.
    virtual bool needsOutgoingConnection(const FlowObject &element) const;

    // True when the application's library has an entry `value` for the field. Export and import name no field. True by default.
    virtual bool hasProperty(const QString &value, const QString &field) const;

    // Writes the library entry `value` into `folder` and tells the `file`; it may change `value` to what the exported flow
    // shall store. `isPlainFile` is set when an import can use the file as it is. False when there is nothing to export.
    virtual bool exportProperty(QString &value, const QString &folder, QString &file, bool &isPlainFile);

    // Adds an exported `file` to the application's library as the entry `value`. False when that can't be done.
    virtual bool importProperty(const QString &value, const QString &file);

    // --- Running jobs

    // Serialized by default.
    virtual ExecutionMode getExecutionMode() const;

    // Serialized elements of one group never run at the same time. Without a group, as by default, this holds for each element
    // type by itself.
    virtual QString getExecutionGroup() const;

    // Names what only one job at a time can have, in all flows together. Empty for concurrent elements.
    QString lockName() const;

    // Internal by default.
    virtual TaskCategory getTaskCategory() const;

    // What one use of the element takes from Capacity, apart from the slot for its kind of work: for a job, or without one for a
    // timer or a question of the designer. It is a question without effects. By default it follows from the execution mode.
    virtual Needs needs(const FlowObject &element, const IJT *job) const;

    // The size of a job that still lies on another machine, else nothing.
    virtual std::optional<qint64> remoteSizeOf(const IJT &job) const;

    // False when the element only moves or fetches jobs, and neither it nor a variable in its fields looks at their
    // files. True by default: the files are then brought to where nobody else can exchange them.
    virtual bool readsJob(const FlowObject &element) const;

    // Runs executeJobImpl() between initBeforeStart() and cleanupBeforeExit(). An exception fails the job, and
    // cleanupAfterCrash() is called instead of cleanupBeforeExit().
    JobResult executeJob(JobRun &run);

    // Closes the run, and moves a failed job to the problem jobs. False when somebody else has closed the run already.
    bool finalizeJobExecution(JobRun &run, JobResult result);

    // For a run that is being closed: moves its job to the problem jobs, with the latest error in its log as the reason.
    bool makeProblemJob(JobRun &run, JobClaim &claim);

    // Interrupts work on that job which can't watch the run's stop token. It is called from another thread than the job's.
    // True when something was interrupted.
    virtual bool abortWork(const QString &jobPath);

    // Tells the element that the server has given up a run that went over its time.
    void terminatePlugin(JobRun &run);

    // The flow has been deactivated.
    virtual void stop(const QString &flowId);

    // The server is about to end.
    virtual void finalize();

protected:
    // Does the work for one job, and hands its results on with deliver() or a JobStep.
    virtual JobResult executeJobImpl(JobRun &run) = 0;

    // These four do nothing by default. executeJob() and terminatePlugin() tell when each is called.
    virtual void initBeforeStart();
    virtual void cleanupBeforeExit();
    virtual void cleanupAfterCrash();
    virtual void cleanupAfterTermination();

    // Undoes what a run has done to the files of its job when that fails, unless it has done so itself. Nothing by default.
    virtual void putBackFiles(const JobRun &run);

    // True when an error in the job's log makes it a problem job although the run says Finalize. False by default.
    virtual bool moveProblemJobOnLogError() const;

    // What isReadyForUse() answers by default.
    std::atomic<bool> applicationFound{true};
};

} // namespace ZECore

using ZECore::IDawnlitPlugin;
