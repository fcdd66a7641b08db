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

// An application driven by a job script, run through the application bridge of src/platform
struct JobScriptParts { FlowObject element; QString jobPath, unused, outputFolder, prologue, openArguments, openScript, afterOpen, commandArguments,
                        commandScript, saveAsArguments, saveAsScript, epilogue, outputSubfolder, nativeDocumentPath; };
class IAdobeConfigurator : public IDawnlitPlugin {
public:
    using JobScriptParts = ZECore::JobScriptParts;
    struct ProgIDsAndPaths { QString foundProgID; QMap<QString, QString> pathsByProgID; };
    static QString processEscapeSequences(const QString &);  // safe between double quotes in a script
    static QString getUseScriptArguments(const FlowObject &, const QString &phase, const IJT *, ILogInterface *);  // $arg1 = "..."; to $arg5
    static QString getJoboptionRealname(const QString &preset, const QString &language), getScriptDirPath();
    static QString getJoboptionsDirPath(bool userFolder);  // "Adobe/Adobe PDF/Settings" below UserData, else MachineData; older layouts use the first
    static QStringList getJoboptionsList(bool layoutPrograms, bool newerThanOldest), getFullJoboptionsListFromPath(const QString &folder);  // built-in ones in [ ]
protected:
    virtual JobResult runJobScript(JobRun &, JobScriptParts &) = 0;
    virtual QString getSupportedExtensions() const = 0, getRunScriptTemplate() const = 0, getProcessName() const = 0;  // "indd,inx,": the empty one is a folder
    virtual void executionAfterRunScript();  // always called
    static ProgIDsAndPaths findInRegistry(const QString &name, const QString &program, const QStringList &progIDs);
    void killOtherProcessesExceptForSelected(const QString &process);
    QStringList applicationDataLister(const QString &script, ILogInterface &);
    ProgIDsAndPaths registryInfo;
    bool newerThanOldest = false;
    QString scriptsFolder, applicationPath, progID;
};

} // namespace ZECore
