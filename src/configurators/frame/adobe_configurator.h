#pragma once

#include "configurators/frame/application_lists.h"
#include "configurators/frame/configurator.h"
#include "configurators/frame/job_script.h"
#include "configurators/frame/pdf_settings.h"

namespace configurators {

// All that tells the script-driven applications apart as data.
struct ScriptedApplication
{
    // The element type.
    QString name;
    // The plug-in's folder below "plugins".
    QString library;
    QString processName;
    // The oldest comes first.
    QStringList progIds;
    // The endings of the jobs that it opens, separated by commas. The empty one stands for a folder.
    QString extensions;
    // The progress message when a job begins.
    QString starting;
    // The message for a script that can't be read.
    QString readError;
    // The statement that keeps the application from showing dialogs.
    QString suppressDialogs;
    // The expression for the document that the step Open has opened, when its script has opened one without setting $doc.
    QString openedDocument;
    // The property whose choices only the application knows, and the script that lists them, one a line. Both may be empty.
    QString listedProperty;
    QString listScript;
    // The oldest version of a layout program knows the user's PDF presets only.
    bool isLayoutProgram = false;
};

// What a job script is made of. A plug-in may change everything before the parts are joined.
struct JobScriptParts
{
    // The file or folder that the script opens.
    QString inputPath;
    // The file whose base name and suffix the script gets as $filename and $extension.
    QString namingPath;
    // Where the script leaves its results.
    QString outputFolder;
    ScriptStep open;
    ScriptStep command;
    ScriptStep saveAs;
    // When it is set, the saved document replaces this one, and the job itself travels on.
    QString nativeDocumentPath;
};

// An element that drives its application by a script made for each job. The script reaches the application through its bridge
// (platform/automation.h) and answers with the lines "Outfolder=", "Outfile_0=", "Outfile_1=" ... and "Error=", in whose values
// line breaks and percent signs are percent-encoded. What it names is delivered.
class IAdobeConfigurator : public WithPdfSettings<Named<IDawnlitPlugin>>
{
public:
    bool isSettableAppPath() const override { return true; }
    QString getApplicationPath() const override;

    // Chooses the recorded installation whose program lies at that path. Any other path leaves the element without its
    // application.
    void setApplicationPath(const QString &path) override;

    QStringList getData(const QString &property, ZECore::ILogInterface &log, const QString &argument) override;
    bool hasProperty(const QString &value, const QString &field) const override;

protected:
    explicit IAdobeConfigurator(ScriptedApplication application);

    // A VBScript whose function Execute(script) runs the script in the application. %1 stands for the ProgID.
    virtual QString getRunScriptTemplate() const;

    // The step "Command", for an application that has more choices than its definition can describe.
    virtual ScriptStep commandStep(const ZECore::JobRun &run, const JobScript &script) const;

    // Adds what is particular to the application, after the three steps have been built.
    virtual void completeScript(ZECore::JobRun &run, const JobScript &script, JobScriptParts &parts) const = 0;

    // False while the oldest supported version is in use.
    bool isNewerThanOldest() const;

private:
    struct Installation
    {
        QString progId;
        QString path;
    };

    ZECore::JobResult runJob(ZECore::JobRun &run) final;
    void requireSupportedType(const QString &jobPath) const;
    QString join(const JobScript &script, const JobScriptParts &parts) const;
    QString runInApplication(const QString &script, const std::stop_token &stop) const;
    void killOtherProcessesExceptForSelected() const;
    QStringList pdfPresets() const;
    QList<Installation> installations() const;
    Installation selected() const;

    const ScriptedApplication m_application;
    ApplicationLists m_lists;
    mutable std::mutex m_mutex;
    Installation m_selected;
};

} // namespace configurators
