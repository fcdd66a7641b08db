#include "configurators/frame/adobe_configurator.h"

#include "configurators/frame/job_files.h"
#include "corekit/files/file_handler.h"
#include "env/xml_key.h"
#include "platform/installed_programs.h"
#include "platform/process.h"
#include "platform/service.h"
#include "vbscript/vbscript_helper.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace configurators {

IAdobeConfigurator::IAdobeConfigurator(ScriptedApplication application)
    : WithPdfSettings(application.name), m_application(std::move(application))
{
    m_selected = installations().value(0, {.progId = m_application.progIds.last()});
    applicationFound = !m_selected.path.isEmpty();
}

// The application

// The newest comes first.
QList<IAdobeConfigurator::Installation> IAdobeConfigurator::installations() const
{
    QList<Installation> found;
    for (const QString &progId : m_application.progIds) {
        if (const auto program = platform::programForProgId(progId))
            found.prepend({progId, program->path});
    }
    return found;
}

IAdobeConfigurator::Installation IAdobeConfigurator::selected() const
{
    const std::lock_guard lock(m_mutex);
    return m_selected;
}

QString IAdobeConfigurator::getApplicationPath() const
{
    return selected().path;
}

void IAdobeConfigurator::setApplicationPath(const QString &path)
{
    const QList<Installation> recorded = installations();
    const auto chosen = std::ranges::find(recorded, path, &Installation::path);
    const std::lock_guard lock(m_mutex);
    m_selected.path = path;
    // Jobs reach the application through the bridge in its record.
    applicationFound = chosen != recorded.end();
    if (applicationFound)
        m_selected.progId = chosen->progId;
}

bool IAdobeConfigurator::isNewerThanOldest() const
{
    return !selected().progId.startsWith(m_application.progIds.first());
}

// Two versions of one application can't run side by side.
void IAdobeConfigurator::killOtherProcessesExceptForSelected() const
{
    const QList<Installation> recorded = installations();
    if (recorded.size() < 2)
        return;
    for (const ProcessRef &running : SystemProcess::find(m_application.processName)) {
        const QString program = SystemProcess::programPath(running);
        if (program != getApplicationPath() && std::ranges::count(recorded, program, &Installation::path) > 0)
            SystemProcess::kill(running);
    }
}

QString IAdobeConfigurator::getRunScriptTemplate() const
{
    return u"Function Execute(scriptText)\nDim objApp\nSet objApp = CreateObject(\"%1\")\n"
           "Execute = objApp.DoJavaScript(scriptText)\nEnd Function"_s;
}

QString IAdobeConfigurator::runInApplication(const QString &script, const std::stop_token &stop) const
{
    const QString progId = selected().progId;
    const std::optional<platform::InstalledProgram> program = platform::programForProgId(progId);
    if (!program)
        failJob(u"No bridge for '%1' is recorded in installed-programs.ini"_s, progId);
    killOtherProcessesExceptForSelected();
    QString problem;
    const QString answer =
        VBScriptHelper::runVBScript(getRunScriptTemplate().arg(progId), u"Execute(const QVariant&)"_s, {script}, stop, &problem);
    // The application may hang outside the bridge's process group, since an earlier job's bridge may have started it.
    if (stop.stop_requested())
        SystemProcess::killProcess(m_application.processName, QFileInfo(program->path).path());
    checkStop(stop);
    if (!problem.isEmpty()) {
        // The machine is being shut down. The next start repeats the job.
        if (platform::ShutdownSignals::wasRequested())
            throw JobStopped();
        failJob(u"Script execution error: %1"_s, problem);
    }
    return answer;
}

// Lists and settings

QStringList IAdobeConfigurator::pdfPresets() const
{
    QStringList names = pdf_settings::namesIn(pdf_settings::Place::User);
    if (m_application.isLayoutProgram && !isNewerThanOldest())
        return names;
    // The applications know the presets of the whole machine by names in square brackets.
    for (const QString &name : pdf_settings::namesIn(pdf_settings::Place::Machine))
        names.append(u'[' + name + u']');
    return names;
}

QStringList IAdobeConfigurator::getData(const QString &property, ILogInterface &log, const QString &elementXml)
{
    if (property == XMLKey::ADOBEPDFPRESET)
        return pdfPresets();
    if (property.isEmpty() || property != m_application.listedProperty)
        return {};
    return m_lists.ask(property, elementXml, needs({}, nullptr), log, [this](const std::stop_token &stop) {
        const QString path = scriptsFolderOf(m_application.library) + u'/' + m_application.listScript;
        return runInApplication(readScript(path, m_application.readError), stop).split(u'\n', Qt::SkipEmptyParts);
    });
}

bool IAdobeConfigurator::hasProperty(const QString &value, const QString &field) const
{
    const bool isPreset = field.isEmpty() || field == XMLKey::ADOBEPDFPRESET;
    return !isPreset || !pdf_settings::find(value).isEmpty();
}

// One job

