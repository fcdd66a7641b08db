/*
 * Drives pdfAutoOptimizer inside Acrobat with generated JavaScript, either to optimize a job or to
 * list the settings and color spaces on offer. Both ways fill templates with loadScript() and go
 * through runAcrobatScript(), which appends an epilogue and gets the answer by way of a result
 * file. runJob() lets the script work on a copy and delivers only when the answer names the
 * expected output and that file is complete. getData() takes the settings from disk where it can
 * and otherwise asks Acrobat.
 */
#include "configurators/frame/acrobat_session.h"
#include "configurators/frame/application_lists.h"
#include "configurators/frame/job_script.h"
#include "corekit/files/job_name.h"
#include "env/xml_key.h"
#include "platform/paths.h"

#include <QDir>
#include <QRegularExpression>
#include <QTemporaryDir>

using namespace configurators;
using namespace Qt::StringLiterals;
using namespace ZECore;

// Flattens the transparency of a PDF with pdfAutoOptimizer, which is a plug-in of Acrobat.
class PDFAutoOptimizerPlugin : public QObject, public AcrobatConfigurator
{
    Q_OBJECT
    Q_PLUGIN_METADATA(IID CONFIGURATOR_INTERFACE)
    Q_INTERFACES(ZECore::IDawnlitPlugin)

public:
    PDFAutoOptimizerPlugin();

    QStringList getData(const QString &property, ILogInterface &log, const QString &argument) override;

private:
    JobResult runJob(JobRun &run) override;
    QStringList getPDFAOSettings() const;
    QStringList getLibrary(const QString &call, ILogInterface &log, const std::stop_token &stop) const;
    QString runAcrobatScript(const QString &script, const QString &resultFile, ILogInterface &log,
                             const std::stop_token &stop) const;

    ApplicationLists m_lists;
};

static constexpr int oldestAcrobat = 8;

// One of the compiled-in scripts, with its placeholders "%name%" filled. One pass does it, so a value is never searched for
// further placeholders.
static QString loadScript(const QString &name, const QHash<QString, QString> &values = {})
{
    // Matches %infile%, for example. A lone percent sign, as in "a % b", stays as it is.
    static const QRegularExpression placeholder(uR"(%(\w+)%)"_s);
    const QString text = readScript(":/scripts/"_L1 + name, u"Error while reading script %1"_s);
    QString filled;
    // The end of the text taken over so far. In "a%x%b" the match spans 1 to 4: "a" and the value
    // are added, this becomes 4, and the return statement adds "b".
    qsizetype copied = 0;
    for (const QRegularExpressionMatch &match : placeholder.globalMatch(text)) {
        // An unknown name gives an empty text. escape() adds no quotes, so a template that wants a
        // string must have them around the placeholder.
        filled += text.mid(copied, match.capturedStart() - copied) + JobScript::escape(values.value(match.captured(1)));
        copied = match.capturedEnd();
    }
    return filled + text.mid(copied);
}

static QString generateScript(JobRun &run, const QString &input, const QString &output)
{
    run.log().log(LogType::Progress, u"Generating optimization script"_s);
    const QHash<QString, QString> values{{u"infile"_s, input},
                                         {u"outfile"_s, output},
                                         {u"colorSpace"_s, propertyFor(run, u"ColorSpace"_s)},
                                         {u"optimizerSetting"_s, propertyFor(run, u"OptimizerSetting"_s)},
                                         {u"optimizationMethod"_s, propertyFor(run, XMLKey::OPTIMIZATIONMETHOD)}};
    // Only the prologue gets the values. A placeholder in the main script would be replaced by
    // nothing.
    return loadScript(u"scr_prologue.js"_s, values) + loadScript(u"scr_main.js"_s);
}

PDFAutoOptimizerPlugin::PDFAutoOptimizerPlugin() : AcrobatConfigurator(u"pdfAutoOptimizer"_s, oldestAcrobat)
{
    // Finding Acrobat is not enough: the optimizer's folder must also lie in plug_ins beside the
    // program, or the application counts as not found.
    const QDir acrobatFolder = QFileInfo(acrobat().path).dir();
    applicationFound = applicationFound && acrobatFolder.exists(u"plug_ins/callas software/pdfAutoOptimizer"_s);
}

QStringList PDFAutoOptimizerPlugin::getData(const QString &property, ILogInterface &log, const QString &elementXml)
{
    const bool isSetting = property == "OptimizerSetting"_L1;
    if (!isSetting && property != "ColorSpace"_L1)
        return {};
    const QStringList fromFiles = isSetting ? getPDFAOSettings() : QStringList();
    // Names found on disk settle the matter without starting Acrobat. When the application isn't
    // ready for use, the list stays empty instead.
    if (!fromFiles.isEmpty() || !isReadyForUse())
        return fromFiles;
    const QString call = isSetting ? u"getOptimizerSettingList()"_s : u"getColorSpaceList()"_s;
    // The lambda refers to the local call and to log, so it must not be used after this function
    // has returned.
    return m_lists.ask(property, elementXml, needs({}, nullptr), log,
                       [&](const std::stop_token &stop) { return getLibrary(call, log, stop); });
}

