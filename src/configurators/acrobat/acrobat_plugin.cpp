/*
 * Builds one script for each job, runs it in an Acrobat session and delivers what the script
 * reports. runJob copies the job into the work folder, makes an output folder there and hands both
 * to buildScript, which joins the chosen steps into the body of main(). The script's outcome comes
 * back through a result file, except for EPS output, where the output folder itself is listed.
 * AcrobatFiles carries the paths between these functions, because the script and the code that
 * reads its results must agree on them.
 */
#include "configurators/acrobat/merge_order.h"
#include "configurators/frame/acrobat_session.h"
#include "configurators/frame/job_script.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/job_name.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/printers.h"

#include <QDir>

using namespace configurators;
using namespace Qt::StringLiterals;
using namespace ZECore;

// Opens or merges a job in Acrobat, may print it or run a script on it, and saves it in the chosen format.
class AcrobatPlugin : public QObject, public AcrobatConfigurator
{
    Q_OBJECT
    Q_PLUGIN_METADATA(IID CONFIGURATOR_INTERFACE)
    Q_INTERFACES(ZECore::IDawnlitPlugin)

public:
    AcrobatPlugin();

    QStringList getData(const QString &property, ILogInterface &log, const QString &argument) override;
    bool needsOutgoingConnection(const FlowObject &element) const override;

private:
    JobResult runJob(JobRun &run) override;
};

namespace {

constexpr int oldestAcrobat = 7;

// The files of one job, all in the run's work folder.
struct AcrobatFiles
{
    QFileInfo copy;
    QString outputFolder;
    // Set after the other two, because its path lies inside outputFolder.
    QString resultFile;

    // Acrobat can't save a file whose name holds a comma.
    QString baseName() const { return copy.completeBaseName().replace(u',', u'_'); }
};

// mkdir makes one level only, so the work folder must be there already. It also fails when the
// folder itself exists, so files left in a folder of the same name can't be taken for this run's
// output.
QString makeOutputFolder(const JobRun &run)
{
    const QString prefix = JobName::getPrefix(QFileInfo(run.jobPath()).fileName());
    const QString folder = workFolderOf(run) + "/_"_L1 + prefix + "_AcrobatPluginJobFolder"_L1;
    if (QDir().mkdir(folder))
        return folder;
    if (!QFileInfo::exists(folder))
        run.log().log(LogType::Error, u"Temp folder does not exist '%1'"_s, folder);
    failJob(u"Could not create folder '%1'"_s, folder);
}

// The value of $infile: a path, or an array of paths for a merge.
QString inputExpression(const JobRun &run, const QFileInfo &copy)
{
    const QString open = run.element().getFieldAsString(XMLKey::OPEN);
    // With a value other than AUTOMATIC and MERGE, a folder passes both tests, and its path
    // becomes $infile as one string literal.
    if (open == XMLValues::AUTOMATIC && copy.isDir())
        failJob(u"Acrobat expects an individual file rather than job folder '%1'"_s, run.jobPath());
    if (open != XMLValues::MERGE)
        return JobScript::literal(copy.filePath());
    if (!copy.isDir())
        failJob(u"Acrobat expects a job folder rather than individual file '%1'"_s, run.jobPath());
    const QDir folder(copy.filePath());
    QStringList names;
    // Only bare names are kept, because orderMergeInput sorts by name. The folder's path is put
    // back when the literals are made. Subfolders are left out of the merge.
    for (const QFileInfo &entry : listCopiedFolder(folder.path())) {
        if (entry.isFile())
            names.append(entry.fileName());
    }
    QStringList paths;
    // orderMergeInput also drops names that aren't PDF files. A folder with page10.pdf, page2.pdf
    // and notes.txt gives an array of two paths, page2.pdf first, and a folder without PDF files
    // gives an empty array.
    for (const QString &name : orderMergeInput(names))
        paths.append(JobScript::literal(folder.filePath(name)));
    return "[ "_L1 + paths.join(", "_L1) + " ]"_L1;
}

// The steps form the body of main(), which the epilogue closes.
QString buildScript(JobRun &run, const AcrobatFiles &files)
{
    const JobScript script(run, scriptsFolderOf(u"zeAcrobat"_s), u"Error reading script file %1"_s);
    const ScriptStep open = script.step(XMLKey::OPEN);
    const ScriptStep command = script.step(XMLKey::COMMAND);
    const ScriptStep saveAs = script.step(XMLKey::SAVEAS);
    const QString input = inputExpression(run, files.copy);
    // This only tells the user, as baseName() does the replacing. For a copy named a,b.pdf the
    // script gets a_b as the name to save under, while $infile keeps the comma and so still names
    // the file on disk.
    if (files.copy.completeBaseName().contains(u','))
        run.log().log(LogType::Warning, u"Replacing commas in file name '%1' with underscores"_s, files.copy.filePath());
    // $resfile is assigned before main() opens, so it is set at the top level of the script and
    // not only inside the function.
    const QString prologue = JobScript::prologue(input, files.outputFolder, files.baseName(), files.copy.suffix()) +
                             JobScript::assign(u"$resfile"_s, files.resultFile) + "function main()\n{\n"_L1;
    // The order is that of the work, and each step's arguments come before the script that uses
    // them. The line after the open step takes the first open document when that step has left
    // $doc null, so that the command and the save have a document to work on.
    return QStringList{prologue,
                       open.arguments,
                       open.script,
                       u"if($doc == null) { $doc = app.activeDocs[0]; }"_s,
                       command.arguments,
                       command.script,
                       saveAs.arguments,
                       saveAs.script,
                       script.shippedScript(u"Epilogue.js"_s)}
        .join(u'\n');
}

// Acrobat names EPS files in a way of its own, so the script can't list them.
ScriptOutcome collectEpsFiles(const FlowObject &element, const AcrobatFiles &files)
{
    // This starts empty and replaces the outcome that came from the script, so nothing of the
    // script's own file list is kept.
    ScriptOutcome outcome;
    for (const QFileInfo &file : QDir(files.outputFolder).entryInfoList({u"*.eps"_s}, QDir::Files))
        outcome.files.append(file.filePath());
    // A save that wrote no EPS file would otherwise pass for a success with nothing to deliver.
    if (outcome.files.isEmpty())
        failJob(u"Can't find script execution result file '%1'"_s, files.outputFolder);
    if (element.getFieldAsBool(XMLKey::MAKEJOBFOLDER))
        outcome.folderName = files.baseName();
    return outcome;
}

} // namespace

