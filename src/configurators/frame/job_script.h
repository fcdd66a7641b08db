#pragma once

#include "corekit/jobs/job_run.h"

#include <QString>

namespace configurators {

// One of the three steps of a job script: the lines that set its variables, and the script that works with them.
struct ScriptStep
{
    QString arguments;
    QString script;
};

// Builds the pieces of the JavaScript program that opens a job, may do something with it, and saves it. For each step the user
// has chosen one of the scripts that we ship, or a file of their own. What can't be read fails the job.
class JobScript
{
public:
    // `readError` is the application's message for a script that can't be read, with the path as %1.
    JobScript(ZECore::JobRun &run, QString scriptsFolder, QString readError);

    // The step that the property "Open", "Command" or "SaveAs" chooses.
    ScriptStep step(const QString &property) const;

    // The text of one of the scripts that we ship.
    QString shippedScript(const QString &name) const;

    // The lines that set the variables which every step relies on. `infile` is JavaScript already, as literal() makes it.
    static QString prologue(const QString &infile, const QString &outputFolder, const QString &baseName, const QString &suffix);

    // The text made safe between double quotes. This is the only way in which a value gets into a script. The result is
    // ASCII, so it also survives the code page of an old application.
    static QString escape(const QString &text);

    // The text as a string in JavaScript, with its quotes.
    static QString literal(const QString &text);

    // The line `variable = "text";`.
    static QString assign(const QString &variable, const QString &text);

private:
    QString assignment(const ZECore::FlowObjectField &field) const;

    ZECore::JobRun &m_run;
    const QString m_folder;
    const QString m_readError;
};

// The text of a script file, in whatever encoding it is. When it can't be read, the job fails with the message.
QString readScript(const QString &path, const QString &message);

// Where a plug-in's scripts lie: "plugins/<library>/scripts" beside the server program.
QString scriptsFolderOf(const QString &library);

} // namespace configurators
