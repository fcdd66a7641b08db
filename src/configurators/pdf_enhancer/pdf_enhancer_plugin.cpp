/*
 * Runs an external program that writes a changed copy of the job's PDF into the work folder.
 * prepare() names output, settings, log and input on the command line and repeats the output paths
 * in the ProgramRun, from which report() later takes the result path. The job's own file is the
 * input, without a copy being made first.
 */
#include "configurators/frame/job_files.h"
#include "configurators/frame/program_configurator.h"
#include "corekit/text/encode.h"
#include "corekit/text/name_text.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QFileInfo>

using namespace configurators;
using namespace Qt::StringLiterals;
using namespace ZECore;

// Changes a PDF as a target file says, by one run of the program "pdfE".
class PDFEnhancerPlugin : public QObject, public ProgramConfigurator
{
    Q_OBJECT
    Q_PLUGIN_METADATA(IID CONFIGURATOR_INTERFACE)
    Q_INTERFACES(ZECore::IDawnlitPlugin)

public:
    PDFEnhancerPlugin();

private:
    ProgramRun prepare(JobRun &run) override;
    void report(ILogInterface &log, const ProgramRun &call, const platform::RunResult &result, bool succeeded) override;
};

PDFEnhancerPlugin::PDFEnhancerPlugin()
    : ProgramConfigurator(XMLValues::PDFENHANCER, {.starting = u"Initializing Apago PDF Enhancer..."_s,
                                                   .running = u"Executing PDFEnhancer..."_s,
                                                   .notStarted = u"Failed to start PDFEnhancer"_s,
                                                   .timedOut = u"PDFEnhancer exceeded timeout and will be aborted"_s})
{
}

ProgramRun PDFEnhancerPlugin::prepare(JobRun &run)
{
    const QString target = requiredProperty(run, XMLKey::TARGETS, u"PDFEnhancer target not specified in properties"_s);
    const QFileInfo job(run.jobPath());
    // The prefix is added before the name is cleaned, so the cleaning sees the whole name. Every
    // path must be made here, because the command line and the ProgramRun have to agree on the
    // cleaned form.
    const auto pathFor = [&](const QString &name) {
        return workFolderOf(run) + u'/' + sanitizeNameKeepTail("PDFEnhancer_"_L1 + name);
    };
    const QString logName = job.completeBaseName() + ".log"_L1;
    // The values after "-o" and "-log" must equal resultPath and logPath, or the result would be
    // sought where nothing was written. resultName and logName leave out the prefix:
    // "PDFEnhancer_a.pdf" in the work folder is named "a.pdf" again.
    return {.arguments = {u"-o"_s, pathFor(job.fileName()), u"-f"_s, settingsFor(run, target), u"-log"_s, pathFor(logName),
                          job.filePath()},
            .folder = QFileInfo(getApplicationPath()).path(),
            .resultPath = pathFor(job.fileName()),
            .resultName = job.fileName(),
            .logPath = pathFor(logName),
            .logName = logName};
}

void PDFEnhancerPlugin::report(ILogInterface &log, const ProgramRun &call, const platform::RunResult &result, bool succeeded)
{
    using Helmfern::Encode;
    if (succeeded) {
        log.log(LogType::Info, u"PDFEnhancer finished processing successfully; result file '%1'"_s, call.resultPath);
        return;
    }
    // The two streams are reported independently of each other, and a failed run that wrote to
    // neither adds no entry here.
    if (!result.output.isEmpty())
        log.log(LogType::Info, u"PDFEnhancer returned: %1"_s, Encode::decodeUnicodeOrLocal(result.output), LogWeight::Decisive);
    if (!result.errors.isEmpty())
        log.log(LogType::Error, u"PDFEnhancer returned error: %1"_s, Encode::decodeUnicodeOrLocal(result.errors),
                LogWeight::Decisive);
}

#include "pdf_enhancer_plugin.moc"