QStringList PDFAutoOptimizerPlugin::getPDFAOSettings() const
{
    // For version 10 this is "Adobe/Acrobat/10.0/Preferences/PDF Optimizer" in the user's data
    // folder.
    const QDir folder(platform::specialFolderPath(platform::SpecialFolder::UserData) +
                      u"/Adobe/Acrobat/%1.0/Preferences/PDF Optimizer"_s.arg(acrobat().version));
    if (!folder.exists()) {
        // The empty list makes getData() turn to Acrobat.
        log_debug(u"Directory with PDFAutoOptimizer settings not exists"_s, "PDFAutoOptimizerPlugin::getPDFAOSettings");
        return {};
    }
    // This name is listed without a file. An existing folder therefore gives at least one name,
    // even when it is empty, and getData() doesn't ask Acrobat then.
    QStringList names{u"Standard"_s};
    for (const QFileInfo &file : folder.entryInfoList({u"*.optimize"_s}, QDir::Files, QDir::Name))
        names.append(file.completeBaseName());
    return names;
}

QStringList PDFAutoOptimizerPlugin::getLibrary(const QString &call, ILogInterface &log, const std::stop_token &stop) const
{
    log.log(LogType::Progress, u"Getting property library from pdfAutoOptimizer"_s);
    // The X's are replaced so that each call gets a folder of its own. It is deleted with its
    // content when the function returns, after the answer has been read.
    const QTemporaryDir folder(platform::temporaryFolder() + "/pdfaoResult-XXXXXX"_L1);
    if (!folder.isValid())
        failJob(u"Temporary folder '%1' does not exist"_s, platform::temporaryFolder());
    const QString script = loadScript(u"scr_getLibrary.js"_s, {{u"method"_s, call}});
    // The names arrive as one text: "A/::/B" gives "A" and "B".
    return runAcrobatScript(script, folder.filePath(u"pdfaoResult.xfdf"_s), log, stop).split("/::/"_L1);
}

QString PDFAutoOptimizerPlugin::runAcrobatScript(const QString &script, const QString &resultFile, ILogInterface &log,
                                                 const std::stop_token &stop) const
{
    log.log(LogType::Progress, u"Executing Acrobat JavaScript script"_s);
    // The path must be the one that run() gets below, since the answer is expected in that file.
    const QString epilogue = loadScript(u"scr_epilogueWin.js"_s, {{u"resfile"_s, resultFile}});
    log.log(LogType::Progress, u"Waiting to the script results"_s);
    try {
        // The session is a temporary that ends with this statement, also when run() throws. Of the
        // results only the second half of the first pair is used.
        return AcrobatSession(acrobat(), AcrobatUser::AutoOptimizer, stop).run(script + epilogue, resultFile).first().second;
    } catch (const JobStopped &) {
        log.log(LogType::Warning, u"Job execution aborted"_s);
        // Passed on after logging, so that the callers still learn of the stop and don't go on
        // without an answer.
        throw;
    }
}

JobResult PDFAutoOptimizerPlugin::runJob(JobRun &run)
{
    const QFileInfo job(run.jobPath());
    run.log().log(LogType::Progress, u"Initializing callas pdfAutoOptimizer..."_s);
    if (job.isDir())
        failJob(u"Acrobat doesn't expect folder '%1'"_s, job.absoluteFilePath());
    requireOutputFolder(run);
    // The script opens this copy. The job's own path is kept for deliver().
    const QString copy = copyJobToWorkFolder(run);
    const QString folderName = u'_' + JobName::getPrefix(job.fileName()) + "_PDFAutoOptimizerPluginJobFolder"_L1;
    const QString folder = makeSubfolder(run, folderName);
    // Acrobat can't save under a name with a comma. The result gets the job's own name back when it is delivered.
    if (job.completeBaseName().contains(u','))
        run.log().log(LogType::Warning, u"Replacing commas in file name '%1' with underscores"_s, job.absoluteFilePath());
    // "a,b.pdf" is saved as "a_b.pdf". fileName() returns a new string, so job itself keeps the
    // comma for the delivery.
    const QString output = folder + u'/' + job.fileName().replace(u',', u'_');

    const QString answer =
        runAcrobatScript(generateScript(run, copy, output), folder + "/acrobatscriptresult.xfdf"_L1, run.log(), run.stopToken());
    // This comes before the comparison with the path, which would also fail but would lose the
    // script's own message.
    if (answer.startsWith("ERROR:"_L1))
        failJob(u"Script execution error: %1"_s, answer);
    // On success the answer is exactly the path that went into the script. The file is checked as
    // well, because the answer alone doesn't show that it was written to its end.
    if (answer != output || !isCompleteResult(output))
        failJob(u"Script returned unexpected result"_s);
    run.log().log(LogType::Info, u"File '%1' optimized"_s, job.fileName());
    // The stop may have been requested after the session's last look at it, so it is checked once
    // more before the result travels on.
    if (run.stopToken().stop_requested()) {
        run.log().log(LogType::Warning, u"Job was aborted"_s);
        throw JobStopped();
    }
    return deliver(run, {.workFolder = run.workFolder(),
                         .inputPath = job.filePath(),
                         .element = run.element(),
                         .dataPaths = {output},
                         .dataNames = {job.fileName()}});
}

#include "pdf_auto_optimizer_plugin.moc"
