#pragma once

#include "configurators/plugin_library.h"
#include "corekit/element/element_run.h"
#include "support/files.h"
#include "support/stand_ins.h"
#include "support/wait.h"

// Runs single jobs through a real plug-in and its stand-in, without a server. The job's folder and the work folder have a name
// that would do harm in a shell, a script or a format.
class ConfiguratorRun : public ElementRun
{
protected:
    using Properties = QMap<QString, QString>;

    void SetUp() override;

    // Makes a new element of a new instance of the plug-in. Its data go to the folder "Success", "Warning" or "Error", and its
    // logs to "Log". An element without traffic lights has "Success" only.
    void use(const QString &type, const Properties &properties = {});

    // Empties those folders and puts a job in place. A name with "/" is a file in a job folder.
    void prepare(const Files &job, std::chrono::seconds timeout = std::chrono::hours(1));

    // Runs the prepared job, and checks that no process is left and that a job which did not finish is still there.
    JobResult execute();

    JobResult process(const QString &name, const QByteArray &content = "job");

    // The files in a folder and below it, by their relative paths without unique prefixes.
    Files results(const QString &folder = u"Success"_s) const;

    // The words of the one PDF in "Success".
    QString resultWords() const;

    // The text of the record that says why the job has failed, with its argument behind " <- ".
    QString reason() const;

    const StandIns standIns{root.path()};
    QString hostileName = uR"(-a"; b\c $(touch x) %d %41 %1 'ö)"_s;
    std::unique_ptr<QObject> library;
    IDawnlitPlugin *plugin = nullptr;
};
