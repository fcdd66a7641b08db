/*
 * Converts a PostScript or EPS job by handing it to an external converter and telling the frame
 * where the result will appear. prepare() checks the job, copies it into the work folder and
 * derives the result and log paths from the name of the copy. After the run, report() finds the
 * log through the same ProgramRun. getData() stands apart from this path: it answers which
 * configurations the installed program offers.
 */
#include "configurators/frame/job_files.h"
#include "configurators/frame/program_configurator.h"
#include "corekit/files/file_handler.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/installed_programs.h"

#include <QDir>
#include <QFileInfo>

using namespace configurators;
using namespace Qt::StringLiterals;
using namespace ZECore;

// Turns PostScript and EPS into PDF, by one run of the program "ToPDF".
class PDFCreatorPlugin : public QObject, public ProgramConfigurator
{
    Q_OBJECT
    Q_PLUGIN_METADATA(IID CONFIGURATOR_INTERFACE)
    Q_INTERFACES(ZECore::IDawnlitPlugin)

public:
    PDFCreatorPlugin();

    QStringList getData(const QString &property, ILogInterface &log, const QString &argument) override;

private:
    ProgramRun prepare(JobRun &run) override;
    void report(ILogInterface &log, const ProgramRun &call, const platform::RunResult &result, bool succeeded) override;
};

PDFCreatorPlugin::PDFCreatorPlugin()
    : ProgramConfigurator(XMLValues::PDFCREATOR, {.starting = u"Initializing Jaws PDF Creator..."_s,
                                                  .running = u"Executing task..."_s,
                                                  .notStarted = u"Failed to start PDFCreator"_s,
                                                  .timedOut = u"PDFCreator exceeded timeout and will be aborted"_s})
{
}

QStringList PDFCreatorPlugin::getData(const QString &property, ILogInterface &, const QString &)
{
    QStringList configurations;
    if (property != XMLKey::CONFIGURATION)
        return configurations;
    // Several installations may be found under one name. Only the one whose path equals the
    // configured application path counts, so no configuration of another installation is offered.
    for (const platform::InstalledProgram &program : platform::installedPrograms(getName())) {
        if (program.path == getApplicationPath())
            configurations += program.settings;
    }
    return configurations;
}

// The converter writes beside its input, so it gets a copy of the job.
static QString placeCopy(JobRun &run)
{
    const QDir folder(workFolderOf(run));
    const QString name = workingNameOf(run.jobPath());
    // The places are filled in before copying, so that both outcomes report the same folder and
    // name and differ only in type and text.
    LogMessage message{.argument = folder.dirName(), .outfolder = folder.path(), .outfile = name};
    // The working name comes from the job path itself, not from what followLink() returns.
    if (!copyForWork(run, followLink(run.jobPath()), folder.filePath(name))) {
        message.type = LogType::Error;
        message.text = u"Failed to place job '%4' in folder '%1'"_s;
        throw JobFailure{message};
    }
    message.type = LogType::Info;
    message.text = u"Job '%4' was placed in folder '%1'"_s;
    run.log().log(message);
    return folder.filePath(name);
}

ProgramRun PDFCreatorPlugin::prepare(JobRun &run)
{
    const QFileInfo job(run.jobPath());
    // Only the text after the last dot counts, in any case: "page.EPS" passes, "page.ps.txt" does
    // not. A folder is refused even if it is called "page.ps".
    const QString suffix = job.suffix().toLower();
    if (job.isDir() || (suffix != "ps"_L1 && suffix != "eps"_L1))
        failJob(u"Unsupported file type for input file '%1'"_s, job.absoluteFilePath());
    const QString copy = placeCopy(run);
    const QString configuration =
        requiredProperty(run, XMLKey::CONFIGURATION, u"Flow definition is corrupt: missing configuration for PDFCreator"_s);
    // No argument names the output, so this path must match what the converter makes from the name
    // of its input. Only the last suffix is dropped: a copy "a.b.ps" gives "a.b.pdf".
    const QString resultPath = run.workFolder() + u'/' + QFileInfo(copy).completeBaseName() + ".pdf"_L1;
    // The configuration is joined to "-c" as one argument. The paths follow the name of the copy,
    // while resultName and logName follow the job, so the log "a.pdf.log" on disk is named
    // "a.log".
    return {.arguments = {"-c"_L1 + configuration, u"-q"_s, u"-e0"_s, u"-v0"_s, u"-d0"_s, u"-u0"_s, copy},
            .resultPath = resultPath,
            .resultName = job.completeBaseName() + ".pdf"_L1,
            .logPath = resultPath + ".log"_L1,
            .logName = job.completeBaseName() + ".log"_L1};
}

// What follows the first error is often caused by it.
static QString firstErrorIn(const QString &logPath)
{
    // Limits what one read takes from a log without line breaks. A longer line comes in pieces,
    // and only the piece with the match is returned.
    constexpr qint64 longestLine = 1000;
    QFile messages(logPath);
    // A log that cannot be opened gives the same empty text as one without an error.
    if (!messages.open(QIODevice::ReadOnly))
        return {};
    while (!messages.atEnd()) {
        const QByteArray line = messages.readLine(longestLine);
        if (line.toLower().contains("error:"))
            return QString::fromUtf8(line.trimmed());
    }
    return {};
}

void PDFCreatorPlugin::report(ILogInterface &log, const ProgramRun &call, const platform::RunResult &, bool succeeded)
{
    if (succeeded)
        return log.log(LogType::Info, u"PDFCreator finished processing"_s, LogWeight::Decisive);
    // The converter's own message is optional and comes before the decisive entry, which is logged
    // after each failure.
    if (const QString error = firstErrorIn(call.logPath); !error.isEmpty())
        log.log(LogType::Error, u"PDFCreator returned: %1"_s, error);
    log.log(LogType::Error, u"Can't find result file '%1'"_s, call.resultPath, LogWeight::Decisive);
}

#include "pdf_creator_plugin.moc"