static ScriptOutcome readAnswer(const QString &answer)
{
    QList<ScriptOutcome::Field> fields;
    for (const QString &line : QString(answer).replace(u'\r', u'\n').split(u'\n', Qt::SkipEmptyParts)) {
        QString value = line.section(u'=', 1);
        value.replace("%0A"_L1, "\n"_L1).replace("%0D"_L1, "\r"_L1).replace("%25"_L1, "%"_L1);
        fields.append({line.section(u'=', 0, 0), value});
    }
    return ScriptOutcome::fromFields(fields);
}

// The document may be the only copy, and may lie on another volume. So the saved file is first put on the disk beside it, and
// then takes its place in one step. A retry removes what a server that was killed has left there.
static bool replaceDocument(const QString &document, const QString &saved)
{
    const QString beside = QFileInfo(document).path() + "/.saved-"_L1 + workingNameOf(document);
    if (QFileInfo::exists(beside) && !FileHandler::remove(beside))
        return false;
    const FileAutoCleaner cleaner(beside);
    return FileHandler::copy(saved, beside) && FileHandler::flush(beside) && FileHandler::replace(beside, document);
}

// The step "Save as" reports the document last. What a script has reported before that travels on beside the job.
static JobResult saveBack(JobRun &run, QStringList results, const JobScriptParts &parts)
{
    const QString document = parts.nativeDocumentPath;
    const QString saved = results.isEmpty() ? QString() : results.takeLast();
    if (!QFileInfo(saved).isFile() || QFileInfo(saved).size() == 0)
        failJob(u"Can't find script execution result file %1"_s, saved);
    for (const QString &path : std::as_const(results)) {
        if (!isCompleteResult(path))
            failJob(u"Can't find script execution result file %1"_s, path);
    }
    if (saved != document && !replaceDocument(document, saved))
        failJob(u"Can't save document '%1'"_s, document);
    const QString job = run.jobPath();
    results.removeAll(document);
    results = keepOlderFiles(run, results, parts.outputFolder);
    results.prepend(job);
    return deliver(run, {.workFolder = run.workFolder(), .inputPath = job, .element = run.element(), .dataPaths = results});
}

// Applications may save into the file that they have opened. So a file is given to them as a copy: the job stays as it came until
// its results are delivered, and a retry begins with it. A package and the target of a link are used where they lie.
static QString inputFor(JobRun &run)
{
    const QFileInfo job(run.jobPath());
    return job.isSymLink() || job.isDir() ? run.jobPath() : copyJobToWorkFolder(run);
}

JobResult IAdobeConfigurator::runJob(JobRun &run)
{
    run.log().log(LogType::Progress, m_application.starting);
    requireSupportedType(run.jobPath());
    run.log().log(LogType::Progress, u"Executing task..."_s);

    const JobScript script(run, scriptsFolderOf(m_application.library), m_application.readError);
    const QString outputName = QFileInfo(run.jobPath()).completeBaseName() + "temp"_L1;
    JobScriptParts parts{.inputPath = inputFor(run),
                         .namingPath = run.jobPath(),
                         .outputFolder = makeSubfolder(run, outputName),
                         .open = script.step(XMLKey::OPEN),
                         .command = commandStep(run, script),
                         .saveAs = script.step(XMLKey::SAVEAS)};
    completeScript(run, script, parts);

    const ScriptOutcome outcome = readAnswer(runInApplication(join(script, parts), run.stopToken()));
    if (!outcome.error.isEmpty())
        failJob(u"Script execution error: %1"_s, outcome.error);
    if (!parts.nativeDocumentPath.isEmpty())
        return saveBack(run, outcome.files, parts);
    return deliverOutcome(run, outcome, parts.outputFolder);
}

void IAdobeConfigurator::requireSupportedType(const QString &jobPath) const
{
    const QFileInfo job(followLink(jobPath));
    const QStringList extensions = m_application.extensions.split(u',');
    const bool isKnownFile = !job.suffix().isEmpty() && extensions.contains(job.suffix().toLower());
    const bool isSupported = job.isDir() ? extensions.contains(QString()) : isKnownFile;
    if (!isSupported)
        failJob(u"Unsupported file type for input file '%1'"_s, jobPath);
}

ScriptStep IAdobeConfigurator::commandStep(const JobRun &, const JobScript &script) const
{
    return script.step(XMLKey::COMMAND);
}

QString IAdobeConfigurator::join(const JobScript &script, const JobScriptParts &parts) const
{
    const QFileInfo naming(workingNameOf(parts.namingPath));
    const QString prologue =
        JobScript::prologue(JobScript::literal(parts.inputPath), parts.outputFolder, naming.completeBaseName(), naming.suffix());
    const QString afterOpen =
        u"if($error != null) { $doc = null; } "
        "else if($doc == null && app.documents.length > $openBefore) { $doc = %1; }"_s.arg(m_application.openedDocument);
    return QStringList{prologue,
                       m_application.suppressDialogs,
                       u"var $openBefore = app.documents.length;"_s,
                       parts.open.arguments,
                       parts.open.script,
                       afterOpen,
                       parts.command.arguments,
                       parts.command.script,
                       parts.saveAs.arguments,
                       parts.saveAs.script,
                       script.shippedScript(u"Epilogue.js"_s)}
        .join(u'\n');
}

} // namespace configurators
