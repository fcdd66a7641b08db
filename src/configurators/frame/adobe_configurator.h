#pragma once

#include "corekit/element/dawnlit_plugin.h"
#include "corekit/flow/flow_object.h"
#include "corekit/jobs/job_run.h"
#include "corekit/log/log_interface.h"
#include "corekit/tickets/ijt.h"

#include <QMap>
#include <QString>
#include <QStringList>

namespace ZECore {

struct JobScriptParts // the texts are joined in this order
{
    FlowObject element;
    QString jobPath, unused, outputFolder; // filled when the element gets them
    QString prologue, openArguments, openScript, afterOpen, commandArguments, commandScript, saveAsArguments, saveAsScript,
        epilogue;
    QString outputSubfolder;    // where the script leaves its results, when not in outputFolder
    QString nativeDocumentPath; // a document of the job that the result takes the place of: then the job itself goes on
};

// An element that drives an application by a script made for each job. The subclass writes the script; it runs in the application
// through the bridge of src/platform, answers with the lines "Outfolder=", "Outfile_0=", "Outfile_1=" ... and "Error=", and what
// it names is delivered.
class IAdobeConfigurator : public IDawnlitPlugin
{
public:
    using JobScriptParts = ZECore::JobScriptParts;
    struct ProgIDsAndPaths
    {
        QString foundProgID; // the newest that is installed, or empty
        QMap<QString, QString> pathsByProgID;
    };

    static QString processEscapeSequences(const QString &); // safe between double quotes in a script
    // $arg1 = "..."; to $arg5, from the fields Arg1ForOpen ... for the phase "ForOpen".
    static QString getUseScriptArguments(const FlowObject &, const QString &phase, const IJT *, ILogInterface *);
    static QString getScriptDirPath();                                                   // "plugins" beside the program
    static QString getJoboptionRealname(const QString &preset, const QString &language); // as the application knows it
    // "Adobe/Adobe PDF/Settings" below UserData, else MachineData; older layouts use the first.
    static QString getJoboptionsDirPath(bool userFolder);
    static QStringList getJoboptionsList(bool layoutPrograms, bool newerThanOldest);
    static QStringList getFullJoboptionsListFromPath(const QString &folder); // built-in ones in [ ]

    bool isSettableAppPath() const override { return true; }
    QString getApplicationPath() const override { return applicationPath; }
    void setApplicationPath(const QString &) override;

protected:
    virtual JobResult runJobScript(JobRun &, JobScriptParts &) = 0; // Finalize: the parts are complete, run them
    virtual QString getSupportedExtensions() const = 0;             // "indd,inx,": the empty one is a folder
    virtual QString getRunScriptTemplate() const = 0;               // VBScript with a function Execute(script)
    virtual QString getProcessName() const = 0;
    virtual void executionAfterRunScript() {} // always called

    JobResult executeJobImpl(JobRun &) override;
    static ProgIDsAndPaths findInRegistry(const QString &name, const QString &program, const QStringList &progIDs);
    void killOtherProcessesExceptForSelected(const QString &process);          // of the other installations that were found
    QStringList applicationDataLister(const QString &script, ILogInterface &); // runs a script file that answers with a list

    ProgIDsAndPaths registryInfo;
    bool newerThanOldest = false; // another than the oldest ProgID is in use
    QString scriptsFolder, applicationPath, progID;

private:
    bool supports(const QString &path) const;
    JobResult deliverOutcome(JobRun &, const JobScriptParts &, const QString &answer) const;
};

} // namespace ZECore

using ZECore::IAdobeConfigurator;
