#include "configurators/frame/adobe_configurator.h"

#include "corekit/element/delivery.h"
#include "corekit/files/file_handler.h"
#include "corekit/text/encode.h"
#include "platform/installed_programs.h"
#include "platform/paths.h"
#include "platform/process.h"
#include "vbscript/vbscript_helper.h"

#include <QDir>
#include <QFileInfo>

using namespace Qt::StringLiterals;

namespace ZECore {

static const QString executeFunction = u"Execute(const QVariant&)"_s;

// Texts in scripts

QString IAdobeConfigurator::processEscapeSequences(const QString &text)
{
    QString safe;
    for (const QChar character : text) {
        if (character == u'\\' || character == u'"')
            safe += u'\\' + QString(character);
        else if (character < u' ' || character == QChar::LineSeparator || character == QChar::ParagraphSeparator)
            safe += u"\\u%1"_s.arg(character.unicode(), 4, 16, QChar(u'0'));
        else
            safe += character;
    }
    return safe;
}

QString IAdobeConfigurator::getUseScriptArguments(const FlowObject &element, const QString &phase, const IJT *ijt,
                                                  ILogInterface *log)
{
    QString lines;
    for (int number = 1; number <= 5; ++number) {
        const QString value = element.getFieldAsString(u"Arg%1"_s.arg(number) + phase, ijt, log);
        lines += u"$arg%1 = \""_s.arg(number) + processEscapeSequences(value) + "\";\n"_L1;
    }
    return lines;
}

// PDF presets

QString IAdobeConfigurator::getJoboptionRealname(const QString &preset, const QString &)
{
    return preset; // the listed names are those that the applications use, in every language
}

QString IAdobeConfigurator::getJoboptionsDirPath(bool userFolder)
{
    const auto root = userFolder ? platform::SpecialFolder::UserData : platform::SpecialFolder::MachineData;
    return platform::specialFolderPath(root) + "/Adobe/Adobe PDF/Settings"_L1;
}

QStringList IAdobeConfigurator::getFullJoboptionsListFromPath(const QString &folder)
{
    const bool isBuiltIn = folder == getJoboptionsDirPath(false);
    QStringList names;
    for (const QFileInfo &file : QDir(folder).entryInfoList({u"*.joboptions"_s}, QDir::Files, QDir::Name | QDir::IgnoreCase)) {
        const QString name = file.completeBaseName();
        names.append(isBuiltIn ? u'[' + name + u']' : name);
    }
    return names;
}

QStringList IAdobeConfigurator::getJoboptionsList(bool layoutPrograms, bool newerThanOldest)
{
    QStringList names = getFullJoboptionsListFromPath(getJoboptionsDirPath(true));
    if (newerThanOldest || !layoutPrograms)
        names += getFullJoboptionsListFromPath(getJoboptionsDirPath(false));
    return names;
}

// The application

QString IAdobeConfigurator::getScriptDirPath()
{
    return QFileInfo(platform::applicationFilePath()).path() + "/plugins"_L1;
}

IAdobeConfigurator::ProgIDsAndPaths IAdobeConfigurator::findInRegistry(const QString &, const QString &,
                                                                       const QStringList &progIDs)
{
    ProgIDsAndPaths found;
    for (const QString &progID : progIDs) {
        if (const auto program = platform::programForProgId(progID)) {
            found.foundProgID = progID;
            found.pathsByProgID.insert(progID, program->path);
        }
    }
    return found;
}

void IAdobeConfigurator::setApplicationPath(const QString &path)
{
    applicationPath = path;
    applicationFound = QFileInfo::exists(path);
    if (const QString chosen = registryInfo.pathsByProgID.key(path); !chosen.isEmpty())
        progID = chosen;
}

void IAdobeConfigurator::killOtherProcessesExceptForSelected(const QString &process)
{
    const QStringList installed = registryInfo.pathsByProgID.values();
    for (const ProcessRef &running : SystemProcess::find(process)) {
        const QString program = SystemProcess::programPath(running);
        if (program != applicationPath && installed.contains(program))
            SystemProcess::kill(running);
    }
}

QStringList IAdobeConfigurator::applicationDataLister(const QString &script, ILogInterface &log)
{
    const std::optional<QByteArray> text = FileHandler::readFile(script);
    if (!text) {
        log.log(LogType::Error, u"Error reading script file '%1'"_s, script);
        return {};
    }
    const QString answer =
        VBScriptHelper::runVBScript(getRunScriptTemplate(), executeFunction, {Helmfern::Encode::decode(*text)});
    return answer.split(u'\n', Qt::SkipEmptyParts);
}

// One job

namespace {

struct Outcome
{
    QString folder, error;
    QMap<int, QString> files; // by their numbers
};

Outcome readOutcome(const QString &answer)
{
    Outcome outcome;
    for (const QString &line : answer.split(u'\n')) {
        const QString name = line.section(u'=', 0, 0).trimmed(), value = line.section(u'=', 1).trimmed();
        if (value.isEmpty())
            continue;
        if (name == "Outfolder"_L1)
            outcome.folder = value;
        else if (name == "Error"_L1)
            outcome.error = value;
        else if (name.startsWith("Outfile_"_L1))
            outcome.files.insert(name.mid(8).toInt(), value);
    }
    return outcome;
}

JobResult fail(JobRun &run, const QString &text, const QString &argument = {})
{
    run.log().log(LogType::Error, text, argument, LogWeight::Decisive);
    return JobResult::Discard;
}

QString joined(const JobScriptParts &parts)
{
    return QStringList{parts.prologue,      parts.openArguments,   parts.openScript,   parts.afterOpen, parts.commandArguments,
                       parts.commandScript, parts.saveAsArguments, parts.saveAsScript, parts.epilogue}
        .join(u'\n');
}

} // namespace

bool IAdobeConfigurator::supports(const QString &path) const
{
    const QFileInfo job(path);
    return getSupportedExtensions().split(u',').contains(job.isDir() ? QString() : job.suffix().toLower());
}

JobResult IAdobeConfigurator::executeJobImpl(JobRun &run)
{
    if (!supports(run.jobPath()))
        return fail(run, u"The file type of job '%1' is not supported"_s, QFileInfo(run.jobPath()).fileName());
    JobScriptParts parts{.element = run.element(), .jobPath = run.jobPath(), .outputFolder = run.workFolder()};
    const Lease afterwards([this] { executionAfterRunScript(); });
    if (const JobResult result = runJobScript(run, parts); result != JobResult::Finalize)
        return result;
    return deliverOutcome(run, parts,
                          VBScriptHelper::runVBScript(getRunScriptTemplate(), executeFunction, {joined(parts)}, run.stopToken()));
}

JobResult IAdobeConfigurator::deliverOutcome(JobRun &run, const JobScriptParts &parts, const QString &answer) const
{
    const Outcome outcome = readOutcome(answer);
    if (!outcome.error.isEmpty())
        return fail(run, u"The application reported an error: %1"_s, outcome.error);
    QStringList results = outcome.folder.isEmpty() ? outcome.files.values() : QStringList(outcome.folder);
    if (results.isEmpty())
        return fail(run, u"The application has made no file"_s);
    if (!parts.nativeDocumentPath.isEmpty()) {
        if (!FileHandler::replace(results.first(), parts.nativeDocumentPath))
            return fail(run, u"Can't save document '%1'"_s, parts.nativeDocumentPath);
        results = {run.jobPath()};
    }
    return deliver(run,
                   {.workFolder = run.workFolder(), .inputPath = run.jobPath(), .element = run.element(), .dataPaths = results});
}

} // namespace ZECore