AcrobatPlugin::AcrobatPlugin() : AcrobatConfigurator(XMLValues::ACROBAT, oldestAcrobat) {}

QStringList AcrobatPlugin::getData(const QString &property, ILogInterface &, const QString &)
{
    return property == XMLKey::PRINTER ? platform::printerNames() : QStringList();
}

// runJob asks this twice: before the work, to require an output folder, and after it, to choose
// between delivering files and just committing the step. Both answers must agree, so the rule is
// kept in one place.
bool AcrobatPlugin::needsOutgoingConnection(const FlowObject &element) const
{
    return element.getFieldAsString(XMLKey::SAVEAS) != XMLValues::NONE;
}

JobResult AcrobatPlugin::runJob(JobRun &run)
{
    const FlowObject element = run.element();
    const QString jobName = QFileInfo(run.jobPath()).fileName();
    run.log().log(LogType::Progress, u"Initializing Adobe Acrobat Professional..."_s);
    // This comes before the job is copied and Acrobat is used, so a missing output folder is
    // noticed before any work is done.
    if (needsOutgoingConnection(element))
        requireOutputFolder(run);
    AcrobatFiles files{.copy = QFileInfo(copyJobToWorkFolder(run)), .outputFolder = makeOutputFolder(run)};
    files.resultFile = files.outputFolder + "/acrobatscriptresult.xfdf"_L1;

    run.log().log(LogType::Progress, u"Executing task..."_s);
    // The session is opened once the files are in place and lives until the method returns, so the
    // delivery below still happens while it exists.
    const AcrobatSession session(acrobat(), AcrobatUser::Acrobat, run.stopToken());
    // The same path goes to the script as $resfile and to the session, which is how the two meet
    // at one file.
    ScriptOutcome outcome = ScriptOutcome::fromFields(session.run(buildScript(run, files), files.resultFile));
    if (!outcome.error.isEmpty())
        failJob(u"Script execution error: ERROR: %1"_s, outcome.error);
    // The result file lies in the output folder, so it is removed before that folder is delivered.
    // A failure costs only a warning, because its content has been read by now.
    if (!FileHandler::remove(files.resultFile))
        run.log().log(LogType::Warning, u"Failed to remove file '%1'"_s, files.resultFile);
    if (element.getFieldAsString(XMLKey::SAVEAS) == "Encapsulated PostScript"_L1)
        outcome = collectEpsFiles(element, files);

    if (element.getFieldAsString(XMLKey::COMMAND) == XMLValues::PRINT)
        run.log().log(LogType::Info, u"File '%1' was printed"_s, jobName);
    run.log().log(LogType::Info, u"Script was successfully executed"_s);
    // With SAVEAS set to NONE there are no files to hand on, so the step is committed right here,
    // and Suspend is returned when that doesn't succeed.
    if (needsOutgoingConnection(element))
        return deliverOutcome(run, outcome, files.outputFolder);
    // A step that puts the job nowhere ends it.
    return run.step().commit(run.log()) ? JobResult::Finalize : JobResult::Suspend;
}

#include "acrobat_plugin.moc"
